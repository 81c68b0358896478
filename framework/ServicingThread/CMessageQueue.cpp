/*
 * Hands messages to the serving thread through two vectors: Post fills one under the mutex, and
 * TakeAll swaps it with the other, emptied one, which the server then works off without the lock.
 * m_bServerWaits, set when a swap brings nothing, makes the next post write to the eventfd; posts
 * that find it false skip that system call.
 */
#include "ServicingThread/CMessageQueue.h"

#include <algorithm>
#include <sys/eventfd.h>
#include <unistd.h>

namespace JxTech
{

CMessageQueue::~CMessageQueue()
{
    if (m_nWakeUp >= 0)
    {
        close(m_nWakeUp);
    }
}

bool CMessageQueue::Open()
{
    m_nWakeUp = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    return m_nWakeUp >= 0;
}

void CMessageQueue::Post(const SMessage& rMessage)
{
    std::lock_guard lock(m_mutex);
    m_vecPosted.push_back(rMessage);
    if (m_bServerWaits)
    {
        m_bServerWaits = false;
        WakeUp();
    }
}

void CMessageQueue::RequestStop()
{
    std::lock_guard lock(m_mutex);
    m_bStop.store(true, std::memory_order_relaxed);
    WakeUp();
}

void CMessageQueue::WakeUp()
{
    // It fails only when the count is full, and then the descriptor is readable anyway.
    [[maybe_unused]] const int nResult = eventfd_write(m_nWakeUp, 1);
}

void CMessageQueue::ClearWakeUp()
{
    eventfd_t uCount;
    [[maybe_unused]] const int nResult = eventfd_read(m_nWakeUp, &uCount);
}

std::vector<SMessage> CMessageQueue::TakeAllFor(const IMessageServiceMgr* pMgr)
{
    std::vector<SMessage> vecFound;
    const auto take = [&](const SMessage& rMessage) {
        if (rMessage.m_pMgr == pMgr)
        {
            vecFound.push_back(rMessage);
        }
        return rMessage.m_pMgr == pMgr;
    };
    // What lies before m_uNextTaken has been served and stays out. These messages are older than
    // the posted ones, so vecFound keeps the posting order.
    m_vecTaken.erase(std::remove_if(m_vecTaken.begin() + m_uNextTaken, m_vecTaken.end(), take), m_vecTaken.end());

    std::lock_guard lock(m_mutex);
    std::erase_if(m_vecPosted, take);
    return vecFound;
}

bool CMessageQueue::TakeAll()
{
    m_vecTaken.clear();
    m_uNextTaken = 0;

    std::lock_guard lock(m_mutex);
    m_vecTaken.swap(m_vecPosted);
    m_vecPosted.reserve(m_vecTaken.capacity()); // Both are ready for the same burst.
    m_bServerWaits = m_vecTaken.empty();
    return !m_bServerWaits;
}

} // namespace JxTech
