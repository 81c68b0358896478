#pragma once

#include "SipTransport/CSipPacket.h"

#include <deque>
#include <functional>
#include <string>

namespace JxTech
{

// Whoever answers an INVITE when its call is over is told so at once: no phone shall ring, or be lifted, for a caller
// who has gone. He may have given up because nobody answered, or another phone was quicker. On the core thread.
class CSipLateAnswers
{
public:
    // Gives a request the credentials of its INVITE.
    using CSigner = std::function<void(CSipPacket& rRequest)>;

    // p2xx: has made the call. Null: nobody has answered. Without a signer there are no credentials.
    void Expect(const CSipPacket& rInvite, const CSipPacket* p2xx, CSigner sign);
    // Whether it was a response to one of them.
    bool OnPacketReceived(const CSipPacket& rPacket);

private:
    struct SInvite
    {
        uint64_t m_uUntilMs;
        std::string m_key;         // That of its transaction.
        CNewSipPacketPtr m_cancel; // All that is needed of it.
        CSigner m_sign;
        CString m_strPeerTag; // Of the call that it has made.
    };

    static void EndCall(const SInvite& rstInvite, const CSipPacket& rAnswer);
    void DropOld();

    std::deque<SInvite> m_dqstInvites; // The oldest first.
};

} // namespace JxTech
