#pragma once

#include <array>
#include <vector>

namespace JxTech
{

// The calls of one telephone, by what they are to its user. A call is in one list at most, and joins it at the end.
class CCallsStates
{
public:
    enum EState : unsigned
    {
        eUNANSWERED, // It rings, or waits behind another one.
        eACTIVE,     // In conversation, or being placed.
        eHOLD,
        eNONE
    };

    // These answer false, and change nothing, when the call is there already, or is not.
    bool AddCall(unsigned uCallId, EState eState);
    bool RemoveCall(unsigned uCallId);
    bool SetActive(unsigned uCallId) { return RemoveCall(uCallId) && AddCall(uCallId, eACTIVE); }
    bool SetHold(unsigned uCallId) { return RemoveCall(uCallId) && AddCall(uCallId, eHOLD); }

    EState GetState(unsigned uCallId) const;
    bool IsCallExist(unsigned uCallId) const { return GetState(uCallId) != eNONE; }

    unsigned GetNbrOfCall(EState eState) const;
    unsigned GetNbrOfCall() const { return GetNbrOfCall(eUNANSWERED) + GetNbrOfCall(eACTIVE) + GetNbrOfCall(eHOLD); }
    unsigned GetCall(EState eState, unsigned uIndex) const; // 0 past the last.
    std::vector<unsigned> GetAllCalls() const;              // The unanswered, the active, the held.

private:
    std::array<std::vector<unsigned>, eNONE> m_avecuCalls;
};

} // namespace JxTech
