#include "Basic/JxFault.h"

#include "Basic/FrameworkTraceNodes.h"

#include <csignal>
#include <cstdlib>
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

using namespace JxTech;

// Not in a namespace of their own: a crash report finds the names of what is visible.
[[gnu::noinline]] void WriteWhereNothingIs()
{
    volatile int* volatile pnNowhere = reinterpret_cast<int*>(16);
    *pnNowhere = 1;
    asm("");
}

[[gnu::noinline]] void CallWhereNothingIs()
{
    void (*volatile pfnNowhere)() = nullptr;
    pfnNowhere();
    asm("");
}

// The allocator notices while it holds its lock: whoever allocates from there on hangs.
[[gnu::noinline]] void BreakTheHeap()
{
    std::thread([] {}).join(); // Alone, a thread takes no lock.
    constexpr size_t uFROM_THE_TOP = 100'000;
    volatile size_t* puBlock = static_cast<size_t*>(malloc(uFROM_THE_TOP));
    puBlock[malloc_usable_size(const_cast<size_t*>(puBlock)) / sizeof(size_t)] = ~size_t(0) & ~size_t(7);
    puBlock = static_cast<size_t*>(malloc(uFROM_THE_TOP));
    *puBlock = 0;
}

namespace
{

struct SReport
{
    int m_nSignal;
    std::string m_strLines;
};

// Lets a child process crash with its standard output in a file.
SReport Crash(void (*pfnCrash)())
{
    FILE* pFile = tmpfile();
    const pid_t nChild = fork();
    if (nChild == 0)
    {
        constexpr unsigned uLIMIT_SECONDS = 20;
        alarm(uLIMIT_SECONDS);
        for (const int nSignal : {SIGSEGV, SIGABRT})
        {
            signal(nSignal, SIG_DFL); // A sanitizer may have its own.
        }
        dup2(fileno(pFile), STDOUT_FILENO);
        InitializeJxTrace();
        JxTraceRegisterNode(&g_stTraceRoot, &g_stFramework, "Framework");
        JxTraceRegisterNode(&g_stTraceRoot, &g_stAllTracesNode, "All");
        InitializeJxFault();
        pfnCrash();
        _exit(0);
    }
    int nStatus = 0;
    waitpid(nChild, &nStatus, 0);

    SReport stReport = {WIFSIGNALED(nStatus) ? WTERMSIG(nStatus) : 0, {}};
    rewind(pFile);
    char acBuffer[4096];
    while (const size_t uRead = fread(acBuffer, 1, sizeof(acBuffer), pFile))
    {
        stReport.m_strLines.append(acBuffer, uRead);
    }
    fclose(pFile);
    return stReport;
}

void ExpectReport(void (*pfnCrash)(), int nSignal, const char* pszFunction)
{
    const SReport stReport = Crash(pfnCrash);
    EXPECT_EQ(stReport.m_nSignal, nSignal);
    for (const std::string& rstrPart : {"Signal " + std::to_string(nSignal) + " received", std::string(pszFunction),
                                        std::string("GPR00-07: "), std::string("End dumping call stack")})
    {
        EXPECT_NE(stReport.m_strLines.find(rstrPart), std::string::npos) << rstrPart << " is missing in\n"
                                                                         << stReport.m_strLines;
    }
}

TEST(JxFault, ReportsAWriteToNowhereAndEndsTheProcess)
{
    ExpectReport(WriteWhereNothingIs, SIGSEGV, "WriteWhereNothingIs");
}

TEST(JxFault, NamesTheCallerOfACallToNowhere)
{
    ExpectReport(CallWhereNothingIs, SIGSEGV, "CallWhereNothingIs");
}

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
TEST(JxFault, ReportsABrokenHeapWithoutTheHeap)
{
#ifdef __mips__ // There the C library does not say who has called this.
    ExpectReport(BreakTheHeap, SIGABRT, "abort");
#else
    ExpectReport(BreakTheHeap, SIGABRT, "BreakTheHeap");
#endif
}
#endif

#if !defined(__SANITIZE_THREAD__) // It holds all signals back while one is handled.
TEST(JxFault, EndsTheProcessWhateverTheReportWaitsFor)
{
    const SReport stReport = Crash([] {
        alarm(0); // The limit of the test itself would end it too.
        JxTraceSetOutputHandler([](uint32_t, const void*, const char*, size_t) {
            for (;;)
            {
                pause();
            }
        });
        abort();
    });
    EXPECT_EQ(stReport.m_nSignal, SIGALRM);
}
#endif

TEST(JxFault, OutlivesASignalThatItWasStartedToIgnore)
{
    const SReport stReport = Crash([] {
        FinalizeJxFault();
        signal(SIGQUIT, SIG_IGN);
        InitializeJxFault();
        raise(SIGQUIT);
        if (alarm(0) != 0)
        {
            raise(SIGALRM); // It would have come.
        }
    });
    EXPECT_EQ(stReport.m_nSignal, 0);
    EXPECT_NE(stReport.m_strLines.find("Signal 3 received"), std::string::npos) << stReport.m_strLines;
}

TEST(JxFault, GivesTheSignalsBack)
{
    struct sigaction stFormer;
    struct sigaction stLater;
    sigaction(SIGQUIT, nullptr, &stFormer);
    InitializeJxFault();
    FinalizeJxFault();
    sigaction(SIGQUIT, nullptr, &stLater);
    EXPECT_EQ(stLater.sa_handler, stFormer.sa_handler);
}

} // namespace
