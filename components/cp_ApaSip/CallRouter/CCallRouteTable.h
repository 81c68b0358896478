#pragma once

#include "CallRouter/CCallCriteria.h"
#include "CallRouter/CRuleTable.h"

namespace JxTech
{

// Gives one destination to the calls that come from its sources and meet its criteria. A source may be a route: the
// rule then goes on with the calls that another one has sent there.
class CCallRouteRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Routes";
    enum EOrigin
    {
        eCONFIGURED = 100,
        eAUTO = 200
    };

    bool HasSource(const CCallInterfaceId& rId) const { return std::ranges::count(m_vecSources, rId) != 0; }
    bool HandleCall(CCall& rCall) const; // Whether it has inserted its destination.
    void Print(const CString& rstrPrefix) const;

    EOrigin m_eOrigin = eCONFIGURED;
    std::vector<CCallInterfaceId> m_vecSources;
    SSidedProperty m_stTested;
    CCallCriteria m_criteria;
    CCallInterfaceId m_destination;
    // By name, for the router to apply after a match.
    std::vector<CString> m_vecMappings;
    CString m_strSignalingProperties;

private:
    bool IsSourceMatch(const CCall& rCall) const;
};

class CCallRouteTable : public CRuleTable<CCallRouteRule>
{
public:
    const CCallRouteRule* HandleCall(CCall& rCall) const; // The first rule that takes it; null when none does.
};

} // namespace JxTech
