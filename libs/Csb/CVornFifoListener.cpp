#include "Csb/CVornFifoListener.h"

#include "Basic/JxAssert.h"
#include "ECom/CEComPtr.h"

namespace JxTech
{

JxResult CVornFifoListener::Activate(IVornFifoListener* pListener, const CEventDriven* pOnThread)
{
    if (pListener == nullptr || pOnThread == nullptr)
    {
        return resFE_FAIL;
    }
    m_pListener = pListener;
    const JxResult res = CEventDriven::Activate(CEComPtr<IEComUnknown>::Attach(pOnThread->GetIEComUnknown()).Get());
    JX_ASSERT(JxSucceeded(res));
    return res;
}

JxResult CVornFifoListener::AddFd(int nFd)
{
    if (m_pISocketService == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    const JxResult res = m_pISocketService->RegisterSocket(nFd, this, nullptr);
    return JxFailed(res) ? res : m_pISocketService->EnableEventsDetection(nFd, eSOCKET_READABLE);
}

JxResult CVornFifoListener::RemoveFd(int nFd)
{
    return m_pISocketService == nullptr ? resFE_INVALID_STATE : m_pISocketService->UnregisterSocket(nFd, nullptr);
}

void CVornFifoListener::EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque)
{
    if ((uEvents & eSOCKET_READABLE) == 0)
    {
        return;
    }
    bool bKeepWatching = true;
    const bool bConsumed = m_pListener->OnDataReady(nSocket, bKeepWatching);
    if (JX_ASSERT_MSG(bConsumed, "No listener or listener did not consume data") && bKeepWatching)
    {
        const JxResult res = m_pISocketService->EnableEventsDetection(nSocket, eSOCKET_READABLE);
        JX_ASSERT(JxSucceeded(res));
    }
}

} // namespace JxTech
