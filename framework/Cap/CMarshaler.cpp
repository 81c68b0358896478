/*
 * Carries the bytes of a marshaler across the borders of its segments. Writing fills the current
 * segment and hangs a new one from the pool behind it; reading follows the same links. Copying and
 * measuring walk from the read position to the write position and change nothing in the marshaler
 * they walk. Segments already read stay in the chain until Clear or the destructor releases them.
 */
#include "Cap/CMarshaler.h"

#include <algorithm>
#include <cstdlib>

namespace JxTech
{

void CMarshaler::InsertAcross(const uint8_t* puData, size_t uSize)
{
    // A segment takes the storage of a marshaler, so that one pool serves both.
    static_assert(uSEGMENT_SIZE + uLINK_OFFSET + sizeof(void*) <= sizeof(CMarshaler));

    // 100 bytes into an empty marshaler: 60 fill the first segment, 40 go into a new one of 76.
    for (;;)
    {
        const size_t uRoom = std::min(uSize, static_cast<size_t>(m_puInsertEnd - m_puInsert));
        Copy(m_puInsert, puData, uRoom);
        m_puInsert += uRoom;
        puData += uRoom;
        uSize -= uRoom;
        if (uSize == 0)
        {
            return;
        }

        uint8_t* puSegment = static_cast<uint8_t*>(CPool<CMarshaler>::Allocate());
        if (!JX_ASSERT(puSegment != nullptr))
        {
            return; // The reader finds zeros.
        }
        LinkBehind(m_puInsertEnd) = puSegment;
        m_puInsert = puSegment;
        m_puInsertEnd = puSegment + uSEGMENT_SIZE;
        LinkBehind(m_puInsertEnd) = nullptr;
    }
}

void CMarshaler::ExtractAcross(uint8_t* puBuffer, size_t uSize)
{
    while (uSize != 0)
    {
        // In the writer's segment the link behind is null and must not be followed.
        if (m_puExtract == m_puExtractEnd && m_puExtractEnd != m_puInsertEnd)
        {
            m_puExtract = LinkBehind(m_puExtractEnd);
            m_puExtractEnd = m_puExtract + uSEGMENT_SIZE;
        }

        const size_t uPart = std::min(uSize, GetUnreadInSegment());
        if (!JX_ASSERT(uPart != 0))
        {
            if (puBuffer != nullptr)
            {
                std::memset(puBuffer, 0, uSize);
            }
            return;
        }
        if (puBuffer != nullptr)
        {
            std::memcpy(puBuffer, m_puExtract, uPart);
            puBuffer += uPart;
        }
        m_puExtract += uPart;
        uSize -= uPart;
    }
}

void CMarshaler::ReleaseFurtherSegments()
{
    uint8_t*& rpuFirst = LinkBehind(m_auFirstSegment + uFIRST_SEGMENT_SIZE);
    for (uint8_t* puSegment = rpuFirst; puSegment != nullptr;)
    {
        // Read before the block goes back, as the pool may hand it out again at once.
        uint8_t* puNext = LinkBehind(puSegment + uSEGMENT_SIZE);
        CPool<CMarshaler>::Deallocate(puSegment);
        puSegment = puNext;
    }
    rpuFirst = nullptr;
}

CMarshaler& CMarshaler::operator=(const CMarshaler& rFrom)
{
    // Clear would throw away the very bytes to be copied.
    if (this == &rFrom)
    {
        return *this;
    }

    Clear();
    const uint8_t* puFrom = rFrom.m_puExtract;
    // After 100 bytes in and 10 out, the loop copies 50 and the Insert behind it 40.
    for (uint8_t* puEnd = rFrom.m_puExtractEnd; puEnd != rFrom.m_puInsertEnd;
         puEnd = const_cast<uint8_t*>(puFrom) + uSEGMENT_SIZE)
    {
        Insert(puFrom, static_cast<size_t>(puEnd - puFrom));
        puFrom = LinkBehind(puEnd);
    }
    Insert(puFrom, static_cast<size_t>(rFrom.m_puInsert - puFrom));
    return *this;
}

size_t CMarshaler::GetUnreadSize() const
{
    size_t uSize = 0;
    const uint8_t* puFrom = m_puExtract;
    for (uint8_t* puEnd = m_puExtractEnd; puEnd != m_puInsertEnd; puEnd = const_cast<uint8_t*>(puFrom) + uSEGMENT_SIZE)
    {
        uSize += static_cast<size_t>(puEnd - puFrom);
        puFrom = LinkBehind(puEnd);
    }
    return uSize + static_cast<size_t>(m_puInsert - puFrom);
}

JxResult InitializeCMarshaler()
{
    // To who watches the heap, a pool that grows to its needs looks like a leak.
    const bool bAllAtOnce = std::getenv("VORN_PLAIN_HEAP") != nullptr;
    // As a lock capacity, true becomes 1, which is not uUNLOCKED: marshalers and segments then
    // share at most 10'000 blocks.
    CPool<CMarshaler>::Initialize(bAllAtOnce ? 10'000 : 0, bAllAtOnce);
    return resS_OK;
}

void FinalizeCMarshaler()
{
    // Marshalers still out at this point fail the pool's count assertion.
    CPool<CMarshaler>::Uninitialize();
}

} // namespace JxTech
