#pragma once

#include "Basic/CMutex.h"
#include "Kernel/CThread.h"
#include "Rtcp/CRtcpSession.h"

namespace JxTech
{

// Owns the RTCP sessions, reads their sockets and lets them send when their time has come.
//
// Any thread may call it and its sessions: they share one lock, which comes after the media lock.
class CRtcpService
{
public:
    static constexpr unsigned uPERIOD_MS = 10;

    CRtcpService();
    ~CRtcpService();

    // Without a thread of its own, the owner calls Process in each period.
    JxResult Initialize(bool bOwnThread);
    // Ends all sessions, without a goodbye.
    void Terminate();
    // Answers whether there are sessions.
    bool Process();

    CRtcpSession* CreateRtcpSession();
    JxResult DeleteRtcpSession(CRtcpSession* pSession);

private:
    static void* PollingThread(void* pThis);

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    CPollSocket m_pollSet;
    std::vector<std::unique_ptr<CRtcpSession>> m_vecSessions;
    CBinarySemaphore m_semStop{0};
    std::unique_ptr<CThread> m_pThread;
};

} // namespace JxTech
