#include "NlmCore/CNlmCoreSyslogClient.h"

#include "Csb/CVornWatchdog.h"
#include "Kernel/CTimer.h"
#include "Network/LocalAddresses.h"
#include "Resolver/CAsyncResolver.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint32_t uQUEUE_SIZE = 65536;
constexpr uint32_t uMAX_LINE = 1024;
constexpr unsigned uLINES_IN_A_ROW = 11;
constexpr uint64_t uPAUSE_MS = 200;
constexpr uint64_t uLOOK_UP_PERIOD_MS = 30'000;
constexpr uint32_t uCLIENT_WATCHDOG_MS = 120'000;
constexpr uint16_t uSYSLOG_PORT = 514;

constexpr uint8_t uFACILITY_USER = 1 << 3;
constexpr uint8_t uFACILITY_LOCAL7 = 23 << 3;

constexpr uint8_t SeverityOf(uint32_t uLevel)
{
    return (uLevel & (eTRACE_CRITICAL | 0x01)) != 0 ? 2
           : (uLevel & eTRACE_ERROR) != 0           ? 3
           : (uLevel & eTRACE_WARNING) != 0         ? 4
           : (uLevel & eTRACE_INFO) != 0            ? 6
                                                    : 7;
}

constexpr uint8_t PriorityOf(ELogClass eClass, uint8_t uFacility, ESyslogTracesLevel eLevel)
{
    return SeverityOf(eLevel) + (eClass == eLOG_DIAGNOSTIC_TRACE ? uFACILITY_LOCAL7
                                 : eClass == eLOG_NOTIFICATION   ? uFACILITY_USER
                                                                 : uFacility);
}

// What goes wrong while a client works on its lines is traced, and would come back to it as a line.
thread_local bool ms_bInClient = false;

} // namespace

class CNlmCoreSyslogClient::CLock
{
public:
    explicit CLock(const CNlmCoreSyslogClient& rClient) : m_lock(rClient.m_mutex) { ms_bInClient = true; }
    ~CLock() { ms_bInClient = false; }

private:
    const CMutexLock m_lock;
};

CNlmCoreSyslogClient::CNlmCoreSyslogClient()
{
    m_queue.Initialize(uQUEUE_SIZE, sizeof(uint32_t));
}

JxResult CNlmCoreSyslogClient::Activate(CThread::EPriority ePriority)
{
    m_bTerminating = false;
    m_uLookUpMs = 0;
    return m_thread.StartThread(&ThreadBody, this, "CNlmCoreSyslogClient", 0, ePriority);
}

void CNlmCoreSyslogClient::Terminate()
{
    {
        CLock lock(*this);
        m_bTerminating = true;
        m_semWake.Signal();
    }
    m_thread.Join(nullptr);
    if (CAsyncResolver* const pResolver = CAsyncResolver::GetInstance())
    {
        pResolver->Cancel(this, nullptr);
    }
}

void CNlmCoreSyslogClient::SetServerFqdn(const CFqdn& rServer)
{
    CLock lock(*this);
    m_server = CFqdn(rServer.GetHost(), rServer.GetPort() == 0 ? uSYSLOG_PORT : rServer.GetPort());
    m_uLookUpMs = 0;
    m_semWake.Signal();
}

JxResult CNlmCoreSyslogClient::StartService()
{
    CLock lock(*this);
    if (m_bStarted)
    {
        return resFE_FAIL;
    }
    m_bStarted = true;
    m_uLookUpMs = 0;
    m_semWake.Signal();
    return resS_OK;
}

void CNlmCoreSyslogClient::StopService()
{
    CLock lock(*this);
    m_bStarted = false;
    m_socket.Close();
}

void CNlmCoreSyslogClient::SetBandwidthLimitationState(bool bLimited)
{
    CLock lock(*this);
    if (bLimited && !m_bLimited)
    {
        m_uPeriodStartMs = CTimer::GetSystemUpTimeMs();
        m_uLinesInPeriod = 0;
    }
    m_bLimited = bLimited;
}

void CNlmCoreSyslogClient::SetBandwidthLimitation(uint32_t uLines, uint32_t uPeriodMs)
{
    CLock lock(*this);
    m_uMaxLines = uLines;
    m_uPeriodMs = uPeriodMs;
}

JxResult CNlmCoreSyslogClient::SetQueueSize(uint32_t uBytes)
{
    CLock lock(*this);
    m_bLost = m_bLost || !m_queue.IsEmpty();
    m_queue.Uninitialize();
    return m_queue.Initialize(uBytes, sizeof(uint32_t)) ? resS_OK : resFE_FAIL;
}

void CNlmCoreSyslogClient::RegisterSyslogHanlder(CNlmCoreSyslogHandler pfnHandler, void* pOpaque)
{
    CLock lock(*this);
    m_pfnHandler = pfnHandler;
    m_pHandlerOpaque = pOpaque;
}

template <typename TWrite>
void CNlmCoreSyslogClient::Queue(uint32_t uMaxSize, const TWrite& write)
{
    if (ms_bInClient)
    {
        return;
    }
    {
        CLock lock(*this);
        char* pszLine = nullptr;
        while ((pszLine = static_cast<char*>(m_queue.Push(uMaxSize))) == nullptr)
        {
            m_bLost = true;
            unsigned uIgnored = 0;
            if (m_queue.Pop(&uIgnored) == nullptr)
            {
                return; // The queue is too small for any line.
            }
            m_queue.PopFinalize();
        }
        const size_t uLength = write(pszLine);
        if (uLength == 0)
        {
            m_queue.PushCancel();
            return;
        }
        // Callers' names stand in it: for many a server a line feed begins another line. A call record may have tabs.
        std::replace_if(
            pszLine, pszLine + uLength, [](unsigned char c) { return (c < ' ' && c != '\t') || c == 0x7F; }, ' ');
        if (m_pfnHandler != nullptr)
        {
            m_pfnHandler(m_pHandlerOpaque, {pszLine, uLength});
        }
        m_queue.PushFinalize(static_cast<unsigned>(uLength));
    }
    SendWaitingLines();
}

void CNlmCoreSyslogClient::SendMessage(const char* pszTag, ESyslogTracesLevel eLevel, ELogClass eClass,
                                       uint8_t uFacility, const char* pszFormat, va_list* pArguments)
{
    constexpr size_t uROOM = uMAX_LINE + 1; // With the NUL.
    Queue(uROOM, [&](char* pszLine) -> size_t {
        const unsigned uPriority = PriorityOf(eClass, uFacility, eLevel);
        size_t uHeader = eClass == eLOG_DIAGNOSTIC_TRACE
                             ? JxSnprintf(pszLine, uROOM, "<%03u>syslog: %s [%04X] ", uPriority, pszTag, m_uSequence)
                         : pszTag != nullptr ? JxSnprintf(pszLine, uROOM, "<%03u>%s: ", uPriority, pszTag)
                                             : JxSnprintf(pszLine, uROOM, "<%03u>", uPriority);
        const size_t uLeft = uROOM - uHeader;
        const size_t uText = uLeft == 0              ? 0
                             : pArguments == nullptr ? JxSnprintf(pszLine + uHeader, uLeft, "%s", pszFormat)
                                                     : JxVsnprintf(pszLine + uHeader, uLeft, pszFormat, *pArguments);
        if (uText == uLeft)
        {
            return 0;
        }
        m_uSequence += eClass == eLOG_DIAGNOSTIC_TRACE;
        return uHeader + uText;
    });
}

void CNlmCoreSyslogClient::ForwardLine(std::string_view line)
{
    Queue(static_cast<uint32_t>(line.size()), [&](char* pszLine) { return line.copy(pszLine, line.size()); });
}

void CNlmCoreSyslogClient::SendWaitingLines()
{
    for (unsigned u = 0; u < uLINES_IN_A_ROW; ++u)
    {
        CLock lock(*this); // Other threads log meanwhile.
        if (!SendOldestLine())
        {
            return;
        }
    }
    CLock lock(*this);
    if (!m_queue.IsEmpty())
    {
        ResumeAt(CTimer::GetSystemUpTimeMs() + uPAUSE_MS);
    }
}

bool CNlmCoreSyslogClient::SendOldestLine()
{
    if (!m_socket.IsConnected() || (m_queue.IsEmpty() && !m_bLost))
    {
        return false;
    }
    if (m_bLimited)
    {
        const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
        if (uNowMs - m_uPeriodStartMs >= m_uPeriodMs)
        {
            m_uPeriodStartMs = uNowMs;
            m_uLinesInPeriod = 0;
        }
        if (m_uLinesInPeriod >= m_uMaxLines)
        {
            ResumeAt(m_uPeriodStartMs + m_uPeriodMs);
            return false;
        }
    }
    if (m_bLost)
    {
        constexpr std::string_view LOSS = "<188>syslog: syslog [0000] SYSLOG MESSAGES HAS BEEN LOST";
        if (!Send(LOSS.data(), LOSS.size()))
        {
            return false;
        }
        m_bLost = false;
    }

    unsigned uLength = 0;
    const void* const pLine = m_queue.Pop(&uLength);
    if (pLine == nullptr)
    {
        return false;
    }
    if (!Send(pLine, uLength))
    {
        m_queue.PopCancel();
        return false;
    }
    m_queue.PopFinalize();
    ++m_uLinesInPeriod;
    return true;
}

bool CNlmCoreSyslogClient::Send(const void* pLine, unsigned uLength)
{
    unsigned uSent = 0;
    if (JxSucceeded(m_socket.Send(static_cast<const uint8_t*>(pLine), uLength, &uSent)))
    {
        return true;
    }
    ResumeAt(CTimer::GetSystemUpTimeMs() + uPAUSE_MS);
    return false;
}

void CNlmCoreSyslogClient::ResumeAt(uint64_t uTimeMs)
{
    if (m_uResumeMs == UINT64_MAX)
    {
        m_uResumeMs = uTimeMs;
        m_semWake.Signal();
    }
}

void* CNlmCoreSyslogClient::ThreadBody(void* pThis)
{
    static_cast<CNlmCoreSyslogClient*>(pThis)->Serve();
    return nullptr;
}

void CNlmCoreSyslogClient::Serve()
{
    CVornWatchdog& rWatchdog = *CVornWatchdog::Instance();
    CVornWatchdog::STimerInfo* const pWatched = rWatchdog.Register("NlmCoreSyslogClient", uCLIENT_WATCHDOG_MS);
    for (;;)
    {
        const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
        bool bLookUp = false;
        bool bResume = false;
        uint64_t uNextMs = 0;
        {
            CLock lock(*this);
            if (m_bTerminating)
            {
                break;
            }
            if ((bLookUp = m_uLookUpMs <= uNowMs))
            {
                m_uLookUpMs = uNowMs + uLOOK_UP_PERIOD_MS;
            }
            if ((bResume = m_uResumeMs <= uNowMs))
            {
                m_uResumeMs = UINT64_MAX;
            }
            uNextMs = std::min(m_uLookUpMs, m_uResumeMs);
        }
        if (bLookUp)
        {
            FindServer();
        }
        if (bResume)
        {
            SendWaitingLines();
        }
        m_semWake.Wait(uNextMs - uNowMs); // Whoever sets an earlier time signals.
        rWatchdog.IAmAlive(pWatched);
    }
    rWatchdog.Unregister(pWatched);
}

void CNlmCoreSyslogClient::FindServer()
{
    if (CAsyncResolver* const pResolver = CAsyncResolver::GetInstance())
    {
        pResolver->Cancel(this, nullptr); // Not under the lock, which the answer wants too.
    }
    LookUpServer(CSocketAddr::eINET6);
}

void CNlmCoreSyslogClient::LookUpServer(CSocketAddr::EAddressFamily eFamily)
{
    CString strHost;
    {
        CLock lock(*this);
        if (m_bStarted)
        {
            strHost = m_server.GetHost();
        }
    }
    m_eLookUpFamily = eFamily;
    CAsyncResolver* const pResolver = CAsyncResolver::GetInstance();
    if (pResolver == nullptr || strHost.IsEmpty() ||
        JxFailed(pResolver->GetHostByNameA(strHost, this, nullptr, eFamily)))
    {
        UseServer(CSocketAddr());
    }
}

void CNlmCoreSyslogClient::EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void*)
{
    if (rlstAddresses.IsEmpty() && m_eLookUpFamily == CSocketAddr::eINET6)
    {
        LookUpServer(CSocketAddr::eINET);
        return;
    }
    UseServer(rlstAddresses.IsEmpty() ? CSocketAddr() : *rlstAddresses[0]);
}

// A connected socket keeps the unit's address of that time, and sends nothing once the unit has another one.
bool CNlmCoreSyslogClient::IsConnectedTo(const CSocketAddr& rServer)
{
    CSocketAddr peer;
    CSocketAddr own;
    return m_socket.IsConnected() && JxSucceeded(m_socket.GetPeerAddress(&peer)) && peer == rServer &&
           JxSucceeded(m_socket.GetLocalAddress(&own)) && own.IsEqualAddress(GetLocalIPAddr(rServer));
}

void CNlmCoreSyslogClient::UseServer(CSocketAddr address)
{
    CLock lock(*this);
    address.SetPort(m_server.GetPort());
    if (m_bStarted && IsConnectedTo(address))
    {
        return;
    }
    m_socket.Close();
    if (!m_bStarted || !address.IsValidAddress())
    {
        return;
    }
    if (JxSucceeded(m_socket.Create(address.GetAddressFamily())) && JxSucceeded(m_socket.SetBlocking(false)) &&
        JxSucceeded(m_socket.Bind(nullptr)) && JxSucceeded(m_socket.Connect(&address)))
    {
        ResumeAt(0);
    }
    else
    {
        m_socket.Close();
    }
}

} // namespace JxTech
