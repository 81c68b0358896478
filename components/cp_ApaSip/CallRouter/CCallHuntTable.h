#pragma once

#include "CallManager/CCall.h"
#include "CallRouter/CRuleTable.h"

namespace JxTech
{

// Turns the destination "hunt-NAME" into its members.
class CCallHuntRule
{
public:
    static constexpr char szTABLE_TITLE[] = "Hunts";
    enum EAlgorithm
    {
        eSEQUENTIAL,
        eCYCLIC,      // Each call begins one member further.
        eSIMULTANEOUS // A ring group. It has no time-out and no causes of its own.
    };

    bool RemoveUnsupportedDestinations(); // Only telephones can ring together. Answers whether there were others.
    bool HandleCall(CCall& rCall);        // Whether it has inserted its members.
    void Print(const CString& rstrPrefix) const;

    CString m_strName;
    std::vector<CCallInterfaceId> m_vecDestinations;
    EAlgorithm m_eAlgorithm = eSEQUENTIAL;
    unsigned m_uTimeoutMs = 0;
    std::vector<unsigned> m_vecCauses;

private:
    void InsertMember(CCall& rCall, unsigned uPosition) const;

    unsigned m_uCallsHandled = 0;
};

class CCallHuntTable : public CRuleTable<CCallHuntRule>
{
public:
    bool HandleCall(CCall& rCall);
};

} // namespace JxTech
