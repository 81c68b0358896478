/*
 * Declares abstract interfaces for TLS sockets, for TLS server sockets and for renegotiation, with
 * the callbacks by which a socket reports to its manager. A manager is set with
 * SetAsyncTlsSocketMgr. It is then given the peer's chain when a handshake awaits approval, and
 * the verdict goes back through TlsHandshakingApprovalCompletedA. Contexts pass by pointer: the
 * getters take an object of the caller to fill, the setters a const one.
 */
#pragma once

#include "ECom/IEComUnknown.h"
#include "Pki/CCertificateChain.h"
#include "Tls/CTlsContext.h"
#include "Tls/CTlsSession.h"

// Holds the place of the framework's interfaces until its TLS sockets are there.
namespace JxTech
{

class IAsyncTlsSocket;

class IAsyncTlsSocketMgr
{
public:
    virtual void EvAsyncTlsSocketMgrTlsHandshakingCompletedAwaitingApproval(void* pOpaque, CCertificateChain* pPeerChain,
                                                                            IAsyncTlsSocket* pSocket) = 0;
    virtual void EvAsyncTlsSocketMgrTlsSessionUpdated(void* pOpaque, CTlsSession* pSession) = 0;

protected:
    // Protected and not virtual, so a manager cannot be deleted through this interface; whoever
    // owns it destroys it by its own type.
    ~IAsyncTlsSocketMgr() = default;
};

class IAsyncTlsSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsSocket"};

    virtual JxResult GetTlsContext(CTlsContext* pContext) = 0;
    virtual JxResult SetTlsContext(const CTlsContext* pContext) = 0;
    virtual JxResult SetTlsSession(const CTlsSession* pSession) = 0;
    virtual JxResult SetAsyncTlsSocketMgr(IAsyncTlsSocketMgr* pMgr) = 0;
    virtual JxResult TlsHandshakingApprovalCompletedA(JxResult resApproval) = 0;

protected:
    ~IAsyncTlsSocket() = default;
};

class IAsyncTlsServerSocket : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsServerSocket"};

    virtual JxResult GetAcceptedTlsContext(CTlsContext* pContext) = 0;
    virtual JxResult SetAcceptedTlsContext(const CTlsContext* pContext) = 0;

protected:
    ~IAsyncTlsServerSocket() = default;
};

class IAsyncTlsRenegotiation : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IAsyncTlsRenegotiation"};

    virtual JxResult RenegotiateA(uint64_t uTimeoutMs) = 0;
    virtual JxResult EnableRenegotiationNotification(bool bNotifyAll) = 0;
    virtual JxResult SetAutoRenegotiationThreshold(unsigned uBytes) = 0;
    virtual JxResult SetAutoRenegotiationPeriodMs(uint64_t uPeriodMs) = 0;

protected:
    ~IAsyncTlsRenegotiation() = default;
};

} // namespace JxTech
