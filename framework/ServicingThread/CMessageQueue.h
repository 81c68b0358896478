#pragma once

#include <atomic>
#include <cstddef>
#include <mutex>
#include <vector>

namespace JxTech
{

class CMarshaler;
class CSynchronousPost;
class IMessageServiceMgr;

struct SMessage
{
    IMessageServiceMgr* m_pMgr;
    CMarshaler* m_pParams;
    CSynchronousPost* m_pWaiter; // Null: nobody waits.
    unsigned m_uMessage;
};

// Takes messages from any thread to the one that serves them, in posting order, and wakes it by a
// descriptor that becomes readable.
//
// The server takes all that is queued at once: it locks once for many messages, and while it works them off
// the others fill the second of two buffers. These keep what they have grown to.
class CMessageQueue
{
public:
    CMessageQueue() = default;
    ~CMessageQueue();
    CMessageQueue(const CMessageQueue&) = delete;
    CMessageQueue& operator=(const CMessageQueue&) = delete;

    // False when there is no descriptor to be had.
    bool Open();
    int GetWakeUpDescriptor() const { return m_nWakeUp; }

    // Any thread. Once the message is out, the queue may be gone: nothing of it is touched after the lock.
    void Post(const SMessage& rMessage);

    // Any thread: asks the server to end its loop, and wakes it.
    void RequestStop();
    bool IsStopRequested() const { return m_bStop.load(std::memory_order_relaxed); }

    // The server only. False when there is none; from then on the next post wakes the server.
    bool Take(SMessage& rMessage)
    {
        if (m_uNextTaken == m_vecTaken.size() && !TakeAll())
        {
            return false;
        }
        rMessage = m_vecTaken[m_uNextTaken++];
        return true;
    }
    std::vector<SMessage> TakeAllFor(const IMessageServiceMgr* pMgr); // Out of their turn.
    void ClearWakeUp();
    void ClearStop() { m_bStop.store(false, std::memory_order_relaxed); }

private:
    bool TakeAll();
    void WakeUp(); // The caller holds m_mutex.

    std::mutex m_mutex; // Never taken twice, and cheaper than one that could be.
    std::vector<SMessage> m_vecPosted;
    bool m_bServerWaits = false;
    int m_nWakeUp = -1;

    // The server's own, on a cache line that the posting threads do not touch.
    alignas(64) std::vector<SMessage> m_vecTaken;
    size_t m_uNextTaken = 0;
    std::atomic<bool> m_bStop{false}; // Read after every message, set once.
};

} // namespace JxTech
