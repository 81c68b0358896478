#pragma once

#include "CallManager/ICallManager.h"
#include "EpAdm/AdministrationEntities.h"
#include "Events/IServiceEvents.h"
#include "Events/ITelephonyAdminEvents.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Services/CVornService.h"

#include <map>

namespace JxTech
{

class CEpAdmProvisionSupplier;

// "EpAdm": where the operator's locks, the readiness of the lines and of SIP, and the calls meet. It knows which
// endpoints may take calls, and drains the unit before a restart.
//
// It ends no call itself: it tells the observers, and the lines report when they are free. Every start begins with an
// unlocked unit, and with endpoints that are unusable until their registration has no fault.
class CEpAdmService final : public CVornService,
                            public ITelephonyLineStatusManager,
                            public ICallPermission,
                            private IServiceEvents,
                            private ITelephonyAdminEvents
{
public:
    static constexpr char szTEXT_KEY[] = "EpAdm";
    static constexpr uint16_t uNUM_KEY = 1500;

    CEpAdmService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    // For any thread. A new observer hears the present state; one that has been removed is not called any more.
    void AddAdminObserverA(const CString& rstrEndpoint, IEpAdmObserver* pEpAdmObserver);
    void AddAdminObserverA(IUnitAdmObserver* pUnitAdmObserver);
    void RemoveAdminObserver(const CString& rstrEndpoint, IEpAdmObserver* pEpAdmObserver);
    void RemoveAdminObserver(IUnitAdmObserver* pUnitAdmObserver);
    void SetAdminController(const CString& rstrEndpoint, IEpAdmController* pController); // Null: none.

    void SetLineInUseA(const CCallInterfaceId& rLine, bool bInUse) override;
    void SetLineReadyA(const CCallInterfaceId& rLine, bool bReady) override;
    void DisableEndpointWhenLineNotOperationalA(const CString& rstrEndpoint, bool bDisable);
    void RegistrationFaultA(const CString& rstrEndpoint, bool bFault);
    void SipGatewayReadyA(bool bAnyGatewayReady);

    // Answers on the caller's thread, and waits for nobody.
    bool IsCallAllowed(CCall* pCall, unsigned uDstIndex) override;
    void OnNoSuchDestination(const CCall& rCall, unsigned uDstIndex) override;

    // For the service's own thread. False: there is no such endpoint.
    void UnitLock(bool bForce);
    void UnitUnlock(); // While draining it waits for the end of that.
    bool EndpointLock(const CString& rstrEndpoint, bool bForce);
    bool EndpointUnlock(const CString& rstrEndpoint);

    CAdministrationEntity::SStates GetUnitStates() const { return m_pUnit->GetStates(); }
    CAdministrationEntity::SStates GetEndpointStates(const CString& rstrEndpoint);

private:
    struct SEndpoint
    {
        SEndpoint(uint8_t uSlot, const CString& rstrName) : m_entity(uSlot, rstrName) {}

        CEpAdministrationEntity m_entity;
        std::vector<IEpAdmObserver*> m_vecObservers;
        IEpAdmController* m_pController = nullptr;
        bool m_bRegistrationFault = true;
    };

    ~CEpAdmService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;

    void EvDrainingRequestedA(uint32_t uService) override;
    void EvDrainingCancelledA(uint32_t uService) override;
    void EvUnitAdminStateChangedA(EAdminState eState) override;
    void EvEndpointUsageStateChangedA(uint8_t uSlot, const CString& rstrEndpoint, EUsageState eState) override;

    void AddEndpoint(const CString& rstrName, uint8_t uSlot);
    SEndpoint* FindEndpoint(const CString& rstrEndpoint); // An unknown name fails an assertion.
    template <typename TChange>
    void PostToEndpoint(const CString& rstrEndpoint, TChange change);
    bool IsEndpointUsable(const CCallInterfaceId& rId) const;
    void TellRefusal(const SVornMsgInfo& rstMessage, const CCallInterfaceId& rSource,
                     const CCallInterfaceId& rDestination);

    void SetUnitLock(const SVornMsgInfo& rstMessage, bool bLocked, bool bForce);
    bool SetEndpointLock(const SVornMsgInfo& rstMessage, const CString& rstrEndpoint, bool bLocked, bool bForce);
    void NotifyEndpointObservers(const SEndpoint& rstEndpoint, bool bForce) const;
    void UpdateEndpointActivation(const SEndpoint& rstEndpoint) const;
    void TellController(const SEndpoint& rstEndpoint) const;
    void CompleteDraining();

    std::unique_ptr<CEpAdmProvisionSupplier> m_pSupplier;
    CEComPtr<ICallManager> m_spCallManager;

    // The tree keeps its shape as long as the call manager may ask.
    std::unique_ptr<CUnitAdministrationEntity> m_pUnit;
    std::map<uint8_t, CSlotAdministrationEntity> m_mapSlots;
    std::map<CString, SEndpoint> m_mapEndpoints;

    // The settings as they were at the start.
    bool m_bUnitDisabledWhenNoGatewayReady = false;
    bool m_bAutomaticShutdown = false;

    bool m_bAnyGatewayReady = false;
    bool m_bDraining = false;
    bool m_bLockedByDraining = false; // The unit's lock goes when draining is left.
};

} // namespace JxTech
