#pragma once

#include "SipCore/ISipClientTransaction.h"

namespace JxTech
{

class ISipSessionSvc;

inline constexpr SEComGuid CLSID_CSipSessionSvc{"CSipSessionSvc"};

// The application, as a session tells it what happens. Requests are answered through the server control, responses go
// on through the client control, within the event or later.
class ISipSessionMgr
{
public:
    virtual void EvInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rInvite) = 0;
    virtual void EvReInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rInvite) = 0;
    virtual void EvAcknowledged(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& rAck) = 0;
    virtual void EvTerminated(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rBye) = 0;
    // The CANCEL is answered, the INVITE, whose control this is, is not.
    virtual void EvCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rCancel) = 0;
    virtual void EvReInviteCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl,
                                     const CSipPacket& rCancel) = 0;
    // An INVITE or BYE that could not be taken was answered already.
    virtual void EvRequestRejected(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& rRequest,
                                   JxResult resReason) = 0;

    // The answers to an INVITE. After a success the application calls Ack.
    virtual void EvProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvByeProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvByeSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;
    virtual void EvByeFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) = 0;

    // Somebody else answers the INVITE too. The application makes a context for this dialog and hands it over by
    // HandleOriginalInviteResponseNewSession, now or later; without it the dialog is ignored.
    virtual void EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& rResponse) = 0;
    virtual void EvAckNotReceived(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& r2xx) = 0;

protected:
    ~ISipSessionMgr() = default;
};

// The call of a context: INVITE, ACK and BYE. Headers and body may be null everywhere.
class ISipSessionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipSessionSvc"};

    virtual JxResult SetManager(ISipSessionMgr* pMgr) = 0;

    // Begins a call, or changes the one there is.
    virtual JxResult Invite(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                            std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) = 0;
    // Of the last 2xx. It is repeated when the 2xx is.
    virtual JxResult Ack(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody) = 0;
    // resFE_SIPUSERAGENT_REQUEST_PENDING: not before a received INVITE has its ACK.
    virtual JxResult Bye(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                         std::unique_ptr<CSipMessageBody> pBody, CEComPtr<ISipClientTransaction>& rTransaction) = 0;

    // The answer to EvNewSessionNeeded, on the session that raised it and with the very packet. The new session reports
    // the response; meanwhile its request has the opaque value.
    virtual JxResult HandleOriginalInviteResponseNewSession(void* pOpaque, ISipSessionSvc* pNewSession,
                                                            const CSipPacket& rResponse) = 0;

protected:
    ~ISipSessionSvc() = default;
};

} // namespace JxTech
