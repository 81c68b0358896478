#pragma once

#include "Cap/IAllocator.h"

#include <new>

namespace JxTech
{

// A stock of free blocks of one size, from which lists, trees and pools take their nodes.
//
// Only Reserve and Reduce touch the memory behind it. Not locked: it belongs to one container.
class CBlockAllocator
{
public:
    // Null: the heap. Blocks are at least as large as a pointer.
    CBlockAllocator(size_t uBlockSize, IAllocator* pParent);
    // The same kind of blocks; free blocks are never shared.
    CBlockAllocator(const CBlockAllocator& rFrom) : CBlockAllocator(rFrom.m_uBlockSize, rFrom.m_pParent) {}
    // Takes the free blocks too.
    CBlockAllocator(CBlockAllocator&& rFrom) noexcept : CBlockAllocator(rFrom.m_uBlockSize, rFrom.m_pParent)
    {
        Swap(rFrom);
    }
    ~CBlockAllocator() { Reduce(0); }
    CBlockAllocator& operator=(const CBlockAllocator&) = delete;

    void Swap(CBlockAllocator& rOther) noexcept;

    // Makes sure that uCount blocks are free; else nothing changes.
    bool Reserve(size_t uCount);
    // Gives free blocks back until at most uCount remain.
    void Reduce(size_t uCount);

    // Null when no block is free: reserve first.
    void* Allocate()
    {
        SBlock* pBlock = m_pFirst;
        if (pBlock != nullptr)
        {
            m_pFirst = pBlock->m_pNext;
            --m_uFreeCount;
        }
        return pBlock;
    }
    void Free(void* pBlock)
    {
        if (pBlock != nullptr)
        {
            m_pFirst = new (pBlock) SBlock{m_pFirst};
            ++m_uFreeCount;
        }
    }

    size_t GetFreeCount() const { return m_uFreeCount; }
    size_t GetBlockSize() const { return m_uBlockSize; }
    IAllocator* GetParent() const { return m_pParent; }

private:
    struct SBlock
    {
        SBlock* m_pNext;
    };

    void FreeChain(SBlock* pFirst, size_t uCount);

    SBlock* m_pFirst = nullptr;
    size_t m_uFreeCount = 0;
    size_t m_uBlockSize;
    IAllocator* m_pParent;
};

} // namespace JxTech
