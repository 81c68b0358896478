// What routing costs: allocations of a pass, and how long a pass waits while full tables are applied.

#include "../test/CRoutingUnit.h"
#include "Basic/testing/CountAllocations.h"
#include "Startup/CFrameworkInitializer.h"

#include <cstdio>

using namespace JxTech;
using CClock = std::chrono::steady_clock;

// Counts what HandleCall allocates for a call with the called number and uProperties - 1 further
// texts: 5 means 1001 and four texts. Counting starts when the call is filled, so its set-up is
// left out. Each pass overwrites the count, so the second one is returned.
static unsigned CountAllocations(unsigned uProperties)
{
    const CCallInterfaceId gateway("gw", CCallInterfaceId::nINT_TYPE_SIP);
    CCallRouteRule route;
    route.m_vecSources = {gateway};
    route.m_stTested = {uCP_E164, eDIRECTION_CALLED};
    route.m_criteria.SetExpression(uCP_E164, "1001$");
    SRoutingRules stRules;
    stRules.m_routes.AppendRule(std::move(route));
    CCallRouter router;
    router.ReplaceRules(std::move(stRules));

    unsigned uAllocations = 0;
    for (int nPass = 0; nPass < 2; ++nPass) // The first warms the regular expression up.
    {
        CCall call;
        call.GetSrcCallPeer()->SetInterfaceId(gateway);
        call.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_E164, "1001");
        for (unsigned u = 1; u < uProperties; ++u)
        {
            call.GetDstCallPeer()->GetProperties().SetPropertyStr(uCP_FXS_INT1 + u, "text");
        }
        const unsigned uBefore = g_uAllocations;
        router.HandleCall(&call);
        uAllocations = g_uAllocations - uBefore;
    }
    return uAllocations;
}

// Names repeat after 40, so the 100 expressions spread over 40 mappings: n0 to n19 get three each,
// n20 to n39 two. The other three tables get 40 rows each. The route puts Expression before the
// same criterion text, which makes ExpressionCriteria=0([0-9]{4,12})$ in its first row.
static void FillTables(CRoutingUnit& rUnit)
{
    for (int n = 0; n < 100; ++n)
    {
        const std::string strName = "Name=n" + std::to_string(n % 40);
        const std::string strCriteria = "Criteria=" + std::to_string(n) + "([0-9]{4,12})$";
        rUnit.AddRow("MappingExpression", {strName, strCriteria, "Transformation=\\\\1"});
        if (n < 40)
        {
            rUnit.AddRow("Route", {"SourceCriteria=sip-gw", "PropertiesCriteria=CalledE164", "Expression" + strCriteria,
                                   "Destination=fxs-Port1"});
            rUnit.AddRow("MappingType", {strName, "Criteria=CalledE164", "Transformation=CalledE164"});
            rUnit.AddRow("Hunt", {strName, "Destinations=fxs-Port1, fxs-Port2"});
        }
    }
    rUnit.Script("CRout.ApplyConfig");
}

// Medians of many rounds, so that a busy machine plays little part.
static void MeasureWaiting()
{
    CRoutingUnit unit;
    FillTables(unit);
    CSemaphore semCalled(0, 1);
    unit.m_rPort1.m_onSetup = [&] { semCalled.Signal(); };

    std::vector<CClock::duration> vecApplies, vecLongestCalls;
    for (int nRound = 0; nRound < 51; ++nRound)
    {
        std::atomic<bool> bApplied = false;
        // Joined at the end of each round, before bApplied goes out of scope. So only one thread
        // at a time appends to vecApplies, and none does when the medians are taken.
        std::jthread administrator([&] {
            const auto start = CClock::now();
            unit.Script("CRout.ApplyConfig");
            vecApplies.push_back(CClock::now() - start);
            bApplied = true;
        });
        CClock::duration longest{};
        // A call that starts before the apply ends is measured whole. If the apply is done before
        // the first test, the round counts as 0.
        while (!bApplied)
        {
            const auto start = CClock::now();
            // Fits the first route, 0 and then the four digits 1234. That leads to Port1, whose
            // set-up signals the semaphore. Hanging up is not timed.
            unit.m_rGateway.Dial("01234");
            semCalled.Wait();
            longest = std::max(longest, CClock::now() - start);
            unit.m_rGateway.HangUp();
            unit.Heard();
        }
        vecLongestCalls.push_back(longest);
    }

    const auto medianUs = [](auto& rvec) {
        std::ranges::sort(rvec);
        // Of 51 sorted values this is the one at index 25, with 25 on either side.
        return std::chrono::duration<double, std::micro>(rvec[rvec.size() / 2]).count();
    };
    const double dApply = medianUs(vecApplies);
    const double dCall = medianUs(vecLongestCalls);
    std::printf("An apply of full tables takes %.0f us; the slowest set-up meanwhile %.0f us: 1/%.0f of it.\n", dApply,
                dCall, dApply / dCall);
}

int main()
{
    CFrameworkInitializer::Initialize();
    std::printf("Allocations of a routing pass: %u with 5 properties, %u with 40.\n", CountAllocations(5),
                CountAllocations(40));
    MeasureWaiting();
}
