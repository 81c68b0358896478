#include "main/Components.h"
#include "main/CVornSystemManager.h"

#include "Csb/VornStorage.h"
#include "GeneratedDefs/MixMib.h"
#include "Mix/CMixInitializer.h"
#include "Startup/CFrameworkInitializer.h"
#include "cp_Scm/CScmComponent.h"
#include "hwc_MbPlk/CMbPlk.h"
#include "platform/Root.h"

#include <csignal>
#include <cstdio>

using namespace JxTech;

namespace
{

// SIGINT waits until somebody listens to it; all threads inherit that.
void HoldBackSigint()
{
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

void PrintBanner()
{
    puts("\n"
         "*******************************************************\n"
         "****************  VORN application Rvn  ***************\n"
         "*******************************************************\n"
         "  Version: 2.0.23.358\n"
         "  Build date: Sep 19 2012\n"
         "  Build options: Release \n"
         "*******************************************************\n"
         "**************       Booting up!         **************\n"
         "*******************************************************");
}

void InitializeLibraries()
{
    // What fails is reported, and the rest of the unit starts.
    const JxResult resFramework = CFrameworkInitializer::Initialize();
    JX_ASSERT(JxSucceeded(resFramework));
    JxTraceEnableField(eTRACE_FIELD_TIME);
    JxTraceEnableField(eTRACE_FIELD_THREAD);
    JxTraceEnableField(eTRACE_FIELD_PROCESS);
    const JxResult resMix = CMixInitializer::Initialize(g_stMixMib);
    JX_ASSERT(JxSucceeded(resMix));
    InitializeVornStorage(true, false);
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

int main()
{
    const std::string strObstacle = FindStartObstacle();
    if (!strObstacle.empty())
    {
        fprintf(stderr, "Not started: %s.\n", strObstacle.c_str());
        return 1;
    }

    HoldBackSigint();
    // A supervisor on a pipe reads line by line.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    PrintBanner();
    InitializeLibraries();
    SetTraceFilter();

    {
        CVornSystemManager systemManager;
        systemManager.GetDcmCore().AttachHwComponent(new CMbPlk);
        RegisterComponents(systemManager.GetPcmCore());
        systemManager.Run(new CScmComponent);
    }

    puts("******************************************************\n"
         "**************    Shutdown completed    **************\n"
         "******************************************************");
    CMixInitializer::Finalize();
    // The framework stays up: the process's own threads run to the end.
}
