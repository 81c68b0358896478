/*
 * Asks a time server for the time over UDP and turns its answer into a CTime. QueryServer copies
 * the settings under m_mutex, waits for its turn at m_semQuery and lets ProtectedQueryServer do
 * the exchange: Connect finds an address, requests go out until ReadAnswer accepts a reply or the
 * deadline passes. The semaphore also guards m_uQuery, the number that ties an answer to its
 * query, and m_synchronizedServer. One deadline covers the waiting, the lookups and the exchange.
 */
#include "Time/CSntpClient.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"
#include "Resolver/DnsLookups.h"

#include <algorithm>
#include <poll.h>

namespace JxTech
{

namespace
{

constexpr size_t uMESSAGE_SIZE = 48;
constexpr size_t uORIGINATE_TIME = 24;
constexpr size_t uTRANSMIT_TIME = 40;
constexpr unsigned uLEAP_SHIFT = 6;
constexpr uint8_t uNOT_SYNCHRONIZED = 3; // A server that has just started, or that knows no other one.

constexpr uint64_t uRETRY_MS = 1000;

uint32_t ReadNumber(const uint8_t* pu)
{
    // Copied because the bytes need not be aligned for a 32-bit number. They come in network
    // order: 00 00 01 00 is 256.
    uint32_t u;
    std::memcpy(&u, pu, sizeof u);
    return ntohl(u);
}

bool IsNotSynchronized(std::span<const uint8_t> answer)
{
    // The two highest bits of the first byte: 0xDC gives 3, 0x1C gives 0.
    return answer[0] >> uLEAP_SHIFT == uNOT_SYNCHRONIZED;
}

uint64_t GetLeftMs(uint64_t uDeadlineMs)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // A deadline that has passed gives 0; the bare subtraction would wrap to a huge time.
    return uDeadlineMs > uNowMs ? uDeadlineMs - uNowMs : 0;
}

} // namespace

void CSntpClient::SetTimeoutMs(uint64_t uTimeoutMs)
{
    CMutexLock lock(m_mutex);
    m_stConfig.uTimeoutMs = uTimeoutMs;
}

void CSntpClient::SetRetryCount(uint16_t uCount)
{
    CMutexLock lock(m_mutex);
    // The number counts the first request too: 3 means three requests at most, not four.
    m_stConfig.uTransmissions = uCount;
}

void CSntpClient::InsertServer(const CFqdn& rServer)
{
    CMutexLock lock(m_mutex);
    // There is room for one server; a second call replaces the first one's.
    m_stConfig.server = rServer;
}

JxResult CSntpClient::QueryServer(CTime& rTime, uint64_t uTimeoutMs)
{
    // Working on a copy keeps the setters from blocking during a query; what they change holds for
    // the next one.
    SConfig stConfig;
    {
        CMutexLock lock(m_mutex);
        stConfig = m_stConfig;
    }
    if (uTimeoutMs != uUSUAL_TIMEOUT)
    {
        stConfig.uTimeoutMs = uTimeoutMs;
    }
    if (stConfig.server.IsEmpty())
    {
        JxTrace2(nullptr, g_stFrameworkTime, "CSntpClient(%p)::QueryServer-Invalid state: NULL server.", this);
        return resFE_FAIL;
    }

    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // The timeout is cut so that the sum cannot overflow: UINT64_MAX gives a deadline of
    // UINT64_MAX. It is fixed before the semaphore, so time spent behind another query counts.
    const uint64_t uDeadlineMs = uNowMs + std::min(stConfig.uTimeoutMs, UINT64_MAX - uNowMs);
    if (!m_semQuery.Wait(stConfig.uTimeoutMs))
    {
        JxTrace2(nullptr, g_stFrameworkTime, "CSntpClient(%p)::QueryServer-Timeout.", this);
        return resFE_FAIL;
    }
    const JxResult res = ProtectedQueryServer(stConfig, uDeadlineMs, rTime);
    // Raised after failures as well and before the next query may start, so a late answer to this
    // one no longer matches.
    ++m_uQuery;
    m_semQuery.Signal();
    return res;
}

JxResult CSntpClient::QueryServer(uint32_t& ruJulianDay, uint32_t& ruMilliseconds, uint64_t uTimeoutMs)
{
    CTime time(false);
    const JxResult res = QueryServer(time, uTimeoutMs);
    // A warning, the time of an unsynchronized server, passes as well. After a failure the
    // caller's variables stay as they were.
    if (JxSucceeded(res))
    {
        time.GetJulianDateAndTime(ruJulianDay, ruMilliseconds, true);
    }
    return res;
}

JxResult CSntpClient::QueryServer(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour,
                                  uint16_t& ruMinute, uint16_t& ruSecond, uint16_t& ruMillisecond, uint64_t uTimeoutMs)
{
    CTime time(false);
    const JxResult res = QueryServer(time, uTimeoutMs);
    if (JxSucceeded(res))
    {
        time.GetDateAndTime(ruYear, ruMonth, ruDay, ruHour, ruMinute, ruSecond, ruMillisecond, true);
    }
    return res;
}

JxResult CSntpClient::Connect(const CFqdn& rServer, uint64_t uDeadlineMs, CUdpSocket& rSocket)
{
    bool bResolved = false;
    JxResult res = resFE_FAIL;
    for (const auto eFamily : {CSocketAddr::eINET6, CSocketAddr::eINET})
    {
        // Some name servers keep silent when they are asked for an IPv6 address: half of the time is for the other one.
        const uint64_t uLookupMs = GetLeftMs(uDeadlineMs) / (eFamily == CSocketAddr::eINET6 ? 2 : 1);
        CSocketAddr address;
        if (!GetHostByName(rServer.GetHost().CStr(), address, eFamily, uLookupMs))
        {
            continue;
        }
        bResolved = true;
        address.SetPort(rServer.GetPort());
        // Many servers have an IPv6 address, and many networks no way there.
        if (JxSucceeded(res = rSocket.Create(eFamily)) && JxSucceeded(res = rSocket.SetBlocking(false)) &&
            JxSucceeded(res = rSocket.Bind(nullptr)) && JxSucceeded(res = rSocket.Connect(&address)))
        {
            return res;
        }
        // The same socket object is created anew for the other family.
        rSocket.Close();
    }
    if (!bResolved)
    {
        JxTrace2(nullptr, g_stFrameworkTime, "CSntpClient(%p)::ProtectedQueryServer-Cannot get host by name.", this);
    }
    return res;
}

// The caller must hold m_semQuery.
JxResult CSntpClient::ProtectedQueryServer(const SConfig& rConfig, uint64_t uDeadlineMs, CTime& rTime)
{
    CUdpSocket socket;
    JxResult res = Connect(rConfig.server, uDeadlineMs, socket);
    if (JxFailed(res))
    {
        return res;
    }

    constexpr uint8_t uVERSION_3_CLIENT = 0x1B;
    constexpr uint8_t uPOLL_INTERVAL = 6;
    uint8_t auRequest[uMESSAGE_SIZE] = {uVERSION_3_CLIENT, 0, uPOLL_INTERVAL};
    // The number travels as the time of transmission, which a server sends back as the originate
    // time; ReadAnswer looks for it there.
    const uint32_t uQuery = htonl(m_uQuery);
    std::memcpy(&auRequest[uTRANSMIT_TIME], &uQuery, sizeof uQuery);

    unsigned uRequestsLeft = rConfig.uTransmissions;
    // 0 is long past, so the first request goes out at once.
    uint64_t uNextRequestMs = 0;
    while (const uint64_t uLeftMs = GetLeftMs(uDeadlineMs))
    {
        // Once all requests are sent, the rest of the time is spent listening.
        uint64_t uWaitMs = uLeftMs;
        if (uRequestsLeft > 0)
        {
            if (GetLeftMs(uNextRequestMs) == 0)
            {
                unsigned uSent = 0;
                if (JxFailed(res = socket.Send(auRequest, sizeof auRequest, &uSent)))
                {
                    return res;
                }
                --uRequestsLeft;
                uNextRequestMs = CTimer::GetSystemUpTimeMs() + uRETRY_MS;
            }
            uWaitMs = std::min(uLeftMs, GetLeftMs(uNextRequestMs));
        }

        pollfd stPoll{socket.GetHandle(), POLLIN, 0};
        // poll takes an int, so longer waits are cut and the loop goes round again. It does so
        // after a timeout or an interruption too, and then sees whether a request is due.
        if (poll(&stPoll, 1, static_cast<int>(std::min<uint64_t>(uWaitMs, INT32_MAX))) <= 0)
        {
            continue;
        }
        // Zeroed because the first byte is looked at even when nothing was received.
        uint8_t auAnswer[uMESSAGE_SIZE] = {};
        unsigned uSize = 0;
        res = socket.Recv(auAnswer, sizeof auAnswer, &uSize);
        const bool bSynchronized = !IsNotSynchronized(auAnswer);
        // Once a server has answered synchronized, its unsynchronized answers are passed over
        // until the deadline. From another server such a time is taken, but with a warning.
        if (JxSucceeded(res) && (bSynchronized || !(rConfig.server == m_synchronizedServer)) &&
            ReadAnswer({auAnswer, uSize}, m_uQuery, rTime))
        {
            m_synchronizedServer = bSynchronized ? rConfig.server : m_synchronizedServer;
            return bSynchronized ? resS_OK : resSW_WARNING;
        }
        // A datagram that poll announced may be gone by the time it is read; that is no reason to
        // give up.
        if (JxFailed(res) && res != resFE_TAVIKFW_NET_SOCK_WOULDBLOCK)
        {
            return res;
        }
    }
    JxTrace2(nullptr, g_stFrameworkTime, "CSntpClient(%p)::ProtectedQueryServer-Time is exceeding timeout value.",
             this);
    return resFE_FAIL;
}

bool CSntpClient::ReadAnswer(std::span<const uint8_t> answer, uint32_t uQuery, CTime& rTime)
{
    if (answer.size() < uMESSAGE_SIZE || ReadNumber(&answer[uORIGINATE_TIME]) != uQuery)
    {
        return false;
    }
    uint64_t uSeconds = ReadNumber(&answer[uTRANSMIT_TIME]);
    const uint64_t uFraction = ReadNumber(&answer[uTRANSMIT_TIME + 4]);
    if (uSeconds == 0)
    {
        return false;
    }
    // The seconds since 1900 begin again at 0 in 2036.
    constexpr uint64_t uFIRST_HALF_OF_ERA = 0x80000000;
    // Numbers with the highest bit clear belong to the era from 2036 on: 100 becomes 4294967396.
    // Those with it set stay as they are and reach from 1968 to 2036.
    uSeconds += uSeconds < uFIRST_HALF_OF_ERA ? uint64_t{1} << 32 : 0;
    constexpr uint64_t uYEAR_2005 = 3'313'526'400;
    // The cast takes the added era off again, since the query number has just 32 bits.
    if (IsNotSynchronized(answer) && (uSeconds < uYEAR_2005 || static_cast<uint32_t>(uSeconds) == uQuery))
    {
        return false; // Nobody has set its clock, or it refuses to serve and sends our number back.
    }

    constexpr int64_t nMOMENT_OF_1900 = int64_t{2'415'021} * CTime::uMS_PER_DAY;
    // The fraction counts in 2^-32 seconds: 0x80000000 * 1000 >> 32 is 500 ms. rTime is written
    // nowhere else here, so a refused answer leaves it alone.
    rTime.SetMoment(nMOMENT_OF_1900 + static_cast<int64_t>(uSeconds * 1000 + (uFraction * 1000 >> 32)), true);
    return true;
}

} // namespace JxTech
