/*
 * Counts users: the first Initialize starts the framework and registers the trace node, and the
 * Finalize that returns the count to 0 undoes both in reverse order.
 */
#include "Mikey/CMikeyInitializer.h"

#include "Basic/JxAssert.h"
#include "Mikey/MikeyResults.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

JxResult CMikeyInitializer::Initialize()
{
    if (ms_uInitializationCount == 0)
    {
        // A failure leaves the count at 0, so the next call tries again.
        if (const JxResult res = CFrameworkInitializer::Initialize(); JxFailed(res))
        {
            return res;
        }
        JxTraceRegisterNode(&g_stTraceRoot, &g_stMikey, "Mikey");
    }
    ++ms_uInitializationCount;
    return resS_OK;
}

void CMikeyInitializer::Finalize()
{
    if (JX_ASSERT(ms_uInitializationCount != 0) && --ms_uInitializationCount == 0)
    {
        JxTraceUnregisterNode(&g_stTraceRoot, &g_stMikey);
        CFrameworkInitializer::Finalize();
    }
}

} // namespace JxTech
