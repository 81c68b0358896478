// fxs-event-cost: how often the thread "FxsInterface" allocates for an event of a conversation, with the traces off.
// One that climbs to the root must cost nothing; a key no more than its message and the text in it.

#include "../test/CPhoneBench.h"
#include "Basic/testing/CountAllocations.h"
#include "Startup/CFrameworkInitializer.h"

int main()
{
    using namespace JxTech;
    CFrameworkInitializer::Initialize();

    CPhoneBench bench("");
    bench.Play("A calls, lift, keys 11");
    const auto count = [&](const std::function<void()>& deed) {
        unsigned uAllocations = 0;
        bench.Play("wait 0"); // Empties the transcript.
        bench.Run([] { g_uAllocations = 0; });
        bench.Run(deed);
        bench.Run([&] { uAllocations = g_uAllocations; });
        return uAllocations;
    };

    auto pKey = std::make_unique<CCallMessageInfoDtmf>("1");
    const unsigned uOfTheBench = count([&] {
        CFxsInterfaceContext& rLine = bench.GetContext();
        rLine.m_spCallInterface->CallMessage(rLine.m_calls.GetCall(CCallsStates::eACTIVE, 0), std::move(pKey));
    });
    const unsigned uKey = count([&] { bench.GetPhone().DtmfDetectA(0, '1'); }) - uOfTheBench;
    const unsigned uClimbing = count([&] { bench.GetPhone().DtmfTerminatedA(0, '1'); });

    printf("allocations: %u for a key, %u for an event that climbs to the root\n", uKey, uClimbing);
    return uKey <= 2 && uClimbing == 0 ? 0 : 1;
}
