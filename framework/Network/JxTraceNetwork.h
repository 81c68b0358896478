#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Lets the host-name field of trace lines show the unit's address towards the rest of the world.
JxResult InitializeJxTraceNetwork();

} // namespace JxTech
