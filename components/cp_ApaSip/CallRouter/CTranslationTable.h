#pragma once

#include "CallRouter/CRuleTable.h"
#include "CallRouter/RuleHelpers.h"

namespace JxTech
{

// Fills one property of a call from another, or with a fixed value. A source that is absent gives the empty text.
class CTranslationRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Translations";

    CString m_strName;
    unsigned m_uBuiltFrom = uCP_NONE; // uCP_FIX: the fixed value.
    CString m_strFixValue;

protected:
    void PrintSource(const CString& rstrPrefix) const;
};

// For calls toward SIP: a part of a header of the request.
class CSipHeadersTranslationRule : public CTranslationRule
{
public:
    void HandleCall(CCall& rCall) const;
    void Print(const CString& rstrPrefix) const;

    unsigned m_uSipHeader = uCP_NONE;

private:
    CString GetValue(const CCall& rCall) const;
};

// For calls from SIP: a number, name or URI from what the request said.
class CCallPropertiesTranslationRule : public CTranslationRule
{
public:
    void HandleCall(CCall& rCall) const;
    void Print(const CString& rstrPrefix) const;

    SSidedProperty m_stWritten;

private:
    CString GetValue(const CCall& rCall) const;
};

template <typename TRule>
class CTranslationTable : public CRuleTable<TRule>
{
public:
    void HandleCall(const std::vector<CString>& rvecNames, CCall& rCall) const
    {
        for (const CString& rstrName : rvecNames)
        {
            VornDiagnosticTrace(ePACKAGE_CALL_SIG_PROPS_TABLE, eTRACE_DEBUG,
                                "Handle Call %d-%d with translation name %s.", rCall.GetSrcCallId(),
                                rCall.GetDstCallId(), rstrName.CStr());
            if (const TRule* pRule = this->FindRule(rstrName))
            {
                pRule->HandleCall(rCall);
            }
        }
    }
};

using CSipHeadersTranslationTable = CTranslationTable<CSipHeadersTranslationRule>;
using CCallPropertiesTranslationTable = CTranslationTable<CCallPropertiesTranslationRule>;

} // namespace JxTech
