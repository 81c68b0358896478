// What a trace call costs, silent and emitted.

#include "Basic/JxTrace.h"

#include <chrono>
#include <cstdio>

using namespace JxTech;

int main()
{
    constexpr int nCALLS = 2'000'000;
    static SJxTraceNode s_stNode;
    InitializeJxTrace();
    JxTraceRegisterNode(&g_stTraceRoot, &s_stNode, "Node");
    // Takes the lines and drops them, so that the emitted figure covers formatting and the handler
    // call but no write to standard output.
    JxTraceSetOutputHandler([](uint32_t, const void*, const char*, size_t) {});

    const auto measure = [] {
        const auto start = std::chrono::steady_clock::now();
        for (int nCall = 0; nCall < nCALLS; ++nCall)
        {
            JxTrace2(nullptr, s_stNode, "CBench(%p)::Measure-ERROR: (%x) \"%s\"", &s_stNode, nCall, "text");
        }
        // The whole time over the number of calls gives nanoseconds a call: 400 ms over 2,000,000
        // calls is 200 ns.
        return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() / nCALLS;
    };
    const double dEmitted = measure();
    JxTraceDisableNode("/Node", false);
    const double dSilent = measure();
    printf("emitted %.1f ns, silent %.2f ns: 1/%.0f\n", dEmitted, dSilent, dEmitted / dSilent);
}
