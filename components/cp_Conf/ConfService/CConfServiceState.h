#pragma once

#include "Architecture/CState.h"
#include "ConfBase/ConfRequests.h"
#include "Config/CVornConfigRequestInfo.h"
#include "ServicingThread/IServicingThread.h"

#include <functional>

namespace JxTech
{

class CConfService;

// A state of the service "Conf". What it does not handle goes to its parent.
//
//     Root               Requests wait, and so does a stop.
//       Stopped          Requests are dropped.
//       Starting         The other services are still starting.
//       Idle             Takes the next request.
//       Script, Backup, Restore, Export      One job each (CConfJob), which owns the states below it.
class CConfServiceState : public CState, private ITimerServiceMgr
{
public:
    CConfServiceState(const char* pszName, CConfService& rService) : CState(pszName), m_rService(rService) {}
    CConfServiceState(const char* pszName, CConfServiceState& rParent)
        : CState(pszName, &rParent), m_rService(rParent.m_rService)
    {
    }

    void SetInitialState(CConfServiceState& rChild) { SetHierarchy(GetParent(), &rChild); }
    bool IsCurrent() const;

    virtual void EvStart() { Pass(&CConfServiceState::EvStart); }
    virtual void EvServiceStop() { Pass(&CConfServiceState::EvServiceStop); }
    virtual void EvServicesStarted() { Pass(&CConfServiceState::EvServicesStarted); } // All, for the first time.
    virtual void EvOtherServiceStarted() { Pass(&CConfServiceState::EvOtherServiceStarted); }
    virtual void EvTimeSynchronized() { Pass(&CConfServiceState::EvTimeSynchronized); }
    virtual void EvRebootInitiated() { Pass(&CConfServiceState::EvRebootInitiated); }

    virtual void EvRequest(const CConfRequest& rRequest) { Pass(&CConfServiceState::EvRequest, rRequest); }
    virtual void EvRunScriptForRequest(const CString& rstrScript, CVornConfigRequestInfo& rReply)
    {
        Pass(&CConfServiceState::EvRunScriptForRequest, rstrScript, rReply);
    }

    virtual void EvTransferResult(uint32_t uTransfer, bool bSuccess)
    {
        Pass(&CConfServiceState::EvTransferResult, uTransfer, bSuccess);
    }
    virtual void EvScmLocked(bool bSuccess) { Pass(&CConfServiceState::EvScmLocked, bSuccess); }
    virtual void EvScmUnlocked(bool bSuccess) { Pass(&CConfServiceState::EvScmUnlocked, bSuccess); }
    virtual void EvServiceConfigLocked(uint16_t uService, bool bSuccess)
    {
        Pass(&CConfServiceState::EvServiceConfigLocked, uService, bSuccess);
    }
    virtual void EvServiceConfigUnlocked(uint16_t uService, bool bSuccess)
    {
        Pass(&CConfServiceState::EvServiceConfigUnlocked, uService, bSuccess);
    }

protected:
    // From the current state, whichever that is. It is the last thing that a handler does.
    void TransitionTo(CConfServiceState& rTarget);

    // A state without sub-states has one timer, which ends when the state is left.
    void StartTimer(uint64_t uTimeoutMs);
    virtual void EvTimeout() {}

    CConfService& m_rService;

private:
    template <class... PARAMETERS>
    void Pass(void (CConfServiceState::*pfnEvent)(PARAMETERS...), std::type_identity_t<PARAMETERS>... arguments)
    {
        if (GetParent() != nullptr)
        {
            (static_cast<CConfServiceState*>(GetParent())->*pfnEvent)(arguments...);
        }
    }

    void SetCurrentState(CState* pState) final;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) final;
};

// The top state of a job, whatever its kind.
class CConfJobBase : public CConfServiceState
{
public:
    CConfJobBase(const char* pszName, CConfService& rService);

    // False for a request of another kind.
    virtual bool Begin(const CConfRequest& rRequest) = 0;

protected:
    void End(); // The machine goes back to Idle.

    // Where the job goes on after a step. The first one that fails makes the whole job fail.
    std::function<void(bool bSuccess)> Then(CConfServiceState& rOnSuccess, CConfServiceState& rOnFailure);
    bool Note(bool bStepSucceeded); // Answers whether all has gone well so far.
    virtual void OnFailed() {}      // At most once.

    bool m_bFailed = false;
};

// Serves one kind of request, from its EntryAction to its ExitAction.
template <class REQUEST>
class CConfJob : public CConfJobBase
{
public:
    using CConfJobBase::CConfJobBase;

    bool Begin(const CConfRequest& rRequest) final
    {
        if (!std::holds_alternative<REQUEST>(rRequest))
        {
            return false;
        }
        m_request = std::get<REQUEST>(rRequest);
        m_bFailed = false;
        TransitionTo(*this);
        return true;
    }

protected:
    REQUEST m_request;
};

} // namespace JxTech
