#pragma once

#include "SipCore/SSipModule.h"

#include <span>

namespace JxTech
{

// Brings the SIP stack's classes up and down, with the framework below them.
//
// The calls are counted: the first Initialize and the last Finalize act. Both belong to the main thread, while there
// are no objects of the stack.
class CSipStackInitializer
{
public:
    // A failure leaves nothing up.
    static JxResult Initialize();
    static void Finalize();

    // In their order. When one fails, those before it go again, and its result is answered.
    static JxResult InitializeModules(std::span<const SSipModule> modules);
    static void FinalizeModules(std::span<const SSipModule> modules); // The last one first.

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
