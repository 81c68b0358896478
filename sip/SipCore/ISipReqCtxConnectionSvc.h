#pragma once

#include "SipTransport/CSipPacket.h"

namespace JxTech
{

class ISipRequestContext;

// The part that a connection service takes in one request: it helps to give each packet its destination, and learns
// what became of it.
class ISipReqCtxConnectionSvc
{
public:
    // Whether another part has already arranged that a failed packet goes out again. Parts are asked in turn, and
    // each sees what those before it did.
    enum ERetryState : uint32_t
    {
        eNOT_RETRYING = 0,
        eRETRYING_ELSEWHERE = 1, // Who finds it does nothing.
        eNEXT_TARGET = 2         // A location part went on to its next target, or has none left.
    };

    // Completes a packet, after the core parts, each time it is sent. With resSW_SIPCORE_WAIT_ASYNC_RESPONSE the part
    // calls ContinueUpdatePacket later; a failure ends the sending.
    virtual JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) = 0;

    // The peer has it: it answered, or a response was sent.
    virtual void OnSendSuccess(ISipRequestContext& rReqCtx, const CSipPacket& rPacket) = 0;
    // Asked from the last part to the first. resSW_SIPCORE_MUST_RETRY: the next UpdatePacket gives the packet another
    // destination. resFE_SIPCORE_PACKET_UPDATE_FAILED as the reason: a part refused it, it never left.
    virtual JxResult OnSendFailure(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, JxResult resReason,
                                   ERetryState& reRetryState) = 0;

    // The request context goes, and gives back the reference that came with the part.
    virtual void ReleaseRcsConnectionSvc(ISipRequestContext& rReqCtx) = 0;

protected:
    ~ISipReqCtxConnectionSvc() = default;
};

// The base of the parts: changes nothing, never retries.
class CSipReqCtxConnectionSvc : public ISipReqCtxConnectionSvc
{
public:
    JxResult UpdatePacket(ISipRequestContext&, CSipPacket&) override { return resS_OK; }
    void OnSendSuccess(ISipRequestContext&, const CSipPacket&) override {}
    JxResult OnSendFailure(ISipRequestContext&, const CSipPacket&, JxResult, ERetryState&) override { return resS_OK; }

protected:
    ~CSipReqCtxConnectionSvc() = default;
};

} // namespace JxTech
