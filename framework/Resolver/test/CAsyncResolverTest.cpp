/*
 * Tests the blocking look-ups and the asynchronous resolver against CNameServer, which is given
 * the records for a name and type, can hold back its answers and lists the queries it has
 * received. The look-up tests compare results as text made by TextOf. The resolver tests mostly
 * use SUser, which notes its answers on the resolver's thread and signals a semaphore. Holding a
 * name and waiting until the question has arrived fixes the order of events without sleeping.
 */
#include "Resolver/CAsyncResolver.h"

#include "Resolver/CDnsSearch.h"
#include "Resolver/DnsLookups.h"
#include "Resolver/test/CNameServer.h"

#include <functional>
#include <gtest/gtest.h>

using namespace JxTech;

namespace
{

// Keeps the order of the list, so that a comparison checks the order as well as the content. An
// empty list gives an empty string.
std::string TextOf(const CList<CSocketAddr>& rlst)
{
    std::string str;
    for (const CSocketAddr& rAddress : rlst)
    {
        str += std::string(str.empty() ? "" : " ") + rAddress.GetAddress(false).CStr();
    }
    return str;
}

// "target:port=addresses; "
std::string TextOf(const CList<SSrvRecord>& rlst)
{
    std::string str;
    for (const SSrvRecord& rServer : rlst)
    {
        str += std::string(rServer.strTarget.CStr()) + ":" + std::to_string(rServer.uPort) + "=" +
               TextOf(rServer.lstSocketAddr) + "; ";
    }
    return str;
}

// "service{servers} "
std::string TextOf(const CList<SNaptrRecord>& rlst)
{
    std::string str;
    for (const SNaptrRecord& rPointer : rlst)
    {
        str += std::string(rPointer.strService.CStr()) + "{" + TextOf(rPointer.lstSrvRecord) + "} ";
    }
    return str;
}

struct SUser final : IAsyncResolverUser
{
    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlst, void* pOpaque) override
    {
        Note(TextOf(rlst), pOpaque);
    }
    void EvGetHostByAddressResponse(CList<CString>& rlst, void* pOpaque) override
    {
        Note(std::to_string(rlst.GetSize()), pOpaque);
    }
    void EvGetServicesResponse(CList<SSrvRecord>& rlst, void* pOpaque) override { Note(TextOf(rlst), pOpaque); }
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>& rlst, void* pOpaque) override
    {
        Note(TextOf(rlst), pOpaque);
    }

    void Note(const std::string& str, void* pOpaque)
    {
        strAnswers += std::string(static_cast<const char*>(pOpaque)) + "=" + str + ";";
        // The hook runs inside the callback and before the signal, so what it asks or cancels has
        // been done when the test wakes.
        if (fnAnswered)
        {
            fnAnswered();
        }
        semAnswered.Signal();
    }

    std::string strAnswers;
    std::function<void()> fnAnswered;
    // Counts the answers, as one user may wait for several of them.
    CSemaphore semAnswered{0, 100};
};

// Their addresses tell the requests of one user apart when cancelling, and their text labels the
// answers. They are writable arrays because the opaque pointer is a void* that is not const.
char ms_szA[] = "a";
char ms_szB[] = "b";

// Not to be used between the finalizing and the new initializing of the resolver, when GetInstance
// gives null.
CAsyncResolver& Resolver()
{
    return *CAsyncResolver::GetInstance();
}

TEST(GetHostByName, FollowsTheRecordsToTheAddresses)
{
    CNameServer server;
    server.Answer(
        "plain.test", CDnsPacket::eA,
        {Address("plain.test", "192.0.2.1"), Address("plain.test", "192.0.2.2"), Address("plain.test", "192.0.2.1")});
    server.Answer("plain.test", CDnsPacket::eAAAA, {Address("plain.test", "2001:db8::1")});
    // The alias points to "Web.test" and the address belongs to "web.TEST". Names are compared
    // without regard to case, so no second question is needed.
    server.Answer("alias.test", CDnsPacket::eA, {Alias("alias.test", "Web.test"), Address("web.TEST", "192.0.2.3")});
    // The answer lacks the address of the target, which takes a second question. The same question
    // in the first case does not spare it, as the expected queries show.
    server.Answer("half.test", CDnsPacket::eA, {Alias("half.test", "plain.test")});
    // Both aliases are in one answer, so the search has to notice the circle and end without
    // asking again.
    server.Answer("circle.test", CDnsPacket::eA,
                  {Alias("circle.test", "other.test"), Alias("other.test", "circle.test")});
    // The response carries an address, but its flags mark it as refused, so that address must not
    // be used.
    server.AnswerMessage("refused.test", CDnsPacket::eA,
                         Message("refused.test", CDnsPacket::eA, 0x8185, {Address("refused.test", "192.0.2.4")}));
    server.Answer("empty.test", CDnsPacket::eA, CRecords());
    // A single byte is shorter than a DNS header and cannot be parsed. It has to end like an
    // answer without records.
    server.AnswerMessage("broken.test", CDnsPacket::eA, "x");

    struct SCase
    {
        const char* pszName;
        CSocketAddr::EAddressFamily eFamily;
        // An empty text means that the look-up must fail.
        const char* pszAddresses;
        const char* pszQueries;
    };
    // The number behind the slash is the record type, 1 for A and 28 for AAAA. Numeric, empty and
    // null names must not reach the server, and a numeric IPv4 address is no answer for the IPv6
    // family.
    constexpr SCase astCASES[] = {
        {"plain.test", CSocketAddr::eINET, "192.0.2.1 192.0.2.2", "plain.test/1 "},
        {"plain.test", CSocketAddr::eINET6, "2001:db8::1", "plain.test/28 "},
        {"alias.test", CSocketAddr::eINET, "192.0.2.3", "alias.test/1 "},
        {"half.test", CSocketAddr::eINET, "192.0.2.1 192.0.2.2", "half.test/1 plain.test/1 "},
        {"circle.test", CSocketAddr::eINET, "", "circle.test/1 "},
        {"refused.test", CSocketAddr::eINET, "", "refused.test/1 "},
        {"empty.test", CSocketAddr::eINET, "", "empty.test/1 "},
        {"broken.test", CSocketAddr::eINET, "", "broken.test/1 "},
        {"unknown.test", CSocketAddr::eINET, "", "unknown.test/1 "},
        {"192.0.2.7", CSocketAddr::eINET, "192.0.2.7", ""},
        {"192.0.2.7", CSocketAddr::eINET6, "", ""},
        {"::1", CSocketAddr::eINET6, "::1", ""},
        {"", CSocketAddr::eINET, "", ""},
        {nullptr, CSocketAddr::eINET, "", ""},
    };
    std::string strQueries;
    for (const SCase& rstCase : astCASES)
    {
        SCOPED_TRACE(testing::PrintToString(rstCase.pszName));
        // Starts with an unrelated address, which a success has to replace and a failure has to
        // leave in place.
        CList<CSocketAddr> lst{CSocketAddr("192.0.2.99")};
        const bool bFound = *rstCase.pszAddresses != '\0';
        EXPECT_EQ(bFound, GetHostByName(rstCase.pszName, lst, rstCase.eFamily));
        EXPECT_EQ(bFound ? rstCase.pszAddresses : "192.0.2.99", TextOf(lst));
        // The server's list grows over all cases, so the expectation grows with it. A case without
        // queries shows that none was sent.
        strQueries += rstCase.pszQueries;
        EXPECT_EQ(strQueries, server.GetQueries());
    }
}

TEST(GetHostByName, ReadsTheFirst512BytesOfALongResponse)
{
    CNameServer server;
    CRecords records;
    for (unsigned u = 0; u < 40; ++u)
    {
        records.push_back(Address("long.test", ("192.0.2." + std::to_string(u + 1)).c_str()));
    }
    server.Answer("long.test", CDnsPacket::eA, records);
    CList<CSocketAddr> lst;
    EXPECT_TRUE(GetHostByName("long.test", lst, CSocketAddr::eINET));
    // The message without records gives the room taken by header and question. All records are
    // equally long, as an A record holds four bytes whatever its address. The division drops the
    // record that the 512-byte limit cuts in two.
    EXPECT_EQ((512 - Message("long.test", 1, 0, {}).size()) / records[0].size(), lst.GetSize());
}

TEST(GetHostByName, GivesUpWhenTheTimeIsOver)
{
    CNameServer server;
    server.Answer("slow.test", CDnsPacket::eA, {Address("slow.test", "192.0.2.1")});
    server.Hold("slow.test");
    CSocketAddr address;
    // The server keeps the name held, so only the limit of 20 ms can end this call.
    EXPECT_FALSE(GetHostByName("slow.test", address, CSocketAddr::eINET, 20));
    server.LetGo();
    // The long limit is no expected duration; it makes a lost answer fail the test instead of
    // blocking it.
    EXPECT_TRUE(GetHostByName("slow.test", address, CSocketAddr::eINET, 20'000));
    EXPECT_TRUE(address == CSocketAddr("192.0.2.1"));
}

TEST(GetSrvRecord, AppendsTheServersThatHaveAddresses)
{
    CNameServer server;
    // Six records lead to four servers: "A.test" with port 5060 repeats an earlier record in other
    // letters, and gone.test has no address. The address of late.test comes along with this
    // answer, so it needs no question of its own.
    server.Answer("_sip._udp.example.com", CDnsPacket::eSRV,
                  {
                      Server("_sip._udp.example.com", 20, 0, 5060, "late.test"),
                      Server("_sip._udp.example.com", 10, 0, 5060, "a.test"),
                      Server("_sip._udp.example.com", 10, 5, 5061, "b.test"),
                      Server("_sip._udp.example.com", 10, 0, 5060, "A.test"),
                      Server("_sip._udp.example.com", 5, 0, 5060, "gone.test"),
                      Server("_sip._udp.example.com", 10, 0, 5062, "a.test"),
                  },
                  {Address("late.test", "192.0.2.9")});
    server.Answer("a.test", CDnsPacket::eA, {Address("a.test", "192.0.2.1")});
    server.Answer("b.test", CDnsPacket::eA, {Address("b.test", "192.0.2.2")});

    // Already in the list, to show that the servers found are put behind it.
    CList<SSrvRecord> lst{SSrvRecord{1, 1, 1, "there", {}}};
    EXPECT_TRUE(GetSrvRecord("sip", "udp", "example.com", lst, CSocketAddr::eINET));
    // Priority 10 comes before 20, and within it weight 5 before the two of weight 0. No seed is
    // set here, so this order must hold for whichever one is in place.
    EXPECT_EQ(
        "there:1=; b.test:5061=192.0.2.2; a.test:5062=192.0.2.1; a.test:5060=192.0.2.1; late.test:5060=192.0.2.9; ",
        TextOf(lst));
    // Three records name a.test, yet it is asked for once.
    EXPECT_EQ("_sip._udp.example.com/33 a.test/1 b.test/1 gone.test/1 ", server.GetQueries());

    // None of these failures may change the list, which keeps the one old record and the four new
    // ones.
    EXPECT_FALSE(GetSrvRecord("_sip._udp.unknown.test", lst, CSocketAddr::eINET));
    EXPECT_FALSE(GetSrvRecord("sip", "", "example.com", lst, CSocketAddr::eINET));
    EXPECT_FALSE(GetSrvRecord("sip", "udp", nullptr, lst, CSocketAddr::eINET));
    EXPECT_EQ(5u, lst.GetSize());
}

TEST(GetSrvRecord, EachUnitKeepsToItsServersAndAllShareTheLoadByWeight)
{
    CNameServer server;
    const std::string strHeavy = Server("srv.test", 0, 30, 1, "a.test");
    const std::string strLight = Server("srv.test", 0, 10, 2, "b.test");
    const std::string strFirst = Address("a.test", "192.0.2.1");
    const std::string strSecond = Address("a.test", "192.0.2.2");
    const std::string strOther = Address("b.test", "192.0.2.3");
    unsigned uHeavy = 0;
    unsigned uFirst = 0;
    for (uint32_t uUnit = 0; uUnit < 1000; ++uUnit)
    {
        // The seed stands for one unit. The loop runs through fixed seeds instead of random ones,
        // so the counts below come out the same in each run. The last seed stays in place for the
        // tests that follow.
        CDnsSearch::ms_uSeed = uUnit;
        CList<SSrvRecord> lst;
        server.Answer("srv.test", CDnsPacket::eSRV, {strHeavy, strLight}, {strFirst, strSecond, strOther});
        ASSERT_TRUE(GetSrvRecord("srv.test", lst, CSocketAddr::eINET));
        const std::string strOrder = TextOf(lst);
        uHeavy += lst[0]->uPort == 1;
        uFirst += strOrder.find("192.0.2.1") < strOrder.find("192.0.2.2");

        // Emptied because GetSrvRecord appends, and lst[0] and the comparison concern one look-up
        // only.
        lst.EraseAll();
        // The same records in reverse order. With an unchanged seed the result must be the same,
        // so a unit keeps to its server however the name server shuffles its answer.
        server.Answer("srv.test", CDnsPacket::eSRV, {strLight, strHeavy}, {strOther, strSecond, strFirst});
        ASSERT_TRUE(GetSrvRecord("srv.test", lst, CSocketAddr::eINET));
        ASSERT_EQ(strOrder, TextOf(lst));
    }
    // Weights 30 and 10 give the heavy server 30 / 40 of the 1000 units, which is 750. The two
    // addresses of a.test are equals, so each should come first for about 500.
    EXPECT_NEAR(750, uHeavy, 50);
    EXPECT_NEAR(500, uFirst, 50);
}

TEST(GetSrvRecord, AsksTenTimesMoreAndAnswersWhatItHas)
{
    CNameServer server;
    CRecords records;
    for (unsigned u = 0; u < 12; ++u)
    {
        const std::string strTarget = "t" + std::to_string(u);
        // The rising priorities fix which targets are asked for first, and no addresses come
        // along, so each of the twelve targets needs its own question.
        records.push_back(Server("srv.test", u, 0, 1, strTarget));
        server.Answer(strTarget, CDnsPacket::eA, {Address(strTarget, "192.0.2.1")});
    }
    server.Answer("srv.test", CDnsPacket::eSRV, records);
    CList<SSrvRecord> lst;
    EXPECT_TRUE(GetSrvRecord("srv.test", lst, CSocketAddr::eINET));
    // After the question for srv.test, ten more are allowed. They cover t0 to t9; t10 and t11 stay
    // without addresses and are left out, but the look-up still succeeds.
    EXPECT_EQ(10u, lst.GetSize());
}

TEST(GetNaptrRecord, FollowsThePointersToTheServers)
{
    CNameServer server;
    // Only some of these lead to servers. The flag counts in either case, the "u" pointer names no
    // servers, and _sip._sctp.test has no records at the server. The pointer without a flag leads
    // to further pointers at more.test.
    server.Answer("example.com", CDnsPacket::eNAPTR,
                  {
                      Pointer("example.com", 20, 1, "s", "SIP+D2T", "_sip._tcp.test"),
                      Pointer("example.com", 10, 9, "S", "SIP+D2U", "_sip._udp.test"),
                      Pointer("example.com", 10, 8, "s", "SIPS+D2T", "_sips._tcp.test"),
                      Pointer("example.com", 10, 8, "u", "E2U+sip", ""),
                      Pointer("example.com", 10, 7, "s", "SIP+D2S", "_sip._sctp.test"),
                      Pointer("example.com", 1, 1, "", "", "more.test"),
                  });
    // The first pointer leads back to example.com, which must not make the search run in a circle.
    server.Answer("more.test", CDnsPacket::eNAPTR,
                  {Pointer("more.test", 1, 1, "", "", "example.com"),
                   Pointer("more.test", 15, 1, "s", "SIP+D2T", "_sip._tcp.test")});
    for (const char* pszService : {"_sip._tcp.test", "_sip._udp.test", "_sips._tcp.test"})
    {
        server.Answer(pszService, CDnsPacket::eSRV, {Server(pszService, 1, 1, 5060, "a.test")},
                      {Address("a.test", "192.0.2.1")});
    }

    CList<SNaptrRecord> lst;
    EXPECT_TRUE(GetNaptrRecord("example.com", lst, CSocketAddr::eINET, nullptr));
    // Sorted by order and then preference: 10/8, 10/9, 15/1 and 20/1. The pointer from more.test
    // is placed by its own order 15, not by the 1 of the pointer that led to it; otherwise a
    // SIP+D2T would stand at the front.
    EXPECT_EQ("SIPS+D2T{a.test:5060=192.0.2.1; } SIP+D2U{a.test:5060=192.0.2.1; } SIP+D2T{a.test:5060=192.0.2.1; } "
              "SIP+D2T{a.test:5060=192.0.2.1; } ",
              TextOf(lst));

    const CVector<CString> vecServices{"SIP+D2U"};
    EXPECT_TRUE(GetNaptrRecord("example.com", lst, CSocketAddr::eINET, &vecServices));
    // The four from before and the single SIP+D2U that the filter lets through.
    EXPECT_EQ(5u, lst.GetSize());
    EXPECT_FALSE(GetNaptrRecord("nothing.test", lst, CSocketAddr::eINET, nullptr));
}

TEST(GetNaptrRecord, GivesNoMoreAddressesThanAnybodyTries)
{
    CNameServer server;
    CRecords pointers;
    CRecords servers;
    CRecords addresses;
    // Ten pointers to the same ten servers, each with the same ten addresses, would make 10 * 10 *
    // 10 = 1000 addresses out of three small answers. The servers differ in their ports, so they
    // do not count as duplicates.
    for (unsigned u = 1; u <= 10; ++u)
    {
        pointers.push_back(Pointer("liar.test", u, 0, "s", "SIP+D2U", "s.test"));
        servers.push_back(Server("s.test", 0, 0, u, "t.test"));
        addresses.push_back(Address("t.test", ("192.0.2." + std::to_string(u)).c_str()));
    }
    server.Answer("liar.test", CDnsPacket::eNAPTR, pointers);
    server.Answer("s.test", CDnsPacket::eSRV, servers);
    server.Answer("t.test", CDnsPacket::eA, addresses);

    CList<SNaptrRecord> lst;
    EXPECT_TRUE(GetNaptrRecord("liar.test", lst, CSocketAddr::eINET, nullptr));
    unsigned uAddresses = 0;
    for (const SNaptrRecord& rPointer : lst)
    {
        for (const SSrvRecord& rServer : rPointer.lstSrvRecord)
        {
            uAddresses += rServer.lstSocketAddr.GetSize();
        }
    }
    // The limit holds for the sum over all pointers and servers, not for each list, and reaching
    // it still leaves a successful look-up.
    EXPECT_EQ(CDnsSearch::uMAX_ADDRESSES, uAddresses);
}

TEST(GetHostNameByAddress, AsksForTheReversedAddress)
{
    CNameServer server;
    const char* const pszName4 = "4.3.2.192.in-addr.arpa";
    const char* const pszName6 = "1.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.0.8.b.d.0.1.0.0.2.ip6.arpa";
    server.Answer(pszName4, CDnsPacket::ePTR, {Record(pszName4, CDnsPacket::ePTR, Name("four.test"))});
    server.Answer(pszName6, CDnsPacket::ePTR, {Record(pszName6, CDnsPacket::ePTR, Name("six.test"))});
    // Exactly enough for the nine characters of "four.test" and the NUL.
    char szName[10] = "";
    EXPECT_TRUE(GetHostNameByAddress(CSocketAddr("192.2.3.4"), sizeof szName, szName));
    EXPECT_STREQ("four.test", szName);
    EXPECT_TRUE(GetHostNameByAddress(CSocketAddr("2001:db8::1"), sizeof szName, szName));
    EXPECT_STREQ("six.test", szName);
    EXPECT_FALSE(GetHostNameByAddress(CSocketAddr("192.2.3.4"), 9, szName)); // No room for the NUL.
    // An empty address gives no name to ask for.
    EXPECT_FALSE(GetHostNameByAddress(CSocketAddr(), sizeof szName, szName));
    // Neither failure has written to the buffer.
    EXPECT_STREQ("six.test", szName);
}

TEST(CAsyncResolver, OneQuestionServesAllWhoWaitForIt)
{
    CNameServer server;
    server.Answer("shared.test", CDnsPacket::eA, {Address("shared.test", "192.0.2.1")});
    server.Hold("shared.test");
    SUser user;
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("shared.test", &user, ms_szA, CSocketAddr::eINET));
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("shared.test", &user, ms_szB, CSocketAddr::eINET));
    // Both requests are made before the server may answer, so the second finds the question of the
    // first still open.
    server.WaitUntilHeld();
    server.LetGo();
    // One wait for each request, as each gets its own callback from the shared answer.
    EXPECT_TRUE(user.semAnswered.Wait(20'000));
    EXPECT_TRUE(user.semAnswered.Wait(20'000));
    EXPECT_EQ("a=192.0.2.1;b=192.0.2.1;", user.strAnswers);
    EXPECT_EQ("shared.test/1 ", server.GetQueries());
}

TEST(CAsyncResolver, ASilentNameServerHoldsUpNoOtherName)
{
    CNameServer server;
    server.Answer("quick.test", CDnsPacket::eA, {Address("quick.test", "192.0.2.1")});
    server.Hold("slow.test");
    SUser user;
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("slow.test", &user, ms_szA, CSocketAddr::eINET));
    server.WaitUntilHeld();
    CSocketAddr address;
    EXPECT_TRUE(GetHostByName("quick.test", address, CSocketAddr::eINET, 20'000));
    // The slow request is still open, so the quick name really was answered alongside it and not
    // after it.
    EXPECT_EQ("", user.strAnswers);
    server.LetGo();
    // The user lives on this stack, so the test may not end before its callback has come.
    EXPECT_TRUE(user.semAnswered.Wait(20'000));
}

TEST(CAsyncResolver, NamesThatNobodyWaitsForAnyMoreHoldUpNoOther)
{
    CNameServer server;
    server.Answer("quick.test", CDnsPacket::eA, {Address("quick.test", "192.0.2.1")});
    // The end that all the names below have in common, so one call holds every one of them.
    server.Hold(".slow.test");
    SUser user;
    // Fills the resolver with as many questions as it allows at a time. The names differ, so that
    // no two requests share a question.
    for (unsigned u = 0; u < CAsyncResolver::uMAX_QUESTIONS; ++u)
    {
        const CString strName((std::to_string(u) + ".slow.test").c_str());
        EXPECT_EQ(resS_OK, Resolver().GetHostByNameA(strName, &user, ms_szA, CSocketAddr::eINET));
    }
    server.WaitUntilHeld(CAsyncResolver::uMAX_QUESTIONS);
    // All the requests have the same user and opaque pointer, so one call withdraws them all. The
    // server still holds their questions, yet these must no longer take up the places that
    // quick.test needs.
    EXPECT_EQ(resS_OK, Resolver().Cancel(&user, ms_szA));
    CSocketAddr address;
    EXPECT_TRUE(GetHostByName("quick.test", address, CSocketAddr::eINET, 20'000));
}

TEST(CAsyncResolver, WaitsOnlyBrieflyForWhatWasLeftUnanswered)
{
    CNameServer server;
    server.Hold("far.test");
    SUser user;
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("far.test", &user, ms_szA, CSocketAddr::eINET));
    server.WaitUntilHeld();
    CSocketAddr address;
    // The limit only lets the resolver's own patience run out while the name is held.
    EXPECT_FALSE(GetHostByName("far.test", address, CSocketAddr::eINET, CAsyncResolver::uPATIENCE_MS));
    server.LetGo();
    // The server has no records for the name yet, which gives the first "a=;".
    EXPECT_TRUE(user.semAnswered.Wait(20'000));

    server.Answer("far.test", CDnsPacket::eA, {Address("far.test", "192.0.2.1")});
    server.Hold("far.test");
    // Both requests end empty while the server still holds the name, although it now has an
    // address to give. The second one sends nothing, as the question of the first is still out;
    // hence two queries for three requests of this user.
    for (unsigned u = 0; u < 2; ++u)
    {
        EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("far.test", &user, ms_szB, CSocketAddr::eINET));
        EXPECT_TRUE(user.semAnswered.Wait(20'000));
    }
    EXPECT_EQ("a=;b=;b=;", user.strAnswers);
    EXPECT_EQ("far.test/1 far.test/1 ", server.GetQueries());

    // The late answer helps the next one.
    server.LetGo();
    // The released answer arrives on another thread at no certain time, so the look-up is repeated
    // until it finds the address.
    while (!GetHostByName("far.test", address, CSocketAddr::eINET))
    {
    }
}

TEST(CAsyncResolver, FindsANameWithItsFinalDot)
{
    CNameServer server;
    // The record is stored without the dot, so the name asked for and the name in the answer
    // differ in their spelling.
    server.Answer("host.test", CDnsPacket::eA, {Address("host.test", "192.0.2.1")});
    CSocketAddr address;
    EXPECT_TRUE(GetHostByName("host.test.", address, CSocketAddr::eINET));
    EXPECT_EQ(address.GetAddress(false), "192.0.2.1");
}

TEST(CAsyncResolver, CancelledRequestsCallNobody)
{
    CNameServer server;
    server.Answer("alias.test", CDnsPacket::eA, {Alias("alias.test", "slow.test")});
    server.Answer("slow.test", CDnsPacket::eA, {Address("slow.test", "192.0.2.1")});
    server.Hold("slow.test");
    SUser user;
    // One while its second question is out, and one that shares that question.
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("alias.test", &user, ms_szA, CSocketAddr::eINET));
    // The answer for alias.test has come by now, and its follow-up question for slow.test is the
    // one being held.
    server.WaitUntilHeld();
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("slow.test", &user, ms_szB, CSocketAddr::eINET));
    // The question must survive this, as the other request still waits for it.
    EXPECT_EQ(resS_OK, Resolver().Cancel(&user, ms_szA));
    server.LetGo();
    EXPECT_TRUE(user.semAnswered.Wait(20'000));
    CSocketAddr address;
    // An unknown name that sends the resolver's thread through one more request. A stray callback
    // for the cancelled one would have been noted by then.
    EXPECT_FALSE(GetHostByName("after.test", address, CSocketAddr::eINET));
    EXPECT_EQ("b=192.0.2.1;", user.strAnswers);
    EXPECT_EQ("alias.test/1 slow.test/1 after.test/1 ", server.GetQueries());
}

TEST(CAsyncResolver, UsersMayCancelInTheirAnswer)
{
    CNameServer server;
    server.Answer("shared.test", CDnsPacket::eA, {Address("shared.test", "192.0.2.1")});
    server.Hold("shared.test");
    SUser user;
    // Called from the answer to the first request, while the same response is about to serve the
    // second. The resolver has to cope with its requests changing during the callback, and must
    // not call the one that has just gone.
    user.fnAnswered = [&] { Resolver().Cancel(&user, ms_szB); };
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("shared.test", &user, ms_szA, CSocketAddr::eINET));
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("shared.test", &user, ms_szB, CSocketAddr::eINET));
    server.WaitUntilHeld();
    server.LetGo();
    // Waits once only, since the cancelled request gives no answer.
    EXPECT_TRUE(user.semAnswered.Wait(20'000));
    EXPECT_EQ(resS_OK, Resolver().Cancel(&user, ms_szA)); // Returns when the resolver has done with the answer.
    EXPECT_EQ("a=192.0.2.1;", user.strAnswers);
}

TEST(CAsyncResolver, CancelsARequestThatHasNotReachedItsThread)
{
    SUser user;
    SUser last;
    // Runs on the resolver's thread, so a request made here cannot be taken up before the callback
    // returns. The cancel therefore meets it while it is still on its way.
    user.fnAnswered = [&, bFirst = true]() mutable {
        // Only the first answer may do this, so that a wrongly delivered second one would be noted
        // without starting new requests.
        if (std::exchange(bFirst, false))
        {
            Resolver().GetHostByNameA("192.0.2.2", &user, ms_szB, CSocketAddr::eINET);
            Resolver().Cancel(&user, ms_szB);
            // Queued behind the cancelled request, so its answer shows that the turn of that
            // request has passed. Numeric names keep the name server out of this test.
            Resolver().GetHostByNameA("192.0.2.3", &last, ms_szA, CSocketAddr::eINET);
        }
    };
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("192.0.2.1", &user, ms_szA, CSocketAddr::eINET));
    EXPECT_TRUE(last.semAnswered.Wait(20'000));
    // The semaphore is signalled from within the callback. This call waits until the resolver has
    // left it, as both users are about to go out of scope.
    EXPECT_EQ(resS_OK, Resolver().Cancel(&last, ms_szA));
    EXPECT_EQ("a=192.0.2.1;", user.strAnswers);
}

TEST(CAsyncResolver, RefusesWhatCannotBeAsked)
{
    SUser user;
    // An empty name, a null user and an empty address are turned down by the return value at once.
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Resolver().GetHostByNameA("", &user, ms_szA, CSocketAddr::eINET));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Resolver().GetServicesA("srv.test", nullptr, ms_szA, CSocketAddr::eINET));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Resolver().GetHostByAddressA(CSocketAddr(), &user, ms_szA));
}

TEST(CAsyncResolver, GoesWhileANameServerKeepsSilent)
{
    CNameServer server;
    server.Hold("slow.test");
    SUser user;
    EXPECT_EQ(resS_OK, Resolver().GetHostByNameA("slow.test", &user, ms_szA, CSocketAddr::eINET));
    server.WaitUntilHeld();
    // The query is still blocked at the server, so this returns only if the resolver does not wait
    // for it.
    FinalizeCAsyncResolver();
    EXPECT_EQ(nullptr, CAsyncResolver::GetInstance());
    CSocketAddr address;
    // Even a numeric name, which needs no server, fails while there is no resolver.
    EXPECT_FALSE(GetHostByName("192.0.2.1", address, CSocketAddr::eINET));
    // The held answer now comes back to a core whose resolver has gone, and has to be dropped
    // there.
    server.LetGo();
    // Sets up the resolver again, also for tests that run later, as Resolver() depends on it.
    ASSERT_EQ(resS_OK, InitializeCAsyncResolver());
    EXPECT_TRUE(GetHostByName("192.0.2.1", address, CSocketAddr::eINET));
    // The open request went with the old resolver, without a callback to its user.
    EXPECT_EQ("", user.strAnswers);
}

} // namespace
