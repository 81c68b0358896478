#pragma once

#include <cstddef>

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

} // namespace JxTech
