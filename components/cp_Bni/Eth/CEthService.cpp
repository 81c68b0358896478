#include "Eth/CEthService.h"

#include "Csb/CSynchronousCommand.h"
#include "Daemons/CPppDaemon.h"
#include "DcmCore/CDriverParser.h"
#include "Eth/CEthProvisionSupplier.h"
#include "EthDevice/IEthDevicesCtrl.h"
#include "Events/IIfTableEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "NlmCore/INlmCoreCtrl.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr uint16_t uCERTIFICATE_SERVICE = 2300;
constexpr uint16_t uSTART_ORDER = 300;
constexpr unsigned uTIMER_POLL = 0;
constexpr uint64_t uPOLL_PERIOD_MS = 500;

void SendLinkTrap(const CString& rstrLink, int nIfIndex, bool bUp)
{
    constexpr uint32_t uSTATUS_UP = 1;
    constexpr uint32_t uSTATUS_DOWN = 2;
    if (const auto spNlm = QueryCtrl<INlmCoreCtrl>("Nlm"))
    {
        const uint32_t uStatus = CNetLinkManager::Instance()->IsLinkUp(nIfIndex) ? uSTATUS_UP : uSTATUS_DOWN;
        spNlm->SendNotification({bUp ? SNlmSnmpMsg::eLINK_UP : SNlmSnmpMsg::eLINK_DOWN,
                                 rstrLink,
                                 {static_cast<uint32_t>(nIfIndex), uSTATUS_UP, uStatus}});
    }
}

// IPv6 is for the network interfaces to switch on, and its configuration for them to make.
void SwitchIpv6Off(const CString& rstrDevice)
{
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    rNetLink.SetIPv6DeviceEnable(rstrDevice, false);
    rNetLink.SetIPv6AutoConfig(rstrDevice, false, false, false);
}

} // namespace

JxResult CEthService::Initialize(CVornComponent* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uCERTIFICATE_SERVICE},
                                     .m_uStartOrder = uSTART_ORDER,
                                     .m_eClass = IScmCtrl::eCLASS_SYSTEM,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC | eFLAG_PARTIAL_RESET});
}

void CEthService::OnServiceStarting()
{
    OnServiceStopped(); // After a start that has failed.
    auto pSupplier = std::make_unique<CEthProvisionSupplier>(*this);
    pSupplier->Initialize(this);
    m_pProvision = std::move(pSupplier);
    Discover();
}

void CEthService::StartServiceA()
{
    for (const SLinkInfo& rstLink : m_vecLinks)
    {
        SetLinkMtu(rstLink.m_strName, m_pProvision->GetLinkMtu(rstLink.m_strName), true);
    }
    for (const CEthPort& rPort : m_vecPorts)
    {
        rPort.SetSpeed(m_pProvision->GetPortSpeed(rPort.GetName()));
    }
    m_ctrl.Publish(szTEXT_KEY, this, this);
    m_8021XClientMgr.Start(GetLinks(false), *m_pProvision);

    // Now: a first report that came later would take down the networks that have come up meanwhile.
    PollPorts();
    m_pITimerService->StartTimer(this, uTIMER_POLL, uPOLL_PERIOD_MS, nullptr, ITimerService::eAFTER_SERVICE);
    NotifyStartCompleted(true);
}

void CEthService::StopServiceA()
{
    m_ctrl.Withdraw();
    StopTimer(uTIMER_POLL);
    RemoveAllVlans();
    m_8021XClientMgr.StopAll8021XClients([this] { NotifyStopCompleted(true); });
}

// It also comes without a stop, or in the middle of one that has taken too long.
void CEthService::OnServiceStopped()
{
    m_ctrl.Withdraw();
    StopTimer(uTIMER_POLL);
    RemoveAllVlans();
    m_8021XClientMgr.Clear();
    m_pProvision.reset();
    m_vecPorts.clear();
    m_vecLinks.clear();
}

void CEthService::ExecutePartialReset()
{
    if (m_pProvision != nullptr)
    {
        m_pProvision->ExecutePartialReset();
    }
}

void CEthService::Discover()
{
    // What a link begins with, also one whose MTU was too small for IPv6 and has grown again.
    SwitchIpv6Off("default");

    const auto spDevices = QueryCtrl<IEthDevicesCtrl>("Dcm");
    if (!JX_ASSERT(spDevices != nullptr))
    {
        return;
    }
    CVector<IEthDevicesCtrl::SLinkInfo> vecLinks;
    spDevices->GetLinksInfoS(vecLinks);
    for (const IEthDevicesCtrl::SLinkInfo& rstLink : vecLinks)
    {
        CString strName;
        CDriverParser(rstLink.m_strDevice).GetScalarValue("interface", strName, false);
        m_vecLinks.push_back({strName, rstLink.m_strDevice, AdoptLink(strName)});
    }

    CVector<IEthDevicesCtrl::SPortInfo> vecPorts;
    spDevices->GetPortsInfoS(vecPorts);
    for (const IEthDevicesCtrl::SPortInfo& rstPort : vecPorts)
    {
        const auto itLink = std::ranges::find(m_vecLinks, rstPort.m_strLinkDevice, &SLinkInfo::m_strDevice);
        m_vecPorts.emplace_back(rstPort.m_strName, rstPort.m_strDevice,
                                itLink != m_vecLinks.end() ? itLink->m_strName : CString());
    }
}

int CEthService::AdoptLink(const CString& rstrLink)
{
    SwitchIpv6Off(rstrLink);
    int nIfIndex = -1;
    CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, nIfIndex);
    GetEventDispatcher<CIfTableEventDispatcher>().EvLinkAddedA(nIfIndex, rstrLink);
    return nIfIndex;
}

CVector<CString> CEthService::GetPorts() const
{
    CVector<CString> vecNames;
    for (const CEthPort& rPort : m_vecPorts)
    {
        vecNames.Append(rPort.GetName());
    }
    return vecNames;
}

const CEthPort* CEthService::FindPort(const CString& rstrPort) const
{
    const auto it = std::ranges::find(m_vecPorts, rstrPort, &CEthPort::GetName);
    return JX_ASSERT(it != m_vecPorts.end()) ? &*it : nullptr;
}

IEthCtrl::ESpeed CEthService::GetPortState(const CString& rstrPort) const
{
    const CEthPort* const pPort = FindPort(rstrPort);
    return pPort != nullptr ? pPort->GetState() : eSPEED_UNKNOWN;
}

bool CEthService::SetPortSpeed(const CString& rstrPort, ESpeed eSpeed) const
{
    const CEthPort* const pPort = FindPort(rstrPort);
    return pPort != nullptr && pPort->SetSpeed(eSpeed);
}

CString CEthService::GetPortInterface(const CString& rstrPort) const
{
    const CEthPort* const pPort = FindPort(rstrPort);
    return pPort != nullptr ? pPort->GetLink() : CString();
}

CVector<CString> CEthService::GetLinks(bool bWithVlans) const
{
    CVector<CString> vecNames;
    for (const SLinkInfo& rstLink : m_vecLinks)
    {
        vecNames.Append(rstLink.m_strName);
    }
    for (size_t u = 0; bWithVlans && u < m_vecVlans.size(); ++u)
    {
        vecNames.Append(m_vecVlans[u].m_strVlanLinkName);
    }
    return vecNames;
}

// A port that cannot be read, for want of descriptors say, has not changed.
bool CEthService::HasCarrier(const SLinkInfo& rstLink) const
{
    return std::ranges::any_of(m_vecPorts, [&](const CEthPort& rPort) {
        return rPort.GetLink() == rstLink.m_strName && rPort.HasCarrier().value_or(rstLink.m_bCarrier);
    });
}

// As it was told last: who acted on a shorter break would wait for its end in vain.
bool CEthService::IsLinkUp(const CString& rstrLink) const
{
    if (rstrLink == "lo" || rstrLink == CPppDaemon::szLINK)
    {
        return true;
    }
    return std::ranges::any_of(m_vecLinks, [&](const SLinkInfo& rstLink) {
        int nIfIndex = -1;
        const bool bOnIt =
            rstrLink == rstLink.m_strName || (rstrLink.View().starts_with(rstLink.m_strName + '.') &&
                                              CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, nIfIndex));
        return bOnIt && rstLink.m_bCarrier;
    });
}

uint32_t CEthService::GetLinkMtu(const CString& rstrLink) const
{
    const auto itVlan = std::ranges::find(m_vecVlans, rstrLink, &SVlanInfo::m_strVlanLinkName);
    if (itVlan != m_vecVlans.end())
    {
        return GetLinkMtu(itVlan->m_strLinkName);
    }
    return m_pProvision != nullptr ? m_pProvision->GetLinkMtu(rstrLink) : 0;
}

int CEthService::SetLinkMtu(const CString& rstrLink, uint32_t uMtu, bool bWithVlans) const
{
    CSynchronousCommand ifconfig("/sbin/ifconfig", {rstrLink, "mtu", std::to_string(uMtu).c_str()});
    const int nStatus = JxSucceeded(ifconfig.Execute()) ? ifconfig.GetWaitStatus() : -1;
    for (const SVlanInfo& rstVlan : m_vecVlans)
    {
        if (bWithVlans && rstVlan.m_strLinkName == rstrLink)
        {
            SetLinkMtu(rstVlan.m_strVlanLinkName, uMtu, false);
        }
    }
    return nStatus;
}

void CEthService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        PollPorts();
    }
}

void CEthService::PollPorts()
{
    for (SLinkInfo& rstLink : m_vecLinks)
    {
        if (HasCarrier(rstLink) != rstLink.m_bCarrier)
        {
            rstLink.m_bCarrier = !rstLink.m_bCarrier;
            AnnounceLinkState(rstLink.m_strName, rstLink.m_bCarrier, true);
            m_8021XClientMgr.OnCarrierChanged(rstLink.m_strName, rstLink.m_bCarrier);
        }
    }
}

void CEthService::AnnounceLinkState(const CString& rstrLink, bool bUp, bool bNotify) const
{
    const auto itLink = std::ranges::find(m_vecLinks, rstrLink, &SLinkInfo::m_strName);
    if (!JX_ASSERT(itLink != m_vecLinks.end()))
    {
        return;
    }
    if (bNotify)
    {
        SendLinkTrap(rstrLink, itLink->m_nIfIndex, bUp);
    }
    IIfTableEvents& rEvents = GetEventDispatcher<CIfTableEventDispatcher>();
    const auto pfnEvent = bUp ? &IIfTableEvents::EvLinkUpA : &IIfTableEvents::EvLinkDownA;
    (rEvents.*pfnEvent)(itLink->m_nIfIndex, rstrLink);
    for (const SVlanInfo& rstVlan : m_vecVlans)
    {
        if (rstVlan.m_strLinkName == rstrLink)
        {
            (rEvents.*pfnEvent)(rstVlan.m_nIfIndex, rstVlan.m_strVlanLinkName);
        }
    }
}

void CEthService::GetLinkInterfacesS(CVector<SEthLinkInterfaceInfo>& rvecLinks, uint8_t uWanted)
{
    rvecLinks.EraseAll();
    for (const SLinkInfo& rstLink : m_vecLinks)
    {
        rvecLinks.Append(Describe(rstLink.m_strName, rstLink.m_nIfIndex, uWanted));
    }
    if ((uWanted & eWITH_LOOPBACK) == 0)
    {
        return;
    }
    CVList<CNetLinkManager::SLink> lstLinks;
    CNetLinkManager::Instance()->GetLinks(lstLinks, true);
    for (const CNetLinkManager::SLink& rstLink : lstLinks)
    {
        if (rstLink.eType == CNetLinkManager::eLINK_TYPE_LOOPBACK)
        {
            rvecLinks.Append(Describe(rstLink.strName, rstLink.nIfIndex, uWanted));
            return;
        }
    }
}

IEthCtrl::SEthLinkInterfaceInfo CEthService::Describe(const CString& rstrLink, int nIfIndex, uint8_t uWanted) const
{
    const CNetLinkManager& rNetLink = *CNetLinkManager::Instance();
    CNetLinkManager::ELinkType eType = CNetLinkManager::eLINK_TYPE_OTHER;
    if ((uWanted & eWITH_TYPE) != 0)
    {
        rNetLink.GetLinkType(nIfIndex, eType);
    }
    CNetLinkManager::SLinkStats stStats;
    if ((uWanted & eWITH_STATISTICS) != 0)
    {
        rNetLink.GetLinkStats(nIfIndex, stStats);
    }
    SEthLinkInterfaceInfo stInfo{.m_strName = rstrLink,
                                 .m_uLinkType = eType,
                                 .m_nIfIndex = nIfIndex,
                                 .m_uTxBytes = stStats.uTxBytes,
                                 .m_uTxPackets = stStats.uTxPackets,
                                 .m_uRxBytes = stStats.uRxBytes,
                                 .m_uRxPackets = stStats.uRxPackets,
                                 .m_uRxErrors = stStats.uRxErrors,
                                 .m_bUp = (uWanted & eWITH_UP) != 0 && rNetLink.IsLinkUp(nIfIndex)};
    if ((uWanted & eWITH_PORT) == 0)
    {
        return stInfo;
    }
    if (const auto it = std::ranges::find(m_vecPorts, rstrLink, &CEthPort::GetLink); it != m_vecPorts.end())
    {
        stInfo.m_eConfiguredSpeed = m_pProvision->GetPortSpeed(it->GetName());
        stInfo.m_ePortState = it->GetState();
    }
    if (const auto it = std::ranges::find(m_vecVlans, rstrLink, &SVlanInfo::m_strLinkName); it != m_vecVlans.end())
    {
        stInfo.m_nVlanId = static_cast<int32_t>(it->m_uVlanId);
    }
    return stInfo;
}

} // namespace JxTech
