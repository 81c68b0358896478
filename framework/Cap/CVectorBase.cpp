/*
 * Manages the raw area behind a vector, knowing of its elements only their size and how to move
 * them. Growth runs from OpenGap through MakeRoom and Reserve to SetCapacity, which alone obtains
 * new memory, and the capacity lock is checked before it is reached. Relocate ends the life of
 * elements at their old place, so the steps after it treat that place as raw memory.
 */
#include "Cap/CVectorBase.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace JxTech
{

void CVectorBase::UnlockCapacity()
{
    if (JX_ASSERT(m_uLockCapacity != 0))
    {
        --m_uLockCapacity;
    }
}

void CVectorBase::TakeArea(CVectorBase& rFrom) noexcept
{
    m_pElements = std::exchange(rFrom.m_pElements, nullptr);
    m_uSize = std::exchange(rFrom.m_uSize, 0);
    m_uCapacity = std::exchange(rFrom.m_uCapacity, 0);
    m_uLockCapacity = std::exchange(rFrom.m_uLockCapacity, 0);
    m_pAllocator = rFrom.m_pAllocator;
}

void CVectorBase::FreeArea(const SElementType& rType) noexcept
{
    if (m_pAllocator == nullptr)
    {
        std::free(m_pElements);
    }
    else if (m_pElements != nullptr)
    {
        // The allocator reads the first word as the link to the next block, so zero makes this a
        // chain of one.
        std::memset(m_pElements, 0, sizeof(void*));
        m_pAllocator->Free(m_pElements, m_uCapacity * rType.m_uSize);
    }
    m_pElements = nullptr;
    m_uCapacity = 0;
}

JxResult CVectorBase::Reserve(const SElementType& rType, uint64_t uCapacity)
{
    if (uCapacity <= m_uCapacity)
    {
        return resS_OK;
    }
    if (m_uLockCapacity != 0)
    {
        return resFE_INVALID_STATE;
    }
    return uCapacity > UINT32_MAX ? resFE_OUT_OF_MEMORY : SetCapacity(rType, static_cast<unsigned>(uCapacity));
}

JxResult CVectorBase::MakeRoom(const SElementType& rType, unsigned uMore)
{
    // Summed in 64 bits so that it cannot wrap. A full area of 10 asked for one more grows to 15;
    // at capacity 1, half adds nothing and the needed 2 wins.
    const uint64_t uNeeded = uint64_t{m_uSize} + uMore;
    const uint64_t uGrown = std::min<uint64_t>(uint64_t{m_uCapacity} * 3 / 2, UINT32_MAX);
    return uNeeded <= m_uCapacity ? resS_OK : Reserve(rType, std::max(uNeeded, uGrown));
}

JxResult CVectorBase::Reduce(const SElementType& rType, unsigned uCapacity)
{
    if (m_uLockCapacity != 0)
    {
        return resFE_INVALID_STATE;
    }
    uCapacity = std::max(uCapacity, m_uSize);
    return uCapacity >= m_uCapacity ? resS_OK : SetCapacity(rType, uCapacity);
}

JxResult CVectorBase::SetCapacity(const SElementType& rType, unsigned uCapacity)
{
    if (uCapacity == 0)
    {
        FreeArea(rType);
        return resS_OK;
    }

    // The allocator's chains need room for a link.
    const size_t uBytes = std::max(uCapacity * rType.m_uSize, sizeof(void*));
    // realloc may move the bytes itself, so it serves only heap areas whose elements allow that.
    // On failure the old area stays valid.
    if (m_pAllocator == nullptr && rType.m_pfnRelocate == nullptr)
    {
        void* const pArea = std::realloc(m_pElements, uBytes);
        if (pArea == nullptr)
        {
            return resFE_OUT_OF_MEMORY;
        }
        m_pElements = pArea;
        m_uCapacity = uCapacity;
        return resS_OK;
    }

    void* const pArea = m_pAllocator == nullptr ? std::malloc(uBytes) : m_pAllocator->Allocate(1, uBytes, nullptr);
    if (pArea == nullptr)
    {
        return resFE_OUT_OF_MEMORY;
    }
    Relocate(rType, pArea, m_pElements, m_uSize);
    // Must precede the new capacity, as the allocator is told the old size.
    FreeArea(rType);
    m_pElements = pArea;
    m_uCapacity = uCapacity;
    return resS_OK;
}

void CVectorBase::Relocate(const SElementType& rType, void* pTo, void* pFrom, unsigned uCount)
{
    if (uCount == 0 || pTo == pFrom)
    {
        return;
    }
    if (rType.m_pfnRelocate == nullptr)
    {
        std::memmove(pTo, pFrom, uCount * rType.m_uSize);
    }
    else
    {
        rType.m_pfnRelocate(pTo, pFrom, uCount);
    }
}

JxResult CVectorBase::OpenGap(const SElementType& rType, unsigned uIndex, unsigned uCount)
{
    if (uIndex > m_uSize)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = MakeRoom(rType, uCount);
    if (JxSucceeded(res))
    {
        // With 5 elements, a gap of 3 at index 2 moves elements 2 to 4 to slots 5 to 7.
        Relocate(rType, At(rType, uIndex + uCount), At(rType, uIndex), m_uSize - uIndex);
        m_uSize += uCount;
    }
    return res;
}

void CVectorBase::CloseGap(const SElementType& rType, unsigned uIndex, unsigned uCount)
{
    // Reduced first, so that the size less uIndex counts just the tail behind the gap.
    m_uSize -= uCount;
    Relocate(rType, At(rType, uIndex), At(rType, uIndex + uCount), m_uSize - uIndex);
}

JxResult CVectorBase::MoveRun(const SElementType& rType, unsigned uIndex, CVectorBase& rOther, unsigned uFrom)
{
    const unsigned uCount = rOther.m_uSize - uFrom;
    const JxResult res = OpenGap(rType, uIndex, uCount);
    if (JxSucceeded(res))
    {
        Relocate(rType, At(rType, uIndex), rOther.At(rType, uFrom), uCount);
        // The run now lives here, so it is dropped without destruction; the other vector keeps its
        // area.
        rOther.m_uSize = uFrom;
    }
    return res;
}

} // namespace JxTech
