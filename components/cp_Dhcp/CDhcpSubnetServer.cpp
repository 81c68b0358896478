/*
 * Keeps one udhcpd process in step with the settings and the network of one subnet. Events about
 * the link or the enabled flag end in FollowState, which starts or stops the server when the
 * wanted state flips. Other changes arm a timer; when it expires the configuration is built again,
 * and the daemon restarts if the text differs or if its running no longer fits the validity of the
 * range. A start relies on ValidateRange having run before it, and the status is reported after
 * it, since it depends on m_pDaemon.
 */
#include "cp_Dhcp/CDhcpSubnetServer.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "Config/ReplaceFile.h"
#include "Csb/CVornThread.h"
#include "ECom/CEComPtr.h"
#include "Kernel/CTimer.h"
#include "cp_Dhcp/DhcpMessages.h"
#include "platform/Root.h"

#include <unistd.h>

#include <utility>

namespace JxTech
{

using namespace DhcpMessages;

namespace
{

constexpr uint64_t uCONFIG_CHANGED_MS = 2000;
constexpr int nSTART_RETRY_MS = 1000;
constexpr uint64_t uWATCH_MS = 5000;
constexpr uint64_t uLONGEST_OUTAGE_MS = 24 * 3600'000;

} // namespace

CDhcpSubnetServer::CDhcpSubnetServer(const CVornConfigurable& rService, IDhcpProvision& rProvision,
                                     const CString& rstrSubnet, const CString& rstrLink)
    : m_rService(rService), m_rProvision(rProvision), m_strSubnet(rstrSubnet), m_stFiles(rstrSubnet),
      m_leases(rService, rProvision, rstrSubnet)
{
    Activate(CEComPtr<IEComUnknown>::Attach(rService.GetIEComUnknown()).Get());
    if (rstrLink.IsEmpty())
    {
        rProvision.SetSubnetConfigStatus(rstrSubnet, IDhcpProvision::eSTATUS_DISABLED); // Nothing can be judged yet.
    }
    else
    {
        PrivEvBindedNetworkAdded(rstrLink);
    }
}

CDhcpSubnetServer::~CDhcpSubnetServer()
{
    // Timers go first, so that none is left pending while the server is taken apart. The file goes
    // last, after the daemon that was given it; StopDhcpSubnetServer leaves it in place, as a
    // restart overwrites it.
    m_pITimerService->DropAllTimers(this);
    StopDhcpSubnetServer();
    unlink(RootedPath(m_stFiles.m_strConfig).c_str());
}

// Changes

void CDhcpSubnetServer::PrivEvBindedNetworkAdded(const CString& rstrLink)
{
    const std::optional<CDhcpNetwork> network = CDhcpNetwork::Find(m_strSubnet);
    if (network != m_network || rstrLink != m_strLink)
    {
        PrivEvBindedNetworkRemoved(); // A daemon that runs serves what is no more.
    }
    m_strLink = rstrLink;
    m_network = network;
    // Must come before FollowState: StartDaemon reads m_bRangeValid, and BuildConfig reads m_start
    // and m_end.
    ValidateRange();
    FollowState();
}

void CDhcpSubnetServer::PrivEvBindedNetworkRemoved()
{
    // An empty link is what makes FollowState want a stop. m_bRangeValid keeps its value, so after
    // a good range the status falls to disabled and not to invalid.
    m_strLink.EraseAll();
    m_network.reset();
    FollowState();
}

void CDhcpSubnetServer::PrivEvRangeConfigChanged()
{
    if (!m_strLink.IsEmpty())
    {
        ValidateRange();
        PrivEvConfigChanged();
    }
}

void CDhcpSubnetServer::PrivEvConfigChanged()
{
    if (m_bStarted)
    {
        m_pITimerService->StartTimer(this, eTIMER_CONFIG_CHANGED, uCONFIG_CHANGED_MS, nullptr, ITimerService::eONCE);
    }
}

void CDhcpSubnetServer::FollowState()
{
    const bool bWanted = !m_strLink.IsEmpty() && m_rProvision.IsSubnetEnabled(m_strSubnet);
    // The exchange stores the new wish and yields the former one, so a repeated event does
    // nothing. m_bStarted is the wish, not the fact: it stays true while a start is being retried
    // or the range is wrong.
    if (std::exchange(m_bStarted, bWanted) != bWanted)
    {
        bWanted ? StartDhcpSubnetServer() : StopDhcpSubnetServer();
    }
}

void CDhcpSubnetServer::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (bStopped)
    {
        return;
    }
    if (uTimer == eTIMER_WATCH)
    {
        WatchDaemon();
        return;
    }
    // Timers by option are numbered from 3, so that of the DNS servers (option 2) is 5. Their wait
    // is over when they fire, so the next BuildConfig drops the provisional lease time. What
    // passes both this test and the next is the start retry, which goes straight to Restart.
    if (uTimer >= eTIMER_AWAITED)
    {
        PrivEvConfigChanged();
        return;
    }
    if (uTimer == eTIMER_CONFIG_CHANGED)
    {
        // The text alone does not decide. A wrong end address is replaced by the bound of the
        // pool, so correcting it to that very bound leaves the text as it was, yet a daemon is now
        // due. Hence the first comparison: a valid range must have a daemon, an invalid one none.
        if (m_bRangeValid == (m_pDaemon != nullptr) && BuildConfig() == m_strConfig)
        {
            return; // Another subnet was meant, or the value that the unit has learned is the old one.
        }
        m_rService.Notify(ms_stCONFIG_CHANGED, {m_strSubnet});
    }
    Restart();
}

void CDhcpSubnetServer::Restart()
{
    // The timer for changes is not cancelled by StopDhcpSubnetServer and may fire after a stop,
    // which must not bring the daemon back.
    if (m_bStarted)
    {
        StopDhcpSubnetServer();
        StartDhcpSubnetServer();
    }
}

// Nobody tells when the daemon dies, nor when the name of the time server can be resolved at last.
void CDhcpSubnetServer::WatchDaemon()
{
    // No null check is needed: the watch timer is armed after m_pDaemon is set and stopped before
    // it is emptied.
    if (!m_pDaemon->IsAlive())
    {
        Restart();
    }
    else if (m_bTimeServerLacking && !Lacks(eDHCP_OPTION_NTP_SERVERS))
    {
        PrivEvConfigChanged();
    }
}

bool CDhcpSubnetServer::Lacks(EDhcpOption eOption) const
{
    return m_rProvision.IsOptionEnabled(m_strSubnet, eOption) &&
           m_rProvision.GetOptionValues(m_strSubnet, eOption).IsEmpty();
}

// In a network without such servers they never come, and its clients must live on when the unit is switched off. But
// those that an outage has taken come back, and clients with a long lease would not hear of them for half a day.
bool CDhcpSubnetServer::Awaits(EDhcpOption eOption)
{
    SAwaited& rst = m_astAwaited[eOption];
    const bool bLearned = m_rProvision.IsOptionLearned(m_strSubnet, eOption);
    if (!bLearned || !Lacks(eOption))
    {
        // Resets m_uUntilMs to 0 as well, so the next loss begins a new wait, and notes whether
        // there was a value to lose.
        rst = {.m_bKnownBefore = bLearned && !m_rProvision.GetOptionValues(m_strSubnet, eOption).IsEmpty()};
        return false;
    }
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    // Only the first call of a wait sets its end; later ones must not push it back. Servers that
    // were known get 24 hours, others 15 minutes. Once the end has passed, m_uUntilMs stays set,
    // so the wait does not begin again until the servers have come.
    if (rst.m_uUntilMs == 0)
    {
        const uint64_t uPatienceMs = rst.m_bKnownBefore ? uLONGEST_OUTAGE_MS : ms_uPatienceMs;
        rst.m_uUntilMs = uNowMs + uPatienceMs;
        m_pITimerService->StartTimer(this, unsigned{eTIMER_AWAITED} + eOption, uPatienceMs, nullptr,
                                     ITimerService::eONCE);
    }
    return uNowMs < rst.m_uUntilMs;
}

// The daemon

std::string CDhcpSubnetServer::BuildConfig()
{
    if (!m_network)
    {
        return {};
    }
    // Both are called before they are combined, because Awaits also keeps the clock of its option
    // and a short-circuit would skip the second.
    const bool bNamesAwaited = Awaits(eDHCP_OPTION_DNS_SERVERS);
    const bool bTimeAwaited = Awaits(eDHCP_OPTION_NTP_SERVERS);
    return JxTech::BuildConfig(
        m_stFiles, {m_strSubnet, m_strLink, *m_network, m_start, m_end, bNamesAwaited || bTimeAwaited}, m_rProvision);
}

void CDhcpSubnetServer::StartDhcpSubnetServer()
{
    // Kept even when no daemon starts, as the next change is compared with it.
    m_strConfig = BuildConfig();
    if (m_network && JX_ASSERT(JxSucceeded(ReplaceFile(m_stFiles.m_strConfig, m_strConfig))))
    {
        StartDaemon();
    }
    UpdateConfigStatus();
}

void CDhcpSubnetServer::StartDaemon()
{
    m_rService.GetThread()->IAmAlive(); // A daemon may take seconds to start or to end, and there are several.
    if (!StopStaleDaemon())
    {
        JxTrace2(
            nullptr, g_stAllTracesNode,
            "CDhcpSubnetServer::StartDhcpSubnetServer. Failed to stop udhcpd deamon. (PID file is still present?)");
        RetryStart();
        return;
    }
    // Tested after the stale daemon is gone, so that a wrong range does not leave an old one
    // serving.
    if (!m_bRangeValid)
    {
        return;
    }
    std::unique_ptr<CDaemon> pDaemon = MakeDaemon();
    if (JxFailed(pDaemon->Start()))
    {
        JxTrace2(nullptr, g_stAllTracesNode,
                 "CDhcpSubnetServer::StartDhcpSubnetServer. Failed to start udhcpd deamon. Retrying in %i milliseconds",
                 nSTART_RETRY_MS);
        StopStaleDaemon(); // One that is only slow would go on to serve a subnet that is disabled meanwhile.
        RetryStart();
        return;
    }
    m_pDaemon = std::move(pDaemon);
    m_bTimeServerLacking = Lacks(eDHCP_OPTION_NTP_SERVERS);
    m_pITimerService->StartTimer(this, eTIMER_WATCH, uWATCH_MS, nullptr, ITimerService::eAFTER_SERVICE);
    m_leases.OnDaemonStarted(*m_network);
    m_rService.Notify(ms_stSERVER_STARTED, {m_strSubnet});
}

void CDhcpSubnetServer::RetryStart()
{
    m_pITimerService->StartTimer(this, eTIMER_START_RETRY, nSTART_RETRY_MS, nullptr, ITimerService::eONCE);
}

std::unique_ptr<CDaemon> CDhcpSubnetServer::MakeDaemon() const
{
    auto pDaemon = std::make_unique<CDaemon>("udhcpd", SUdhcpdFiles::GetProgramFolder());
    pDaemon->AppendOneArgument(CString(RootedPath(m_stFiles.m_strConfig)));
    pDaemon->SetPidFile(m_stFiles.m_strPid.CStr());
    return pDaemon;
}

bool CDhcpSubnetServer::StopStaleDaemon() const
{
    const std::unique_ptr<CDaemon> pDaemon = MakeDaemon();
    bool bFound = false;
    pDaemon->TryToAttach(bFound, true);
    return !bFound || JxSucceeded(pDaemon->Stop());
}

void CDhcpSubnetServer::StopDhcpSubnetServer()
{
    // Comes before the early return, since a retry is pending just when there is no daemon.
    StopTimer(eTIMER_START_RETRY);
    if (m_pDaemon == nullptr)
    {
        return;
    }
    StopTimer(eTIMER_WATCH);
    m_rService.GetThread()->IAmAlive();
    // The member is emptied first, so that UpdateConfigStatus below no longer sees a daemon.
    if (const std::unique_ptr<CDaemon> pDaemon = std::exchange(m_pDaemon, nullptr); pDaemon->IsAlive())
    {
        pDaemon->Stop();
    }
    unlink(RootedPath(m_stFiles.m_strPid).c_str()); // One that was killed has left it.
    m_leases.OnDaemonStopped();
    m_rService.Notify(ms_stSERVER_STOPPED, {m_strSubnet});
    UpdateConfigStatus();
}

// The range of addresses

void CDhcpSubnetServer::ValidateRange()
{
    m_bRangeValid = m_network.has_value();
    if (m_network)
    {
        // Yields the address if it lies in the pool; otherwise warns, marks the range invalid and
        // yields the given bound. Both ends are checked, so one call can give two warnings.
        const auto check = [this](const CSocketAddr& rAddress, const SVornMsgInfo& rstOutside,
                                  const CSocketAddr& rBound) {
            if (m_network->IsInPool(rAddress))
            {
                return rAddress;
            }
            m_rService.Notify(rstOutside, {rAddress.GetAddress(false), m_strSubnet});
            m_bRangeValid = false;
            return rBound;
        };
        m_start = check(m_rProvision.GetSubnetStartAddress(m_strSubnet), ms_stSTART_OUTSIDE, m_network->GetPoolStart());
        m_end = check(m_rProvision.GetSubnetEndAddress(m_strSubnet), ms_stEND_OUTSIDE, m_network->GetPoolEnd());
        if (m_end < m_start)
        {
            m_rService.Notify(ms_stEND_BEFORE_START, {m_strSubnet});
            m_bRangeValid = false;
            m_start = m_network->GetPoolStart();
            m_end = m_network->GetPoolEnd();
        }
    }
    UpdateConfigStatus();
}

void CDhcpSubnetServer::UpdateConfigStatus()
{
    // A wrong range outranks a running daemon: it shows at once, although the daemon goes on until
    // the timer for changes has expired.
    m_rProvision.SetSubnetConfigStatus(m_strSubnet, !m_bRangeValid         ? IDhcpProvision::eSTATUS_INVALID_CONFIG
                                                    : m_pDaemon != nullptr ? IDhcpProvision::eSTATUS_OK
                                                                           : IDhcpProvision::eSTATUS_DISABLED);
}

} // namespace JxTech
