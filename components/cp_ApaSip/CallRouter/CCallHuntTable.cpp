/*
 * Replaces a hunt that a call has as its destination with the members of that hunt. The table
 * offers the call to its rules in order until one takes it; a rule does so when the current
 * destination bears its name, and then inserts its members behind that destination. Members of a
 * ring group share a call group, the others carry the time-out and the causes of the rule. The
 * count of handled calls outlives a call, and the router guards it with its lock.
 */
#include "CallRouter/CCallHuntTable.h"

#define TRACE_HUNT(...) VornDiagnosticTrace(ePACKAGE_CALL_HUNT_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

bool CCallHuntRule::RemoveUnsupportedDestinations()
{
    const auto isNoPhone = [](const CCallInterfaceId& rId) { return rId.GetType() != CCallInterfaceId::nINT_TYPE_FXS; };
    // The algorithm is tested first, so other hunts keep their destinations and answer false. The
    // list may end up empty.
    return m_eAlgorithm == eSIMULTANEOUS && std::erase_if(m_vecDestinations, isNoPhone) != 0;
}

bool CCallHuntRule::HandleCall(CCall& rCall)
{
    // An empty hunt must be refused here, since InsertMember divides by the number of members.
    if (rCall.GetDstCallPeer()->GetInterfaceId() != CCallInterfaceId(m_strName, CCallInterfaceId::nINT_TYPE_HUNT) ||
        m_vecDestinations.empty())
    {
        return false;
    }
    TRACE_HUNT("Match hunt %s.", m_strName.CStr());
    // Each is put right behind the current destination, so the last goes first.
    for (auto uPosition = static_cast<unsigned>(m_vecDestinations.size()); uPosition-- > 0;)
    {
        InsertMember(rCall, uPosition);
    }
    // Counted after the loop, so that one start holds for all members of a call.
    ++m_uCallsHandled;
    return true;
}

void CCallHuntRule::InsertMember(CCall& rCall, unsigned uPosition) const
{
    // With three members and 4 calls handled, a cyclic hunt gives the positions 0, 1, 2 the
    // members 1, 2, 0.
    const unsigned uFirst = m_eAlgorithm == eCYCLIC ? m_uCallsHandled : 0;
    const CCallInterfaceId& rMember = m_vecDestinations[(uFirst + uPosition) % m_vecDestinations.size()];
    CCallPeer& rPeer = *rCall.InsertDst(rCall.GetDstCallPeer());
    rPeer.SetInterfaceId(rMember);
    TRACE_HUNT("Insert hunt destination %d %s.", uPosition + 1, rMember.ToString().CStr());

    if (m_eAlgorithm == eSIMULTANEOUS)
    {
        rPeer.m_uCallGroupId = rCall.GetSrcCallId();
        TRACE_HUNT("Hunt destination %d %s is member of ring group %d", uPosition + 1, rMember.ToString().CStr(),
                   rPeer.m_uCallGroupId);
    }
    else
    {
        rPeer.SetHuntTimeoutMs(m_uTimeoutMs);
        rPeer.SetHuntCause(m_vecCauses);
    }
}

void CCallHuntRule::Print(const CString& rstrPrefix) const
{
    // Indexed by EAlgorithm, so both must keep the same order.
    static constexpr const char* apszALGORITHMS[] = {"sequential", "cyclic", "simultaneous"};
    const char* pszPrefix = rstrPrefix.CStr();
    std::printf("%s- Name = %s\n", pszPrefix, m_strName.CStr());
    std::printf("%s- Destinations:\n", pszPrefix);
    for (size_t u = 0; u < m_vecDestinations.size(); ++u)
    {
        std::printf("%s  -%zu\n", pszPrefix, u + 1);
        m_vecDestinations[u].Print(rstrPrefix + "    ");
    }
    std::printf("%s- Selection algo = %s\n", pszPrefix, apszALGORITHMS[m_eAlgorithm]);
    std::printf("%s- Timeout = %d ms\n", pszPrefix, m_uTimeoutMs);
    std::printf("%s- Cause: ", pszPrefix);
    for (size_t u = 0; u < m_vecCauses.size(); ++u)
    {
        std::printf("%s%d", u == 0 ? "" : ", ", m_vecCauses[u]);
    }
    std::puts("");
}

bool CCallHuntTable::HandleCall(CCall& rCall)
{
    TRACE_HUNT("Handle Call %d-%d.", rCall.GetSrcCallId(), rCall.GetDstCallId());
    return std::ranges::any_of(*this, [&](CCallHuntRule& rRule) { return rRule.HandleCall(rCall); });
}

} // namespace JxTech
