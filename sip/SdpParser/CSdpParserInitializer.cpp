/*
 * Counts its callers: the first Initialize() brings up MIKEY and hangs the trace node into the
 * tree, the last Finalize() undoes both in reverse order.
 */
#include "SdpParser/CSdpParserInitializer.h"

#include "Basic/JxTrace.h"
#include "Mikey/CMikeyInitializer.h"

namespace JxTech
{

namespace
{

SJxTraceNode g_stSdpParser;

} // namespace

JxResult CSdpParserInitializer::Initialize()
{
    if (ms_uInitializationCount == 0)
    {
        if (const JxResult res = CMikeyInitializer::Initialize(); JxFailed(res))
        {
            // The count is still 0 here, so a later call tries again.
            return res;
        }
        JxTraceRegisterNode(&g_stTraceRoot, &g_stSdpParser, "SdpParser");
    }
    ++ms_uInitializationCount;
    return resS_OK;
}

void CSdpParserInitializer::Finalize()
{
    // A call too many finds 0 and stops there; decrementing first would wrap the unsigned count.
    if (ms_uInitializationCount != 0 && --ms_uInitializationCount == 0)
    {
        JxTraceUnregisterNode(&g_stTraceRoot, &g_stSdpParser);
        CMikeyInitializer::Finalize();
    }
}

} // namespace JxTech
