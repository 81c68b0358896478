#pragma once

#include "Basic/Result.h"

#include <cstdarg>

namespace JxTech
{

using JxEventHandler = void (*)(void* pOpaque, unsigned uEvent, va_list arguments);

// Handlers are called in the order in which they were added, under one recursive lock. The same pair of
// handler and opaque pointer is held once.
void JxEventNotifierAddHandler(JxEventHandler pfn, void* pOpaque);
void JxEventNotifierRemoveHandler(JxEventHandler pfn, void* pOpaque);

// Calls every handler with the event and the arguments that follow it.
void JxEventNotify(unsigned uEvent, ...);

JxResult InitializeJxEventNotifier();
void FinalizeJxEventNotifier();

} // namespace JxTech
