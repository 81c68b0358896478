#include "Bni/PppStates.h"

#include "Kernel/CTimer.h"
#include "NetLink/CNetLinkManager.h"

namespace JxTech
{

namespace
{

constexpr uint64_t uRESTART_SETTLE_MS = 500; // Identity and secret often change together.

} // namespace

void CPppComplexState::ExitAction()
{
    m_rMachine.StopTimer(eTIMER_PPP_RESTART);
    m_rConn.m_pppDaemon.StopPppDaemon();
    EndDynamic();
}

void CPppComplexState::EvPppConfigChanged()
{
    m_rMachine.StartTimer(eTIMER_PPP_RESTART, uRESTART_SETTLE_MS);
}

void CPppConnectingState::ActivatedAction()
{
    m_rConn.m_mapstNetworks.clear();
    m_rConn.m_pppDaemon.StopPppDaemon();
    if (!m_rConn.m_pppDaemon.StartPppDaemon(m_rService.GetPppSettings(m_rConn)))
    {
        GoTo(ePPP_RETRY_INTERVAL);
    }
}

void CPppConnectingState::EvPppConnected(const SPrefixedAddress& rstAddress)
{
    // The kernel's word counts. It has none when the daemon has ended again meanwhile.
    SPrefixedAddress stInstalled;
    const bool bInstalled = CNetLinkManager::Instance()->GetNetworkIpAddr(
        GetLinkIfIndex(CPppDaemon::szLINK), stInstalled.m_address, &stInstalled.m_uPrefixLength);
    JX_ASSERT(!bInstalled || stInstalled.m_address == rstAddress.m_address);
    GoTo(!bInstalled                                                 ? ePPP_RETRY_INTERVAL
         : ClaimSubnet(CreateNetwork(m_rstrName, stInstalled), true) ? ePPP_OK
                                                                     : ePPP_CONFLICT);
}

void CPppOkState::EntryAction()
{
    const SNetworkInfo& rstNetwork = GetOnlyNetwork();
    m_nPppIfIndex = GetLinkIfIndex(CPppDaemon::szLINK);
    CNetLinkManager::Instance()->AddNetworkInfo(m_rstrName, rstNetwork.m_address, rstNetwork.m_uPrefixLength,
                                                m_nPppIfIndex);
    IIfTableEvents& rEvents = GetEventDispatcher<CIfTableEventDispatcher>();
    rEvents.EvLinkAddedA(m_nPppIfIndex, CPppDaemon::szLINK);
    rEvents.EvNetworkAddedA(m_nPppIfIndex, rstNetwork.m_address, m_rstrName);
    m_rConn.m_autoConfig.SendAutoConfigEvent(CAutoConfigReporter::eAUTO_CONFIG_COMPLETED);
}

void CPppOkState::ExitAction()
{
    CNetLinkManager::Instance()->RemoveNetworkInfo(m_rstrName);
    m_rService.EvNetworkRemoved(m_nPppIfIndex, GetOnlyNetwork().m_address, m_rstrName);
    GetEventDispatcher<CIfTableEventDispatcher>().EvLinkRemovedA(m_nPppIfIndex, CPppDaemon::szLINK);
    m_rConn.m_autoConfig.ClearAutoConfigData();
}

void CPppOkState::EvPppConnected(const SPrefixedAddress& rstAddress)
{
    // The peer has negotiated anew over the same connection.
    if (rstAddress.m_address != GetOnlyNetwork().m_address)
    {
        GoTo(ePPP_CONNECTING);
    }
}

void CPppRetryIntervalState::EntryAction()
{
    m_rConn.m_pppDaemon.StopPppDaemon();
    m_rMachine.StartTimer(eTIMER_PPP_RETRY, GetProvision().GetPppRetryInterval() * uMS_PER_SECOND);
}

void CPppConflictState::EvVerifyNetworkConflict()
{
    if (ClaimSubnet(GetOnlyNetwork(), true))
    {
        GoTo(ePPP_CONNECTING);
    }
}

} // namespace JxTech
