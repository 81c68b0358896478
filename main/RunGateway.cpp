#include "main/RunGateway.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Component/CApaSipInitializer.h"
#include "ConfBase/FormerSettings.h"
#include "Csb/CCsbInfo.h"
#include "Csb/VornStorage.h"
#include "GeneratedDefs/MixMib.h"
#include "Mikey/CMikeyInitializer.h"
#include "Mix/CMixInitializer.h"
#include "SdpParser/CSdpParserInitializer.h"
#include "SipStartup/CSipStackInitializer.h"
#include "Startup/CFrameworkInitializer.h"
#include "Startup/SFrameworkModule.h"
#include "cp_Cwmp/CCwmpComponent.h"
#include "cp_Scm/CScmComponent.h"
#include "hwc_MbPlk/CMbPlk.h"
#include "main/CVornSystemManager.h"
#include "main/Components.h"
#include "platform/Root.h"

#include <csignal>
#include <cstdio>
#include <ctime>
#include <fcntl.h>
#include <malloc.h>
#include <ranges>
#include <sys/file.h>

namespace JxTech
{

namespace
{

// Two gateways on one played board would overwrite each other's settings. The process keeps it to its end.
bool TakeBoard()
{
    const int nFolder = open(GetRoot().c_str(), O_RDONLY | O_CLOEXEC);
    return nFolder == -1 || flock(nFolder, LOCK_EX | LOCK_NB) == 0;
}

// SIGINT waits until somebody listens to it; all threads inherit that.
void HoldBackSigint()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

// The C library would give nearly every thread a heap of its own, which keeps about the most that was ever needed
// there: with each restart of a service the process would grow. Large blocks go back to the system, not to a heap.
void BoundHeaps()
{
    mallopt(M_ARENA_MAX, 2);
    mallopt(M_MMAP_THRESHOLD, 128 * 1024);
}

void PrintBanner()
{
    printf("\n"
           "*******************************************************\n"
           "****************  VORN application Rvn  ***************\n"
           "*******************************************************\n"
           "  Version: %s\n"
           "  Build date: Sep 19 2012\n"
           "  Build options: Release \n"
           "*******************************************************\n"
           "**************       Booting up!         **************\n"
           "*******************************************************\n",
           CCsbInfo::szVERSION);
}

// Each stands on those above it, and all on the framework.
constexpr SFrameworkModule ms_astLIBRARIES[] = {
    {&CSipStackInitializer::Initialize, &CSipStackInitializer::Finalize},
    {&CSdpParserInitializer::Initialize, &CSdpParserInitializer::Finalize},
    {[] { return CMixInitializer::Initialize(g_stMixMib); }, &CMixInitializer::Finalize},
    {&CMikeyInitializer::Initialize, &CMikeyInitializer::Finalize},
    {&CApaSipInitializer::Initialize, &CApaSipInitializer::Finalize},
    {&CCwmpInitializer::Initialize, &CCwmpInitializer::Finalize},
};

void InitializeLibraries()
{
    // What fails is reported, and the rest of the unit starts.
    const JxResult resFramework = CFrameworkInitializer::Initialize();
    JX_ASSERT(JxSucceeded(resFramework));
    JxTraceRegisterNode(&g_stTraceRoot, &g_stAllTracesNode, "All");
    JxTraceEnableField(eTRACE_FIELD_TIME);
    JxTraceEnableField(eTRACE_FIELD_THREAD);
    JxTraceEnableField(eTRACE_FIELD_PROCESS);
    for (const SFrameworkModule& rstLibrary : ms_astLIBRARIES)
    {
        const JxResult res = rstLibrary.m_pfnInitialize();
        JX_ASSERT(JxSucceeded(res));
    }
    CCsbInfo::Initialize("");
    InitializeVornStorage(true, false);
}

void FinalizeLibraries()
{
    CCsbInfo::Finalize();
    for (const SFrameworkModule& rstLibrary : ms_astLIBRARIES | std::views::reverse)
    {
        rstLibrary.m_pfnFinalize();
    }
    // The framework stays up: the process's own threads run to the end.
}

// Assertions always show; the libraries only tell what nobody can do without.
void SetTraceFilter()
{
    JxTraceDisableNode("/", true);
    JxTraceDisableNodeLevel("/", uJX_TRACE_ALL_LEVELS, true);

    struct SNode
    {
        const char* m_pszPath;
        uint32_t m_uMaxLevel;
    };
    for (const SNode& rst : {SNode{"/Assert", uJX_TRACE_ALL_LEVELS}, SNode{"/Framework", 1}, SNode{"/All", 8}})
    {
        JxTraceEnableNode(rst.m_pszPath, false);
        JxTraceEnableNodeMaxLevels(rst.m_pszPath, rst.m_uMaxLevel, false);
    }
}

} // namespace

int RunGateway(std::unique_ptr<ICompanion> (*pfnCreateCompanion)())
{
    const std::string strObstacle = FindStartObstacle();
    if (!strObstacle.empty())
    {
        fprintf(stderr, "Not started: %s.\n", strObstacle.c_str());
        return 1;
    }
    if (!TakeBoard())
    {
        fprintf(stderr, "Not started: another gateway runs on the board in %s.\n", GetRoot().c_str());
        return 1;
    }

    HoldBackSigint();
    BoundHeaps();
    // A supervisor on a pipe reads line by line.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    tzset(); // Or the first thread that asks for a time would do it, while another changes the zone.
    PrintBanner();
    InitializeLibraries();
    SetTraceFilter();
    VornCompleteFactorySettings();
    BringBackFormerSettings();

    {
        const std::unique_ptr<ICompanion> upCompanion = pfnCreateCompanion != nullptr ? pfnCreateCompanion() : nullptr;
        CVornSystemManager systemManager;
        systemManager.GetDcmCore().AttachHwComponent(new CMbPlk);
        RegisterComponents(systemManager.GetPcmCore());
        systemManager.Run(new CScmComponent);
    }

    puts("******************************************************\n"
         "**************    Shutdown completed    **************\n"
         "******************************************************");
    FinalizeLibraries();
    return 0;
}

} // namespace JxTech
