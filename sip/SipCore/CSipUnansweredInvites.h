#pragma once

#include "SipTransport/CSipPacket.h"

#include <deque>
#include <string>

namespace JxTech
{

// The calls that were given up because nobody answered. Whoever does so after all is told at once that they are over:
// no phone shall ring, or be lifted, for a caller who has gone. On the core thread.
class CSipUnansweredInvites
{
public:
    void Add(const CSipPacket& rInvite);
    // Whether it was a response to one of them.
    bool OnPacketReceived(const CSipPacket& rPacket);

private:
    struct SInvite
    {
        uint64_t m_uUntilMs;
        std::string m_key;         // That of its transaction.
        CNewSipPacketPtr m_cancel; // All that is needed of it.
    };

    void DropOld();

    std::deque<SInvite> m_dqstInvites; // The oldest first.
};

} // namespace JxTech
