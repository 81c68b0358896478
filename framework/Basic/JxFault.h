#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Traces a fatal signal with the call stack, then lets it take the course it had before: as a rule the
// process ends by it. Also blocks SIGPIPE for the calling thread and those it starts.
JxResult InitializeJxFault();
void FinalizeJxFault();

} // namespace JxTech
