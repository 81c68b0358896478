#include "ServicingThread/CMessageQueue.h"

#include <new>
#include <sys/eventfd.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

namespace
{

void DeleteNodes(CMessageQueue::SNode* pNode)
{
    while (pNode != nullptr)
    {
        delete std::exchange(pNode, pNode->m_pNext);
    }
}

} // namespace

CMessageQueue::~CMessageQueue()
{
    DeleteNodes(m_pFree);
    DeleteNodes(m_pFirstUsed);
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

bool CMessageQueue::Post(const SMessage& rMessage)
{
    CMutexLock lock(m_mutex);
    SNode* pNode = m_pFree;
    if (pNode != nullptr) [[likely]]
    {
        m_pFree = pNode->m_pNext;
    }
    else if ((pNode = new (std::nothrow) SNode) == nullptr)
    {
        return false;
    }
    pNode->m_message = rMessage;
    Append(*pNode);
    return true;
}

void CMessageQueue::Post(SNode& rNode)
{
    CMutexLock lock(m_mutex);
    Append(rNode);
}

void CMessageQueue::Append(SNode& rNode)
{
    rNode.m_pNext = nullptr;
    (m_pFirst == nullptr ? m_pFirst : m_pLast->m_pNext) = &rNode;
    m_pLast = &rNode;
    if (m_bServerWaits)
    {
        m_bServerWaits = false;
        WakeUp();
    }
}

void CMessageQueue::RequestStop()
{
    CMutexLock lock(m_mutex);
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

bool CMessageQueue::Take(SMessage& rMessage)
{
    if (m_pTaken == nullptr)
    {
        CMutexLock lock(m_mutex);
        if (m_pFirstUsed != nullptr)
        {
            m_pLastUsed->m_pNext = m_pFree;
            m_pFree = std::exchange(m_pFirstUsed, nullptr);
        }
        m_pTaken = std::exchange(m_pFirst, nullptr);
        m_bServerWaits = m_pTaken == nullptr;
        if (m_bServerWaits)
        {
            return false;
        }
    }

    SNode& rNode = *std::exchange(m_pTaken, m_pTaken->m_pNext);
    rMessage = rNode.m_message;
    if (rMessage.m_pWaiter == nullptr)
    {
        Recycle(rNode);
    }
    return true;
}

void CMessageQueue::Recycle(SNode& rNode)
{
    if (m_pFirstUsed == nullptr)
    {
        m_pLastUsed = &rNode;
    }
    rNode.m_pNext = m_pFirstUsed;
    m_pFirstUsed = &rNode;
}

} // namespace JxTech
