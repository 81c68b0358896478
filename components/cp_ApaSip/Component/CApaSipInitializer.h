#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Brings the modules of the telephony side up before any component starts, and down after the last has stopped.
class CApaSipInitializer
{
public:
    // A module that fails is reported, and the others follow all the same. Answers the result of the last.
    static JxResult Initialize();
    static void Finalize();
};

} // namespace JxTech
