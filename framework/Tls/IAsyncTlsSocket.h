#pragma once

#include "ECom/IEComUnknown.h"
#include "Pki/CCertificateChain.h"
#include "Tls/CTlsContext.h"
#include "Tls/CTlsSession.h"
#include "Tls/TlsResults.h"

// What the TLS sockets offer beside the interfaces of a TCP socket. The same rules hold; a TLS connection is
// connected once its handshake is done and its user has approved the peer.
namespace JxTech
{

class IAsyncTlsSocket;

class IAsyncTlsSocketMgr
{
public:
    // The peer has proved who it is, for the first time or anew after a renegotiation; the user answers with
    // TlsHandshakingApprovalCompletedA. A resumed session is not asked about. The chain stays the socket's.
    virtual void EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void* pOpaque,
                                                                            CCertificateChain* pPeerChain,
                                                                            IAsyncTlsSocket* pSocket) = 0;
    // A client has a new session, which it may resume on another connection. It stays the socket's.
    virtual void EvAsyncTlsSocketMgrTlsSessionUpdated(void* pOpaque, CTlsSession* pSession) = 0;

protected:
    ~IAsyncTlsSocketMgr() = default;
};

// A client's connection or an accepted one.
class IAsyncTlsSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsSocket"};

    virtual JxResult GetTlsContext(CTlsContext* pContext) = 0; // resFE_INVALID_STATE when there is none.
    // Needed before a client connects, and again after each close. On a connection it holds from the next
    // renegotiation on.
    virtual JxResult SetTlsContext(const CTlsContext* pContext) = 0;
    // Offered to the server for resumption.
    virtual JxResult SetTlsSession(const CTlsSession* pSession) = 0;
    // Whom a client calls, until the next close: a server of many names shows the certificate of this one. An address
    // is not told.
    virtual JxResult SetServerName(const CString& rstrHost) = 0;
    virtual JxResult SetAsyncTlsSocketMgr(IAsyncTlsSocketMgr* pMgr) = 0;
    // A failure ends the connection with an error of the same code.
    virtual JxResult TlsHandshakingApprovalCompletedA(JxResult resApproval) = 0;
    virtual JxResult GetUsedCipher(CString* pstrCipher) = 0;
    virtual JxResult GetUsedCipherStrength(unsigned* puBits) = 0;

protected:
    ~IAsyncTlsSocket() = default;
};

class IAsyncTlsRenegotiationMgr
{
public:
    virtual void EvAsyncTlsRenegotiationMgrCompleted(void* pOpaque) = 0;

protected:
    ~IAsyncTlsRenegotiationMgr() = default;
};

// New keys for a connection that stays open.
class IAsyncTlsRenegotiation : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsRenegotiation"};

    // Its manager is told when it is done. The connection fails when that takes longer.
    virtual JxResult RenegotiateA(uint64_t uTimeoutMs) = 0;
    // Also of those that the socket or the peer began.
    virtual JxResult EnableRenegotiationNotification(bool bNotifyAll) = 0;

    // The socket renegotiates by itself after so many bytes in one direction and after so much time. 0: never.
    // Servers of others may end the connection instead.
    virtual JxResult SetAutoRenegotiationThreshold(unsigned uBytes) = 0;
    virtual JxResult SetAutoRenegotiationPeriodMs(uint64_t uPeriodMs) = 0;
    virtual JxResult SetRenegotiationTimeoutMs(uint64_t uTimeoutMs) = 0;
    virtual JxResult SetAsyncTlsRenegotiationMgr(IAsyncTlsRenegotiationMgr* pMgr) = 0;

protected:
    ~IAsyncTlsRenegotiation() = default;
};

// For callers that need details which only the library tells.
class IAsyncTlsOpenSsl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsOpenSsl"};

    // The library's connection, which stays the socket's until the close. Only the socket's thread may use it.
    // resFE_INVALID_STATE before the handshake has begun.
    virtual JxResult GetSsl(SSL** ppSsl) = 0;

protected:
    ~IAsyncTlsOpenSsl() = default;
};

class IAsyncTlsServerSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsServerSocket"};

    // For the connections that are accepted from then on. Needed again after each close.
    virtual JxResult GetAcceptedTlsContext(CTlsContext* pContext) = 0;
    virtual JxResult SetAcceptedTlsContext(const CTlsContext* pContext) = 0;

protected:
    ~IAsyncTlsServerSocket() = default;
};

} // namespace JxTech
