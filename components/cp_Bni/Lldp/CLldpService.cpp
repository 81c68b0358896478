#include "Lldp/CLldpService.h"

#include "Lldp/CLldpProvisionSupplier.h"
#include "Lldp/LldpFrames.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/IEthCtrl.h"
#include "Services/ILQosCtrl.h"

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stCONFLICTING_VLAN{"ConflictingVlan", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stOVERRIDING_VLAN{"OverridingVlan", 20, eSEV_INFO};

constexpr uint16_t uETH_SERVICE = 2400;
constexpr uint16_t uLQOS_SERVICE = 2500;
constexpr uint16_t uBNI_SERVICE = 200;
constexpr uint16_t uSTART_ORDER = 300;
constexpr unsigned uTIMER_TICK = 0;
constexpr uint64_t uTICK_MS = 1000;
constexpr uint16_t uRESERVED_VLAN = 4095;

constexpr uint8_t ms_auVOICE_TYPES[] = {SLldpMedNetPolicy::uVOICE, SLldpMedNetPolicy::uVOICE_SIGNALING};

struct SGovernedClass
{
    ILQosCtrl::EServiceClassId m_eClass;
    uint8_t m_uAppType;
};
constexpr SGovernedClass ms_astCLASSES[] = {
    {ILQosCtrl::eCLASS_VOICE, SLldpMedNetPolicy::uVOICE},
    {ILQosCtrl::eCLASS_T38, SLldpMedNetPolicy::uVOICE},
    {ILQosCtrl::eCLASS_SIGNALING, SLldpMedNetPolicy::uVOICE_SIGNALING},
};

// 0: none.
uint16_t GetVlan(const CLldpPort& rPort, uint8_t uAppType)
{
    const SLldpMedNetPolicy* const pst = rPort.GetMedNetPolicy(uAppType);
    return pst != nullptr && pst->m_bTagged && pst->m_uVlanId != uRESERVED_VLAN ? pst->m_uVlanId : 0;
}

bool AsksForPolicy(const CLldpPort& rPort, uint8_t uAppType)
{
    const SLldpMedNetPolicy* const pst = rPort.GetMedNetPolicy(uAppType);
    return pst != nullptr && pst->m_bUnknownPolicy;
}

void TraceEvent(ESyslogTracesLevel eLevel, uint32_t uLink, const CString& rstrName, const char* pszText)
{
    VornDiagnosticTrace(ePACKAGE_NETWORK, eLevel, "LLDP (%u - %s): %s", uLink, rstrName.CStr(), pszText);
}

} // namespace

JxResult CLldpService::Initialize(CVornComponent* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uETH_SERVICE, uLQOS_SERVICE, uBNI_SERVICE},
                                     .m_uStartOrder = uSTART_ORDER});
}

void CLldpService::OnServiceStarting()
{
    auto pSupplier = std::make_unique<CLldpProvisionSupplier>();
    pSupplier->Initialize(this);
    m_pProvision = std::move(pSupplier);
}

bool CLldpService::StartServiceS()
{
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
    InitializeLldp();
    m_pITimerService->StartTimer(this, uTIMER_TICK, uTICK_MS, nullptr, ITimerService::eAFTER_SERVICE);
    return true;
}

// Here and not in StopServiceS, which a component that has lost its patience skips.
void CLldpService::OnServiceStopped()
{
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    StopTimer(uTIMER_TICK);
    RemoveInterface();
    m_pProvision.reset();
}

// The agent's life

bool CLldpService::InitializeLldp()
{
    const CLldpPortProvision local = m_pProvision->GetPortConfig();
    if (!local.IsValid())
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_ERROR,
                            "LLDP Cannot initialize LLDP! The network interface is probably not configured or down.");
        return false;
    }
    m_pInterface = std::make_unique<CLldpInterface>();
    m_pInterface->m_local = local;
    m_pInterface->m_bOverrideNetworkPolicy = m_pProvision->IsOverrideNetworkPolicyEnabled();
    return AttachInterface();
}

bool CLldpService::ReinitializeInterface()
{
    // The event may have been under way when the service started.
    if (!m_pInterface->m_bOverrideNetworkPolicy)
    {
        return true;
    }
    CLldpPortProvision local = m_pProvision->GetPortConfig();
    if (!local.IsValid() || local.m_strIfName != m_pInterface->m_local.m_strIfName)
    {
        return true;
    }
    // Somebody has put the interface on another link while it waited for its address: the switch must tell anew.
    if (CString strLink; m_pInterface->HasOverriddenLink() &&
                         CNetLinkManager::Instance()->GetLinkName(local.m_nIfIndex, strLink) &&
                         strLink != m_pInterface->GetVlanLink())
    {
        RemoveInterface();
        return InitializeLldp();
    }
    for (const uint8_t uAppType : ms_auVOICE_TYPES)
    {
        if (const SLldpMedNetPolicy* const pstAdopted = m_pInterface->m_local.m_msap.m_port.GetMedNetPolicy(uAppType))
        {
            *local.m_msap.m_port.GetMedNetPolicy(uAppType) = *pstAdopted;
        }
    }
    CloseSocket();
    m_pInterface->m_local = local;
    return AttachInterface();
}

bool CLldpService::AttachInterface()
{
    if (!m_pInterface->m_socket.Open())
    {
        RemoveInterface();
        return false;
    }
    m_pISocketService->RegisterSocket(m_pInterface->m_socket.GetHandle(), this, nullptr);
    m_pISocketService->EnableEventsDetection(m_pInterface->m_socket.GetHandle(), eSOCKET_READABLE);
    m_pInterface->m_tx.TxSmStart();
    m_pInterface->m_rx.RxSmStart();
    return true;
}

void CLldpService::CloseSocket()
{
    if (m_pInterface->IsAttached())
    {
        m_pISocketService->UnregisterSocket(m_pInterface->m_socket.GetHandle(), nullptr);
        m_pInterface->m_socket.Close();
    }
}

void CLldpService::DetachInterface()
{
    CloseSocket();
    m_pInterface->m_local.m_nIfIndex = -1; // The network is about to leave that link, which must not end the agent.
}

void CLldpService::RemoveInterface()
{
    if (m_pInterface != nullptr)
    {
        CloseSocket();
        m_pProvision->ClearMedNetPolicyStatus();
        CancelOverrides();
        m_pInterface.reset();
    }
}

void CLldpService::EvLinkDownA(uint32_t uLink, const CString& rstrLink)
{
    TraceEvent(eTRACE_DEBUG, uLink, rstrLink, "EvLinkDownA received.");
    if (m_pInterface != nullptr &&
        (m_pInterface->m_local.m_nIfIndex == static_cast<int>(uLink) || m_pInterface->m_strOverriddenLink == rstrLink ||
         m_pInterface->GetVlanLink() == rstrLink))
    {
        RemoveInterface();
    }
}

void CLldpService::EvNetworkAddedA(uint32_t uLink, const CSocketAddr&, const CString& rstrNetwork)
{
    TraceEvent(eTRACE_DEBUG, uLink, rstrNetwork, "EvNetworkAddedA Received.");
    if (rstrNetwork != m_pProvision->GetNetworkInterface())
    {
        return;
    }
    const bool bAgain = m_pInterface != nullptr;
    if (bAgain ? ReinitializeInterface() : InitializeLldp())
    {
        TraceEvent(eTRACE_DEBUG, uLink, rstrNetwork,
                   bAgain ? "Interface reinitialized successfully." : "LLDP initialized successfully.");
    }
    else
    {
        TraceEvent(eTRACE_ERROR, uLink, rstrNetwork,
                   bAgain ? "Cannot reinitialize interface at this point." : "Cannot initialize LLDP at this point.");
    }
}

void CLldpService::EvNetworkRemovedA(uint32_t uLink, const CSocketAddr&, const CString& rstrNetwork)
{
    TraceEvent(eTRACE_DEBUG, uLink, rstrNetwork, "EvNetworkRemovedA.");
    if (m_pInterface != nullptr && rstrNetwork == m_pProvision->GetNetworkInterface() &&
        rstrNetwork == m_pInterface->m_local.m_strIfName && m_pInterface->m_local.m_nIfIndex == static_cast<int>(uLink))
    {
        RemoveInterface();
    }
}

// Its work

void CLldpService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (bStopped || m_pInterface == nullptr)
    {
        return;
    }
    CLldpInterface& rAgent = *m_pInterface;
    if (!rAgent.m_bOverrideNetworkPolicy)
    {
        for (SLldpMedNetPolicy& rstPolicy : rAgent.m_local.m_msap.m_port.m_vecPolicies)
        {
            rstPolicy = m_pProvision->GetMedNetPolicy(rAgent.m_local.m_nIfIndex, rstPolicy.m_uAppType);
        }
    }
    rAgent.m_rx.RxSmRun(rAgent.GetAdminState(), rAgent.IsAttached());
    if (rAgent.m_tx.TxSmRun(rAgent.GetAdminState()))
    {
        rAgent.m_socket.Send(MibConstrInfoLldpdu(rAgent.m_local, CLldpTxState::uTX_TTL_S, rAgent.m_socket.GetMtu()));
    }
}

void CLldpService::EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque)
{
    if (m_pInterface == nullptr || nSocket != m_pInterface->m_socket.GetHandle())
    {
        CVornService::EvSocketServiceMgrAwaken(nSocket, uEvents, pOpaque);
        return;
    }
    CLldpInterface& rAgent = *m_pInterface;
    if (const std::span<const uint8_t> frame = rAgent.m_socket.Receive(); !frame.empty())
    {
        if (const CLldpMsap* const pNews = rAgent.m_rx.RxSmRun(rAgent.GetAdminState(), true, frame))
        {
            MibUpdateObjects(*pNews);
        }
    }
    if (rAgent.IsAttached())
    {
        m_pISocketService->EnableEventsDetection(nSocket, eSOCKET_READABLE);
    }
}

// The switch's policies

void CLldpService::MibUpdateObjects(const CLldpMsap& rRemote)
{
    CLldpPortProvision& rLocal = m_pInterface->m_local;
    CLldpPort& rPort = rLocal.m_msap.m_port;
    LldpTrace(rLocal, eTRACE_DEBUG, "Mib Update Objects Proc MSAP (%s)", rRemote.MsapIdToStr().CStr());
    if (!AsksForPolicy(rPort, SLldpMedNetPolicy::uVOICE) ||
        !AsksForPolicy(rPort, SLldpMedNetPolicy::uVOICE_SIGNALING) || !rRemote.m_port.HasDefinedVoicePolicy())
    {
        return;
    }
    m_pInterface->m_bOverrideNetworkPolicy = true; // The setting may be younger than the agent.
    rPort.m_vecPolicies = rRemote.m_port.m_vecPolicies;
    LldpTrace(rLocal, eTRACE_DEBUG, "Status : New Med NetPolicy values received");
    m_pProvision->SetMedNetPolicyStatus(rLocal.m_strIfName, rRemote.m_port);
    SetMedNetPolicyConfig(rRemote.m_port);
}

void CLldpService::SetMedNetPolicyConfig(const CLldpPort& rRemotePort)
{
    if (!m_pProvision->IsOverrideNetworkPolicyEnabled())
    {
        LldpTrace(m_pInterface->m_local, eTRACE_DEBUG, "Cannot apply VLAN because the override is disabled.");
        return;
    }
    LldpTrace(m_pInterface->m_local, eTRACE_DEBUG, "Config : New Med NetPolicy values received");
    OverrideVlan(GetVlan(rRemotePort, SLldpMedNetPolicy::uVOICE),
                 GetVlan(rRemotePort, SLldpMedNetPolicy::uVOICE_SIGNALING));

    const auto spQos = QueryCtrl<ILQosCtrl>("LQos");
    if (spQos == nullptr)
    {
        return;
    }
    m_pInterface->m_bClassesOverridden = true;
    for (const SGovernedClass& rstClass : ms_astCLASSES)
    {
        if (const SLldpMedNetPolicy* const pst = rRemotePort.GetMedNetPolicy(rstClass.m_uAppType))
        {
            spQos->OverrideServiceClassInfoA(rstClass.m_eClass, pst->m_bTagged ? pst->m_uL2Priority : 0,
                                             pst->m_uDscp << 2);
        }
    }
}

void CLldpService::OverrideVlan(uint16_t uVoiceVlan, uint16_t uSignalingVlan)
{
    const uint16_t uVlan = uVoiceVlan != 0 ? uVoiceVlan : uSignalingVlan;
    const CString& rstrInterface = m_pInterface->m_local.m_strIfName;
    const CString strLink = GetBaseLinkName(m_pInterface->m_local.m_nIfIndex);
    const auto spEth = QueryCtrl<IEthCtrl>("Eth");
    const auto spQos = QueryCtrl<ILQosCtrl>("LQos");
    if (uVlan == 0 || strLink.IsEmpty() || spEth == nullptr || spQos == nullptr)
    {
        return;
    }
    Notify(ms_stOVERRIDING_VLAN, {rstrInterface, uVlan});
    spEth->SetVlanOverrideA(rstrInterface, strLink, uVlan);
    m_pInterface->m_strOverriddenLink = strLink;
    m_pInterface->m_uOverridingVlan = uVlan;
    DetachInterface();
    spQos->OverrideVlanTaggingA(strLink, true, 0);
    if (uSignalingVlan != 0 && uSignalingVlan != uVlan)
    {
        Notify(ms_stCONFLICTING_VLAN, {uVlan});
    }
}

void CLldpService::CancelOverrides()
{
    const CLldpInterface& rAgent = *m_pInterface;
    const auto spQos = QueryCtrl<ILQosCtrl>("LQos");
    if (rAgent.HasOverriddenLink())
    {
        if (const auto spEth = QueryCtrl<IEthCtrl>("Eth"))
        {
            spEth->ClearVlanOverrideA(rAgent.m_local.m_strIfName, rAgent.m_strOverriddenLink, rAgent.m_uOverridingVlan);
        }
        if (spQos != nullptr)
        {
            spQos->CancelVlanTaggingOverrideA(rAgent.m_strOverriddenLink);
        }
    }
    if (rAgent.m_bClassesOverridden && spQos != nullptr)
    {
        for (const SGovernedClass& rstClass : ms_astCLASSES)
        {
            spQos->CancelServiceClassOverrideA(rstClass.m_eClass);
        }
    }
}

} // namespace JxTech
