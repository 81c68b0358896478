#pragma once

#include "Basic/Result.h"

#include <span>

namespace JxTech
{

// A module as the start-up sees it.
struct SFrameworkModule
{
    JxResult (*m_pfnInitialize)();
    void (*m_pfnFinalize)();
    // Its threads use the other modules, so it ends before them, whatever its place.
    bool m_bEndsFirst = false;
};

// Brings the modules up in order. When one fails, those before it are taken down and its result is answered.
JxResult InitializeModules(std::span<const SFrameworkModule> modules);

void FinalizeModules(std::span<const SFrameworkModule> modules);

} // namespace JxTech
