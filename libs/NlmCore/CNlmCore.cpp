#include "NlmCore/CNlmCore.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"

namespace JxTech
{

namespace
{

constexpr uint32_t uWATCHDOG_MS = 50'000;

} // namespace

JxResult CNlmCore::StartS()
{
    const JxResult res = Activate("NlmCore", uWATCHDOG_MS);
    if (JxFailed(res))
    {
        return res;
    }
    m_bStarted = true;
    return OnThread([this] {
        const JxResult resSyslog = CNlmCoreSyslogLogger::Instance()->Activate(CThread::eREAL_TIME_NORMAL);
        JX_ASSERT(JxSucceeded(resSyslog));
        m_localSyslog.Open(m_pISocketService);
        return m_ctrl.Publish("Nlm", this, this);
    });
}

JxResult CNlmCore::StopS()
{
    if (!m_bStarted)
    {
        return resFE_INVALID_STATE;
    }
    m_bStarted = false;
    OnThread([this] {
        m_ctrl.Withdraw();
        m_localSyslog.Close();
        CNlmCoreSyslogLogger::Instance()->Terminate();
    });
    Deactivate();
    return resS_OK;
}

JxResult CNlmCore::SendNotification(const SNlmSnmpMsg& rstMessage)
{
    if (m_notifications.GetSize() == uMAX_NOTIFICATIONS)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "NlmCore is out of memory, Notification dropped");
        return resFE_OUT_OF_MEMORY;
    }
    return m_notifications.Push({rstMessage, CTimer::GetSystemUpTimeMs()});
}

JxResult CNlmCore::GetNotification(SNlmSnmpMsg& rstMessage, uint64_t& ruTimeMs)
{
    const SNotification* const pstOldest = m_notifications.Front();
    if (pstOldest == nullptr)
    {
        return resFE_FAIL;
    }
    rstMessage = pstOldest->m_stMessage;
    ruTimeMs = pstOldest->m_uTimeMs;
    return resS_OK;
}

JxResult CNlmCore::RemoveNotification()
{
    if (m_notifications.IsEmpty())
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CNlmCore : Queue empty");
        return resFE_FAIL;
    }
    m_notifications.Pop();
    return resS_OK;
}

} // namespace JxTech
