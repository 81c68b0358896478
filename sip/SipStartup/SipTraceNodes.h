#pragma once

#include "Basic/JxTrace.h"

namespace JxTech
{

inline SJxTraceNode g_stSipStack;

// The tree of the stack's trace nodes, "/SipStack".
void RegisterSipTraceNodes();
void UnregisterSipTraceNodes();

} // namespace JxTech
