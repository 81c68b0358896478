#pragma once

#include "IsdnBase/CIsdnTimers.h"
#include "IsdnL2/CLapdTeiMgmtHdr.h"

namespace JxTech
{

// TEI management on the network side of all buses: gives terminals their TEIs, and finds out which are free again
// or held twice.
class CLapdNtTeiMgmtState
{
public:
    CLapdNtTeiMgmtState(IIsdnPhMessage& rPh, CIsdnTimerMux& rMux);

    void MdlAssignIndication(CIsdnDevice& rDevice); // Until then the terminals get no answer.
    void PhDeactivateIndication(CIsdnDevice& rDevice);
    void HandleFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc);

    // The group TEI means all.
    void RemoveTei(CIsdnDevice& rDevice, int nTei);
    void StartTeiCheck(CIsdnDevice& rDevice, int nTei);

private:
    using TTimer = std::pair<CIsdnDevice*, int>; // T201, for the check of that TEI.

    void HandleTeiRequest(CIsdnDevice& rDevice, const CLapdTeiMgmtHdr& rRequest);
    void HandleTeiCheckResp(CIsdnDevice& rDevice, int nTei);
    void HandleTeiVerify(CIsdnDevice& rDevice, int nTei);
    void SendIdentityCheckRequest(CIsdnDevice& rDevice, int nTei);
    void HandleT201Expiry(CIsdnDevice& rDevice, int nCheckedTei);
    void JudgeTei(CIsdnDevice& rDevice, int nTei, int nResponses);

    IIsdnPhMessage& m_rPh;
    CIsdnTimers<TTimer> m_timers;
};

} // namespace JxTech
