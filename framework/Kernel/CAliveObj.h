#pragma once

#include "Kernel/CMutex.h"
#include "Kernel/CThread.h"

namespace JxTech
{

// An object that owns one thread whose body is its Behavior.
class CAliveObj : public CThread
{
public:
    CAliveObj() = default;
    ~CAliveObj() override;

    // Starts the thread; resFE_INVALID_STATE while it runs. An ended object may be activated again.
    JxResult Activate(const char* pszName, unsigned uStackSize, EPriority ePriority);

    bool IsInactive() const;
    bool IsActive() const;
    bool IsEnded() const;

protected:
    virtual void Behavior() = 0;
    // Runs on the thread after Behavior, and may destroy the object.
    virtual void OnBehaviorEnded() {}

private:
    enum class EAliveState { eINACTIVE, eSTARTING, eALIVE, eENDED };

    static void* AliveBody(void* pThis);

    EAliveState m_eAliveState = EAliveState::eINACTIVE;
    CBinarySemaphore m_semStarted{0};
    CBinarySemaphore m_semGo{0};
    CMutex m_mutexActivation; // Taken before the state's.
    CMutex m_mutexState;
};

} // namespace JxTech
