/*
 * Fits the general subscription dialog to message-summary. The base class answers a NOTIFY with
 * what InterpretNotify returns, and asks ChooseRetry what is to follow when the notifier ends the
 * subscription.
 */
#include "SipSubscription/CMwiSubscriberCx.h"

#include "SipConversions/CSipEngineHelper.h"

namespace JxTech
{

namespace
{

constexpr CTracedStateMachine::SNames stMWI_NAMES{"CMwiSubscriberCx", CSubscriberCx::ms_apszSTATES,
                                                  CSubscriberCx::ms_apszEVENTS};

} // namespace

CMwiSubscriberCx::CMwiSubscriberCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const CString& rstrTracePrefix,
                                   const CString& rstrEndpoint, const CString& rstrUser)
    : CSubscriberCx(rMgr, rStorage, stMWI_NAMES,
                    {rstrTracePrefix, "type=message-summary sub-ID=" + rstrEndpoint, rstrEndpoint, rstrUser},
                    "message-summary")
{
}

SNotifyAnswer CMwiSubscriberCx::InterpretNotify(const CSipPacket& rNotify)
{
    // Only the part before the first semicolon is passed on: "100;a=b" gives "100". Without a
    // semicolon find returns npos and the whole name is kept.
    const std::string_view user = m_stIdentity.m_strUser.View();
    const auto verdict =
        CSipEngineHelper::InterpretMwiNotify(rNotify, *m_pStorage, CString(user.substr(0, user.find(';'))));
    m_pStorage->GetMwiSubscriptionObserver()->EvInvalidMwiNotify(verdict && verdict->IsAccepted());
    // Without a verdict the notifier still gets the default answer, a 200.
    return verdict ? SNotifyAnswer{verdict->m_uStatusCode, verdict->m_pszReason} : SNotifyAnswer{};
}

SLeaseFailure::ERetry CMwiSubscriberCx::ChooseRetry(const CSipPacket& rNotify) const
{
    const CSipHeader* const pState = rNotify.GetHeaderList().Get(eHDR_SUBSCRIPTION_STATE);
    const CToken* const ptokReason = pState != nullptr ? pState->GetParam("reason") : nullptr;
    const std::string_view reason = ptokReason != nullptr ? ptokReason->View() : "";
    // A missing header or reason leaves the text empty, which ends in eRETRY_NEVER like any reason
    // not named here.
    if (reason == "deactivated" || reason == "timeout")
    {
        return SLeaseFailure::eRETRY_NOW;
    }
    return reason == "probation" ? SLeaseFailure::eRETRY_LATER : SLeaseFailure::eRETRY_NEVER;
}

} // namespace JxTech
