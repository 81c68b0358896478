/*
 * Stores each record in one buffer as a length word, padded to the alignment, and its data. Push
 * reserves room at the write position, but only PushFinalize moves that position on and so shows
 * the record to Pop; the read side works alike. A record is never split: when the end is too short
 * it goes to the start, and m_uWrapEnd tells the reader where to follow.
 */
#include "Cap/CMemoryQueue.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <bit>
#include <new>

namespace JxTech
{

namespace
{

constexpr uint64_t AlignUp(uint64_t uValue, unsigned uAlignment)
{
    // Works for powers of two only: 13 with 8 gives 20 & ~7 = 16.
    return (uValue + uAlignment - 1) & ~uint64_t{uAlignment - 1};
}

} // namespace

bool CMemoryQueue::Initialize(unsigned uQueueSize, unsigned uAlignment)
{
    if (!JX_ASSERT(m_puQueue == nullptr))
    {
        return false;
    }
    if (!JX_ASSERT(uQueueSize > sizeof(uint32_t)))
    {
        uQueueSize = sizeof(uint32_t);
    }
    if (!JX_ASSERT(uAlignment == 0 || std::has_single_bit(uAlignment)))
    {
        return false;
    }

    // Length words want an alignment of their own.
    m_uAlignment = std::max<unsigned>(uAlignment, sizeof(uint32_t));
    m_puQueue = static_cast<uint8_t*>(::operator new(uQueueSize, std::align_val_t(m_uAlignment), std::nothrow));
    if (m_puQueue == nullptr)
    {
        return false;
    }
    m_uSize = m_uWrapEnd = uQueueSize;
    m_uRead = m_uWrite = 0;
    return true;
}

void CMemoryQueue::Uninitialize()
{
    JX_ASSERT(m_bPushFinalized && m_bPopFinalized);
    ::operator delete(m_puQueue, std::align_val_t(m_uAlignment));
    m_puQueue = nullptr;
    m_uSize = m_uWrapEnd = m_uRead = m_uWrite = 0;
    m_bPushFinalized = m_bPopFinalized = true;
}

uint64_t CMemoryQueue::GetRecordSize(unsigned uDataSize) const
{
    return m_uAlignment + AlignUp(uDataSize, m_uAlignment);
}

void* CMemoryQueue::Push(unsigned uMaxSize)
{
    if (!JX_ASSERT(m_puQueue != nullptr) || !JX_ASSERT(m_bPushFinalized))
    {
        return nullptr;
    }
    if (IsEmpty())
    {
        // Starting over joins free room that would otherwise lie partly at the end, partly at the
        // start.
        m_uRead = m_uWrite = 0;
        m_uWrapEnd = m_uSize;
    }

    // The write position never comes to stand on the read position: that is the empty queue.
    const uint64_t uRecord = GetRecordSize(uMaxSize);
    if (m_uWrite < m_uRead)
    {
        if (uRecord >= m_uRead - m_uWrite)
        {
            return nullptr;
        }
    }
    else if (uRecord > m_uSize - m_uWrite)
    {
        // 64 bytes, alignment 4, write at 48, read at 24: Push(14) needs 20, more than the 16 left
        // at the end but less than the 24 in front, so it starts at 0 and m_uWrapEnd becomes 48.
        if (uRecord >= m_uRead)
        {
            return nullptr;
        }
        m_uWrapEnd = m_uWrite;
        m_uWrite = 0;
    }
    else if (uRecord == m_uSize - m_uWrite && m_uRead == 0)
    {
        // Filling up to the end would bring the write position to 0, where the reader stands.
        return nullptr;
    }

    LengthAt(m_uWrite) = uMaxSize;
    m_bPushFinalized = false;
    return m_puQueue + m_uWrite + m_uAlignment;
}

void CMemoryQueue::PushFinalize(unsigned uSize)
{
    if (!JX_ASSERT(m_bPushFinalized == false))
    {
        return;
    }
    uint32_t& ruLength = LengthAt(m_uWrite);
    if (JX_ASSERT(uSize <= ruLength))
    {
        ruLength = uSize;
    }
    // Only what was used is kept: Push(100) and PushFinalize(10) advance by 16 at alignment 4.
    m_uWrite += static_cast<unsigned>(GetRecordSize(ruLength));
    if (m_uWrite == m_uSize)
    {
        m_uWrite = 0;
    }
    m_bPushFinalized = true;
}

void CMemoryQueue::PushCancel()
{
    JX_ASSERT(m_bPushFinalized == false);
    m_bPushFinalized = true;
}

void* CMemoryQueue::Pop(unsigned* puSize)
{
    if (!JX_ASSERT(m_bPopFinalized) || !JX_ASSERT(m_puQueue != nullptr) || IsEmpty())
    {
        return nullptr;
    }
    *puSize = LengthAt(m_uRead);
    m_bPopFinalized = false;
    return m_puQueue + m_uRead + m_uAlignment;
}

bool CMemoryQueue::PopFinalize()
{
    if (!JX_ASSERT(m_bPopFinalized == false))
    {
        return false;
    }
    m_uRead += static_cast<unsigned>(GetRecordSize(LengthAt(m_uRead)));
    if (m_uRead == m_uWrapEnd)
    {
        m_uRead = 0;
        m_uWrapEnd = m_uSize;
    }
    m_bPopFinalized = true;
    return true;
}

void CMemoryQueue::PopCancel()
{
    JX_ASSERT(m_bPopFinalized == false);
    // The read position has not moved, so the next Pop returns the same record.
    m_bPopFinalized = true;
}

} // namespace JxTech
