#include "EpAdm/AdministrationEntities.h"

#include "Events/ITelephonyAdminEvents.h"
#include "NlmCore/INlmCoreCtrl.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace JxTech
{

namespace
{

using CEntity = CAdministrationEntity;
using IEvents = ITelephonyAdminEvents;

// How a state is traced and raised. The rows are in the order of the states' bits.
template <typename TEvent>
struct SStateName
{
    const char* m_pszText;
    TEvent m_eEvent;
};

SStateName<IEvents::EAdminState> Describe(CEntity::EAdministrativeState eState)
{
    constexpr SStateName<IEvents::EAdminState> astNAMES[] = {{"Unlocked", IEvents::eADMIN_UNLOCKED},
                                                             {"Shutting down", IEvents::eADMIN_SHUTTING_DOWN},
                                                             {"Locked", IEvents::eADMIN_LOCKED}};
    return astNAMES[std::countr_zero<unsigned>(eState)];
}

SStateName<IEvents::EOpState> Describe(CEntity::EOperationalState eState)
{
    constexpr SStateName<IEvents::EOpState> astNAMES[] = {{"Enabled", IEvents::eOP_ENABLED},
                                                          {"Partially enabled", IEvents::eOP_PARTIALLY_ENABLED},
                                                          {"Disabled", IEvents::eOP_DISABLED}};
    return astNAMES[std::countr_zero<unsigned>(eState)];
}

SStateName<IEvents::EUsageState> Describe(CEntity::EUsageState eState)
{
    constexpr SStateName<IEvents::EUsageState> astNAMES[] = {{"Idle", IEvents::eUSAGE_IDLE},
                                                             {"Active", IEvents::eUSAGE_ACTIVE},
                                                             {"Busy", IEvents::eUSAGE_BUSY},
                                                             {"Idle unusable", IEvents::eUSAGE_IDLE_UNUSABLE}};
    return astNAMES[std::countr_zero<unsigned>(eState)];
}

IEvents& Events()
{
    return GetEventDispatcher<CTelephonyAdminEventDispatcher>();
}

bool HasBoth(unsigned uMask, unsigned uOne, unsigned uOther)
{
    return (uMask & uOne) != 0 && (uMask & uOther) != 0;
}

CString NameSlot(uint8_t uSlot)
{
    CString strName;
    strName.Format(0, "Slot%d", uSlot);
    return strName;
}

void SendLinkTrap(const CString& rstrEndpoint, bool bUp, bool bLocked)
{
    constexpr uint32_t uNO_INTERFACE_INDEX = 0xFFFFFFFF;
    if (const auto spNlm = QueryCtrl<INlmCoreCtrl>("Nlm"))
    {
        // When the agent's mailbox is full the trap is lost, which is no fault of the endpoint.
        spNlm->SendNotification({bUp ? SNlmSnmpMsg::eLINK_UP : SNlmSnmpMsg::eLINK_DOWN,
                                 rstrEndpoint,
                                 {uNO_INTERFACE_INDEX, 1, bLocked ? 2u : 1u}});
    }
}

} // namespace

CAdministrationEntity::CAdministrationEntity(const CString& rstrName, bool bReady)
    : m_strName(rstrName), m_bSipReady(bReady), m_bTelephonyReady(bReady)
{
}

void CAdministrationEntity::AddChild(CAdministrationEntity& rChild)
{
    rChild.m_pParent = this;
    m_vecChildren.push_back(&rChild);
}

void CAdministrationEntity::SetLock(bool bLocked, bool bUpdate)
{
    if (std::exchange(m_bLocked, bLocked) != bLocked && bUpdate)
    {
        UpdateStates(true, true);
    }
}

void CAdministrationEntity::SetFlag(bool& rbFlag, bool bValue)
{
    if (std::exchange(rbFlag, bValue) != bValue)
    {
        UpdateStates(true, true);
    }
}

bool CAdministrationEntity::IsLogicallyLocked() const
{
    return m_bLocked || (m_pParent != nullptr && m_pParent->IsLogicallyLocked());
}

bool CAdministrationEntity::IsOpenForCalls() const
{
    return !IsLogicallyLocked() ||
           (!m_bLocked && m_vecChildren.empty() && CallsAreAllowedDuringShutdown() && GetRoot().IsAnyInUse());
}

bool CAdministrationEntity::IsReady() const
{
    return m_bSipReady && (m_bTelephonyReady || !m_bTelephonyStateAffectsOpState) &&
           (m_pParent == nullptr || m_pParent->IsReady());
}

bool CAdministrationEntity::IsAnyInUse() const
{
    return m_bInUse || std::ranges::any_of(m_vecChildren, &CAdministrationEntity::IsAnyInUse);
}

template <typename TState>
bool CAdministrationEntity::SetState(TState& reState, TState eNew, const char* pszKind)
{
    if (std::exchange(reState, eNew) == eNew)
    {
        return false;
    }
    VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_DEBUG, "%s %s state is now %s.", m_strName.CStr(), pszKind,
                        Describe(eNew).m_pszText);
    return true;
}

void CAdministrationEntity::UpdateStates(bool bUpdateParent, bool bUpdateChildren)
{
    unsigned uOperational = 0;
    unsigned uUsage = 0;
    for (CAdministrationEntity* pChild : m_vecChildren)
    {
        if (bUpdateChildren)
        {
            pChild->UpdateStates(false, true);
        }
        uOperational |= pChild->m_stStates.m_eOperational;
        uUsage |= pChild->m_stStates.m_eUsage;
    }

    const EOperationalState eFormer = m_stStates.m_eOperational;
    const EOperationalState eOperational = DeriveOperationalState(uOperational);
    const EUsageState eUsage = DeriveUsageState(uUsage);
    OnStateDerived(eOperational);
    if (SetState(m_stStates.m_eOperational, eOperational, "operational"))
    {
        OnOperationalState(eFormer);
    }
    if (SetState(m_stStates.m_eUsage, eUsage, "usage"))
    {
        OnUsageState();
    }
    if (SetState(m_stStates.m_eAdministrative, DeriveAdministrativeState(), "administration"))
    {
        OnAdministrativeState();
    }

    if (bUpdateParent && m_pParent != nullptr)
    {
        m_pParent->UpdateStates(true, false);
    }
}

CAdministrationEntity::EOperationalState CAdministrationEntity::DeriveOperationalState(unsigned uChildren) const
{
    if (!IsReady() || uChildren == eOP_DISABLED)
    {
        return eOP_DISABLED;
    }
    return (uChildren & ~eOP_ENABLED) == 0 ? eOP_ENABLED : eOP_PARTIALLY_ENABLED;
}

CAdministrationEntity::EUsageState CAdministrationEntity::DeriveUsageState(unsigned uChildren) const
{
    if (m_bInUse || (uChildren & ~eUSAGE_IDLE_UNUSABLE) == eUSAGE_BUSY)
    {
        return eUSAGE_BUSY;
    }
    if ((uChildren & eUSAGE_ACTIVE) != 0 || HasBoth(uChildren, eUSAGE_IDLE, eUSAGE_BUSY))
    {
        return eUSAGE_ACTIVE;
    }
    return IsReady() && uChildren != eUSAGE_IDLE_UNUSABLE && IsOpenForCalls() ? eUSAGE_IDLE : eUSAGE_IDLE_UNUSABLE;
}

CAdministrationEntity::EAdministrativeState CAdministrationEntity::DeriveAdministrativeState() const
{
    if (!m_bLocked)
    {
        return eADMIN_UNLOCKED;
    }
    return (m_stStates.m_eUsage & (eUSAGE_ACTIVE | eUSAGE_BUSY)) != 0 ? eADMIN_SHUTTING_DOWN : eADMIN_LOCKED;
}

void CEpAdministrationEntity::OnStateDerived(EOperationalState eOperational)
{
    m_bUsable = eOperational == eOP_ENABLED && IsOpenForCalls();
}

void CEpAdministrationEntity::OnOperationalState(EOperationalState eFormer)
{
    const SStates& rstStates = GetStates();
    const bool bUp = rstStates.m_eOperational != eOP_DISABLED;
    if (bUp != (eFormer != eOP_DISABLED))
    {
        SendLinkTrap(GetName(), bUp, rstStates.m_eAdministrative == eADMIN_LOCKED);
    }
    Events().EvEndpointOpStateChangedA(m_uSlot, GetName(), Describe(rstStates.m_eOperational).m_eEvent);
}

void CEpAdministrationEntity::OnUsageState()
{
    Events().EvEndpointUsageStateChangedA(m_uSlot, GetName(), Describe(GetStates().m_eUsage).m_eEvent);
}

void CEpAdministrationEntity::OnAdministrativeState()
{
    Events().EvEndpointAdminStateChangedA(m_uSlot, GetName(), Describe(GetStates().m_eAdministrative).m_eEvent);
}

CSlotAdministrationEntity::CSlotAdministrationEntity(uint8_t uSlot)
    : CAdministrationEntity(NameSlot(uSlot), true), m_uSlot(uSlot)
{
}

void CSlotAdministrationEntity::OnOperationalState(EOperationalState)
{
    Events().EvSlotOpStateChangedA(m_uSlot, Describe(GetStates().m_eOperational).m_eEvent);
}

void CSlotAdministrationEntity::OnUsageState()
{
    Events().EvSlotUsageStateChangedA(m_uSlot, Describe(GetStates().m_eUsage).m_eEvent);
}

void CUnitAdministrationEntity::OnUsageState()
{
    for (IUnitAdmObserver* pObserver : std::vector(m_vecObservers)) // One may leave when it hears this.
    {
        pObserver->EvUnitUsableChanged(IsUsable());
    }

    // The last call of a shutdown has ended, and the endpoints that stayed open for it do not know yet.
    if (!IsUsable() && GetStates().m_eAdministrative == eADMIN_SHUTTING_DOWN && CallsAreAllowedDuringShutdown())
    {
        UpdateStates(false, true);
    }
}

void CUnitAdministrationEntity::OnAdministrativeState()
{
    Events().EvUnitAdminStateChangedA(Describe(GetStates().m_eAdministrative).m_eEvent);
}

} // namespace JxTech
