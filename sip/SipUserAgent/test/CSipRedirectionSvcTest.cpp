/*
 * Checks how the redirection service gathers contacts from 302 responses, orders them and offers
 * them one by one. The fixture is the service's manager: on a redirection it either passes the
 * event on, so that the generic manager logs a failure, or picks the next contact and reissues the
 * request. The request sent in SetUp is still open when a test starts, so each test begins by
 * answering it.
 */
#include "SipUserAgent/CSipRedirectionSvc.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/testing/STestGenericMgr.h"

#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

// Follows each redirection.
struct CSipRedirectionSvcTest : testing::Test, ISipRedirectionMgr
{
    CRegisteredClasses<CSipRedirectionSvc, CSipGenericSvc> classes;
    SUserAgentBed bed;
    STestGenericMgr mgr{bed};
    CEComPtr<ISipRedirectionSvc> svc;
    // When false, no contact is tried, so the whole list stays there to be looked at.
    bool bFollow = true;

    void SetUp() override
    {
        ISipContext* const pContext = bed.MakeUserAgent({"CSipRedirectionSvc", "CSipGenericSvc"});
        mgr.Attach(pContext);
        svc = bed.Get<ISipRedirectionSvc>(pContext);
        EXPECT_EQ(resFE_INVALID_STATE, svc->TryNextContact());
        ASSERT_EQ(resS_OK, svc->SetManager(this));
        mgr.Send("OPTIONS");
        bed.Take();
    }
    void EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket&) override
    {
        bed.log << "redirected ";
        if (!bFollow)
        {
            rControl.CallNextClientEvent();
            return;
        }
        // The contact is chosen first, since the reissued request goes to the one chosen here.
        EXPECT_EQ(resS_OK, rSvc.TryNextContact());
        CEComPtr<ISipClientTransaction> transaction;
        EXPECT_EQ(resS_OK, rControl.ReIssueRequest(nullptr, transaction));
    }

    // Their users, the best first.
    std::string GetUntried() const
    {
        std::string users;
        for (const CSipHeader* p = svc->GetUntriedContacts(); p != nullptr; p = p->InternalGetNextHeader())
        {
            users += p->GetNameAddr().GetSipUri()->GetUser().CStr();
        }
        return users;
    }
    std::string GetTarget() const { return bed.lastRequest->GetRequestLine()->InternalGetSipUri()->GetUser().CStr(); }
};

} // namespace

TEST_F(CSipRedirectionSvcTest, OrdersTheContactsByTheirPriority)
{
    bFollow = false;
    // The list carries over from case to case. In the first, b has no q and leads, while a and c
    // are equal and the later one goes first. In the second, 0.4 does not lower b, but 0.6 lifts a
    // above c.
    const struct
    {
        const char* pszContacts;
        const char* pszUntried;
    } astCASES[] = {
        {"Contact: <sip:a@10.0.0.1>;q=0.5, <sip:b@10.0.0.1>, <sip:c@10.0.0.1>;q=0.500\r\n", "bca"},
        {"Contact: <sip:b@10.0.0.1>;q=0.4, <sip:a@10.0.0.1>;q=0.6\r\n", "bac"}, // Only what is better moves.
        {"Contact: <sip:d@10.0.0.1>;q=0.1, <sip:e@10.0.0.1>;q=1.5, <sip:f@10.0.0.1>;q=x\r\n",
         "bfeacd"},                                     // Unreadable ones are the best.
        {"Contact: <sip:peer@10.0.0.1>\r\n", "bfeacd"}, // It sent us here.
        {"Contact: *\r\n", "bfeacd"},
    };
    for (const auto& rst : astCASES)
    {
        bed.Respond(302, rst.pszContacts);
        EXPECT_EQ(rst.pszUntried, GetUntried()) << rst.pszContacts;
        EXPECT_EQ("redirected failure:302 ", bed.Take());
        mgr.Send("OPTIONS");
        bed.Take();
    }
    // Positions count from 0, so 1 takes f out of "bfeacd". Five contacts remain, which makes 5
    // the first position out of range.
    EXPECT_EQ(resS_OK, svc->RemoveContact(1));
    EXPECT_EQ("beacd", GetUntried());
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->RemoveContact(5));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, svc->TryContact(5));
    // A 603 is no redirection: it goes straight to the failure event, and the list is emptied.
    bed.Respond(603);
    EXPECT_EQ("failure:603 ", bed.Take());
    EXPECT_EQ("", GetUntried());
}

TEST_F(CSipRedirectionSvcTest, TriesEachPlaceOnce)
{
    // The headers in a URI go into the request, and leave the same place.
    bed.Respond(302, "Contact: <sip:a@10.0.0.1?Subject=x>, <sip:b@10.0.0.1>;q=0.1\r\n");
    EXPECT_EQ("a", GetTarget());
    EXPECT_EQ("x", bed.GetHeader(*bed.lastRequest, eHDR_SUBJECT));
    // A plain refusal also leads on to the next contact, here b with its low priority.
    bed.Respond(486);
    EXPECT_EQ("b", GetTarget());
    // Both contacts name a, which was tried already, so nothing is left and the 302 comes out as a
    // failure.
    bed.Respond(302, "Contact: <sip:a@10.0.0.1>, <sip:a@10.0.0.1?Subject=y>\r\n");
    EXPECT_EQ("redirected OPTIONS redirected OPTIONS failure:302 ", bed.Take());
}

TEST_F(CSipRedirectionSvcTest, GivesUpWhenItIsSentOnAndOn)
{
    std::string log;
    // The bound of 100 only keeps the loop from running for ever if the service does not give up.
    for (unsigned u = 0; u < 100 && log.find("failure") == std::string::npos; ++u)
    {
        bed.Respond(302, "Contact: <sip:" + std::to_string(u) + "@10.0.0.1>\r\n");
        log = bed.Take();
    }
    EXPECT_EQ("failure:302 ", log);
    // Users 0 to ms_uMAX_CONTACTS - 2 are ms_uMAX_CONTACTS - 1 places; the first target, peer,
    // makes up the full number.
    EXPECT_EQ(std::to_string(CSipRedirectionSvc::ms_uMAX_CONTACTS - 2), GetTarget());
}
