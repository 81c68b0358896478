/*
 * Starts the framework, the trace nodes and CMixManager in this order, and takes them down in
 * reverse when the last user leaves.
 */
#include "Mix/CMixInitializer.h"

#include "Mix/CMixManager.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

JxResult CMixInitializer::Initialize(const SMixMibDescription& rstDescription)
{
    // A nested call only counts; its description is not looked at.
    if (ms_uInitializationCount++ != 0)
    {
        return resS_OK;
    }
    JxResult res = CFrameworkInitializer::Initialize();
    if (JxFailed(res))
    {
        // Nothing is up yet, so the count is cleared directly instead of through Finalize.
        ms_uInitializationCount = 0;
        return res;
    }
    JxTraceRegisterNode(&g_stTraceRoot, &g_stMix, "Mix");
    JxTraceRegisterNode(&g_stMix, &g_stMixPersistenceManager, "PersistenceManager");
    JxTraceRegisterNode(&g_stMix, &g_stMixMix, "Mix");
    JxTraceRegisterNode(&g_stMixMix, &g_stMixMixCMixManager, "CMixManager");
    JxTraceRegisterNode(&g_stMixMix, &g_stMixMixCMixMibInformation, "CMixMibInformation");
    JxTraceRegisterNode(&g_stMixPersistenceManager, &g_stMixPersistenceManagerCPersistenceManager,
                        "CPersistenceManager");

    res = CMixManager::Create(rstDescription);
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stMix, "CMixInitializer(static)::Initialize-ERROR: Failed to initialize module: \"%s\"",
                 "CMixManager");
        // The count is 1 here, so this takes everything down. CMixManager::Destroy thus also runs
        // after a failed Create.
        Finalize();
    }
    return res;
}

void CMixInitializer::Finalize()
{
    // At a count of zero the second half is not evaluated, which keeps the unsigned count from
    // wrapping.
    if (!JX_ASSERT(ms_uInitializationCount != 0) || --ms_uInitializationCount != 0)
    {
        return;
    }
    CMixManager::Destroy();
    JxTraceUnregisterNode(&g_stTraceRoot, &g_stMix);
    CFrameworkInitializer::Finalize();
}

} // namespace JxTech
