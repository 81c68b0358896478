#include "SipCore/CoreThread.h"

namespace JxTech
{

namespace
{

class CPostedCallMgr final : public IMessageServiceMgr
{
    void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler* pParams) override { CPostedCall::Run(*pParams); }
};
CPostedCallMgr g_postedCallMgr;

} // namespace

JxResult PostSipMessage(IEComUnknown* pThread, bool bWaitCompletion, CMarshaler* pParams)
{
    CEComPtr<IMessageService> service;
    return pThread == nullptr || JxFailed(service.QueryFrom(pThread))
               ? resFE_INVALID_STATE
               : service->PostMessage(&g_postedCallMgr, bWaitCompletion, 0, pParams);
}

bool IsOn(IEComUnknown* pThread)
{
    CEComPtr<IActivationService> service;
    return pThread != nullptr && JxSucceeded(service.QueryFrom(pThread)) && service->IsCurrentServicingThread();
}

ITimerService* CCoreTimer::GetService()
{
    if (!m_service && g_pCoreThread != nullptr)
    {
        m_service.QueryFrom(g_pCoreThread);
    }
    return m_service.Get();
}

JxResult CCoreTimer::Start(uint64_t uTimeoutMs)
{
    ITimerService* const pService = GetService();
    const JxResult res = pService == nullptr ? resFE_INVALID_STATE
                                             : pService->StartTimer(this, 0, uTimeoutMs, nullptr, ITimerService::eONCE);
    m_bRunning = JxSucceeded(res);
    m_bPeriodic = false;
    return res;
}

JxResult CCoreTimer::StartPeriodic(uint64_t uPeriodMs)
{
    ITimerService* const pService = GetService();
    const JxResult res = pService == nullptr
                             ? resFE_INVALID_STATE
                             : pService->StartTimer(this, 0, uPeriodMs, nullptr, ITimerService::eAFTER_SERVICE);
    m_bRunning = m_bPeriodic = JxSucceeded(res);
    return res;
}

JxResult CCoreTimer::StartDoubling(uint64_t uFirstMs, uint64_t uCeilingMs)
{
    ITimerService* const pService = GetService();
    const JxResult res = pService == nullptr ? resFE_INVALID_STATE
                                             : pService->StartTimer(this, 0, uFirstMs, uCeilingMs, 2, 1, false, nullptr,
                                                                    ITimerService::eAFTER_DEADLINE);
    m_bRunning = m_bPeriodic = JxSucceeded(res);
    return res;
}

void CCoreTimer::Stop()
{
    if (m_bRunning)
    {
        m_service->DropAllTimers(this);
        m_bRunning = false;
    }
}

void CCoreTimer::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (bStopped)
    {
        return;
    }
    m_bRunning = m_bPeriodic;
    const std::function<void()> onExpiry = m_onExpiry; // It may end this timer.
    onExpiry();
}

} // namespace JxTech
