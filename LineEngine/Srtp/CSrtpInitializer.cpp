/*
 * Registers CSrtp on top of the framework, which is started before it and finalized after it.
 */
#include "Srtp/CSrtpInitializer.h"

#include "Srtp/CSrtp.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

JxResult CSrtpInitializer::Initialize()
{
    if (ms_uInitializationCount == 0)
    {
        if (const JxResult res = CFrameworkInitializer::Initialize(); JxFailed(res))
        {
            return res;
        }
        if (const JxResult res = CSrtp::InitializeCSrtp(); JxFailed(res))
        {
            // Undoes the framework's start. The count is still 0, so a failed call needs no
            // Finalize.
            CFrameworkInitializer::Finalize();
            return res;
        }
    }
    ++ms_uInitializationCount;
    return resS_OK;
}

void CSrtpInitializer::Finalize()
{
    if (ms_uInitializationCount > 0 && --ms_uInitializationCount == 0)
    {
        CSrtp::FinalizeCSrtp();
        CFrameworkInitializer::Finalize();
    }
}

} // namespace JxTech
