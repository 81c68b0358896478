/*
 * Provides a user agent for tests on top of the listening bed, with a peer that is either played
 * by the test or replaced by a loop. MakeUserAgent builds a context ready to send; MakeRequest and
 * Respond then write messages of the peer as text, which Parse turns into packets as if they came
 * from a socket. Incoming packets are offered to the dialog list first and only then to a new or
 * existing context. STestSessionMgr writes session events into the same log as the bed, so that a
 * test can check their order in one string.
 */
#pragma once

#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/testing/SListeningBed.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipSymmetricUdpSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipUserAgent/CSipUserAgentSvc.h"
#include "SipUserAgent/Sessions/CSipSessionSvc.h"

namespace JxTech
{

// The classes that every user agent has; before the bed, as all registered classes.
struct SUserAgentClasses
{
    // Base classes are built from left to right and destroyed the other way round. As the first
    // base of the bed, this one has the classes registered before the bed exists and until it is
    // gone.
    CRegisteredClasses<CSipUserAgentSvc, CSipSessionSvc, CSipDestinationSelectionSvc, CSipServerLocationSvc,
                       CSipViaManagementSvc, CSipSymmetricUdpSvc>
        classes;
};

// The bed of the SIP core with an address (10.0.0.1:5060) and a dialog matcher list. The peer is played by the test:
//
//     CRegisteredClasses<CSipUpdateSvc> classes;
//     SUserAgentBed bed;
//     ISipContext* pContext = bed.MakeUserAgent({"CSipSessionSvc", "CSipUpdateSvc"});
//     bed.Get<ISipUpdateSvc>(pContext)->SetManager(&mgr);
//     ...                                                 // It sends a request:
//     bed.Respond(200);                                   // the peer answers it.
//     bed.Receive(*bed.MakeRequest("UPDATE"));            // The peer sends one in the same dialog.
//     EXPECT_EQ("UPDATE 200 ", bed.Take());               // What has left, and what managers have written into
//     bed.log.
//
// With bLoop there is no peer: everything that is sent comes in again, at the context whose dialog it belongs to, or at
// the one that onNewRequest makes.
struct SUserAgentBed : SUserAgentClasses, SListeningBed
{
    SUserAgentBed()
    {
        Listen(AddInterface("10.0.0.1"), 5060);
        // The pointer is global, so there can be only one such bed at a time.
        g_pSipDefaultDialogMatcherList = &dialogs;
        // Drops what the set-up has written, so that a test starts with an empty log.
        log.str("");
    }
    ~SUserAgentBed() override
    {
        // From here on the clean-up must not create contexts, and Run below can still bring in
        // requests.
        onNewRequest = nullptr;
        serverControl.Reset();
        // The exchange empties the member before the first Clear, so ReceiveForCore finds no
        // context left to hand a packet to. The temporary list keeps the contexts alive until the
        // loop is over.
        for (const CEComPtr<ISipContext>& rContext : std::exchange(vecContexts, {}))
        {
            rContext->Clear();
        }
        // Lets the work that Clear has left behind finish while the dialog list is still in place.
        // Only then is the global pointer reset, as it must not outlast the list it points to.
        Run();
        g_pSipDefaultDialogMatcherList = nullptr;
    }

    // With its user-agent service first, then the wanted ones, then what it takes to send. It speaks as sip:me@10.0.0.1
    // to sip:peer@10.0.0.1.
    ISipContext* MakeUserAgent(std::initializer_list<const char*> services, const char* pszMe = "me",
                               const char* pszPeer = "peer")
    {
        ISipContext* const pContext = MakeContext({"CSipUserAgentSvc"});
        for (const char* pszService : services)
        {
            EXPECT_EQ(resS_OK, pContext->AttachService(MakeGuid(pszService))) << pszService;
        }
        // These come after the wanted services, so the order of attachment is the same in each
        // context: user agent, services under test, then those for sending.
        for (const char* pszService :
             {"CSipDestinationSelectionSvc", "CSipServerLocationSvc", "CSipViaManagementSvc", "CSipSymmetricUdpSvc"})
        {
            EXPECT_EQ(resS_OK, pContext->AttachService(MakeGuid(pszService))) << pszService;
        }
        const CEComPtr<ISipUserAgentSvc> userAgent = Get<ISipUserAgentSvc>(pContext);
        CNameAddr me;
        me.SetSipUri("10.0.0.1", 0, pszMe);
        CNameAddr peer;
        peer.SetSipUri("10.0.0.1", 0, pszPeer);
        // The contact is the same address as the local one, so requests of the peer to either name
        // the same URI.
        auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
        pContact->GetNameAddr() = me;
        userAgent->AddLocalContact(std::move(pContact));
        userAgent->SetLocalAddr(me);
        userAgent->SetRemoteAddr(peer);
        userAgent->SetCurrentTarget(peer.GetUri(), true);
        return pContext;
    }
    // A missing interface fails the test with its name but does not stop it; the pointer returned
    // is then empty and must not be used.
    template <typename TInterface>
    static CEComPtr<TInterface> Get(IEComUnknown* pContext)
    {
        CEComPtr<TInterface> found;
        EXPECT_EQ(resS_OK, found.QueryFrom(pContext)) << TInterface::ms_iid.m_pszName;
        return found;
    }

    // As it comes from the network. Lines of headers end with "\r\n".
    static CNewSipPacketPtr Parse(const std::string& text)
    {
        const CNewSipPacketPtr packet = CNewSipPacketPtr::Make();
        const char* pc = text.data();
        const char* const pcEnd = pc + text.size();
        // Moves pc past the headers, so that whatever remains up to pcEnd is the body. The text
        // needs the empty line after the headers, or the expected result does not come.
        EXPECT_EQ(resS_SIPPARSER_HEADERS_COMPLETE, packet->AppendRawData(pc, pcEnd)) << text;
        if (pc != pcEnd)
        {
            packet->SetBody(CBlob(reinterpret_cast<const uint8_t*>(pc), static_cast<unsigned>(pcEnd - pc)));
        }
        EXPECT_TRUE(JxSucceeded(packet->CommitRawDataList(nullptr))) << text;
        packet->SetTransport(eUDP);
        packet->SetLocalAddr(CSocketAddr("10.0.0.1", 5060));
        packet->SetPeerAddr(CSocketAddr("10.0.0.2", 5060));
        return packet;
    }
    static std::string Print(const CSipPacket& rPacket)
    {
        CBlob blob;
        rPacket.Serialize(blob);
        return std::string(blob.View());
    }
    // A header that is not there gives an empty string, so a test can compare without asking
    // first.
    static std::string GetHeader(const CSipPacket& rPacket, ESipHeaderType eType)
    {
        const CSipHeader* const pHeader = rPacket.GetHeaderList().Get(eType);
        CBlob blob;
        if (pHeader != nullptr)
        {
            pHeader->Serialize(blob);
        }
        return std::string(blob.View());
    }

    // The next request of the peer to the newest context, in its dialog when there is one.
    CNewSipPacketPtr MakeRequest(const std::string& method,
                                 const std::string& headers = "Contact: <sip:peer@10.0.0.1>\r\n",
                                 const std::string& body = "")
    {
        const CEComPtr<ISipUserAgentSvc> userAgent = Get<ISipUserAgentSvc>(vecContexts.back().Get());
        // In a dialog the request carries the tag and the Call-ID of the user agent, by which the
        // dialog list finds it. Outside of one it has no To tag and the Call-ID "peercall", as a
        // first request does.
        const bool bInDialog = userAgent->GetState() != ISipUserAgentSvc::eNO_DIALOG;
        const std::string toTag = bInDialog ? std::string(";tag=") + userAgent->GetLocalTag().CStr() : std::string();
        // Falls back to "peer", which is also the tag that Respond gives by default.
        const std::string fromTag = userAgent->GetRemoteTag().IsEmpty() ? "peer" : userAgent->GetRemoteTag().CStr();
        // An ACK has the number of its INVITE.
        uPeerCSeq += method == "ACK" ? 0 : 1;
        // A new branch makes each request a transaction of its own, an ACK as well. The numbers
        // start at 101: an INVITE gets 101, its ACK 101 again and a BYE after that 102. An ACK
        // takes the latest number, so it has to be made before any other request. Headers passed
        // in replace the default Contact and have to bring their own where one is needed.
        return Parse(method + " sip:me@10.0.0.1 SIP/2.0\r\nVia: SIP/2.0/UDP 10.0.0.1;branch=z9hG4bKpeer" +
                     std::to_string(++uPeerBranch) + "\r\nFrom: <sip:peer@10.0.0.1>;tag=" + fromTag +
                     "\r\nTo: <sip:me@10.0.0.1>" + toTag +
                     "\r\nCall-ID: " + (bInDialog ? userAgent->GetCallId().GetValue().CStr() : "peercall") +
                     "\r\nCSeq: " + std::to_string(uPeerCSeq) + " " + method + "\r\n" + headers +
                     "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
    }
    // The peer answers the last request that was sent to it, or the given one.
    void Respond(uint16_t uCode, const std::string& headers = "", const char* pszToTag = "peer",
                 const CSipPacket* pRequest = nullptr, const std::string& body = "")
    {
        // Without a given request, one must have been sent before.
        const CSipPacketPtr request = pRequest == nullptr ? lastRequest : CSipPacketPtr::Share(pRequest);
        const CNewSipPacketPtr response = CNewSipPacketPtr::Make(*request, uCode, "", CSipPacket::eCOPY_RECORD_ROUTE);
        // A tag is added only where the request had none, that is outside of a dialog; otherwise
        // the one copied from the request stays. A 100 gets none. Different tags for the same
        // request let a test play a fork.
        if (CSipHeader* const pTo = response->GetHeaderList().Get(eHDR_TO);
            uCode != 100 && request->GetHeaderList().Get(eHDR_TO)->GetParam("tag") == nullptr)
        {
            pTo->SetParam("tag", pszToTag);
            // The raw text of the header was taken over from the request and does not have the new
            // tag.
            pTo->RemoveRawHeader();
        }
        std::string text = Print(*response);
        // Codes below 300 get a contact unless the caller brings one: 180 and 200 do, 486 does
        // not.
        const std::string contact =
            uCode < 300 && headers.find("Contact:") == std::string::npos ? "Contact: <sip:peer@10.0.0.1>\r\n" : "";
        // The printed response is cut at its Content-Length, then the further headers, the true
        // length and the body are put on. This relies on that header being the last one printed.
        const size_t uLength = text.find("Content-Length:");
        text = text.substr(0, uLength) + contact + headers + "Content-Length: " + std::to_string(body.size()) +
               "\r\n\r\n" + body;
        // Parsed anew from the text, so that it takes the same way in as a message of the network.
        Receive(*Parse(text));
    }

    JxResult ReceiveForCore(const CSipPacket& rPacket) override
    {
        // A packet that belongs to a known dialog is finished here, whatever the result. Only one
        // without a matching dialog goes on.
        const JxResult res = dialogs.OnPacketReceived(rPacket);
        if (res != resSW_SIPCORE_NO_MATCHING_DIALOG)
        {
            return res;
        }
        // An ACK opens no dialog, so it makes no context. The hook has to return a context, as its
        // result is used at once.
        if (onNewRequest && rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK)
        {
            return onNewRequest(rPacket)->ReceivePacket(rPacket);
        }
        // In the loop a packet without a dialog is left unhandled, since with several contexts
        // around it would otherwise reach one that it does not belong to.
        return bLoop || vecContexts.empty() ? res : SListeningBed::ReceiveForCore(rPacket);
    }

    void SendA(const CSipPacket& rPacket, JxTech::ISipTransportUser* pUser, void* pOpaque) override
    {
        // The bed treats the packet as sent in either mode, even when isLost drops it afterwards.
        SListeningBed::SendA(rPacket, pUser, pOpaque);
        if (bLoop && !(isLost && isLost(rPacket)))
        {
            // Posted and not delivered at once, so that the sender has finished its step before
            // the message comes in. The packet is printed now and travels as text, which makes the
            // receiving side parse it and share no object with the sender.
            PostToCore([this, text = Print(rPacket)] {
                const CNewSipPacketPtr packet = Parse(text);
                // Transactions come first, as they take responses and repeated requests. What they
                // do not handle, such as a new request or the ACK of a 2xx, goes to the dialogs.
                if (pTransactionMgr->EvPacketReceived(*packet, false) == resSW_SIPTRANSPORT_NOT_HANDLED)
                {
                    ReceiveForCore(*packet);
                }
            });
        }
    }

    CSipDialogMatcherList dialogs;
    std::function<ISipContext*(const CSipPacket& rRequest)> onNewRequest;
    bool bLoop = false;
    std::function<bool(const CSipPacket& rPacket)> isLost; // In the loop.
    unsigned uPeerCSeq = 100;
    unsigned uPeerBranch = 0;
};

// Writes down what a session tells, as "NAME:EVENT ", lets all client events go by and acknowledges each 2xx. The
// test's own reaction comes first.
struct STestSessionMgr : ISipSessionMgr
{
    // The name is put before the event as it stands, so it has to bring its own colon: "a:" gives
    // "a:invited ", and the empty default gives "invited ". Names keep several managers apart in
    // the one log.
    explicit STestSessionMgr(SUserAgentBed& rBed, const char* pszName = "") : rBed(rBed), name(pszName) {}

    void EvInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& r) override
    {
        Request("invited", rSvc, &rControl, r);
    }
    void EvReInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& r) override
    {
        Request("reinvited", rSvc, &rControl, r);
    }
    // There is nothing to answer here, so serverControl stays that of an earlier event.
    void EvAcknowledged(ISipSessionSvc& rSvc, void*, const CSipPacket& r) override
    {
        Request("acknowledged", rSvc, nullptr, r);
    }
    void EvTerminated(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& r) override
    {
        Request("terminated", rSvc, &rControl, r);
    }
    void EvCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& r) override
    {
        Request("cancelled", rSvc, &rControl, r);
    }
    void EvReInviteCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& r) override
    {
        Request("recancelled", rSvc, &rControl, r);
    }
    void EvRequestRejected(ISipSessionSvc& rSvc, void*, const CSipPacket& r, JxResult res) override
    {
        std::ostringstream event;
        // The result is written in hexadecimal, without a prefix.
        event << "rejected:" << std::hex << res;
        Request(event.str(), rSvc, nullptr, r);
    }
    void EvProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("progress:", rSvc, rControl, r);
    }
    void EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("success:", rSvc, rControl, r);
    }
    void EvFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("failure:", rSvc, rControl, r);
    }
    void EvByeProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("byeprogress:", rSvc, rControl, r);
    }
    void EvByeSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("byesuccess:", rSvc, rControl, r);
    }
    void EvByeFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& r) override
    {
        Response("byefailure:", rSvc, rControl, r);
    }
    // A response from another branch of a forked INVITE is only logged; a test that wants a
    // session for it has to make one in its hook.
    void EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& r) override { Request("fork", rSvc, nullptr, r); }
    void EvAckNotReceived(ISipSessionSvc& rSvc, void*, const CSipPacket& r) override
    {
        Request("noack", rSvc, nullptr, r);
    }

    // Requests are not answered on their own, so the test calls this, in the hook or later. It
    // needs an event with a control before it, and it answers the latest one: after "cancelled"
    // that is no longer the control of "invited".
    JxResult Answer(uint16_t uCode) { return serverControl->SendResponse(uCode, nullptr, nullptr, nullptr); }

    SUserAgentBed& rBed;
    const std::string name;
    // True: the event was dealt with.
    std::function<bool(const std::string& event, ISipSessionSvc& rSvc, const CSipPacket& rPacket)> onEvent;
    CEComPtr<ISipServerEventControl> serverControl;   // Of the last event that had one.
    ISipClientEventControl* pClientControl = nullptr; // Within an event.

private:
    void Request(const std::string& event, ISipSessionSvc& rSvc, ISipServerEventControl* pControl,
                 const CSipPacket& rPacket)
    {
        rBed.log << name << event << ' ';
        if (pControl != nullptr)
        {
            // Stored before the hook runs, so that the hook can already call Answer.
            serverControl = CEComPtr<ISipServerEventControl>::Share(pControl);
        }
        if (onEvent)
        {
            // What the hook returns makes no difference for requests; it counts only in Response.
            onEvent(event, rSvc, rPacket);
        }
    }
    void Response(const std::string& event, ISipSessionSvc& rSvc, ISipClientEventControl& rControl,
                  const CSipPacket& rResponse)
    {
        // The hook and the log get the code as well, for instance "success:200", while the test
        // for the ACK below uses the bare event.
        const std::string whole = event + std::to_string(rResponse.GetStatusLine()->GetCode());
        rBed.log << name << whole << ' ';
        pClientControl = &rControl;
        // A hook that returns true takes over the rest: it has to send the ACK of a 2xx and clear
        // the client events itself, at once or later.
        if (onEvent && onEvent(whole, rSvc, rResponse))
        {
            return;
        }
        // Only the success of an INVITE is acknowledged. The success of a BYE arrives as
        // "byesuccess:" and gets no ACK.
        if (event == "success:")
        {
            EXPECT_EQ(resS_OK, rSvc.Ack(nullptr, nullptr));
        }
        rControl.ClearClientEvents();
    }
};

} // namespace JxTech
