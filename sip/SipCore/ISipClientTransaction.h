#pragma once

#include "ECom/CEComPtr.h"
#include "SipTransport/CSipPacket.h"

#include <memory>

namespace JxTech
{

// A request that was sent, in the hands of who sent it. On the core thread, as the whole file.
class ISipClientTransaction : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipClientTransaction"};

    enum ECancelBehavior : unsigned
    {
        eKEEP_RETRANSMITTING = 0,
        eSTOP_RETRANSMITTING = 1 // An INVITE without any answer is no longer repeated once it is to be cancelled.
    };

    // The CANCEL leaves when the peer has shown any sign of life. The request still has its one outcome. Headers and
    // body, which may be null, go into the CANCEL.
    virtual JxResult CancelRequest(std::unique_ptr<CHeaderList> pExtraHeaders,
                                   std::unique_ptr<CSipMessageBody> pBody) = 0;
    virtual void* GetOpaque() = 0;
    virtual void SetOpaque(void* pOpaque) = 0;
    virtual void SetCancelBehavior(ECancelBehavior eBehavior) = 0;

protected:
    ~ISipClientTransaction() = default;
};

// Comes with every event about a request that was sent. The manager goes on with exactly one of the first three, within
// the event or later.
class ISipClientEventControl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipClientEventControl"};

    // Lets the next service report what it made of the response. resFE_FAIL: there is none.
    virtual JxResult CallNextClientEvent() = 0;
    // Drops the remaining events of this response, and goes on with what has arrived since.
    virtual JxResult ClearClientEvents() = 0;
    // Sends the request again after a final response, with what the services have learnt from it. A success is followed
    // by exactly one outcome of the new request, a failure by none.
    virtual JxResult ReIssueRequest(void* pOpaque, CEComPtr<ISipClientTransaction>& rTransaction) = 0;

    virtual void* GetOpaque() = 0;
    virtual void SetOpaque(void* pOpaque) = 0;

    // What ReIssueRequest sends with the request. Who removes it without taking it deletes it. resFE_INVALID_STATE: the
    // request cannot be sent again.
    virtual JxResult RemoveReIssueMessageBody(std::unique_ptr<CSipMessageBody>* ppBody) = 0;
    virtual JxResult OverrideReIssueMessageBody(std::unique_ptr<CSipMessageBody> pBody) = 0;
    virtual JxResult RemoveReIssueExtraHeaders(std::unique_ptr<CHeaderList>* ppExtraHeaders) = 0;
    virtual JxResult OverrideReIssueExtraHeaders(std::unique_ptr<CHeaderList> pExtraHeaders) = 0;

protected:
    ~ISipClientEventControl() = default;
};

// Comes with every event about a received request, which is answered through it, within the event or later.
class ISipServerEventControl : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipServerEventControl"};

    // Null: the usual reason, no headers, no body. resFE_FAIL after the final response.
    virtual JxResult SendResponse(uint16_t uStatusCode, const char* pszReason,
                                  std::unique_ptr<CHeaderList> pExtraHeaders,
                                  std::unique_ptr<CSipMessageBody> pBody) = 0;
    virtual void* GetOpaque() = 0;
    virtual void SetOpaque(void* pOpaque) = 0;

protected:
    ~ISipServerEventControl() = default;
};

} // namespace JxTech
