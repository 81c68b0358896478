/*
 * Plays calls between simulated lines through the real call manager and router, and compares what
 * the lines hear, in its order, as one string. A test sets the rules with RouteTo or HuntThrough,
 * lets lines dial, answer or hang up, and reads the outcome with Heard, which gives only what is
 * new since the last reading. The records of ended calls come by way of the event dispatcher into
 * m_vecRecords. After each test of the fixture, TearDown demands that nothing is left unread and
 * that the call table is empty, so a test must end its calls and let go of slow lines.
 */
#include "CallManager/CCallManagerHelper.h"
#include "CallManager/testing/CCallBed.h"
#include "CallRouter/CCallRouter.h"
#include "Events/ICallManagementEvents.h"
#include "Time/CTime.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <random>
#include <regex>

namespace JxTech
{

namespace
{

using enum CCallInterfaceId::EType;
using CLine = CCallBed::CLine;

CCallInterfaceId Phone(const char* pszName)
{
    return {pszName, nINT_TYPE_FXS};
}

CCallInterfaceId Hunt(const char* pszName)
{
    return {pszName, nINT_TYPE_HUNT};
}

// The gateway S calls the phones A, B and C.
class CCallManagerTest : public testing::Test, protected CCallBed, private ICallManagementEvents
{
protected:
    // The parts of a CCallHuntRule in which the tests differ. Tests that leave the time-out at 0
    // move a hunt on by hanging up, not by waiting.
    struct SHunt
    {
        const char* m_pszName;
        CCallHuntRule::EAlgorithm m_eAlgorithm;
        std::vector<CCallInterfaceId> m_vecMembers;
        unsigned m_uTimeoutMs = 0;
    };

    // The listener is registered with the runner's thread, and TearDown takes it off on that same
    // thread.
    CCallManagerTest()
    {
        m_spManager->RegisterCallRouter(&m_router);
        GetEventDispatcher<CCallManagementEventDispatcher>().RegisterListener(this, m_runner.GetThread());
    }
    // An event that a test has not read fails it here, even if its own checks passed. That is why
    // tests call HangUp at the end also where its text does not matter: it reads the rest.
    void TearDown() override
    {
        EXPECT_EQ(Heard(), "");
        EXPECT_TRUE(LockTable()->IsEmpty());
        m_runner.Run([&] { GetEventDispatcher<CCallManagementEventDispatcher>().UnregisterListener(this); });
        // The router is a member of the fixture, so the call manager must have dropped it before
        // the fixture is destroyed.
        m_spManager->UnregisterCallRouter(&m_router);
    }

    // Hunts go on when a member is busy.
    void RouteTo(const CCallInterfaceId& rDestination, const std::vector<SHunt>& rvecHunts = {},
                 SRoutingRules stRules = {})
    {
        CCallRouteRule route;
        route.m_vecSources = {S.m_id};
        route.m_destination = rDestination;
        // Only the test that relays a whole call defines a mapping of this name; the others show
        // that a route also works when it is missing.
        route.m_vecMappings = {"m"};
        // Goes behind the routes that a test brings along in stRules, so it is left with the calls
        // that none of those takes.
        stRules.m_routes.AppendRule(std::move(route));
        for (const SHunt& rstHunt : rvecHunts)
        {
            CCallHuntRule hunt;
            hunt.m_strName = rstHunt.m_pszName;
            hunt.m_eAlgorithm = rstHunt.m_eAlgorithm;
            hunt.m_vecDestinations = rstHunt.m_vecMembers;
            hunt.m_uTimeoutMs = rstHunt.m_uTimeoutMs;
            // Only 17, busy, leads to the next member; with another cause, such as 21, the hunt
            // ends.
            hunt.m_vecCauses = {uCAUSE_USER_BUSY};
            stRules.m_hunts.AppendRule(hunt);
        }
        // Replaces the whole set, so a test can call this again and again without remains of
        // earlier rules.
        m_router.ReplaceRules(std::move(stRules));
    }
    // One after the other; "hunt-AB" rings A and B together.
    void HuntThrough(const std::vector<CCallInterfaceId>& rvecMembers, unsigned uTimeoutMs = 0)
    {
        // Both hunts are written each time, so members may include Hunt("AB") or even Hunt("h")
        // itself. The ring group has no time-out of its own; as a member of "h" it is under that
        // of "h".
        RouteTo(Hunt("h"), {{"h", CCallHuntRule::eSEQUENTIAL, rvecMembers, uTimeoutMs},
                            {"AB", CCallHuntRule::eSIMULTANEOUS, {A.m_id, B.m_id}}});
    }

    std::string Dial(const CString& rstrNumber = "1")
    {
        S.Dial(rstrNumber);
        return Heard();
    }
    // The texts show causes as numbers: 16 is normal clearing, 17 busy, 21 rejected. The line that
    // hangs up is not told of its own release, so ending a call at S normally reads "A release
    // 16".
    std::string HangUp(CLine& rLine, unsigned uCause = uCAUSE_NORMAL_CLEARING)
    {
        rLine.HangUp(uCause);
        return Heard();
    }

    void EvCallReleasedA(const SCallReleaseInfo& rstInfo) override { m_vecRecords.push_back(rstInfo); }

    CCallRouter m_router;
    // The lines sign up in the order of these members, and KeepsTheFirstInterfaceOfAName expects
    // just this order. S is a SIP gateway because a call that is never routed leaves a record only
    // there.
    CLine& S = AddLine("S", nINT_TYPE_SIP);
    CLine& A = AddLine("A");
    CLine& B = AddLine("B");
    CLine& C = AddLine("C");
    std::vector<SCallReleaseInfo> m_vecRecords;
};

// Notes a letter and the call id for each event. The list has no lock, so read it only after
// RemoveCallObserver, which waits for the call manager's thread.
struct SObserver : ICallObserver
{
    void OnCallSetup(unsigned uCallId) override { m_vecSeen.emplace_back('s', uCallId); }
    void OnCallProgress(unsigned uCallId) override { m_vecSeen.emplace_back('p', uCallId); }
    void OnCallConnect(unsigned uCallId) override { m_vecSeen.emplace_back('c', uCallId); }
    void OnCallRelease(unsigned uCallId) override { m_vecSeen.emplace_back('r', uCallId); }

    std::vector<std::pair<char, unsigned>> m_vecSeen;
};

TEST_F(CCallManagerTest, RelaysAWholeCallAndPublishesItsRecord)
{
    CCallMappingRule strip{};
    strip.m_strName = "m";
    strip.m_stTested = strip.m_stWritten = {uCP_E164, eDIRECTION_CALLED};
    // The group takes what follows the 9, and "\\1" writes it back as the called number: 91001
    // becomes 1001. The record must show both, the first as the initial number.
    strip.m_vecExpressions.emplace_back().m_criteria.SetExpression(uCP_E164, "9(.*)");
    strip.m_vecExpressions.back().m_transformation = {"\\1"};
    SRoutingRules stRules;
    stRules.m_mappings.AppendRule(std::move(strip));
    RouteTo(A.m_id, {}, std::move(stRules));
    SObserver observer;
    SObserver second;
    ASSERT_EQ(m_spManager->AddCallObserver(&observer), resS_OK);
    // There is room for one observer, so the second is refused while the first stays in place.
    EXPECT_EQ(m_spManager->AddCallObserver(&second), resFE_FAIL);
    EXPECT_EQ(m_spManager->AddCallObserver(nullptr), resFE_INVALID_ARGUMENT);

    CCallProperties caller;
    caller.SetPropertyStr(uCP_E164, "555");
    S.Dial("91001", caller);
    EXPECT_EQ(Heard(), "A setup");
    EXPECT_EQ(A.GetProperties().GetStr(uCP_E164).View(), "1001");
    A.Ring();
    A.Answer();
    S.Press("5");
    A.Press("#");
    EXPECT_EQ(HangUp(S), "S ringing, S connect, A digit 5, S digit #, A release 16");

    EXPECT_EQ(m_spManager->RemoveCallObserver(&observer), resS_OK);
    // The release bears the id of S, who hung up; the three events before it bear that of A.
    EXPECT_EQ(observer.m_vecSeen, (decltype(observer.m_vecSeen){
                                      {'s', A.m_uCallId}, {'p', A.m_uCallId}, {'c', A.m_uCallId}, {'r', S.m_uCallId}}));
    ASSERT_EQ(m_vecRecords.size(), 1u);
    const auto& rstRecord = m_vecRecords.front();
    EXPECT_EQ(rstRecord.m_strInitialCalledNumber.View(), "91001");
    EXPECT_EQ(rstRecord.m_strCalledNumber.View(), "1001");
    EXPECT_EQ(rstRecord.m_strInitialCallingNumber.View(), "555");
    EXPECT_EQ(rstRecord.m_strOriginatingInterface.View(), "S");
    EXPECT_EQ(rstRecord.m_strDestinationInterface.View(), "A");
    EXPECT_EQ(rstRecord.m_uDisconnectReason, 16u);
    for (const auto& rstMoment :
         {rstRecord.m_stSetup, rstRecord.m_stProgress, rstRecord.m_stConnect, rstRecord.m_stDisconnect})
    {
        // 2451545 is the Julian day of 1 January 2000. A moment that was never noted has the date
        // 0 and would fail here.
        EXPECT_GE(rstMoment.m_uDate, 2451545u);
    }
}

// Without a matching route the cause is 3. The cases after that show that a hunt which reaches
// nobody reports the cause of its last member: A, being locked, gives 47, but A followed by an
// unknown phone gives 3.
TEST_F(CCallManagerTest, TellsTheCallerWhyNobodyIsCalled)
{
    EXPECT_EQ(Dial(), "S release 3");
    A.Dial("1");
    EXPECT_EQ(Heard(), "A release 3");
    EXPECT_EQ(m_vecRecords.size(), 1u) << "only SIP has a record of a call that was never routed";

    m_locked = {"A", "B"};
    const std::pair<std::vector<CCallInterfaceId>, const char*> aCASES[] = {
        {{Phone("unknown")}, "S release 3"}, {{Hunt("unknown")}, "S release 3"},
        {{A.m_id}, "S release 47"},          {{A.m_id, Phone("unknown")}, "S release 3"},
        {{Hunt("AB")}, "S release 21"},      {{Hunt("AB"), A.m_id}, "S release 47"},
        {{Hunt("h")}, "S release 21"},       {{{"unknown", nINT_TYPE_SIPREDIRECT}}, "S release 3"},
    };
    for (const auto& [rvecMembers, pszHeard] : aCASES)
    {
        HuntThrough(rvecMembers);
        EXPECT_EQ(Dial(), pszHeard) << rvecMembers.front().ToString().CStr();
    }

    // With no router at all the cause is 21, not the 3 of a router that finds no route.
    m_spManager->UnregisterCallRouter(&m_router);
    EXPECT_EQ(Dial(), "S release 21");
    // Put back because TearDown unregisters it.
    m_spManager->RegisterCallRouter(&m_router);
}

TEST_F(CCallManagerTest, RedirectsTheCaller)
{
    SRoutingRules stRules;
    stRules.m_sipRedirects.AppendRule({"r1", "elsewhere"});
    RouteTo({"r1", nINT_TYPE_SIPREDIRECT}, {}, std::move(stRules));
    CCallProperties called;
    called.SetPropertyStr(uCP_E164, "7");
    called.SetPropertyStr(uCP_URI, "sip:7@here");
    S.Dial(called, {});
    // No line is set up. The dialled number stays, the host is that of the redirect rule, and the
    // dialled URI is gone, since it would still name the old host.
    EXPECT_EQ(Heard(), "S release 0 to e164=7|host=elsewhere");
}

TEST_F(CCallManagerTest, HuntsOnlyForItsCauses)
{
    HuntThrough({A.m_id, B.m_id, C.m_id});
    // A slow line keeps its side of the call after hanging up, until LetGo.
    A.m_bSlow = true;
    EXPECT_EQ(Dial(), "A setup");
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "B setup");
    // B's cause is not among those of the hunt, so C never rings.
    EXPECT_EQ(HangUp(B, uCAUSE_CALL_REJECTED), "S release 21");

    EXPECT_EQ(A.GetProperties().GetStr(uCP_E164).View(), "1") << "who still holds his side still finds it";
    // Without this the call would stay in the table and TearDown would fail.
    A.LetGo();
    EXPECT_EQ(Heard(), "");
    // Two members were tried, but it was one call and so leaves one record.
    EXPECT_EQ(m_vecRecords.size(), 1u);
}

TEST_F(CCallManagerTest, HuntsThroughAnyNumberOfRoutesButNotRoundInACircle)
{
    CCallRouteRule toA;
    toA.m_vecSources = {{"a", nINT_TYPE_ROUTE}};
    toA.m_destination = A.m_id;
    // Twenty times the same route to A, who is locked, and then B: the hunt has to get through all
    // of them before B rings.
    std::vector<CCallInterfaceId> vecMembers(20, toA.m_vecSources.front());
    vecMembers.push_back(B.m_id);
    SRoutingRules stRules;
    stRules.m_routes.AppendRule(std::move(toA));
    RouteTo(Hunt("h"), {{"h", CCallHuntRule::eSEQUENTIAL, vecMembers}}, std::move(stRules));
    m_locked = {"A"};
    EXPECT_EQ(Dial(), "B setup");
    HangUp(S);

    // The hunt contains itself, so B is asked again after being busy. The test does not fix how
    // often, only that it ends.
    HuntThrough({B.m_id, Hunt("h")});
    std::string strHeard = Dial();
    // The limit of 50 keeps the test from running for ever if the hunt went round without end.
    for (int nCalls = 0; strHeard == "B setup" && nCalls < 50; ++nCalls)
    {
        strHeard = HangUp(B, uCAUSE_USER_BUSY);
    }
    EXPECT_EQ(strHeard, "S release 17");
}

TEST_F(CCallManagerTest, HuntsOnWhenAMemberIsSilent)
{
    HuntThrough({A.m_id, Hunt("AB"), C.m_id}, 1);
    S.Dial("1");
    // The time-outs of 1 ms come by themselves, so the test waits for the last expected event
    // instead of reading at once.
    const std::string strHeard = HeardUntil("C setup");
    // A and B may be released in either order, hence the pattern.
    const std::regex expected("A setup, A release 16, A setup, B setup, ([AB] release 16, ){2}C setup");
    EXPECT_TRUE(std::regex_match(strHeard, expected)) << strHeard;
    EXPECT_EQ(HangUp(S), "C release 16");
}

// C is locked and the last phone is unknown, so after the first round the hunt returns to A and B,
// who had only been silent. This time they leave by hanging up, not by a time-out, and after them
// nobody is asked a third time.
TEST_F(CCallManagerTest, AsksWhoWasSilentOnceMoreWhenNobodyElseTakesTheCall)
{
    HuntThrough({A.m_id, B.m_id, C.m_id, Phone("unknown")}, 1);
    m_locked = {"C"};
    S.Dial("1");
    EXPECT_EQ(HeardUntil("B release 16, A setup"), "A setup, A release 16, B setup, B release 16, A setup");
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "B setup");
    EXPECT_EQ(HangUp(B, uCAUSE_USER_BUSY), "S release 17");
}

// Speaks with each set-up: before that is over, and so before its timer can be served.
struct SSpeaking : SObserver
{
    void OnCallSetup(unsigned uCallId) override
    {
        // Empty in the base case and between calls; calling an empty std::function would throw.
        if (m_speak)
        {
            m_speak(uCallId);
        }
    }
    std::function<void(unsigned uCallId)> m_speak;
};

// Three reasons why the time-out must not take the call from A: it has reported progress, it has
// refused with a sound for the caller to hear, or nobody comes after it.
TEST_F(CCallManagerTest, AMemberThatRingsOrRefusesOrIsTheLastGoesOn)
{
    const auto ring = [this](unsigned uCallId) { m_spCalls->CallProgress(uCallId, nullptr); };
    const auto refuse = [this](unsigned uCallId) {
        m_spCalls->CallMessage(uCallId, std::make_unique<CCallMessageInfoDisconnect>(true, 1, false, nullptr));
    };
    const std::tuple<std::vector<CCallInterfaceId>, std::function<void(unsigned)>, const char*> aCASES[] = {
        {{A.m_id, C.m_id}, ring, "A setup, S progress"},
        {{A.m_id, C.m_id}, refuse, "A setup, S disconnect with sound"},
        {{A.m_id}, nullptr, "A setup"},
    };
    SSpeaking observer;
    m_spManager->AddCallObserver(&observer);
    for (const auto& [rvecMembers, rSpeak, pszHeard] : aCASES)
    {
        observer.m_speak = rSpeak;
        HuntThrough(rvecMembers, 300);
        EXPECT_EQ(Dial(), pszHeard);
        // The next Dial overwrites the id in S, and this one is needed to hang up the first call
        // at the end.
        const unsigned uFirst = S.m_uCallId;

        // A later call with the same time-out shows when the time is over.
        observer.m_speak = nullptr;
        HuntThrough({B.m_id, C.m_id}, 300);
        S.Dial("2");
        // This call began later with the same 300 ms, so once it has moved on to C the first one's
        // time is over too. A release of A by the first call would show up in this text.
        EXPECT_EQ(HeardUntil("C setup"), "B setup, B release 16, C setup");
        EXPECT_EQ(HangUp(S), "C release 16");
        S.m_uCallId = uFirst;
        EXPECT_EQ(HangUp(S), "A release 16");
    }
    m_spManager->RemoveCallObserver(&observer);
}

// The counterpart of the test above: these kinds of progress reach S but do not stop the time, so
// A is released after 300 ms and B is tried.
TEST_F(CCallManagerTest, HuntsOnWhenOnlyAServerOrAnExchangeOnTheWayHasSpoken)
{
    SSpeaking observer;
    m_spManager->AddCallObserver(&observer);
    HuntThrough({A.m_id, B.m_id}, 300);

    observer.m_speak = [this](unsigned uCallId) {
        m_spCalls->CallProgress(uCallId, std::make_unique<CCallProgressInfoTrying>());
    };
    S.Dial("1");
    EXPECT_EQ(HeardUntil("B setup, S progress"), "A setup, S progress, A release 16, B setup, S progress");
    EXPECT_EQ(HangUp(S), "B release 16");

    observer.m_speak = [this](unsigned uCallId) {
        m_spCalls->CallProgress(uCallId,
                                std::make_unique<CCallProgressInfoProgressing>(false, CCallProperties(), true));
    };
    S.Dial("1");
    EXPECT_EQ(HeardUntil("B setup, S trying"), "A setup, S trying, A release 16, B setup, S trying");
    EXPECT_EQ(HangUp(S), "B release 16");
    m_spManager->RemoveCallObserver(&observer);
}

TEST_F(CCallManagerTest, ACyclicHuntBeginsOneFurtherEachTime)
{
    RouteTo(Hunt("h"), {{"h", CCallHuntRule::eCYCLIC, {A.m_id, B.m_id, C.m_id}}});
    // A stands here twice because the fourth call has to begin at the front again. Within a call
    // the hunt wraps too: after C it goes on to A.
    for (CLine* pFirst : {&A, &B, &C, &A})
    {
        EXPECT_EQ(Dial(), std::string(pFirst->m_id.GetName()) + " setup");
        EXPECT_EQ(HangUp(*pFirst, uCAUSE_USER_BUSY), pFirst == &A ? "B setup" : pFirst == &B ? "C setup" : "A setup");
        HangUp(S);
    }
}

TEST_F(CCallManagerTest, TheMemberOfARingGroupThatAnswersGetsTheCall)
{
    // The unknown phones and the locked B are left out, and the group still rings whoever can be
    // reached.
    RouteTo(Hunt("g"),
            {{"g", CCallHuntRule::eSIMULTANEOUS, {Phone("unknown"), A.m_id, B.m_id, Phone("gone"), C.m_id}}});
    m_locked = {"B"};
    EXPECT_EQ(Dial(), "A setup, C setup");
    // C answers first and gets the call. A's answer comes too late: A is released, and S hears of
    // one connect only.
    C.Answer();
    A.Answer();
    EXPECT_EQ(Heard(), "A release 16, S connect");
    EXPECT_EQ(HangUp(C), "S release 16");
}

TEST_F(CCallManagerTest, AHuntGoesOnBehindARingGroup)
{
    HuntThrough({Hunt("AB"), C.m_id});
    EXPECT_EQ(Dial(), "A setup, B setup");
    // Nothing happens while B still rings. When the last of the group goes, its cause decides,
    // here busy, and the hunt moves on to C.
    EXPECT_EQ(HangUp(A, uCAUSE_CALL_REJECTED), "");
    EXPECT_EQ(HangUp(B, uCAUSE_USER_BUSY), "C setup");
    EXPECT_EQ(HangUp(C, uCAUSE_USER_BUSY), "S release 17");

    // If nobody in the group can even be set up, the hunt goes on without a busy cause.
    m_locked = {"A", "B"};
    EXPECT_EQ(Dial(), "C setup");
    EXPECT_EQ(HangUp(S), "C release 16");
}

TEST_F(CCallManagerTest, AHuntGoesOnToAWholeRingGroup)
{
    HuntThrough({C.m_id, Hunt("AB")});
    EXPECT_EQ(Dial(), "C setup");
    EXPECT_EQ(HangUp(C, uCAUSE_USER_BUSY), "A setup, B setup");
    // S hears the cause only when the last member has gone, whichever that is.
    EXPECT_EQ(HangUp(B, uCAUSE_USER_BUSY), "");
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "S release 17");
}

TEST_F(CCallManagerTest, NobodyIsCalledForACallerWhoHasGone)
{
    HuntThrough({A.m_id, B.m_id});
    // Both keep their sides, so the call is still in the table when A's busy arrives. It would
    // normally lead to B, but the caller has already gone.
    S.m_bSlow = A.m_bSlow = true;
    EXPECT_EQ(Dial(), "A setup");
    EXPECT_EQ(HangUp(S), "A release 16");
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "S release 17");
    S.LetGo();
    A.LetGo();

    // An ISDN line waits for the release.
    A.m_bSlow = false;
    EXPECT_EQ(Dial(), "A setup");
    // S has disconnected but not released yet. A hears this, and A's busy must then end the call
    // for S rather than set up B.
    S.Disconnect();
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "A disconnect, S release 17");
    S.LetGo();
}

TEST_F(CCallManagerTest, AllOfARingGroupHearThatTheCallerHasGone)
{
    HuntThrough({Hunt("AB")});
    EXPECT_EQ(Dial(), "A setup, B setup");
    A.LetGo(); // The call now goes with the call manager's own reference.
    EXPECT_EQ(HangUp(S), "A release 16, B release 16");

    // A release that crosses the caller's leaves nothing behind.
    A.m_bSlow = true;
    // A still holds its side when S hangs up, so its own release reaches the call manager after
    // the call has ended, and must be dropped without a word to anybody.
    EXPECT_EQ(Dial(), "A setup, B setup");
    EXPECT_EQ(HangUp(S), "A release 16, B release 16");
    EXPECT_EQ(HangUp(A), "");
    A.LetGo();
}

TEST_F(CCallManagerTest, AnEventThatCannotBeRelayedEndsTheCall)
{
    RouteTo(A.m_id);
    EXPECT_EQ(Dial(), "A setup");
    // The call is up, but A's interface is gone, so the digit finds no receiver and S is released
    // with 31.
    m_spManager->UnregisterCallInterface(A.m_id);
    A.LetGo();
    S.Press("1");
    EXPECT_EQ(Heard(), "S release 31");
    m_spManager->RegisterCallInterface(A.m_id, &A);

    // Neither number belongs to a call. Events for them must pass without effect, which the
    // ordinary call after the loop confirms.
    for (const unsigned uCallId : {0u, 4000000000u})
    {
        m_spCalls->CallSetup(uCallId);
        m_spCalls->CallProgress(uCallId, std::make_unique<CCallProgressInfoProceed>());
        m_spCalls->CallConnect(uCallId, nullptr);
        m_spCalls->CallMessage(uCallId, std::make_unique<CCallMessageInfoHold>());
        m_spCalls->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, std::make_unique<CCallReleaseTransferorTarget>());
    }
    EXPECT_EQ(Dial(""), "A setup");
    EXPECT_EQ(HangUp(A), "S release 16");
}

TEST_F(CCallManagerTest, ATransfereeCallsTheTargetThroughTheSameGateway)
{
    RouteTo(A.m_id);
    EXPECT_EQ(Dial("1001"), "A setup");
    CCallProperties target;
    target.SetPropertyStr(uCP_E164, "2002");
    unsigned uNewCallId = 1;
    // The old call does not exist. The id is set to 0 also on failure, so the 1 from before does
    // not survive.
    EXPECT_FALSE(CCallManagerHelper::CreateTransfereeTargetCall(A.m_id, 4000000000u, target, uNewCallId));
    EXPECT_EQ(uNewCallId, 0u);
    ASSERT_TRUE(CCallManagerHelper::CreateTransfereeTargetCall(A.m_id, A.m_uCallId, target, uNewCallId));
    EXPECT_EQ(HangUp(A), "S release 16");

    // A takes over the new id, so that its properties and its hanging up now concern the new call.
    A.m_uCallId = uNewCallId;
    m_spCalls->CallSetup(uNewCallId);
    // The only route leads from S to A, yet S is set up: the new call goes to the gateway of the
    // old one. A keeps its number 1001 as the caller.
    EXPECT_EQ(Heard(), "S setup");
    EXPECT_EQ(A.GetProperties().GetStr(uCP_E164).View(), "1001");
    EXPECT_EQ(S.GetProperties().GetStr(uCP_E164).View(), "2002");
    EXPECT_EQ(HangUp(S), "A release 16");
}

TEST_F(CCallManagerTest, ACallDuringWhichTheClockIsSetHasOneDate)
{
    RouteTo(A.m_id);
    Dial("1001");
    CTime noon(true);
    // The clock jumps between set-up and answer, and both must bear the new date. Noon leaves
    // room: a set-up a moment earlier is still on the same day, which just after midnight it might
    // not be.
    noon.SetDateAndTime(2040, 2, 29, 12, 0, 0, 0, true);
    ASSERT_EQ(CTime::SetSystemTime(noon), resS_OK);
    A.Answer();
    EXPECT_EQ(HangUp(S), "S connect, A release 16");
    ASSERT_EQ(m_vecRecords.size(), 1u);
    EXPECT_EQ(m_vecRecords.front().m_stSetup.m_uDate, CTime::GetJulianDate(2040, 2, 29));
    EXPECT_EQ(m_vecRecords.front().m_stConnect.m_uDate, CTime::GetJulianDate(2040, 2, 29));
}

TEST_F(CCallManagerTest, ACallThatIsNeverSetUpHasNoRecord)
{
    {
        // The lock must be gone before Heard, because the call manager needs the table too; hence
        // the inner block.
        const CCallTableLock table = LockTable();
        table->ReleaseCall(S.m_id, table->CreateCall(S.m_id, {}, {})->GetSrcCallId());
    }
    EXPECT_EQ(Heard(), "");
    EXPECT_TRUE(m_vecRecords.empty());
}

TEST_F(CCallManagerTest, ATransferredCallHasARecordOfItsOwn)
{
    RouteTo(A.m_id);
    Dial("1001");
    A.Answer();
    unsigned uNewCallId = 0;
    ASSERT_TRUE(CCallManagerHelper::CreateTransfereeTargetCall(S.m_id, S.m_uCallId, {}, uNewCallId));
    EXPECT_EQ(HangUp(S), "S connect, A release 16");

    S.m_uCallId = uNewCallId;
    m_spCalls->CallSetup(uNewCallId);
    EXPECT_EQ(Heard(), "A setup");
    EXPECT_EQ(HangUp(A, uCAUSE_USER_BUSY), "S release 17");
    ASSERT_EQ(m_vecRecords.size(), 2u);
    EXPECT_NE(m_vecRecords.front().m_stConnect.m_uDate, 0u);
    // The new call stems from one that was connected, but was itself never answered, so it must
    // not inherit that moment.
    EXPECT_EQ(m_vecRecords.back().m_stConnect.m_uDate, 0u);
}

TEST_F(CCallManagerTest, PartnersOfTwoCallsChangePlaces)
{
    unsigned auCallIds[2] = {};
    // S makes both calls, and its own id is overwritten by the second, so both are kept for the
    // swap.
    for (const auto& [rLine, pszNumber, ruCallId] :
         {std::tuple<CLine&, const char*, unsigned&>(A, "1001", auCallIds[0]), {B, "1002", auCallIds[1]}})
    {
        RouteTo(rLine.m_id);
        Dial(pszNumber);
        rLine.Answer();
        ruCallId = S.m_uCallId;
    }
    Heard();
    // After this S's first call is joined to B. S now holds the id of the second, so what B does
    // is heard as "of another call".
    ASSERT_TRUE(LockTable()->SwapPartners(auCallIds[0], auCallIds[1]));
    B.Press("5");
    EXPECT_EQ(Heard(), "S digit 5 of another call");
    EXPECT_EQ(HangUp(B), "S release 16 of another call");
    // The first call has ended, so there is nothing left to swap.
    EXPECT_FALSE(LockTable()->SwapPartners(auCallIds[0], auCallIds[1]));
    EXPECT_EQ(HangUp(A), "S release 16");

    ASSERT_EQ(m_vecRecords.size(), 2u);
    // The record of S's first call names the partner at its end, B with 1002, but keeps 1001 as
    // the number first dialled.
    EXPECT_EQ(m_vecRecords.front().m_strDestinationInterface, "B");
    EXPECT_EQ(m_vecRecords.front().m_strCalledNumber, "1002");
    EXPECT_EQ(m_vecRecords.front().m_strInitialCalledNumber, "1001");
}

// Whatever crosses whatever else, no call stays in the table, and none in the caller's ear.
TEST_F(CCallManagerTest, LeavesNothingOfCallsThatEndInAnyWay)
{
    // A fixed seed, so each run draws the same numbers, though the threads may still cross
    // differently.
    std::minstd_rand random(1);
    for (int nCall = 0; nCall < 300; ++nCall)
    {
        // Time-outs of 0, 1 and 2 ms in turn, so that expiring timers also run into the deeds
        // below.
        HuntThrough({C.m_id, Hunt("AB"), C.m_id}, nCall % 3);
        Dial();
        m_runner.Run([&] {
            for (unsigned uDeeds = random() % 6; uDeeds > 0; --uDeeds)
            {
                CLine& rLine = *std::array{&S, &A, &B, &C}[random() % 4];
                const unsigned uDeed = random() % 4;
                // 2 and 3 both hang up, so half of the deeds end something, also on lines that
                // have no call just then.
                uDeed == 0 ? rLine.Ring() : uDeed == 1 ? rLine.Answer() : rLine.HangUp(uCAUSE_USER_BUSY);
            }
        });
        Heard();
        HangUp(S);
        ASSERT_TRUE(LockTable()->IsEmpty()) << "call " << nCall;
    }
}

TEST_F(CCallManagerTest, KeepsTheFirstInterfaceOfAName)
{
    // The id is taken, so this registration has no effect: the list stays the same and the call
    // still reaches A, not B.
    m_spManager->RegisterCallInterface(A.m_id, &B);
    EXPECT_EQ(m_spManager->GetInterfaceIds(), (std::vector{S.m_id, A.m_id, B.m_id, C.m_id}));
    RouteTo(A.m_id);
    EXPECT_EQ(Dial(), "A setup");
    HangUp(S);
}

TEST_F(CCallManagerTest, MakesAutomaticRoutesOfWhatIsComplete)
{
    const auto count = [&] {
        // The settings only take effect later, so this waits for them before the rules are
        // counted.
        Heard();
        return CCallRouterLock(m_router)->GetRules().m_routes.GetRuleCount();
    };
    m_spManager->SetAutoRoutingEnable(true);
    m_spManager->SetAutoRouteData(A.m_id, true, {S.m_id}, {});
    EXPECT_EQ(count(), 0u) << "no number yet";
    m_spManager->SetInterfaceInfo(A.m_id, "1001", "", "Ann");
    // One complete phone yields two routes.
    EXPECT_EQ(count(), 2u);
    EXPECT_EQ(Dial("1001"), "A setup");
    HangUp(S);

    m_spManager->SetAutoRoutingCriteriaType(ICallRouter::eCRITERIA_SIP_USERNAME);
    EXPECT_EQ(count(), 0u) << "no user name";
    m_spManager->SetAutoRoutingCriteriaType(ICallRouter::eCRITERIA_E164);
    // With two gateways and no destination chosen no route is made. Naming S below settles it, but
    // the routes then appear only once routing is enabled again.
    m_spManager->SetAutoRouteData(A.m_id, true, {S.m_id, {"T", nINT_TYPE_SIP}}, {});
    EXPECT_EQ(count(), 0u) << "which of the two gateways?";
    m_spManager->SetAutoRouteData(A.m_id, true, {S.m_id, {"T", nINT_TYPE_SIP}}, S.m_id);
    m_spManager->SetAutoRoutingEnable(false);
    EXPECT_EQ(count(), 0u);

    // Two calls with one part each: what is absent stays as it is, so the first rule must show
    // both the mapping and the properties.
    m_spManager->SetAutoRoutingConfig({.m_vecOutgoingMappings = {{"out"}}});
    m_spManager->SetAutoRoutingConfig({.m_strOutgoingSignalingProperties = "props"});
    m_spManager->SetAutoRoutingEnable(true);
    ASSERT_EQ(count(), 2u);
    const CCallRouterLock router(m_router);
    EXPECT_EQ(router->GetRules().m_routes.GetRule(0)->m_vecMappings, std::vector<CString>{"out"});
    EXPECT_EQ(router->GetRules().m_routes.GetRule(0)->m_strSignalingProperties.View(), "props");

    CString strE164, strUsername, strName;
    m_spManager->GetInterfaceInfo(A.m_id, strE164, strUsername, strName);
    EXPECT_EQ((strE164 + strUsername + strName).View(), "1001Ann");
    // Nothing was ever told about B, so the texts left over from A must be emptied.
    m_spManager->GetInterfaceInfo(B.m_id, strE164, strUsername, strName);
    EXPECT_EQ((strE164 + strUsername + strName).View(), "");
}

TEST_F(CCallManagerTest, TellsItsInterfacesWhileItsThreadIsStuck)
{
    // The set-up has to look into the table and so is stuck behind this lock. If the two questions
    // below waited for the call manager's thread, the test would hang.
    const CCallTableLock table = LockTable();
    m_spCalls->CallSetup(4000000000u);
    EXPECT_EQ(m_spManager->GetNumberOfInterfaces(), 4u);
    EXPECT_EQ(m_spManager->GetInterfaceIds().size(), 4u);
}

bool HasThread(std::string_view name)
{
    for (const auto& rTask : std::filesystem::directory_iterator("/proc/self/task"))
    {
        // Linux lists each thread of the process here, with its name in "comm". A thread that ends
        // meanwhile cannot be opened and is passed over.
        if (std::string strName; std::ifstream(rTask.path() / "comm") >> strName && strName == name)
        {
            return true;
        }
    }
    return false;
}

TEST(CCallManager, IsOneForAllUsersAndEndsWithTheLast)
{
    CCallBed::PrepareProcess();
    const auto use = [] {
        // Many rounds in two threads at once, so that the creation by one falls together with the
        // last release by the other. Both pointers of a round must still be the same call manager.
        for (int n = 0; n < 200; ++n)
        {
            CEComPtr<ICallManager> spFirst;
            CEComPtr<ICallManager> spSecond;
            ASSERT_EQ(spFirst.CreateInstance(CLSID_CCallManager), resS_OK);
            ASSERT_EQ(spSecond.CreateInstance(CLSID_CCallManager), resS_OK);
            ASSERT_EQ(spFirst.Get(), spSecond.Get());
            SObserver observer;
            // Waits for the call manager's thread, so that thread is sure to be running when it is
            // looked for in the first round.
            spFirst->RemoveCallObserver(&observer); // Its thread serves it.
            ASSERT_TRUE(n != 0 || HasThread("CallManager"));
        }
    };
    std::thread other(use);
    use();
    other.join();

    // The thread may end a little after the last reference is gone, so it is given up to
    // uPATIENCE_MS, in steps of 1 ms.
    for (uint64_t uWaited = 0; HasThread("CallManager") && uWaited < uPATIENCE_MS; ++uWaited)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    EXPECT_FALSE(HasThread("CallManager"));
}

TEST_F(CCallManagerTest, WhoCallsAPhoneThatIsForwardedToAColleagueIsLedThere)
{
    SRoutingRules stRules;
    // "1$" to "4$" name whole numbers, while "0" and "9.*" match by the beginning. Only a whole
    // number counts as a colleague: a phone forwarded to "2" leads the caller to B, but one
    // forwarded to "0170" sends the caller there with a release, although the route "0" would lead
    // to B.
    const std::pair<const char*, CCallInterfaceId> aROUTES[] = {{"1$", A.m_id},    {"2$", B.m_id}, {"3$", Hunt("AB")},
                                                                {"4$", Hunt("h")}, {"0", B.m_id},  {"9.*", A.m_id}};
    for (const auto& [pszNumber, rDestination] : aROUTES)
    {
        CCallRouteRule route;
        route.m_vecSources = {S.m_id};
        route.m_stTested = {uCP_E164, eDIRECTION_CALLED};
        route.m_criteria.SetExpression(uCP_E164, pszNumber);
        route.m_destination = rDestination;
        stRules.m_routes.AppendRule(std::move(route));
    }
    // All other calls.
    RouteTo(
        C.m_id,
        {{"AB", CCallHuntRule::eSIMULTANEOUS, {A.m_id, B.m_id}}, {"h", CCallHuntRule::eSEQUENTIAL, {A.m_id, B.m_id}}},
        std::move(stRules));

    // A route may lead the provider's numbers to a phone by how they begin, also to the one that is forwarded.
    constexpr std::pair<const char*, const char*> aFORWARDED[] = {{"2", "B setup"},
                                                                  {"3", "A setup, B setup"},
                                                                  {"777", "S release 21 to e164=777"},
                                                                  {"0170", "S release 21 to e164=0170"},
                                                                  {"9170", "S release 21 to e164=9170"}};
    // Each round dials A anew, because forwarding ends A's part in the call.
    for (const auto& [pszNumber, pszHeard] : aFORWARDED)
    {
        EXPECT_EQ(Dial("1"), "A setup");
        A.Forward(pszNumber);
        EXPECT_EQ(Heard(), pszHeard);
        HangUp(S);
    }

    // Two that are forwarded to each other, and one to a hunt in which it is itself.
    const auto forward = [this](CLine& rLine, const char* pszNumber) {
        rLine.Forward(pszNumber);
        return Heard();
    };
    Dial("1");
    EXPECT_EQ(forward(A, "2"), "B setup");
    EXPECT_EQ(forward(B, "1"), "A setup");
    // A has already passed this call on to "2" once. The second time closes the circle, so the
    // caller is released with 21.
    EXPECT_EQ(forward(A, "2"), "S release 21");
    Dial("1");
    // The hunt "h" begins with A itself, so A rings again. When it forwards once more, the hunt
    // moves on to B instead of starting over.
    EXPECT_EQ(forward(A, "4"), "A setup");
    EXPECT_EQ(forward(A, "4"), "B setup");
    HangUp(S);
}

} // namespace

} // namespace JxTech
