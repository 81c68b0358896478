#pragma once

#include "CallManager/CCall.h"
#include "CallRouter/CRuleTable.h"

namespace JxTech
{

// The host to which the callers of "sipredirect-NAME" are sent.
class CSipRedirectRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Sip Redirect";

    void HandleCall(CCall& rCall) const;
    void Print(const CString& rstrPrefix) const;

    CString m_strName;
    CString m_strDestination;
};

class CSipRedirectTable : public CRuleTable<CSipRedirectRule>
{
public:
    bool HandleCall(CCall& rCall) const; // False when no rule has the name of the current destination.
};

} // namespace JxTech
