#pragma once

#include "Architecture/CTransition.h"

namespace JxTech
{

// The names under which the container library offers the hierarchical state machine.
using CFsmBaseState = CState;
using CFsmBaseTransition = CTransition;

} // namespace JxTech
