#pragma once

#include "Interfaces/EndpointAdministration.h"

#include <atomic>
#include <vector>

namespace JxTech
{

// One node of the tree unit - slots - endpoints. Its three states are never set: they follow from its flags, its
// ancestors and its children, and are derived anew whenever a flag changes.
//
// For one thread. An entity owns neither its parent nor its children.
class CAdministrationEntity
{
public:
    // Bits, so that the states of all children make one mask.
    enum EAdministrativeState : unsigned
    {
        eADMIN_UNLOCKED = 1,      // Also under a locked ancestor.
        eADMIN_SHUTTING_DOWN = 2, // Locked, with calls left.
        eADMIN_LOCKED = 4
    };
    enum EOperationalState : unsigned
    {
        eOP_ENABLED = 1,
        eOP_PARTIALLY_ENABLED = 2,
        eOP_DISABLED = 4
    };
    enum EUsageState : unsigned
    {
        eUSAGE_IDLE = 1,
        eUSAGE_ACTIVE = 2, // Has calls, and room for more.
        eUSAGE_BUSY = 4,
        eUSAGE_IDLE_UNUSABLE = 8
    };

    struct SStates
    {
        EAdministrativeState m_eAdministrative = eADMIN_LOCKED;
        EOperationalState m_eOperational = eOP_DISABLED;
        EUsageState m_eUsage = eUSAGE_IDLE_UNUSABLE;
    };

    CAdministrationEntity(const CAdministrationEntity&) = delete;
    CAdministrationEntity& operator=(const CAdministrationEntity&) = delete;

    void AddChild(CAdministrationEntity& rChild);
    void Start() { UpdateStates(true, true); }

    void SetLock(bool bLocked, bool bUpdate);
    void SetInUse(bool bInUse) { SetFlag(m_bInUse, bInUse); }
    void SetSipReady(bool bReady) { SetFlag(m_bSipReady, bReady); }
    void SetTelephonyReady(bool bReady) { SetFlag(m_bTelephonyReady, bReady); }
    void SetTelephonyStateAffectOpState(bool bAffect) { SetFlag(m_bTelephonyStateAffectsOpState, bAffect); }
    // Of the root, before Start: idle endpoints of a locked unit take calls until the last call has ended.
    void AllowCallsDuringShutdown(bool bAllow) { m_bCallsAllowedDuringShutdown = bAllow; }

    const CString& GetName() const { return m_strName; }
    const SStates& GetStates() const { return m_stStates; }
    bool IsLogicallyLocked() const; // Itself, or an ancestor.
    bool CallsAreAllowedDuringShutdown() const { return GetRoot().m_bCallsAllowedDuringShutdown; }

protected:
    CAdministrationEntity(const CString& rstrName, bool bReady);
    ~CAdministrationEntity() = default;

    void UpdateStates(bool bUpdateParent, bool bUpdateChildren);

    // Whether no lock keeps calls away: there is none, or it is an ancestor's and waits for the last call.
    bool IsOpenForCalls() const;

    // What the state is about to be, changed or not. Nobody has heard of it yet.
    virtual void OnStateDerived(EOperationalState eOperational) {}
    // After a change.
    virtual void OnOperationalState(EOperationalState eFormer) {}
    virtual void OnUsageState() {}
    virtual void OnAdministrativeState() {}

private:
    void SetFlag(bool& rbFlag, bool bValue);
    template <typename TState>
    bool SetState(TState& reState, TState eNew, const char* pszKind);

    const CAdministrationEntity& GetRoot() const { return m_pParent == nullptr ? *this : m_pParent->GetRoot(); }
    bool IsReady() const;    // Itself, and every ancestor.
    bool IsAnyInUse() const; // Itself, or a descendant.
    EOperationalState DeriveOperationalState(unsigned uChildren) const;
    EUsageState DeriveUsageState(unsigned uChildren) const;
    EAdministrativeState DeriveAdministrativeState() const;

    const CString m_strName;
    CAdministrationEntity* m_pParent = nullptr;
    std::vector<CAdministrationEntity*> m_vecChildren;
    SStates m_stStates;

    bool m_bLocked = false;
    bool m_bInUse = false;
    bool m_bSipReady;
    bool m_bTelephonyReady;
    bool m_bTelephonyStateAffectsOpState = false;
    bool m_bCallsAllowedDuringShutdown = false;
};

// One line. It is not ready until it is told so, and the SNMP agent hears when it goes up or down.
class CEpAdministrationEntity final : public CAdministrationEntity
{
public:
    CEpAdministrationEntity(uint8_t uSlot, const CString& rstrName)
        : CAdministrationEntity(rstrName, false), m_uSlot(uSlot)
    {
    }

    bool IsUsable() const { return m_bUsable; } // Whether it may take a call. Any thread may ask.

private:
    void OnStateDerived(EOperationalState eOperational) override;
    void OnOperationalState(EOperationalState eFormer) override;
    void OnUsageState() override;
    void OnAdministrativeState() override;

    const uint8_t m_uSlot;
    std::atomic<bool> m_bUsable{false};
};

// The lines of one location.
class CSlotAdministrationEntity final : public CAdministrationEntity
{
public:
    explicit CSlotAdministrationEntity(uint8_t uSlot);

private:
    void OnOperationalState(EOperationalState eFormer) override;
    void OnUsageState() override;

    const uint8_t m_uSlot;
};

class CUnitAdministrationEntity final : public CAdministrationEntity
{
public:
    CUnitAdministrationEntity() : CAdministrationEntity("Unit", true) {}

    bool IsUsable() const { return GetStates().m_eUsage != eUSAGE_IDLE_UNUSABLE; }
    std::vector<IUnitAdmObserver*>& GetObservers() { return m_vecObservers; }

private:
    void OnUsageState() override;
    void OnAdministrativeState() override;

    std::vector<IUnitAdmObserver*> m_vecObservers;
};

} // namespace JxTech
