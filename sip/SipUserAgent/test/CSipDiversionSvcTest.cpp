/*
 * Checks how the Diversion header travels on both sides of a call that is redirected. As caller,
 * the user agent has to carry the header of a 302 into its next INVITE; as the one called, it has
 * to name itself in the 302 that it sends. SDiverted joins the bed, the services and a session
 * manager, and the tests read the header from bed.lastRequest or from the last entry of
 * bed.vecSent.
 */
#include "SipUserAgent/CSipDiversionSvc.h"

#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

// The base classes are made in this order, so the service is registered before the bed exists and
// stays so until the bed is gone.
struct SDiverted : CRegisteredClasses<CSipDiversionSvc>, SUserAgentBed
{
    SDiverted()
    {
        pContext = MakeUserAgent({"CSipSessionSvc", "CSipDiversionSvc"});
        Get<ISipSessionSvc>(pContext)->SetManager(&mgr);
    }
    std::string Invite()
    {
        EXPECT_EQ(resS_OK, Get<ISipSessionSvc>(pContext)->Invite(nullptr, nullptr, nullptr, transaction));
        Run();
        return GetHeader(*lastRequest, eHDR_DIVERSION);
    }

    ISipContext* pContext;
    STestSessionMgr mgr{*this};
    CEComPtr<ISipClientTransaction> transaction;
};

// A 302 without a Diversion header leaves the remembered one in place, so the third INVITE still
// shows it; the 200 clears it.
TEST(SipDiversion, FollowsARedirectionUntilACallSucceeds)
{
    SDiverted bed;
    EXPECT_EQ("", bed.Invite());
    bed.Respond(302, "Diversion: <sip:x@10.0.0.1>;reason=unknown\r\n");
    EXPECT_EQ("<sip:x@10.0.0.1>;reason=unknown", bed.Invite());
    bed.Respond(302);
    EXPECT_EQ("<sip:x@10.0.0.1>;reason=unknown", bed.Invite());
    bed.Respond(200);
    EXPECT_EQ("", bed.Invite());
}

// The header needs both a redirection and a reason: a 486 with user-busy goes without it, and so
// does a 302 with a null reason.
TEST(SipDiversion, SaysWhoRedirectsAndWhy)
{
    struct SCase
    {
        const char* pszReason;
        uint16_t uCode;
        const char* pszExpected;
    };
    constexpr SCase astCASES[] = {
        {"user-busy", 302, "<sip:me@10.0.0.1>;reason=user-busy"}, {"user-busy", 486, ""}, {nullptr, 302, ""}};
    for (const SCase& rst : astCASES)
    {
        SDiverted bed;
        bed.Get<ISipDiversionSvc>(bed.pContext)->SetDiversionReason(rst.pszReason);
        bed.Receive(*bed.MakeRequest("INVITE"));
        EXPECT_EQ(resS_OK, bed.mgr.Answer(rst.uCode));
        bed.Run();
        EXPECT_EQ(rst.pszExpected, bed.GetHeader(*bed.vecSent.back(), eHDR_DIVERSION));
    }
}

TEST(SipDiversion, PutsThoseOfARedirectionInPlaceOfItsOwn)
{
    SDiverted bed;
    bed.Invite();
    bed.Respond(302, "Diversion: <sip:x@10.0.0.1>\r\n");

    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::make_unique<CSipHeader>("Diversion", CRawHeader("<sip:own@10.0.0.1>")));
    bed.Get<ISipSessionSvc>(bed.pContext)->Invite(nullptr, std::move(pHeaders), nullptr, bed.transaction);
    bed.Run();
    EXPECT_EQ("<sip:x@10.0.0.1>", bed.GetHeader(*bed.lastRequest, eHDR_DIVERSION));
    // No next header means that sip:own was replaced and not merely moved behind.
    EXPECT_EQ(0u, bed.lastRequest->GetHeaderList().Get(eHDR_DIVERSION)->GetNbNextHeaders());
}

TEST(SipDiversion, NamesEarlierDiversionsBehindItsOwn)
{
    SDiverted bed;
    bed.Get<ISipDiversionSvc>(bed.pContext)->SetDiversionReason("unknown");
    // The counter is sent as it was set; the earlier diversion in the INVITE does not raise it.
    bed.Get<ISipDiversionSvc>(bed.pContext)->SetCounter("1");
    bed.Receive(*bed.MakeRequest("INVITE", "Contact: <sip:peer@10.0.0.1>\r\nDiversion: <sip:first@x>\r\n"));
    bed.mgr.Answer(302);
    bed.Run();
    const std::string text = bed.Print(*bed.vecSent.back());
    EXPECT_EQ("<sip:me@10.0.0.1>;reason=unknown;counter=1", bed.GetHeader(*bed.vecSent.back(), eHDR_DIVERSION));
    EXPECT_NE(text.npos, text.find("<sip:first@x>"));
}

} // namespace

} // namespace JxTech
