/*
 * Finds the next destination of a call. The table asks its rules in order, and the first whose
 * source and criteria both fit inserts its destination behind the current one and is returned, so
 * that the router can apply the mappings and signalling properties it names. The order of the
 * rules thus decides between several that fit.
 */
#include "CallRouter/CCallRouteTable.h"

#define TRACE_ROUTE(...) VornDiagnosticTrace(ePACKAGE_CALL_ROUTE_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

// Picks the one interface that stands for the origin of the call and looks for it among the
// sources. For a call sent to a route, that is the route itself; for a call with no destination
// yet, it is the forwarder if there is one, or else the caller's interface.
bool CCallRouteRule::IsSourceMatch(const CCall& rCall) const
{
    const CCallInterfaceId& rDstId = rCall.GetDstCallPeer()->GetInterfaceId();
    const CCallInterfaceId& rForwarder = rCall.GetDstCallPeer()->m_forwarder;
    const bool bNew = rDstId.GetType() == CCallInterfaceId::nINT_TYPE_NONE;
    // A call already bound for a hunt or an endpoint is no matter for routes.
    if (!bNew && rDstId.GetType() != CCallInterfaceId::nINT_TYPE_ROUTE)
    {
        return false;
    }
    const CCallInterfaceId& rKey = !bNew                   ? rDstId
                                   : rForwarder.IsCaller() ? rForwarder
                                                           : rCall.GetSrcCallPeer()->GetInterfaceId();
    return std::ranges::any_of(m_vecSources, [&](const CCallInterfaceId& rSource) {
        TRACE_ROUTE("Source interface %s %s source criteria %s", rKey.ToString().CStr(),
                    rKey == rSource ? "matches" : "doesn't match", rSource.ToString().CStr());
        return rKey == rSource;
    });
}

bool CCallRouteRule::HandleCall(CCall& rCall) const
{
    // The source is tested first, so a rule without sources takes no call whatever its criteria.
    // The matched groups are not needed here.
    if (!IsSourceMatch(rCall) ||
        !m_criteria.IsMatch(rCall, m_stTested.m_uType, m_stTested.m_uDirection, ePACKAGE_CALL_ROUTE_TABLE, nullptr))
    {
        return false;
    }
    rCall.InsertDst(rCall.GetDstCallPeer())->SetInterfaceId(m_destination);
    TRACE_ROUTE("Insert new destination %s.", m_destination.ToString().CStr());
    return true;
}

void CCallRouteRule::Print(const CString& rstrPrefix) const
{
    const char* pszPrefix = rstrPrefix.CStr();
    std::printf("%s- Source(s):\n", pszPrefix);
    for (const CCallInterfaceId& rSource : m_vecSources)
    {
        rSource.Print(rstrPrefix + "  ");
    }
    std::printf("%s- Criteria:\n", pszPrefix);
    std::printf("%s    - Type = %s\n", pszPrefix, CCallProperties::ConvertTypeToStr(m_stTested.m_uType));
    std::printf("%s    - Direction = %s\n", pszPrefix, GetDirectionTitle(m_stTested.m_uDirection));
    m_criteria.Print(rstrPrefix + "      ");
    std::printf("%s- Destination:\n", pszPrefix);
    m_destination.Print(rstrPrefix + "  ");
    for (const CString& rstrMapping : m_vecMappings)
    {
        std::printf("%s- Mapping: %s\n", pszPrefix, rstrMapping.CStr());
    }
    std::printf("%s- Signaling Properties:\n%s     %s", pszPrefix, pszPrefix, m_strSignalingProperties.CStr());
}

const CCallRouteRule* CCallRouteTable::HandleCall(CCall& rCall) const
{
    TRACE_ROUTE("Handle Call %d-%d.", rCall.GetSrcCallId(), rCall.GetDstCallId());
    for (const CCallRouteRule& rRule : *this)
    {
        if (rRule.HandleCall(rCall))
        {
            return &rRule;
        }
    }
    return nullptr;
}

} // namespace JxTech
