/*
 * Builds the call control of the unit's analog lines from the hardware description, takes it down
 * again, and relays messages between the lines and the other services. A start makes the supplier,
 * the line thread, the player and the call services in that order, then one object per telephone
 * or network line, with relays shared by device. A stop terminates the lines first, may pause for
 * a relay, and then lets go of what the lines have shared. Reports from the lines are copied and
 * posted, so the maps need no lock.
 */
#include "Pots/CPotsService.h"

#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "EpServ/CSipCallPropertiesConverter.h"
#include "Interfaces/ITelIfService.h"
#include "LineEngine/CLineEngine.h"
#include "Pots/CPotsCallServices.h"
#include "Pots/CPotsProvisionSupplier.h"
#include "VoicePrompts/CHexAndDigitPlayer.h"

namespace JxTech
{

namespace
{

using IMgr = IFxsInterfaceMgr;

constexpr uint16_t uMIPT = 1600;
constexpr uint32_t uLINE_WATCHDOG_MS = 50'000;
constexpr unsigned uLINES_RELEASED_MS = 2000;

struct SNotification
{
    enum EService
    {
        eEP_SERV,
        ePOTS
    };

    IMgr::ENotification m_eNotification;
    EService m_eService; // In whose name, and from whose catalog.
    SVornMsgInfo m_stMessage;
};

// Numbers are unique within a service, not across the table: 10 is CallHold for one and
// EndpointPowerProtectionStart for the other. AnnounceA drops a notification without a row, after
// an assertion.
constexpr SNotification ms_astNOTIFICATIONS[] = {
    {IMgr::eNOTIFY_CALL_HOLD, SNotification::eEP_SERV, {"CallHold", 10, eSEV_DEBUG}},
    {IMgr::eNOTIFY_CALL_UNHOLD, SNotification::eEP_SERV, {"CallUnhold", 20, eSEV_DEBUG}},
    {IMgr::eNOTIFY_CALL_WAITING, SNotification::eEP_SERV, {"CallWaiting", 30, eSEV_DEBUG}},
    {IMgr::eNOTIFY_SECOND_CALL, SNotification::eEP_SERV, {"SecondCall", 40, eSEV_DEBUG}},
    {IMgr::eNOTIFY_BLIND_TRANSFER, SNotification::eEP_SERV, {"BlindTransfer", 50, eSEV_DEBUG}},
    {IMgr::eNOTIFY_ATTENDED_TRANSFER, SNotification::eEP_SERV, {"AttendedTransfer", 60, eSEV_DEBUG}},
    {IMgr::eNOTIFY_CONFERENCE_START, SNotification::eEP_SERV, {"ConferenceStart", 70, eSEV_DEBUG}},
    {IMgr::eNOTIFY_CONFERENCE_NO_RESOURCE, SNotification::eEP_SERV, {"ConferenceFailNoResource", 75, eSEV_ERROR}},
    {IMgr::eNOTIFY_CONFERENCE_END, SNotification::eEP_SERV, {"ConferenceEnd", 80, eSEV_DEBUG}},
    {IMgr::eNOTIFY_FORWARD_ON_BUSY, SNotification::eEP_SERV, {"CallForwardOnBusy", 90, eSEV_DEBUG}},
    {IMgr::eNOTIFY_FORWARD_NO_ANSWER, SNotification::eEP_SERV, {"CallForwardNoAnswer", 100, eSEV_DEBUG}},
    {IMgr::eNOTIFY_FORWARD_UNCONDITIONAL, SNotification::eEP_SERV, {"CallForwardUnconditional", 110, eSEV_DEBUG}},
    {IMgr::eNOTIFY_POWER_PROTECTION_START, SNotification::ePOTS, {"EndpointPowerProtectionStart", 10, eSEV_ERROR}},
    {IMgr::eNOTIFY_POWER_PROTECTION_END, SNotification::ePOTS, {"EndpointPowerProtectionEnd", 20, eSEV_ERROR}},
    {IMgr::eNOTIFY_POWER_PROTECTION_LOWER_LOOP_CURRENT,
     SNotification::ePOTS,
     {"EndpointPowerProtectionLowerCurrentLoop", 30, eSEV_ERROR}},
    {IMgr::eNOTIFY_MESSAGE_WAITING, SNotification::ePOTS, {"MessageWaitingMessageAwaitingAttention", 40, eSEV_DEBUG}},
    {IMgr::eNOTIFY_NO_MESSAGE_WAITING,
     SNotification::ePOTS,
     {"MessageWaitingNoMessageAwaitingAttention", 50, eSEV_DEBUG}},
    {IMgr::eNOTIFY_AUTO_CANCEL_TIMEOUT, SNotification::ePOTS, {"MessageAutoCancelTimeout", 60, eSEV_INFO}},
};

CString DescribeDestination(const CCallProperties* pDestination)
{
    CString strDestination = "?";
    if (JX_ASSERT(pDestination != nullptr))
    {
        CSipCallPropertiesConverter::ConvertCallPropertiesToString(*pDestination, strDestination);
    }
    return strDestination;
}

// Null, after an assertion, when the class is not there.
template <typename TInterface>
CEComPtr<TInterface> Create()
{
    CEComPtr<TInterface> spInterface;
    const JxResult res = spInterface.CreateInstance(TInterface::ms_clsid);
    JX_ASSERT(JxSucceeded(res));
    return spInterface;
}

} // namespace

// Defined here, as is the destructor, because the types held by unique_ptr are incomplete in the
// header.
CPotsService::CPotsService() = default;

CPotsService::~CPotsService() = default;

JxResult CPotsService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pComponent = pComponent;
    // StartServiceA uses the first three of these services without a null check, so they have to
    // be there before this one starts.
    return CVornService::Initialize(
        {.m_pszTextKey = szTEXT_KEY,
         .m_uNumKey = uNUM_KEY,
         .m_pComponent = pComponent,
         .m_vecDependencies = {ITelIfService::uSERVICE_KEY, CEpAdmService::uNUM_KEY, CEpServService::uNUM_KEY, uMIPT},
         .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CPotsService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CPotsProvisionSupplier>(*this, *m_pComponent);
}

void CPotsService::StartServiceA()
{
    // The order counts: player, relays and lines are activated on this thread, and Describe copies
    // the addresses of the player and the call services into the description of a line.
    m_pLineThread = std::make_unique<CVornThread>();
    m_pLineThread->Activate("FxsInterface", uLINE_WATCHDOG_MS, CThread::eREAL_TIME_NORMAL);
    // A counted object held by a bare pointer; StopLines gives the reference back.
    m_pPlayer = new CHexAndDigitPlayer(m_pComponent->GetTelIfService()->GetLineEngine());
    m_pPlayer->Activate(GetLineThread().Get());
    m_pCallServices = std::make_unique<CPotsCallServices>(*m_pComponent->GetEpServService()->GetCallServicesProvision(),
                                                          *m_pSupplier);

    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetPotsLinesInfo())
    {
        // Describe takes the first channel, which an empty list does not have.
        if (!JX_ASSERT(!rstLine.m_vecChannels.empty()))
        {
            continue;
        }
        if (rstLine.m_uType == CHardwareInfo::eLINE_FXS)
        {
            StartTelephone(rstLine);
        }
        else if (rstLine.m_uType == CHardwareInfo::eLINE_FXO)
        {
            StartNetworkLine(rstLine);
        }
    }
    // A line whose object could not be created is missing from its map and does not fail the
    // start.
    NotifyStartCompleted(true);
}

void CPotsService::StartTelephone(const CHardwareInfo::SLine& rstLine)
{
    // Describe makes the relay even when this telephone will not get it: it has to be switched off
    // here, and a network line on the same device may still use it.
    SAnalogLine stLine = Describe(rstLine, CCallInterfaceId::nINT_TYPE_FXS);
    if (stLine.m_pBypass != nullptr && m_pSupplier->IsBypassActivationPowerOff(rstLine.m_strName))
    {
        // Then the relay falls only with the power. The last stop may have left it there, under another setting.
        if (CEComPtr<IFxsBypassCtrl> spRelay; JX_ASSERT(JxSucceeded(spRelay.QueryFrom(stLine.m_pBypass))))
        {
            spRelay->ActivateBypass(false);
        }
        stLine.m_pBypass = nullptr;
    }
    if (const CEComPtr<IFxsInterface> spLine = Create<IFxsInterface>())
    {
        spLine->Initialize(stLine, m_pComponent->GetTelIfService()->GetLineEngine(), m_pSupplier.get(), this);
        ActivateLine(rstLine.m_strName, *spLine);
        m_mapTelephones[rstLine.m_strName] = spLine;
    }
}

void CPotsService::StartNetworkLine(const CHardwareInfo::SLine& rstLine)
{
    const SAnalogLine stLine = Describe(rstLine, CCallInterfaceId::nINT_TYPE_FXO);
    if (const CEComPtr<IFxoInterface> spLine = Create<IFxoInterface>())
    {
        spLine->Initialize(stLine, m_pComponent->GetTelIfService()->GetLineEngine(), m_pSupplier.get(), this);
        ActivateLine(rstLine.m_strName, *spLine);
        m_mapNetworkLines[rstLine.m_strName] = spLine;
    }
}

// The pointers in the result are borrowed. The player, the call services and the relay belong to
// this service, and StopLines ends the lines before it lets go of them.
SAnalogLine CPotsService::Describe(const CHardwareInfo::SLine& rstLine, int nType)
{
    return {.m_id = {rstLine.m_strName, nType},
            .m_uLineId = rstLine.m_uId,
            .m_uChannelId = rstLine.m_vecChannels.front().m_uId,
            .m_pLineStatusMgr = m_pComponent->GetEpAdmService(),
            .m_pCallServicesProvision = m_pCallServices.get(),
            .m_pPlayer = m_pPlayer,
            .m_pBypass = rstLine.m_bBypassPresent ? GetOrCreateBypassConfig(rstLine.m_strBypassDevice) : nullptr};
}

// The first line on a device creates the relay and the next one gets the same object, so a
// telephone and a network line on "/dev/relay" have one between them. After a failed creation the
// entry stays null, and the next line on that device tries again.
IFxsBypassConfig* CPotsService::GetOrCreateBypassConfig(const CString& rstrDevice)
{
    CEComPtr<IFxsBypassConfig>& rspRelay = m_mapRelays[rstrDevice];
    if (!rspRelay && (rspRelay = Create<IFxsBypassConfig>()))
    {
        rspRelay->Initialize(rstrDevice.CStr());
        rspRelay->Activate(GetLineThread().Get());
    }
    return rspRelay.Get();
}

// Activation comes first, because the registration brings the line its state: "EpAdm" tells a new
// line, through this service, whether it is enabled and locked.
void CPotsService::ActivateLine(const CString& rstrLine, IAnalogInterface& rInterface)
{
    rInterface.Activate(GetLineThread().Get());
    CEpAdmService& rEpAdm = *m_pComponent->GetEpAdmService();
    rEpAdm.AddAdminObserverA(rstrLine, this);
    rEpAdm.SetAdminController(rstrLine, this);
}

// Attach takes over the reference that GetIEComUnknown has added. Callers pass Get() of the
// temporary, which lives until their call returns.
CEComPtr<IEComUnknown> CPotsService::GetLineThread() const
{
    return CEComPtr<IEComUnknown>::Attach(m_pLineThread->GetIEComUnknown());
}

// Stops in one step or in two. When a telephone has asked for its relay during a call on the
// network line, the activation is delayed, and FinishStop waits for the timer, 2000 ms later.
// Otherwise it runs at once.
void CPotsService::StopServiceA()
{
    TerminateLines(m_mapTelephones);
    TerminateLines(m_mapNetworkLines);
    const auto isAwaited = [](const auto& rEntry) { return rEntry.second && rEntry.second->IsActivationDelayed(); };
    if (std::ranges::none_of(m_mapRelays, isAwaited))
    {
        return FinishStop();
    }
    // The exchange is to see the end of a call before a relay hands its line to a telephone.
    m_pITimerService->StartTimer(this, uTIMER_LINES_RELEASED, uLINES_RELEASED_MS, nullptr, ITimerService::eONCE);
}

void CPotsService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    // StopLines stops this timer itself, and that must not count as its expiry, or the stop would
    // be completed twice.
    if (!bStopped)
    {
        FinishStop();
    }
}

void CPotsService::FinishStop()
{
    StopLines();
    NotifyStopCompleted(true);
}

void CPotsService::OnServiceStopped()
{
    StopLines(); // When the component has not waited for the stop.
    m_pSupplier.reset();
}

void CPotsService::StopLines()
{
    // A second call ends here: after FinishStop, OnServiceStopped comes this way again, and
    // m_pPlayer is already null.
    if (!IsRunning())
    {
        return;
    }
    StopTimer(uTIMER_LINES_RELEASED);
    // Already empty after StopServiceA; there is work left when the stop went straight to
    // OnServiceStopped.
    TerminateLines(m_mapTelephones);
    TerminateLines(m_mapNetworkLines);
    m_mapRelays.clear();
    std::exchange(m_pPlayer, nullptr)->Release();
    m_pLineThread.reset(); // Waits until all that lived on it is gone.
    // After the thread, as the lines were given its address and may use it until they are gone.
    m_pCallServices.reset();

    // The next lines refuse calls until they have started, and only then do they report.
    for (auto& [rstrLine, rstStatus] : m_mapStatus)
    {
        // m_eLink is left as it was, so the last known link outlives a restart.
        rstStatus.m_eState = eLINE_DOWN;
    }
}

// The line is taken out of "EpAdm" first, so that no new lock or enable request comes for one that
// is ending. A request already posted finds no line in the map and is dropped. "EpAdm" may be gone
// by now, hence the check.
template <typename TInterface>
void CPotsService::TerminateLines(CByName<TInterface>& rmapLines)
{
    for (const auto& [rstrLine, rspLine] : rmapLines)
    {
        if (CEpAdmService* const pEpAdm = m_pComponent->GetEpAdmService())
        {
            pEpAdm->SetAdminController(rstrLine, nullptr);
            pEpAdm->RemoveAdminObserver(rstrLine, this);
        }
        rspLine->Terminate();
    }
    rmapLines.clear();
}

IFxsInterface* CPotsService::FindTelephone(const CString& rstrLine) const
{
    const auto it = m_mapTelephones.find(rstrLine);
    return it == m_mapTelephones.end() ? nullptr : it->second.Get();
}

IAnalogInterface* CPotsService::FindLine(const CString& rstrLine) const
{
    // Network lines first, then telephones. The cast gives both branches a common type, which
    // pointers to IFxsInterface and IFxoInterface alone do not have.
    const auto it = m_mapNetworkLines.find(rstrLine);
    return it == m_mapNetworkLines.end() ? static_cast<IAnalogInterface*>(FindTelephone(rstrLine)) : it->second.Get();
}

CPotsService::SLineStatus CPotsService::GetLineStatus(const CString& rstrLine) const
{
    const auto it = m_mapStatus.find(rstrLine);
    return it == m_mapStatus.end() ? SLineStatus() : it->second;
}

void CPotsService::EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce)
{
    // The name is copied because the reference may be dead when the call runs, and the line is
    // looked up only then, since it may have stopped meanwhile.
    PostToThread([=, this, strLine = rstrEndpoint] {
        if (IAnalogInterface* const pLine = FindLine(strLine))
        {
            pLine->SetLockA(bLocked, bForce);
        }
    });
}

void CPotsService::ActivateEndpoint(const CString& rstrEndpoint, bool bActivate)
{
    PostToThread([=, this, strLine = rstrEndpoint] {
        if (IAnalogInterface* const pLine = FindLine(strLine))
        {
            pLine->SetEnableA(bActivate, false);
        }
    });
}

void CPotsService::EvMwiStateChanged(const CString& rstrEndpoint, IMwiCtrl::EState eState,
                                     IMwiCtrl::EActivation eActivation)
{
    // Without this an unknown state would reach the telephone as "no messages", for the comparison
    // below knows just two outcomes.
    if (eState == IMwiCtrl::eSTATE_UNKNOWN || eActivation == IMwiCtrl::eNO_OBSERVER)
    {
        return;
    }
    PostToThread([=, this, strLine = rstrEndpoint] {
        if (IFxsInterface* const pTelephone = FindTelephone(strLine))
        {
            pTelephone->SetMessageIsWaitingA(eState == IMwiCtrl::eMESSAGES_WAITING);
        }
    });
}

// This and the next two methods read the map directly instead of posting, so the caller has to be
// on the service's thread already.
void CPotsService::ExecuteCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                          const CCallProperties& rDestination)
{
    if (IFxsInterface* const pTelephone = FindTelephone(rSource.GetName()))
    {
        pTelephone->ExecuteCallCompletionA(uId, rDestination);
    }
}

void CPotsService::PollCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                       const CCallProperties& rDestination)
{
    if (IFxsInterface* const pTelephone = FindTelephone(rSource.GetName()))
    {
        pTelephone->PollCallCompletionA(uId, rDestination);
    }
}

void CPotsService::CancelCallCompletionA(unsigned uId, const CCallInterfaceId& rSource)
{
    if (IFxsInterface* const pTelephone = FindTelephone(rSource.GetName()))
    {
        pTelephone->CancelCallCompletionA(uId);
    }
}

void CPotsService::SetLineStateA(const CCallInterfaceId& rId, ELineState eState)
{
    PostToThread([=, this, id = rId] {
        // A report posted before the stop can run after it, and would overwrite the eLINE_DOWN
        // that StopLines has set. eLINE_DOWN is also the highest value accepted.
        if (IsRunning() && JX_ASSERT(eState <= eLINE_DOWN))
        {
            m_mapStatus[id.GetName()].m_eState = eState;
        }
    });
}

void CPotsService::SetLinkStatusA(const CCallInterfaceId& rId, ELineStatus eStatus)
{
    PostToThread([=, this, id = rId] {
        m_mapStatus[id.GetName()].m_eLink = eStatus;
        // An unknown link changes nothing at "EpAdm": after up and then unknown the line stays
        // ready, while down makes it not ready.
        if (CEpAdmService* const pEpAdm = m_pComponent->GetEpAdmService();
            pEpAdm != nullptr && eStatus != eLINK_UNKNOWN)
        {
            pEpAdm->SetLineReadyA(id, eStatus == eLINK_UP);
        }
    });
}

void CPotsService::ServiceNotificationA(const CCallInterfaceId& rId, ENotification eNotification, unsigned uFirst,
                                        unsigned uSecond, const CCallProperties* pDestination)
{
    // Relies on the enumerators from eNOTIFY_FORWARD_UNCONDITIONAL to eNOTIFY_FORWARD_ON_BUSY
    // standing together. For these the first argument is the destination, turned into text before
    // the post since the pointer may not live that long; for the others it is uFirst.
    const bool bForwarding = eNotification >= eNOTIFY_FORWARD_UNCONDITIONAL && eNotification <= eNOTIFY_FORWARD_ON_BUSY;
    AnnounceA(rId, eNotification, bForwarding ? DescribeDestination(pDestination) : CString(std::to_string(uFirst)),
              uSecond);
}

void CPotsService::PowerProtectionEventA(const CCallInterfaceId& rId, ENotification eNotification, int nValue)
{
    AnnounceA(rId, eNotification, CString(std::to_string(nValue)), 0);
}

// A text takes as many of the arguments as it has places for.
void CPotsService::AnnounceA(const CCallInterfaceId& rId, ENotification eNotification, const CString& rstrFirst,
                             unsigned uSecond)
{
    const SNotification* const pstRow =
        std::ranges::find(ms_astNOTIFICATIONS, eNotification, &SNotification::m_eNotification);
    if (!JX_ASSERT(pstRow != std::end(ms_astNOTIFICATIONS)))
    {
        return;
    }
    PostToThread([=, this, id = rId, strFirst = rstrFirst] {
        // The cast gives both branches one type. "EpServ" can be gone by the time this runs; then
        // the message is dropped.
        const CVornService* const pService = pstRow->m_eService == SNotification::ePOTS
                                                 ? static_cast<CVornService*>(this)
                                                 : m_pComponent->GetEpServService();
        if (pService != nullptr)
        {
            pService->Notify(pstRow->m_stMessage, {id.GetName(), strFirst, uSecond});
        }
    });
}

// call(service) runs on the component's thread, unless "EpServ" has stopped meanwhile.
template <typename TCall>
void CPotsService::PostToEpServ(TCall call)
{
    // Both pointers are checked when the call runs, not when it is posted. The calls handed in
    // below use the provision without a check of their own.
    PostToThread([this, call] {
        if (CEpServService* const pEpServ = m_pComponent->GetEpServService();
            pEpServ != nullptr && pEpServ->GetEpServProvision() != nullptr)
        {
            call(*pEpServ);
        }
    });
}

void CPotsService::ActivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType,
                                    const CCallProperties& rTarget)
{
    PostToEpServ([=, id = rId, target = rTarget](CEpServService& rEpServ) {
        rEpServ.GetEpServProvision()->ActivateForwarding(id, eType, target);
    });
}

void CPotsService::DeactivateForwardA(const CCallInterfaceId& rId, IEpServProvision::EForwardType eType)
{
    PostToEpServ(
        [=, id = rId](CEpServService& rEpServ) { rEpServ.GetEpServProvision()->DeactivateForwarding(id, eType); });
}

void CPotsService::AddCallCompletionA(const SCallToComplete& rstCall, ECallCompletionKind eKind)
{
    PostToEpServ([=, stCall = rstCall](CEpServService& rEpServ) {
        rEpServ.GetCallCompletionCtrl().ActivateCallCompletion(stCall, eKind);
    });
}

void CPotsService::CallCompletionResultA(const CCallInterfaceId&, unsigned uCallCompletionId,
                                         ECallCompletionEnd eResult)
{
    // The number of the completion is enough here; the id of the line is not used.
    PostToEpServ([=](CEpServService& rEpServ) {
        rEpServ.GetCallCompletionCtrl().RemoveCallCompletion(uCallCompletionId, eResult);
    });
}

void CPotsService::RemoveCallCompletionsA(const CCallInterfaceId& rId, ECallCompletionEnd eResult)
{
    PostToEpServ([=, id = rId](CEpServService& rEpServ) {
        rEpServ.GetCallCompletionCtrl().RemoveLineCallCompletions(id, eResult);
    });
}

void CPotsService::PollCallCompletionResultA(const CCallInterfaceId&, unsigned uCallCompletionId,
                                             EPollCallCompletionResult eResult)
{
    PostToEpServ([=](CEpServService& rEpServ) {
        rEpServ.GetCallCompletionCtrl().CallCompletionPolled(uCallCompletionId, eResult);
    });
}

} // namespace JxTech
