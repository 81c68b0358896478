/*
 * Turns the state of the button's device file into events that say how long it is held and what
 * its release asks for. A change of the file wakes the socket callback, which reads the state
 * again; a press enters the first stage, and each expiry of the one timer moves to the next. The
 * current stage is the shared state: the release takes its event from there, and null means that
 * there is nothing to tell. Create has to come before Start, and Delete stops the watching itself.
 */
#include "ButtonDevice/CButtonManager.h"

#include "DcmCore/CDcmCore.h"
#include "DcmCore/CDriverParser.h"

#include <iterator>

namespace JxTech
{

namespace
{

constexpr char szBUTTON_FILE[] = "/dev/reset_button";
constexpr unsigned uHOLD_TIMER = 0;
constexpr uint64_t uFIRST_STAGE_MS = 2000;
// With the first stage of 2 s, a hold arms the restart at 2 s, the partial reset at 7 s and the
// default reset at 12 s, and is given up at 17 s. Without the partial reset, these are 2, 7 for
// the default reset, and 12.
constexpr uint64_t uSTAGE_MS = 5000;

// A key that is missing counts as one with another value.
bool Is(CDriverParser& rButton, const char* pszKey, const char* pszValue)
{
    CString strValue;
    return rButton.GetScalarValue(pszKey, strValue, true) && strValue == pszValue;
}

void Tell(IButtonEvents::EButtonState eState)
{
    GetEventDispatcher<CButtonEventDispatcher>().EvButtonStateChangedA(eState);
}

} // namespace

// A hold goes through these in order. Its release asks for what the stage that it has reached stands for.
struct CButtonManager::SStage
{
    IButtonEvents::EButtonState m_eHeld;
    IButtonEvents::EButtonState m_eReleased;
};
constexpr CButtonManager::SStage CButtonManager::ms_astSTAGES[] = {
    {IButtonEvents::eBUTTON_PRESSED, IButtonEvents::eBUTTON_IDLE},
    {IButtonEvents::eBUTTON_RESTART_ARMED, IButtonEvents::eBUTTON_RESTART},
    {IButtonEvents::eBUTTON_PARTIAL_RESET_ARMED, IButtonEvents::eBUTTON_PARTIAL_RESET},
    {IButtonEvents::eBUTTON_DEFAULT_RESET_ARMED, IButtonEvents::eBUTTON_DEFAULT_RESET},
};

IVornDeviceManager* CButtonManager::Create(CDcmCore* pCore)
{
    CButtonManager* const pManager = new CButtonManager(*pCore);
    JX_ASSERT(JxSucceeded(pManager->Activate(CEComPtr<IEComUnknown>::Attach(pCore->GetIEComUnknown()).Get())));
    return pManager;
}

void CButtonManager::Delete(IVornDeviceManager* pManager)
{
    CButtonManager* const pThis = static_cast<CButtonManager*>(pManager);
    pThis->Stop();
    pThis->FinalizeAndReleaseA();
}

void CButtonManager::Start(bool bPartialResetEnabled)
{
    m_bPartialResetEnabled = bPartialResetEnabled;
    CDriverParser button(szBUTTON_FILE);
    const bool bPollEnable = Is(button, "poll", "enable");
    const bool bHeldAtBoot = Is(button, "boot_state", "on");
    if (JX_ASSERT(bPollEnable))
    {
        // The watch starts before the first reading below, so a press between the two is not
        // missed. Without polling that one reading still takes place, and a button held at boot is
        // still noticed.
        Watch();
    }
    OnDeviceChanged(bHeldAtBoot);
}

void CButtonManager::Watch()
{
    if (JX_ASSERT(m_watch.Open(szBUTTON_FILE)) &&
        JX_ASSERT(JxSucceeded(m_pISocketService->RegisterSocket(m_watch.GetDescriptor(), this, nullptr))))
    {
        JX_ASSERT(JxSucceeded(m_pISocketService->EnableEventsDetection(m_watch.GetDescriptor(), eSOCKET_READABLE)));
    }
}

void CButtonManager::Stop()
{
    // A negative descriptor means that nothing is watched, so Stop may be called twice or before
    // Start.
    if (m_watch.GetDescriptor() >= 0)
    {
        void* pOpaque = nullptr;
        m_pISocketService->UnregisterSocket(m_watch.GetDescriptor(), &pOpaque);
        m_watch.Close();
    }
}

void CButtonManager::OnDeviceChanged(bool bBooting)
{
    m_watch.Forget();
    CDriverParser button(szBUTTON_FILE);
    const bool bPressed = Is(button, "state", "on");
    // The file can wake the watch without a new state; ending here keeps a running hold from
    // starting over.
    if (bPressed == m_bPressed)
    {
        return;
    }
    m_bPressed = bPressed;

    // Both must be true: a button that was held at boot but is released by now asks for nothing.
    // No stage is entered, so the later release is silent.
    if (bPressed && bBooting)
    {
        Tell(IButtonEvents::eBUTTON_DEFAULT_RESET);
        m_rCore.RequestFactorySettings();
        Tell(IButtonEvents::eBUTTON_DEFAULT_RESET); // Again, for who asks the core then.
    }
    else if (bPressed)
    {
        EnterStage(ms_astSTAGES, uFIRST_STAGE_MS);
    }
    else if (m_pstStage != nullptr)
    {
        const IButtonEvents::EButtonState eReleased = m_pstStage->m_eReleased;
        // Cleared along with the timer, so an expiry that is already on its way finds no hold to
        // carry on.
        m_pstStage = nullptr;
        StopTimer(uHOLD_TIMER);
        Tell(eReleased);
    }
}

void CButtonManager::EnterStage(const SStage* pstStage, uint64_t uTimeoutMs)
{
    m_pstStage = pstStage;
    Tell(pstStage->m_eHeld);
    JX_ASSERT(JxSucceeded(m_pITimerService->StartTimer(this, uHOLD_TIMER, uTimeoutMs, nullptr, ITimerService::eONCE)));
}

void CButtonManager::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    if (bStopped || m_pstStage == nullptr)
    {
        return;
    }
    const SStage* pstNext = m_pstStage + 1;
    if (pstNext != std::end(ms_astSTAGES) && pstNext->m_eHeld == IButtonEvents::eBUTTON_PARTIAL_RESET_ARMED &&
        !m_bPartialResetEnabled)
    {
        // Steps from the third entry to the fourth, so it stays inside the table as long as the
        // partial reset is not the last.
        ++pstNext;
    }
    if (pstNext != std::end(ms_astSTAGES))
    {
        EnterStage(pstNext, uSTAGE_MS);
        return;
    }
    // Held for so long, it was not meant.
    m_pstStage = nullptr;
    // The release that follows finds no stage and tells nothing more.
    Tell(IButtonEvents::eBUTTON_IDLE);
}

void CButtonManager::EvSocketServiceMgrAwaken(int nSocket, unsigned, void*)
{
    OnDeviceChanged(false);
    // Detection is asked for again after each event, so that the next change is noticed too.
    JX_ASSERT(JxSucceeded(m_pISocketService->EnableEventsDetection(nSocket, eSOCKET_READABLE)));
}

} // namespace JxTech
