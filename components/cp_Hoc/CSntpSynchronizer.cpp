#include "cp_Hoc/CSntpSynchronizer.h"

#include "Basic/FrameworkTraceNodes.h"
#include "cp_Hoc/CTimeUpdater.h"
#include "cp_Hoc/HostSystem.h"
#include "platform/Clock.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uSNTP_PORT = 123;
constexpr uint64_t uQUERY_TIMEOUT_MS = 15'000;
constexpr char szTIME_ZONE_FILE[] = "/etc/TZ";

} // namespace

JxResult CTimeSource::GetExternalTime(CTime& rTime)
{
    const JxResult res = m_rExternalSource.GetExternalTime(rTime);
    if (JxFailed(res))
    {
        return res;
    }
    const int64_t nEpoch = int64_t{CTime::GetJulianDate(1970, 1, 1)} * CTime::uMS_PER_DAY;
    const int64_t nMs = std::max(rTime.GetMoment(true) - nEpoch, int64_t{0});
    const int nSuccess = SetMachineClock({.tv_sec = nMs / 1000, .tv_nsec = static_cast<long>(nMs % 1000 * 1'000'000)});
    JX_ASSERT(nSuccess == 0);
    return res;
}

CSntpSynchronizer::CSntpSynchronizer()
{
    m_client.SetTimeoutMs(uQUERY_TIMEOUT_MS);
    CTimeUpdater::Instance()->SetExternalTimeSource(&m_timeSource);
}

CSntpSynchronizer::~CSntpSynchronizer()
{
    Stop();
    CTimeUpdater::Instance()->SetExternalTimeSource(nullptr);
}

void CSntpSynchronizer::SetRemoteServer(CFqdn& rServer)
{
    if (!rServer.IsEmpty() && rServer.GetPort() == 0)
    {
        rServer.SetPort(uSNTP_PORT);
    }
    m_client.InsertServer(rServer);
    m_remoteServer = rServer;
}

void CSntpSynchronizer::SetSynchronizationPeriodMs(uint32_t uMs)
{
    CTimeUpdater::Instance()->SetSynchronizationPeriodMs(uMs);
}

void CSntpSynchronizer::SetSynchronizationPeriodMsOnError(uint32_t uMs)
{
    CTimeUpdater::Instance()->SetSynchronizationPeriodMsOnError(uMs);
}

void CSntpSynchronizer::Start()
{
    CTimeUpdater::Instance()->StartUpdate();
}

void CSntpSynchronizer::Stop()
{
    CTimeUpdater::Instance()->StopUpdate();
}

bool CSntpSynchronizer::SetSystemTimeZone(const CString& rstrTimeZone)
{
    const bool bAccepted = CTime::SetSystemTimeZone(rstrTimeZone.CStr());
    const char* const pszStep = HostSystem::WriteInPlace(szTIME_ZONE_FILE, rstrTimeZone + '\n');
    tzset();
    if (pszStep != nullptr)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to %s the SNTP synchronizer's %s file.",
                 pszStep == std::string_view("open") ? "open/create" : pszStep, szTIME_ZONE_FILE);
    }
    return bAccepted && pszStep == nullptr;
}

} // namespace JxTech
