#pragma once

#include "Kernel/CMutex.h"

#include <atomic>

namespace JxTech
{

class CMarshaler;
class CSynchronousPost;
class IMessageServiceMgr;

struct SMessage
{
    IMessageServiceMgr* m_pMgr;
    unsigned m_uMessage;
    CMarshaler* m_pParams;
    CSynchronousPost* m_pWaiter; // Null: nobody waits.
};

// Takes messages from any thread to the one that serves them, in posting order, and wakes it by a
// descriptor that becomes readable.
//
// The server takes all that is queued at once, so it locks once for many messages. Nodes are reused: once
// there are enough of them, nothing here touches the heap.
class CMessageQueue
{
public:
    // A queued message. Who waits for the answer brings it along, so that a synchronous post cannot fail.
    struct SNode
    {
        SMessage m_message;
        SNode* m_pNext;
    };

    CMessageQueue() = default;
    ~CMessageQueue();
    CMessageQueue(const CMessageQueue&) = delete;
    CMessageQueue& operator=(const CMessageQueue&) = delete;

    // False when there is no descriptor to be had.
    bool Open();
    int GetWakeUpDescriptor() const { return m_nWakeUp; }

    // Any thread. Once the message is out, the queue may be gone: nothing of it is touched after the lock.
    bool Post(const SMessage& rMessage); // False without memory.
    void Post(SNode& rNode);             // The node lives until its message was completed.

    // Any thread: asks the server to end its loop, and wakes it.
    void RequestStop();
    bool IsStopRequested() const { return m_bStop.load(std::memory_order_relaxed); }

    // The server only. False when there is none; from then on the next post wakes the server.
    bool Take(SMessage& rMessage);
    void ClearWakeUp();
    void ClearStop() { m_bStop.store(false, std::memory_order_relaxed); }

private:
    void Append(SNode& rNode); // The caller holds m_mutex.
    void WakeUp();             // The same.
    void Recycle(SNode& rNode);

    CMutex m_mutex;
    SNode* m_pFirst = nullptr;
    SNode* m_pLast = nullptr;
    SNode* m_pFree = nullptr;
    bool m_bServerWaits = false;
    std::atomic<bool> m_bStop{false};
    int m_nWakeUp = -1;

    // The server's own, on cache lines that the posting threads do not touch.
    alignas(64) SNode* m_pTaken = nullptr;
    SNode* m_pFirstUsed = nullptr; // Free nodes that go back under the next lock.
    SNode* m_pLastUsed = nullptr;
};

} // namespace JxTech
