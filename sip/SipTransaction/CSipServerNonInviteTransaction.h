#pragma once

#include "SipTransaction/CSipServerTransaction.h"

namespace JxTech
{

// Answers any request but INVITE and ACK with what its user sends.
class CSipServerNonInviteTransaction final : public CSipServerTransaction
{
public:
    static inline uint32_t ms_uTimerJMs = 0; // 0: the time-out of the stack.

    explicit CSipServerNonInviteTransaction(const SCreation& rstCreation);

    void ProcessFirstRequest(const CSipPacket&) override {}
    JxResult Send(const CSipPacket& rResponse, bool bNotifyUser) override;

private:
    static constexpr unsigned ms_uTimerJId = 0;

    bool InternalEvProcessPacketA(const CSipPacket& rRequest) override;
    void OnSendCompleted(JxResult res) override;
    void OnTimer(unsigned uTimer, void* pOpaque) override;
};

} // namespace JxTech
