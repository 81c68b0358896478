/*
 * Runs the ISDN stack as a service and lets the auto-configuration restart it. OnServiceStarting
 * creates the settings supplier and the auto-configuration, then StartServiceA adds the line
 * thread and the multiplexer. StopLines and OnServiceStopped take them down again in an order that
 * lets each object outlive its users. The multiplexer is created and destroyed through StartStackS
 * and StopStackS, which do their work on the service's thread. m_bRunning decides whether a stack
 * may start and whether endpoint events are still heeded.
 */
#include "Isdn/CIsdnService.h"

#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "Interfaces/ITelIfService.h"
#include "Isdn/CIsdnProvisionSupplier.h"
#include "IsdnInterface/CIsdnMultiplexer.h"
#include "LineEngine/CLineEngine.h"
#include "TelIf/CIsdnEventMultiplexer.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uLINE_WATCHDOG_MS = 50'000;

// NotifyEvent looks events up here by id and takes the first match, so a new event needs one entry
// of its own; without it, the event hits an assertion and is dropped.
constexpr SVornMsgInfo ms_astNOTIFICATIONS[] = {
    {"PhysicalLinkStateChangedToUp", eISDN_NOTE_LINK_UP, eSEV_INFO},
    {"SignalingStateChangedToUp", eISDN_NOTE_SIGNALING_UP, eSEV_INFO},
    {"PhysicalLinkStateChangedToDown", eISDN_NOTE_LINK_DOWN, eSEV_INFO},
    {"SignalingStateChangedToDown", eISDN_NOTE_SIGNALING_DOWN, eSEV_INFO},
    {"BChannelStateChangedToFree", eISDN_NOTE_CHANNEL_FREE, eSEV_INFO},
    {"BChannelStateChangedToUsed", eISDN_NOTE_CHANNEL_USED, eSEV_INFO},
    {"GracefulLockInitiated", eISDN_NOTE_GRACEFUL_LOCK, eSEV_INFO},
    {"AbruptLockInitiated", eISDN_NOTE_ABRUPT_LOCK, eSEV_INFO},
    {"LockedSuccessfully", eISDN_NOTE_LOCKED, eSEV_INFO},
    {"UnlockedSuccessfully", eISDN_NOTE_UNLOCKED, eSEV_INFO},
    {"CannotAllocateBChannelLineLocked", eISDN_NOTE_LINE_IS_LOCKED, eSEV_WARNING},
    {"CannotAllocateBChannelMaxCalls", eISDN_NOTE_MAX_CALLS, eSEV_WARNING},
    {"CannotAllocateBChannelLimitReached", eISDN_NOTE_LIMIT_REACHED, eSEV_ERROR},
    {"CannotAllocateBChannelInvalidBChannel", eISDN_NOTE_INVALID_CHANNEL, eSEV_ERROR},
    {"BChannelsWithoutDsp", eISDN_NOTE_CHANNELS_WITHOUT_DSP, eSEV_ERROR},
    {"TimerExpiredOnceReleasing", eISDN_NOTE_TIMER_EXPIRED_ONCE, eSEV_ERROR},
    {"TimerExpiredTwiceReleasing", eISDN_NOTE_TIMER_EXPIRED_TWICE, eSEV_ERROR},
    {"AutoCancelTimeoutExpired", eISDN_NOTE_AUTO_CANCEL, eSEV_INFO},
    {"MissingExpectedBearerCap", eISDN_NOTE_MISSING_CAPABILITY, eSEV_WARNING},
    {"UnimplementedBearerCap", eISDN_NOTE_UNIMPLEMENTED_CAPABILITY, eSEV_WARNING},
    {"IncompatibleBearerCapAtDestination", eISDN_NOTE_INCOMPATIBLE_CAPABILITY, eSEV_WARNING},
    {"FrameSlipDetected", IIsdnInterfaceEvent::uFRAME_SLIP_DETECTED, eSEV_WARNING},
    {"NoCalledNumberReceivedFromSip", eISDN_NOTE_NO_CALLED_NUMBER, eSEV_WARNING},
    {"NumberDoesNotMatchDialMap", eISDN_NOTE_NO_DIAL_MAP, eSEV_WARNING},
    {"InvalidIa5DigitsInCallingPartyNumber", eISDN_NOTE_INVALID_CALLING_DIGITS, eSEV_WARNING},
    {"ReleasingCallFollowingQ931Restart", eISDN_NOTE_RESTART_RELEASES_CALL, eSEV_WARNING},
    {"CallDestroyed", eISDN_NOTE_CALL_DESTROYED, eSEV_WARNING},
    {"ReceivedDisconnectWithoutCause", eISDN_NOTE_DISCONNECT_WITHOUT_CAUSE, eSEV_ERROR},
    {"Q931RestartBadChannelIdIeNoIfIdNorBChannel", eISDN_NOTE_BAD_RESTART, eSEV_ERROR},
    {"UnhandledIsdnMessage", eISDN_NOTE_UNHANDLED_MESSAGE, eSEV_WARNING},
    {"HoldDisabled", eISDN_NOTE_HOLD_DISABLED, eSEV_INFO},
    {"HoldFailed", eISDN_NOTE_HOLD_FAILED, eSEV_ERROR},
    {"RetrieveFailed", eISDN_NOTE_RETRIEVE_FAILED, eSEV_ERROR},
    {"HoldFailedCallTransferred", eISDN_NOTE_HOLD_DURING_TRANSFER, eSEV_ERROR},
    {"IsdnAutoConfigStarted", eISDN_NOTE_AUTO_CONFIG_STARTED, eSEV_INFO},
    {"IsdnAutoConfigCancelled", eISDN_NOTE_AUTO_CONFIG_CANCELLED, eSEV_INFO},
    {"IsdnAutoConfigSucceeded", eISDN_NOTE_AUTO_CONFIG_SUCCEEDED, eSEV_INFO},
    {"IsdnAutoConfigFailed", eISDN_NOTE_AUTO_CONFIG_FAILED, eSEV_ERROR},
    {"IsdnAutoConfigInterfaceStatusSuccess", eISDN_NOTE_LINE_FOUND, eSEV_INFO},
    {"IsdnAutoConfigInterfaceStatusFail", eISDN_NOTE_LINE_NOT_FOUND, eSEV_ERROR},
};

// A text takes as many of the arguments as it has places for.
CString GetArgument(const IIsdnInterfaceEvent::TArguments& rArguments, size_t uIndex)
{
    if (uIndex >= rArguments.size())
    {
        return {};
    }
    // An argument that is not an int has to be a CString, or std::get throws.
    const int* const pnNumber = std::get_if<int>(&rArguments[uIndex]);
    return pnNumber != nullptr ? CString(std::to_string(*pnNumber)) : std::get<CString>(rArguments[uIndex]);
}

} // namespace

CIsdnService::CIsdnService() = default;
CIsdnService::~CIsdnService() = default;

JxResult CIsdnService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pComponent = pComponent;
    // Starting uses objects from all three dependencies, so they have to be there first. The start
    // and stop are asynchronous and end with NotifyStartCompleted and NotifyStopCompleted.
    return CVornService::Initialize(
        {.m_pszTextKey = szTEXT_KEY,
         .m_uNumKey = uNUM_KEY,
         .m_pComponent = pComponent,
         .m_vecDependencies = {ITelIfService::uSERVICE_KEY, CEpAdmService::uNUM_KEY, CEpServService::uNUM_KEY},
         .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CIsdnService::OnServiceStarting()
{
    OnServiceStopped(); // What a failed start has left.
    // Comes before the auto-configuration, which keeps a reference to it. The channel count of the
    // line engine tells the supplier which channels have a DSP.
    m_pSupplier = std::make_unique<CIsdnProvisionSupplier>(
        *this, *m_pComponent->GetEpAdmService(),
        m_pComponent->GetTelIfService()->GetLineEngine()->GetTotalUsableChannelCount());
    m_pAutoConfig = new CIsdnAutoConfig(*m_pSupplier, *this, *this);
}

void CIsdnService::StartServiceA()
{
    m_pLineThread = std::make_unique<CVornThread>();
    // Has to be set before StartStackS, which refuses to work while it is false. If the thread or
    // the auto-configuration fails to activate, that refusal leads into the failure branch below.
    m_bRunning =
        JxSucceeded(m_pLineThread->Activate("IsdnMultiplexer", uLINE_WATCHDOG_MS, CThread::eREAL_TIME_NORMAL)) &&
        JxSucceeded(m_pAutoConfig->Activate(GetLineThread().Get()));
    if (!StartStackS(m_pSupplier->GetInterfaceConfigs()))
    {
        m_bRunning = false;
        // StartStackS leaves a multiplexer that failed to activate in place, so it is removed
        // here. The thread and the auto-configuration stay until OnServiceStopped, which the next
        // start also calls.
        StopStackS();
        return NotifyStartCompleted(false);
    }

    // Endpoint events are requested only once the stack is up. StopLines undoes both
    // registrations.
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetIsdnLinesInfo())
    {
        m_pComponent->GetEpAdmService()->AddAdminObserverA(rstLine.m_strName, this);
        m_pComponent->GetEpAdmService()->SetAdminController(rstLine.m_strName, this);
    }
    NotifyStartCompleted(true);
}

void CIsdnService::StopServiceA()
{
    // From here on a StartStackS that still waits in the queue returns false and builds no new
    // multiplexer.
    StopLines();

    // The lines' thread cannot end before a request of the auto-configuration that waits in the queue has been served.
    PostToThread([this] { NotifyStopCompleted(true); });
}

void CIsdnService::OnServiceStopped()
{
    StopLines(); // When the component has not waited for the stop.
    if (m_pAutoConfig != nullptr)
    {
        // Released before the line thread, on which it was activated, and before the supplier it
        // refers to.
        std::exchange(m_pAutoConfig, nullptr)->Release();
    }
    m_pLineThread.reset(); // Waits until all that lived on it is gone.
    // Must outlast the thread, as the multiplexer and the auto-configuration hold references to
    // it.
    m_pSupplier.reset();
    m_setLockedLines.clear();
}

void CIsdnService::StopLines()
{
    // Makes a second call harmless: OnServiceStopped calls this again after an ordinary stop, and
    // also after a failed start, where nothing was registered.
    if (!std::exchange(m_bRunning, false))
    {
        return;
    }
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetIsdnLinesInfo())
    {
        // The endpoint service may already be gone when the component has not waited.
        if (CEpAdmService* const pEpAdm = m_pComponent->GetEpAdmService())
        {
            pEpAdm->SetAdminController(rstLine.m_strName, nullptr);
            pEpAdm->RemoveAdminObserver(rstLine.m_strName, this);
        }
        if (m_pMultiplexer != nullptr)
        {
            // The lines are locked with force, not gracefully, since the stack is removed right
            // after.
            m_pMultiplexer->SetIsdnIfLockStateA(rstLine.m_uId, true, true);
        }
    }
    // Ends a run while the supplier and the stack it works with still exist, and keeps a new one
    // from beginning.
    m_pAutoConfig->TerminateS();
    StopStackS();
}

CEComPtr<IEComUnknown> CIsdnService::GetLineThread() const
{
    // Valid only between StartServiceA and OnServiceStopped, while m_pLineThread exists.
    return CEComPtr<IEComUnknown>::Attach(m_pLineThread->GetIEComUnknown());
}

bool CIsdnService::StartStackS(std::vector<CIsdnInterfaceConfig> vecConfigs)
{
    // vecConfigs can be captured by reference because the caller waits until the function has run.
    return OnThread([&] {
        // The auto-configuration may ask for a new stack after the service has begun to stop. A
        // stack that is still there has to be removed with StopStackS first.
        if (!m_bRunning || !JX_ASSERT(m_pMultiplexer == nullptr))
        {
            return false;
        }
        ITelIfService& rTelIf = *m_pComponent->GetTelIfService();
        m_pMultiplexer =
            new CIsdnMultiplexer({*m_pSupplier, *m_pComponent->GetEpServService()->GetCallServicesProvision(), *this,
                                  *rTelIf.GetLineEngine(), *m_pComponent->GetEpAdmService()},
                                 *rTelIf.GetIsdnEventMux());
        const JxResult res = m_pMultiplexer->Activate(GetLineThread().Get(), vecConfigs);
        // The new multiplexer has not seen the locks set earlier, and without this a locked line
        // would take calls again after each restart by the auto-configuration. They are applied
        // with force, even those that began gracefully.
        for (const unsigned uLineId : m_setLockedLines)
        {
            m_pMultiplexer->SetIsdnIfLockStateA(uLineId, true, true);
        }
        return JxSucceeded(res);
    });
}

bool CIsdnService::StopStackS()
{
    return OnThread([this] {
        // The member is cleared before the teardown. Having no stack to stop counts as success, so
        // callers need not check.
        if (CIsdnMultiplexer* const pMultiplexer = std::exchange(m_pMultiplexer, nullptr))
        {
            pMultiplexer->TerminateS();
            pMultiplexer->Release();
        }
        return true;
    });
}

std::optional<unsigned> CIsdnService::FindLine(const CString& rstrLine) const
{
    unsigned uLineId = 0;
    // Gives nothing for an endpoint that is no known line, or once the lines are stopped. Callers
    // may therefore rely on m_pSupplier when they get an id.
    return m_bRunning && CHardwareInfo::Instance()->GetLineIdFromLineName(rstrLine, uLineId) ? std::optional(uLineId)
                                                                                             : std::nullopt;
}

void CIsdnService::EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce)
{
    // The name is copied, as the reference may be gone by the time the posted function runs.
    PostToThread([=, this, strLine = rstrEndpoint] {
        if (const auto uLineId = FindLine(strLine))
        {
            // Erased first in any case, so an unlock needs no branch of its own and a repeated
            // lock changes nothing.
            m_setLockedLines.erase(*uLineId);
            if (bLocked)
            {
                m_setLockedLines.insert(*uLineId);
            }
            // There is none while the auto-configuration is between two stacks. The set has kept
            // the lock, and StartStackS applies it to the next one.
            if (m_pMultiplexer != nullptr)
            {
                m_pMultiplexer->SetIsdnIfLockStateA(*uLineId, bLocked, bForce);
            }
        }
    });
}

void CIsdnService::ActivateEndpoint(const CString& rstrEndpoint, bool bActivate)
{
    // Posted so that the check in FindLine and the use of the supplier happen together on the
    // service's thread.
    PostToThread([=, this, strLine = rstrEndpoint] {
        if (const auto uLineId = FindLine(strLine))
        {
            m_pSupplier->ActivateLine(*uLineId, bActivate);
        }
    });
}

void CIsdnService::AutoConfigCompleted(bool bSuccess)
{
    NotifyEvent(bSuccess ? eISDN_NOTE_AUTO_CONFIG_SUCCEEDED : eISDN_NOTE_AUTO_CONFIG_FAILED, {});
}

void CIsdnService::AutoConfigInterfaceStatus(unsigned uLineId, bool bSuccess)
{
    NotifyEvent(bSuccess ? eISDN_NOTE_LINE_FOUND : eISDN_NOTE_LINE_NOT_FOUND,
                {CHardwareInfo::Instance()->GetLine(uLineId).m_strName});
}

void CIsdnService::NotifyEvent(uint32_t uId, TArguments arguments)
{
    const auto it = std::ranges::find(ms_astNOTIFICATIONS, uId, &SVornMsgInfo::m_uId);
    // An unknown id is dropped after the assertion, and nothing is posted any more once the
    // service is being released.
    if (JX_ASSERT(it != std::end(ms_astNOTIFICATIONS)) && !IsReleasing())
    {
        // The iterator stays valid in the posted function because the table is static. Posting
        // also keeps Notify out of the caller's hands: the supplier calls this for a channel while
        // it holds its status mutex.
        PostToThread([this, it, arguments = std::move(arguments)] {
            // Arguments that were not given become empty texts: a line name and channel 3 arrive
            // as the name, "3" and "".
            Notify(*it, {GetArgument(arguments, 0), GetArgument(arguments, 1), GetArgument(arguments, 2)});
        });
    }
}

} // namespace JxTech
