/*
 * Checks how long a user agent waits after a 491 before it is told to try its INVITE again. Each
 * round sets up a call from one side, has a second INVITE refused and moves the clock on, with or
 * without an INVITE from the peer during the wait.
 */
#include "SipUserAgent/Sessions/CSipGlareSvc.h"

#include "SipUserAgent/testing/SUserAgentBed.h"

namespace JxTech
{

namespace
{

struct SGlareMgr : ISipGlareMgr
{
    void EvReadyToRetry(ISipGlareSvc&, bool bInterrupted) override { log += bInterrupted ? "interrupted " : "ready "; }
    // Kept apart from the bed's log, so that it can be looked at during the wait without being
    // emptied.
    std::string log;
};

TEST(SipGlare, LetsTheTwoSidesTryAgainAtDifferentTimes)
{
    for (const bool bCaller : {true, false})
    {
        for (const bool bInterrupted : {false, true})
        {
            CRegisteredClasses<CSipGlareSvc> classes;
            SUserAgentBed bed;
            SGlareMgr mgr;
            STestSessionMgr sessionMgr(bed);
            ISipContext* const pContext = bed.MakeUserAgent({"CSipGlareSvc", "CSipSessionSvc"});
            bed.Get<ISipGlareSvc>(pContext)->SetManager(&mgr);
            const CEComPtr<ISipSessionSvc> session = bed.Get<ISipSessionSvc>(pContext);
            session->SetManager(&sessionMgr);
            CEComPtr<ISipClientTransaction> transaction;
            if (bCaller)
            {
                EXPECT_EQ(resS_OK, session->Invite(nullptr, nullptr, nullptr, transaction));
                bed.Run();
                bed.Respond(200);
            }
            else
            {
                bed.Receive(*bed.MakeRequest("INVITE"));
                EXPECT_EQ(resS_OK, sessionMgr.Answer(200));
                bed.Receive(*bed.MakeRequest("ACK"));
            }

            EXPECT_EQ(resS_OK, session->Invite(nullptr, nullptr, nullptr, transaction));
            bed.Run();
            bed.Respond(491);
            // A wait of zero is over before the peer's INVITE comes in, so ready is then right
            // even in an interrupted round.
            const bool bAtOnce = !mgr.log.empty(); // One in 200 of those who were called.
            if (bInterrupted)
            {
                bed.Receive(*bed.MakeRequest("INVITE"));
            }
            // From 2.1 to 4 seconds, or up to 2.
            bed.Run(bCaller ? 2099 : 1990);
            EXPECT_EQ(bCaller, mgr.log.empty());
            // 2099 and 1891 make 3990 milliseconds, the last step of 10 below 4 seconds.
            bed.Run(bCaller ? 1891 : 0);
            EXPECT_EQ(bInterrupted && !bAtOnce ? "interrupted " : "ready ", mgr.log);
            sessionMgr.serverControl.Reset();
        }
    }
}

} // namespace

} // namespace JxTech
