#pragma once

// All memory of the kit: an area that is only ever taken from, and blocks of four sizes. Any thread may use both.

#include "DimOs/Spy.h"

#include <memory>
#include <type_traits>

namespace JxTech
{

// Takes the two areas from the heap, in place of any that were there, and forgets all queues.
void gg_mem_init(size_t uPermanentSize);
void gg_mem_release();

// Zeroed and aligned to 8; null when the area is used up. The trace channel says who asks.
void* gg_permanent_malloc_id(size_t uLength, int nChannel);

inline constexpr size_t uSMALLEST_BLOCK = 52;

// Zeroed and aligned to 8. Null when no block that fits and is no larger than uLargestBlock is free.
void* gg_malloc(size_t uLength, size_t uLargestBlock = SIZE_MAX);
void gg_free(void* pBlock);

size_t gg_blocks_in_use();

// The console command "memstat".
void gg_memstat();

struct SGgFree
{
    void operator()(void* pBlock) const { gg_free(pBlock); }
};

template <class T>
using CGgPtr = std::unique_ptr<T, SGgFree>;

// A copy in a block of the kit, or null.
template <class T>
requires std::is_trivially_copyable_v<T> CGgPtr<T> GgNew(const T& rValue, size_t uLargestBlock = SIZE_MAX)
{
    void* pBlock = gg_malloc(sizeof(T), uLargestBlock);
    return CGgPtr<T>(pBlock != nullptr ? new (pBlock) T(rValue) : nullptr);
}

// Records that live as long as the kit. Without room the process ends with the code and the text.
template <class T>
requires std::is_trivially_destructible_v<T> std::span<T> GgPermanent(
    size_t uCount, uint32_t uFatalCode, const char* pszFatal,
    std::source_location where = std::source_location::current())
{
    T* pRecords = static_cast<T*>(gg_permanent_malloc_id(uCount * sizeof(T), SPY_DIM));
    if (pRecords == nullptr)
    {
        gg_fatal_error(uFatalCode, pszFatal, where);
    }
    std::uninitialized_value_construct_n(pRecords, uCount);
    return {pRecords, uCount};
}

} // namespace JxTech
