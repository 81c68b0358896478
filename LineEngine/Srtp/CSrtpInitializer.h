#pragma once

#include "Basic/Result.h"

namespace JxTech
{

// Makes the class CSrtp known. The calls are counted: the first Initialize and the last Finalize act.
class CSrtpInitializer
{
public:
    static JxResult Initialize();
    static void Finalize();

private:
    static inline unsigned ms_uInitializationCount = 0;
};

} // namespace JxTech
