#pragma once

#include "Basic/CMutex.h"
#include "ECom/CEComUnknown.h"
#include "Kernel/CAliveObj.h"
#include "ServicingThread/CMessageQueue.h"
#include "ServicingThread/CPollSocket.h"
#include "ServicingThread/CTimerQueue.h"
#include "ServicingThread/IServicingThread.h"

#include <atomic>
#include <map>

namespace JxTech
{

// The event loop of the system: one thread that serves the messages, timers and sockets of the objects
// attached to it. What it serves needs no locks. Made as the ECom class CLSID_CServicingThread.
//
// Messages and due timers take turns; the sockets are looked at when neither waits.
class CServicingThread final : public CEComDelegatingUnknown,
                               public IActivationService,
                               public IMessageService,
                               public ITimerService,
                               public ISocketService,
                               private IPolledSocketMgr
{
public:
    explicit CServicingThread(IEComUnknown* pOuterIEComUnknown);

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    unsigned NonDelegatingReleaseIfRef() override;
    JxResult InitializeInstance() override;
    void UninitializeInstance(bool* pbDeleteThis) override;

    JxResult Activate(const char* pszName, unsigned uStackSize, CThread::EPriority ePriority) override;
    JxResult Activate(uint64_t uTimeoutMs, bool* pbLastReference) override;
    bool IsCurrentServicingThread() override;

    JxResult PostMessage(IMessageServiceMgr* pMgr, bool bWaitCompletion, unsigned uMessage,
                         CMarshaler* pParams) override;
    void DropAllMessages(IMessageServiceMgr* pMgr) override;

    JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uInitialTimeoutMs, uint64_t uFinalTimeoutMs,
                        unsigned uMultBy, unsigned uDivBy, bool bStopAtFinalTimeout, void* pOpaque,
                        unsigned uPeriodicity) override;
    JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uTimeoutMs, void* pOpaque,
                        unsigned uPeriodicity) override;
    JxResult StopTimer(ITimerServiceMgr* pMgr, unsigned uTimer) override;
    JxResult StopAllTimers(ITimerServiceMgr* pMgr) override;
    JxResult DropAllTimers(ITimerServiceMgr* pMgr) override;

    JxResult RegisterSocket(int nSocket, ISocketServiceMgr* pMgr, void* pOpaque) override;
    JxResult EnableEventsDetection(int nSocket, unsigned uEvents) override;
    JxResult DisableEventsDetection(int nSocket, unsigned uEvents) override;
    JxResult UnregisterSocket(int nSocket, void** ppOpaque) override;

private:
    friend void FinalizeCServicingThread();

    enum class EMode
    {
        eNOT_ACTIVATED,
        eOWN_THREAD,
        eCALLERS_THREAD
    };

    // Counts the objects; as the first member it is the last to go.
    struct CLiveCount
    {
        CLiveCount() { ms_uLive.fetch_add(1); }
        ~CLiveCount();
    };

    // The thread of a servicing thread that has its own; it deletes the object at its end.
    class COwnThread final : public CAliveObj
    {
    public:
        explicit COwnThread(CServicingThread& rOwner) : m_rOwner(rOwner) {}

    private:
        void Behavior() override;
        void OnBehaviorEnded() override { delete &m_rOwner; }

        CServicingThread& m_rOwner;
    };

    struct SRegisteredSocket
    {
        ISocketServiceMgr* m_pMgr;
        void* m_pOpaque;
    };

    ~CServicingThread() override;

    JxResult Serve(uint64_t uTimeoutMs);
    bool ServeNext(); // False when there is nothing to serve yet.
    void ServeMessage(const SMessage& rMessage);
    void ServeTimer(const STimer& rDue);
    JxResult WaitUntil(uint64_t uDeadlineMs);
    JxResult PostAndWait(const SMessage& rMessage);
    void EvPolledSocketMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;

    // Runs the operation where the timers and sockets live, and answers its result: at once on the servicing
    // thread or one that acts for it, else as a synchronous message.
    template <typename TOperation>
    JxResult RunOnThread(TOperation operation);
    JxResult StartTimerOnThread(STimer& rTimer); // Due after its period.

    static inline constinit std::atomic<unsigned> ms_uLive{0};

    CLiveCount m_liveCount;
    std::atomic<EMode> m_eMode{EMode::eNOT_ACTIVATED};
    std::atomic<unsigned> m_uRunner{0}; // The id of the thread that runs the loop, from its first run on.
    CMutex m_mutexReferences;           // Held to give one back.
    CMessageQueue m_queue;

    // These belong to the thread that runs the loop, or acts for it while it waits.
    CPollSocket m_pollSocket;
    std::map<int, SRegisteredSocket> m_mapSockets; // By descriptor.
    CTimerQueue m_timers;
    bool m_bTimersTurn = false;

    COwnThread m_thread{*this};
};

JxResult InitializeCServicingThread();
// Waits until every servicing thread has gone.
void FinalizeCServicingThread();

} // namespace JxTech
