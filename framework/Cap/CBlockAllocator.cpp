#include "Cap/CBlockAllocator.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace JxTech
{

CBlockAllocator::CBlockAllocator(size_t uBlockSize, IAllocator* pParent)
    : m_uBlockSize(std::max(uBlockSize, sizeof(SBlock))), m_pParent(pParent)
{
}

void CBlockAllocator::Swap(CBlockAllocator& rOther) noexcept
{
    std::swap(m_pFirst, rOther.m_pFirst);
    std::swap(m_uFreeCount, rOther.m_uFreeCount);
    std::swap(m_uBlockSize, rOther.m_uBlockSize);
    std::swap(m_pParent, rOther.m_pParent);
}

bool CBlockAllocator::Reserve(size_t uCount)
{
    if (uCount <= m_uFreeCount)
    {
        return true;
    }

    const size_t uMissing = uCount - m_uFreeCount;
    SBlock* pBatch = nullptr;
    if (m_pParent != nullptr)
    {
        void* pLast = nullptr;
        pBatch = static_cast<SBlock*>(m_pParent->Allocate(uMissing, m_uBlockSize, &pLast));
        if (pBatch == nullptr)
        {
            return false;
        }
    }
    else
    {
        for (size_t u = 0; u < uMissing; ++u)
        {
            void* const pBlock = std::malloc(m_uBlockSize);
            if (pBlock == nullptr)
            {
                FreeChain(pBatch, u);
                return false;
            }
            pBatch = new (pBlock) SBlock{pBatch};
        }
    }

    // Behind the blocks that are free already: those were used last and are warm.
    SBlock** ppEnd = &m_pFirst;
    while (*ppEnd != nullptr)
    {
        ppEnd = &(*ppEnd)->m_pNext;
    }
    *ppEnd = pBatch;
    m_uFreeCount = uCount;
    return true;
}

void CBlockAllocator::Reduce(size_t uCount)
{
    if (uCount < m_uFreeCount)
    {
        SBlock** ppCut = &m_pFirst;
        for (size_t u = 0; u < uCount; ++u)
        {
            ppCut = &(*ppCut)->m_pNext;
        }
        FreeChain(std::exchange(*ppCut, nullptr), m_uFreeCount - uCount);
        m_uFreeCount = uCount;
    }
}

void CBlockAllocator::FreeChain(SBlock* pFirst, size_t uCount)
{
    if (m_pParent != nullptr)
    {
        m_pParent->Free(pFirst, uCount);
        return;
    }
    while (pFirst != nullptr)
    {
        std::free(std::exchange(pFirst, pFirst->m_pNext));
    }
}

} // namespace JxTech
