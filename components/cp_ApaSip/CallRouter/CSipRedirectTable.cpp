#include "CallRouter/CSipRedirectTable.h"

#define TRACE_REDIRECT(...) VornDiagnosticTrace(ePACKAGE_CALL_SIP_REDIRECT_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

void CSipRedirectRule::HandleCall(CCall& rCall) const
{
    CCallProperties& rCalled = rCall.GetDstCallPeer()->GetProperties();
    rCalled.ClearPropertyStr(uCP_URI); // It would win over the host.
    rCalled.SetPropertyStr(uCP_HOST, m_strDestination);
    TRACE_REDIRECT("Match SIP redirect %s to destination. Setting redirect destination to %s.", m_strName.CStr(),
                   m_strDestination.CStr());
}

void CSipRedirectRule::Print(const CString& rstrPrefix) const
{
    std::printf("%sName=%s Destination Host=%s\r\n", rstrPrefix.CStr(), m_strName.CStr(), m_strDestination.CStr());
}

bool CSipRedirectTable::HandleCall(CCall& rCall) const
{
    const char* pszName = rCall.GetDstCallPeer()->GetInterfaceId().GetName();
    TRACE_REDIRECT("Handle Call %d-%d with SIP redirect %s.", rCall.GetSrcCallId(), rCall.GetDstCallId(), pszName);
    const CSipRedirectRule* pRule = FindRule(pszName);
    if (pRule != nullptr)
    {
        pRule->HandleCall(rCall);
    }
    return pRule != nullptr;
}

} // namespace JxTech
