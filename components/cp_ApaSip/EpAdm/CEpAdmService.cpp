/*
 * Keeps a tree of unit, slots and endpoints, and decides from it whether a call may go ahead.
 * Changes from other threads are handed to the service's thread, which updates the tree and then
 * tells observers and controllers; IsCallAllowed reads the tree directly on the caller's thread.
 * The tree is built before the call manager and the event dispatchers get to know the service, and
 * is destroyed after they have let go of it. Draining is a graceful unit lock with a flag beside
 * it that remembers whether the lock is to go when draining is left.
 */
#include "EpAdm/CEpAdmService.h"

#include "ApaSip/CHardwareInfo.h"
#include "EpAdm/CEpAdmProvisionSupplier.h"

#include <algorithm>

namespace JxTech
{

namespace
{

using CEntity = CAdministrationEntity;

// These need static storage: IsCallAllowed keeps a pointer to one, and TellRefusal posts a
// reference that is used after the caller has returned.
constexpr SVornMsgInfo ms_stUNIT_LOCK{"UnitLock", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stUNIT_FORCE_LOCK{"UnitForceLock", 20, eSEV_INFO};
constexpr SVornMsgInfo ms_stUNIT_UNLOCK{"UnitUnlock", 30, eSEV_INFO};
constexpr SVornMsgInfo ms_stENDPOINT_LOCK{"EndpointLock", 40, eSEV_INFO};
constexpr SVornMsgInfo ms_stENDPOINT_FORCE_LOCK{"EndpointForceLock", 50, eSEV_INFO};
constexpr SVornMsgInfo ms_stENDPOINT_UNLOCK{"EndpointUnlock", 60, eSEV_INFO};
constexpr SVornMsgInfo ms_stUNIT_UNLOCK_DENIED{"UnitUnlockDenied", 70, eSEV_ERROR};
constexpr SVornMsgInfo ms_stCALL_PATH_REFUSED{"CallPathRefused", 80, eSEV_WARNING};
constexpr SVornMsgInfo ms_stCALL_LINE_UNUSABLE{"CallLineUnusable", 90, eSEV_WARNING};
constexpr SVornMsgInfo ms_stCALL_DESTINATION_MISSING{"CallDestinationMissing", 100, eSEV_WARNING};
constexpr SVornMsgInfo ms_stCALL_LED_BY_PEER{"CallLedByPeer", 110, eSEV_WARNING};
constexpr SVornMsgInfo ms_stENTERING_DRAINING_MODE{"EnteringDrainingMode", 60120, eSEV_INFO};
constexpr SVornMsgInfo ms_stLEAVING_DRAINING_MODE{"LeavingDrainingMode", 60130, eSEV_INFO};

// False, after an assertion, when it is there already.
template <typename TObserver>
bool AddOnce(std::vector<TObserver*>& rvecObservers, TObserver* pObserver)
{
    // An observer listed twice would hear each change twice, and a null one would be called at the
    // next change.
    if (!JX_ASSERT(pObserver != nullptr && std::ranges::count(rvecObservers, pObserver) == 0))
    {
        return false;
    }
    rvecObservers.push_back(pObserver);
    return true;
}

template <typename TObserver>
void Remove(std::vector<TObserver*>& rvecObservers, TObserver* pObserver)
{
    // The number of erased entries shows whether the observer was there; removing a stranger fails
    // the assertion and changes nothing.
    const bool bWasObserver = std::erase(rvecObservers, pObserver) != 0;
    JX_ASSERT(bWasObserver);
}

} // namespace

CEpAdmService::CEpAdmService() = default;

CEpAdmService::~CEpAdmService() = default;

JxResult CEpAdmService::Initialize(CApaSipComponentBase* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CEpAdmService::OnServiceStarting()
{
    OnServiceStopped(); // What a failed start has left.

    m_pUnit = std::make_unique<CUnitAdministrationEntity>();
    // One endpoint for each line of the hardware. Each start builds the tree anew, so observers,
    // controllers and locks of the last run are gone.
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetLinesInfo())
    {
        AddEndpoint(rstLine.m_strName, rstLine.m_uLocationId);
    }
    m_pSupplier = std::make_unique<CEpAdmProvisionSupplier>(*this);
}

void CEpAdmService::AddEndpoint(const CString& rstrName, uint8_t uSlot)
{
    // Lines with the same location share one slot entity: the first line creates it and hangs it
    // under the unit, the next ones find it. A std::map does not move its elements when others are
    // added, so the references given to AddChild stay good while the tree grows.
    const auto [itSlot, bNewSlot] = m_mapSlots.try_emplace(uSlot, uSlot);
    if (bNewSlot)
    {
        m_pUnit->AddChild(itSlot->second);
    }
    // A second line of the same name fails the assertion and leaves the first endpoint as it is.
    const auto [itEndpoint, bNewEndpoint] = m_mapEndpoints.try_emplace(rstrName, uSlot, rstrName);
    if (JX_ASSERT(bNewEndpoint))
    {
        itSlot->second.AddChild(itEndpoint->second.m_entity);
    }
}

void CEpAdmService::StartServiceA()
{
    for (auto& [rstrName, rstEndpoint] : m_mapEndpoints)
    {
        rstEndpoint.m_entity.SetLock(m_pSupplier->IsEndpointInitiallyLocked(rstrName), false);
    }
    m_bUnitDisabledWhenNoGatewayReady = m_pSupplier->IsUnitDisabledWhenNoGatewayReady();
    m_bAutomaticShutdown = m_pSupplier->IsEndpointAutomaticShutdownEnabled();
    m_pUnit->AllowCallsDuringShutdown(m_pSupplier->AreNewCallsAllowedWhileShuttingDown());

    m_spCallManager.CreateInstance(CLSID_CCallManager);
    if (JX_ASSERT(m_spCallManager.Get() != nullptr))
    {
        // From here on IsCallAllowed may be called from another thread, so the endpoints must
        // exist and have their initial locks by now.
        m_spCallManager->RegisterCallPermission(this);
    }
    GetEventDispatcher<CServiceEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CTelephonyAdminEventDispatcher>().RegisterListener(this, this);

    m_pUnit->Start();
    // A flag left from a draining before the stop would survive a forced lock by the operator, and
    // the next cancelled draining would then open the unit against his will.
    m_bLockedByDraining = false;
    NotifyStartCompleted(true);
}

void CEpAdmService::StopServiceA()
{
    NotifyStopCompleted(true);
}

// Runs at the head of each start as well as after a stop, so it must also cope with a service that
// has no tree and no call manager.
void CEpAdmService::OnServiceStopped()
{
    // Whoever can call in goes first, because the event handlers and IsCallAllowed use the unit
    // and the endpoints that are destroyed below.
    GetEventDispatcher<CServiceEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CTelephonyAdminEventDispatcher>().UnregisterListener(this);
    if (m_spCallManager)
    {
        m_spCallManager->UnregisterCallPermission(this);
        m_spCallManager.Reset();
    }
    // Whoever asked for the draining waits for its completion event. Once the listeners are gone
    // no state change can bring it about, so it is sent here even if calls are still up.
    if (m_bDraining)
    {
        CompleteDraining();
    }

    m_pSupplier.reset();
    m_mapEndpoints.clear();
    m_mapSlots.clear();
    m_pUnit.reset();
}

// The pointer stays good until OnServiceStopped clears the map, as no endpoint is removed before
// that.
CEpAdmService::SEndpoint* CEpAdmService::FindEndpoint(const CString& rstrEndpoint)
{
    const auto it = m_mapEndpoints.find(rstrEndpoint);
    return JX_ASSERT(it != m_mapEndpoints.end()) ? &it->second : nullptr;
}

// The name is copied and looked up only when the task runs, because the caller's string may be
// gone by then. The change outlives the caller as well, so it must capture its values by copy. For
// an unknown name it is dropped after the failed assertion.
template <typename TChange>
void CEpAdmService::PostToEndpoint(const CString& rstrEndpoint, TChange change)
{
    PostToThread([this, strEndpoint = rstrEndpoint, change] {
        if (SEndpoint* pstEndpoint = FindEndpoint(strEndpoint))
        {
            change(*pstEndpoint);
        }
    });
}

CAdministrationEntity::SStates CEpAdmService::GetEndpointStates(const CString& rstrEndpoint)
{
    // An unknown name fails the assertion and is then answered as unlocked.
    const SEndpoint* pstEndpoint = FindEndpoint(rstrEndpoint);
    return pstEndpoint == nullptr ? CEntity::SStates{CEntity::eADMIN_UNLOCKED} : pstEndpoint->m_entity.GetStates();
}

void CEpAdmService::AddAdminObserverA(const CString& rstrEndpoint, IEpAdmObserver* pEpAdmObserver)
{
    PostToEndpoint(rstrEndpoint, [pEpAdmObserver](SEndpoint& rstEndpoint) {
        // The observer is added and told in one task on the service's thread, so no change can
        // slip in between. One that is listed already is not told again.
        if (AddOnce(rstEndpoint.m_vecObservers, pEpAdmObserver))
        {
            const CEntity& rEntity = rstEndpoint.m_entity;
            pEpAdmObserver->EvEndpointLockChanged(rEntity.GetName(), rEntity.IsLogicallyLocked(), false);
        }
    });
}

void CEpAdmService::AddAdminObserverA(IUnitAdmObserver* pUnitAdmObserver)
{
    PostToThread([this, pUnitAdmObserver] {
        if (JX_ASSERT(m_pUnit != nullptr) && AddOnce(m_pUnit->GetObservers(), pUnitAdmObserver))
        {
            pUnitAdmObserver->EvUnitUsableChanged(m_pUnit->IsUsable());
        }
    });
}

void CEpAdmService::RemoveAdminObserver(const CString& rstrEndpoint, IEpAdmObserver* pEpAdmObserver)
{
    // The lambda refers to the caller's parameters, so it has to be finished before this method
    // returns, unlike the posted changes. That is also what lets the caller destroy the observer
    // afterwards.
    OnThread([&] {
        if (SEndpoint* pstEndpoint = FindEndpoint(rstrEndpoint))
        {
            Remove(pstEndpoint->m_vecObservers, pEpAdmObserver);
        }
    });
}

void CEpAdmService::RemoveAdminObserver(IUnitAdmObserver* pUnitAdmObserver)
{
    OnThread([&] {
        if (JX_ASSERT(m_pUnit != nullptr))
        {
            Remove(m_pUnit->GetObservers(), pUnitAdmObserver);
        }
    });
}

void CEpAdmService::SetAdminController(const CString& rstrEndpoint, IEpAdmController* pController)
{
    OnThread([&] {
        if (SEndpoint* pstEndpoint = FindEndpoint(rstrEndpoint))
        {
            pstEndpoint->m_pController = pController;
            // Called directly and not through UpdateEndpointActivation, so that a new controller
            // gets its first answer even without automatic shutdown.
            TellController(*pstEndpoint);
        }
    });
}

void CEpAdmService::SetLineInUseA(const CCallInterfaceId& rLine, bool bInUse)
{
    PostToEndpoint(rLine.GetName(), [this, bInUse](SEndpoint& rstEndpoint) {
        rstEndpoint.m_entity.SetInUse(bInUse);
        // A call in progress keeps an endpoint from being shut down, so its beginning and its end
        // can both change the answer.
        UpdateEndpointActivation(rstEndpoint);
    });
}

void CEpAdmService::SetLineReadyA(const CCallInterfaceId& rLine, bool bReady)
{
    PostToEndpoint(rLine.GetName(),
                   [bReady](SEndpoint& rstEndpoint) { rstEndpoint.m_entity.SetTelephonyReady(bReady); });
}

void CEpAdmService::DisableEndpointWhenLineNotOperationalA(const CString& rstrEndpoint, bool bDisable)
{
    PostToEndpoint(rstrEndpoint, [bDisable](SEndpoint& rstEndpoint) {
        rstEndpoint.m_entity.SetTelephonyStateAffectOpState(bDisable);
    });
}

void CEpAdmService::RegistrationFaultA(const CString& rstrEndpoint, bool bFault)
{
    PostToEndpoint(rstrEndpoint, [this, bFault](SEndpoint& rstEndpoint) {
        // Only a change counts. The flag starts as true, so a first report of a fault does
        // nothing, while a first report without one makes SIP ready for the endpoint.
        if (std::exchange(rstEndpoint.m_bRegistrationFault, bFault) != bFault)
        {
            rstEndpoint.m_entity.SetSipReady(!bFault);
            UpdateEndpointActivation(rstEndpoint);
        }
    });
}

void CEpAdmService::SipGatewayReadyA(bool bAnyGatewayReady)
{
    PostToThread([this, bAnyGatewayReady] {
        if (!JX_ASSERT(m_pUnit != nullptr))
        {
            return;
        }
        m_bAnyGatewayReady = bAnyGatewayReady;
        // With no gateway ready, the unit gets false || !true = false when the setting is on, and
        // false || !false = true when it is off.
        m_pUnit->SetSipReady(bAnyGatewayReady || !m_bUnitDisabledWhenNoGatewayReady);
        // The missing gateway is one of the reasons for a shutdown in TellController, so every
        // endpoint is judged again.
        for (const auto& [rstrName, rstEndpoint] : m_mapEndpoints)
        {
            UpdateEndpointActivation(rstEndpoint);
        }
    });
}

void CEpAdmService::UpdateEndpointActivation(const SEndpoint& rstEndpoint) const
{
    // Without automatic shutdown the answer could only be to activate, and the controller has
    // heard that when it was set.
    if (m_bAutomaticShutdown)
    {
        TellController(rstEndpoint);
    }
}

void CEpAdmService::TellController(const SEndpoint& rstEndpoint) const
{
    if (rstEndpoint.m_pController == nullptr)
    {
        return;
    }
    const CEntity& rEntity = rstEndpoint.m_entity;
    // An endpoint is shut down only when it is idle, disabled, and SIP is the cause: its
    // registration has a fault or no gateway is ready. A busy one waits for the end of its call,
    // and one that is disabled just because its line is not ready stays active.
    const bool bShutDown = m_bAutomaticShutdown && rEntity.GetStates().m_eUsage == CEntity::eUSAGE_IDLE_UNUSABLE &&
                           rEntity.GetStates().m_eOperational == CEntity::eOP_DISABLED &&
                           (rstEndpoint.m_bRegistrationFault || !m_bAnyGatewayReady);
    VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_DEBUG, "%s endpoint %s.", bShutDown ? "Deactivate" : "Activate",
                        rEntity.GetName().CStr());
    // The answer is repeated even when it is the same as before, so a controller must bear being
    // activated twice.
    rstEndpoint.m_pController->ActivateEndpoint(rEntity.GetName(), !bShutDown);
}

bool CEpAdmService::IsCallAllowed(CCall* pCall, unsigned uDstIndex)
{
    // A null call, or an index without a destination, fails the assertion and is refused.
    const CCallPeer* pDstCallPeer = pCall == nullptr ? nullptr : pCall->GetDstCallPeer(uDstIndex);
    if (!JX_ASSERT(pDstCallPeer != nullptr))
    {
        return false;
    }
    const CCallInterfaceId& rSource = pCall->GetSrcCallPeer()->GetInterfaceId();
    const CCallInterfaceId& rDestination = pDstCallPeer->GetInterfaceId();
    // A lock lets conversations end, also with somebody else.
    const bool bGoesOn = pCall->GetSrcCallPeer()->GetProperties().GetInt(uCP_TRANSFERRED) != 0;
    // SIP has no endpoint here and counts as open. A transferred call is excused from this test
    // only; the path and the peer rule still apply to it.
    const auto isOpen = [&](const CCallInterfaceId& rId) {
        return bGoesOn || rId.GetType() == CCallInterfaceId::nINT_TYPE_SIP || IsEndpointUsable(rId);
    };
    // Who is connected with a phone would else transfer it to any number, and the unit's owner pays. Of the digital
    // lines only their own interface knows which lead to an exchange.
    const bool bLedOut = pCall->GetSrcCallPeer()->GetProperties().GetInt(uCP_LED_BY_PEER) != 0 &&
                         rDestination.GetType() == CCallInterfaceId::nINT_TYPE_FXO;
    // The first reason that applies is the one reported. An analogue line calling another one is
    // refused for its path, even if the other is locked too; SIP calling a locked line passes the
    // first two tests and is refused as unusable.
    const SVornMsgInfo* pstRefusal = !rSource.MayCall(rDestination)              ? &ms_stCALL_PATH_REFUSED
                                     : bLedOut                                   ? &ms_stCALL_LED_BY_PEER
                                     : !isOpen(rSource) || !isOpen(rDestination) ? &ms_stCALL_LINE_UNUSABLE
                                                                                 : nullptr;
    if (pstRefusal != nullptr)
    {
        TellRefusal(*pstRefusal, rSource, rDestination);
    }
    return pstRefusal == nullptr;
}

void CEpAdmService::OnNoSuchDestination(const CCall& rCall, unsigned uDstIndex)
{
    // This only reports; nothing is decided or changed for the call.
    TellRefusal(ms_stCALL_DESTINATION_MISSING, rCall.GetSrcCallPeer()->GetInterfaceId(),
                rCall.GetDstCallPeer(uDstIndex)->GetInterfaceId());
}

// The call manager waits, with all its calls.
void CEpAdmService::TellRefusal(const SVornMsgInfo& rstMessage, const CCallInterfaceId& rSource,
                                const CCallInterfaceId& rDestination)
{
    // The names are turned into strings before posting, because the call and its identifiers may
    // be gone when the task runs.
    PostToThread([this, &rstMessage, strSource = rSource.ToString(), strDestination = rDestination.ToString()] {
        Notify(rstMessage, {strSource, strDestination});
    });
}

bool CEpAdmService::IsEndpointUsable(const CCallInterfaceId& rId) const
{
    // Not through FindEndpoint: a call may well name a line that does not exist, and that is a
    // plain no here, not a failed assertion.
    const auto it = m_mapEndpoints.find(rId.GetName());
    return it != m_mapEndpoints.end() && it->second.m_entity.IsUsable();
}

void CEpAdmService::UnitLock(bool bForce)
{
    // From now on the lock is the operator's. One that is forced only hurries the draining on.
    m_bLockedByDraining = m_bLockedByDraining && bForce;
    SetUnitLock(bForce ? ms_stUNIT_FORCE_LOCK : ms_stUNIT_LOCK, true, bForce);
}

void CEpAdmService::UnitUnlock()
{
    // An unlock would let new calls in and could keep the draining from ever ending. It is denied
    // but remembered in the flag, so that EvDrainingCancelledA opens the unit later, even if the
    // operator had locked it during the draining.
    if (m_bDraining)
    {
        m_bLockedByDraining = true; // No longer by the operator.
        Notify(ms_stUNIT_UNLOCK_DENIED);
        return;
    }
    SetUnitLock(ms_stUNIT_UNLOCK, false, false);
}

void CEpAdmService::SetUnitLock(const SVornMsgInfo& rstMessage, bool bLocked, bool bForce)
{
    Notify(rstMessage);
    // The tree changes before the observers are told, because NotifyEndpointObservers reads the
    // new state from it. Every endpoint is gone through, as the unit's lock bears on all of them.
    m_pUnit->SetLock(bLocked, true);
    for (const auto& [rstrName, rstEndpoint] : m_mapEndpoints)
    {
        NotifyEndpointObservers(rstEndpoint, bForce);
    }
}

bool CEpAdmService::EndpointLock(const CString& rstrEndpoint, bool bForce)
{
    return SetEndpointLock(bForce ? ms_stENDPOINT_FORCE_LOCK : ms_stENDPOINT_LOCK, rstrEndpoint, true, bForce);
}

bool CEpAdmService::EndpointUnlock(const CString& rstrEndpoint)
{
    return SetEndpointLock(ms_stENDPOINT_UNLOCK, rstrEndpoint, false, false);
}

bool CEpAdmService::SetEndpointLock(const SVornMsgInfo& rstMessage, const CString& rstrEndpoint, bool bLocked,
                                    bool bForce)
{
    // The name comes from a request, so an unknown one is answered with false, without a message
    // or an assertion.
    const auto it = m_mapEndpoints.find(rstrEndpoint);
    if (it == m_mapEndpoints.end())
    {
        return false;
    }
    Notify(rstMessage, {rstrEndpoint});
    it->second.m_entity.SetLock(bLocked, true);
    NotifyEndpointObservers(it->second, bForce);
    return true;
}

void CEpAdmService::NotifyEndpointObservers(const SEndpoint& rstEndpoint, bool bForce) const
{
    // Where new calls are allowed during a shutdown, a line hears of a graceful lock only when nothing keeps it open.
    const CEntity& rEntity = rstEndpoint.m_entity;
    const bool bStaysOpen = !bForce && rEntity.CallsAreAllowedDuringShutdown() &&
                            rEntity.GetStates().m_eUsage != CEntity::eUSAGE_IDLE_UNUSABLE;
    // Suppose new calls are allowed and one line is busy. A graceful unit lock reports an idle
    // line as open, since its usage is not yet idle and unusable; a forced one reports even the
    // busy line as locked at once.
    const bool bLocked = rEntity.IsLogicallyLocked() && !bStaysOpen;
    for (IEpAdmObserver* pObserver : std::vector(rstEndpoint.m_vecObservers)) // One may leave when it hears this.
    {
        pObserver->EvEndpointLockChanged(rEntity.GetName(), bLocked, bForce);
    }
}

void CEpAdmService::EvEndpointUsageStateChangedA(uint8_t, const CString& rstrEndpoint, EUsageState eState)
{
    // This makes up for the graceful lock that was reported as open: when nothing keeps the line
    // open any longer, its observers hear of the lock. Where new calls are not allowed they heard
    // it at once, and need no second report.
    if (eState != eUSAGE_IDLE_UNUSABLE || !m_pUnit->CallsAreAllowedDuringShutdown())
    {
        return;
    }
    if (const SEndpoint* pstEndpoint = FindEndpoint(rstrEndpoint))
    {
        NotifyEndpointObservers(*pstEndpoint, false);
    }
}

void CEpAdmService::EvDrainingRequestedA(uint32_t uService)
{
    // The event goes to all services, so only the own number counts. A second request during a
    // draining is covered by the completion of the first.
    if (uService != uNUM_KEY || m_bDraining)
    {
        return;
    }
    Notify(ms_stENTERING_DRAINING_MODE);
    m_bDraining = true;

    const CEntity::EAdministrativeState eState = GetUnitStates().m_eAdministrative;
    // The state is read before the draining sets its own lock, so that an operator's earlier lock
    // is not taken for it. The flag is only ever added to: after a completed draining the unit is
    // still locked, and a second request must not forget that this lock has to go.
    m_bLockedByDraining |= eState == CEntity::eADMIN_UNLOCKED;
    if (eState == CEntity::eADMIN_LOCKED)
    {
        // No change of state will follow when the unit is locked already, so nothing else would
        // complete the draining.
        CompleteDraining();
    }
    else
    {
        // Not through UnitLock, which would take this for the operator's lock and clear the flag.
        SetUnitLock(ms_stUNIT_LOCK, true, false);
    }
}

void CEpAdmService::EvUnitAdminStateChangedA(EAdminState)
{
    // The event may be older than the draining: the present state counts.
    if (m_bDraining && GetUnitStates().m_eAdministrative == CEntity::eADMIN_LOCKED)
    {
        CompleteDraining();
    }
}

void CEpAdmService::CompleteDraining()
{
    // The flag falls before the event goes out, so that a new request made in answer to it is not
    // ignored.
    m_bDraining = false;
    GetEventDispatcher<CServiceEventDispatcher>().EvDrainingCompletedA(uNUM_KEY);
}

// It comes after a completed draining too, and after a cancelled firmware update that never asked for one.
void CEpAdmService::EvDrainingCancelledA(uint32_t uService)
{
    if (uService != uNUM_KEY)
    {
        return;
    }
    Notify(ms_stLEAVING_DRAINING_MODE);
    // This must come before UnitUnlock, which denies the unlock as long as the flag is set. A
    // draining that is cancelled halfway sends no completion.
    m_bDraining = false;
    // The flag is used up here, so a second cancellation leaves a lock alone that the operator has
    // set since.
    if (std::exchange(m_bLockedByDraining, false))
    {
        UnitUnlock();
    }
}

} // namespace JxTech
