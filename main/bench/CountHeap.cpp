// Counts the heap blocks of the program into which it is preloaded, and their bytes. bench.py builds it and reads the
// counts.

#include <atomic>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <malloc.h>

// The asm label gives the symbol a fixed, unmangled name by which it can be found from outside.
// Static storage begins at zero, so blocks taken before main count too.
struct
{
    std::atomic<int64_t> m_nTaken;
    std::atomic<int64_t> m_nGivenBack;
    std::atomic<int64_t> m_nBytes; // Of the live ones.
} static ms_stBlocks asm("heap_blocks");

static void* Count(void* pvBlock)
{
    // A null block changes nothing, as its usable size is 0. The usable size may exceed the one
    // asked for; Discount uses the same measure, so both cancel out.
    ms_stBlocks.m_nTaken += pvBlock != nullptr;
    ms_stBlocks.m_nBytes += malloc_usable_size(pvBlock);
    return pvBlock;
}

static void Discount(void* pvBlock)
{
    // Has to run before the block is freed, because its size is read from the block itself.
    ms_stBlocks.m_nGivenBack += pvBlock != nullptr;
    ms_stBlocks.m_nBytes -= malloc_usable_size(pvBlock);
}

extern "C"
{

    // The C library's own entry points: calling malloc from the malloc below would never end.
    void* __libc_malloc(size_t uSize);
    void* __libc_calloc(size_t uCount, size_t uSize);
    void* __libc_realloc(void* pvBlock, size_t uSize);
    void* __libc_memalign(size_t uAlignment, size_t uSize);
    void __libc_free(void* pvBlock);

    void* malloc(size_t uSize)
    {
        return Count(__libc_malloc(uSize));
    }

    void* calloc(size_t uCount, size_t uSize)
    {
        return Count(__libc_calloc(uCount, uSize));
    }

    void* realloc(void* pvBlock, size_t uSize)
    {
        // A resize counts as one block given back and one taken, even if the block stays where it
        // is.
        Discount(pvBlock);
        return Count(__libc_realloc(pvBlock, uSize));
    }

    void* aligned_alloc(size_t uAlignment, size_t uSize)
    {
        return Count(__libc_memalign(uAlignment, uSize));
    }

    int posix_memalign(void** ppvBlock, size_t uAlignment, size_t uSize)
    {
        *ppvBlock = aligned_alloc(uAlignment, uSize);
        return *ppvBlock != nullptr ? 0 : ENOMEM;
    }

    void free(void* pvBlock)
    {
        Discount(pvBlock);
        __libc_free(pvBlock);
    }
}
