/*
 * Runs a real CSipCalls on fake provisioning, fake capabilities, played media and a call table,
 * with both ends of a call in the hands of the test. Towards the line the bed is the call
 * interface: Dial, Lift, HangUp and Tell call the gateway, and its callbacks write to the log.
 * Towards the peer, Send and Reply build packets and feed them in, while Last, Reply and Sound
 * search the sent ones in vecSent. m_mapLineCalls holds the calls that the line still has, and a
 * call leaves it through LetGo, whichever side ends it.
 */
#pragma once

#include "SPlayedMedia.h"
#include "SipBase/testing/SFakeProvision.h"
#include "SipCalls/CSipCalls.h"
#include "SipConversions/testing/SFakeCaps.h"
#include "SipUserAgent/CSipDigestClientAuthSvc.h"
#include "SipUserAgent/CSipDiversionSvc.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/CSipRedirectionSvc.h"
#include "SipUserAgent/Sessions/CSipGlareSvc.h"
#include "SipUserAgent/Sessions/CSipReliableProvisionalResponseSvc.h"
#include "SipUserAgent/Sessions/CSipReplacesSvc.h"
#include "SipUserAgent/Sessions/CSipSessionTimerSvc.h"
#include "SipUserAgent/Sessions/CSipUpdateSvc.h"
#include "SipUserAgent/Subscriptions/CSipNotifierSvc.h"
#include "SipUserAgent/Subscriptions/CSipRefereeSvc.h"
#include "SipUserAgent/Subscriptions/CSipReferrerSvc.h"
#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"
#include "SipUserAgent/Subscriptions/CSipTransferSvc07.h"
#include "SipUserAgent/testing/SUserAgentBed.h"
#include "platform/testing/COwnNetwork.h"

#include <set>

// IsSubstring expects the part before the text, so the arguments are swapped here.
#define EXPECT_HAS(text, part) EXPECT_PRED_FORMAT2(testing::IsSubstring, part, text)
#define EXPECT_LACKS(text, part) EXPECT_PRED_FORMAT2(testing::IsNotSubstring, part, text)

namespace JxTech
{

inline const COwnNetwork g_ownNetwork; // Only root may listen to the machine's routers.

// As the first base of SCallsBed this is built before the others and destroyed after them, so the
// classes stay registered for the whole life of the bed.
struct SCallClasses
{
    CRegisteredClasses<CSipGenericSvc, CSipDigestClientAuthSvc, CSipDiversionSvc, CSipGlareSvc, CSipNotifierSvc,
                       CSipRedirectionSvc, CSipRefereeSvc, CSipReferrerSvc, CSipReliableProvisionalResponseSvc,
                       CSipReplacesSvc, CSipSessionTimerSvc, CSipSubscriberSvc, CSipTransferSvc07, CSipUpdateSvc>
        m_callClasses;
};

// The calls of a gateway between a SIP peer and a line, both played by the test. Take() tells what has left towards the
// peer, and, with a "<" before it, what the line has heard:
//
//     SCall call = Dial();
//     Respond(180);
//     EXPECT_EQ("INVITE <ringing ", Take());
//
// At its end the line hangs up, the peer says no more, and nothing must be left of any call.
struct SCallsBed : SCallClasses, SUserAgentBed, ICallInterface, ISipCallObserver, ISipCallsMgr
{
    // A call as the peer knows it.
    struct SCall
    {
        unsigned m_uId = 0; // The gateway's, in the call table.
        std::string m_callId;
        std::string m_tag = "peer";
        // Empty until known: Dial reads it from the INVITE, Send from a response above 100.
        std::string m_gatewayTag{};
        // Raised before use, so the peer's first request carries 101.
        unsigned m_uCSeq = 100;
        unsigned m_uInviteCSeq = 0;
        unsigned m_uInviteBranch = 0;
        CSipPacketPtr m_invite{}; // The gateway's first.
    };

    SCallsBed()
    {
        m_settings.m_bUseSymmetricUdpSourcePort = false;
        m_provision.m_stConfig.m_homeDomainProxy = CFqdn("10.0.0.1", 5060);
        m_provision.m_stConfig.m_registrar = CFqdn("provider.example", 0);
        m_provision.m_stConfig.m_bDiversionHeader = true;
        m_caps.m_uT38Port = m_media.m_uFaxPort;
        m_storage.InitializeStep1(m_gatewayId, this, &m_table, nullptr,
                                  {.m_pRtpCtrl = m_media.m_pEngine,
                                   .m_pPacketCtrl = &m_media,
                                   .m_pCapsProv = &m_caps,
                                   .m_pGwProv = &m_provision,
                                   .m_pSipEpProv = &m_provision,
                                   .m_pCallObserver = this});
        m_storage.m_stContact.m_address = CSocketAddr("10.0.0.1", 5060);
        m_calls->Initialize(this, g_pCoreThread, &m_storage);
        m_calls->Start();
        m_calls->SetListeningOpen(true);
    }
    ~SCallsBed() override
    {
        // HangUp removes the entry, so the loop takes the first one anew each time instead of
        // keeping an iterator.
        while (!m_mapLineCalls.empty())
        {
            HangUp(m_mapLineCalls.begin()->first);
        }
        // 200 s give the transactions that a silent peer leaves open time to run out before
        // anything is counted.
        Run(200000);
        EXPECT_EQ(0u, m_calls->TraceContexts()) << log.str();
        EXPECT_TRUE(CCallTableLock(m_table)->IsEmpty());
        EXPECT_TRUE(m_media.m_mapVoice.empty());
        EXPECT_FALSE(m_media.IsFaxOpen());
        for (const unsigned uCallId : m_setEverCalled)
        {
            EXPECT_FALSE(m_media.IsOpen(uCallId));
        }
        // m_calls goes while the storage and the table it uses still exist, and the last run lets
        // work that is still posted finish.
        m_calls.Reset();
        Run();
        EXPECT_EQ(0u, m_assertions.Take());
    }

    // The line.

    SCall Dial(const CCallProperties& rDestination = Number("200"), const CCallProperties& rSource = Number("100"))
    {
        SCall stCall{.m_uId = CreateCall(rDestination, rSource), .m_callId = {}};
        m_calls->CallSetup(stCall.m_uId);
        Run();
        // A call released during the run may have sent no INVITE, and lastRequest could then
        // belong to an earlier call, so only m_uId is set.
        if (m_mapLineCalls.contains(stCall.m_uId))
        {
            stCall.m_invite = lastRequest;
            stCall.m_callId = GetHeader(*lastRequest, eHDR_CALL_ID);
            stCall.m_gatewayTag = *lastRequest->GetHeaderList().Get(eHDR_FROM)->GetParam("tag");
        }
        return stCall;
    }
    unsigned CreateCall(const CCallProperties& rDestination, CCallProperties source)
    {
        const CCallTableLock table(m_table);
        CCall* const pCall = table->CreateCall(m_lineId, OnLine(source), rDestination);
        pCall->GetDstCallPeer()->SetInterfaceId(m_gatewayId);
        // In a call from the line, the gateway holds the destination leg and the line the source
        // leg. In CallSetup, for a call from the peer, the line's leg is the destination.
        m_mapLineCalls[pCall->GetDstCallId()] = pCall->GetSrcCallId();
        m_setEverCalled.insert(pCall->GetDstCallId());
        return pCall->GetDstCallId();
    }
    static CCallProperties Number(const char* pszNumber)
    {
        CCallProperties properties;
        properties.SetPropertyStr(uCP_E164, pszNumber);
        return properties;
    }
    void Ring(const SCall& rstCall, bool bSound = false)
    {
        // Neither this nor Lift runs the core, unlike HangUp and Tell, so the effect may wait for
        // the next run.
        m_calls->CallProgress(rstCall.m_uId, std::make_unique<CCallProgressInfoRinging>(bSound, false));
    }
    void Lift(const SCall& rstCall) { m_calls->CallConnect(rstCall.m_uId, nullptr); }
    void HangUp(unsigned uCallId, unsigned uCause = uCAUSE_NORMAL_CLEARING,
                std::unique_ptr<ICallReleaseInfo> pInfo = nullptr)
    {
        m_calls->CallRelease(uCallId, uCause, std::move(pInfo));
        LetGo(uCallId);
        Run();
    }
    template <typename TMessage, typename... TArguments>
    void Tell(const SCall& rstCall, TArguments... arguments)
    {
        // The arguments are copied and passed on as lvalues, so a message that takes over a filled
        // unique_ptr cannot be made here and must go through CallMessage directly.
        m_calls->CallMessage(rstCall.m_uId, std::make_unique<TMessage>(arguments...));
        Run();
    }

    // The peer.

    std::string Sdp(const std::string& formats = "8", const std::string& attributes = "",
                    const std::string& profile = "RTP/AVP", const std::string& address = "127.0.0.1")
    {
        // The port is that of the played peer's own RTP socket, so the gateway's sound arrives
        // there. Attributes must bring their own line ends, as in "a=sendrecv\r\n".
        return SdpHead(address) + "m=audio " + std::to_string(m_media.m_stPeer.m_rtp->GetPort()) + " " + profile + " " +
               formats + "\r\n" + attributes;
    }
    std::string SdpHead(const std::string& address = "127.0.0.1")
    {
        return "v=0\r\no=- 1 " + std::to_string(++m_uSdpVersion) + " IN IP4 127.0.0.1\r\ns=-\r\nc=IN IP4 " + address +
               "\r\nt=0 0\r\n";
    }
    SCall Invite(const std::string& body, const std::string& headers = "")
    {
        SCall stCall{.m_callId = "call" + std::to_string(++m_uPeerCalls)};
        // Cleared first, so m_uId stays 0 when the gateway refuses the INVITE without offering it
        // to the line.
        m_uOffered = 0;
        Send(stCall, "INVITE", body, headers);
        stCall.m_uId = m_uOffered;
        return stCall;
    }
    // The body is SDP unless the headers say otherwise.
    void Send(SCall& rstCall, const std::string& method, const std::string& body = "", const std::string& headers = "")
    {
        // The gateway's last response in this call gives its tag and, for an ACK, tells which kind
        // of response is acknowledged.
        const CSipPacket* const pLast = FindLast(
            [&](const CSipPacket& r) { return !r.IsRequest() && GetHeader(r, eHDR_CALL_ID) == rstCall.m_callId; });
        const uint16_t uLastStatus = pLast == nullptr ? 0 : pLast->GetStatusLine()->GetCode();
        // A 100 may come without a tag, so it is passed over. A CANCEL must repeat the To of its
        // INVITE and therefore learns no tag.
        if (rstCall.m_gatewayTag.empty() && uLastStatus > 100 && method != "CANCEL")
        {
            rstCall.m_gatewayTag = *pLast->GetHeaderList().Get(eHDR_TO)->GetParam("tag");
        }
        // CSeq rises for new requests only: INVITE 101, its ACK 101, then BYE 102.
        const bool bOfInvite = method == "ACK" || method == "CANCEL";
        const unsigned uCSeq = bOfInvite ? rstCall.m_uInviteCSeq : ++rstCall.m_uCSeq;
        // A CANCEL and the ACK of a refusal belong to the INVITE's transaction and reuse its
        // branch, while the ACK of a 200 stands outside it. After a 486 the ACK repeats
        // m_uInviteBranch, after a 200 it takes the next number.
        const unsigned uBranch =
            method == "CANCEL" || (bOfInvite && uLastStatus >= 300) ? rstCall.m_uInviteBranch : ++uPeerBranch;
        if (method == "INVITE")
        {
            std::tie(rstCall.m_uInviteCSeq, rstCall.m_uInviteBranch) = std::pair(uCSeq, uBranch);
        }
        Receive(*Parse(method + " sip:100@10.0.0.1 SIP/2.0\r\nVia: SIP/2.0/UDP 10.0.0.1;branch=z9hG4bKp" +
                       std::to_string(uBranch) + "\r\nFrom: <sip:200@10.0.0.1>;tag=" + rstCall.m_tag +
                       "\r\nTo: <sip:100@10.0.0.1>" +
                       (rstCall.m_gatewayTag.empty() ? "" : ";tag=" + rstCall.m_gatewayTag) +
                       "\r\nCall-ID: " + rstCall.m_callId + "\r\nCSeq: " + std::to_string(uCSeq) + " " + method +
                       "\r\n" + (headers.find("Contact:") == headers.npos ? "Contact: <sip:200@10.0.0.1>\r\n" : "") +
                       WithType(headers, body) + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body));
    }
    // To the last request of that method.
    void Reply(const std::string& method, uint16_t uCode, const std::string& body = "", const std::string& headers = "",
               const char* pszTag = "peer")
    {
        // A request still waiting in the core is sent first. The search covers the packets of all
        // calls, so with several calls the newest request of the method is answered.
        Run();
        const CSipPacket* const pRequest = FindLast([&](const CSipPacket& r) {
            return r.IsRequest() && r.GetRequestLine()->GetMethodToken() == method.c_str();
        });
        ASSERT_NE(nullptr, pRequest) << method;
        Respond(uCode, WithType(headers, body), pszTag, pRequest, body);
    }

    // Answered calls, with nothing left in the log.

    SCall ConnectIncoming()
    {
        SCall stCall = Invite(Sdp("8", "a=sendrecv\r\n"));
        Lift(stCall);
        Run();
        Send(stCall, "ACK");
        EXPECT_HAS(Take(), "200 ");
        return stCall;
    }
    SCall ConnectOutgoing()
    {
        const SCall stCall = Dial();
        Reply("INVITE", 200, Sdp("8", "a=sendrecv\r\n"));
        EXPECT_HAS(Take(), "ACK <connect ");
        return stCall;
    }

    // What the gateway has done.

    // The last packet whose text begins so.
    std::string Last(const std::string& start = "")
    {
        // The text of a request begins with its method, that of a response with SIP/2.0. An empty
        // start takes the newest packet, and nothing found gives an empty text.
        Run();
        const CSipPacket* const pPacket = FindLast([&](const CSipPacket& r) { return Print(r).starts_with(start); });
        return pPacket == nullptr ? "" : Print(*pPacket);
    }
    // From the end of the beginning to that of its line.
    static std::string After(const std::string& text, const std::string& start)
    {
        // With "o=" as the start, "o=- 1 2\r\n" gives "- 1 2". A missing start gives "?", which
        // differs from an empty rest of the line.
        const size_t uAt = text.find(start);
        return uAt == text.npos ? "?" : text.substr(uAt + start.size(), text.find('\r', uAt) - uAt - start.size());
    }
    std::string Sound(const SCall& rstCall, unsigned uChannel = 1)
    {
        Run();
        // The last SDP from the gateway with an audio port other than 0 names the port to test; a
        // port of 0 means a refused or closed stream.
        const CSipPacket* const pLast = FindLast([&](const CSipPacket& r) {
            return GetHeader(r, eHDR_CALL_ID) == rstCall.m_callId && Print(r).find("m=audio") != std::string::npos &&
                   !After(Print(r), "m=audio ").starts_with("0 ");
        });
        return pLast == nullptr
                   ? "none"
                   : m_media.GetSound(uChannel, static_cast<uint16_t>(std::stoi(After(Print(*pLast), "m=audio "))));
    }
    // For long runs, in which the bed itself must not grow.
    void ForgetThePast()
    {
        Take();
        // After this, Last, Reply and Sound no longer find earlier packets. Ids are kept below
        // only while their media is open, and CallRelease ignores the dropped ones.
        vecSent.clear();
        m_setEvents.clear();
        std::erase_if(m_setEverCalled, [this](unsigned uCallId) { return !m_media.IsOpen(uCallId); });
    }
    bool HasReported(ECallEvent eEvent) const { return m_setEvents.contains(eEvent); }

    CAssertionCount m_assertions;
    SFakeProvision m_provision;
    SSipSettings& m_settings = m_provision.m_stSettings;
    SFakeCaps m_caps;
    SPlayedMedia m_media;
    CCallTable m_table;
    CStorage m_storage;
    const CCallInterfaceId m_gatewayId{"default", CCallInterfaceId::nINT_TYPE_SIP};
    CCallInterfaceId m_lineId{"Port1", CCallInterfaceId::nINT_TYPE_FXS};
    unsigned m_uChannel = 1; // Of the next call.
    CEComPtr<CSipCalls> m_calls = CEComPtr<CSipCalls>::Attach(new CSipCalls(nullptr));
    CCallProperties m_record; // The source of the last call that was offered or has ended.
    CCallProperties m_target; // Of the last transfer or diversion.

    JxResult ReceiveForCore(const CSipPacket& rPacket) override
    {
        // Existing dialogs come first; only a packet that matches none of them goes to m_calls,
        // which may start a call from it.
        JxResult res = dialogs.OnPacketReceived(rPacket);
        res = res == resSW_SIPCORE_NO_MATCHING_DIALOG ? m_calls->HandleSipPacket(rPacket) : res;
        log << (res == resFE_SIPENGINE_NO_CALL_CONTEXT ? "full " : "");
        return res;
    }
    void CallSetup(unsigned uCallId) override
    {
        log << "<setup ";
        const CCallTableLock table(m_table);
        CCall* const pCall = table->GetCall(uCallId);
        pCall->GetDstCallPeer()->SetInterfaceId(m_lineId);
        OnLine(pCall->GetDstCallPeer()->GetProperties());
        // The line holds its leg from now on, and LetGo gives this reference back.
        table->AddRefCall(m_lineId, pCall->GetDstCallId());
        m_record = pCall->GetSrcCallPeer()->GetProperties();
        m_mapLineCalls[m_uOffered = uCallId] = pCall->GetDstCallId();
        m_setEverCalled.insert(uCallId);
    }
    void CallProgress(unsigned, std::unique_ptr<ICallProgressInfo> pInfo) override
    {
        const auto* const pRinging = CallInfoAs<CCallProgressInfoRinging>(pInfo);
        const auto* const pProgress = CallInfoAs<CCallProgressInfoProgressing>(pInfo);
        const bool bSound =
            pRinging != nullptr ? pRinging->m_bStreamOn : pProgress != nullptr && pProgress->m_bStreamOn;
        // A progress of neither kind is printed as "<proceed", which is what a 100 leads to.
        log << (pRinging != nullptr    ? "<ringing"
                : pProgress != nullptr ? "<progress"
                                       : "<proceed")
            << (bSound ? "+sound " : " ");
    }
    void CallConnect(unsigned, std::unique_ptr<ICallConnectInfo>) override { log << "<connect "; }
    // The call manager passes over the release of a call that it was never offered.
    void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override
    {
        if (m_setEverCalled.contains(uCallId))
        {
            log << "<release:" << uCause << (pInfo == nullptr ? " " : "+info ");
            // Posted, so that the line's leg is released after the gateway has come back from this
            // callback. If HangUp was first, LetGo finds nothing left.
            PostToCore([=, this] { LetGo(uCallId); });
        }
    }
    void CallMessage(unsigned, std::unique_ptr<ICallMessageInfo> pInfo) override
    {
        // GetType is the index, so the order must follow the message types: 1 is digits and 17 is
        // charge. A further type needs its entry here.
        static constexpr const char* ms_apszNAMES[] = {
            "", "digits", "disconnect",  "hold",    "held",        "resume", "resumed",    "flash",    "transfer",
            "", "",       "transferred", "waiting", "not-waiting", "",       "conference", "diverted", "charge"};
        log << '<' << ms_apszNAMES[pInfo->GetType()];
        NoteFailures<CCallMessageInfoHoldResult, CCallMessageInfoResumeResult, CCallMessageInfoTransferorTransferResult,
                     CCallMessageInfoConferenceCommandResult>(pInfo.get());
        if (const auto* const pDigits = CallInfoAs<CCallMessageInfoDtmf>(pInfo))
        {
            log << ':' << pDigits->GetDtmf().CStr();
        }
        else if (const auto* const pTransfer = CallInfoAs<CCallMessageInfoTransfereeTransferRequest>(pInfo))
        {
            m_target = pTransfer->GetTarget();
        }
        else if (const auto* const pDiversion = CallInfoAs<CCallMessageInfoCallDiversion>(pInfo))
        {
            m_target = pDiversion->GetDestination();
        }
        log << ' ';
    }

private:
    template <typename... TResults>
    void NoteFailures(const ICallMessageInfo* pInfo)
    {
        // A failed result of one of the listed types puts ":no" between the name and the space;
        // other messages add nothing.
        log << ((... || (CallInfoAs<TResults>(pInfo) != nullptr && !CallInfoAs<TResults>(pInfo)->IsSuccess())) ? ":no"
                                                                                                               : "");
    }
    const CSipPacket* FindLast(const std::function<bool(const CSipPacket&)>& matches) const
    {
        // Searches from the newest packet back. vecSent keeps the packet alive, so the pointer
        // must not be used after ForgetThePast has cleared it.
        const auto it =
            std::find_if(vecSent.rbegin(), vecSent.rend(), [&](const CSipPacketPtr& r) { return matches(*r); });
        return it == vecSent.rend() ? nullptr : &**it;
    }
    static std::string WithType(const std::string& headers, const std::string& body)
    {
        return body.empty() || headers.find("Content-Type") != headers.npos
                   ? headers
                   : headers + "Content-Type: application/sdp\r\n";
    }
    CCallProperties& OnLine(CCallProperties& rProperties) const
    {
        // Changes the given properties in place. Sound needs the same channel number to listen to
        // this call.
        rProperties.SetPropertyInt(uCP_LINE_ID, 1);
        rProperties.SetPropertyInt(uCP_CHANNEL_ID, static_cast<int>(m_uChannel));
        return rProperties;
    }
    void LetGo(unsigned uCallId)
    {
        // Taking the entry out makes a second call for the same id do nothing. The properties are
        // copied before ReleaseCall, which may remove the call.
        if (const auto lineCall = m_mapLineCalls.extract(uCallId))
        {
            const CCallTableLock table(m_table);
            m_record = table->GetCall(lineCall.mapped())->GetSrcCallPeer()->GetProperties();
            table->ReleaseCall(m_lineId, lineCall.mapped());
        }
    }

    void EvCallEvent(const CCallInterfaceId&, unsigned, unsigned, const CString&, const CString&,
                     ECallEvent eEvent) override
    {
        m_setEvents.insert(eEvent);
    }
    void EvTerminated() override { log << "terminated "; }

    std::map<unsigned, unsigned> m_mapLineCalls; // The line's id for each of the gateway's.
    // Ids stay here after the end of a call, so that the destructor can check that their media is
    // closed.
    std::set<unsigned> m_setEverCalled;
    std::set<ECallEvent> m_setEvents;
    unsigned m_uOffered = 0;
    unsigned m_uPeerCalls = 0;
    unsigned m_uSdpVersion = 0;
};

// testing::Test has a private Run of its own, so the using declaration is needed to make the name
// mean the bed's.
struct CCallTest : testing::Test, SCallsBed
{
    using SCallsBed::Run;
};

} // namespace JxTech
