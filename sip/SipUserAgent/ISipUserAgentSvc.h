#pragma once

#include "SipCore/ISipClientTransaction.h"
#include "SipCore/ISipContextSvc.h"

#include <memory>
#include <vector>

namespace JxTech
{

inline constexpr SEComGuid CLSID_CSipUserAgentSvc{"CSipUserAgentSvc"};

// The state of a context's dialog: who talks to whom, by which way, and where in the sequence. All other services of
// the context work on it. On the core thread, as everything in this folder.
//
// Several usages share one dialog: a call, a subscription, a transfer. It lasts until the last one ends; the same
// service may then begin another one. Parameters and headers that an operation refuses are deleted.
class ISipUserAgentSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipUserAgentSvc"};

    enum EState : unsigned
    {
        eESTABLISHED = 0,
        eINCOMPLETE = 1, // A request of ours has made it, and the peer's tag is not known yet.
        eNO_DIALOG = 2
    };
    static constexpr uint64_t uNO_CSEQ = 0xFFFFFFFF;

    // What the application sets before the first request. At least one contact and a target are needed.
    virtual JxResult AddLocalContact(std::unique_ptr<CSipHeader> pContact) = 0; // Each value is one contact.
    // Null: none.
    virtual JxResult SetPreloadedRoute(std::unique_ptr<CSipHeader> pRoute) = 0;
    // The headers that the old target's URI carries go over to the new one, unless they are to be dropped.
    virtual JxResult SetCurrentTarget(const IUri* pTarget, bool bDropHeaders) = 0;
    virtual void SetLocalAddr(const CNameAddr& rNameAddr) = 0;
    virtual void SetRemoteAddr(const CNameAddr& rNameAddr) = 0;

    virtual JxResult SetCallId(const CSipHeader& rCallId) = 0;
    virtual JxResult SetEstablishedRoute(std::unique_ptr<CSipHeader> pRoute) = 0;
    virtual void SetLocalTag(const CString& rstrTag) = 0; // Empty: none.
    virtual void SetRemoteTag(const CString& rstrTag) = 0;
    // The parameters of From and To, the tag among them. Null: none.
    virtual JxResult SetLocalDescriptorParameters(std::unique_ptr<CGenParamList> pParams) = 0;
    virtual JxResult SetRemoteDescriptorParameters(std::unique_ptr<CGenParamList> pParams) = 0;
    virtual void SetLocalCSeq(uint32_t uCSeq) = 0; // That of the next request.
    virtual void SetRemoteCSeq(uint64_t uCSeq) = 0;
    virtual void SetIgnoreCSeqOrder(bool bIgnore) = 0;
    virtual void SetUserText(const CString& rstrText) = 0; // A text of the application.

    virtual const CSipHeader* GetLocalContact() const = 0; // The one in use. Null: none was added.
    virtual const std::vector<std::unique_ptr<CSipHeader>>& GetLocalContacts() const = 0;
    virtual const CSipHeader* GetPreloadedRoute() const = 0;
    virtual const CSipHeader* GetEstablishedRoute() const = 0;
    virtual const IUri* GetCurrentTarget() const = 0;
    virtual const CSipHeader& GetCallId() const = 0;
    virtual const CNameAddr& GetLocalAddr() const = 0;
    virtual const CNameAddr& GetRemoteAddr() const = 0;
    virtual const CToken& GetLocalTag() const = 0; // Empty: none.
    virtual const CToken& GetRemoteTag() const = 0;
    virtual const CGenParamList* GetLocalDescriptorParameters() const = 0;
    virtual const CGenParamList* GetRemoteDescriptorParameters() const = 0;
    virtual uint32_t GetLocalCSeq() const = 0;
    virtual uint64_t GetRemoteCSeq64() const = 0; // uNO_CSEQ: none yet.
    virtual const CString& GetUserText() const = 0;

    // For the services. Another usage begins with a packet: a received request, a response to it, or a response to a
    // request of ours.
    virtual JxResult Establish(const CSipPacket& rPacket, ESipDirection eDirection) = 0;
    // Another usage begins with a request that is being sent. The first answer, or a request from the peer, completes
    // the dialog.
    virtual JxResult EstablishForSentRequest() = 0;
    virtual JxResult CompleteDialogData(const CSipPacket& rReceived) = 0;
    virtual JxResult UpdateRoute(const CSipPacket& rInvite2xx) = 0;
    virtual JxResult TerminateUsage() = 0;
    virtual EState GetState() const = 0;

protected:
    ~ISipUserAgentSvc() = default;
};

// What only the services of the stack ask.
class IPrivateSipUserAgentSvc : public ISipUserAgentSvc
{
public:
    static constexpr SEComGuid ms_iid{"IPrivateSipUserAgentSvc"};

    // Gives a request with a method its Request-URI, Route, From, To, Call-ID and CSeq. That of an ACK is left to the
    // caller.
    virtual JxResult CreateBasicRequest(CSipPacket& rRequest) = 0;
    // Writes the contact that suits the packet's local address into its Contact. A packet without Contact is left
    // alone.
    virtual JxResult UpdateCurrentContact(CSipPacket& rPacket) = 0;
    // resFE_INVALID_STATE: no contact was added, nothing can be sent.
    virtual JxResult ValidateConfiguration() = 0;
    virtual void ClearConfigurationValidated() = 0;

protected:
    ~IPrivateSipUserAgentSvc() = default;
};

} // namespace JxTech
