#pragma once

#include "ECom/IEComUnknown.h"
#include "Kernel/CThread.h"

namespace JxTech
{

class CMarshaler;

inline constexpr SEComGuid CLSID_CServicingThread{"CServicingThread"};

class IMessageServiceMgr
{
public:
    // Runs on the servicing thread. The handler takes everything out of pParams, which may be null; it does
    // not give it back. bWaitCompletion: the poster waits.
    virtual void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) = 0;

protected:
    ~IMessageServiceMgr() = default;
};

class ITimerServiceMgr
{
public:
    // bStopped: the timer was stopped, and has not expired.
    virtual void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) = 0;

protected:
    ~ITimerServiceMgr() = default;
};

class ISocketServiceMgr
{
public:
    // The reported events are off afterwards: enable again what is still wanted.
    virtual void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) = 0;

protected:
    ~ISocketServiceMgr() = default;
};

// Runs the loop of a servicing thread, in a thread of its own or in the caller's.
class IActivationService : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IActivationService"};

    virtual JxResult Activate(const char* pszName, unsigned uStackSize, CThread::EPriority ePriority) = 0;
    // Serves on the calling thread for this long (0: one item and one look at the sockets). Always the same
    // thread; *pbLastReference tells afterwards that only the caller still holds the servicing thread.
    virtual JxResult Activate(uint64_t uTimeoutMs, bool* pbLastReference) = 0;
    // Whether the caller is the servicing thread, or the one that it waits for.
    virtual bool IsCurrentServicingThread() = 0;
};

class IMessageService : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"IMessageService"};

    // Messages are served in posting order. With bWaitCompletion the call returns when the handler has; a
    // post that would close a circle of waiting threads is handled in place. On failure pParams stays with
    // the caller.
    virtual JxResult PostMessage(IMessageServiceMgr* pMgr, bool bWaitCompletion, unsigned uMessage,
                                 CMarshaler* pParams) = 0;

    // On the servicing thread: what is queued for the manager never reaches it. Who waits gets resFE_INVALID_STATE.
    virtual void DropAllMessages(IMessageServiceMgr* pMgr) = 0;
};

// Timers belong to a manager and a number; starting one that runs replaces it.
class ITimerService : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ITimerService"};

    enum EPeriodicity : unsigned
    {
        eONCE = 0,
        eAFTER_SERVICE = 1, // One period after the expiry was served.
        eON_GRID = 2,       // On the grid of the first expiry; missed ones are dropped.
        eAFTER_DEADLINE = 3 // One period after the former deadline; missed ones are made up.
    };

    // Periods from the initial to the final time-out, each the former one times uMultBy / uDivBy.
    virtual JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uInitialTimeoutMs,
                                uint64_t uFinalTimeoutMs, unsigned uMultBy, unsigned uDivBy, bool bStopAtFinalTimeout,
                                void* pOpaque, unsigned uPeriodicity) = 0;
    virtual JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uTimeoutMs, void* pOpaque,
                                unsigned uPeriodicity) = 0;
    virtual JxResult StopTimer(ITimerServiceMgr* pMgr, unsigned uTimer) = 0;
    virtual JxResult StopAllTimers(ITimerServiceMgr* pMgr) = 0;
    // Without a word to the manager, which is just going.
    virtual JxResult DropAllTimers(ITimerServiceMgr* pMgr) = 0;
};

// The events of a watched descriptor.
enum ESocketEvent : unsigned
{
    eSOCKET_EXCEPTION = 1,
    eSOCKET_READABLE = 2,
    eSOCKET_WRITABLE = 4
};

class ISocketService : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISocketService"};

    // A descriptor reports nothing until its events are enabled.
    virtual JxResult RegisterSocket(int nSocket, ISocketServiceMgr* pMgr, void* pOpaque) = 0;
    virtual JxResult EnableEventsDetection(int nSocket, unsigned uEvents) = 0;
    virtual JxResult DisableEventsDetection(int nSocket, unsigned uEvents) = 0;
    virtual JxResult UnregisterSocket(int nSocket, void** ppOpaque) = 0;
};

} // namespace JxTech
