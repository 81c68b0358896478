#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

// The message that is being received over a TCP or TLS connection. The parser service keeps it with the socket.
struct SSipStreamState
{
    enum EStreamState
    {
        eSTREAM_WAIT_START, // Before the first character; line ends are skipped.
        eSTREAM_HEADERS,
        eSTREAM_BODY,
        eSTREAM_SKIP_BODY // The message was refused.
    };

    // The rest of a message may never come. It waits in a room of its own, where it holds up no message that is whole.
    static inline CSipRoom ms_unfinishedRoom{4 << 20};

    // After more of it has come. False: there is no room.
    bool AwaitRest()
    {
        if (!m_pPacket)
        {
            return true;
        }
        m_pPacket->EndWaiting();
        return m_unfinished.Take(ms_unfinishedRoom, m_pPacket->GetPeerAddr(), m_pPacket->GetWeight());
    }

    EStreamState m_eState = eSTREAM_WAIT_START;
    bool m_bAfterCr = false; // The line feed of a line end before the message is still to come.
    unsigned m_uHeaderBytes = 0;
    size_t m_uParameters = 0;
    unsigned m_uRemaining = 0; // Body bytes that are still to come.
    CNewSipPacketPtr m_pPacket;
    CBlob m_blobBody;
    CSipRoom::CClaim m_unfinished;
};

} // namespace JxTech
