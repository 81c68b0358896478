/*
 * Checks how a timer's next expiry is computed and in what order the queue gives its timers out.
 * The first two tests need no queue: for each table row they build a bare STimer, call Advance
 * with a made-up clock and look at the expiry it leaves in the timer. The last one fills a
 * CTimerQueue and empties it through GetNext and Remove. No thread or real clock takes part, so a
 * row may lie a year late.
 */
#include "ServicingThread/CTimerQueue.h"

#include <gtest/gtest.h>
#include <vector>

namespace JxTech
{

struct SAdvanceCase
{
    const char* pszName;
    unsigned uPeriodicity;
    uint64_t uExpiryMs;
    uint64_t uPeriodMs;
    uint64_t uNowMs;
    uint64_t uNextMs; // 0: none.
};

TEST(CTimerQueue, GivesALinearTimerItsNextExpiry)
{
    // The grid is the old expiry plus whole periods. Due at 1000, with a period of 100 and served
    // at 1250, a timer goes to 1300 on the grid, to 1350 after the service and to 1100 after the
    // deadline, though that is past. A sum beyond 64 bits stays at UINT64_MAX.
    constexpr SAdvanceCase astCASES[] = {
        {"once", ITimerService::eONCE, 1000, 0, 1000, 0},
        {"after the service", ITimerService::eAFTER_SERVICE, 1000, 100, 1250, 1350},
        {"on the grid, in time", ITimerService::eON_GRID, 1000, 100, 1000, 1100},
        {"on the grid, late", ITimerService::eON_GRID, 1000, 100, 1250, 1300},
        {"on the grid, without a period", ITimerService::eON_GRID, 1000, 0, 1250, 1250},
        {"after the deadline, late", ITimerService::eAFTER_DEADLINE, 1000, 100, 1250, 1100},
        {"for ever", ITimerService::eAFTER_SERVICE, 1000, UINT64_MAX, 1250, UINT64_MAX},
    };
    for (const SAdvanceCase& rCase : astCASES)
    {
        STimer timer{nullptr, 0, nullptr, rCase.uPeriodicity, rCase.uExpiryMs, rCase.uPeriodMs};
        EXPECT_EQ(rCase.uNextMs != 0, timer.Advance(rCase.uNowMs)) << rCase.pszName;
        // A timer that does not go on keeps its old expiry.
        EXPECT_EQ(rCase.uNextMs != 0 ? rCase.uNextMs : rCase.uExpiryMs, timer.m_uExpiryMs) << rCase.pszName;
    }
}

struct SExponentialCase
{
    const char* pszName;
    unsigned uPeriodicity;
    uint64_t uInitialMs;
    uint64_t uFinalMs;
    uint8_t uMultBy;
    uint8_t uDivBy;
    bool bStopAtFinal;
    uint64_t uLateMs; // Each expiry is served so much later.
    std::vector<uint64_t> vecExpiries;
};

TEST(CTimerQueue, GivesAnExponentialTimerItsExpiries)
{
    constexpr uint64_t uYEAR_MS = 365ull * 24 * 3600 * 1000;
    // The period is multiplied before it is added: 500, then 1000, 2000 and 4000 more give 500,
    // 1500, 3500, 7500. On the grid a period that ends before the service is passed over but still
    // grows: due at 100 and served at 350, 100 + 200 is too early, so 400 more give 700.
    const SExponentialCase aCases[] = {
        {"to the final one", ITimerService::eAFTER_SERVICE, 500, 4000, 2, 1, true, 0, {500, 1500, 3500, 7500}},
        {"goes on", ITimerService::eAFTER_SERVICE, 500, 1000, 2, 1, false, 0, {500, 1500, 2500, 3500, 4500}},
        {"late, on the grid", ITimerService::eON_GRID, 100, 400, 2, 1, false, 250, {100, 700, 1100, 1500, 1900}},
        {"late, made up", ITimerService::eAFTER_DEADLINE, 100, 400, 2, 1, false, 250, {100, 300, 700, 1100, 1500}},
        {"a year late",
         ITimerService::eON_GRID,
         1,
         1,
         1,
         1,
         false,
         uYEAR_MS,
         {1, 1 + uYEAR_MS, 1 + 2 * uYEAR_MS, 1 + 3 * uYEAR_MS, 1 + 4 * uYEAR_MS}},
        {"shrinks to nothing", ITimerService::eON_GRID, 2, 8, 1, 2, false, 10, {2, 12, 22, 32, 42}},
        {"near the end of time",
         ITimerService::eAFTER_SERVICE,
         1ull << 62,
         UINT64_MAX,
         255,
         1,
         true,
         0,
         {1ull << 62, UINT64_MAX}},
    };
    for (const SExponentialCase& rCase : aCases)
    {
        STimer timer{nullptr,
                     0,
                     nullptr,
                     rCase.uPeriodicity,
                     rCase.uInitialMs,
                     rCase.uInitialMs,
                     true,
                     rCase.bStopAtFinal,
                     rCase.uMultBy,
                     rCase.uDivBy,
                     rCase.uFinalMs};
        std::vector<uint64_t> vecExpiries{timer.m_uExpiryMs};
        // Without bStopAtFinal a timer has no last expiry, so five are enough.
        while (vecExpiries.size() < 5 && timer.Advance(AddMs(timer.m_uExpiryMs, rCase.uLateMs)))
        {
            vecExpiries.push_back(timer.m_uExpiryMs);
        }
        EXPECT_EQ(rCase.vecExpiries, vecExpiries) << rCase.pszName;
    }
}

TEST(CTimerQueue, OrdersByDeadlineThenManagerThenNumber)
{
    struct SMgr : ITimerServiceMgr
    {
        void EvTimerServiceMgrAwaken(bool, unsigned, void*) override {}
    } aMgrs[2];

    CTimerQueue timers;
    // aMgrs[0] has the lower address, so at 100 its timers come before that of aMgrs[1], although
    // they are inserted later.
    timers.Insert({&aMgrs[1], 1, nullptr, 0, 100, 0});
    timers.Insert({&aMgrs[0], 2, nullptr, 0, 100, 0});
    timers.Insert({&aMgrs[0], 1, nullptr, 0, 100, 0});
    timers.Insert({&aMgrs[1], 0, nullptr, 0, 50, 0});
    timers.Insert({&aMgrs[1], 2, nullptr, 0, 10, 0});
    timers.Insert({&aMgrs[1], 2, nullptr, 0, 200, 0}); // Replaces the former.

    std::vector<std::pair<ITimerServiceMgr*, unsigned>> vecOrder;
    while (timers.GetNext() != nullptr)
    {
        STimer timer;
        // A failed removal has to end the test: GetNext would never become null.
        ASSERT_TRUE(timers.Remove(timers.GetNext()->m_pMgr, timers.GetNext()->m_uTimer, timer));
        vecOrder.emplace_back(timer.m_pMgr, timer.m_uTimer);
    }
    EXPECT_EQ((std::vector<std::pair<ITimerServiceMgr*, unsigned>>{
                  {&aMgrs[1], 0}, {&aMgrs[0], 1}, {&aMgrs[0], 2}, {&aMgrs[1], 1}, {&aMgrs[1], 2}}),
              vecOrder);
}

} // namespace JxTech
