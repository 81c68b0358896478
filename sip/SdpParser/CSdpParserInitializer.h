#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Brings the library up and down, with MIKEY and the framework under it. Counted; for the main thread.
class CSdpParserInitializer
{
public:
    static JxResult Initialize();
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
