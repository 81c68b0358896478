#include "Rtcp/CRtcpService.h"

#include "Kernel/CTimer.h"
#include "Rtcp/RtcpTrace.h"

namespace JxTech
{

CRtcpService::CRtcpService()
{
    CRtcpInitializer::Initialize();
}

CRtcpService::~CRtcpService()
{
    Terminate();
    CRtcpInitializer::Finalize();
}

JxResult CRtcpService::Initialize(bool bOwnThread)
{
    if (!bOwnThread || m_pThread != nullptr)
    {
        return resS_OK;
    }
    auto pThread = std::make_unique<CThread>();
    const JxResult res = pThread->StartThread(PollingThread, this, "CRtcpService::PollingThread", 0, CThread::eNORMAL);
    if (JxSucceeded(res))
    {
        m_pThread = std::move(pThread);
    }
    return res;
}

void CRtcpService::Terminate()
{
    if (m_pThread != nullptr)
    {
        m_semStop.Signal();
        m_pThread.reset();
    }
    CMutexLock lock(m_mutex);
    m_vecSessions.clear();
}

void* CRtcpService::PollingThread(void* pThis)
{
    CRtcpService& rService = *static_cast<CRtcpService*>(pThis);
    while (!rService.m_semStop.Wait(uPERIOD_MS))
    {
        rService.Process();
    }
    return nullptr;
}

bool CRtcpService::Process()
{
    CMutexLock lock(m_mutex);
    if (m_vecSessions.empty())
    {
        return false;
    }
    m_pollSet.Poll(0);
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    for (const auto& pSession : m_vecSessions)
    {
        pSession->RtcpTxMgr(uNowMs);
    }
    return true;
}

CRtcpSession* CRtcpService::CreateRtcpSession()
{
    CMutexLock lock(m_mutex);
    return m_vecSessions.emplace_back(std::make_unique<CRtcpSession>(m_mutex, m_pollSet)).get();
}

JxResult CRtcpService::DeleteRtcpSession(CRtcpSession* pSession)
{
    CMutexLock lock(m_mutex);
    return std::erase_if(m_vecSessions, [pSession](const auto& pOwn) { return pOwn.get() == pSession; }) != 0
               ? resS_OK
               : RefuseRtcp(resFE_FAIL, "CRtcpService", this, "DeleteRtcpSession-Session not found");
}

} // namespace JxTech
