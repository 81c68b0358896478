#pragma once

#include "Basic/CMutex.h"
#include "Kernel/CSemaphore.h"
#include "Network/CFqdn.h"
#include "Network/CUdpSocket.h"
#include "Time/IExternalTimeSource.h"

namespace JxTech
{

// Asks a time server for the time (RFC 4330). It sets no clock.
//
// Any thread may use it; one query runs at a time, on the thread that asks.
class CSntpClient final : public IExternalTimeSource
{
public:
    CSntpClient() = default;
    CSntpClient(const CSntpClient&) = delete;
    CSntpClient& operator=(const CSntpClient&) = delete;
    ~CSntpClient() { m_semQuery.Wait(); } // For the query that runs.

    // For all of a query: its turn, the server's address and the answer.
    void SetTimeoutMs(uint64_t uTimeoutMs);
    // How many requests are sent, a second apart, while there is no answer.
    void SetRetryCount(uint16_t uCount);

    // There is one server: a new one replaces it.
    void InsertServer(const CFqdn& rServer);
    void ClearServerList() { InsertServer(CFqdn()); }

    // As the time-out of a query: the one that was set.
    static constexpr uint64_t uUSUAL_TIMEOUT = UINT64_MAX;

    // These answer the time in UTC; a failure leaves everything as it was. resSW_WARNING: the server itself is not
    // synchronised. It is believed until it has once been.
    JxResult QueryServer(CTime& rTime, uint64_t uTimeoutMs);
    JxResult QueryServer(uint32_t& ruJulianDay, uint32_t& ruMilliseconds, uint64_t uTimeoutMs);
    JxResult QueryServer(uint16_t& ruYear, uint16_t& ruMonth, uint16_t& ruDay, uint16_t& ruHour, uint16_t& ruMinute,
                         uint16_t& ruSecond, uint16_t& ruMillisecond, uint64_t uTimeoutMs);
    JxResult GetExternalTime(CTime& rTime) override { return QueryServer(rTime, uUSUAL_TIMEOUT); }

private:
    struct SConfig
    {
        CFqdn server;
        uint64_t uTimeoutMs = 15'000;
        unsigned uTransmissions = 2;
    };

    JxResult ProtectedQueryServer(const SConfig& rConfig, uint64_t uDeadlineMs, CTime& rTime);
    JxResult Connect(const CFqdn& rServer, uint64_t uDeadlineMs, CUdpSocket& rSocket);
    static bool ReadAnswer(std::span<const uint8_t> answer, uint32_t uQuery, CTime& rTime);

    CMutex m_mutex;
    SConfig m_stConfig;

    const CBinarySemaphore m_semQuery{1};
    uint32_t m_uQuery = 1;      // Comes back in the answer: a late one to a former query does not count.
    CFqdn m_synchronizedServer; // The last one that was.
};

} // namespace JxTech
