#include "cp_Dhcp/CDhcpProvisionSupplier.h"

#include "Config/FrameworkMessages.h"
#include "Config/Validators.h"
#include "Mix/CMixRequest.h"
#include "Mix/MixTableUtilities.h"
#include "Mix/NamedRows.h"
#include "cp_Dhcp/CDhcpService.h"
#include "cp_Dhcp/DhcpMessages.h"

#include <algorithm>

namespace JxTech
{

using namespace DhcpMessages;
using namespace MixObject;

namespace
{

constexpr uint32_t uSTATIC_SERVERS = 4;

struct SInfoTable
{
    uint16_t m_uTable;
    uint16_t m_uFirstValue;
    uint16_t m_uLastValue;
};
// By EDhcpOption.
constexpr SInfoTable ms_astINFO_TABLES[eDHCP_OPTION_COUNT] = {
    {DhcpDomainNamesInfo, DhcpDomainNamesInfoDomainName, DhcpDomainNamesInfoDomainName},
    {DhcpDefaultRoutersInfo, DhcpDefaultRoutersInfoDefaultRouter, DhcpDefaultRoutersInfoDefaultRouter},
    {DhcpDnsServersInfo, DhcpDnsServersInfoDns1, DhcpDnsServersInfoDns4},
    {DhcpNtpServersInfo, DhcpNtpServersInfoNtp1, DhcpNtpServersInfoNtp4},
    {DhcpNbnsServersInfo, DhcpNbnsServersInfoNbns1, DhcpNbnsServersInfoNbns4},
    {DhcpLeaseTimesInfo, DhcpLeaseTimesInfoDefault, DhcpLeaseTimesInfoDefault},
};

bool IsIpv4OrEmpty(const CString& rstrText)
{
    return rstrText.IsEmpty() || ValidateIpAddr(rstrText, nFAMILY_INET);
}

CSocketAddr ToAddress(const CString& rstrText)
{
    return rstrText.IsEmpty() ? CSocketAddr() : CSocketAddr(rstrText.CStr());
}

bool IsAcceptable(SUnalignedUInt16 uObject, const CMixValue& rValue)
{
    switch (uObject)
    {
    case DhcpSubnetsAutomaticConfigurationInterface:
        return !rValue.GetText().empty();
    case DhcpDefaultStaticDomainName:
    case DhcpSpecificDomainNamesStaticName:
        return CDhcpOptions::IsSafeDomainName(rValue.GetText());
    case DhcpSubnetsStartAddress:
    case DhcpSubnetsEndAddress:
    case DhcpStaticLeasesIpAddress:
        return IsIpv4OrEmpty(CString(rValue.GetText()));
    default:
        return !CDhcpOptions::HoldsAddress(uObject) || IsIpv4OrEmpty(CString(rValue.GetText()));
    }
}

// An address that a command does not name is given by the lines behind it.
bool Agrees(const CString& rstrNamed, const CString& rstrPresent)
{
    return rstrNamed.IsEmpty() || rstrNamed == rstrPresent;
}

// Both without the hooks.
JxResult InsertRow(CMixOwnerTableBase& rTable, const CString& rstrName)
{
    const CMixKey key = ToKey(rstrName);
    return rTable.InternalInsertRow(rTable.GetTableObjectIndex(), &key, true, false, false, false, nullptr);
}

void DeleteRow(CMixOwnerTableBase& rTable, const CString& rstrName)
{
    const CMixKey key = ToKey(rstrName);
    JX_ASSERT(JxSucceeded(rTable.InternalDeleteRow(rTable.GetTableObjectIndex(), &key, true, false, false, nullptr)));
}

} // namespace

void CDhcpProvisionSupplier::InitializeObjects()
{
    CVector<CMixKey> vecPriorities;
    for (uint32_t u = 1; u <= uSTATIC_SERVERS; ++u)
    {
        CMixKey_Dhcp_DefaultStaticDnsServers key;
        key.Set_Priority(u);
        vecPriorities.Append(key);
    }
    Add(m_subnets);
    Add(m_options.m_defaultDomainNameSource);
    Add(m_options.m_defaultDomainName);
    Add(m_options.m_domainNames);
    Add(m_options.m_defaultLeaseTime);
    Add(m_options.m_leaseTimes);
    Add(m_options.m_routers);
    Add(m_options.m_defaultDnsSource);
    Add(m_options.m_defaultDnsServers, &vecPriorities);
    Add(m_options.m_dnsServers);
    Add(m_options.m_defaultNtpSource);
    Add(m_options.m_defaultNtpServers, &vecPriorities);
    Add(m_options.m_ntpServers);
    Add(m_options.m_defaultNbnsServers, &vecPriorities);
    Add(m_options.m_nbnsServers);
    Add(m_staticLeases);

    IVornMixTableImplementer* const pImplementer = this;
    for (unsigned u = 0; u < eDHCP_OPTION_COUNT; ++u)
    {
        Add(m_aOptionsInfo[u], ms_astINFO_TABLES[u].m_uTable, pImplementer);
    }
    Add(m_subnetsStats, DhcpSubnetsStats, pImplementer);
    Add(m_assignedLeases, DhcpAssignedLeasesInfo, pImplementer);
    FollowSubnets();

    Add(m_addSubnet);
    Add(m_addStaticLease);
}

void CDhcpProvisionSupplier::FollowSubnets()
{
    const CVector<CMixValue> vecRows = ToRows(GetSubnetNames());
    for (CMixOwnerTableBase* const pTable : m_options.m_apSpecific)
    {
        UpdateTable(*pTable, vecRows);
    }
    for (CVornMixTableStub& rInfo : m_aOptionsInfo)
    {
        rInfo.SetAllRows(vecRows);
    }
    m_subnetsStats.SetAllRows(vecRows);
}

// For the service

CVector<CString> CDhcpProvisionSupplier::GetSubnetNames() const
{
    CVector<CString> vecNames;
    for (unsigned u = 0; const auto* const pRow = m_subnets.GetRowAt(u); ++u)
    {
        vecNames.Append(pRow->m_NetworkInterfaceName.Get());
    }
    return vecNames;
}

std::vector<SDhcpStaticLease> CDhcpProvisionSupplier::GetStaticLeases() const
{
    std::vector<SDhcpStaticLease> vecLeases;
    for (unsigned u = 0; const auto* const pRow = m_staticLeases.GetRowAt(u); ++u)
    {
        vecLeases.push_back({CMac(), ToAddress(pRow->m_IpAddress.Get())});
        vecLeases.back().m_mac.SetMac(pRow->m_MacAddress.Get());
    }
    return vecLeases;
}

bool CDhcpProvisionSupplier::IsSubnetEnabled(const CString& rstrSubnet) const
{
    const auto* const pRow = FindRow(m_subnets, rstrSubnet);
    return JX_ASSERT(pRow != nullptr) && pRow->m_EnableSubnet.Get() != 0;
}

CSocketAddr CDhcpProvisionSupplier::GetSubnetStartAddress(const CString& rstrSubnet) const
{
    const auto* const pRow = FindRow(m_subnets, rstrSubnet);
    return JX_ASSERT(pRow != nullptr) ? ToAddress(pRow->m_StartAddress.Get()) : CSocketAddr();
}

CSocketAddr CDhcpProvisionSupplier::GetSubnetEndAddress(const CString& rstrSubnet) const
{
    const auto* const pRow = FindRow(m_subnets, rstrSubnet);
    return JX_ASSERT(pRow != nullptr) ? ToAddress(pRow->m_EndAddress.Get()) : CSocketAddr();
}

CString CDhcpProvisionSupplier::GetAutomaticConfigurationInterface(const CString& rstrSubnet) const
{
    const auto* const pRow = FindRow(m_subnets, rstrSubnet);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_AutomaticConfigurationInterface.Get() : CString();
}

IDhcpProvision::EConfigStatus CDhcpProvisionSupplier::GetSubnetConfigStatus(const CString& rstrSubnet) const
{
    const auto* const pRow = FindRow(m_subnets, rstrSubnet);
    return JX_ASSERT(pRow != nullptr) ? EConfigStatus{pRow->m_ConfigStatus.Get()} : eSTATUS_DISABLED;
}

void CDhcpProvisionSupplier::SetSubnetConfigStatus(const CString& rstrSubnet, EConfigStatus eStatus)
{
    if (auto* const pRow = FindRow(m_subnets, rstrSubnet))
    {
        pRow->m_ConfigStatus.Set(eStatus, true);
    }
}

void CDhcpProvisionSupplier::AddAssignedLease(const CString& rstrAddress, const CMac& rMac)
{
    RemoveAssignedLease(rstrAddress);
    if (std::ranges::none_of(GetStaticLeases(), [&](const SDhcpStaticLease& rstLease) {
            return rstLease.m_mac.GetMac() == rMac.GetMac() && rstLease.m_address.GetAddress(false) == rstrAddress;
        }))
    {
        m_assignedLeases.AddRow(ToRow(rstrAddress));
    }
}

void CDhcpProvisionSupplier::RemoveAssignedLease(const CString& rstrAddress)
{
    m_assignedLeases.DeleteRow(ToRow(rstrAddress));
}

// Changes

// For saved rows: the name of a subnet becomes part of the names of its files.
JxResult CDhcpProvisionSupplier::ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool,
                                                      CVornConfigRequestInfo& rReply)
{
    return uTable != DhcpSubnets || ValidateNetworkInterfaceName(GetRowName(rKey)) ? resS_OK
                                                                                   : Refuse(rReply, ms_stERR_SYNTAX);
}

JxResult CDhcpProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                                CVornConfigRequestInfo& rReply, bool bRegistering, bool)
{
    return bRegistering || IsAcceptable(uScalar, rNew) ? resS_OK : Refuse(rReply, ms_stERR_SYNTAX);
}

JxResult CDhcpProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                  const CMixValue&, CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                                  bool bRegistering, bool)
{
    return bRegistering || IsAcceptable(uColumnar, rNew) ? resS_OK : Refuse(rReply, ms_stERR_SYNTAX);
}

JxResult CDhcpProvisionSupplier::Refuse(CVornConfigRequestInfo& rReply, const SVornMsgInfo& rstWhy,
                                        CVornMsgArguments arguments, JxResult res)
{
    BuildReply(rReply, rstWhy, arguments);
    return res;
}

void CDhcpProvisionSupplier::ApplyScalar(SUnalignedUInt16, const CMixValue&, const CMixValue&, CVornConfigRequestInfo&,
                                         bool bRegistering, bool)
{
    if (!bRegistering)
    {
        m_rService.PrivEvConfigChanged();
    }
}

void CDhcpProvisionSupplier::ApplyColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                           const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo&,
                                           bool bRegistering, bool)
{
    const bool bDelete = uColumnar == DhcpSubnetsDelete || uColumnar == DhcpStaticLeasesDelete;
    if (bRegistering || (bDelete && rNew.GetInt32() != CMixOwnerColumnar_Dhcp_Subnets_Delete::eDelete))
    {
        return;
    }
    CString strRow;
    rKey[0]->ConvertToString(&strRow);
    if (uTable == DhcpSubnets)
    {
        ApplySubnet(strRow, uColumnar);
    }
    else
    {
        if (bDelete)
        {
            DeleteRow(m_staticLeases, strRow);
        }
        m_rService.PrivEvConfigChanged();
    }
}

void CDhcpProvisionSupplier::ApplySubnet(const CString& rstrSubnet, SUnalignedUInt16 uColumnar)
{
    if (uColumnar == DhcpSubnetsDelete)
    {
        DeleteRow(m_subnets, rstrSubnet);
        FollowSubnets();
        m_rService.PrivEvSubnetRemoved(rstrSubnet);
        return;
    }
    CDhcpSubnetServer* const pServer = m_rService.FindSubnetServer(rstrSubnet);
    if (pServer == nullptr)
    {
        return;
    }
    switch (uColumnar)
    {
    case DhcpSubnetsEnableSubnet:
        pServer->PrivEvSubnetEnabledChanged();
        break;
    case DhcpSubnetsStartAddress:
    case DhcpSubnetsEndAddress:
        pServer->PrivEvRangeConfigChanged();
        break;
    case DhcpSubnetsAutomaticConfigurationInterface:
        pServer->PrivEvConfigChanged();
        break;
    default:
        break;
    }
}

// Commands

JxResult CDhcpProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                                CVornConfigRequestInfo& rReply)
{
    const auto argument = [&](unsigned u) { return CString(rArguments.GetValueVector()[u]->GetText()); };
    switch (uCommand)
    {
    case DhcpAddSubnet:
        return AddSubnet(argument(0), argument(1), argument(2), rReply);
    case DhcpAddStaticLease:
        return AddStaticLease(argument(0), argument(1), rReply);
    default:
        return resFE_MIX_NOT_SUPPORTED;
    }
}

JxResult CDhcpProvisionSupplier::AddSubnet(const CString& rstrSubnet, const CString& rstrStart, const CString& rstrEnd,
                                           CVornConfigRequestInfo& rReply)
{
    if (!IsIpv4OrEmpty(rstrStart))
    {
        return Refuse(rReply, ms_stBAD_START, {rstrStart});
    }
    if (!IsIpv4OrEmpty(rstrEnd))
    {
        return Refuse(rReply, ms_stBAD_END, {rstrEnd});
    }
    if (!ValidateNetworkInterfaceName(rstrSubnet))
    {
        return Refuse(rReply, ms_stERR_SYNTAX);
    }
    if (const auto* const pRow = FindRow(m_subnets, rstrSubnet))
    {
        return Agrees(rstrStart, pRow->m_StartAddress.Get()) && Agrees(rstrEnd, pRow->m_EndAddress.Get())
                   ? resFE_MIX_DUPLICATE_ROW
                   : Refuse(rReply, ms_stSUBNET_EXISTS, {rstrSubnet}, resFE_DUPLICATE);
    }
    if (const JxResult res = InsertRow(m_subnets, rstrSubnet); JxFailed(res))
    {
        return res;
    }
    auto* const pRow = FindRow(m_subnets, rstrSubnet);
    pRow->m_StartAddress.Set(rstrStart, true);
    pRow->m_EndAddress.Set(rstrEnd, true);
    FollowSubnets();
    m_rService.PrivEvSubnetAdded(rstrSubnet);
    return resS_OK;
}

JxResult CDhcpProvisionSupplier::AddStaticLease(const CString& rstrMac, const CString& rstrAddress,
                                                CVornConfigRequestInfo& rReply)
{
    CMac mac;
    if (!mac.SetMac(rstrMac))
    {
        return Refuse(rReply, ms_stBAD_LEASE_MAC, {rstrMac});
    }
    if (!IsIpv4OrEmpty(rstrAddress))
    {
        return Refuse(rReply, ms_stBAD_LEASE_ADDRESS, {rstrAddress});
    }
    for (unsigned u = 0; const auto* const pRow = m_staticLeases.GetRowAt(u); ++u)
    {
        if (IsEqualNoCase(pRow->m_MacAddress.Get(), rstrMac))
        {
            return Agrees(rstrAddress, pRow->m_IpAddress.Get())
                       ? resFE_MIX_DUPLICATE_ROW
                       : Refuse(rReply, ms_stSTATIC_LEASE_EXISTS, {rstrMac}, resFE_DUPLICATE);
        }
    }
    if (const JxResult res = InsertRow(m_staticLeases, rstrMac); JxFailed(res))
    {
        return res;
    }
    FindRow(m_staticLeases, rstrMac)->m_IpAddress.Set(rstrAddress, true);
    m_rService.PrivEvConfigChanged();
    return resS_OK;
}

JxResult CDhcpProvisionSupplier::OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest,
                                                        CVornConfigRequestInfo& rReply)
{
    if (pRequest->m_uObject == DhcpSubnets)
    {
        for (const CString& rstrSubnet : GetSubnetNames())
        {
            ApplySubnet(rstrSubnet, DhcpSubnetsDelete);
        }
        return resS_OK;
    }
    const JxResult res = CVornProvisionSupplier::OnDeleteAllRowsRequest(pRequest, rReply);
    m_rService.PrivEvConfigChanged();
    return res;
}

// Export

void CDhcpProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    const char* const pszService = m_rService.GetTextKey();
    const auto add = [&](const char* pszCommand, const char* pszKey, const CString& rstrRow) {
        CVornConfigCommandId line = CVornConfigCommandId::Command(pszService, pszCommand);
        line.AddParam(pszKey, rstrRow);
        rvecLines.Append(line);
    };
    if (uTable == DhcpSubnets)
    {
        rvecLines.Append(CVornConfigCommandId::Command(pszService, "Subnets", szMIX_PRIMITIVE_DELETEALLROWS));
        for (const CString& rstrSubnet : GetSubnetNames())
        {
            add("AddSubnet", "Network", rstrSubnet);
        }
        return;
    }
    rvecLines.Append(CVornConfigCommandId::Command(pszService, "StaticLeases", szMIX_PRIMITIVE_DELETEALLROWS));
    for (unsigned u = 0; const auto* const pRow = m_staticLeases.GetRowAt(u); ++u)
    {
        add("AddStaticLease", "MacAddress", pRow->m_MacAddress.Get());
    }
}

// A new subnet has no automatic interface, but a line that says so would be refused.
bool CDhcpProvisionSupplier::MayExport(const CVornConfigCommandId& rLine)
{
    return rLine.GetObject().m_strColumn != "AutomaticConfigurationInterface" || !rLine.GetText().IsEmpty();
}

// The tables that only tell

JxResult CDhcpProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                  SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    const CString strRow(rRow.GetText());
    if (uTable == DhcpAssignedLeasesInfo)
    {
        GetLeaseInfo(ToAddress(strRow), uColumnar, rValue);
        return resS_OK;
    }
    if (uTable == DhcpSubnetsStats)
    {
        CDhcpSubnetServer* const pServer = m_rService.FindSubnetServer(strRow);
        rValue.SetUInt32(pServer != nullptr ? pServer->GetLeases().GetNumberOfLeases() : 0);
        return resS_OK;
    }
    return GetOptionInfo(strRow, uColumnar, rValue);
}

JxResult CDhcpProvisionSupplier::GetOptionInfo(const CString& rstrSubnet, SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    const SInfoTable* const pst = std::ranges::find_if(ms_astINFO_TABLES, [&](const SInfoTable& rst) {
        return rst.m_uFirstValue <= uColumnar && uColumnar <= rst.m_uLastValue;
    });
    if (!JX_ASSERT(pst != std::end(ms_astINFO_TABLES)))
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    const CVector<CString> vecValues = GetOptionValues(rstrSubnet, static_cast<EDhcpOption>(pst - ms_astINFO_TABLES));
    const unsigned uPlace = uColumnar - pst->m_uFirstValue;
    return rValue.ConvertFromText(uPlace < vecValues.GetSize() ? vecValues[uPlace]->View() : "",
                                  uColumnar == DhcpLeaseTimesInfoDefault ? eMIX_VT_UINT32 : eMIX_VT_OCTETSTRING);
}

// The lease file may have lost a lease whose event is still on its way: its row is then empty for a moment.
void CDhcpProvisionSupplier::GetLeaseInfo(const CSocketAddr& rAddress, SUnalignedUInt16 uColumnar,
                                          CMixValue& rValue) const
{
    CDhcpSubnetServer* const pServer = m_rService.FindSubnetServerByAddress(rAddress);
    const CDhcpAssignedLease* const pLease =
        JX_ASSERT(pServer != nullptr) ? pServer->GetLeases().Find(rAddress) : nullptr;
    switch (uColumnar)
    {
    case DhcpAssignedLeasesInfoMacAddress:
        rValue.SetString(pLease != nullptr ? pLease->m_mac.GetMacStr() : CString());
        break;
    case DhcpAssignedLeasesInfoSubnetName:
        rValue.SetString(pServer != nullptr ? pServer->GetName() : CString());
        break;
    default:
        rValue.SetUInt32(pLease != nullptr ? pLease->m_uSecondsLeft : 0);
        break;
    }
}

} // namespace JxTech
