#include "cp_Ntc/CNtcService.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/CKernelModule.h"
#include "DcmCore/CDriverParser.h"
#include "EthDevice/IEthDevicesCtrl.h"
#include "NetLink/CNetLinkManager.h"
#include "Services/CVornComponent.h"
#include "platform/LinkQos.h"

namespace JxTech
{

namespace
{

constexpr char szMODULE[] = "sch_bwctl";
constexpr char szSCHEDULER[] = "bwctl";

constexpr SVornMsgInfo ms_stLIMIT_APPLIED{"BandwidthLimitApplied", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stLIMIT_REMOVED{"BandwidthLimitRemoved", 20, eSEV_INFO};

CVector<CString> DiscoverLinks()
{
    CVector<IEthDevicesCtrl::SLinkInfo> vecDevices;
    if (const auto spDevices = QueryCtrl<IEthDevicesCtrl>("Dcm"); JX_ASSERT(spDevices != nullptr))
    {
        spDevices->GetLinksInfoS(vecDevices);
    }
    CVector<CString> vecLinks;
    for (const IEthDevicesCtrl::SLinkInfo& rstDevice : vecDevices)
    {
        if (CString strLink; CDriverParser(rstDevice.m_strDevice).GetScalarValue("interface", strLink, true))
        {
            vecLinks.Append(strLink);
        }
    }
    return vecLinks;
}

bool FindLink(const CString& rstrLink, int& rnIfIndex)
{
    const bool bFound = CNetLinkManager::Instance()->GetLinkIfIndex(rstrLink, rnIfIndex);
    if (!bFound)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to find interface %s", rstrLink.CStr());
    }
    return bFound;
}

void RemoveKernelPacketScheduler(const CString& rstrLink)
{
    if (int nIfIndex = -1; FindLink(rstrLink, nIfIndex) && !PlayBandwidthControl(rstrLink.CStr(), 0))
    {
        CNetLinkManager::Instance()->RemoveTrafficClass(nIfIndex); // It traces a refusal.
    }
}

} // namespace

JxResult CNtcService::Initialize(CVornComponent* pComponent)
{
    VornMakeRepositoryDir(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS,
                          pComponent->GetName().CStr());
    return CVornService::Initialize({.m_pszTextKey = "Ntc",
                                     .m_uNumKey = 3700,
                                     .m_pComponent = pComponent,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CNtcService::OnServiceStarting()
{
    m_pProvision = std::make_unique<CNtcProvisionSupplier>(*this);
    m_pProvision->Initialize(this);
}

void CNtcService::StartServiceA()
{
    m_vecLinks = DiscoverLinks();
    m_pProvision->UpdateLinks(m_vecLinks);
    if (JxFailed(CKernelModule(szMODULE).Load()))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to load %s kernel module", szMODULE);
    }
    else
    {
        for (const CString& rstrLink : m_vecLinks)
        {
            SetEgressBandwidthLimit(rstrLink, m_pProvision->GetEgressLimit(rstrLink));
        }
    }
    NotifyStartCompleted(true);
}

void CNtcService::StopServiceA()
{
    for (const CString& rstrLink : m_vecLinks)
    {
        RemoveKernelPacketScheduler(rstrLink);
    }
    m_vecLinks.EraseAll();
    if (JxFailed(CKernelModule(szMODULE).Unload()))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to remove %s kernel module", szMODULE);
    }
    NotifyStopCompleted(true);
}

JxResult CNtcService::SetEgressBandwidthLimit(const CString& rstrLink, int32_t nRate)
{
    int nIfIndex = -1;
    if (!FindLink(rstrLink, nIfIndex))
    {
        return resFE_FAIL;
    }
    if (!PlayBandwidthControl(rstrLink.CStr(), nRate) &&
        !CNetLinkManager::Instance()->SetTrafficClass(nIfIndex, szSCHEDULER, nRate))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to set %s scheduler on interface %s", szSCHEDULER,
                 rstrLink.CStr());
        return resFE_FAIL;
    }
    if (nRate != 0)
    {
        Notify(ms_stLIMIT_APPLIED, {nRate, rstrLink});
    }
    else
    {
        Notify(ms_stLIMIT_REMOVED, {rstrLink});
    }
    return resS_OK;
}

} // namespace JxTech
