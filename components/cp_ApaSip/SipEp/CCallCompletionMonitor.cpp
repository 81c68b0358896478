#include "SipEp/CCallCompletionMonitor.h"

#include "NlmCore/VornDiagnosticTrace.h"

#include <ranges>

namespace JxTech
{

void CCallCompletionMonitor::AddCallCompletionA(unsigned uId, const CCallInterfaceId& rSource,
                                                const CCallProperties& rSourceProperties,
                                                const CCallInterfaceId& rDestination,
                                                const CCallProperties& rDestinationProperties)
{
    if (!JX_ASSERT(!m_mapWatches.contains(uId)))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
                            "CSipEpService::AddCallCompletionA - Call completion %d already exist.", uId);
        return;
    }
    if (rDestination.GetType() != CCallInterfaceId::nINT_TYPE_SIP || !m_rGateways.HasGateway(rDestination.GetName()))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
                            "CSipEpService::AddCallCompletionA - Invalid interface type");
        Report(uId, eCC_EVENT_MONITORING_FAILURE);
        return;
    }
    Subscribe(m_mapWatches[uId] = {rSource.GetName(), rDestination.GetName(), rSourceProperties, rDestinationProperties,
                                   m_uNextSubscriptionId++});
}

void CCallCompletionMonitor::RemoveCallCompletionA(unsigned uId)
{
    const auto watch = m_mapWatches.extract(uId);
    if (!watch)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_WARNING,
                            "CSipEpService::RemoveCallCompletionA - Call completion %d doesn't not exist.", uId);
    }
    else if (const auto subscriptions = m_rGateways.GetSubscriptions(watch.mapped().m_strGateway))
    {
        subscriptions->RemoveA(watch.mapped().m_uSubscriptionId);
    }
}

void CCallCompletionMonitor::OnGatewayStarted(const CString& rstrGateway)
{
    for (const SCallCompletionMonitoring& rst : m_mapWatches | std::views::values)
    {
        if (rst.m_strGateway == rstrGateway)
        {
            Subscribe(rst);
        }
    }
}

void CCallCompletionMonitor::OnDialogState(uint32_t uSubscriptionId,
                                           IDialogSubscriptionObserver::EDialogState eState) const
{
    constexpr ECallCompletionEvent aeBY_STATE[] = {eCC_EVENT_TARGET_IDLE, eCC_EVENT_TARGET_BUSY,
                                                   eCC_EVENT_TARGET_ACTIVE, eCC_EVENT_TARGET_UNKNOWN};
    for (const auto& [uId, rst] : m_mapWatches)
    {
        if (rst.m_uSubscriptionId == uSubscriptionId)
        {
            return Report(uId, aeBY_STATE[eState]);
        }
    }
}

void CCallCompletionMonitor::Subscribe(const SCallCompletionMonitoring& rst) const
{
    if (const auto subscriptions = m_rGateways.GetSubscriptions(rst.m_strGateway))
    {
        subscriptions->AddA(rst.m_uSubscriptionId, rst.m_strSource, rst.m_srcProperties, rst.m_dstProperties);
        subscriptions->SubscribeA(rst.m_uSubscriptionId);
    }
}

void CCallCompletionMonitor::Report(unsigned uId, ECallCompletionEvent eEvent) const
{
    if (m_pCallCompletionMgr != nullptr)
    {
        m_pCallCompletionMgr->EvCallCompletionStatusA(uId, eEvent);
    }
}

} // namespace JxTech
