/*
 * Builds the contexts in which one endpoint subscribes for its waiting messages, and passes the
 * status of the subscription on to the gateway's observer. The base class drives both: OpenContext
 * gets the addresses and gives back a context that is already initialised, and Publish gets the
 * status to tell.
 */
#include "SipSubscription/CMwiSubscription.h"

#include "SipSubscription/CMwiSubscriberCx.h"

namespace JxTech
{

namespace
{

constexpr const char* apszMWI_STATES[] = {
    "ROOT",       "IDLE",       "PAUSE",           "WAIT",      "SUBSCRIBE_COMPLEX", "SUBSCRIBING",
    "SUBSCRIBED", "REFRESHING", "SUBSCRIBECANCEL", "TERMINATED"};
constexpr const char* apszMWI_EVENTS[] = {
    "SUBSCRIBE",   "UNSUBSCRIBE",       "REFRESH",           "TERMINATE",         "NETWORK_READY",
    "TIMEOUT",     "BASIC_SUB_SUCCESS", "BASIC_SUB_FAILURE", "BASIC_SUB_REFRESH", "BASIC_SUB_TERMINATED",
    "TERM_TIMEOUT"};

} // namespace

const CUserLease::SUserWords CMwiSubscription::ms_stWORDS{{{"CMwiSubscription", apszMWI_STATES, apszMWI_EVENTS},
                                                           "MwiSubscription",
                                                           "Subscribeing",
                                                           "Subscribed",
                                                           "refreshing"},
                                                          "Subscribe",
                                                          "notifier"};

std::unique_ptr<CLeaseCx> CMwiSubscription::OpenContext(CLeaseCx::SAddresses stAddresses)
{
    // As in a call. Else a proxy sends the NOTIFY by UDP, also to a gateway that has none.
    for (const auto& [eTransport, pszName] : ms_aTRANSPORTS)
    {
        // Transports that equal no entry of the table, or a contact transport that is not enabled,
        // leave the contact as it came.
        if (m_rStorage.GetTransports() == eTransport && m_rStorage.IsContactTransportEnable())
        {
            stAddresses.m_contact.GetNameAddr().GetSipUri()->SetParam("transport", pszName);
        }
    }

    ILeaseCxMgr& rMgr = *this;
    auto pContext =
        std::make_unique<CMwiSubscriberCx>(rMgr, m_rStorage, m_strTracePrefix, m_strId, m_stUser.m_strUserName);
    // If Initialize fails, the context is destroyed on return and the caller gets null.
    return JxSucceeded(pContext->Initialize(stAddresses)) ? std::move(pContext) : nullptr;
}

void CMwiSubscription::Publish(EStatus eStatus)
{
    using EPublished = IMwiSubscriptionObserver::ESubStatus;
    // Publish casts the status by its number, so both enumerations must keep the same order. A
    // shift that reaches this value stops the build.
    static_assert(static_cast<EPublished>(EStatus::eINVALID_RESPONSE) == EPublished::eMWISUB_FAIL_INVALID_RESPONSE);

    m_rStorage.GetMwiSubscriptionObserver()->EvMwiSubscriptionStatus(
        m_rStorage.GetCallInterfaceId(), m_strId, static_cast<EPublished>(eStatus), m_server, m_stUser.m_strUserName,
        m_stUser.m_strFriendlyName);
}

} // namespace JxTech
