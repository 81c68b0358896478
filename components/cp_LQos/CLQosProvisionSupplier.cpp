/*
 * Holds the settings of the group and passes their changes on while the unit runs.
 * InitializeObjects() registers the two default marks, then a tagging row for each link that Eth
 * names, then the fixed service classes. Later the service adds and removes link rows as links
 * come and go. Changes take two paths: the default marks and the link tagging go to the service,
 * which writes them to the kernel, while the marks of a class go out as events. Changes that come
 * during registration are dropped, because the service reads the settings itself when it starts.
 */
#include "cp_LQos/CLQosProvisionSupplier.h"

#include "Events/IQosEvents.h"
#include "Mix/MixTableUtilities.h"
#include "Mix/NamedRows.h"
#include "Services/IEthCtrl.h"
#include "cp_LQos/CLQosService.h"

namespace JxTech
{

using namespace MixObject;

namespace
{

// One row of the class table as it is made at start: the id is the key, the description is filled
// in afterwards.
struct SClassName
{
    ILQosCtrl::EServiceClassId m_eId;
    const char* m_pszDescription;
};
constexpr SClassName ms_astCLASSES[] = {
    {ILQosCtrl::eCLASS_SIGNALING, "Signaling"},
    {ILQosCtrl::eCLASS_VOICE, "Voice"},
    {ILQosCtrl::eCLASS_T38, "T.38"},
    {ILQosCtrl::eCLASS_IP_SYNC, "IpSync"},
};

// Lets a plain number serve as a table key, both for the fixed ids and for an id that another
// service asks about.
CMixKey_LQos_ServiceClasses ClassKey(uint32_t uId)
{
    CMixKey_LQos_ServiceClasses key;
    key.Set_Id(uId);
    return key;
}

} // namespace

void CLQosProvisionSupplier::InitializeObjects()
{
    Add(m_defaultDiffServ);
    Add(m_defaultTrafficClass);
    InitializeLinks();
    InitializeServiceClasses();
}

void CLQosProvisionSupplier::InitializeLinks()
{
    // The table is added before Eth is asked, so it exists even if the next step gives up, and
    // AddLink() can still fill it later.
    Add(m_tagging);
    const auto spEth = QueryCtrl<IEthCtrl>("Eth");
    if (!JX_ASSERT(spEth != nullptr))
    {
        return;
    }
    CVector<IEthCtrl::SEthLinkInterfaceInfo> vecLinks;
    spEth->GetLinkInterfacesS(vecLinks, 0);
    CVector<CMixValue> vecRows;
    for (const IEthCtrl::SEthLinkInterfaceInfo& rstLink : vecLinks)
    {
        vecRows.Append(ToRow(rstLink.m_strName));
    }
    UpdateTable(m_tagging, vecRows);
}

// Goes through the classes twice: the keys must all be known when the table is added, and a
// description can be set only once its row exists.
void CLQosProvisionSupplier::InitializeServiceClasses()
{
    CVector<CMixKey> vecKeys;
    for (const SClassName& rstClass : ms_astCLASSES)
    {
        vecKeys.Append(ClassKey(rstClass.m_eId));
    }
    Add(m_serviceClasses, &vecKeys);
    for (const SClassName& rstClass : ms_astCLASSES)
    {
        const CMixKey key = ClassKey(rstClass.m_eId);
        if (auto* const pRow = m_serviceClasses.GetRow(&key); JX_ASSERT(pRow != nullptr))
        {
            pRow->m_Description.Set(rstClass.m_pszDescription, true);
        }
    }
}

// Gives the configured tagging alone; an override from LLDP is laid over it by the service. No
// value means that the link has no row, which callers must tell apart from a row with tagging
// disabled.
std::optional<ILQosProvision::STagging> CLQosProvisionSupplier::GetLinkTagging(const CString& rstrLink) const
{
    const auto* const pRow = FindRow(m_tagging, rstrLink);
    if (pRow == nullptr)
    {
        return std::nullopt;
    }
    return STagging{pRow->m_EnablePriorityTagging.Get() != 0, pRow->m_DefaultUserPriority.Get()};
}

void CLQosProvisionSupplier::AddLink(const CString& rstrLink)
{
    // The assertion also does the work: the left side looks for a row, and the insertion on the
    // right runs only if there is none. A link that was already listed at start thus keeps its
    // configured values when it is announced again.
    const CMixKey key = ToKey(rstrLink);
    JX_ASSERT(
        m_tagging.GetRow(&key) != nullptr ||
        JxSucceeded(m_tagging.InternalInsertRow(LQosEthernet8021QTagging, &key, true, false, false, false, nullptr)));
}

void CLQosProvisionSupplier::RemoveLink(const CString& rstrLink)
{
    // The service calls this for each removed link, also for those that never had a row, so the
    // result is not looked at.
    const CMixKey key = ToKey(rstrLink);
    m_tagging.InternalDeleteRow(LQosEthernet8021QTagging, &key, true, false, false, nullptr);
}

CVector<uint32_t> CLQosProvisionSupplier::GetServiceClassIds() const
{
    CVector<uint32_t> vecIds;
    // The table is read by position until GetRowAt() gives null; without rows the list is empty.
    for (unsigned u = 0; const auto* const pRow = m_serviceClasses.GetRowAt(u); ++u)
    {
        vecIds.Append(pRow->m_Id.Get());
    }
    return vecIds;
}

// The values are the configured ones, without overrides. The two marks are narrowed to the single
// byte they take in a packet, so 184 stays 184; the user priority keeps its full width.
std::optional<ILQosCtrl::SServiceClass> CLQosProvisionSupplier::GetServiceClassInfo(uint32_t uId) const
{
    const CMixKey key = ClassKey(uId);
    const auto* const pRow = m_serviceClasses.GetRow(&key);
    if (pRow == nullptr)
    {
        return std::nullopt;
    }
    return ILQosCtrl::SServiceClass{uId, pRow->m_Description.Get(), static_cast<uint8_t>(pRow->m_DiffServ.Get()),
                                    static_cast<uint8_t>(pRow->m_TrafficClass.Get()), pRow->m_UserPriority.Get()};
}

void CLQosProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue&,
                                         CVornConfigRequestInfo&, bool bRegistering, bool)
{
    if (bRegistering)
    {
        return; // The service asks for them when it starts.
    }
    if (uScalar == LQosDefaultDiffServ)
    {
        // The new value is not passed along. The service reads it back through
        // GetDefaultDiffServ(), so the scalar must already hold it here.
        m_rService.OnDefaultDiffServChanged();
    }
    else if (uScalar == LQosDefaultTrafficClass)
    {
        m_rService.OnDefaultTrafficClassChanged();
    }
}

void CLQosProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                           const CMixValue&, const CMixValue& rNew, CVornConfigRequestInfo&,
                                           bool bRegistering, bool)
{
    // Registration is tested first, so an empty key is asserted against only for a real change.
    // The cases below read the first key element and need it to be there.
    if (bRegistering || !JX_ASSERT(!rKey.IsEmpty()))
    {
        return;
    }
    // Who uses a class marks his packets himself.
    CQosEventDispatcher& rEvents = GetEventDispatcher<CQosEventDispatcher>();
    switch (uColumnar)
    {
    case LQosEthernet8021QTaggingEnablePriorityTagging:
    case LQosEthernet8021QTaggingDefaultUserPriority:
        // Both columns lead to the same call, because what the kernel gets depends on the two
        // together. The service reads the row again, or its override, so only the link name is
        // passed.
        m_rService.OnDefault8021QTaggingConfigChanged(GetRowName(rKey));
        break;
    case LQosServiceClassesDiffServ:
        // The last argument tells listeners that the value comes from the settings and not from
        // LLDP.
        rEvents.EvServiceClassDiffServChangedA(rKey[0]->GetUInt32(), static_cast<uint8_t>(rNew.GetUInt32()), false);
        break;
    case LQosServiceClassesTrafficClass:
        rEvents.EvServiceClassTrafficClassChangedA(rKey[0]->GetUInt32(), static_cast<uint8_t>(rNew.GetUInt32()), false);
        break;
    case LQosServiceClassesUserPriority:
        rEvents.EvServiceClassUserPriorityChangedA(rKey[0]->GetUInt32(), rNew.GetUInt32(), false);
        break;
    default:
        break;
    }
}

} // namespace JxTech
