#pragma once

#include "ServicingThread/IServicingThread.h"

#include <atomic>

namespace JxTech
{

// Base of every object that lives on a servicing thread: only that thread runs it, so it needs no locks.
//
// It is never deleted: its owner calls Release(), and the object goes once every event of its own has been
// served. It may also be a plain member of an object on the same thread, and is then destroyed with it.
class CEventDriven : public IMessageServiceMgr, public ISocketServiceMgr, public ITimerServiceMgr
{
public:
    CEventDriven() = default;
    CEventDriven(const CEventDriven&) = delete;
    CEventDriven& operator=(const CEventDriven&) = delete;

    // Joins the given servicing thread, or starts one with this name when it is null.
    JxResult Activate(IEComUnknown* pServicingThread, const char* pszName = nullptr, unsigned uStackSize = 0,
                      CThread::EPriority ePriority = CThread::eNORMAL);

    // From the object's own thread: returns at once. From another: when ReleasionFirstStep has run.
    void Release();
    // Never waits.
    void FinalizeAndReleaseA();
    // Any thread may ask. Nothing that is posted from then on is sure to be served.
    bool IsReleasing() const { return m_bReleasing.load(std::memory_order_acquire); }

    // The caller receives a reference; null while not activated.
    IEComUnknown* GetIEComUnknown() const;
    JxResult GetServicingThread(IEComUnknown** ppServicingThread) const;

    // Carries an operation of the object onto its thread.
    JxResult PostMessage(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) const;
    JxResult StopTimer(unsigned uTimer) const;

    // Subclasses handle their own numbers and give every other one to the base.
    void EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) override;
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

protected:
    virtual ~CEventDriven();

    // Runs on the object's thread: free what others may call into (sockets, other objects), then call the base.
    virtual void ReleasionFirstStep();
    // Stops the object's timers and deletes it.
    virtual void ReleasionSecondStep();
    virtual void DeleteThis() { delete this; }

    void ReleaseInterfaces();

    // One reference each on the servicing thread; null while not activated.
    IActivationService* m_pIActivationService = nullptr;
    IMessageService* m_pIMessageService = nullptr;
    ISocketService* m_pISocketService = nullptr;
    ITimerService* m_pITimerService = nullptr;

private:
    static constexpr unsigned uMSG_RELEASE_FIRST_STEP = 0xFFFFFFFE;
    static constexpr unsigned uMSG_RELEASE_SECOND_STEP = 0xFFFFFFFF;

    std::atomic<bool> m_bReleasing{false};
};

} // namespace JxTech
