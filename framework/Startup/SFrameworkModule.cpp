/*
 * Walks a table of modules forwards to bring them up and backwards to take them down.
 */
#include "Startup/SFrameworkModule.h"

#include <ranges>

namespace JxTech
{

JxResult InitializeModules(std::span<const SFrameworkModule> modules)
{
    for (size_t uModule = 0; uModule < modules.size(); ++uModule)
    {
        const JxResult res = modules[uModule].m_pfnInitialize();
        if (JxFailed(res))
        {
            // The failed module itself is not finalized, so it must clean up on its own.
            // m_bEndsFirst plays no part here.
            for (const SFrameworkModule& rstModule : modules.first(uModule) | std::views::reverse)
            {
                rstModule.m_pfnFinalize();
            }
            return res;
        }
    }
    return resS_OK;
}

void FinalizeModules(std::span<const SFrameworkModule> modules)
{
    // Two passes over the same table, each from the end to the beginning.
    for (const bool bEndsFirst : {true, false})
    {
        for (const SFrameworkModule& rstModule : modules | std::views::reverse)
        {
            if (rstModule.m_bEndsFirst == bEndsFirst)
            {
                rstModule.m_pfnFinalize();
            }
        }
    }
}

} // namespace JxTech
