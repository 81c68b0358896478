#include "Pots/CPotsCallServices.h"

#include "DcmCore/UnitIdentity.h"
#include "NetLink/CNetLinkManager.h"
#include "Pots/CPotsProvisionSupplier.h"

namespace JxTech
{

namespace
{

// The player knows digits, letters and the point; blanks are pauses.
CString SpellAddresses()
{
    CVList<CNetLinkManager::SNetwork> lstNetworks;
    CNetLinkManager::Instance()->GetNetworks(lstNetworks, true, 0, false);

    std::string strText;
    for (const CNetLinkManager::SNetwork& rstNetwork : lstNetworks)
    {
        if (const CString strAddress = rstNetwork.ipAddress.GetAddress(false);
            strAddress != "127.0.0.1" && strAddress != "::1")
        {
            strText.append(strText.empty() ? "" : "  ").append(strAddress.View());
        }
    }
    std::ranges::replace(strText, ':', '.');
    return CString(strText);
}

ICallServicesProvision::SVoiceInfoRule MakeVoiceInfoRule(const char* pszCode, const CString& rstrText)
{
    ICallServicesProvision::SVoiceInfoRule stRule{{}, rstrText};
    stRule.m_digitMap.Set(pszCode);
    return stRule;
}

} // namespace

bool CPotsCallServices::IsServiceEnabled(const CCallInterfaceId& rId, EService eService)
{
    return eService == eSERVICE_NONE ? m_rPots.IsDtmfMapDigitDetectionOnRelease()
                                     : m_rCommon.IsServiceEnabled(rId, eService);
}

void CPotsCallServices::GetVoiceInfoRules(const CCallInterfaceId& rId, std::vector<SVoiceInfoRule>& rvecRules)
{
    m_rCommon.GetVoiceInfoRules(rId, rvecRules);
    if (m_rPots.IsVocalUnitInformationEnabled())
    {
        rvecRules.push_back(MakeVoiceInfoRule("*#*0", SpellAddresses()));
        rvecRules.push_back(MakeVoiceInfoRule("*#*1", GetUnitIdentity().m_strMac));
    }
}

void CPotsCallServices::GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules)
{
    m_rCommon.GetConfigRules(rId, rvecRules);
    SConfigRule stRule{{}, eCONFIG_ACTIVATE_BYPASS};
    if (rId.GetType() == CCallInterfaceId::nINT_TYPE_FXS &&
        stRule.m_digitMap.Set(m_rPots.GetBypassActivationDtmfMap(rId.GetName()).CStr()))
    {
        rvecRules.push_back(std::move(stRule));
    }
}

} // namespace JxTech
