/*
 * Answers questions about the main board from constant tables and connects its settings with its
 * device managers. SelectFlavor must come first, as it creates the settings that OnInstanceAdded
 * reads when it starts the managers. Later changes to the BRI ports come back from the settings
 * through m_pBriPorts, which is set and used under m_mutexBriPorts. OnInstanceRemoved cuts that
 * path before it takes the managers down, and ReleaseFlavor drops the settings.
 */
#include "hwc_MbPlk/CMbPlk.h"

#include "ButtonDevice/CButtonManager.h"
#include "Config/Validators.h"
#include "DcmCore/CDcmCore.h"
#include "EthDevice/CEthManager.h"
#include "IpSyncDevice/CIpSyncManager.h"
#include "IsdnDevice/CIsdnManager.h"
#include "LedsDevice/CLedManager.h"
#include "PotsDevice/CPotsManager.h"
#include "PramDevice/CPramManager.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr char szBRIDGE[] = "eth1-2";

struct SLed
{
    std::string_view m_name;
    const char* m_pszLabel;
    uint32_t m_uType;
    uint16_t m_uControl;
};
constexpr SLed ms_astLEDS[] = {
    {"power", "POWER", 3, 124}, {"inuse", "IN USE", 1, 109}, {"eth1", "ETH1", 5, 116},
    {"ready", "READY", 7, 101}, {"eth2", "ETH2", 5, 94},     {"link1", "BRI 1", 2, 567},
    {"link2", "BRI 2", 2, 545}, {"link3", "BRI 3", 2, 523},  {"link4", "BRI 4", 2, 500},
};

struct SPort
{
    std::string_view m_name;
    const char* m_pszLabel;
};
// BRI and analog names count from 0 and their labels from 1: fxx2 is Port3.
constexpr SPort ms_astPORTS[] = {
    {"bri0", "Bri1"},  {"bri1", "Bri2"},  {"bri2", "Bri3"},  {"bri3", "Bri4"},    {"fxx0", "Port1"},
    {"fxx1", "Port2"}, {"fxx2", "Port3"}, {"fxx3", "Port4"}, {"network", "ETH1"}, {"computer", "ETH2"},
};

// Hands out one fact of the row with this name, or an empty one.
template <class TRow, size_t uROWS, typename TField, typename TValue>
bool Find(const TRow (&rastRows)[uROWS], std::string_view name, TField TRow::*pField, TValue& rValue)
{
    // A miss overwrites rValue as well: GetLedType gives false and 0 for a name that is not in the
    // table, so the caller is not left with an old value.
    const TRow* const pRow = std::ranges::find(rastRows, name, &TRow::m_name);
    const bool bFound = pRow != std::end(rastRows);
    rValue = bFound ? TValue(pRow->*pField) : TValue();
    return bFound;
}

// The address of Delete does double duty: Drive uses it to find the manager of this type again.
template <class TManager>
constexpr IVornDeviceManager::SDesc stMANAGER = {&TManager::Create, &TManager::Delete};

} // namespace

struct CMbPlk::SFlavors
{
    uint32_t m_uFirst;
    uint32_t m_uLast;
    bool m_bBriPorts; // Otherwise it has analog lines.
    bool m_bPortsConfiguration;
};
// Both ends of a range belong to it, and the ranges do not overlap. Flavor 9 has analog lines, 10
// adds the ports configuration, and 12 has BRI ports with that configuration; 0 and 17 are
// unknown.
constexpr CMbPlk::SFlavors CMbPlk::ms_astFLAVORS[] = {
    {1, 8, true, false},
    {9, 9, false, false},
    {10, 10, false, true},
    {11, 16, true, true},
};

// A manager has to be listed here for Drive to find it.
const CVornHwComponent::SDescription CMbPlk::ms_stDESCRIPTION{
    eTYPE_MAINBOARD,
    101,
    "MbPlk",
    {stMANAGER<CPramManager>, stMANAGER<CLedManager>, stMANAGER<CButtonManager>, stMANAGER<CEthManager>,
     stMANAGER<CIsdnManager>, stMANAGER<CPotsManager>, stMANAGER<CIpSyncManager>}};

// Does its work once. While settings exist, a further call returns the same object and ignores
// uFlavor, so another flavor needs ReleaseFlavor first.
IHardwareDatabase* CMbPlk::SelectFlavor(uint32_t uFlavor)
{
    if (m_pProvision == nullptr)
    {
        const SFlavors* const pstFlavors = std::ranges::find_if(ms_astFLAVORS, [uFlavor](const SFlavors& rst) {
            return rst.m_uFirst <= uFlavor && uFlavor <= rst.m_uLast;
        });
        // An unknown flavor still gets settings, but without BRI ports or ports configuration, and
        // OnInstanceAdded then starts neither kind of line.
        const bool bKnown = JX_ASSERT(pstFlavors != std::end(ms_astFLAVORS));
        m_pstFlavors = bKnown ? pstFlavors : nullptr;
        // The null pointer is how the settings learn that there are no BRI ports; they then leave
        // out the objects that would use it.
        IMbPlkBriPorts* const pBriPorts = bKnown && pstFlavors->m_bBriPorts ? this : nullptr;

        m_pProvision =
            std::make_unique<CMbPlkProvisionSupplier>(pBriPorts, bKnown && pstFlavors->m_bPortsConfiguration);
        m_pProvision->Initialize(this);
        JX_ASSERT(JxSucceeded(RegisterConfig()));
        JX_ASSERT(StartConfig());
    }
    return this;
}

void CMbPlk::ReleaseFlavor()
{
    if (m_pProvision != nullptr)
    {
        StopConfig();
        UnregisterConfig();
        m_pProvision.reset();
    }
}

template <class TManager, class TCall>
void CMbPlk::Drive(const TCall& call) const
{
    // The core knows managers by their Delete function. A match therefore proves the type, which
    // the static_cast below relies on.
    IVornDeviceManager* const pDeviceMgr = GetCore()->FindDeviceMgr(&TManager::Delete);
    if (JX_ASSERT(pDeviceMgr != nullptr))
    {
        call(*static_cast<TManager*>(pDeviceMgr));
    }
}

void CMbPlk::OnInstanceAdded(const SInstance& rstInstance)
{
    m_uMaxSyncSlaves = rstInstance.m_uMaxSyncSlaves;
    const auto add = [&](auto& rManager) { rManager.OnComponentAdded(rstInstance); };

    Drive<CLedManager>(add);
    // Needs a call of its own, because this manager also takes the name of the bridge, or null
    // when the ports stay separate.
    Drive<CEthManager>(
        [&](CEthManager& r) { r.OnComponentAdded(rstInstance, m_pProvision->IsPortsBridged() ? szBRIDGE : nullptr); });
    if (m_pProvision->IsButtonEnabled())
    {
        Drive<CButtonManager>([&](CButtonManager& r) { r.Start(m_pProvision->IsPartialResetAllowed()); });
    }
    if (m_pstFlavors == nullptr)
    {
        return;
    }
    if (m_pstFlavors->m_bBriPorts)
    {
        Drive<CIsdnManager>([&](CIsdnManager& r) { StartBriPorts(r, rstInstance); });
        Drive<CIpSyncManager>(add);
    }
    else
    {
        Drive<CPotsManager>(add);
    }
}

// The order counts. The manager must have the instance before it can list its ports, and
// SetBriPorts must create their rows before IsPowerFeedingEnabled looks them up, since a port
// without a row counts as not enabled.
void CMbPlk::StartBriPorts(CIsdnManager& rManager, const SInstance& rstInstance)
{
    rManager.OnComponentAdded(rstInstance, true);
    rManager.SetClockReference(rstInstance.m_strLocation, m_pProvision->GetClockReference());

    CVector<IIsdnDevicesCtrl::SInfo> vecPorts;
    rManager.GetIsdnDevicesInfoS(vecPorts);
    CVector<CString> vecNames;
    for (const IIsdnDevicesCtrl::SInfo& rstPort : vecPorts)
    {
        vecNames.Append(rstPort.m_strName);
    }
    m_pProvision->SetBriPorts(vecNames);
    for (const CString& rstrName : vecNames)
    {
        rManager.SetPowerFeedingEnable(rstrName, m_pProvision->IsPowerFeedingEnabled(rstrName));
        rManager.SetActivationState({}, rstrName, true);
    }

    // The pointer is published last, so changes from other threads are refused until the stored
    // settings are in force. The lock is not held during the calls to m_pProvision above, some of
    // which take the supplier's own mutex.
    const CMutexLock lock(m_mutexBriPorts);
    m_pBriPorts = &rManager;
}

void CMbPlk::OnInstanceRemoved(const SInstance& rstInstance)
{
    {
        // Waits for a call that is using the manager; later ones find null. The block ends before
        // the managers are driven, so the lock is not held while they shut down.
        const CMutexLock lock(m_mutexBriPorts);
        m_pBriPorts = nullptr;
    }
    const auto remove = [&](auto& rManager) { rManager.OnComponentRemoved(rstInstance); };
    // Removal does not repeat the choices made in OnInstanceAdded. Analog and BRI managers are
    // both told, whatever the flavor, and must accept an instance they were not given.
    Drive<CPotsManager>(remove);
    Drive<CIsdnManager>(remove);
    Drive<CIpSyncManager>(remove);
    Drive<CEthManager>(remove);
    Drive<CButtonManager>([](CButtonManager& r) { r.Stop(); });
    Drive<CLedManager>(remove);
}

bool CMbPlk::GetProductName(uint32_t uFlavor, CString& rstrName)
{
    rstrName.EraseAll();
    // The flavor number in decimal is the key: flavor 9 looks for "9". Before a flavor is selected
    // there are no names, and the result is false with an empty string.
    return m_pProvision != nullptr &&
           ExtractKeyValueFromString(m_pProvision->GetProductNames(), CString(std::to_string(uFlavor)), rstrName);
}

bool CMbPlk::GetLedLabel(const CString& rstrLed, CString& rstrLabel)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_pszLabel, rstrLabel);
}

bool CMbPlk::GetLedType(const CString& rstrLed, uint32_t& ruType)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_uType, ruType);
}

bool CMbPlk::GetLedControl(const CString& rstrLed, uint16_t& ruControl)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_uControl, ruControl);
}

bool CMbPlk::GetPortLabel(const CString& rstrPort, CString& rstrLabel)
{
    return Find(ms_astPORTS, rstrPort, &SPort::m_pszLabel, rstrLabel);
}

// The board has no ports for other boards: it is its own port 0, and the place of that has no name.
bool CMbPlk::GetPortLocation(uint32_t uPort, CString& rstrLocation)
{
    rstrLocation.EraseAll();
    return uPort == 0;
}

bool CMbPlk::GetLedPortIndex(const CString&, uint8_t& ruPort)
{
    // Port 0 is the board itself, so any LED name gets it, listed or not.
    ruPort = 0;
    return true;
}

bool CMbPlk::GetLedOffset(uint32_t uPort, uint16_t& ruOffset)
{
    ruOffset = 0;
    return uPort == 0;
}

bool CMbPlk::SetClockReference(const CString& rstrPort)
{
    // Held during the manager's call too, so that OnInstanceRemoved cannot go on to remove the
    // instance in the middle of it. The other three methods for the BRI ports do the same.
    const CMutexLock lock(m_mutexBriPorts);
    return m_pBriPorts != nullptr && m_pBriPorts->SetClockReference({}, rstrPort);
}

CString CMbPlk::GetClockReference()
{
    const CMutexLock lock(m_mutexBriPorts);
    // This is the answer while no BRI ports are running.
    CString strPort = CIsdnManager::szCLOCK_REFERENCE_NONE;
    if (m_pBriPorts != nullptr)
    {
        m_pBriPorts->GetClockReference({}, strPort);
    }
    return strPort;
}

bool CMbPlk::SetPowerFeedingEnable(const CString& rstrPort, bool bEnable)
{
    const CMutexLock lock(m_mutexBriPorts);
    return m_pBriPorts != nullptr && m_pBriPorts->SetPowerFeedingEnable(rstrPort, bEnable);
}

CString CMbPlk::GetPowerFeedingState(const CString& rstrPort)
{
    const CMutexLock lock(m_mutexBriPorts);
    if (m_pBriPorts == nullptr)
    {
        return CIsdnManager::szPOWER_FEEDING_UNSUPPORTED;
    }
    CString strState;
    m_pBriPorts->GetPowerFeedingState(rstrPort, strState);
    return strState;
}

} // namespace JxTech
