#pragma once

#include "Basic/Result.h"
#include "Cap/CBlockAllocator.h"

namespace JxTech
{

// The nodes of a list or a tree: those in use and the free ones that make up its spare capacity.
class CNodeStock
{
public:
    unsigned GetCapacity() const { return m_uTaken + static_cast<unsigned>(m_nodes.GetFreeCount()); }
    JxResult ReserveCapacity(unsigned uCapacity) { return Reserve(uCapacity); }
    // Never below what is in use.
    JxResult ReduceCapacity(unsigned uCapacity);

    // While locked (calls are counted) no node comes or goes: what does not fit is refused.
    void LockCapacity() { ++m_uLockCapacity; }
    void UnlockCapacity();
    bool IsCapacityLocked() const { return m_uLockCapacity != 0; }

protected:
    CNodeStock(size_t uNodeSize, IAllocator* pAllocator) : m_nodes(uNodeSize, pAllocator) {}
    CNodeStock(CNodeStock&& rFrom) noexcept : CNodeStock(rFrom.m_nodes.GetBlockSize(), rFrom.m_nodes.GetParent())
    {
        SwapNodes(rFrom);
    }
    ~CNodeStock() = default;

    void SwapNodes(CNodeStock& rOther) noexcept;
    JxResult Reserve(uint64_t uCapacity);

    // Null when the heap or the lock refuses.
    void* TakeNode()
    {
        if (m_nodes.GetFreeCount() == 0 && JxFailed(Reserve(uint64_t{m_uTaken} + 1)))
        {
            return nullptr;
        }
        ++m_uTaken;
        return m_nodes.Allocate();
    }
    // Why TakeNode has answered null.
    JxResult GetRefusal() const { return IsCapacityLocked() ? resFE_INVALID_STATE : resFE_OUT_OF_MEMORY; }
    void ReturnNode(void* pNode)
    {
        m_nodes.Free(pNode);
        --m_uTaken;
    }

    CBlockAllocator m_nodes;
    unsigned m_uTaken = 0;
    unsigned m_uLockCapacity = 0;
};

} // namespace JxTech
