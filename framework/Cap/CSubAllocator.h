#pragma once

#include "Cap/IAllocator.h"

#include <cstdlib>

namespace JxTech
{

// Single areas from the heap, for vectors; it makes no chains.
class CSubAllocator : public IAllocator
{
public:
    void* Allocate(size_t uCount, size_t uBlockSize, void** ppLast) override
    {
        return uCount == 1 && ppLast == nullptr ? std::malloc(uBlockSize) : nullptr;
    }
    void Free(void* pFirst, size_t /*uSize*/) override { std::free(pFirst); }
};

} // namespace JxTech
