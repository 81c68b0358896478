#pragma once

#include <cstddef>

// How often this thread has taken from the heap. It takes the place of malloc, so only one file of a program includes
// it. The sanitizers have a malloc of their own: under them nothing is counted.
inline constinit thread_local unsigned g_uAllocations = 0;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(size_t uSize);

extern "C" void* malloc(size_t uSize) noexcept
{
    ++g_uAllocations;
    return __libc_malloc(uSize);
}
#endif
