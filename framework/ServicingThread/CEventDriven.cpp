/*
 * Binds an object to a servicing thread, its own or a shared one, and takes it down on that thread
 * again. Activate obtains the thread's services; until then PostMessage and StopTimer return
 * resFE_INVALID_STATE. Release and FinalizeAndReleaseA post the first step of the release, which
 * posts the second, and that one stops the timers and deletes the object. Both steps arrive
 * through EvMessageServiceMgrAwaken.
 */
#include "ServicingThread/CEventDriven.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "ECom/CEComPtr.h"

namespace JxTech
{

// Also serves objects that end without a release, such as members of others.
CEventDriven::~CEventDriven()
{
    ReleaseInterfaces();
}

// With a thread given, the object joins it, and name, stack size and priority are not used.
// Otherwise a new thread is created and started with them. After a failure all interfaces are
// given back.
JxResult CEventDriven::Activate(IEComUnknown* pServicingThread, const char* pszName, unsigned uStackSize,
                                CThread::EPriority ePriority)
{
    if (m_pIActivationService != nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCEventDriven, "CEventDriven(%p)::Activate-%s", this,
                 JxResultGetMsgStr(resFE_INVALID_STATE));
        return resFE_INVALID_STATE;
    }
    // Comes after the check above, so that a refused second call does not clear the flag of an
    // object that is being released.
    m_bReleasing.store(false, std::memory_order_release);

    JxResult res = resS_OK;
    if (pServicingThread != nullptr)
    {
        res = QueryIf(pServicingThread, &m_pIActivationService);
    }
    else
    {
        res = CreateEComInstance(CLSID_CServicingThread, nullptr, &m_pIActivationService);
        if (JxSucceeded(res))
        {
            res = m_pIActivationService->Activate(pszName, uStackSize, ePriority);
        }
    }
    if (JxSucceeded(res))
    {
        res = QueryIf(m_pIActivationService, &m_pIMessageService);
    }
    if (JxSucceeded(res))
    {
        res = QueryIf(m_pIActivationService, &m_pISocketService);
    }
    if (JxSucceeded(res))
    {
        // The last service to be obtained: where it is set, the others are set too, and
        // ReleaseInterfaces builds on that.
        res = QueryIf(m_pIActivationService, &m_pITimerService);
    }
    if (JxFailed(res))
    {
        ReleaseInterfaces();
    }
    return res;
}

// An object that was never activated is deleted at once, on the calling thread. Otherwise the wait
// covers just the first step, so the deletion itself may come after the return. The caller must
// not touch the object again in either case.
void CEventDriven::Release()
{
    m_bReleasing.store(true, std::memory_order_release);
    if (m_pIActivationService == nullptr)
    {
        DeleteThis();
        return;
    }

    // The object, and its thread with it, may be gone before the post has returned.
    const auto service = CEComPtr<IMessageService>::Share(m_pIMessageService);
    // The servicing thread must not wait for a message that it has to handle itself; it would wait
    // forever.
    const bool bWait = !m_pIActivationService->IsCurrentServicingThread();
    JxResult res = service->PostMessage(this, bWait, uMSG_RELEASE_FIRST_STEP, nullptr);
    if (JxFailed(res) && bWait)
    {
        // Too many threads wait for one another already: the release then runs when it can.
        res = service->PostMessage(this, false, uMSG_RELEASE_FIRST_STEP, nullptr);
    }
    JX_ASSERT(JxSucceeded(res));
}

// Does not wait, whatever the thread. Without activation the object is gone when this returns.
void CEventDriven::FinalizeAndReleaseA()
{
    if (m_pIActivationService == nullptr)
    {
        DeleteThis();
        return;
    }
    const auto service = CEComPtr<IMessageService>::Share(m_pIMessageService);
    const JxResult res = service->PostMessage(this, false, uMSG_RELEASE_FIRST_STEP, nullptr);
    JX_ASSERT(JxSucceeded(res));
}

// The reference comes from QueryIf, so the caller has to release it. It is null before activation.
IEComUnknown* CEventDriven::GetIEComUnknown() const
{
    IEComUnknown* pIEComUnknown = nullptr;
    if (m_pIActivationService != nullptr)
    {
        QueryIf(m_pIActivationService, &pIEComUnknown);
    }
    return pIEComUnknown;
}

// A null argument gives resFE_INVALID_STATE, but an object without a thread gives resS_OK and a
// null pointer, so callers must check both.
JxResult CEventDriven::GetServicingThread(IEComUnknown** ppServicingThread) const
{
    if (ppServicingThread == nullptr)
    {
        JxTrace2(nullptr, g_stFrameworkServicingThreadCEventDriven, "CEventDriven(%p)::GetServicingThread-%s", this,
                 JxResultGetMsgStr(resFE_INVALID_STATE));
        return resFE_INVALID_STATE;
    }
    *ppServicingThread = GetIEComUnknown();
    return resS_OK;
}

// Without a thread the call fails and pParams is neither used nor freed.
JxResult CEventDriven::PostMessage(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams) const
{
    return m_pIMessageService == nullptr
               ? resFE_INVALID_STATE
               : m_pIMessageService->PostMessage(const_cast<CEventDriven*>(this), bWaitCompletion, uMessage, pParams);
}

JxResult CEventDriven::StopTimer(unsigned uTimer) const
{
    return m_pITimerService == nullptr ? resFE_INVALID_STATE
                                       : m_pITimerService->StopTimer(const_cast<CEventDriven*>(this), uTimer);
}

// A derived class with messages of its own must hand these two on to here, or the release stops
// halfway.
void CEventDriven::EvMessageServiceMgrAwaken(bool, unsigned uMessage, CMarshaler*)
{
    switch (uMessage)
    {
    case uMSG_RELEASE_FIRST_STEP:
        ReleasionFirstStep();
        break;
    case uMSG_RELEASE_SECOND_STEP:
        ReleasionSecondStep();
        break;
    default:
        JX_ASSERT_MSG(false, "Unknown Message");
    }
}

// Sockets belong to the class that registers them, so an event that ends up here has no handler.
void CEventDriven::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    JX_ASSERT_MSG(false, "Unknown Socket");
}

void CEventDriven::EvTimerServiceMgrAwaken(bool, unsigned, void*)
{
    JX_ASSERT_MSG(false, "Unknown Timer");
}

// The deletion goes through a message of its own, so the object still exists when this step
// returns to the service.
void CEventDriven::ReleasionFirstStep()
{
    const JxResult res = PostMessage(false, uMSG_RELEASE_SECOND_STEP, nullptr);
    JX_ASSERT(JxSucceeded(res));
}

// The timers must be gone before the deletion, or one could fire on a deleted object. Nothing may
// touch a member after DeleteThis.
void CEventDriven::ReleasionSecondStep()
{
    if (m_pITimerService != nullptr)
    {
        m_pITimerService->StopAllTimers(this);
        m_pITimerService->DropAllTimers(this); // Those that it has started when it was told.
    }
    DeleteThis();
}

// Called by the destructor and by an Activate that failed halfway, so some of the pointers may be
// null.
void CEventDriven::ReleaseInterfaces()
{
    // Nothing may reach the object any more: neither what it has started or posted while it was going, nor what is
    // left to a member that goes without a release. On a foreign thread there is nobody left to ask.
    if (m_pITimerService != nullptr && m_pIActivationService->IsCurrentServicingThread())
    {
        m_pITimerService->DropAllTimers(this);
        m_pIMessageService->DropAllMessages(this);
    }
    // The reverse of the order in Activate. The activation service goes last, as the check above
    // still needs it.
    ReleaseIf(m_pITimerService);
    ReleaseIf(m_pISocketService);
    ReleaseIf(m_pIMessageService);
    ReleaseIf(m_pIActivationService);
}

} // namespace JxTech
