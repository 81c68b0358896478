/*
 * Moves a call on by one hop per pass. HandleCall logs the call around Pass, which counts the hop
 * and then, by the type of the current destination, asks the routes, the hunts or the SIP
 * redirects for the next one; after a route, its mappings and signalling properties rewrite the
 * call. All of these read one set of rules under one lock, which is also held while rules are
 * replaced and automatic routes are added or removed. Automatic routes come in pairs for an
 * endpoint, one for the calls it makes and one for those it gets.
 */
#include "CallRouter/CCallRouter.h"

#include "Basic/JxAssert.h"

#include <cctype>

#define TRACE_ROUTER(...) VornDiagnosticTrace(ePACKAGE_CALL_ROUTER, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

namespace
{

using enum CCallInterfaceId::EType;

bool IsAuto(const CCallRouteRule& rRule)
{
    return rRule.m_eOrigin == CCallRouteRule::eAUTO;
}

// The expression that matches this text and no other.
CString MatchExactly(const CString& rstrText)
{
    // Behind a backslash these would mean something, like the letters and the digits.
    static constexpr std::string_view plain = "#'`<>";
    // The criteria look at the beginning of a property anyway, so only the end needs a mark: "*21"
    // becomes "\*21$", which does not match "*215".
    CString strExpression;
    for (const char c : rstrText.View())
    {
        if (std::isalnum(static_cast<unsigned char>(c)) == 0 && plain.find(c) == plain.npos)
        {
            strExpression += '\\';
        }
        strExpression += c;
    }
    return strExpression + '$';
}

CCallRouteRule MakeOutgoingRoute(const CCallInterfaceId& rEpId, const ICallRouter::SAutoRouteData& rstData)
{
    // A destination without a name stands for the first gateway. The assertion comes second, so
    // that an empty list of gateways matters only then; if it fails, the nameless destination is
    // kept and front() is not called.
    const bool bToGateway = *rstData.m_destinationId.GetName() == '\0' && JX_ASSERT(!rstData.m_vecGatewayIds.empty());
    CCallRouteRule rule;
    rule.m_eOrigin = CCallRouteRule::eAUTO;
    rule.m_vecSources = {rEpId};
    rule.m_destination = bToGateway ? rstData.m_vecGatewayIds.front() : rstData.m_destinationId;
    rule.m_vecMappings = rstData.m_vecOutgoingMappings;
    rule.m_strSignalingProperties = rstData.m_strOutgoingSignalingProperties;
    return rule;
}

CCallRouteRule MakeIncomingRoute(const CCallInterfaceId& rEpId, const ICallRouter::SAutoRouteData& rstData)
{
    const bool bByUsername = rstData.m_nCriteriaType == ICallRouter::eCRITERIA_SIP_USERNAME;
    CCallRouteRule rule;
    rule.m_eOrigin = CCallRouteRule::eAUTO;
    // Every gateway is a source. Without gateways the route is still made, but takes no call.
    rule.m_vecSources = rstData.m_vecGatewayIds;
    rule.m_stTested = {bByUsername ? uCP_USER : uCP_E164, eDIRECTION_CALLED};
    // The assertion does the work of setting the expression, so JX_ASSERT must evaluate its
    // argument in every build.
    JX_ASSERT(rule.m_criteria.SetExpression(rule.m_stTested.m_uType,
                                            MatchExactly(bByUsername ? rstData.m_strSipUsername : rstData.m_strE164)));
    rule.m_destination = rEpId;
    rule.m_vecMappings = rstData.m_vecIncomingMappings;
    rule.m_strSignalingProperties = rstData.m_strIncomingSignalingProperties;
    return rule;
}

// In the place of the automatic route that it renews, or else at the end.
template <typename TPredicate>
void PutAutoRoute(CCallRouteTable& rRoutes, CCallRouteRule rule, const TPredicate& isFormer)
{
    // Configured routes are passed over even if they look alike. Renewing in place keeps the
    // order, and with it the precedence, of the automatic routes.
    const auto it =
        std::ranges::find_if(rRoutes, [&](const CCallRouteRule& rRule) { return IsAuto(rRule) && isFormer(rRule); });
    if (it != rRoutes.end())
    {
        *it = std::move(rule);
    }
    else
    {
        rRoutes.AppendRule(std::move(rule));
    }
}

} // namespace

void CCallRouter::ReplaceRules(SRoutingRules stRules)
{
    const CCallRouterLock lock(this);
    std::swap(m_stRules, stRules); // The former ones are freed after the lock.
    // After the swap stRules holds the former set. Its automatic routes go behind the new
    // configured ones, so that a configured route still wins where both fit.
    for (CCallRouteRule& rFormer : stRules.m_routes)
    {
        if (IsAuto(rFormer))
        {
            m_stRules.m_routes.AppendRule(std::move(rFormer));
        }
    }
}

const SRoutingRules& CCallRouter::GetRules() const
{
    // The reference is good only as long as the caller holds the lock, since ReplaceRules
    // exchanges what it refers to.
    JX_ASSERT(m_lock.IsLocked());
    return m_stRules;
}

bool CCallRouter::HandleCall(CCall* pCall)
{
    if (!JX_ASSERT(pCall != nullptr))
    {
        return false;
    }
    TRACE_ROUTER("Call %d-%d enter in callrouter:", pCall->GetSrcCallId(), pCall->GetDstCallId());
    pCall->SyslogCall(ePACKAGE_CALL_ROUTER);
    const bool bGoesOn = Pass(*pCall);
    TRACE_ROUTER("Call %d-%d  exit from callrouter:", pCall->GetSrcCallId(), pCall->GetDstCallId());
    pCall->SyslogCall(ePACKAGE_CALL_ROUTER);
    return bGoesOn;
}

bool CCallRouter::Pass(CCall& rCall)
{
    // Routes and hunts can lead to each other in a circle; the count of hops ends that. It comes
    // before the lock, so this event is raised without it.
    if (!rCall.NextHop())
    {
        VornDiagnosticTrace(ePACKAGE_CALL_ROUTER, eTRACE_ERROR, "Call %d-%d - Too many route/hunt hop.",
                            rCall.GetSrcCallId(), rCall.GetDstCallId());
        Raise(ICallRouterEvent::eTOO_MANY_HOPS, rCall);
        return false;
    }

    const CCallRouterLock lock(this);
    switch (rCall.GetDstCallPeer()->GetInterfaceId().GetType())
    {
    case nINT_TYPE_NONE:
    case nINT_TYPE_ROUTE:
        return Route(rCall);
    case nINT_TYPE_HUNT:
        // The answer is ignored: a call to an unknown or empty hunt goes on too, but with no
        // destination inserted.
        m_stRules.m_hunts.HandleCall(rCall);
        return true;
    case nINT_TYPE_SIPREDIRECT:
        TRACE_ROUTER("Forward to SIP redirect table.");
        // A redirect is for callers on SIP; others are refused before the table is asked.
        return rCall.GetSrcCallPeer()->GetInterfaceId().GetType() == nINT_TYPE_SIP &&
               m_stRules.m_sipRedirects.HandleCall(rCall);
    default:
        return true;
    }
}

bool CCallRouter::IsThere(const CCallInterfaceId& rDestination)
{
    const CCallRouterLock lock(this);
    // A route exists if some rule has it as a source, a hunt if a rule bears its name. Other types
    // are not looked up and count as present.
    switch (rDestination.GetType())
    {
    case nINT_TYPE_ROUTE:
        return std::ranges::any_of(m_stRules.m_routes,
                                   [&](const CCallRouteRule& rRule) { return rRule.HasSource(rDestination); });
    case nINT_TYPE_HUNT:
        return std::ranges::any_of(
            m_stRules.m_hunts, [&](const CCallHuntRule& rRule) { return rRule.m_strName == rDestination.GetName(); });
    default:
        return true;
    }
}

// Only a route that asks for the whole number says whose it is: one that asks for less, as for the 0 with which all
// numbers outside begin, may lead all calls to the reception.
bool CCallRouter::IsNumberOfPhone(const CCall& rCall, const CString& rstrNumber)
{
    // The routes insert a destination into the call they are given, so a trial call with the same
    // source is used and rCall stays untouched. The number is set as both E.164 and user, since a
    // route may test either.
    CCall trial;
    *trial.GetSrcCallPeer() = *rCall.GetSrcCallPeer();
    trial.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_E164, rstrNumber);
    trial.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_USER, rstrNumber);

    const auto isPhone = [](const CCallInterfaceId& rId) { return rId.GetType() == nINT_TYPE_FXS; };
    const auto isOther = [&](const CCallInterfaceId& rId) { return rId != rCall.GetDstCallPeer()->GetInterfaceId(); };
    const CCallRouterLock lock(this);
    const CCallRouteRule* const pRoute = m_stRules.m_routes.HandleCall(trial);
    if (pRoute == nullptr || pRoute->m_stTested.m_uDirection != eDIRECTION_CALLED ||
        (pRoute->m_stTested.m_uType != uCP_E164 && pRoute->m_stTested.m_uType != uCP_USER))
    {
        return false;
    }
    CCallCriteria::CSubMatches vecMatched;
    // The table does not hand out what matched, so the criteria are asked once more. For the
    // number 201, the expression "2" matches just "2" and is refused, while "201$" matches all of
    // it.
    pRoute->m_criteria.IsMatch(trial, pRoute->m_stTested.m_uType, eDIRECTION_CALLED, ePACKAGE_CALL_ROUTER, &vecMatched);
    if (vecMatched.empty() || vecMatched.front() != rstrNumber)
    {
        return false;
    }
    const auto itHunt = std::ranges::find_if(m_stRules.m_hunts, [&](const CCallHuntRule& rHunt) {
        return CCallInterfaceId(rHunt.m_strName, nINT_TYPE_HUNT) == pRoute->m_destination;
    });
    // One level of hunt is opened. A member that is itself a hunt or a route is no telephone and
    // makes the answer false.
    const std::vector vecCalled =
        itHunt != m_stRules.m_hunts.end() ? itHunt->m_vecDestinations : std::vector{pRoute->m_destination};
    // At least one telephone must differ from the one now called. This also refuses a hunt without
    // members, for which all_of alone would be true.
    return std::ranges::all_of(vecCalled, isPhone) && std::ranges::any_of(vecCalled, isOther);
}

bool CCallRouter::Route(CCall& rCall) const
{
    const CCallRouteRule* pRoute = m_stRules.m_routes.HandleCall(rCall);
    if (pRoute == nullptr)
    {
        return true; // The call manager will find that nothing follows.
    }
    // A copy, because the mappings and signalling properties may rewrite the caller, and
    // BindSourceToNextDst needs the properties as they were before.
    const CCallProperties caller = rCall.GetSrcCallPeer()->GetProperties();
    if (!m_stRules.m_mappings.HandleCall(pRoute->m_vecMappings, rCall, 1))
    {
        // Raised with the router's lock held. As that is not recursive, the receiver must not call
        // back into methods that take it.
        Raise(ICallRouterEvent::eTOO_MANY_SUB_MAPPINGS, rCall);
        return false;
    }
    // Signalling properties come after the mappings and so prevail where both write the same
    // property. Copying to the next destination waits for both.
    m_stRules.m_signalingProperties.HandleCall(pRoute->m_strSignalingProperties, rCall,
                                               m_stRules.m_sipHeadersTranslations,
                                               m_stRules.m_callPropertiesTranslations);
    rCall.CopyPropertiesToNextDst();
    rCall.BindSourceToNextDst(caller);
    return true;
}

void CCallRouter::Raise(ICallRouterEvent::EEvent eEvent, const CCall& rCall) const
{
    if (m_pEventMgr == nullptr)
    {
        TRACE_ROUTER("No event manager has been configured.");
        return;
    }
    CString strCall;
    strCall.Format(0, "%d-%d", rCall.GetSrcCallId(), rCall.GetDstCallId());
    m_pEventMgr->OnRouterEvent(eEvent, strCall);
}

void CCallRouter::AddAutoRoute(const CCallInterfaceId& rEpId, const SAutoRouteData& rstData)
{
    // Both routes are made before the lock is taken, so calls wait only for the exchange.
    CCallRouteRule outgoing = MakeOutgoingRoute(rEpId, rstData);
    CCallRouteRule incoming = MakeIncomingRoute(rEpId, rstData);

    const CCallRouterLock lock(this);
    PutAutoRoute(m_stRules.m_routes, std::move(outgoing),
                 [&](const CCallRouteRule& rRule) { return rRule.HasSource(rEpId); });
    // The destination alone would also fit another endpoint's outgoing route that leads here, so
    // the called direction, which MakeIncomingRoute sets, is tested too.
    PutAutoRoute(m_stRules.m_routes, std::move(incoming), [&](const CCallRouteRule& rRule) {
        return rRule.m_stTested.m_uDirection == eDIRECTION_CALLED && rRule.m_destination == rEpId;
    });
}

void CCallRouter::RemoveAutoRoute(const CCallInterfaceId& rEpId)
{
    const CCallRouterLock lock(this);
    m_stRules.m_routes.RemoveRules([&](const CCallRouteRule& rRule) {
        // Besides the endpoint's own pair, this takes the automatic routes of others that lead to
        // it.
        return IsAuto(rRule) && (rRule.HasSource(rEpId) || rRule.m_destination == rEpId);
    });
}

void CCallRouter::RemoveAllAutoRoutes()
{
    const CCallRouterLock lock(this);
    m_stRules.m_routes.RemoveRules(&IsAuto);
}

void CCallRouter::InterfaceInfoChanged(const CCallInterfaceId& rEpId, const CString& rstrE164,
                                       const CString& rstrUsername, const CString& rstrName)
{
    // No lock is taken, so m_pMgr must not change while reports can arrive, and the receiver is
    // free to call the router.
    if (m_pMgr != nullptr)
    {
        m_pMgr->InterfaceInfoChanged(rEpId, rstrE164, rstrUsername, rstrName);
    }
}

void CCallRouter::Print()
{
    static constexpr char szRULE[] = "-----------------------------------";
    // Held until all is printed, so calls wait for the output.
    const CCallRouterLock lock(this);
    std::printf("%s\n-- CallRouter                    --\n%s\n", szRULE, szRULE);
    m_stRules.m_routes.Print("");
    m_stRules.m_mappings.Print("");
    m_stRules.m_hunts.Print("");
    m_stRules.m_signalingProperties.Print("");
    std::puts(szRULE);
}

} // namespace JxTech
