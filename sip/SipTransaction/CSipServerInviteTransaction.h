#pragma once

#include "SipTransaction/CSipServerTransaction.h"

#include <atomic>

namespace JxTech
{

// Answers an INVITE: on its own with 100 when the user takes its time, and with what the user sends.
//
// It stays for a while after a success, to absorb further copies of the INVITE.
class CSipServerInviteTransaction final : public CSipServerTransaction
{
public:
    static inline uint32_t ms_uTimerHMs = 0; // 0: the time-out of the stack.

    explicit CSipServerInviteTransaction(const SCreation& rstCreation);

    bool Match(const CSipPacket& rPacket, ESipMethod eMethod) const override;
    void ProcessFirstRequest(const CSipPacket& rRequest) override;
    JxResult Send(const CSipPacket& rResponse, bool bNotifyUser) override;

private:
    enum ETimer
    {
        eTIMER_G,
        eTIMER_H,
        eTIMER_I,
        eTIMER_TRYING
    };

    bool InternalEvProcessPacketA(const CSipPacket& rRequest) override;
    void OnTimer(unsigned uTimer, void* pOpaque) override;

    void EnterCompleted();
    void EnterConfirmed();
    void SendTrying();

    CSipPacketPtr m_pInvite;                // Until the user has answered.
    std::atomic<bool> m_bExpectsAck{false}; // The ACK of a failure belongs here, that of a success to the core.
};

} // namespace JxTech
