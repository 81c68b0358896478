/*
 * Hands out packet storage from a linked list that runs through the free slots themselves, so that
 * it needs no memory of its own.
 */
#include "MediaTransport/CRtpPacketPool.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"

namespace JxTech
{

void CRtpPacketPool::Initialize(unsigned uCount)
{
    CMutexLock lock(m_mutex);
    if (uCount <= m_uPoolSize)
    {
        return;
    }

    const unsigned uLacking = uCount - std::exchange(m_uPoolSize, uCount);
    // Growing the vector moves only the owning pointers, so slots that are in use or in the list
    // keep their addresses.
    USlot* const pSlots = m_vecBuffers.emplace_back(std::make_unique_for_overwrite<USlot[]>(uLacking)).get();
    // Going backwards leaves the first slot at the head. ReleasePacket locks m_mutex again, so
    // this relies on its owner being let in twice.
    for (unsigned u = uLacking; u-- > 0;)
    {
        ReleasePacket(&pSlots[u]);
    }
}

void* CRtpPacketPool::AllocatePacket()
{
    constexpr unsigned uMISSES_PER_TRACE = 20;

    CMutexLock lock(m_mutex);
    if (m_pFreeList != nullptr)
    {
        return std::exchange(m_pFreeList, m_pFreeList->m_pNextFree);
    }
    // Traces misses 1, 21, 41 and so on.
    if (m_uMisses++ % uMISSES_PER_TRACE == 0)
    {
        JxTrace3(nullptr, g_stAllTracesNode, "RTP Packet Pool is Empty!\n");
    }
    return nullptr;
}

void CRtpPacketPool::ReleasePacket(void* pPacket)
{
    if (JX_ASSERT(pPacket != nullptr))
    {
        CMutexLock lock(m_mutex);
        // The link overwrites the start of the former packet.
        USlot* pSlot = new (pPacket) USlot;
        pSlot->m_pNextFree = std::exchange(m_pFreeList, pSlot);
    }
}

unsigned CRtpPacketPool::GetFreeCount() const
{
    CMutexLock lock(m_mutex);
    unsigned uCount = 0;
    for (const USlot* pSlot = m_pFreeList; pSlot != nullptr; pSlot = pSlot->m_pNextFree)
    {
        ++uCount;
    }
    return uCount;
}

} // namespace JxTech
