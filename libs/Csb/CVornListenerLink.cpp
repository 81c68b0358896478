#include "Csb/CVornListenerLink.h"

#include "Basic/FrameworkTraceNodes.h"
#include "ServicingThread/CPostedCall.h"

#include <utility>

namespace JxTech
{

namespace
{

// Runs the calls that arrive as messages of their own.
struct CPostedCallRunner final : IMessageServiceMgr
{
    void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler* pParams) override { CPostedCall::Run(*pParams); }
};
constinit CPostedCallRunner g_runner;

auto PosterOf(const CEComPtr<IMessageService>& rService)
{
    return [&rService](bool bWaitCompletion, CMarshaler* pParams) {
        return rService->PostMessage(&g_runner, bWaitCompletion, 0, pParams);
    };
}

void TraceDropped(bool bWaitCompletion)
{
    JxTrace1(nullptr, g_stAllTracesNode, "CVornListenerLink::Call dropped, its object has gone. WaitingCompletion=%d",
             bWaitCompletion);
}

} // namespace

CVornListenerLinkBase::CVornListenerLinkBase(void* pListener, const CEventDriven& rOnThread) : m_pListener(pListener)
{
    const auto thread = CEComPtr<IEComUnknown>::Attach(rOnThread.GetIEComUnknown());
    if (JX_ASSERT(thread))
    {
        m_service.QueryFrom(thread.Get());
    }
}

void CVornListenerLinkBase::Detach()
{
    m_pListener.store(nullptr, std::memory_order_release);
    CEComPtr<IMessageService> service; // Given back without the lock.
    CMutexLock lock(m_mutex);
    std::swap(service, m_service);
}

JxResult CVornListenerLinkBase::PostCall(TCall pCall, TRun pfnRun, bool bMayComeTooLate)
{
    const CEComPtr<IMessageService> service = GetService();
    if (!service)
    {
        return resFE_INVALID_STATE;
    }
    return CPostedCall::Post(PosterOf(service),
                             [spThis = shared_from_this(), service, pCall = std::move(pCall), pfnRun, bMayComeTooLate] {
                                 if (void* const pListener = spThis->GetAnyListener())
                                 {
                                     pfnRun(pCall.get(), pListener);
                                 }
                                 else if (!bMayComeTooLate)
                                 {
                                     TraceDropped(false);
                                 }
                             });
}

JxResult CVornListenerLinkBase::WaitCall(const void* pCall, TRun pfnRun)
{
    const CEComPtr<IMessageService> service = GetService();
    JxResult res = resFE_INVALID_STATE;
    if (!service)
    {
        return res;
    }
    auto run = [&] {
        if (void* const pListener = GetAnyListener())
        {
            pfnRun(pCall, pListener);
            res = resS_OK;
        }
        else
        {
            TraceDropped(true);
        }
    };
    const JxResult resPost = CPostedCall::Wait(PosterOf(service), run);
    return JxFailed(resPost) ? resPost : res;
}

CEComPtr<IMessageService> CVornListenerLinkBase::GetService() const
{
    CMutexLock lock(m_mutex);
    return m_service;
}

} // namespace JxTech
