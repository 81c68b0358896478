/*
 * Grows and shrinks the free nodes of a container, unless its capacity is locked.
 */
#include "Cap/CNodeStock.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

JxResult CNodeStock::Reserve(uint64_t uCapacity)
{
    // Asked before the lock, so that a locked stock still grants what it has.
    if (uCapacity <= GetCapacity())
    {
        return resS_OK;
    }
    if (m_uLockCapacity != 0)
    {
        return resFE_INVALID_STATE;
    }
    // Capacity includes the nodes in use, the allocator deals in free ones: with 10 in use,
    // Reserve(16) asks it for 6.
    return uCapacity <= UINT32_MAX && m_nodes.Reserve(uCapacity - m_uTaken) ? resS_OK : resFE_OUT_OF_MEMORY;
}

JxResult CNodeStock::ReduceCapacity(unsigned uCapacity)
{
    if (m_uLockCapacity != 0)
    {
        return resFE_INVALID_STATE;
    }
    m_nodes.Reduce(std::max(uCapacity, m_uTaken) - m_uTaken);
    return resS_OK;
}

void CNodeStock::UnlockCapacity()
{
    if (JX_ASSERT(m_uLockCapacity != 0))
    {
        --m_uLockCapacity;
    }
}

void CNodeStock::SwapNodes(CNodeStock& rOther) noexcept
{
    m_nodes.Swap(rOther.m_nodes);
    std::swap(m_uTaken, rOther.m_uTaken);
    std::swap(m_uLockCapacity, rOther.m_uLockCapacity);
}

} // namespace JxTech
