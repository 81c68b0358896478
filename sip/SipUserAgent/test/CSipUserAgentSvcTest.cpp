/*
 * Checks how a SIP user agent service fills in requests, keeps the state of its dialog and picks
 * its contact. The fixture gives a test one agent in a test bed, with helpers that parse URIs and
 * headers and flatten a route into text. A test sets state by hand or establishes a dialog from a
 * packet, lets the agent write into a new request, and compares the headers as strings. Where one
 * agent goes through several dialogs in a row, TerminateUsage ends the one before the next is
 * established.
 */
#include "SipUserAgent/CSipUserAgentSvc.h"

#include "SipUserAgent/SipOwnedRequests.h"
#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

struct CUserAgent : testing::Test
{
    static CNewSipPacketPtr MakeNew(const char* pszMethod)
    {
        return CNewSipPacketPtr::Make(pszMethod, nullptr, nullptr);
    }
    // A parse error fails the test by way of the expectation, but the function still returns
    // whatever pointer it has.
    static std::unique_ptr<IUri> MakeUri(const char* pszUri)
    {
        std::unique_ptr<IUri> pUri;
        EXPECT_EQ(resS_OK, CUriFactory::ParseUri(IUri::eALLOW_SPECIAL_CHARACTERS, pszUri, pUri));
        return pUri;
    }
    // The header is parsed as part of a whole request and then copied, because the packet goes
    // away on return. Lists such as "<sip:a>, <sip:b>" are passed in as one value, and the contact
    // test needs the copy to bring the later entries along.
    static std::unique_ptr<CSipHeader> MakeHeader(const char* pszName, const char* pszValue)
    {
        const CNewSipPacketPtr packet =
            SUserAgentBed::Parse(std::string("OPTIONS sip:x SIP/2.0\r\n") + pszName + ": " + pszValue + "\r\n\r\n");
        return std::make_unique<CSipHeader>(*packet->GetHeaderList().Get(pszName));
    }
    // Walks the chain of headers and puts a space behind every host, so "<sip:a;lr>, <sip:b;lr>"
    // gives "a b " and a null route gives an empty string.
    static std::string GetRoutes(const CSipHeader* pRoute)
    {
        std::string routes;
        for (; pRoute != nullptr; pRoute = pRoute->InternalGetNextHeader())
        {
            routes += std::string(pRoute->GetNameAddr().GetSipUri()->GetHostPort().GetHost().CStr()) + " ";
        }
        return routes;
    }

    // Has to stand before the agent: members are initialised in order of declaration and the agent
    // is made by the bed. On destruction the agent's pointer is released first.
    SUserAgentBed bed;
    CEComPtr<IPrivateSipUserAgentSvc> userAgent =
        bed.Get<IPrivateSipUserAgentSvc>(bed.MakeUserAgent({"CSipSessionSvc"}));
};

TEST_F(CUserAgent, MakesRequestsFromTheStateOfItsDialog)
{
    // Outside a dialog the route comes from what was preloaded, and the To header has no tag yet
    // because no peer has answered.
    userAgent->SetPreloadedRoute(MakeHeader("Route", "<sip:proxy;lr>"));
    userAgent->SetLocalCSeq(7);
    const CNewSipPacketPtr options = MakeNew("OPTIONS");
    EXPECT_EQ(resS_OK, userAgent->CreateBasicRequest(*options));
    EXPECT_EQ("proxy ", GetRoutes(options->GetHeaderList().Get(eHDR_ROUTE)));
    EXPECT_EQ("<sip:me@10.0.0.1>;tag=" + std::string(userAgent->GetLocalTag().CStr()),
              bed.GetHeader(*options, eHDR_FROM));
    EXPECT_EQ("<sip:peer@10.0.0.1>", bed.GetHeader(*options, eHDR_TO));
    EXPECT_EQ("7 OPTIONS", bed.GetHeader(*options, eHDR_CSEQ));
    // The request took number 7 and the agent moved on to 8 for the next one.
    EXPECT_EQ(8u, userAgent->GetLocalCSeq());
    EXPECT_FALSE(options->IsNextHopOfPeer());

    // The way to the caller is that of his INVITE, the way to the called side that of its answer, backwards.
    const char* const pszRoutes = "Contact: <sip:peer@10.0.0.1>\r\nRecord-Route: <sip:a;lr>, <sip:b;lr>\r\n";
    const CNewSipPacketPtr invite = bed.MakeRequest("INVITE", pszRoutes);
    EXPECT_EQ(resS_OK, userAgent->Establish(*invite, ESipDirection::eRECEIVED));
    EXPECT_EQ("a b ", GetRoutes(userAgent->GetEstablishedRoute()));
    // Without a remote tag the agent must still be able to make a request in an established
    // dialog.
    userAgent->SetRemoteTag(CString()); // Old peers have none.
    const CNewSipPacketPtr bye = MakeNew("BYE");
    EXPECT_EQ(resS_OK, userAgent->CreateBasicRequest(*bye));
    EXPECT_TRUE(bye->IsNextHopOfPeer());
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
    // The same Record-Route headers, copied into a 200, now make this side the caller. The route
    // set is then read in reverse, so "a, b" becomes "b a ", while the INVITE above gave "a b ".
    const CNewSipPacketPtr answer =
        CNewSipPacketPtr::Make(*bed.MakeRequest("INVITE", pszRoutes), 200, "", CSipPacket::eCOPY_RECORD_ROUTE);
    EXPECT_EQ(resS_OK, userAgent->Establish(*answer, ESipDirection::eRECEIVED));
    EXPECT_EQ("b a ", GetRoutes(userAgent->GetEstablishedRoute()));
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());

    // The second Record-Route lacks the angle brackets. Establishing still succeeds, and the route
    // keeps the entry before it.
    const CNewSipPacketPtr unreadable =
        bed.MakeRequest("INVITE", "Record-Route: <sip:a;lr>\r\nRecord-Route: sip:b;lr\r\n");
    EXPECT_EQ(resS_OK, userAgent->Establish(*unreadable, ESipDirection::eRECEIVED));
    EXPECT_EQ("a ", GetRoutes(userAgent->GetEstablishedRoute()));
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());

    // With no remote address there is nothing to put into To, so the request fails instead of
    // going out incomplete.
    userAgent->SetRemoteAddr(CNameAddr()); // As for one who was called and has not answered.
    EXPECT_EQ(resFE_FAIL, userAgent->CreateBasicRequest(*MakeNew("REFER")));
}

TEST_F(CUserAgent, LetsNobodyElseWriteIntoItsRequests)
{
    // Four headers ride on the URI, and the escaped Route reads "<sip:evil>". Just Replaces may
    // reach the request: Call-ID stays that of the agent, no Route appears and Max-Forwards stays
    // at 70.
    const std::unique_ptr<IUri> pTarget =
        MakeUri("sip:b@10.0.0.1?Call-ID=x&Route=%3Csip:evil%3E&Replaces=call&Max-Forwards=1");
    userAgent->SetCurrentTarget(pTarget.get(), true);
    const CNewSipPacketPtr invite = MakeNew("INVITE");
    EXPECT_EQ(resS_OK, userAgent->CreateBasicRequest(*invite));
    EXPECT_EQ("call", bed.GetHeader(*invite, eHDR_REPLACES)); // Meant for the request that the URI makes.
    EXPECT_EQ(userAgent->GetCallId().GetValue().CStr(), bed.GetHeader(*invite, eHDR_CALL_ID));
    EXPECT_EQ("", bed.GetHeader(*invite, eHDR_ROUTE));
    EXPECT_EQ("70", bed.GetHeader(*invite, eHDR_MAX_FORWARDS));
    // A Request-URI must not carry headers, so they are taken off the URI once they have been
    // used.
    EXPECT_EQ(nullptr, invite->GetRequestLine()->InternalGetSipUri()->GetHeaderList());

    // Within a dialog the headers of the earlier target must not come back, so the BYE has neither
    // Replaces nor headers on its URI.
    EXPECT_EQ(resS_OK, userAgent->Establish(*bed.MakeRequest("INVITE"), ESipDirection::eRECEIVED));
    const CNewSipPacketPtr bye = MakeNew("BYE");
    EXPECT_EQ(resS_OK, userAgent->CreateBasicRequest(*bye));
    EXPECT_EQ("", bed.GetHeader(*bye, eHDR_REPLACES));
    EXPECT_EQ(nullptr, bye->GetRequestLine()->InternalGetSipUri()->GetHeaderList());
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
}

// Usages are counted. The received INVITE makes the first and the sent request the second; the
// first TerminateUsage leaves the dialog registered, the second takes it out of the list and
// clears the remote tag, and a third has nothing to end.
TEST_F(CUserAgent, LastsAsLongAsItsLastUsage)
{
    const CNewSipPacketPtr invite = bed.MakeRequest("INVITE");
    EXPECT_EQ(resS_OK, userAgent->Establish(*invite, ESipDirection::eRECEIVED));
    EXPECT_EQ(resS_OK, userAgent->EstablishForSentRequest());
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, userAgent->GetState());
    // A packet of a different dialog is turned down and does not count as a usage, or the two
    // calls of TerminateUsage below would not be enough.
    EXPECT_EQ(resFE_FAIL,
              userAgent->Establish(*bed.MakeRequest("INVITE", "Subject: of another dialog\r\n"), ESipDirection::eSENT));
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
    EXPECT_EQ(1u, bed.dialogs.GetDialogMatchers("peercall").size());
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
    EXPECT_EQ(0u, bed.dialogs.GetDialogMatchers("peercall").size());
    EXPECT_TRUE(userAgent->GetRemoteTag().IsEmpty());
    EXPECT_EQ(resFE_INVALID_STATE, userAgent->TerminateUsage());

    // A request of ours makes it, and the first answer completes it.
    EXPECT_EQ(resS_OK, userAgent->EstablishForSentRequest());
    EXPECT_EQ(ISipUserAgentSvc::eINCOMPLETE, userAgent->GetState());
    // Until this point the remote tag is unknown. The peer's NOTIFY supplies it, and the state
    // goes from incomplete to established.
    EXPECT_EQ(resS_OK, userAgent->CompleteDialogData(*bed.MakeRequest("NOTIFY")));
    EXPECT_EQ(ISipUserAgentSvc::eESTABLISHED, userAgent->GetState());
    EXPECT_EQ("peer", userAgent->GetRemoteTag().View());
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
}

TEST_F(CUserAgent, CanRegisterInAListOfItsOwn)
{
    CSipDialogMatcherList dialogs;
    // Set before the dialog is established, since that is when the agent enters itself into a
    // list.
    bed.Get<ISipDialogMatcher>(userAgent.Get())->SetDialogMatcherList(&dialogs);
    EXPECT_EQ(resS_OK, userAgent->Establish(*bed.MakeRequest("INVITE"), ESipDirection::eRECEIVED));
    EXPECT_EQ(1u, dialogs.GetDialogMatchers("peercall").size());
    EXPECT_EQ(0u, bed.dialogs.GetDialogMatchers("peercall").size());
    // The list is local to this test while the agent belongs to the fixture, so the entry has to
    // be gone before the test returns.
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
    EXPECT_EQ(0u, dialogs.GetDialogMatchers("peercall").size());
}

TEST_F(CUserAgent, AnswersRequestsThatWereOvertaken)
{
    EXPECT_EQ(resS_OK, userAgent->Establish(*bed.MakeRequest("INVITE"), ESipDirection::eRECEIVED));
    userAgent->SetRemoteTag("peer");
    struct SCase
    {
        const char* pszMethod;
        const char* pszLog;
        const char* pszReason;
    };
    // An overtaken INFO is refused for its number. A CANCEL carries the CSeq number of the request
    // it cancels, so order says nothing about it, and it gets 481 for want of a transaction.
    constexpr SCase astCASES[] = {{"INFO", "500 ", "CSeq Number Out of order"},
                                  {"CANCEL", "481 ", "Call Leg/Transaction Does Not Exist"}};
    for (const SCase& rstCase : astCASES)
    {
        // Turns the peer's counter back, so that the next request arrives with a number the agent
        // has already passed.
        --bed.uPeerCSeq;
        bed.Receive(*bed.MakeRequest(rstCase.pszMethod));
        EXPECT_EQ(rstCase.pszLog, bed.Take());
        EXPECT_EQ(rstCase.pszReason, bed.vecSent.back()->GetStatusLine()->GetReason());
    }
    EXPECT_EQ(resS_OK, userAgent->TerminateUsage());
}

TEST_F(CUserAgent, ShowsTheContactThatSuitsTheWayOut)
{
    struct SCase
    {
        const char* pszContacts;
        const char* pszLocalAddr;
        uint16_t uPort;
        const char* pszChosen;
    };
    // An address equal to the local one beats a host name or a foreign address, even with another
    // port. A contact for TCP is passed over as the packet leaves by UDP, and the port decides
    // between equal addresses. With no match the first contact is taken.
    constexpr SCase astCASES[] = {
        {"<sip:u@gw.example.com:5070>, <sip:u@10.0.0.1>", "10.0.0.1", 5060, "<sip:u@10.0.0.1>"},
        {"<sip:u@10.0.0.9>, <sip:u@10.0.0.1:5080>", "10.0.0.1", 5060, "<sip:u@10.0.0.1:5080>"},
        {"<sip:u@10.0.0.1;transport=tcp>, <sip:v@10.0.0.9;x=y>;q=0.5", "10.0.0.1", 5060, "<sip:v@10.0.0.9;x=y>;q=0.5"},
        {"<sip:u@10.0.0.1>, <sip:u@[2001:db8::1]>", "2001:db8::1", 5060, "<sip:u@[2001:db8::1]>"},
        {"<sip:u@10.0.0.9>, <sip:u@[2001:db8::1]:5070>, <sip:u@[2001:db8::1]:5062>", "2001:db8::1", 5062,
         "<sip:u@[2001:db8::1]:5062>"},
        {"<sip:first@a.example.com>, <sip:u@b.example.com>", "10.0.0.1", 5060, "<sip:first@a.example.com>"},
        {"<sip:u@10.0.0.2>, <sip:u@two.test:5070>, <sip:u@one.test:5070>", "10.0.0.2", 5099, "<sip:u@one.test:5070>"},
        {"<sip:u@10.0.0.2>, <sip:u@two.test:5070>, <sip:u@one.test:5071>", "10.0.0.2", 5070, "<sip:u@two.test:5070>"},
    };
    // The order of the names counts. With port 5099 neither name matches by port, and one.test
    // wins although two.test comes earlier among the contacts; with port 5070, two.test:5070 wins
    // over one.test:5071. Both also go before the bare address 10.0.0.2.
    CVector<CString> vecstrNames;
    vecstrNames.Append("one.test");
    vecstrNames.Append("two.test");
    bed.AddInterface("10.0.0.2", vecstrNames);
    for (const SCase& rstCase : astCASES)
    {
        // A fresh context for every case, because contacts are added to those already there.
        const CEComPtr<IPrivateSipUserAgentSvc> sender =
            bed.Get<IPrivateSipUserAgentSvc>(bed.MakeContext({"CSipUserAgentSvc"}));
        EXPECT_EQ(resFE_INVALID_STATE, sender->ValidateConfiguration());
        EXPECT_EQ(resS_OK, sender->AddLocalContact(MakeHeader("Contact", rstCase.pszContacts)));
        auto pHeaders = std::make_unique<CHeaderList>();
        // The packet starts with a placeholder. The real contact can be chosen only when local
        // address and transport are known, so both are set before UpdateCurrentContact.
        ReplaceContactWithDummy(*pHeaders);
        const CNewSipPacketPtr packet = CNewSipPacketPtr::Make("INVITE", std::move(pHeaders), nullptr);
        packet->SetLocalAddr(CSocketAddr(rstCase.pszLocalAddr, rstCase.uPort));
        packet->SetTransport(eUDP);
        EXPECT_EQ(resS_OK, sender->UpdateCurrentContact(*packet));
        EXPECT_EQ(rstCase.pszChosen, bed.GetHeader(*packet, eHDR_CONTACT));
    }
}

TEST_F(CUserAgent, KeepsTheHeadersOfItsTargetWhileTheRequestGoesOn)
{
    const std::unique_ptr<IUri> pFirst = MakeUri("sip:a@x?Subject=s");
    const std::unique_ptr<IUri> pSecond = MakeUri("sip:b@x");
    const std::unique_ptr<IUri> pTel = MakeUri("tel:+1");
    // True makes the URI's own headers the current ones; false, as for a request that goes on to
    // another target, keeps those from before. So "sip:b@x" ends up with "Subject=s" from the
    // first URI.
    EXPECT_EQ(resS_OK, userAgent->SetCurrentTarget(pFirst.get(), true));
    // A tel URI has no place for the headers to be kept, so it is refused here and accepted below
    // with true. Neither this refusal nor that of null disturbs the stored target's headers.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, userAgent->SetCurrentTarget(pTel.get(), false));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, userAgent->SetCurrentTarget(nullptr, false));
    EXPECT_EQ(resS_OK, userAgent->SetCurrentTarget(pSecond.get(), false));
    CBlob blob;
    userAgent->GetCurrentTarget()->Serialize(blob);
    EXPECT_EQ("sip:b@x?Subject=s", blob.View());
    EXPECT_EQ(resS_OK, userAgent->SetCurrentTarget(pTel.get(), true));
}

} // namespace

} // namespace JxTech
