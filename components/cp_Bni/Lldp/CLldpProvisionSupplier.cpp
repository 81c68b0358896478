#include "Lldp/CLldpProvisionSupplier.h"

#include "DcmCore/UnitIdentity.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/IEthCtrl.h"
#include "Services/ILQosCtrl.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

constexpr uint8_t uPORT_ID_MAC = 3;
constexpr uint8_t uCHASSIS_ID_MAC = 4;
constexpr uint8_t uCHASSIS_ID_ADDRESS = 5;
constexpr uint8_t uIANA_IPV4 = 1;
constexpr uint8_t uIANA_IPV6 = 2;

constexpr uint16_t uMED_CAPABILITIES_AND_POLICY = 0x0003;
constexpr uint8_t uMED_ENDPOINT_CLASS_II = 2;
constexpr uint16_t uTEN_AND_HUNDRED_BOTH_WAYS = 0x6C00;

struct SMau
{
    IEthCtrl::ESpeed m_eSpeed;
    uint16_t m_uType; // IANA's.
};
constexpr SMau ms_astMAUS[] = {
    {IEthCtrl::eSPEED_10_HALF, 10},
    {IEthCtrl::eSPEED_10_FULL, 11},
    {IEthCtrl::eSPEED_100_HALF, 15},
    {IEthCtrl::eSPEED_100_FULL, 16},
};

// Nothing is known of one that is not a physical link.
IEthCtrl::SEthLinkInterfaceInfo DescribeLink(int nIfIndex)
{
    CVector<IEthCtrl::SEthLinkInterfaceInfo> vecLinks;
    if (const auto spEth = QueryCtrl<IEthCtrl>("Eth"); JX_ASSERT(spEth != nullptr))
    {
        spEth->GetLinkInterfacesS(vecLinks, IEthCtrl::eWITH_PORT);
    }
    const auto it = std::ranges::find(vecLinks, nIfIndex, &IEthCtrl::SEthLinkInterfaceInfo::m_nIfIndex);
    return it != vecLinks.end() ? *it : IEthCtrl::SEthLinkInterfaceInfo();
}

void FillAutoNegotiation(int nIfIndex, CLldpPort& rPort)
{
    const IEthCtrl::SEthLinkInterfaceInfo stLink = DescribeLink(nIfIndex);
    const SMau* const pstMau = std::ranges::find(ms_astMAUS, stLink.m_ePortState, &SMau::m_eSpeed);
    rPort.m_bAutoNegSupport = true;
    rPort.m_bAutoNegStatus = stLink.m_eConfiguredSpeed == IEthCtrl::eSPEED_AUTO;
    rPort.m_uAutoNegAdvertised = uTEN_AND_HUNDRED_BOTH_WAYS;
    rPort.m_uMauType = pstMau != std::end(ms_astMAUS) ? pstMau->m_uType : 0;
}

void FillIdentity(CLldpPortProvision& rLocal)
{
    const SUnitIdentity stUnit = GetUnitIdentity();
    rLocal.m_mac.SetMac(stUnit.m_strMac);
    rLocal.m_msap.m_chassis.m_strSysDescription = stUnit.m_strProduct;
}

// Not valid for a network without an address.
SLldpId GetAddressId(const CString& rstrNetwork)
{
    CSocketAddr address;
    if (!CNetLinkManager::Instance()->GetNetworkIpAddr(rstrNetwork, address))
    {
        return {};
    }
    SLldpId id{uCHASSIS_ID_ADDRESS, {address.GetAddressFamily() == CSocketAddr::eINET ? uIANA_IPV4 : uIANA_IPV6}};
    std::ranges::copy(address.GetBytes(), std::back_inserter(id.m_vecBytes));
    return id;
}

bool IsNetworkOrNone(const CString& rstrName)
{
    return rstrName.IsEmpty() || CNetLinkManager::Instance()->IsKnownNetwork(rstrName);
}

} // namespace

void CLldpProvisionSupplier::InitializeObjects()
{
    Add(m_networkInterface);
    Add(m_chassisId);
    Add(m_overrideNetworkPolicyEnable);
    Add(m_remoteMediaPolicyState, LldpRemoteMediaPolicyState, static_cast<IVornMixTableImplementer*>(this));
}

JxResult CLldpProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                CVornConfigRequestInfo& rReply, bool, bool bInitializing)
{
    if (bInitializing || rNew == rOld)
    {
        return resS_OK;
    }
    rReply.m_bNeedRestart = uScalar != LldpNetworkInterface || IsNetworkOrNone(CString(rNew.GetText()));
    return rReply.m_bNeedRestart ? resS_OK : resFE_MIX_SYNTAX;
}

// Its network may have been deleted since.
bool CLldpProvisionSupplier::MayExport(const CVornConfigCommandId& rLine)
{
    return rLine.GetObject().m_strObject != "NetworkInterface" || IsNetworkOrNone(rLine.GetText());
}

bool CLldpProvisionSupplier::IsChassisIdNetworkAddress() const
{
    return m_chassisId.Get() != CMixOwnerScalar_Lldp_ChassisId::eMacAddress;
}

bool CLldpProvisionSupplier::IsOverrideNetworkPolicyEnabled() const
{
    return m_overrideNetworkPolicyEnable.Get() == CMixOwnerScalar_Lldp_OverrideNetworkPolicyEnable::eEnable;
}

// What the unit says

CLldpPortProvision CLldpProvisionSupplier::GetPortConfig() const
{
    const CString strName = GetNetworkInterface();
    unsigned uIfIndex = 0;
    if (strName.IsEmpty() || !CNetLinkManager::Instance()->GetNetworkIfIndex(strName, uIfIndex))
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_WARNING,
                            "LLDP: Cannot return port config, the Network Interface '%s' cannot be found.",
                            strName.CStr());
        return {};
    }
    VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG,
                        "LLDP: GetPortConfig for network interface name '%s' and link id %u.", strName.CStr(),
                        uIfIndex);
    CLldpPortProvision local;
    local.m_nIfIndex = uIfIndex;
    local.m_strIfName = strName;
    FillIdentity(local);
    const CMac::Bytes auMac = local.m_mac.GetMac();
    const CLldpBytes vecMac(auMac.begin(), auMac.end());

    CLldpChassis& rChassis = local.m_msap.m_chassis;
    rChassis.m_id = IsChassisIdNetworkAddress() ? GetAddressId(strName) : SLldpId{uCHASSIS_ID_MAC, vecMac};
    rChassis.m_uMedCapabilities = uMED_CAPABILITIES_AND_POLICY;
    rChassis.m_uMedDeviceType = uMED_ENDPOINT_CLASS_II;

    CLldpPort& rPort = local.m_msap.m_port;
    rPort.m_id = {uPORT_ID_MAC, vecMac};
    rPort.m_strDescription = strName;
    rPort.m_vecPolicies = {GetMedNetPolicy(uIfIndex, SLldpMedNetPolicy::uVOICE),
                           GetMedNetPolicy(uIfIndex, SLldpMedNetPolicy::uVOICE_SIGNALING)};
    FillAutoNegotiation(uIfIndex, rPort);
    return local;
}

SLldpMedNetPolicy CLldpProvisionSupplier::GetMedNetPolicy(int nIfIndex, uint8_t uAppType) const
{
    SLldpMedNetPolicy stPolicy{.m_uAppType = uAppType, .m_bUnknownPolicy = IsOverrideNetworkPolicyEnabled()};
    if (stPolicy.m_bUnknownPolicy)
    {
        return stPolicy;
    }
    bool bFound = false;
    ILQosCtrl::SServiceClass stClass;
    if (const auto spQos = QueryCtrl<ILQosCtrl>("LQos"); JX_ASSERT(spQos != nullptr))
    {
        spQos->GetServiceClassInfoS(uAppType == SLldpMedNetPolicy::uVOICE ? ILQosCtrl::eCLASS_VOICE
                                                                          : ILQosCtrl::eCLASS_SIGNALING,
                                    bFound, stClass);
    }
    if (bFound)
    {
        stPolicy.m_uDscp = stClass.m_uDiffServ >> 2;
        stPolicy.m_uL2Priority = stClass.m_uUserPriority;
    }
    if (const int32_t nVlanId = DescribeLink(nIfIndex).m_nVlanId; nVlanId != -1)
    {
        stPolicy.m_bTagged = true;
        stPolicy.m_uVlanId = nVlanId;
    }
    return stPolicy;
}

// What the switch has said

void CLldpProvisionSupplier::SetMedNetPolicyStatus(const CString& rstrInterface, const CLldpPort& rRemotePort)
{
    if (const CString strConfigured = GetNetworkInterface(); strConfigured != rstrInterface)
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_WARNING,
                            "LLDP: Ignoring received data on interface '%s' because the configured interface is '%s'.",
                            rstrInterface.CStr(), strConfigured.CStr());
        return;
    }
    ClearMedNetPolicyStatus(); // A row without its policy could not be read.
    m_remotePort = rRemotePort;
    for (const SLldpMedNetPolicy& rstPolicy : m_remotePort.m_vecPolicies)
    {
        CMixValue row;
        row.SetInt32(rstPolicy.m_uAppType);
        if (const JxResult res = m_remoteMediaPolicyState.AddRow(row); JxFailed(res) && res != resFE_MIX_DUPLICATE_ROW)
        {
            VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_ERROR,
                                "LLDP: A problem occur with the status table for app type %d (error 0x%x).",
                                rstPolicy.m_uAppType, static_cast<unsigned>(res));
        }
    }
}

void CLldpProvisionSupplier::ClearMedNetPolicyStatus()
{
    m_remoteMediaPolicyState.SetAllRows({});
    m_remotePort = {};
}

JxResult CLldpProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                  CMixValue& rValue)
{
    using CPolicyFlag = CMixOwnerColumnar_Lldp_RemoteMediaPolicyState_PolicyFlag;
    using CTaggedFlag = CMixOwnerColumnar_Lldp_RemoteMediaPolicyState_TaggedFlag;

    const SLldpMedNetPolicy* const pst = m_remotePort.GetMedNetPolicy(rRow.GetInt32());
    if (pst == nullptr)
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    switch (uColumnar)
    {
    case LldpRemoteMediaPolicyStateVlanId:
        rValue.SetUInt32(pst->m_uVlanId);
        break;
    case LldpRemoteMediaPolicyStatePriority:
        rValue.SetUInt32(pst->m_uL2Priority);
        break;
    case LldpRemoteMediaPolicyStateDscp:
        rValue.SetUInt32(pst->m_uDscp);
        break;
    case LldpRemoteMediaPolicyStatePolicyFlag:
        rValue.SetInt32(pst->m_bUnknownPolicy ? CPolicyFlag::eUnknown : CPolicyFlag::eDefined);
        break;
    case LldpRemoteMediaPolicyStateTaggedFlag:
        rValue.SetInt32(pst->m_bTagged ? CTaggedFlag::eTagged : CTaggedFlag::eUntagged);
        break;
    default:
        rValue = rRow;
        break;
    }
    return resS_OK;
}

} // namespace JxTech
