#pragma once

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

    bool IsInactive() const { return m_eAliveState == EAliveState::eINACTIVE; }
    bool IsActive() const { return m_eAliveState == EAliveState::eALIVE; } // From Activate to the end of Behavior.
    bool IsEnded() const { return m_eAliveState == EAliveState::eENDED; }

protected:
    virtual void Behavior() = 0;
    // Runs on the thread after Behavior, and may destroy the object.
    virtual void OnBehaviorEnded() {}

private:
    enum class EAliveState
    {
        eINACTIVE,
        eALIVE,
        eENDED
    };

    static void* AliveBody(void* pThis);

    std::atomic<EAliveState> m_eAliveState{EAliveState::eINACTIVE};
    CBinarySemaphore m_semGo{0};
};

} // namespace JxTech
