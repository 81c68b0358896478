#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// The life cycle of everything that starts and stops. Its owner derives from it, tells when a start or a stop may
// begin, and sends the requests; the answers come back as events. It has no lock, thread or timer of its own.
//
// The owner's operations may feed further events to any machine, this one included.
class CServiceLifeCycleStateMachine
{
public:
    enum EState : uint32_t
    {
        eSTATE_NONE = 0, // Before Start, and after the end.
        eSTATE_STOPPED = 1,
        eSTATE_STOPPED_IDLE = 2,
        eSTATE_START_NEEDED = 3,
        eSTATE_START_PENDING = 4, // Waits until CanStart.
        eSTATE_STARTING = 5,
        eSTATE_NOT_RESPONDING = 6,
        eSTATE_STARTED = 7,
        eSTATE_STARTED_IDLE = 8,
        eSTATE_STOP_NEEDED = 9,
        eSTATE_STOP_PENDING = 10, // Waits until CanStop.
        eSTATE_STOPPING = 11
    };

    enum EDesiredState : uint32_t
    {
        eDESIRED_END = 0, // Stop, then end the machine.
        eDESIRED_STOPPED = 1,
        eDESIRED_STARTED = 7
    };

    explicit CServiceLifeCycleStateMachine(const CString& rstrName) : m_strName(rstrName) {}
    CServiceLifeCycleStateMachine(const CServiceLifeCycleStateMachine&) = delete;
    CServiceLifeCycleStateMachine& operator=(const CServiceLifeCycleStateMachine&) = delete;

    void Start();

    void PrivEvDesiredStateChanged();
    void PrivEvStateChanged(); // CanStart or CanStop may answer otherwise now.
    void PrivEvStartCompleted(bool bSuccess);
    void PrivEvStopCompleted(bool bSuccess);
    void PrivEvAckServiceStopping(uint16_t uKey);
    void PrivEvTimeout(); // The present start or stop has taken too long.

    const CString& GetName() const { return m_strName; }
    EState GetCurrentState() const { return m_eState; }
    // Whether the machine is in this state or one below it: STARTED holds for STARTED_IDLE to STOPPING.
    bool CheckCurrentStateWithParenthood(EState eState) const;

protected:
    virtual ~CServiceLifeCycleStateMachine() = default;

    virtual bool CanStart() = 0;
    virtual bool CanStop() = 0;
    virtual EDesiredState GetDesiredState() = 0;
    virtual void OnStateChanged() = 0; // It has come to rest in another state, or has ended.
    virtual void DoStart() {}
    virtual void DoStop() {}
    virtual void OnTerminate() {}
    virtual void OnStopNeeded() {}
    virtual void OnStartedIdle() {}
    virtual void OnAckServiceStopping(uint16_t uKey) {}

private:
    void Enter(EState eState);
    void EnterStopped();
    void End();

    const CString m_strName;
    EState m_eState = eSTATE_NONE;
};

} // namespace JxTech
