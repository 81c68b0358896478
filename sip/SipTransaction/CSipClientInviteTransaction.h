#pragma once

#include "SipTransaction/CSipClientTransaction.h"

namespace JxTech
{

// Sends an INVITE, and the ACK for everything but a success.
class CSipClientInviteTransaction final : public CSipClientTransaction
{
public:
    // For transactions that begin from now on; 0: the time-out of the stack for timer B, 32 s for timer D.
    static inline uint32_t ms_uGlobalTBMs = 0;
    static inline uint32_t ms_uGlobalTDMs = 0;

    explicit CSipClientInviteTransaction(const SCreation& rstCreation);

    void ProcessFirstRequest(const CSipPacket& rRequest) override;
    JxResult StopRetransmission() override;

private:
    enum ETimer
    {
        eTIMER_A,
        eTIMER_B,
        eTIMER_D
    };

    bool InternalEvProcessPacketA(const CSipPacket& rResponse) override;
    void OnTimer(unsigned uTimer, void* pOpaque) override;

    void OnAwaitedResponse(const CSipPacket& rResponse, ESipStatusClass eClass);
    void SendAck(const CSipPacket& rResponse, ESendReason eReason);

    const uint32_t m_uTimerBMs;
    const uint32_t m_uTimerDMs;
};

} // namespace JxTech
