#include "CAllocationCount.h"

#include <cstddef>

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(size_t uSize);

extern "C" void* malloc(size_t uSize)
{
    ++JxTech::CAllocationCount::ms_uTotal;
    return __libc_malloc(uSize);
}
#endif
