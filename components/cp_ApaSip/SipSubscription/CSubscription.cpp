/*
 * Turns a package into attempts at a subscription. For an attempt CreateContext asks the package
 * for its addresses, builds a context around them and initialises it. The base class decides when
 * that happens, and gets null if no attempt can be made.
 */
#include "SipSubscription/CSubscription.h"

namespace JxTech
{

namespace
{

constexpr const char* apszSTATES[] = {"ROOT",
                                      "IDLE",
                                      "PAUSE",
                                      "WAIT",
                                      "SUBSCRIPTION_COMPLEX",
                                      "SUBSCRIBING",
                                      "SUBSCRIBED",
                                      "REFRESHING",
                                      "SUBSCRIBERCANCEL",
                                      "TERMINATED"};
constexpr const char* apszEVENTS[] = {
    "SUBSCRIBE",         "UNSUBSCRIBE",          "REFRESH",           "TERMINATE",
    "NETWORK_READY",     "RETRY_TIMEOUT",        "BASIC_SUB_SUCCESS", "BASIC_SUB_FAILURE",
    "BASIC_SUB_REFRESH", "BASIC_SUB_TERMINATED", "TERM_TIMEOUT"};
constexpr CLease::SWords stWORDS{
    {"CSubscription", apszSTATES, apszEVENTS}, "subscription", "subscribing", "subscribed", "subscribing"};

} // namespace

// The base class is initialised before the members, so the trace id is read while pPackage still
// holds the package. Only then is it moved into m_pPackage.
CSubscription::CSubscription(CStorage& rStorage, std::unique_ptr<ISubscriberPackage> pPackage)
    : CLease(stWORDS, pPackage->GetTraceId()), m_rStorage(rStorage), m_pPackage(std::move(pPackage))
{
}

std::unique_ptr<CLeaseCx> CSubscription::CreateContext()
{
    // Asked for at each attempt and not stored, so a change of the gateway's settings takes effect
    // with the next one.
    const std::optional<CLeaseCx::SAddresses> addresses = m_pPackage->GetRequestAddresses();
    if (!addresses)
    {
        LeaseTrace(eTRACE_ERROR, "cannot subscribe because the addresses of the request cannot be built.");
        return nullptr;
    }
    ILeaseCxMgr& rMgr = *this;
    const CString strUser = addresses->m_contact.GetNameAddr().GetSipUri()->GetUser();
    // The context gets the package by reference; ownership stays with this object.
    auto pContext = std::make_unique<CBasicSubscriberCx>(rMgr, m_rStorage, *m_pPackage, strUser);
    return JxSucceeded(pContext->Initialize(*addresses)) ? std::move(pContext) : nullptr;
}

} // namespace JxTech
