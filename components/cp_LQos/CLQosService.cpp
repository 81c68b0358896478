/*
 * Writes default marks to the kernel for each link and answers other services about the marks of
 * their classes. Settings come from the supplier, which is made in OnServiceStarting() and must be
 * there before the service is published or hears link events. Overrides are kept in two maps
 * beside the settings, so the configured values stay untouched and come back on a cancel. Whatever
 * triggers a write, be it the start, a changed setting, a link event or an override, ends in one
 * of three methods that take a link name, look up the value in force and report the outcome.
 */
#include "cp_LQos/CLQosService.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Events/IQosEvents.h"
#include "NetLink/CNetLinkManager.h"
#include "cp_LQos/CLQosProvisionSupplier.h"
#include "cp_LQos/LinkRequests.h"
#include "platform/Vlan.h"

#include <utility>

namespace JxTech
{

namespace
{

// The number under which Eth is registered. The supplier asks Eth for its links while this service
// starts, hence the dependency.
constexpr uint16_t uETH_SERVICE = 2400;

// The kernel writes and the class override each have one message for success and one for failure.
// The values given to Notify() must keep the order that the message expects, such as the value
// first and then the link.
constexpr SVornMsgInfo ms_stDIFF_SERV_CHANGED{"DefaultDiffServChanged", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stTRAFFIC_CLASS_CHANGED{"DefaultTrafficClassChanged", 15, eSEV_INFO};
constexpr SVornMsgInfo ms_stDIFF_SERV_FAILED{"ErrorChangingDefaultDiffServ", 20, eSEV_ERROR};
constexpr SVornMsgInfo ms_stTRAFFIC_CLASS_FAILED{"ErrorChangingDefaultTrafficClass", 25, eSEV_ERROR};
constexpr SVornMsgInfo ms_stUSER_PRIORITY_CHANGED{"DefaultUserPriorityChanged", 30, eSEV_INFO};
constexpr SVornMsgInfo ms_stUSER_PRIORITY_FAILED{"ErrorChangingDefaultUserPriority", 40, eSEV_ERROR};
constexpr SVornMsgInfo ms_stCLASS_OVERRIDDEN{"OverridingServiceClassInfoFromLldp", 50, eSEV_INFO};
constexpr SVornMsgInfo ms_stCLASS_OVERRIDE_FAILED{"ErrorOverridingServiceClassInfoFromLldp", 60, eSEV_ERROR};

CVList<CNetLinkManager::SLink> GetLinks()
{
    CVList<CNetLinkManager::SLink> lstLinks;
    CNetLinkManager::Instance()->GetLinks(lstLinks, false);
    return lstLinks;
}

// An override carries no traffic class, so there is no event for it. The flag is true even when a
// cancel brings the configured values back, since LLDP is the cause then too.
void AnnounceOverride(uint32_t uId, uint32_t uUserPriority, uint8_t uDiffServ)
{
    CQosEventDispatcher& rEvents = GetEventDispatcher<CQosEventDispatcher>();
    rEvents.EvServiceClassDiffServChangedA(uId, uDiffServ, true);
    rEvents.EvServiceClassUserPriorityChangedA(uId, uUserPriority, true);
}

} // namespace

JxResult CLQosService::Initialize(CVornComponent* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = "LQos",
                                     .m_uNumKey = 2500,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uETH_SERVICE},
                                     .m_uStartOrder = 300,
                                     .m_eClass = IScmCtrl::eCLASS_SYSTEM,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_PARTIAL_RESET});
}

void CLQosService::OnServiceStarting()
{
    // The old supplier goes before a new one registers the same objects. The new one is stored
    // only after its initialization, so until then m_pProvision is null and no call that reads
    // settings may arrive.
    m_pProvision.reset();
    auto pSupplier = std::make_unique<CLQosProvisionSupplier>(*this);
    pSupplier->Initialize(this);
    m_pProvision = std::move(pSupplier);
}

bool CLQosService::StartServiceS()
{
    m_ctrl.Publish(GetTextKey(), this, this);
    // Listening starts before the links are listed, so a link that appears in between is not
    // missed.
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);

    // These links were announced before anybody listened here.
    for (const CNetLinkManager::SLink& rstLink : GetLinks())
    {
        WriteDefaultDiffServ(rstLink.strName);
        WriteDefaultTrafficClass(rstLink.strName);
        // A link without a row, such as the loopback, is left out here, because the call below
        // asserts that tagging is known.
        if (m_pProvision->GetLinkTagging(rstLink.strName))
        {
            OnDefault8021QTaggingConfigChanged(rstLink.strName);
        }
    }
    return true;
}

// Link events and calls from others read m_pProvision, so both are cut off here before
// OnServiceStopped() lets it go.
bool CLQosService::StopServiceS()
{
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    m_ctrl.Withdraw();
    return true;
}

// After a regular stop StopServiceS() runs a second time here. The overrides are dropped as well,
// so the next start begins with the settings alone.
void CLQosService::OnServiceStopped()
{
    StopServiceS(); // It also comes without a stop.
    m_pProvision.reset();
    m_mapClassOverrides.clear();
    m_mapTaggingOverrides.clear();
}

// The kernel's defaults

void CLQosService::OnDefaultDiffServChanged()
{
    // The links are listed anew for each change. A failure on one link is reported by the write
    // itself and does not keep the others from getting the value.
    for (const CNetLinkManager::SLink& rstLink : GetLinks())
    {
        WriteDefaultDiffServ(rstLink.strName);
    }
}

void CLQosService::OnDefaultTrafficClassChanged()
{
    for (const CNetLinkManager::SLink& rstLink : GetLinks())
    {
        WriteDefaultTrafficClass(rstLink.strName);
    }
}

// Reads the setting at the time of the write, so callers need to name only the link. The outcome
// goes out as a notification and is not returned.
void CLQosService::WriteDefaultDiffServ(const CString& rstrLink)
{
    const uint8_t uDiffServ = m_pProvision->GetDefaultDiffServ();
    if (LinkRequests::SetDefaultTos(rstrLink, uDiffServ))
    {
        Notify(ms_stDIFF_SERV_CHANGED, {uDiffServ, rstrLink});
        return;
    }
    Notify(ms_stDIFF_SERV_FAILED, {uDiffServ, rstrLink});
    JxTrace2(nullptr, g_stAllTracesNode, "Set default diffserv %d on link %s FAILURE", uDiffServ, rstrLink.CStr());
}

void CLQosService::WriteDefaultTrafficClass(const CString& rstrLink)
{
    const uint8_t uClass = m_pProvision->GetDefaultTrafficClass();
    if (LinkRequests::SetDefaultTrafficClass(rstrLink, uClass))
    {
        Notify(ms_stTRAFFIC_CLASS_CHANGED, {uClass, rstrLink});
        return;
    }
    Notify(ms_stTRAFFIC_CLASS_FAILED, {uClass, rstrLink});
    JxTrace2(nullptr, g_stAllTracesNode, "Set default TrafficClass %d on link %s FAILURE", uClass, rstrLink.CStr());
}

// Brings the kernel in line with the tagging in force for a link: an active override, else its
// row. A changed setting may thus lead to a write that repeats the override: with 5 overridden and
// 3 newly configured, 5 is written again.
void CLQosService::OnDefault8021QTaggingConfigChanged(const CString& rstrLink)
{
    const auto it = m_mapTaggingOverrides.find(rstrLink);
    const bool bOverridden = it != m_mapTaggingOverrides.end() && it->second.m_bActive;
    // The result is an optional in both cases. With an override it holds a value, so the assertion
    // below can fail only for a link that has neither an active override nor a row.
    const auto tagging = bOverridden ? it->second.m_stTagging : m_pProvision->GetLinkTagging(rstrLink);
    if (!JX_ASSERT_MSG(tagging.has_value(), "Could not obtain provisionning info for link"))
    {
        return;
    }
    const int nPriority = static_cast<int>(tagging->m_uUserPriority);
    // With tagging disabled the kernel is told to set no tag, yet the messages still name the
    // stored priority. A row with priority 3 and tagging disabled sends nNO_PRIORITY_TAG and
    // reports 3.
    if (LinkRequests::SetDefaultUserPriority(rstrLink, tagging->m_bEnable ? nPriority : nNO_PRIORITY_TAG))
    {
        Notify(ms_stUSER_PRIORITY_CHANGED, {nPriority, rstrLink});
        return;
    }
    Notify(ms_stUSER_PRIORITY_FAILED, {nPriority, rstrLink});
    JxTrace2(nullptr, g_stAllTracesNode, "%s default user priority %s, value %d on link %s FAILURE",
             bOverridden ? "Override" : "Set", tagging->m_bEnable ? "ENABLED" : "DISABLED", nPriority, rstrLink.CStr());
}

void CLQosService::EvLinkAddedA(uint32_t uLink, const CString& rstrLink)
{
    // In this order: a VLAN that goes between the two questions has no type any more.
    CNetLinkManager::ELinkType eType = CNetLinkManager::eLINK_TYPE_OTHER;
    if (!LinkRequests::IsVlan(rstrLink) && CNetLinkManager::Instance()->GetLinkType(uLink, eType) &&
        eType == CNetLinkManager::eLINK_TYPE_ETHERNET)
    {
        // The row comes first, because the next call reads it unless an override is active. The
        // two packet marks are not written here but in EvNetworkAddedA().
        m_pProvision->AddLink(rstrLink);
        OnDefault8021QTaggingConfigChanged(rstrLink);
    }
}

// The kernel no longer knows its type; but only an Ethernet link has a row.
void CLQosService::EvLinkRemovedA(uint32_t, const CString& rstrLink)
{
    m_pProvision->RemoveLink(rstrLink);
}

void CLQosService::EvNetworkAddedA(uint32_t uLink, const CSocketAddr&, const CString&)
{
    // The link may be gone by the time the event is handled; then it has no name and there is
    // nothing to write.
    if (CString strLink; CNetLinkManager::Instance()->GetLinkName(uLink, strLink))
    {
        WriteDefaultDiffServ(strLink);
        WriteDefaultTrafficClass(strLink);
    }
}

// For other services

void CLQosService::GetServiceClassIdsS(CVector<uint32_t>& rvecIds)
{
    rvecIds = m_pProvision->GetServiceClassIds();
}

// Lays an active override over the configured class. An unknown id leaves rstClass as the caller
// passed it, so rbFound must be looked at first.
void CLQosService::GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass)
{
    const std::optional<SServiceClass> configured = m_pProvision->GetServiceClassInfo(uId);
    rbFound = configured.has_value();
    if (!rbFound)
    {
        return;
    }
    rstClass = *configured;
    if (const auto it = m_mapClassOverrides.find(uId); it != m_mapClassOverrides.end() && it->second.m_bActive)
    {
        // Only these two are replaced; the description and the traffic class stay as configured.
        // Voice with 184, 32 and 6 becomes 104, 32 and 5 under an override with priority 5 and
        // DiffServ 104.
        rstClass.m_uUserPriority = it->second.m_uUserPriority;
        rstClass.m_uDiffServ = it->second.m_uDiffServ;
    }
}

// Takes an override only for a class that is in the table; for another id a failure is reported
// and nothing is stored.
void CLQosService::OverrideServiceClassInfoA(uint32_t uId, uint32_t uUserPriority, uint8_t uDiffServ)
{
    const std::optional<SServiceClass> configured = m_pProvision->GetServiceClassInfo(uId);
    if (!configured)
    {
        Notify(ms_stCLASS_OVERRIDE_FAILED, {uId});
        JxTrace2(nullptr, g_stAllTracesNode, "Error overriding service class info from LLDP: cannot find class id %d.",
                 uId);
        return;
    }
    const SOverrideClassConfig stOverride{uUserPriority, uDiffServ, true};
    // The new override is stored and compared with the one before it. A first override meets a
    // fresh entry that is not active and so differs; the same request again is equal and raises no
    // event.
    if (std::exchange(m_mapClassOverrides[uId], stOverride) != stOverride)
    {
        Notify(ms_stCLASS_OVERRIDDEN, {configured->m_strDescription, uId, uUserPriority, uDiffServ});
        AnnounceOverride(uId, uUserPriority, uDiffServ);
    }
}

void CLQosService::CancelServiceClassOverrideA(uint32_t uId)
{
    const std::optional<SServiceClass> configured = m_pProvision->GetServiceClassInfo(uId);
    if (configured && m_mapClassOverrides.contains(uId))
    {
        // The entry stays and is only marked inactive. If the same values are asked for again
        // later, they differ in this flag and are announced once more.
        m_mapClassOverrides[uId].m_bActive = false;
        AnnounceOverride(uId, configured->m_uUserPriority, configured->m_uDiffServ);
    }
}

// The link needs no row: the override is kept by name and is used as soon as it differs from the
// last one.
void CLQosService::OverrideVlanTaggingA(const CString& rstrLink, bool bEnable, uint32_t uUserPriority)
{
    const SOverrideVlanTagging stOverride{{bEnable, uUserPriority}, true};
    if (std::exchange(m_mapTaggingOverrides[rstrLink], stOverride) != stOverride)
    {
        OnDefault8021QTaggingConfigChanged(rstrLink);
    }
}

void CLQosService::CancelVlanTaggingOverrideA(const CString& rstrLink)
{
    const auto it = m_mapTaggingOverrides.find(rstrLink);
    if (it == m_mapTaggingOverrides.end())
    {
        return;
    }
    // A link without settings has nothing to go back to.
    if (m_pProvision->GetLinkTagging(rstrLink))
    {
        // Without a row the override stays active, so the call below still finds a tagging to
        // write.
        it->second.m_bActive = false;
    }
    OnDefault8021QTaggingConfigChanged(rstrLink);
}

} // namespace JxTech
