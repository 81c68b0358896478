#pragma once

#include "cp_Scm/CScmManager.h"

#include "LifeCycleSm/CServiceLifeCycleStateMachine.h"

namespace JxTech
{

// One service as the service control manager sees it.
class CScmManager::CManagedService : public CServiceLifeCycleStateMachine, private ITimerServiceMgr
{
public:
    using FResult = void (IScmCallbackCtrl::*)(uint16_t, bool);

    CManagedService(CScmManager& rManager, const SServiceInfo& rstInfo);
    ~CManagedService() override;

    const SServiceInfo& GetInfo() const { return m_stInfo; }

    // Starts or stops when it may now, or has to.
    void LookAgain();

    void Want(bool bStarted);
    void Unregister();
    // Stops until EndRestart.
    void BeginRestart();
    void EndRestart();
    bool IsRestarting() const { return m_bRestarting; }

    // The requester hears when the service has started, or will not.
    void ReportTo(const CString& rstrRequester, FResult pfnResult);

    void OnStartCompleted(bool bSuccess);

    // Whether others may rely on it.
    bool IsAvailable();
    bool IsStarted() const { return CheckCurrentStateWithParenthood(eSTATE_STARTED); }
    bool HasStopped() const;
    // The text keys of the services that it waits for.
    CVector<CString> GetMissing() const;
    bool IsEnded() const { return m_bEnded; }
    // Whether it is on its way from one state of rest to another.
    bool IsBusy() const;

private:
    enum ETimer : unsigned
    {
        eTIMER_ANSWER,
        eTIMER_ACKNOWLEDGEMENTS
    };

    bool CanStart() override;
    bool CanStop() override;
    EDesiredState GetDesiredState() override;
    void OnStateChanged() override;
    void DoStart() override;
    void DoStop() override;
    void OnTerminate() override;
    void OnStopNeeded() override;
    void OnStartedIdle() override;
    void OnAckServiceStopping(uint16_t uListener) override;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    bool Listens(const CManagedService& rTo) const;
    void ReportAtRest();
    void StartTimer(ETimer eTimer, uint32_t uTimeoutMs);

    CScmManager& m_rManager;
    const SServiceInfo m_stInfo;
    bool m_bWanted;
    bool m_bRestarting = false;
    bool m_bUnregistering = false;
    bool m_bEnded = false;
    CVector<uint16_t> m_vecUnacknowledged; // The services that have not let go of this one yet.

    CString m_strRequester;
    FResult m_pfnResult = nullptr;
};

} // namespace JxTech
