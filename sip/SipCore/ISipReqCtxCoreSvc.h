#pragma once

#include "SipTransport/CSipPacket.h"

#include <functional>
#include <memory>

namespace JxTech
{

class CSipCoreEventList;
class ISipRequestContext;

// The part that a core service takes in one request, sent or received.
//
// The request context calls the parts in the order in which their services were attached. One of them is its owner:
// that of the service which sent the request, or which answers it.
class ISipReqCtxCoreSvc
{
public:
    // A packet that the service claimed. The part makes a request context and, for most requests, a server transaction.
    virtual JxResult HandlePacket(const CSipPacket& rPacket) = 0;

    // A request or response of this request context: every part hears it, the owner last. Who has something to tell
    // its manager does not do it here, but adds an event.
    virtual void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                  CSipCoreEventList& rEvents) = 0;
    virtual void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) = 0;
    virtual void ClearEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent) = 0; // It will not be called.

    // Completes a packet that is to be sent. With resSW_SIPCORE_WAIT_ASYNC_RESPONSE the part calls
    // ContinueUpdatePacket later; a failure ends the sending.
    virtual JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) = 0;

    // Gives the credentials of this request to others that follow from it, also when the service is gone. Empty: it has
    // none.
    virtual std::function<void(CSipPacket& rRequest)> GetSigner() const { return {}; }

    // The rest is for the owner only.

    // Sends a packet whose update had to wait. After a failure the request is answered with 503 in place of the peer.
    virtual JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) = 0;
    // The last look at a packet; where it goes is settled.
    virtual void OnPacketReadyToSend(ISipRequestContext& rReqCtx, CSipPacket& rPacket) = 0;
    // The application's answer. Without a reason the usual one is sent; headers and body may be null.
    virtual JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                                  const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                                  std::unique_ptr<CSipMessageBody> pBody) = 0;
    // The CANCEL has been answered, the request has not.
    virtual void OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket& rCancel) = 0;

    // A service that is its own part counts them as references on its context.
    virtual unsigned AddRcsRef() = 0;
    virtual unsigned ReleaseRcsRef() = 0;

protected:
    ~ISipReqCtxCoreSvc() = default;
};

// Holds one reference on a part.
class CReqCtxCoreSvcPtr
{
public:
    CReqCtxCoreSvcPtr() = default;
    explicit CReqCtxCoreSvcPtr(ISipReqCtxCoreSvc* p) : m_p(p)
    {
        if (m_p != nullptr)
        {
            m_p->AddRcsRef();
        }
    }
    CReqCtxCoreSvcPtr(const CReqCtxCoreSvcPtr& rFrom) : CReqCtxCoreSvcPtr(rFrom.m_p) {}
    CReqCtxCoreSvcPtr(CReqCtxCoreSvcPtr&& rFrom) noexcept : m_p(std::exchange(rFrom.m_p, nullptr)) {}
    ~CReqCtxCoreSvcPtr()
    {
        if (m_p != nullptr)
        {
            m_p->ReleaseRcsRef();
        }
    }
    CReqCtxCoreSvcPtr& operator=(CReqCtxCoreSvcPtr from) noexcept
    {
        std::swap(m_p, from.m_p);
        return *this;
    }

    ISipReqCtxCoreSvc* Get() const { return m_p; }
    ISipReqCtxCoreSvc* operator->() const { return m_p; }
    explicit operator bool() const { return m_p != nullptr; }

private:
    ISipReqCtxCoreSvc* m_p = nullptr;
};

} // namespace JxTech
