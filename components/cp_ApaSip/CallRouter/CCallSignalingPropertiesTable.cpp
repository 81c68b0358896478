/*
 * Sets fixed properties on a call by the name that its route gives. The table finds the rule,
 * which writes its integers, then its texts, to the calling side, the called side or both, and
 * last runs the translations of SIP headers and call properties it names. A rule holds at most one
 * integer and one text entry per property type. One integer has a side effect: a privacy setting
 * on a SIP caller also hides the caller's name and restricts its presentation.
 */
#include "CallRouter/CCallSignalingPropertiesTable.h"

#define TRACE_PROPERTIES(...) VornDiagnosticTrace(ePACKAGE_CALL_SIG_PROPS_TABLE, eTRACE_DEBUG, __VA_ARGS__)

namespace JxTech
{

namespace
{

// Keeps one entry per type: a second one of the same type replaces value and direction together,
// so two sides cannot have different values.
template <typename TEntry>
void Store(std::vector<TEntry>& rvecEntries, const TEntry& rEntry)
{
    const auto it = std::ranges::find(rvecEntries, rEntry.m_uType, &TEntry::m_uType);
    (it != rvecEntries.end() ? *it : rvecEntries.emplace_back()) = rEntry;
}

// Both outputs are written in any case. When the type is absent they get the defaults of an empty
// entry, and the answer is false.
template <typename TEntry, typename TValue>
bool Load(const std::vector<TEntry>& rvecEntries, unsigned uType, unsigned& ruDirection, TValue& rValue)
{
    const auto it = std::ranges::find(rvecEntries, uType, &TEntry::m_uType);
    const TEntry entry = it != rvecEntries.end() ? *it : TEntry();
    ruDirection = entry.m_uDirection;
    rValue = entry.m_value;
    return it != rvecEntries.end();
}

void HideCaller(CCall& rCall)
{
    SetSideProperty(rCall, eDIRECTION_CALLING, uCP_NAME, "");
    rCall.GetSrcCallPeer()->GetProperties().SetPropertyInt(uCP_PI, CCallProperties::ePI_RESTRICTED);
    TRACE_PROPERTIES("Set property %s to '%d'.", DescribeProperty(eDIRECTION_CALLING, uCP_PI).CStr(),
                     CCallProperties::ePI_RESTRICTED);
}

void SetSideProperty(CCall& rCall, unsigned uSide, unsigned uType, int nValue)
{
    GetSideProperties(rCall, uSide).SetPropertyInt(uType, nValue);
    TRACE_PROPERTIES("Set property %s to %d.", DescribeProperty(uSide, uType).CStr(), nValue);

    // All four conditions must hold: the calling side, the privacy property, the value for hiding
    // the identity, and a caller on SIP. What is hidden here can be set again by entries that come
    // later, such as a text for the calling name, since texts follow the integers.
    if (uSide == eDIRECTION_CALLING && uType == uCP_SIP_PRIVACY && nValue == CCallProperties::ePRIVACY_ID &&
        rCall.GetSrcCallPeer()->GetInterfaceId().GetType() == CCallInterfaceId::nINT_TYPE_SIP)
    {
        HideCaller(rCall);
    }
}

template <typename TEntry>
void SetAll(CCall& rCall, const std::vector<TEntry>& rvecEntries)
{
    for (const TEntry& rEntry : rvecEntries)
    {
        for (const unsigned uSide : {eDIRECTION_CALLING, eDIRECTION_CALLED})
        {
            // The direction is a set of bits, so an entry for both sides is written twice, first
            // to the calling one.
            if ((rEntry.m_uDirection & uSide) != 0)
            {
                // The type of the value picks the overload: integers go through the one above with
                // its privacy rule, texts through the one for strings.
                SetSideProperty(rCall, uSide, rEntry.m_uType, rEntry.m_value);
            }
        }
    }
}

template <typename TEntry>
void PrintHead(const CString& rstrPrefix, const char* pszKind, size_t uPosition, const TEntry& rEntry)
{
    std::printf("%s- %s[%zu]: Type = %s (%d), Direction = %s (%d), Value = ", rstrPrefix.CStr(), pszKind, uPosition,
                CCallProperties::ConvertTypeToStr(rEntry.m_uType), rEntry.m_uType,
                CCallProperties::ConvertDirectionToStr(rEntry.m_uDirection), rEntry.m_uDirection);
}

} // namespace

void CCallSignalingPropertiesRule::SetPropertyInt(unsigned uType, unsigned uDirection, int nValue)
{
    Store(m_vecInts, {uType, uDirection, nValue});
}

bool CCallSignalingPropertiesRule::GetPropertyInt(unsigned uType, unsigned& ruDirection, int& rnValue) const
{
    return Load(m_vecInts, uType, ruDirection, rnValue);
}

void CCallSignalingPropertiesRule::SetPropertyStr(unsigned uType, unsigned uDirection, const CString& rstrValue)
{
    Store(m_vecTexts, {uType, uDirection, rstrValue});
}

bool CCallSignalingPropertiesRule::GetPropertyStr(unsigned uType, unsigned& ruDirection, CString& rstrValue) const
{
    return Load(m_vecTexts, uType, ruDirection, rstrValue);
}

void CCallSignalingPropertiesRule::HandleCall(CCall& rCall, const CSipHeadersTranslationTable& rSipHeaders,
                                              const CCallPropertiesTranslationTable& rCallProperties) const
{
    TRACE_PROPERTIES("Match signaling properties %s.", m_strName.CStr());
    SetAll(rCall, m_vecInts);
    SetAll(rCall, m_vecTexts);
    // The translations come last, so they find the values set above already in place.
    rSipHeaders.HandleCall(m_vecSipHeadersTranslations, rCall);
    rCallProperties.HandleCall(m_vecCallPropertiesTranslations, rCall);
}

void CCallSignalingPropertiesRule::Print(const CString& rstrPrefix) const
{
    std::printf("%s- Name = %s\n", rstrPrefix.CStr(), m_strName.CStr());
    for (size_t u = 0; u < m_vecInts.size(); ++u)
    {
        PrintHead(rstrPrefix, "Int", u, m_vecInts[u]);
        std::printf("%d\n", m_vecInts[u].m_value);
    }
    for (size_t u = 0; u < m_vecTexts.size(); ++u)
    {
        PrintHead(rstrPrefix, "Str", u, m_vecTexts[u]);
        std::printf("'%s'\n", m_vecTexts[u].m_value.CStr());
    }
}

void CCallSignalingPropertiesTable::HandleCall(const CString& rstrName, CCall& rCall,
                                               const CSipHeadersTranslationTable& rSipHeaders,
                                               const CCallPropertiesTranslationTable& rCallProperties) const
{
    // A route without signalling properties has an empty name; the call passes unchanged and
    // leaves no trace message.
    if (rstrName.IsEmpty())
    {
        return;
    }
    TRACE_PROPERTIES("Handle Call %d-%d with signaling properties name %s.", rCall.GetSrcCallId(), rCall.GetDstCallId(),
                     rstrName.CStr());
    // A name that no rule bears is not reported as a failure: the call simply keeps its
    // properties.
    if (const CCallSignalingPropertiesRule* pRule = FindRule(rstrName))
    {
        pRule->HandleCall(rCall, rSipHeaders, rCallProperties);
    }
}

} // namespace JxTech
