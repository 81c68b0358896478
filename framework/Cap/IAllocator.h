#pragma once

#include <cstddef>
#include <cstdlib>

namespace JxTech
{

// Where containers and block allocators take their memory from when it is not the heap.
//
// Blocks travel in chains: the first word of a block points to the next one, null in the last.
class IAllocator
{
public:
    // A chain of uCount blocks, or null. ppLast, when given, receives the last block.
    virtual void* Allocate(size_t uCount, size_t uBlockSize, void** ppLast) = 0;

    // uSize is the count of blocks in the chain, or the size in bytes of a single area.
    virtual void Free(void* pFirst, size_t uSize) = 0;

    virtual ~IAllocator() = default;
};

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
