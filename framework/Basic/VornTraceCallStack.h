#pragma once

namespace JxTech
{

// Traces the calling thread's stack, or that of a signal context with its registers, at level 1 on "/All".
//
// With a signal context nothing is allocated, as the heap may be what broke.
void VornTraceCallStackFormatAndTrace(void* pSignalContext);

} // namespace JxTech
