#pragma once

#include "Cap/CMemoryQueue.h"
#include "Kernel/CThread.h"
#include "Network/CFqdn.h"
#include "Network/CUdpSocket.h"
#include "NlmCore/NlmCoreSyslog.h"
#include "Resolver/IAsyncResolverUser.h"

namespace JxTech
{

// Sends lines to one syslog server, each as a datagram. Any thread may call it.
//
// Lines wait while there is no server. When too many wait, the oldest go, and the server is told that some are lost.
// Whoever logs also sends, so that the last words of a dying process get out; what it has no time for follows on
// the client's own thread.
class CNlmCoreSyslogClient : private IAsyncResolverUser
{
public:
    CNlmCoreSyslogClient();
    ~CNlmCoreSyslogClient() { Terminate(); } // Nobody else may use it any more.

    // Starts and ends its thread, without which no server is found. It may be activated again.
    JxResult Activate(CThread::EPriority ePriority);
    void Terminate();

    // The server is looked up now and every 30 s. Port 0 stands for 514.
    void SetServerFqdn(const CFqdn& rServer);
    // Whether lines are sent, or only wait. resFE_FAIL when it is started already.
    JxResult StartService();
    void StopService();

    // At most this many lines in each period; the others wait.
    void SetBandwidthLimitationState(bool bLimited);
    void SetBandwidthLimitation(uint32_t uLines, uint32_t uPeriodMs);
    // Forgets the lines that wait.
    JxResult SetQueueSize(uint32_t uBytes);

    // The tag may be null, except for a diagnostic trace. The facility counts for eLOG_CALLERS_FACILITY alone: 128 is
    // local0. Without arguments (null) the format is plain text. A line of more than 1024 characters is dropped;
    // control characters but the tab become blanks.
    void SendMessage(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass, uint8_t uFacility,
                     const char* pszFormat, va_list* pArguments);
    // A line that is complete, with its priority.
    void ForwardLine(std::string_view line);

    void RegisterSyslogHanlder(CNlmCoreSyslogHandler pfnHandler, void* pOpaque);

private:
    class CLock;

    // Queues what write(buffer) writes, of at most uMaxSize characters; nothing when it answers 0.
    template <typename TWrite>
    void Queue(uint32_t uMaxSize, const TWrite& write);

    // Each sends what it may and asks for a later pass when something is left.
    void SendWaitingLines();
    bool SendOldestLine(); // Whether another may follow. The caller holds the mutex.
    bool Send(const void* pLine, unsigned uLength);
    void ResumeAt(uint64_t uTimeMs); // The caller holds the mutex.

    static void* ThreadBody(void* pThis);
    void Serve();
    void FindServer();
    void LookUpServer(CSocketAddr::EAddressFamily eFamily);
    void UseServer(CSocketAddr address); // An any address: there is none.
    bool IsConnectedTo(const CSocketAddr& rServer);

    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque) override;
    void EvGetHostByAddressResponse(CList<CString>&, void*) override {}
    void EvGetServicesResponse(CList<SSrvRecord>&, void*) override {}
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>&, void*) override {}

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    CMemoryQueue m_queue;     // One line in each record, without an end.
    bool m_bLost = false;     // Lines were, and the server does not know yet.
    uint16_t m_uSequence = 0; // Of the next diagnostic trace.
    CNlmCoreSyslogHandler m_pfnHandler = nullptr;
    void* m_pHandlerOpaque = nullptr;

    bool m_bStarted = false;
    CFqdn m_server;
    CUdpSocket m_socket; // Connected to the server whenever lines can be sent.

    bool m_bLimited = false;
    uint32_t m_uMaxLines = 100;
    uint32_t m_uPeriodMs = 1000;
    uint32_t m_uLinesInPeriod = 0;
    uint64_t m_uPeriodStartMs = 0;

    CThread m_thread;
    CBinarySemaphore m_semWake{0};
    bool m_bTerminating = false;
    uint64_t m_uLookUpMs = 0;                                          // When the thread looks for the server,
    uint64_t m_uResumeMs = UINT64_MAX;                                 // and when it goes on sending.
    CSocketAddr::EAddressFamily m_eLookUpFamily = CSocketAddr::eINET6; // Of the look-up that runs.
};

} // namespace JxTech
