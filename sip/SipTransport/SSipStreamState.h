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

    EStreamState m_eState = eSTREAM_WAIT_START;
    bool m_bAfterCr = false; // The line feed of a line end before the message is still to come.
    unsigned m_uHeaderBytes = 0;
    size_t m_uParameters = 0;
    unsigned m_uRemaining = 0; // Body bytes that are still to come.
    CNewSipPacketPtr m_pPacket;
    CBlob m_blobBody;
};

} // namespace JxTech
