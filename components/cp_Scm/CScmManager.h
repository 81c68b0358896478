#pragma once

#include "Cap/CMap.h"
#include "Csb/CVornThread.h"
#include "Events/IComponentEvents.h"
#include "Events/IServiceEvents.h"
#include "Services/IScmCtrl.h"

#include <functional>
#include <memory>

namespace JxTech
{

// The service control manager: every service runs while the services that it depends on do. It lives on the thread of
// "CP_Scm", which all other operations than IScmCtrl's belong to.
class CScmManager : public CCallOnThread, private IScmCtrl, private IComponentEvents, private IServiceEvents
{
public:
    class CManagedService;

    enum class EOrder
    {
        eSTART,
        eSTOP,
        eRESTART
    };

    // uAcknowledgeMs: how long a service's stop waits for those who use it.
    explicit CScmManager(uint32_t uAcknowledgeMs = 25000);
    ~CScmManager() override;

    // Between the two it is there for the services.
    void Publish(const CVornThread& rThread);
    void Withdraw();

    // Null when there is none; valid as long as the present call lasts.
    CManagedService* Find(const CString& rstrTextKey) const;
    // In the order of registration.
    CVector<CString> GetTextKeys() const;
    // Called when services have come or gone.
    void SetServicesListener(std::function<void()> fnOnServices) { m_fnOnServices = std::move(fnOnServices); }

    // Holds from the service's next registration on. At the unit's start, which waits for it, also for those that are
    // registered.
    void SetStartupType(const CString& rstrTextKey, EStartupType eType, bool bUnitStarts);
    EStartupType GetStartupType(const SServiceInfo& rstInfo) const;

    // An operator's order. It waits while somebody holds the lock.
    void Order(uint16_t uService, EOrder eOrder);

    // Restarts the services whose changes wait for it. With a delay calls may end first, but no longer than that.
    void RestartRequiredServices(const CString& rstrRequester, uint32_t uDelayMs);
    void CancelRestart(); // While it waits for calls to end, or then for a script.
    bool IsRestartRequired() const { return !GetServicesToRestart().IsEmpty(); }

private:
    enum ETimer : unsigned
    {
        eTIMER_DRAINING
    };

    void RegisterService(const SServiceInfo& rstInfo) override;
    void UnregisterService(uint16_t uService) override;
    void StartCompleted(uint16_t uService, bool bSuccess) override;
    void StopCompleted(uint16_t uService, bool bSuccess) override;
    void AckServiceStopping(uint16_t uService, uint16_t uStoppingService) override;
    bool IsServiceAllowed(const CString&) override { return true; }
    void StartServices(const CString& rstrRequester, uint16_t uService) override;
    void RestartRequiredServices(const CString& rstrRequester) override { RestartRequiredServices(rstrRequester, 0); }
    void LockServices(const CString& rstrRequester) override;
    void UnlockServices(const CString& rstrRequester) override;
    void GetRegisteredServices(CVector<uint16_t>& rvecKeys, CVector<CString>& rvecTextKeys) override;
    bool GetServiceClass(uint16_t uService, EClass& reClass) override;
    bool IsSettled() override { return IsAtRest() && m_vecWhenUnlocked.IsEmpty(); }

    void EvComponentsRestartCompleted() override { QueueRound(); }
    void EvDrainingCompletedA(uint32_t uService) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    // Lets every service look again whether it may start or has to stop, lowest start order first.
    void QueueRound();
    void RunRound();
    void Forget(unsigned uPlace);
    void StartRestartedServices();
    void AnnounceInitialStart();

    void Restart(const CString& rstrRequester);
    void EndDraining();
    CVector<CManagedService*> GetServicesToRestart() const;

    bool IsAtRest() const; // No service starts or stops.
    void WhenUnlocked(std::function<void()> fn);
    void Unlock();

    CManagedService* Find(uint16_t uService) const; // Null when there is none.
    bool IsAvailable(uint16_t uService) const;
    CVector<CManagedService*> GetByStartOrder() const;

    const uint32_t m_uAcknowledgeMs;
    CVornPublishedCtrl<CScmCtrlSerializer> m_ctrl;
    CVector<std::unique_ptr<CManagedService>> m_vecServices; // In the order of registration.
    CMap<CString, EStartupType> m_mapStartupTypes;           // Those that operators have chosen, by text key.
    std::function<void()> m_fnOnServices = [] {};
    bool m_bRoundQueued = false;

    CString m_strLockedBy;
    CVector<std::function<void()>> m_vecWhenUnlocked;

    bool m_bDraining = false;   // Calls end before a restart.
    bool m_bRestartDue = false; // They have; it waits for the lock.
    CString m_strRestartRequester;
};

} // namespace JxTech
