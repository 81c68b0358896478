/*
 * Picks a synchronisation device and runs the clock engine on it as master or slave.
 * OnServiceStarting builds the engine and the configuration supplier, then StartServiceA
 * subscribes to events and calls StartClockSync; without a fitting device or a master the engine
 * stays idle. Stopping has two halves: StopClockSync notes in m_eSequel what shall follow, and
 * OnClockSyncStopped does it once the engine has answered or a timer has run out. Changes of a
 * board's clock reference take the same way to move a slave to another board.
 */
#include "cp_IpSync/CIpSyncService.h"

#include "DcmCore/UnitIdentity.h"
#include "IpSyncDevice/IIpSyncDevicesCtrl.h"
#include "IsdnDevice/CIsdnManager.h"
#include "Services/ILQosCtrl.h"
#include "cp_IpSync/CIpSyncProvisionSupplier.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// A master that cannot be reached or does not answer, and a full one, are errors. Falling back to
// the redundant master is a warning, and the return from it plain information.
constexpr SVornMsgInfo ms_stSLAVE_REGISTERING{"ClkSyncSlaveRegistering", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stSLAVE_STARTED{"ClkSyncSlaveStarted", 20, eSEV_INFO};
constexpr SVornMsgInfo ms_stMASTER_STARTED{"ClkSyncMasterStarted", 40, eSEV_INFO};
constexpr SVornMsgInfo ms_stSLAVE_REGISTERED{"ClkSyncSlaveRegistered", 60, eSEV_INFO};
constexpr SVornMsgInfo ms_stSLAVE_UNREGISTERED{"ClkSyncSlaveUnregistered", 70, eSEV_INFO};
constexpr SVornMsgInfo ms_stCLOCK_DRIFT_DETECTED{"ClockDriftDetected", 80, eSEV_INFO};
constexpr SVornMsgInfo ms_stMASTER_NOT_RESPONDING{"ClkSyncMasterNotResponding", 90, eSEV_ERROR};
constexpr SVornMsgInfo ms_stMASTER_UNREACHABLE{"ClkSyncMasterUnreachable", 100, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNO_CONFIGURED_MASTER{"ClkSyncNoConfiguredMaster", 110, eSEV_INFO}; // Few want one.
constexpr SVornMsgInfo ms_stMAX_SLAVES_REACHED{"ClkSyncMaxSlavesReached", 120, eSEV_ERROR};
constexpr SVornMsgInfo ms_stUSING_REDUNDANT_MASTER{"ClkSyncUsingRedundantMaster", 130, eSEV_WARNING};
constexpr SVornMsgInfo ms_stRETURN_TO_PRIMARY_MASTER{"ClkSyncReturnToPrimaryMaster", 140, eSEV_INFO};

constexpr uint16_t uSERVICE_LQOS = 2500;
constexpr uint16_t uSERVICE_ISDN = 1850;
constexpr uint32_t uDEFAULT_MAX_SLAVES = 5; // Where the hardware names no number.

constexpr unsigned uTIMER_ENGINE_STOP = 0;
// One second shorter than the service's own limit below, so that an engine that does not answer
// still lets the service report its stop in time.
constexpr uint32_t uENGINE_STOP_TIMEOUT_MS = 31000;
constexpr uint32_t uSERVICE_STOP_TIMEOUT_MS = 32000;

bool IsFreeRunning(const CString& rstrClockReference)
{
    return rstrClockReference == CIsdnManager::szCLOCK_REFERENCE_NONE;
}

CString ToText(const CSocketAddr& rSlave)
{
    CString strText = rSlave.GetAddress(true);
    // The port is put behind the address, so that slaves sharing one address can be told apart in
    // the messages.
    strText.Format(strText.GetSize(), ":%d", rSlave.GetPort());
    return strText;
}

CMac GetOwnMac()
{
    CMac mac;
    mac.SetMac(GetUnitIdentity().m_strMac);
    return mac;
}

} // namespace

// Constructor and destructor stand here because the header only declares the supplier, and a
// unique_ptr needs the complete type to delete it.
CIpSyncService::CIpSyncService() = default;

CIpSyncService::~CIpSyncService() = default;

JxResult CIpSyncService::Initialize(CVornComponent* pComponent)
{
    // StartClockSync asks for the service class and for the clock references, hence the two
    // dependencies. Start and stop are asynchronous and end with NotifyStartCompleted and
    // NotifyStopCompleted.
    return CVornService::Initialize({.m_pszTextKey = "IpSync",
                                     .m_uNumKey = 3800,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uSERVICE_LQOS, uSERVICE_ISDN},
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC,
                                     .m_uStopTimeoutMs = uSERVICE_STOP_TIMEOUT_MS});
}

// The service

void CIpSyncService::OnServiceStarting()
{
    m_pProvision.reset(); // A start that failed has left it.
    // Only now may the old engine go, since the supplier that referred to it is gone.
    m_pEngine.reset(new CClkSyncEngine);
    const JxResult res =
        m_pEngine->Initialize(nullptr, VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE,
                                                             eSTORAGE_ENTITY_SERVICES, GetTextKey(), "clkSyncData"));
    JX_ASSERT(JxSucceeded(res));
    // m_onUnitType belongs to the service, so the role passes from one supplier to the next.
    m_pProvision = std::make_unique<CIpSyncProvisionSupplier>(*m_pEngine, m_onUnitType);
    m_pProvision->Initialize(this);
}

void CIpSyncService::StartServiceA()
{
    // Before the values are read, or a change in between would be lost.
    GetEventDispatcher<CQosEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CHwConfigEventsDispatcher>().RegisterListener(this, this);
    // Success does not mean that the engine runs: a slave without a free board or a master counts
    // as started and waits.
    const bool bStarted = JxSucceeded(StartClockSync());
    if (!bStarted)
    {
        StopListening();
    }
    NotifyStartCompleted(bStarted);
}

void CIpSyncService::StopServiceA()
{
    StopListening();
    // Nothing to wait for, so the stop is reported at once. Otherwise OnClockSyncStopped reports
    // it later.
    if (m_pEngine == nullptr)
    {
        NotifyStopCompleted(true);
        return;
    }
    // If a restart is under way, this replaces its sequel, and the engine is not started again.
    StopClockSync(ESequel::eSTOP);
}

void CIpSyncService::OnServiceStopped()
{
    StopListening();
    StopTimer(uTIMER_ENGINE_STOP);
    m_eSequel = ESequel::eNONE;
    m_uSyncPort = uNO_PORT;
    // The supplier goes before the engine it refers to. m_onUnitType is left alone, as the next
    // start needs it.
    m_pProvision.reset();
    m_pEngine.reset();
}

void CIpSyncService::StopListening()
{
    GetEventDispatcher<CQosEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CHwConfigEventsDispatcher>().UnregisterListener(this);
}

// Starting the engine

JxResult CIpSyncService::StartClockSync()
{
    const CString strDevice = SelectSyncDevice();
    // No failure: on a slave a board may lose its clock reference later, and
    // EvClockReferenceChangedA then starts the engine.
    if (strDevice.IsEmpty())
    {
        return resS_OK;
    }

    bool bClassFound = false;
    ILQosCtrl::SServiceClass stClass;
    if (const auto pLQosCtrl = QueryCtrl<ILQosCtrl>("LQos"))
    {
        pLQosCtrl->GetServiceClassInfoS(ILQosCtrl::eCLASS_IP_SYNC, bClassFound, stClass);
    }
    // Without the class there are no DiffServ and priority values to send with, so the start
    // fails.
    if (!JX_ASSERT(bClassFound))
    {
        return resFE_FAIL;
    }
    const CClkSyncEngine::SSettings stSettings{strDevice, m_pProvision->GetPort(), stClass.m_uDiffServ,
                                               stClass.m_uUserPriority};

    // The number also carries the role: 0 is a slave, anything else a master with that limit.
    if (const uint32_t uMaxSlaves = GetMaxSlaves(); uMaxSlaves != 0)
    {
        ClkSyncTrace(eTRACE_DEBUG, "Starting in master mode on device %s", strDevice.CStr());
        return m_pEngine->StartMaster(*this, stSettings, uMaxSlaves);
    }
    const CString strPrimary = m_pProvision->GetStaticMasterHost();
    // The primary host decides alone. A redundant host without a primary does not start a slave.
    if (strPrimary.IsEmpty())
    {
        Notify(ms_stNO_CONFIGURED_MASTER);
        return resS_OK;
    }
    ClkSyncTrace(eTRACE_DEBUG, "Starting in slave mode on device %s", strDevice.CStr());
    return m_pEngine->StartSlave(*this, stSettings, strPrimary, m_pProvision->GetRedundantStaticMasterHost(),
                                 GetOwnMac());
}

uint32_t CIpSyncService::GetMaxSlaves() const
{
    if (!m_pProvision->IsMasterUnit())
    {
        return 0;
    }
    uint32_t uMaxSlaves = 0;
    if (const auto pDevices = QueryCtrl<IIpSyncDevicesCtrl>("Dcm"))
    {
        pDevices->GetMaxSlavesS(uMaxSlaves);
    }
    // A master must not return 0, which StartClockSync would take for a slave, so an unknown limit
    // becomes 5.
    return uMaxSlaves != 0 ? uMaxSlaves : uDEFAULT_MAX_SLAVES;
}

CString CIpSyncService::SelectSyncDevice()
{
    // The highest value of the type serves as the start of the search for the lowest index, and
    // stays if no board will do.
    m_uSyncPort = uNO_PORT;
    const auto pDevices = QueryCtrl<IIpSyncDevicesCtrl>("Dcm");
    const auto pIsdn = QueryCtrl<IIsdnDevicesCtrl>("Dcm");
    if (pDevices == nullptr || pIsdn == nullptr)
    {
        return {};
    }
    CVector<IIpSyncDevicesCtrl::SInfo> vecDevices;
    CVector<IIsdnDevicesCtrl::SInfo> vecPorts;
    pDevices->GetDevicesInfoS(vecDevices);
    pIsdn->GetIsdnDevicesInfoS(vecPorts);

    // A board needs an ISDN port besides its device. A master takes it with whatever reference it
    // has; a slave is to steer the board's clock itself, so the board must follow none of its
    // lines.
    const auto willDo = [&](uint8_t uBoard) {
        CString strReference;
        return std::ranges::count(vecPorts, uBoard, &IIsdnDevicesCtrl::SInfo::m_uPortIndex) != 0 &&
               (m_pProvision->IsMasterUnit() ||
                (JX_ASSERT(pIsdn->GetClockReferenceS(uBoard, strReference)) && IsFreeRunning(strReference)));
    };
    CString strDevice;
    for (const IIpSyncDevicesCtrl::SInfo& rstDevice : vecDevices)
    {
        // The lowest fitting board wins, whatever the order of the list. With devices on boards 3,
        // 1 and 2, and board 1 following a line, 3 is taken first, 1 is passed over and 2 replaces
        // 3.
        if (rstDevice.m_uPortIndex < m_uSyncPort && willDo(rstDevice.m_uPortIndex))
        {
            m_uSyncPort = rstDevice.m_uPortIndex;
            strDevice = rstDevice.m_strDevice;
        }
    }
    return strDevice;
}

// Stopping the engine

// The thread does not wait for it: silent peers would cost half of what its watchdog allows.
void CIpSyncService::StopClockSync(ESequel eSequel)
{
    // Sequel and timer are set before the engine is told to stop, so that a quick answer finds
    // both.
    m_eSequel = eSequel;
    m_pITimerService->StartTimer(this, uTIMER_ENGINE_STOP, uENGINE_STOP_TIMEOUT_MS, nullptr, ITimerService::eONCE);
    m_pEngine->Stop([this] {
        // Brings the answer to the service's thread, where m_eSequel and the engine pointer are
        // used.
        PostToThread([this] {
            // The answer may be stale by now: the service may have freed the engine, or the timer
            // may have run out first and a restart have set the engine going again.
            if (m_pEngine != nullptr && m_pEngine->GetMode() == CClkSyncEngine::eMODE_NONE)
            {
                OnClockSyncStopped();
            }
        });
    });
}

void CIpSyncService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    // A timer that was merely stopped needs nothing. One that ran out is treated as if the engine
    // had answered.
    if (!bStopped)
    {
        OnClockSyncStopped();
    }
}

void CIpSyncService::OnClockSyncStopped()
{
    StopTimer(uTIMER_ENGINE_STOP);
    // Taken and cleared in one step. If timer and engine both report, the second finds eNONE and
    // does nothing, so no stop is reported twice.
    const ESequel eSequel = std::exchange(m_eSequel, ESequel::eNONE);
    if (eSequel == ESequel::eRESTART)
    {
        StartClockSync();
    }
    else if (eSequel == ESequel::eSTOP)
    {
        NotifyStopCompleted(true);
    }
}

// Events

void CIpSyncService::EvClockReferenceChangedA(uint8_t uBoard, const CString& rstrReference)
{
    // A restart that is under way looks at all boards when it comes to the start.
    if (m_pProvision->IsMasterUnit() || m_eSequel != ESequel::eNONE)
    {
        return;
    }
    // With board 2 in use, board 1 becoming free running causes a restart that moves there, and so
    // does board 2 beginning to follow a line. Board 3 becoming free changes nothing, as lower
    // boards come first. An idle engine is started directly, since there is nothing to stop.
    const bool bFreeRunning = IsFreeRunning(rstrReference);
    if (bFreeRunning && m_pEngine->GetMode() == CClkSyncEngine::eMODE_NONE)
    {
        StartClockSync();
    }
    else if (bFreeRunning ? uBoard < m_uSyncPort : uBoard == m_uSyncPort)
    {
        StopClockSync(ESequel::eRESTART);
    }
}

void CIpSyncService::EvIsdnPortStatusChangedA(uint8_t uBoard)
{
    if (const auto pIsdn = QueryCtrl<IIsdnDevicesCtrl>("Dcm"))
    {
        CString strReference;
        // The event does not carry the reference, so it is asked for and then judged like a
        // reported change.
        pIsdn->GetClockReferenceS(uBoard, strReference);
        EvClockReferenceChangedA(uBoard, strReference);
    }
}

void CIpSyncService::EvServiceClassDiffServChangedA(uint32_t uServiceClass, uint8_t uDiffServ, bool)
{
    if (uServiceClass == ILQosCtrl::eCLASS_IP_SYNC)
    {
        // Taken over while running, without a restart. StartClockSync reads the value anew
        // whenever it starts the engine.
        m_pEngine->SetIpTos(uDiffServ);
    }
}

void CIpSyncService::EvServiceClassUserPriorityChangedA(uint32_t uServiceClass, uint32_t uUserPriority, bool)
{
    if (uServiceClass == ILQosCtrl::eCLASS_IP_SYNC)
    {
        m_pEngine->SetVlanPriority(uUserPriority);
    }
}

// Telling the operator

void CIpSyncService::OnMasterStarted()
{
    // This and the calls below come on the engine's thread. They do no more than notify, and
    // should stay so: the service's members have no lock.
    Notify(ms_stMASTER_STARTED);
}

void CIpSyncService::OnSlaveRegistered(const CSocketAddr& rSlave, const CMac& rMac)
{
    Notify(ms_stSLAVE_REGISTERED, {ToText(rSlave), rMac.GetMacStr()});
}

void CIpSyncService::OnSlaveUnregistered(const CSocketAddr& rSlave, const CMac& rMac)
{
    Notify(ms_stSLAVE_UNREGISTERED, {ToText(rSlave), rMac.GetMacStr()});
}

void CIpSyncService::OnMaxSlavesReached(const CSocketAddr& rSlave, const CMac& rMac, uint32_t uMaxSlaves)
{
    // The limit goes along as the third argument, since it depends on the hardware.
    Notify(ms_stMAX_SLAVES_REACHED, {ToText(rSlave), rMac.GetMacStr(), uMaxSlaves});
}

void CIpSyncService::OnSlaveRegistering()
{
    Notify(ms_stSLAVE_REGISTERING);
}

void CIpSyncService::OnSlaveStarted()
{
    Notify(ms_stSLAVE_STARTED);
}

void CIpSyncService::OnMasterUnreachable(const CString& rstrHost)
{
    Notify(ms_stMASTER_UNREACHABLE, {rstrHost});
}

void CIpSyncService::OnMasterNotResponding(const CString& rstrHost)
{
    Notify(ms_stMASTER_NOT_RESPONDING, {rstrHost});
}

void CIpSyncService::OnRedundantMasterUsed(bool bRedundant)
{
    // One callback for both directions: true on the change to the redundant master, false on the
    // way back.
    Notify(bRedundant ? ms_stUSING_REDUNDANT_MASTER : ms_stRETURN_TO_PRIMARY_MASTER);
}

void CIpSyncService::OnClockDriftDetected(int32_t nAdjustmentPs)
{
    Notify(ms_stCLOCK_DRIFT_DETECTED, {nAdjustmentPs});
}

} // namespace JxTech
