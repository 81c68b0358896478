#pragma once

#include "SipTransaction/CSipClientTransaction.h"

namespace JxTech
{

// Sends any request but INVITE and ACK.
class CSipClientNonInviteTransaction final : public CSipClientTransaction
{
public:
    static inline uint32_t ms_uTimerFMs = 0; // 0: the time-out of the stack.

    explicit CSipClientNonInviteTransaction(const SCreation& rstCreation);

    void ProcessFirstRequest(const CSipPacket& rRequest) override;

private:
    enum ETimer
    {
        eTIMER_E,
        eTIMER_F,
        eTIMER_K
    };

    bool InternalEvProcessPacketA(const CSipPacket& rResponse) override;
    void OnTimer(unsigned uTimer, void* pOpaque) override;
    void Complete();
};

} // namespace JxTech
