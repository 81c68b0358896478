#pragma once

#include "IsdnBase/CIsdnTimers.h"
#include "IsdnL2/CLapdTeiMgmtHdr.h"

namespace JxTech
{

// TEI management on the user side of all buses: asks the network for a TEI, and tells LAPD when it has one, has lost
// it, or gets none.
class CLapdTeTeiMgmtState
{
public:
    CLapdTeTeiMgmtState(IIsdnPhMessage& rPh, ILapdMDlMessage& rMDl, CIsdnTimerMux& rMux);

    void MdlAssignIndication(CIsdnDevice& rDevice); // LAPD wants a TEI.
    void RemoveTei(CIsdnDevice& rDevice);
    void HandleFrame(CIsdnDevice& rDevice, const CLapdDlc& rDlc);

private:
    void SendIdentityRequest(CIsdnDevice& rDevice);
    void HandleTeiAssigned(CIsdnDevice& rDevice, const CLapdTeiMgmtHdr& rMessage);
    void HandleTeiCheckRequest(CIsdnDevice& rDevice, int nAi);
    void HandleTeiRemove(CIsdnDevice& rDevice, int nAi);
    void HandleT202Expiry(CIsdnDevice& rDevice);

    IIsdnPhMessage& m_rPh;
    ILapdMDlMessage& m_rMDl;
    CIsdnTimers<CIsdnDevice*> m_timers; // T202.
};

} // namespace JxTech
