/*
 * Judges the attribute list of a RADIUS request before it is sent. AreAttributesValid picks one of
 * two rule strings by the request's type, walks the list once against it, then asks Find for the
 * attributes that must be there.
 */
#include "Radius/RadiusRecords.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// How often each attribute may stand in a request: '-' never, '1' once, '*' any number of times.
//                                                 0         10        20        30        40        50        60
constexpr std::string_view AUTHENTICATION_RULES = "-111111111--1**----1----1-*---111*111-----------------------1111";
constexpr std::string_view ACCOUNT_RECORD_RULES = "-1--1111111*1**11--11-*1-**111111*1111111111111111**---------111";

} // namespace

// A linear search in list order. The pointer goes into m_vecAttributes, so a change to that vector
// can leave it dangling.
const CString* CRadiusPacketInfo::Find(ERadiusAttribute eAttribute) const
{
    const auto it = std::ranges::find_if(m_vecAttributes, [&](const auto& rPair) { return rPair.first == eAttribute; });
    return it == m_vecAttributes.end() ? nullptr : &it->second;
}

bool CRadiusReqInfo::AreAttributesValid() const
{
    const std::string_view rules = m_eType == eAUTHENTICATION ? AUTHENTICATION_RULES : ACCOUNT_RECORD_RULES;
    uint64_t uSeen = 0;
    for (const auto& [eAttribute, strValue] : m_vecAttributes)
    {
        // The size test comes first: it guards the index into the rules and keeps the shift below
        // 64. A second 44 in an accounting request finds its bit set under rule '1' and fails.
        if (eAttribute >= rules.size() || rules[eAttribute] == '-' ||
            (rules[eAttribute] == '1' && (uSeen >> eAttribute & 1) != 0))
        {
            return false;
        }
        uSeen |= uint64_t{1} << eAttribute;
    }
    const auto has = [&](ERadiusAttribute eAttribute) { return Find(eAttribute) != nullptr; };
    if (m_eType == eACCOUNTING)
    {
        return has(eACCT_STATUS_TYPE) && has(eACCT_SESSION_ID);
    }
    // User-Password and CHAP-Password exclude each other; without both, a State must be there.
    return has(eUSER_PASSWORD) ? !has(eCHAP_PASSWORD) : has(eCHAP_PASSWORD) || has(eSTATE);
}

} // namespace JxTech
