#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Brings the SIP stack's classes up and down, with the framework below them.
//
// The calls are counted: the first Initialize and the last Finalize act. Both belong to the main thread, while there are
// no objects of the stack.
class CSipStackInitializer
{
public:
    // A failure leaves nothing up.
    static JxResult Initialize();
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
    static inline unsigned ms_uModulesInitCount = 0;
};

} // namespace JxTech
