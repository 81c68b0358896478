#pragma once

#include "cp_NatFw/CRuleEnd.h"

#include <vector>

namespace JxTech
{

// The rules of one NAT chain as the kernel holds them. Tells what they would make of UDP that flows already.
class CNatRulesInForce
{
public:
    explicit CNatRulesInForce(CNatFwCtrl::ENatType eType) : m_eType(eType) {}

    CNatFwCtrl::ENatType GetType() const { return m_eType; }

    void Append(const CNatFwCtrl::SNatRule& rstRule); // In numbers.
    // There is another one whose network is missing. What that has translated is left alone: the network may come back
    // with the same address.
    void SetWaiting() { m_bWaiting = true; }

    // Whether a packet from there to there would get the source, or the destination, that it has got.
    bool Give(const CSocketAddr& rSource, const CSocketAddr& rDestination, const CSocketAddr& rNew) const;
    // Whether one of them translates to this address.
    bool Name(const CSocketAddr& rAddress) const;
    bool IsEmpty() const { return m_vecRules.empty(); }

private:
    struct SRule
    {
        bool m_bForUdp;
        CRuleEnd m_source;
        CRuleEnd m_destination;
        CRuleEnd m_new;
    };

    const CNatFwCtrl::ENatType m_eType;
    std::vector<SRule> m_vecRules;
    bool m_bWaiting = false;
};

} // namespace JxTech
