#include "Basic/FrameworkTraceNodes.h"
#include "Bni/BniMessages.h"
#include "Bni/CBniProvisionSupplier.h"
#include "Bni/CBniService.h"
#include "Bni/DhcpOptions.h"
#include "Config/Validators.h"
#include "DcmCore/UnitIdentity.h"
#include "Eth/CEthService.h"
#include "Mix/NamedRows.h"
#include "NetLink/CNetworkUtils.h"

#include <algorithm>

namespace JxTech
{

using namespace BniMessage;
using namespace MixObject;

CString CBniProvisionSupplier::ResolveLinkName(const CString& rstrValue,
                                               const std::function<bool(const CString&)>& isThere)
{
    if (rstrValue.View().find("LINK_LIST") == std::string_view::npos)
    {
        return rstrValue;
    }
    const CVector<CString> vecWords = SplitWords(rstrValue);
    const CString* const pstrLink = std::find_if(vecWords.begin() + 1, vecWords.end(), isThere);
    if (pstrLink == vecWords.end())
    {
        JxTrace1(nullptr, g_stAllTracesNode, "BNI - Resolving Link Name - Invalid value(%s) in profile.",
                 rstrValue.CStr());
        return rstrValue;
    }
    return *pstrLink;
}

// One that has been saved keeps its settings until the next partial reset.
void CBniProvisionSupplier::CreateRescueNetwork()
{
    const CMixKey key = ToKey(szNETWORK_RESCUE);
    if (m_interfaces.GetRow(&key) == nullptr &&
        JX_ASSERT(JxSucceeded(m_interfaces.InsertRow(BniNetworkInterfaces, &key, true, false, false, nullptr))))
    {
        CRow& rRescue = *m_interfaces.GetRow(&key);
        UpdateRescueNetwork(rRescue);
        rRescue.m_Activation.Set(rRescue.m_Activation.eDisable, true);
    }
}

void CBniProvisionSupplier::UpdateRescueNetwork(CRow& rRescue)
{
    const CVector<CString> vecLinks = m_rService.GetEthService().GetLinks(false);
    const auto isEthernet = [&](const CString& rstrLink) { return std::ranges::count(vecLinks, rstrLink) != 0; };
    rRescue.m_Priority.Set(m_rescuePriority.Get(), true);
    rRescue.m_LinkName.Set(ResolveLinkName(m_rescueLinkName.Get(), isEthernet), true);
    rRescue.m_ConnectionType.Set(m_rescueConnectionType.Get(), true);
    rRescue.m_StaticIpAddr.Set(m_rescueStaticIpAddr.Get(), true);
}

void CBniProvisionSupplier::OnPartialReset()
{
    const CMutexLock lock(GetMutex());
    CRow* const pRescue = FindRow(m_interfaces, szNETWORK_RESCUE);
    if (!JX_ASSERT(pRescue != nullptr))
    {
        return;
    }
    const CString strAddress = m_rescueStaticIpAddr.Get();
    for (const CString& rstrNetwork : m_rService.ClearSubnet(SPrefixedAddress::Parse(strAddress), szNETWORK_RESCUE))
    {
        m_rService.Notify(stRESET_DISABLED_INTERFACE, {rstrNetwork});
    }

    UpdateRescueNetwork(*pRescue);
    pRescue->m_Activation.Set(pRescue->m_Activation.eEnable, true);
    // At once: those that have given way would hear of each other's going, and come back.
    m_rService.OnConfigChanged(szNETWORK_RESCUE, CBniService::eCONFIG_ELEMENT_LINK, true);

    CString strInterfaceId;
    CNetworkUtils::GetIpv6InterfaceIdFromMacAddress(GetUnitIdentity().m_strMac, strInterfaceId);
    m_rService.Notify(stRESET_CHANGED_CONFIG, {strAddress, "fe80::" + strInterfaceId});
}

// Earlier versions allowed any name.
void CBniProvisionSupplier::RepairNetworkInterfaceNames()
{
    for (const CString& rstrOld : GetNames())
    {
        if (ValidateNetworkInterfaceName(rstrOld))
        {
            continue;
        }
        const CString strValid = MakeInterfaceNameValid(rstrOld);
        const bool bTaken = FindRow(m_interfaces, strValid) != nullptr;
        const CString strNew = bTaken ? MakeUniqueNetworkInterfaceName(strValid) : strValid;
        m_rService.Notify(bTaken ? stNAME_UPDATED_TWICE : stNAME_UPDATED, {rstrOld, strNew});
        Rename(rstrOld, strNew);
    }
}

void CBniProvisionSupplier::Rename(const CString& rstrOld, const CString& rstrNew)
{
    const CMixKey oldKey = ToKey(rstrOld);
    std::vector<std::pair<uint16_t, CMixValue>> vecCells;
    for (const uint16_t uColumnar :
         {BniNetworkInterfacesPriority, BniNetworkInterfacesActivation, BniNetworkInterfacesStaticIpAddr,
          BniNetworkInterfacesConnectionType, BniNetworkInterfacesLinkName, BniNetworkInterfacesStaticDefaultRouter})
    {
        CMixValue& rValue = vecCells.emplace_back(uColumnar, CMixValue()).second;
        JX_ASSERT(
            JxSucceeded(m_interfaces.GetValue(BniNetworkInterfaces, &oldKey, uColumnar, false, nullptr, &rValue)));
    }
    JX_ASSERT(JxSucceeded(m_interfaces.DeleteRow(BniNetworkInterfaces, &oldKey, true, false, nullptr)));

    // Without the hooks: the service hears of the row when it is whole.
    const CMixKey key = ToKey(rstrNew);
    if (!JX_ASSERT(JxSucceeded(
            m_interfaces.InternalInsertRow(BniNetworkInterfaces, &key, true, false, false, false, nullptr))))
    {
        return;
    }
    for (const auto& [uColumnar, rValue] : vecCells)
    {
        JX_ASSERT(JxSucceeded(
            m_interfaces.SetValue(BniNetworkInterfaces, &key, uColumnar, &rValue, true, false, false, nullptr)));
    }
    m_rService.AddConn(rstrNew);
}

CString CBniProvisionSupplier::MakeUniqueNetworkInterfaceName(const CString& rstrName) const
{
    for (unsigned uNumber = 0;; ++uNumber)
    {
        const CString strCandidate = rstrName + std::to_string(uNumber).c_str();
        if (FindRow(m_interfaces, strCandidate) == nullptr)
        {
            return strCandidate;
        }
    }
}

} // namespace JxTech
