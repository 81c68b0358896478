#include "SipUserAgent/CSipSessionSvc.h"

#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// One side of a call.
struct SCaller
{
    explicit SCaller(SUserAgentBed& rBed, const char* pszName = "") : mgr(rBed, pszName) { Renew(); }
    void Renew()
    {
        pContext = mgr.rBed.MakeUserAgent({"CSipSessionSvc"});
        Session()->SetManager(&mgr);
    }

    CEComPtr<ISipSessionSvc> Session() const { return SUserAgentBed::Get<ISipSessionSvc>(pContext); }
    CEComPtr<ISipUserAgentSvc> UserAgent() const { return SUserAgentBed::Get<ISipUserAgentSvc>(pContext); }
    JxResult Invite() { return Session()->Invite(nullptr, nullptr, nullptr, transaction); }
    JxResult Bye() { return Session()->Bye(nullptr, nullptr, nullptr, transaction); }

    ISipContext* pContext;
    STestSessionMgr mgr;
    CEComPtr<ISipClientTransaction> transaction;
};

// Two sides of one stack: what a sends comes in at b, and the other way round.
struct SCall
{
    SCall()
    {
        bed.bLoop = true;
        bed.onNewRequest = [this](const CSipPacket&) { return b.pContext; };
    }
    // Up to the ACK.
    void Connect()
    {
        EXPECT_EQ(resS_OK, a.Invite());
        bed.Run();
        EXPECT_EQ(resS_OK, b.mgr.Answer(180));
        bed.Run();
        EXPECT_EQ(resS_OK, b.mgr.Answer(200));
        EXPECT_EQ("INVITE b:invited 180 a:progress:180 200 a:success:200 ACK b:acknowledged ", bed.Take());
    }

    SUserAgentBed bed;
    SCaller a{bed, "a:"};
    SCaller b{bed, "b:"};
};

TEST(SipSession, CarriesACallInBothRolesUntilEitherSideEndsIt)
{
    for (const bool bCallerEnds : {true, false})
    {
        SCall call;
        call.Connect();
        SCaller& rEnds = bCallerEnds ? call.a : call.b;
        SCaller& rOther = bCallerEnds ? call.b : call.a;
        EXPECT_EQ(resS_OK, rEnds.Bye());
        call.bed.Run();
        EXPECT_EQ(resS_OK, rOther.mgr.Answer(200));
        EXPECT_EQ(bCallerEnds ? "BYE b:terminated 200 a:byesuccess:200 " : "BYE a:terminated 200 b:byesuccess:200 ", call.bed.Take());

        // The caller answers a 2xx that comes late for a while. Then nobody needs the dialog.
        EXPECT_EQ(resFE_INVALID_STATE, rEnds.Invite());
        EXPECT_EQ(resFE_INVALID_STATE, rOther.Bye());
        call.bed.Run(33000);
        EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.a.UserAgent()->GetState());
        EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.b.UserAgent()->GetState());
    }
}

TEST(SipSession, ChangesACallFromEitherSide)
{
    SCall call;
    call.Connect();
    for (int i = 0; i < 2; ++i)
    {
        EXPECT_EQ(resS_OK, call.b.Invite());
        call.bed.Run();
        EXPECT_EQ(resS_OK, call.a.mgr.Answer(200));
        EXPECT_EQ("INVITE a:reinvited 200 b:success:200 ACK a:acknowledged ", call.bed.Take());
        EXPECT_EQ(resS_OK, call.a.Invite());
        call.bed.Run();
        EXPECT_EQ(resS_OK, call.b.mgr.Answer(488));
        EXPECT_EQ("INVITE b:reinvited 488 ACK a:failure:488 ", call.bed.Take());
    }
    EXPECT_EQ(resS_OK, call.a.Bye()); // A refused change is not the end.
    EXPECT_EQ("BYE b:terminated ", call.bed.Take());
}

TEST(SipSession, EndsACallThatIsRefusedOrCancelled)
{
    SCall call;
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(486));
    EXPECT_EQ("INVITE b:invited 486 ACK a:failure:486 ", call.bed.Take());

    // The same contexts may carry another one.
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(180));
    call.bed.Take();
    EXPECT_EQ(resS_OK, call.a.transaction->CancelRequest(nullptr, nullptr));
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(487));
    EXPECT_EQ("CANCEL 200 b:cancelled 487 ACK a:failure:487 ", call.bed.Take());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.a.UserAgent()->GetState());
    EXPECT_EQ(ISipUserAgentSvc::eNO_DIALOG, call.b.UserAgent()->GetState());
}

TEST(SipSession, RepeatsWhatTheOtherSideHasNotGot)
{
    SCall call;
    int nLost = 3;
    call.bed.isLost = [&](const CSipPacket& rPacket) { return rPacket.IsRequest() && rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_ACK && nLost-- > 0; };
    EXPECT_EQ(resS_OK, call.a.Invite());
    call.bed.Run();
    EXPECT_EQ(resS_OK, call.b.mgr.Answer(200));
    EXPECT_EQ("INVITE b:invited 200 a:success:200 ACK ", call.bed.Take());
    call.bed.Run(499);
    EXPECT_EQ("", call.bed.Take());
    call.bed.Run(1);
    EXPECT_EQ("200 ACK ", call.bed.Take());
    call.bed.Run(1000);
    EXPECT_EQ("200 ACK ", call.bed.Take());
    EXPECT_EQ(resFE_SIPUSERAGENT_REQUEST_PENDING, call.b.Bye());
    call.bed.Run(2000);
    EXPECT_EQ("200 ACK b:acknowledged ", call.bed.Take());
    call.bed.Run(32000);
    EXPECT_EQ("", call.bed.Take());
}

TEST(SipSession, TellsWhenNobodyAcknowledges)
{
    SUserAgentBed bed;
    SCaller b(bed);
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ(resS_OK, b.mgr.Answer(200));
    EXPECT_EQ("invited 200 ", bed.Take());
    bed.Run(31999); // 500, 1500, 3500, 7500 ... 31500
    EXPECT_EQ("200 200 200 200 200 200 200 200 200 200 ", bed.Take());
    bed.Run(1);
    EXPECT_EQ("noack ", bed.Take());
    EXPECT_EQ(resS_OK, b.Bye());
    EXPECT_EQ("BYE ", bed.Take());
}

TEST(SipSession, RefusesRequestsThatDoNotFit)
{
    SUserAgentBed bed;
    SCaller caller(bed);
    const auto answer = [&] { return bed.vecSent.empty() ? nullptr : bed.vecSent.back()->GetStatusLine(); };

    struct SCase { const char* pszMethod; const char* pszHeaders; const char* pszLog; };
    constexpr SCase astCASES[] = {
        {"BYE", "", "481 rejected:80030402 "},
        {"INVITE", "", "400 rejected:80030400 "},
        {"INVITE", "Contact: <sip:a@b>, <sip:c@d>\r\n", "400 rejected:80030400 "},
        {"INVITE", "Contact: *\r\n", "400 rejected:80030400 "},
    };
    for (const SCase& rstCase : astCASES)
    {
        bed.Receive(*bed.MakeRequest(rstCase.pszMethod, rstCase.pszHeaders));
        EXPECT_EQ(rstCase.pszLog, bed.Take());
    }
    EXPECT_EQ("Missing, Erroneous or Multiple Contact header field(s)", answer()->GetReason());

    // Crossing INVITEs, on the way and received.
    EXPECT_EQ(resS_OK, caller.Invite());
    bed.Respond(180);
    const CSipPacketPtr invite = bed.lastRequest;
    bed.Take();
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ("491 rejected:80030403 ", bed.Take());
    bed.Respond(200, "", "peer", invite.Get());
    bed.Take();
    bed.Receive(*bed.MakeRequest("INVITE"));
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ("reinvited 500 rejected:80030403 ", bed.Take());
    const int nRetryAfter = std::stoi(SUserAgentBed::GetHeader(*bed.vecSent.back(), eHDR_RETRY_AFTER));
    EXPECT_TRUE(nRetryAfter >= 1 && nRetryAfter <= 10);
    EXPECT_EQ(resS_OK, caller.mgr.Answer(200));

    // Nobody there.
    bed.Take();
    bed.MakeUserAgent({"CSipSessionSvc"});
    bed.Receive(*bed.MakeRequest("INVITE"));
    EXPECT_EQ("500 ", bed.Take());
}

} // namespace

} // namespace JxTech
