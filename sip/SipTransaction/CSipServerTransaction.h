#pragma once

#include "SipTransaction/CSipTransaction.h"

namespace JxTech
{

// What both server transactions have in common: who sent the request, and what their user hears.
class CSipServerTransaction : public CSipTransaction
{
public:
    bool MatchCancel(const CSipPacket& rPacket, ESipMethod eMethod) const final;
    void EvTransportError(JxResult res) final;

protected:
    CSipServerTransaction(const SCreation& rstCreation, EState eState, const char* pszClass,
                          SJxTraceNode& rstTraceNode);

    void InternalEvCommandResultA(JxResult res, bool bForUser) final;
    void InternalEvRequestCancelledA(const CSipPacket& rCancel) final;
    void ReleasionFirstStep() final;

    virtual void OnSendCompleted(JxResult) {}         // After the user was told.
    bool IsFromPeer(const CSipPacket& rPacket) const; // Whatever its port.
    void SendResponse(const CSipPacket& rResponse, bool bNotifyUser);
    void Terminate();

private:
    void TellSendFailed(JxResult res);

    const CSocketAddr m_peerAddr;
    bool m_bUserSendPending = false; // The user has sent something, and was not told yet that it failed.
};

} // namespace JxTech
