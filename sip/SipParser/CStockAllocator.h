/*
 * Lets a vector take its usual block from a per-thread stock and all other sizes from malloc.
 */
#pragma once

#include "Cap/CThreadStock.h"

#include <vector>

namespace JxTech
{

// Gives a vector that reserves room for uUSUAL elements its memory from the thread's stock.
template <typename TElement, size_t uUSUAL>
class CStockAllocator
{
public:
    using value_type = TElement;
    // Has to be spelled out: the standard library derives it only for templates whose parameters
    // are all types, and uUSUAL is a value.
    template <typename TOther>
    struct rebind
    {
        using other = CStockAllocator<TOther, uUSUAL>;
    };

    TElement* allocate(size_t uCount)
    {
        void* p = uCount == uUSUAL ? Stock::Allocate() : std::malloc(uCount * sizeof(TElement));
        return p != nullptr ? static_cast<TElement*>(p) : throw std::bad_alloc();
    }
    // The count alone tells where the block came from, so it must equal the one given to allocate,
    // as std::vector guarantees.
    void deallocate(TElement* p, size_t uCount) noexcept { uCount == uUSUAL ? Stock::Free(p) : std::free(p); }
    bool operator==(const CStockAllocator&) const = default;

private:
    using Stock = CThreadStock<uUSUAL * sizeof(TElement)>;
};

template <typename TElement, size_t uUSUAL>
using CStockedVector = std::vector<TElement, CStockAllocator<TElement, uUSUAL>>;

} // namespace JxTech
