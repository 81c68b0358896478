#pragma once

#include "cp_NatFw/CNatFwCtrl.h"

// Rules in the words of "iptables": as its arguments, and as it lists them.
namespace JxTech
{

// Empty, a port, or a range of two: "5060-5070".
bool IsValidPort(const CString& rstrText);

struct SPorts
{
    uint16_t m_uFirst = 0; // 0 to 65535 is any.
    uint16_t m_uLast = UINT16_MAX;
};
SPorts ReadPorts(std::string_view text); // Of a valid text.

bool HasPorts(const CNatFwCtrl::SMatch& rstMatch); // Those of other protocols count for nothing.

const char* GetActionKeyword(int32_t nAction);

// What follows "-A CHAIN".
CVector<CString> WriteRule(const CNatFwCtrl::SRule& rstRule);
CVector<CString> WriteNatRule(const CNatFwCtrl::SNatRule& rstRule, CNatFwCtrl::ENatType eType);

// Appends the rules of what "-nvxL CHAIN" has printed. A word that it does not know leaves its field as it is.
JxResult ReadListing(const std::string& rstrListing, std::vector<CNatFwCtrl::SRule>& rvecRules);
JxResult ReadListing(const std::string& rstrListing, std::vector<CNatFwCtrl::SNatRule>& rvecRules);

} // namespace JxTech
