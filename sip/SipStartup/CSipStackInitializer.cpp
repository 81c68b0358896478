#include "SipStartup/CSipStackInitializer.h"

#include "SipStartup/SipModules.h"

#include <ranges>

namespace JxTech
{

JxResult CSipStackInitializer::InitializeModules(std::span<const SSipModule> modules)
{
    for (size_t u = 0; u < modules.size(); ++u)
    {
        const JxResult res = modules[u].m_pfnInitialize != nullptr ? modules[u].m_pfnInitialize() : resS_OK;
        if (JxFailed(res))
        {
            JxTrace2(nullptr, g_stSipStack,
                     "CSipStackInitializer(static)::Initialize-ERROR: Failed to initialize module: \"%s\"",
                     modules[u].m_pszName);
            FinalizeModules(modules.first(u));
            return res;
        }
    }
    return resS_OK;
}

void CSipStackInitializer::FinalizeModules(std::span<const SSipModule> modules)
{
    for (const SSipModule& rstModule : modules | std::views::reverse)
    {
        if (rstModule.m_pfnFinalize != nullptr)
        {
            rstModule.m_pfnFinalize();
        }
    }
}

JxResult CSipStackInitializer::Initialize()
{
    if (ms_uInitializationCount == 0)
    {
        const JxResult res = InitializeModules(g_astSIP_MODULES);
        JxSetDefaultHeaderOrder();
        if (JxFailed(res))
        {
            return res;
        }
    }
    ++ms_uInitializationCount;
    return resS_OK;
}

void CSipStackInitializer::Finalize()
{
    if (ms_uInitializationCount != 0 && --ms_uInitializationCount == 0)
    {
        FinalizeModules(g_astSIP_MODULES);
    }
}

} // namespace JxTech
