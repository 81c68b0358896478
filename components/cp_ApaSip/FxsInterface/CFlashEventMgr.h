#pragma once

#include "ApaSip/CStateMachine.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "ServicingThread/CEventDriven.h"

namespace JxTech
{

class CFxsInterfaceContext;

// Turns a hook flash and the digit after it into a command, on a telephone that is set to choose its services so.
//
//     ROOT
//       IDLE                      No command is on offer: flashes and keys go to the line as they are.
//       WAITING_FLASH             Keys go to the line; a flash begins a command.
//       DTMF COMPLEX              The far end hears nothing.
//         WAIT DTMF               Dial tone.
//         WAIT DTMF TERMINATED    A key is down; it counts when it is released.
//
// It lives on the thread of its line.
class CFlashEventMgr final : public CEventDriven, private CStateMachine
{
public:
    // But for the first they are the bits of a mask, for the digits 1 to 4.
    enum EFlashCommand : unsigned
    {
        eFLASH_COMMAND_GENERIC = 0, // A plain flash.
        eFLASH_COMMAND_RELEASE_ACTIVE = 1,
        eFLASH_COMMAND_SECOND_CALL = 2,
        eFLASH_COMMAND_CONFERENCE = 4,
        eFLASH_COMMAND_TRANSFER = 8
    };

    // What the line is to make of an event.
    struct SResult
    {
        enum EKind
        {
            eNOTHING,
            eKEY,
            eCOMMAND
        };

        EKind m_eKind = eNOTHING;
        EFlashCommand m_eCommand = eFLASH_COMMAND_GENERIC;
    };

    explicit CFlashEventMgr(const CFxsInterfaceContext& rContext);
    ~CFlashEventMgr() override = default;

    void Initialize() { StartStateMachine(); }

    void Enable(unsigned uAvailableFlashCommandMask); // Once, until Disable.
    void Disable();

    SResult Flash() { return Ask(eEVENT_FLASH); }
    SResult Dtmf(char cDigit) { return Ask(eEVENT_DTMF, &cDigit); }
    SResult DtmfTerminated(char cDigit) { return Ask(eEVENT_DTMF_TERMINATED, &cDigit); }

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

private:
    enum EState : int
    {
        eSTATE_ROOT,
        eSTATE_IDLE,
        eSTATE_WAITING_FLASH,
        eSTATE_DTMF_COMPLEX,
        eSTATE_WAIT_DTMF,
        eSTATE_WAIT_DTMF_TERMINATED,
        eSTATE_NBR
    };

    enum EEvent : int
    {
        eEVENT_FLASH = eEVENT_FIRST,
        eEVENT_DTMF,            // With the digit,
        eEVENT_DTMF_TERMINATED, // this one too.
        eEVENT_ENABLE,
        eEVENT_DISABLE,
        eEVENT_TIMEOUT, // With the timer.
        eEVENT_NBR
    };

    enum ETimer : unsigned
    {
        eTIMER_DIGIT,
        eTIMER_KEY_RELEASE
    };

    static const SState ms_astSTATES[eSTATE_NBR];
    static const Action ms_apfnACTIONS[int{eSTATE_NBR} * eEVENT_NBR];

    template <void (CFlashEventMgr::*pfnAction)(int nEvent, const void* pParameter)>
    static void Run(IStateMachine* pOwner, void*, int, int nEvent, void* pParameter)
    {
        (static_cast<CFlashEventMgr&>(*pOwner).*pfnAction)(nEvent, pParameter);
    }

    void OnRoot(int nEvent, const void* pParameter);
    void OnIdle(int nEvent, const void* pParameter);
    void OnWaitingFlash(int nEvent, const void* pParameter);
    void OnDtmfComplex(int nEvent, const void* pParameter);
    void OnWaitDtmf(int nEvent, const void* pParameter);
    void OnWaitDtmfTerminated(int nEvent, const void* pParameter);

    SResult Ask(EEvent eEvent, char* pcDigit = nullptr);
    void TakeDigit(char cDigit);
    void GiveUpOn(ETimer eTimer, const void* pExpired);
    void Mute(bool bMute) const;
    void StartTimer(ETimer eTimer, unsigned uMs);

    void StateChanged(void* pContext, int nFromState, int nToState) override;
    void EventOnState(void* pContext, int nEvent, int nState) override;
    void EventSentToParent(void* pContext, int nEvent, int nParentState) override;
    static EJxPackageId GetPackage() { return ePACKAGE_FXS_INTERFACE; }
    const char* GetDisplayId() const;

    const CFxsInterfaceContext& m_rContext;
    unsigned m_uFlashCommandMask = 0;
    SResult m_stResult; // Of the event that is being served.
};

} // namespace JxTech
