/*
 * Brings the device control of a unit up and down. StartS starts the thread and runs Start on it,
 * which reads the unit's identity from driver files, picks the main board's component and
 * database, makes the device managers and then announces the boards it finds to the components of
 * their hardware types. StopS has Stop undo this on the same thread and then ends the thread.
 * Components have to be attached before StartS. The getters at the end answer from what Start has
 * gathered.
 */
#include "DcmCore/CDcmCore.h"

#include "Basic/FrameworkTraceNodes.h"
#include "DcmCore/CDriverParser.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_MS = 250000; // Drivers and modules may take their time.
constexpr char szFACTORY_FILE[] = "/dev/factory";
constexpr char szMAINBOARD_FILE[] = "/dev/userport/userport0";

CString ReadText(CDriverParser& rDriver, const char* pszKey)
{
    CString strValue;
    rDriver.GetScalarValue(pszKey, strValue, true);
    return strValue;
}

// Gives 0 for a missing key, for text that does not begin with a digit and for a value beyond 32
// bits, as from_chars then leaves the result alone. It stops at the first other character: "12b"
// reads as 12.
uint32_t ReadNumber(CDriverParser& rDriver, const char* pszKey)
{
    const CString strValue = ReadText(rDriver, pszKey);
    uint32_t uValue = 0;
    std::from_chars(strValue.CStr(), strValue.CStr() + strValue.GetSize(), uValue);
    return uValue;
}

// What a board tells of itself.
CVornHwComponent::SInstance ReadInstance(CDriverParser& rDriver, const CString& rstrFile, uint8_t uPort)
{
    std::string strName(ReadText(rDriver, "hardware_name").View());
    std::ranges::replace(strName, '-', '_');

    CVornHwComponent::SInstance stInstance;
    stInstance.m_uHwType = ReadNumber(rDriver, "hardware_type");
    stInstance.m_strName = CString(strName);
    stInstance.m_uFlavor = ReadNumber(rDriver, "flavor_id");
    stInstance.m_strRevision = ReadText(rDriver, "hardware_revision");
    stInstance.m_strSerialNumber = ReadText(rDriver, "serial_number");
    stInstance.m_uPortIndex = uPort;
    stInstance.m_strDeviceFile = rstrFile;
    return stInstance;
}

void Print(const CVornHwComponent::SInstance& rstInstance)
{
    constexpr char szRULE[] = "******************************************";
    const CString strPlace = rstInstance.m_uPortIndex == 0
                                 ? CString("Mainboard")
                                 : "Port " + CString(std::to_string(rstInstance.m_uPortIndex));
    printf("%s\n* %s: %s (%u-%u) rev %s\n* Serial#: %s\n%s\n", szRULE, strPlace.CStr(), rstInstance.m_strName.CStr(),
           rstInstance.m_uHwType, rstInstance.m_uFlavor, rstInstance.m_strRevision.CStr(),
           rstInstance.m_strSerialNumber.CStr(), szRULE);
}

} // namespace

JxResult CDcmCore::AttachHwComponent(CVornHwComponent* pComponent)
{
    // Just noted here; Initialize is called by Start, so a component that comes after StartS
    // misses it.
    return m_vecComponents.Append(pComponent);
}

JxResult CDcmCore::StartS()
{
    const JxResult res = Activate("DcmCore", uWATCHDOG_MS);
    if (JxFailed(res))
    {
        return res;
    }
    // Set once there is a thread, so that StopS after a failed start returns an error instead of
    // calling into a thread that does not run.
    m_bRunning = true;
    return OnThread([this] {
        Start();
        return resS_OK;
    });
}

JxResult CDcmCore::StopS()
{
    if (!m_bRunning)
    {
        return resFE_INVALID_STATE;
    }
    m_bRunning = false;
    // Stop has to run on the core's thread, so it comes before Deactivate, which ends that thread.
    const JxResult res = OnThread([this] {
        Stop();
        return resS_OK;
    });
    Deactivate();
    return res;
}

void CDcmCore::Start()
{
    CDriverParser factory(szFACTORY_FILE);
    m_strMac = ReadText(factory, "MacAddress");
    m_strSerialNumber = ReadText(factory, "SerialNumber");
    CDriverParser mainboard(szMAINBOARD_FILE);
    m_stMainboard = ReadInstance(mainboard, szMAINBOARD_FILE, 0);
    m_stMainboard.m_uMaxSyncSlaves = ReadNumber(factory, "AppConfig.IpSync.MaxSlaves");

    JX_ASSERT(JxSucceeded(m_ctrl.Publish("Dcm", this, this)));
    for (CVornHwComponent* pComponent : m_vecComponents)
    {
        JX_ASSERT(JxSucceeded(pComponent->Initialize(this)));
    }
    // The order matters: the managers are made when the main board's database is already selected,
    // and they exist before the first OnInstanceAdded, where FindDeviceMgr would otherwise return
    // null.
    SelectMainboard();
    CreateDeviceMgrs();
    if (CVornHwComponent* const pMainboard = FindComponent(m_stMainboard.m_uHwType))
    {
        pMainboard->OnInstanceAdded(m_stMainboard);
    }
    Print(m_stMainboard);

    CVector<CString> vecPorts;
    // Answered from the text that ReadInstance has loaded, as the parser keeps it.
    mainboard.GetVectorValue("userport", "device", vecPorts, true);
    DetectBoards(vecPorts);
    for (CVornHwComponent* pComponent : m_vecComponents)
    {
        pComponent->OnDetectionCompleted();
    }
}

void CDcmCore::SelectMainboard()
{
    CVornHwComponent* const pMainboard = FindComponent(m_stMainboard.m_uHwType);
    if (pMainboard == nullptr)
    {
        JxTrace1(nullptr, g_stAllTracesNode,
                 "***\n*** FATAL: This application is not built with support for HW component %s (%u)\n***\n",
                 m_stMainboard.m_strName.CStr(), m_stMainboard.m_uHwType);
        JX_ASSERT(false);
        // If the assertion lets the program go on, it does so without a main board database;
        // GetNbFileSystems and GetMaxStorageAllowedKb then answer 0.
        return;
    }
    JX_ASSERT(pMainboard->GetDescription().m_eType == CVornHwComponent::eTYPE_MAINBOARD);
    IHardwareDatabase* const pHwDb = pMainboard->SelectFlavor(m_stMainboard.m_uFlavor);
    m_pMainboardHwDb = pMainboard->GetMainboardDb();
    // JX_ASSERT gives back its condition, so the same check keeps a null database from being used.
    if (JX_ASSERT(pHwDb != nullptr))
    {
        pHwDb->GetProductName(m_stMainboard.m_uFlavor, m_stMainboard.m_strProductName);
    }
}

// One of each kind, however many components need it.
void CDcmCore::CreateDeviceMgrs()
{
    for (const CVornHwComponent* pComponent : m_vecComponents)
    {
        for (const IVornDeviceManager::SDesc& rstDesc : pComponent->GetDescription().m_vecDeviceManagers)
        {
            // The delete function serves as the key of a kind: two components whose descriptions
            // name the same one share a manager.
            if (FindDeviceMgr(rstDesc.m_pfnDelete) != nullptr)
            {
                continue;
            }
            IVornDeviceManager* const pDeviceMgr = rstDesc.m_pfnCreate(this);
            if (JX_ASSERT(pDeviceMgr != nullptr))
            {
                m_vecDeviceMgrs.Append({rstDesc.m_pfnDelete, pDeviceMgr});
            }
        }
    }
}

// The first port is the main board itself; the place in the list is the port's number.
void CDcmCore::DetectBoards(const CVector<CString>& rvecPorts)
{
    // Port numbers are kept in a uint8_t, so 255 is the last that fits: of a list with 300
    // entries, 1 to 255 are looked at.
    const unsigned uPorts = std::min<unsigned>(rvecPorts.GetSize(), UINT8_MAX + 1);
    for (unsigned uPort = 1; uPort < uPorts; ++uPort)
    {
        const CString& rstrFile = *rvecPorts[uPort];
        CDriverParser driver(rstrFile);
        // A missing driver file reads as empty, so its port is skipped like one without a board.
        if (ReadText(driver, "present") != "yes")
        {
            continue;
        }
        CVornHwComponent::SInstance stInstance = ReadInstance(driver, rstrFile, static_cast<uint8_t>(uPort));
        if (m_pMainboardHwDb != nullptr)
        {
            m_pMainboardHwDb->GetPortLocation(uPort, stInstance.m_strLocation);
        }
        if (CVornHwComponent* const pComponent = FindComponent(stInstance.m_uHwType))
        {
            stInstance.m_strName = pComponent->GetTextKey();
            if (IHardwareDatabase* const pHwDb = pComponent->SelectFlavor(stInstance.m_uFlavor))
            {
                pHwDb->GetProductName(stInstance.m_uFlavor, stInstance.m_strProductName);
            }
            pComponent->OnInstanceAdded(stInstance);
        }
        else
        {
            JxTrace3(nullptr, g_stAllTracesNode,
                     "Warning: This application is not built with support for HW component %s (%u)\n",
                     stInstance.m_strName.CStr(), stInstance.m_uHwType);
        }
        // A board without a component is listed too, under the name its driver gives, so
        // GetInstances may return types that FindComponent does not know.
        m_vecInstances.Append(stInstance);
        Print(stInstance);
    }
}

void CDcmCore::Stop()
{
    // Withdrawn first, before the data behind the control is taken down.
    m_ctrl.Withdraw();
    for (CVornHwComponent* pComponent : m_vecComponents)
    {
        pComponent->OnStopping();
    }
    for (const CVornHwComponent::SInstance& rstInstance : m_vecInstances)
    {
        if (CVornHwComponent* const pComponent = FindComponent(rstInstance.m_uHwType))
        {
            pComponent->OnInstanceRemoved(rstInstance);
        }
    }
    CVornHwComponent* const pMainboard = FindComponent(m_stMainboard.m_uHwType);
    if (JX_ASSERT(pMainboard != nullptr))
    {
        pMainboard->OnInstanceRemoved(m_stMainboard);
    }

    // The managers go after the components have given up their boards, but before ReleaseFlavor,
    // so that the databases are still there while the managers are deleted.
    for (const SDeviceMgrInfo& rstInfo : m_vecDeviceMgrs)
    {
        rstInfo.m_pfnDelete(rstInfo.m_pDeviceMgr);
    }
    m_vecDeviceMgrs.EraseAll();

    if (pMainboard != nullptr)
    {
        pMainboard->ReleaseFlavor();
    }
    // One ReleaseFlavor for each SelectFlavor: two boards of one type made two calls at the start
    // and get two here.
    for (const CVornHwComponent::SInstance& rstInstance : m_vecInstances)
    {
        if (CVornHwComponent* const pComponent = FindComponent(rstInstance.m_uHwType))
        {
            pComponent->ReleaseFlavor();
        }
    }
    m_pMainboardHwDb = nullptr; // The component takes it along.
    for (CVornHwComponent* pComponent : m_vecComponents)
    {
        // Gives up the core's hold on the component. The pointer must not be used afterwards,
        // hence the list is emptied below.
        pComponent->FinalizeAndReleaseA();
    }
    m_vecComponents.EraseAll();
}

CVornHwComponent* CDcmCore::FindComponent(uint32_t uHwType) const
{
    // Takes the first match, so of two components with the same hardware type the second gets no
    // boards.
    const auto it = std::ranges::find_if(m_vecComponents, [uHwType](const CVornHwComponent* pComponent) {
        return pComponent->GetDescription().m_uHwType == uHwType;
    });
    return it == m_vecComponents.end() ? nullptr : *it;
}

IHardwareDatabase* CDcmCore::GetHwDb(uint32_t uHwType) const
{
    CVornHwComponent* const pComponent = FindComponent(uHwType);
    IHardwareDatabase* const pHwDb = pComponent == nullptr ? nullptr : pComponent->GetHwDb();
    // An unknown type fails the assertion and null is still returned, so callers have to check, as
    // GetPortDisplayName does.
    JX_ASSERT(pHwDb != nullptr);
    return pHwDb;
}

IVornDeviceManager* CDcmCore::FindDeviceMgr(void (*pfnDelete)(IVornDeviceManager*)) const
{
    const auto it = std::ranges::find(m_vecDeviceMgrs, pfnDelete, &SDeviceMgrInfo::m_pfnDelete);
    return it == m_vecDeviceMgrs.end() ? nullptr : it->m_pDeviceMgr;
}

void CDcmCore::GetMacAddress(CString& rstrMac)
{
    rstrMac = m_strMac;
}

void CDcmCore::GetSerialNumber(CString& rstrSerialNumber)
{
    rstrSerialNumber = m_strSerialNumber;
}

void CDcmCore::GetMainboardRevision(CString& rstrRevision)
{
    rstrRevision = m_stMainboard.m_strRevision;
}

void CDcmCore::GetInstances(CVector<CVornHwComponent::SInstance>& rvecInstances)
{
    // Without the main board, which GetMainboardInstance returns.
    rvecInstances = m_vecInstances;
}

void CDcmCore::GetMainboardInstance(CVornHwComponent::SInstance& rstInstance)
{
    rstInstance = m_stMainboard;
}

void CDcmCore::GetHwComponents(CVector<CVornHwComponent*>& rvecComponents)
{
    rvecComponents = m_vecComponents;
}

void CDcmCore::GetNbFileSystems(uint32_t& ruCount)
{
    // Without a database, as before Start and after Stop, the answer is 0.
    ruCount = JX_ASSERT(m_pMainboardHwDb != nullptr) ? m_pMainboardHwDb->GetNbFileSystems() : 0;
}

void CDcmCore::GetMaxStorageAllowedKb(uint32_t& ruKilobytes)
{
    ruKilobytes = JX_ASSERT(m_pMainboardHwDb != nullptr) ? m_pMainboardHwDb->GetMaxStorageAllowedKb() : 0;
}

} // namespace JxTech
