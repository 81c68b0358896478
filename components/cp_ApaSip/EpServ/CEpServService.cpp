/*
 * Ties call completion to the life of the service and to the two services it works with. The
 * supplier is made before the start and dropped after the stop, while the list of call completions
 * lives as long as the service itself. Starts of the SIP and telephone services set the list to
 * work; statuses and one-shot ticks then drive it. The list reaches back through GetMonitor,
 * GetTelephones, Announce and RequestTick.
 */
#include "EpServ/CEpServService.h"

#include "EpServ/CEpServProvisionSupplier.h"
#include "Interfaces/ITelIfService.h"

namespace JxTech
{

namespace
{

constexpr uint16_t uSIP_EP = 1400;
constexpr uint16_t uPOTS = 1800;

} // namespace

CEpServService::CEpServService() = default;

CEpServService::~CEpServService() = default;

JxResult CEpServService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pComponent = pComponent;
    // Only the ITelIfService key is a dependency. The other two are merely related, so code here
    // must cope with their absence.
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {ITelIfService::uSERVICE_KEY},
                                     .m_vecRelatedServices = {uSIP_EP, uPOTS},
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

IEpServProvision* CEpServService::GetEpServProvision()
{
    return m_pSupplier.get();
}

ICallServicesProvision* CEpServService::GetCallServicesProvision()
{
    return m_pSupplier.get();
}

void CEpServService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CEpServProvisionSupplier>(*m_pComponent, m_callCompletions);
    m_pSupplier->Initialize(this);
}

void CEpServService::StartServiceA()
{
    NotifyStartCompleted(true); // Then it hears of the related services that run already.
}

void CEpServService::StopServiceA()
{
    // The timer goes first, then the entries a tick would work on, and last the pointer that the
    // monitor holds to this service.
    StopTimer(uTIMER_CALL_COMPLETION);
    m_callCompletions.Clear();
    if (ISipEpCallCompletionCtrl* const pMonitor = GetMonitor())
    {
        pMonitor->SetCallCompletionMgr(nullptr);
    }
    NotifyStopCompleted(true);
}

void CEpServService::OnServiceStopped()
{
    m_pSupplier.reset();
}

void CEpServService::OnRelatedServiceStart(uint16_t uService)
{
    if (uService == uPOTS)
    {
        m_callCompletions.RecallAll();
    }
    else if (ISipEpCallCompletionCtrl* const pMonitor = GetMonitor(); uService == uSIP_EP && pMonitor != nullptr)
    {
        // The manager is set before monitoring begins, so that the first status already has a
        // receiver.
        pMonitor->SetCallCompletionMgr(this);
        m_callCompletions.MonitorAll();
    }
}

void CEpServService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        m_callCompletions.Tick();
    }
}

void CEpServService::EvCallCompletionStatusA(unsigned uId, ECallCompletionEvent eEvent)
{
    // The id and the event are copied into the task, since the caller's arguments are gone when it
    // runs.
    PostToThread([=, this] { m_callCompletions.OnStatus(uId, eEvent); });
}

ISipEpCallCompletionCtrl* CEpServService::GetMonitor()
{
    // Asked anew at each use and null while that service is not running, so do not keep the
    // pointer.
    return IsRelatedServiceStarted("SipEp") ? m_pComponent->GetSipEpCallCompletionCtrl() : nullptr;
}

IPotsCallCompletionCtrl* CEpServService::GetTelephones()
{
    return IsRelatedServiceStarted("Pots") ? m_pComponent->GetPotsCallCompletionCtrl() : nullptr;
}

void CEpServService::Announce(const SVornMsgInfo& rstMessage, const char* pszLine, const CString& rstrTarget)
{
    Notify(rstMessage, {pszLine, rstrTarget});
}

void CEpServService::RequestTick()
{
    m_pITimerService->StartTimer(this, uTIMER_CALL_COMPLETION, CCallCompletionList::uTICK_MS, nullptr,
                                 ITimerService::eONCE);
}

} // namespace JxTech
