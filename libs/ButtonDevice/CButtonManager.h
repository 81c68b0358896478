#pragma once

#include "DcmCore/IVornDeviceManager.h"
#include "Events/IButtonEvents.h"
#include "ServicingThread/CEventDriven.h"
#include "platform/CDeviceWatch.h"

namespace JxTech
{

// Watches the reset button and tells by IButtonEvents how long it is held, and what its release asks for.
class CButtonManager final : public CEventDriven, public IVornDeviceManager
{
public:
    static IVornDeviceManager* Create(CDcmCore* pCore);
    static void Delete(IVornDeviceManager* pManager);

    // A button that was held while the unit booted asks the core for the factory settings.
    void Start(bool bPartialResetEnabled);
    void Stop();

private:
    struct SStage;
    static const SStage ms_astSTAGES[];

    explicit CButtonManager(CDcmCore& rCore) : m_rCore(rCore) {}
    ~CButtonManager() override = default;

    void Watch();
    void OnDeviceChanged(bool bBooting);
    void EnterStage(const SStage* pstStage, uint64_t uTimeoutMs);
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CDcmCore& m_rCore;
    CDeviceWatch m_watch;
    bool m_bPartialResetEnabled = true;
    bool m_bPressed = false;
    const SStage* m_pstStage =
        nullptr; // Of the present hold; null while there is none, or when it has lasted too long.
};

} // namespace JxTech
