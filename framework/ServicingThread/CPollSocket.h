#pragma once

#include "Basic/Result.h"

#include <sys/select.h>
#include <vector>

namespace JxTech
{

class IPolledSocketMgr
{
public:
    // Runs inside Poll, and may change the set.
    virtual void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) = 0;

protected:
    ~IPolledSocketMgr() = default;
};

// Descriptors watched together by one thread. The events are those of ESocketEvent.
//
// Not locked, and it never closes a descriptor. Those from 1024 on are refused.
class CPollSocket
{
public:
    CPollSocket();
    CPollSocket(const CPollSocket&) = delete;
    CPollSocket& operator=(const CPollSocket&) = delete;

    // A descriptor reports nothing until its events are enabled.
    JxResult RegisterSocket(int nSocket, IPolledSocketMgr* pMgr, void* pOpaque);
    JxResult UnregisterSocket(int nSocket, void** ppOpaque);
    JxResult EnableEventsDetection(int nSocket, unsigned uEvents);
    JxResult DisableEventsDetection(int nSocket, unsigned uEvents);
    JxResult GetEventsDetectionState(int nSocket, unsigned* puEvents) const;
    unsigned GetRegisteredSocketCount() const { return static_cast<unsigned>(m_vecSockets.size()); }

    // Waits for events and reports them: resS_TRUE when there were any, resS_FALSE when the time has passed.
    //
    // Without a time it looks twice, and answers for the second look. A descriptor that was closed while it
    // was watched costs one failed call, and is then watched no more.
    JxResult Poll(uint64_t uTimeoutMs);

private:
    struct SPolledSocket
    {
        int m_nSocket;
        unsigned m_uDetected;
        unsigned m_uEnabled;
        IPolledSocketMgr* m_pMgr;
        void* m_pOpaque;
    };

    SPolledSocket* Find(int nSocket);
    JxResult ChangeEventsDetection(const char* pszOperation, int nSocket, unsigned uEvents, bool bEnable);
    void SetEnabled(SPolledSocket& rSocket, unsigned uEvents);
    JxResult Look(uint64_t uTimeoutMs);
    void Dispatch();
    void DisableClosedSockets();

    std::vector<SPolledSocket> m_vecSockets; // In the order of registration.
    fd_set m_exceptional;
    fd_set m_readable;
    fd_set m_writable;
    int m_nHighest = -1;          // Of the descriptors with enabled events.
    bool m_bUnregistered = false; // The dispatch that runs must start over.
};

} // namespace JxTech
