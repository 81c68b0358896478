#include "SipBase/CServerChooser.h"

#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uFIVE_MINUTES_MS = 300'000;

// Two phones at a provider whose servers are 192.0.2.1, .2 and so on. Each is called by its last digit, negative: over
// TCP. The log has the news that the phones hear.
struct CServerChooserTest : testing::Test
{
    static CServerLocator::STarget Target(int nServer)
    {
        CSocketAddr address("192.0.2.1", 5060);
        address.SetAddress(("192.0.2." + std::to_string(std::abs(nServer))).c_str());
        return {address, nServer < 0 ? eTCP : eUDP};
    }
    // As it has gone to that server. A user with a question mark hides his number.
    static CNewSipPacketPtr Sent(const char* pszMethod, const char* pszUser, int nServer, const char* pszName)
    {
        const CNewSipPacketPtr packet = MakePacket({.method = pszMethod});
        packet->SetPeerAddr(Target(nServer).m_address);
        packet->SetTransport(Target(nServer).m_eTransport);
        const bool bHidden = *pszUser == '?';
        packet->GetHeaderList().Get(eHDR_FROM)->GetNameAddr().SetSipUri("home.test", 0, bHidden ? "hidden" : pszUser);
        if (bHidden)
        {
            auto pIdentity = std::make_unique<CSipHeader>(eHDR_P_ASSERTED_IDENTITY);
            pIdentity->GetNameAddr().SetSipUri("home.test", 0, pszUser + 1);
            packet->GetHeaderList().Insert(std::move(pIdentity));
        }
        packet->GetNextHopUri().Set(pszName, 0, {});
        return packet;
    }
    CServerChooser::SPhone& Add(const char* pszUser)
    {
        CServerChooser::SPhone& rstPhone = chooser.AddPhone([=, this](CServerChooser::ENews eNews) {
            constexpr const char* apszNEWS[] = {":left ", ":trouble ", ":forgotten ", ":unknown "};
            log += eNews == CServerChooser::eANSWERED ? "" : std::string(pszUser) + apszNEWS[eNews];
        });
        rstPhone.m_strUser = pszUser;
        rstPhone.m_strContactHost = "unit.test";
        return rstPhone;
    }
    std::string TakeLog() { return std::exchange(log, ""); }

    // The order in which a request tries what was found. "..." before it: only after a moment.
    std::string Order(const char* pszUser, std::vector<int> vecnFound = {1, 2, 3}, const char* pszMethod = "INVITE",
                      const char* pszName = "home.test")
    {
        std::vector<CServerLocator::STarget> vecstFound;
        std::ranges::transform(vecnFound, std::back_inserter(vecstFound), &Target);
        std::vector<CServerLocator::STarget> vecstTargets = vecstFound;
        std::string order =
            chooser.Arrange(*Sent(pszMethod, pszUser, 9, pszName), vecstFound, vecstTargets) ? "" : "...";
        for (const auto& [address, eTransport] : vecstTargets)
        {
            order += (eTransport == eTCP ? "-" : "") + std::string(address.GetAddress(false).CStr()).substr(8);
        }
        return order;
    }
    void Grant(CServerChooser::SPhone& rstPhone, int nServer)
    {
        chooser.OnGranted(rstPhone, *Sent("REGISTER", rstPhone.m_strUser.CStr(), nServer, "Home.test"));
    }
    void Fail(const char* pszUser, int nServer, bool bSilent)
    {
        chooser.OnFailed(*Sent("INVITE", pszUser, nServer, "home.test"), bSilent);
    }

    SSipCoreBed bed;
    CServerChooser chooser;
    std::string log;
    CServerChooser::SPhone& rstAnn = Add("ann");
    CServerChooser::SPhone& rstBob = Add("bob");
};

TEST_F(CServerChooserTest, APhoneCallsWhereItIsRegistered)
{
    EXPECT_EQ("123", Order("ann"));
    Grant(rstAnn, 2);
    EXPECT_EQ("213", Order("ann"));
    EXPECT_EQ("213", Order("bob")); // He is not registered yet.
    EXPECT_EQ("123", Order("ann", {1, 2, 3}, "REGISTER"));
    EXPECT_EQ("213", Order("ann", {1, 2, 3}, "INVITE", "other.test"));
    EXPECT_EQ("13", Order("ann", {1, 3}, "INVITE", "other.test"));
    EXPECT_EQ("21-2-1", Order("ann", {1, 2, -1, -2}));
    EXPECT_EQ("-2-1", Order("ann", {-1, -2}));
    Grant(rstBob, 3);
    EXPECT_EQ("312", Order("bob"));
    EXPECT_EQ("312", Order("?bob"));
    EXPECT_EQ("213", Order("stranger")); // With who has been registered for longer.
    EXPECT_STREQ("ann", chooser.GetUser().CStr());
    Grant(rstAnn, 2);
    EXPECT_STREQ("bob", chooser.GetUser().CStr());
    EXPECT_TRUE(chooser.Leave(rstBob));
    EXPECT_EQ("213", Order("bob"));
    EXPECT_EQ("", TakeLog());
}

TEST_F(CServerChooserTest, AnAttemptKeepsItsOrderSoThatThePhoneIsTakenFromWhoHoldsIt)
{
    Grant(rstAnn, 1);
    Fail("bob", 1, false);
    std::vector<CServerLocator::STarget> vecstTargets{Target(1), Target(2)};
    EXPECT_TRUE(chooser.Arrange(*Sent("REGISTER", "ann", 9, "home.test"), {}, vecstTargets));
    EXPECT_EQ(Target(1), vecstTargets.front());
}

TEST_F(CServerChooserTest, WhoHasFailedLatelyIsAskedLastByAll)
{
    Fail("stranger", 2, true);
    Fail("stranger", 1, false);
    EXPECT_EQ("321", Order("ann", {1, 2, 3}, "REGISTER"));
    bed.Run(uFIVE_MINUTES_MS / 2);
    Fail("stranger", 2, true);
    EXPECT_EQ("312-1-2-3", Order("ann", {1, 2, 3, -1, -2, -3}));
    bed.Run(uFIVE_MINUTES_MS / 2);
    EXPECT_EQ("132", Order("ann"));
    bed.Run(uFIVE_MINUTES_MS / 2);
    EXPECT_EQ("123", Order("ann"));
}

TEST_F(CServerChooserTest, APhoneLeavesAServerThatHasFailedAndTheOthersFollow)
{
    Grant(rstAnn, 1);
    Grant(rstBob, 1);
    Fail("ann", 2, true); // Not hers.
    EXPECT_EQ("", TakeLog());
    Fail("ann", 1, false);
    EXPECT_EQ("ann:trouble ", TakeLog());
    EXPECT_EQ("132", Order("ann")); // He has answered, and nobody else knows her yet.
    Grant(rstAnn, 2);               // That one has failed, too: they might chase each other.
    EXPECT_EQ("", TakeLog());
    Grant(rstAnn, 3);
    EXPECT_EQ("bob:unknown ", TakeLog());

    Grant(rstBob, 3);
    Fail("ann", 3, true);
    TakeLog();
    Grant(rstAnn, 1); // He is all right again, though he is still on the list.
    EXPECT_EQ("bob:unknown ", TakeLog());
    Grant(rstAnn, 3);
    Fail("ann", 3, true);
    TakeLog();
    EXPECT_EQ("...213", Order("ann"));
    EXPECT_EQ("ann:left ", TakeLog());
    chooser.OnAnswered(*Sent("OPTIONS", "bob", 3, "home.test"));
    EXPECT_EQ("321", Order("ann"));
}

TEST_F(CServerChooserTest, WhoIsRegisteredAgainByASilentServerTellsTheOthersThatItIsBack)
{
    const auto ignoreRegister = [&](int nServer = 1) {
        Order("ann", {1, 2}, "REGISTER");
        chooser.OnFailed(*Sent("REGISTER", "ann", nServer, "home.test"), true);
    };
    Grant(rstAnn, 1);
    Grant(rstBob, 1);
    ignoreRegister();
    ignoreRegister();
    ignoreRegister(2); // The line was cut.
    EXPECT_EQ("", TakeLog());
    Grant(rstAnn, 1);
    EXPECT_EQ("bob:forgotten ", TakeLog());
    ignoreRegister();
    Grant(rstBob, 1); // It has dropped no more than hers: it is not to get those of all at once again.
    ignoreRegister();
    Grant(rstAnn, 1);
    EXPECT_EQ("", TakeLog());
}

TEST_F(CServerChooserTest, WhereThePenaltyBoxLeavesOnlyWhoHasFailedAllAreAsked)
{
    const auto arrange = [&](std::vector<CServerLocator::STarget> vecstFound, int nLeft) {
        std::vector<CServerLocator::STarget> vecstTargets{Target(nLeft)};
        chooser.Arrange(*Sent("INVITE", "ann", 9, "home.test"), vecstFound, vecstTargets);
        return vecstTargets;
    };
    Grant(rstAnn, 2);
    Fail("stranger", 1, true);
    Fail("ann", 2, true);
    chooser.OnAnswered(*Sent("OPTIONS", "ann", 2, "home.test"));
    EXPECT_EQ((std::vector{Target(2), Target(1)}), arrange({Target(1), Target(2)}, 1));
    EXPECT_EQ(std::vector{Target(1)}, arrange({}, 1)); // A further try.
    EXPECT_EQ(std::vector{Target(3)}, arrange({Target(1), Target(2), Target(3)}, 3));
}

TEST_F(CServerChooserTest, AllLeaveAServerThatTheDnsNamesNoLonger)
{
    Grant(rstAnn, 1);
    Grant(rstBob, 1);
    EXPECT_EQ("123", Order("ann", {2, 3})); // Some names lead elsewhere at each look-up.
    bed.Run(uFIVE_MINUTES_MS);
    EXPECT_EQ("", TakeLog());
    EXPECT_EQ("1-2", Order("ann", {1, -2}));
    EXPECT_EQ("-2", Order("ann", {-2}));
    EXPECT_EQ("", TakeLog());
    EXPECT_EQ("...23", Order("ann", {2, 3}));
    EXPECT_EQ("ann:left bob:left ann:left ", TakeLog());
    EXPECT_EQ("231", Order("ann", {2, 3}, "REGISTER"));

    Fail("stranger", 2, false);
    EXPECT_EQ("...32", Order("ann", {2, 3}));
    TakeLog();
    Fail("stranger", 3, false);
    EXPECT_EQ("123", Order("ann", {2, 3})); // He may be the only one that still serves.
    EXPECT_EQ("231", Order("ann", {2, 3}, "REGISTER"));
    EXPECT_EQ("", TakeLog());
}

TEST_F(CServerChooserTest, WhoIsForbiddenToCallRegistersAnew)
{
    const auto forbid = [&](const char* pszUser, int nServer, const char* pszName = "home.test") {
        chooser.OnCallRefused(*Sent("INVITE", pszUser, nServer, pszName), 403);
        return TakeLog();
    };
    chooser.OnRefused(rstBob, *Sent("REGISTER", "bob", 2, "home.test"), 403);
    EXPECT_EQ("bob:forgotten ", forbid("bob", 2));
    EXPECT_EQ("bob:unknown ", forbid("bob", 3)); // That one may take him.
    EXPECT_EQ("bob:forgotten ", forbid("bob", 3, "proxy.test"));
    CServerChooser::SPhone& rstTwin = Add("ann");
    EXPECT_EQ("ann:unknown ann:unknown ", forbid("ann", 2));
    chooser.RemovePhone(rstTwin);
    Grant(rstAnn, 1);
    EXPECT_EQ("bob:unknown ", forbid("bob", 1, "proxy.test")); // It is a registrar, too.
    Grant(rstBob, 1);
    chooser.OnFailed(*Sent("REGISTER", "bob", 2, "home.test"), true);
    EXPECT_EQ("bob:unknown ", forbid("bob", 1)); // It has lost him since.
    Grant(rstBob, 1);
    EXPECT_EQ("bob:unknown ", forbid("bob", 3));
    EXPECT_EQ("", forbid("bob", -2)); // Where a large INVITE goes.
    EXPECT_EQ("bob:forgotten ", forbid("bob", -1));
    EXPECT_EQ("ann:forgotten ", forbid("number of a PBX", 1));
    chooser.OnCallRefused(*Sent("INVITE", "bob", 1, "home.test"), 500);
    EXPECT_EQ("bob:trouble ", TakeLog());
}

TEST_F(CServerChooserTest, AStandbyGetsNoCallsOfAUnitWithoutPhonesWhileTheFirstServerAnswers)
{
    const auto refuse = [&](int nServer, uint16_t uStatus) {
        chooser.OnCallRefused(*Sent("INVITE", "number of a PBX", nServer, "home.test"), uStatus);
        return Order("number of a PBX", {1, 2});
    };
    rstAnn.m_strContactHost = rstBob.m_strContactHost = "";
    EXPECT_EQ("12", refuse(1, 503));
    Fail("number of a PBX", 1, true);
    EXPECT_EQ("21", refuse(2, 486));
    EXPECT_EQ("21", refuse(2, 487)); // The caller has hung up.
    EXPECT_EQ("12", refuse(2, 404)); // Nobody has that number, or the standby serves nobody.

    Fail("number of a PBX", 1, true);
    rstAnn.m_strContactHost = "unit.test"; // She will be known there in a moment.
    EXPECT_EQ("21", refuse(2, 403));
}

TEST_F(CServerChooserTest, PhonesDoNotStayWithAStandby)
{
    const auto refuse = [&](uint16_t uStatus) {
        chooser.OnCallRefused(*Sent("INVITE", "ann", 2, "home.test"), uStatus);
        return TakeLog();
    };
    Fail("stranger", 1, true);
    Grant(rstAnn, 2);
    EXPECT_EQ("", refuse(487));
    EXPECT_EQ("ann:unknown ", refuse(502)); // Nobody has that number, or the standby takes no calls.
    EXPECT_EQ("12", Order("ann", {1, 2}, "REGISTER"));
    EXPECT_EQ("21", Order("ann", {1, 2}));
    EXPECT_EQ("", refuse(404));

    Fail("stranger", 1, true);
    EXPECT_EQ("ann:forgotten ", refuse(403));
    EXPECT_EQ("ann:forgotten ", refuse(403));
    Grant(rstAnn, 2);
    EXPECT_EQ("ann:forgotten ann:unknown ", refuse(403));

    Fail("stranger", 1, true);
    Grant(rstAnn, 2);
    bed.Run(uFIVE_MINUTES_MS);
    EXPECT_EQ("ann:left ", TakeLog());
}

TEST_F(CServerChooserTest, FiveMinutesAfterTheLastFailureAllRegisterAnewOneAfterTheOther)
{
    const auto wait = [&](uint64_t uMs) {
        TakeLog();
        bed.Run(uMs);
        return TakeLog();
    };
    Add("new");
    Grant(rstAnn, 1);
    Grant(rstBob, 1);
    Fail("stranger", 1, false);
    EXPECT_EQ("", wait(uFIVE_MINUTES_MS / 2));
    Fail("stranger", 1, false);
    EXPECT_EQ("", wait(uFIVE_MINUTES_MS - 1));
    EXPECT_EQ("ann:left ", wait(1));
    Fail("ann", 1, false); // Her account may be gone: nobody else waits for it.
    EXPECT_EQ("", wait(999));
    EXPECT_EQ("bob:left ", wait(1));
    EXPECT_EQ("ann:left ", wait(uFIVE_MINUTES_MS - 1000));
}

TEST_F(CServerChooserTest, AServerThatNeverAnswersOptionsIsAllRight)
{
    const auto ignore = [&](const char* pszMethod) {
        chooser.OnFailed(*Sent(pszMethod, "ann", 1, "home.test"), true);
        return TakeLog();
    };
    EXPECT_EQ("", ignore("OPTIONS"));
    EXPECT_EQ("123", Order("ann")); // Nobody need be registered there.
    Grant(rstAnn, 1);
    EXPECT_EQ("", ignore("OPTIONS"));
    EXPECT_EQ("", ignore("SUBSCRIBE"));
    EXPECT_EQ("123", Order("ann"));
    chooser.OnKeptAlive(*Sent("OPTIONS", "ann", 1, "home.test"), false);
    EXPECT_EQ("ann:left ", ignore("OPTIONS"));
    EXPECT_EQ("", ignore("OPTIONS"));

    chooser.OnKeptAlive(*Sent("OPTIONS", "ann", 1, "home.test"), false);
    chooser.Leave(rstAnn);
    for (int nTries = 0; nTries < 2; ++nTries) // It is still dead, and no phone would find out.
    {
        bed.Run(uFIVE_MINUTES_MS);
        ignore("OPTIONS");
        EXPECT_EQ("231", Order("ann"));
    }
}

TEST_F(CServerChooserTest, AllRegisterAnewWhenTheKeepAliveIsForbidden)
{
    const auto keepAlive = [&](int nServer, bool bForbidden) {
        chooser.OnKeptAlive(*Sent("OPTIONS", "ann", nServer, "home.test"), bForbidden);
        return TakeLog();
    };
    Grant(rstAnn, 1);
    Grant(rstBob, 1);
    EXPECT_EQ("", keepAlive(1, true)); // It may always be so.
    EXPECT_EQ("", keepAlive(1, false));
    EXPECT_EQ("", keepAlive(2, true));
    EXPECT_EQ("ann:forgotten bob:forgotten ", keepAlive(1, true));
    EXPECT_EQ("", keepAlive(1, true));
}

} // namespace

} // namespace JxTech
