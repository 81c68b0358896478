#include "Eth/CEthProvisionSupplier.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Eth/CEthService.h"
#include "Mix/MixTableUtilities.h"
#include "Mix/NamedRows.h"
#include "NetLink/CNetLinkManager.h"

#include <algorithm>

namespace JxTech
{

using namespace MixObject;

namespace
{

using CSpeed = CMixOwnerColumnar_Eth_Ports_Speed;
using CConnection = CMixOwnerColumnar_Eth_PortsStatus_Connection;
using CLinkState = CMixOwnerColumnar_Eth_LinkStatus_LinkState;

struct SSpeedSetting
{
    IEthCtrl::ESpeed m_eSpeed;
    int32_t m_nSetting;
    int32_t m_nConnection;
};
// The status has no word for a gigabit.
constexpr SSpeedSetting ms_astSPEED_SETTINGS[] = {
    {IEthCtrl::eSPEED_AUTO, CSpeed::eAuto, CConnection::eDisconnected},
    {IEthCtrl::eSPEED_10_HALF, CSpeed::eHalf10, CConnection::eHalf10},
    {IEthCtrl::eSPEED_10_FULL, CSpeed::eFull10, CConnection::eFull10},
    {IEthCtrl::eSPEED_100_HALF, CSpeed::eHalf100, CConnection::eHalf100},
    {IEthCtrl::eSPEED_100_FULL, CSpeed::eFull100, CConnection::eFull100},
    {IEthCtrl::eSPEED_1000_HALF, 0, CConnection::eFull100},
    {IEthCtrl::eSPEED_1000_FULL, 0, CConnection::eFull100},
};

const SSpeedSetting& FindSpeed(auto value, auto SSpeedSetting::*pField)
{
    const SSpeedSetting* const pst = std::ranges::find(ms_astSPEED_SETTINGS, value, pField);
    return pst != std::end(ms_astSPEED_SETTINGS) ? *pst : ms_astSPEED_SETTINGS[0];
}

uint32_t GetVlanId(const CMixKey& rKey)
{
    uint32_t uVlanId = 0;
    CMixKey_Eth_Vlan(rKey).Get_Id(&uVlanId);
    return uVlanId;
}

const char* GetLinkType(const CString& rstrLink, int nIfIndex)
{
    CNetLinkManager::ELinkType eType = CNetLinkManager::eLINK_TYPE_OTHER;
    CNetLinkManager::Instance()->GetLinkType(nIfIndex, eType);
    if (eType == CNetLinkManager::eLINK_TYPE_OTHER)
    {
        JxTrace3(nullptr, g_stAllTracesNode,
                 "CBniProvisionSupplier::GetColumnarValue unknown link type for link(%s) nIfIndex(%d) eType(%d)",
                 rstrLink.CStr(), nIfIndex, eType);
    }
    return eType == CNetLinkManager::eLINK_TYPE_PPP        ? "PPP"
           : eType == CNetLinkManager::eLINK_TYPE_LOOPBACK ? "Loopback"
                                                           : "Ethernet";
}

} // namespace

void CEthProvisionSupplier::InitializeObjects()
{
    const CVector<CMixValue> vecLinks = ToRows(m_rService.GetLinks(false));
    const CVector<CMixValue> vecPorts = ToRows(m_rService.GetPorts());
    Add(m_links);
    UpdateTable(m_links, vecLinks);
    Add(m_mixLinkStatus, EthLinkStatus, static_cast<IVornMixTableImplementer*>(this), vecLinks);
    Add(m_mixPortsStatus, EthPortsStatus, static_cast<IVornMixTableImplementer*>(this), vecPorts);
    Add(m_ports);
    UpdateTable(m_ports, vecPorts);
    Add(m_vlans);
    Add(m_eap);
    UpdateTable(m_eap, vecLinks);
    Add(m_addVlan);
}

void CEthProvisionSupplier::ExecutePartialReset()
{
    for (const CString& rstrLink : m_rService.GetLinks(false))
    {
        m_rService.Get8021XClientMgr().SetLink8021XMode(rstrLink, e8021X_MODE_DISABLE);
    }
}

void CEthProvisionSupplier::AddLinkStatusRow(const CString& rstrLink)
{
    JX_ASSERT(JxSucceeded(m_mixLinkStatus.AddRow(ToRow(rstrLink))));
}

void CEthProvisionSupplier::DeleteLinkStatusRow(const CString& rstrLink)
{
    m_mixLinkStatus.DeleteRow(ToRow(rstrLink));
}

IEthProvision::E8021XMode CEthProvisionSupplier::GetLink8021XMode(const CString& rstrLink) const
{
    const auto* const pRow = FindRow(m_links, rstrLink);
    return JX_ASSERT(pRow != nullptr) &&
                   pRow->m_Ieee8021XAuthentication.Get() == CMixOwnerColumnar_Eth_Links_Ieee8021XAuthentication::eEnable
               ? e8021X_MODE_ENABLE
               : e8021X_MODE_DISABLE;
}

CString CEthProvisionSupplier::GetLinkEapUsername(const CString& rstrLink) const
{
    const auto* const pRow = FindRow(m_eap, rstrLink);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_Username.Get() : CString();
}

uint32_t CEthProvisionSupplier::GetLinkMtu(const CString& rstrLink) const
{
    const auto* const pRow = FindRow(m_links, rstrLink);
    return JX_ASSERT(pRow != nullptr) ? pRow->m_Mtu.Get() : 0;
}

IEthCtrl::ESpeed CEthProvisionSupplier::GetPortSpeed(const CString& rstrPort) const
{
    const auto* const pRow = FindRow(m_ports, rstrPort);
    return pRow != nullptr ? FindSpeed(pRow->m_Speed.Get(), &SSpeedSetting::m_nSetting).m_eSpeed
                           : IEthCtrl::eSPEED_UNKNOWN;
}

JxResult CEthProvisionSupplier::ValidateRowInsertion(SUnalignedUInt16 uTable, const CMixKey& rKey, bool bRegistering,
                                                     CVornConfigRequestInfo& rReply)
{
    if (uTable != EthVlan)
    {
        return resS_OK;
    }
    // Only making the link tells whether the kernel will have it.
    int nIfIndex = -1;
    const bool bPossible = rReply.m_bValidateOnly
                               ? CNetLinkManager::Instance()->GetLinkIfIndex(GetRowName(rKey), nIfIndex)
                               : JxSucceeded(m_rService.AddVlan(GetRowName(rKey), GetVlanId(rKey), bRegistering));
    return bPossible ? resS_OK : resFE_MIX_ROW_NOT_FOUND;
}

void CEthProvisionSupplier::ApplyRowDeletion(SUnalignedUInt16 uTable, const CMixKey& rKey, CVornConfigRequestInfo&)
{
    if (uTable == EthVlan)
    {
        m_rService.RemoveVlan(GetRowName(rKey), GetVlanId(rKey));
    }
}

void CEthProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                          const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo& rReply,
                                          bool bRegistering, bool)
{
    if (bRegistering && uColumnar != EthVlanDefaultUserPriority)
    {
        return; // The service asks for them when it starts.
    }
    const CString strName = GetRowName(rKey);
    switch (uColumnar)
    {
    case EthLinksMtu:
        m_rService.SetLinkMtu(strName, rNew.GetUInt32(), true);
        break;
    case EthLinksIeee8021XAuthentication:
        m_rService.Get8021XClientMgr().SetLink8021XMode(strName, GetLink8021XMode(strName));
        break;
    case EthEapUsername:
        m_rService.Get8021XClientMgr().SetEapTlsCredentials(strName, GetLinkEapUsername(strName));
        break;
    case EthPortsSpeed:
        m_rService.SetPortSpeed(strName, GetPortSpeed(strName));
        break;
    case EthVlanDefaultUserPriority:
        m_rService.SetDefaultUserPriority(strName, GetVlanId(rKey), rNew.GetUInt32());
        break;
    case EthVlanDelete:
        if (rNew.GetInt32() == CMixOwnerColumnar_Eth_Vlan_Delete::eDelete)
        {
            JX_ASSERT(JxSucceeded(m_vlans.DeleteRow(EthVlan, &rKey, true, false, &rReply)));
        }
        break;
    default:
        break;
    }
}

JxResult CEthProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                               CVornConfigRequestInfo& rReply)
{
    if (uCommand != EthAddVlan)
    {
        return resFE_MIX_NOT_SUPPORTED;
    }
    const CMixKey key(rArguments.GetValueVector());
    if (const JxResult res = key.CheckValidity(EthVlan); JxFailed(res))
    {
        return res; // Before there is a link.
    }
    return m_vlans.InsertRow(EthVlan, &key, true, false, rReply.m_bValidateOnly, &rReply);
}

void CEthProvisionSupplier::ExportTable(SUnalignedUInt16 uTable, CVector<CVornConfigCommandId>& rvecLines)
{
    if (!JX_ASSERT_MSG(uTable == EthVlan, "Missing table exportation for Eth"))
    {
        return;
    }
    rvecLines.Append(CVornConfigCommandId::Command(CEthService::szTEXT_KEY, "Vlan", szMIX_PRIMITIVE_DELETEALLROWS));
    for (unsigned u = 0; const auto* const pRow = m_vlans.GetRowAt(u); ++u)
    {
        CVornConfigCommandId line = CVornConfigCommandId::Command(CEthService::szTEXT_KEY, "AddVlan");
        line.AddParam("LinkName", pRow->m_LinkName.Get());
        line.AddParam("Id", pRow->m_Id.Get());
        rvecLines.Append(line);
    }
}

JxResult CEthProvisionSupplier::GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow,
                                                 SUnalignedUInt16 uColumnar, CMixValue& rValue)
{
    const CString strName(rRow.GetText());
    switch (uColumnar)
    {
    case EthPortsStatusLinkName:
        rValue.SetString(m_rService.GetPortInterface(strName));
        return resS_OK;
    case EthPortsStatusConnection:
        rValue.SetInt32(FindSpeed(m_rService.GetPortState(strName), &SSpeedSetting::m_eSpeed).m_nConnection);
        return resS_OK;
    default:
        return GetLinkStatus(strName, uColumnar, rValue);
    }
}

JxResult CEthProvisionSupplier::GetLinkStatus(const CString& rstrLink, SUnalignedUInt16 uColumnar,
                                              CMixValue& rValue) const
{
    int nIfIndex = -1;
    if (!CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, nIfIndex))
    {
        return resFE_MIX_OID_SUFFIX_RANGE;
    }
    switch (uColumnar)
    {
    case EthLinkStatusLinkType:
        rValue.SetText(GetLinkType(rstrLink, nIfIndex));
        return resS_OK;
    case EthLinkStatusLinkState:
        rValue.SetInt32(m_rService.IsLinkUp(rstrLink) ? CLinkState::eUp : CLinkState::eDisconnected);
        return resS_OK;
    default:
        return resFE_MIX_ROW_NOT_FOUND;
    }
}

} // namespace JxTech
