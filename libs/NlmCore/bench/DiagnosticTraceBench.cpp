// What a diagnostic trace costs, filtered out and emitted.

#include "NlmCore/CVornDiagnosticTraces.h"

#include <chrono>
#include <cstdio>

using namespace JxTech;

int main()
{
    constexpr int nCALLS = 10'000'000;
    const auto measure = [] {
        const auto start = std::chrono::steady_clock::now();
        for (int nCall = 0; nCall < nCALLS; ++nCall)
        {
            // Goes through the macro, so the silent run measures the mask test alone and formats
            // nothing.
            VornDiagnosticTrace(ePACKAGE_CDR, eTRACE_INFO, "Call %d released: %s", nCall, "normal clearing");
        }
        return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / nCALLS;
    };
    // Has to come first: the masks are zero until the next line turns the traces on.
    const double dSilent = measure();
    CVornDiagnosticTraces::Instance()->SetDiagnosticTracesEnable(true);
    const double dEmitted = measure();
    // With 400 ns emitted and 0.5 ns silent, the last figure is 1/800.
    printf("emitted %.1f ns, silent %.2f ns: 1/%.0f\n", dEmitted, dSilent, dEmitted / dSilent);
}
