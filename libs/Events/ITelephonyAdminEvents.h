/*
 * Passes on changes of administrative, operational and usage state to the registered listeners,
 * and remembers some of them for those who ask later. The dispatcher implements the same interface
 * as its listeners: whoever reports a change calls the Ev method, which first stores the state
 * where one is kept and then raises the event. The unit's two states and the endpoints'
 * operational and administrative states are kept; slot states and usage states are only passed on.
 */
#pragma once

#include "Cap/CMap.h"
#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// States of the unit, its slots and its endpoints. Each is told when it has changed.
// Heard by CEpAdmService, CLedManager.
class ITelephonyAdminEvents : public IVornEvents
{
public:
    enum EAdminState : uint32_t
    {
        eADMIN_NONE = 0,
        eADMIN_LOCKED = 1,
        eADMIN_UNLOCKED = 2,
        eADMIN_SHUTTING_DOWN = 3
    };
    enum EOpState : uint32_t
    {
        eOP_NONE = 0,
        eOP_ENABLED = 1,
        eOP_PARTIALLY_ENABLED = 2,
        eOP_DISABLED = 3
    };
    enum EUsageState : uint32_t
    {
        eUSAGE_NONE = 0,
        eUSAGE_IDLE = 1,
        eUSAGE_BUSY = 2,
        eUSAGE_ACTIVE = 3,
        eUSAGE_IDLE_UNUSABLE = 4
    };

    // The bodies are empty rather than pure, so that a listener overrides just the events that it
    // needs.
    virtual void EvUnitOpStateChangedA(EOpState eState) {}
    virtual void EvSlotUsageStateChangedA(uint8_t uSlot, EUsageState eState) {}
    virtual void EvEndpointUsageStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EUsageState eState) {}
    virtual void EvSlotOpStateChangedA(uint8_t uSlot, EOpState eState) {}
    virtual void EvEndpointOpStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EOpState eState) {}
    virtual void EvEndpointAdminStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EAdminState eState) {}
    virtual void EvUnitAdminStateChangedA(EAdminState eState) {}
};

// The readers answer false, and leave the output, before the first event of their kind.
class CTelephonyAdminEventDispatcher final : public CVornEventDispatcher<ITelephonyAdminEvents>
{
public:
    void EvUnitOpStateChangedA(EOpState eState) override
    {
        // Stored before the event is raised, so that a listener that calls
        // GetLastUnitOpStateChange while it handles the event finds this state or a later one, not
        // the one before.
        m_unitOpState.Set(eState);
        Raise(&ITelephonyAdminEvents::EvUnitOpStateChangedA, eState);
    }
    void EvSlotUsageStateChangedA(uint8_t uSlot, EUsageState eState) override
    {
        Raise(&ITelephonyAdminEvents::EvSlotUsageStateChangedA, uSlot, eState);
    }
    void EvEndpointUsageStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EUsageState eState) override
    {
        Raise(&ITelephonyAdminEvents::EvEndpointUsageStateChangedA, uSlot, rstrEndpoint, eState);
    }
    void EvSlotOpStateChangedA(uint8_t uSlot, EOpState eState) override
    {
        Raise(&ITelephonyAdminEvents::EvSlotOpStateChangedA, uSlot, eState);
    }
    void EvEndpointOpStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EOpState eState) override
    {
        // The slot goes to the listeners only. Two slots that report the same endpoint name share
        // one entry, and the later report wins.
        m_endpointOpStates.Set(rstrEndpoint, eState);
        Raise(&ITelephonyAdminEvents::EvEndpointOpStateChangedA, uSlot, rstrEndpoint, eState);
    }
    void EvEndpointAdminStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EAdminState eState) override
    {
        m_endpointAdminStates.Set(rstrEndpoint, eState);
        Raise(&ITelephonyAdminEvents::EvEndpointAdminStateChangedA, uSlot, rstrEndpoint, eState);
    }
    void EvUnitAdminStateChangedA(EAdminState eState) override
    {
        m_unitAdminState.Set(eState);
        Raise(&ITelephonyAdminEvents::EvUnitAdminStateChangedA, eState);
    }

    // An endpoint is known by its name alone.
    bool GetLastEndpointAdminStateChange(const CString& rstrEndpoint, EAdminState& reState) const
    {
        return m_endpointAdminStates.Get(rstrEndpoint, reState);
    }
    bool GetLastEndpointOpStateChange(const CString& rstrEndpoint, EOpState& reState) const
    {
        return m_endpointOpStates.Get(rstrEndpoint, reState);
    }
    bool GetLastUnitOpStateChange(EOpState& reState) const { return m_unitOpState.Get(reState); }
    bool GetLastUnitAdminStateChange(EAdminState& reState) const { return m_unitAdminState.Get(reState); }

private:
    // The last state of each endpoint. The mutex lets reports and queries come from different
    // threads. Nothing removes an entry, so a name once reported stays known as long as the
    // dispatcher lives.
    template <typename TState>
    class CStates
    {
    public:
        void Set(const CString& rstrEndpoint, TState eState)
        {
            CMutexLock lock(m_mutex);
            TState* peState = m_mapStates.FindPtr(rstrEndpoint);
            // A new name gets its entry here, and peState then points to it. When the insertion
            // fails the state is not kept, yet the caller still raises the event.
            if (peState != nullptr || JxSucceeded(m_mapStates.InsertKey(rstrEndpoint, &peState)))
            {
                *peState = eState;
            }
        }
        bool Get(const CString& rstrEndpoint, TState& reState) const
        {
            CMutexLock lock(m_mutex);
            const TState* peState = m_mapStates.FindPtr(rstrEndpoint);
            if (peState != nullptr)
            {
                // Copied while the lock is held, since another thread may overwrite the entry as
                // soon as it is released.
                reState = *peState;
            }
            return peState != nullptr;
        }

    private:
        CMutex m_mutex;
        CMap<CString, TState> m_mapStates;
    };

    CVornLastValue<EOpState> m_unitOpState;
    CVornLastValue<EAdminState> m_unitAdminState;
    CStates<EOpState> m_endpointOpStates;
    CStates<EAdminState> m_endpointAdminStates;
};

} // namespace JxTech
