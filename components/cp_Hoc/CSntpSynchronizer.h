#pragma once

#include "Time/CSntpClient.h"

namespace JxTech
{

// Gives the machine's clock each time that another source tells.
class CTimeSource final : public IExternalTimeSource
{
public:
    explicit CTimeSource(IExternalTimeSource& rExternalSource) : m_rExternalSource(rExternalSource) {}

    JxResult GetExternalTime(CTime& rTime) override;

private:
    IExternalTimeSource& m_rExternalSource;
};

// Keeps the clocks of the process and of the machine by one time server. One thread uses it.
class CSntpSynchronizer
{
public:
    CSntpSynchronizer();
    ~CSntpSynchronizer(); // Waits for a query that runs.

    void SetRemoteServer(CFqdn& rServer); // A server without a port gets the usual one.
    const CFqdn& GetRemoteServer() const { return m_remoteServer; }
    void SetSynchronizationPeriodMs(uint32_t uMs);
    void SetSynchronizationPeriodMsOnError(uint32_t uMs);

    void Start(); // Asks at once, also when it was started.
    void Stop();

    // For this process and for other programs. False when either could not be told.
    static bool SetSystemTimeZone(const CString& rstrTimeZone);

private:
    CSntpClient m_client;
    CTimeSource m_timeSource{m_client};
    CFqdn m_remoteServer;
};

} // namespace JxTech
