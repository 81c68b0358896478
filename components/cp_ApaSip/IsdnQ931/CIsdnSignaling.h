#pragma once

#include "IsdnBase/CIsdnTimers.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnL1/Primitives.h"
#include "IsdnL3/CIsdnInterface.h"

namespace JxTech
{

// What all machines of a call act through: messages to the peer, primitives to the service, and the call's timers.
class CIsdnSignaling
{
public:
    using TExpired = std::function<void(CIsdnCall&, EIsdnL3TimerId)>;

    CIsdnSignaling(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux, TExpired fnExpired);

    // On the user side of a bus these two take the TEI that the line has now, whichever is named.
    void SendMessage(const CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes,
                     bool bBroadcast = false);
    void RequestLink(const CIsdnCall& rCall);

    void CallPrimitive(const CIsdnCall& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies = {},
                       std::optional<int> nParameter = {});
    void TimeoutIndication(const CIsdnCall& rCall, EIsdnL3TimerId eTimer, CIsdnIes ies = {});

    // One that runs already runs on; one that the call's side does not use is not started.
    void StartTimer(CIsdnCall& rCall, EIsdnL3TimerId eTimer);
    void StopTimer(CIsdnCall& rCall, EIsdnL3TimerId eTimer);
    void StopAllTimers(CIsdnCall& rCall); // No call may be deleted without it.
    bool IsTimerRunning(CIsdnCall& rCall, EIsdnL3TimerId eTimer) const { return m_timers.IsRunning({&rCall, eTimer}); }

private:
    using TTimer = std::pair<CIsdnCall*, EIsdnL3TimerId>;

    IIsdnCCbMessage& m_rUpward;
    ILapdDlMessage& m_rDownward;
    CIsdnTimers<TTimer> m_timers;
};

// The network has offered it to all terminals of its bus.
inline bool IsOfferedToBus(const CIsdnCall& rCall)
{
    return rCall.m_bBroadcast && rCall.m_eDirection == eISDN_OUTBOUND;
}

CIsdnIes CopyCauses(const CIsdnIes& rIes);

} // namespace JxTech
