#pragma once

#include "IsdnBase/CIsdnTimers.h"
#include "IsdnL1/Primitives.h"
#include "IsdnL3/CIsdnInterface.h"
#include "IsdnL3/CIsdnMessage.h"

namespace JxTech
{

// Runs the restart and the maintenance procedures of all global calls.
//
//     REST0    no restart is under way
//     REST1    this side has sent RESTART: it waits for the peer (T316) and for the service (T317)
//     REST2    the peer has sent RESTART: the service restarts its channels (T317), and then it is acknowledged
class CIsdnGlobalState
{
public:
    static constexpr size_t uMAX_PENDING_RESTARTS = 30;

    CIsdnGlobalState(IIsdnCCbMessage& rUpward, ILapdDlMessage& rDownward, CIsdnTimerMux& rMux);

    void DispatchIsdnMsg(CIsdnGlobalCall& rCall, const CIsdnMessage& rMessage);

    // Any primitive of the service with the global call reference.
    void DispatchCCbMsg(CIsdnGlobalCall& rCall, const CIsdnCCbMessage& rMessage);

    // The data link has been established or released: a restart that was under way has failed.
    void OnDataLinkChanged(CIsdnGlobalCall& rCall);

    // Asked of CIsdnGlobalCall::m_restart: single channels are being restarted.
    static bool IsClassIndChanRestartIndPresent(const CIsdnIes& rIes);

private:
    using TTimer = std::pair<CIsdnGlobalCall*, EIsdnL3TimerId>;

    void ManagementRestartRequest(CIsdnGlobalCall& rCall, const CIsdnIes& rRestartIes, const CIsdnIes& rChannelIes);
    void RestartConfirm(CIsdnGlobalCall& rCall, const CIsdnIes& rIes, bool bLast);

    void HandleMaintenance(CIsdnGlobalCall& rCall, const CIsdnMessage& rMessage);
    void HandleRestart(CIsdnGlobalCall& rCall, const CIsdnIes& rIes);
    void HandleRestartAck(CIsdnGlobalCall& rCall, const CIsdnIes& rIes);
    void HandleStatus(CIsdnGlobalCall& rCall, const CIsdnIes& rIes);

    void OnTimer(CIsdnGlobalCall& rCall, EIsdnL3TimerId eTimer);
    void HandleT316(CIsdnGlobalCall& rCall);
    void StartTimer(CIsdnGlobalCall& rCall, EIsdnL3TimerId eTimer);

    void BeginRestart(CIsdnGlobalCall& rCall, CIsdnGlobalCall::SRestart restart, EIsdnRestartState eState);
    void EndOwnRestartIfDone(CIsdnGlobalCall& rCall);
    void EndPeersRestart(CIsdnGlobalCall& rCall);
    void GiveUpRestart(CIsdnGlobalCall& rCall);
    void Reset(CIsdnGlobalCall& rCall);

    void SendMessage(CIsdnGlobalCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes,
                     EIsdnProtocolDiscriminator ePd = eISDN_PD_Q931);
    void SendStatus(CIsdnGlobalCall& rCall, EIsdnIeCauseValue eCause);

    IIsdnCCbMessage& m_rUpward;
    ILapdDlMessage& m_rDownward;
    CIsdnTimers<TTimer> m_timers;
};

} // namespace JxTech
