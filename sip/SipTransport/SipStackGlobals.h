#pragma once

#include "Cap/CBlob.h"
#include "ECom/IEComUnknown.h"

namespace JxTech
{

class CSocketAddr;
class CSipPacket;

// What the layers of the SIP stack share. The core sets it before it starts them, and owns it.

inline IEComUnknown* g_pTransportThread = nullptr;   // Sockets and everything that touches them.
inline IEComUnknown* g_pTransactionThread = nullptr; // Transactions: the thread of the core.
inline IEComUnknown* g_pResolverThread = nullptr;    // For calls that block.

// Where the transport thread receives and writes its messages.
inline CBlob* g_pPrincipalBuffer = nullptr;
inline constexpr unsigned uPRINCIPAL_BUFFER_SIZE = 65536;

// Sees everything that is sent and received, on the transport thread.
class ISipDataLogger
{
public:
    virtual ~ISipDataLogger() = default;

    // The message is the first uSize bytes of the blob.
    virtual void LogRawData(bool bSent, const CSocketAddr& rLocalAddress, const CSocketAddr& rPeerAddress,
                            const CBlob& rblob, unsigned uSize) = 0;
    virtual void LogPacket(bool bSent, const CSipPacket& rPacket) = 0;
};
inline ISipDataLogger* g_pSipDataLogger = nullptr; // None: null. Belongs to the transport thread.

} // namespace JxTech
