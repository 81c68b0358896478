#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Brings the whole framework up and down for every library that stands on it.
//
// The calls are counted: the first Initialize and the last Finalize act. Both belong to the main thread,
// while no other threads run.
class CFrameworkInitializer
{
public:
    // A failure leaves nothing up.
    static JxResult Initialize();
    // Waits until every thread of the framework has ended.
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
