#pragma once

#include "CallManager/ICallManager.h"
#include "CommandDigitsInterface/CCommandDigitsInterface.h"
#include "Interfaces/IAnalogInterface.h"
#include "LineControl/LineControls.h"

// For whatever has GetPackage() and GetDisplayId(); the latter fills the format's first %s.
#define LineTrace(level, format, ...)                                                                                  \
    VornDiagnosticTrace(GetPackage(), level, format, GetDisplayId() __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

class CAnalogLineState;

// What a telephone and a network line both know: who they are, whom they work with, and their tree of states. The
// states read and write the fields; the context decides nothing.
//
// Once initialized it belongs to the thread "FxsInterface".
class CAnalogLineContext : public SAnalogLine
{
public:
    // Where the two kinds of line differ in what they do alike.
    struct SKind
    {
        EJxPackageId m_ePackage;
        ECallPropertyType m_eRemoteHoldProperty; // On the line's peer: 1 while the far end holds the call.
        const char* m_pszPauseCharacters;
        unsigned m_uPauseTimer;
    };

    // The object that brings the line's events onto its thread.
    struct SOwner
    {
        ICallInterface* m_pCallInterface;
        ICommandDigitsInterfaceMgr* m_pDigitsMgr; // Also runs the line's timers.
    };

    enum EPlace
    {
        eSUB_STATE,
        eDEFAULT_SUB_STATE // Entering the parent leads here.
    };

    static constexpr unsigned uNO_STATE = ~0U;

    CAnalogLineContext(const CAnalogLineContext&) = delete;
    CAnalogLineContext& operator=(const CAnalogLineContext&) = delete;

    EJxPackageId GetPackage() const { return m_rstKind.m_ePackage; }
    const char* GetDisplayId() const { return m_strDisplayId.CStr(); }

    CAnalogLineState* GetState(unsigned uState) const;
    CAnalogLineState* GetCurrentState() const { return m_pCurrentState; } // Null before the start.
    virtual void ChangeState(CAnalogLineState& rNextState) { m_pCurrentState = &rNextState; }

    virtual void StartTimer(unsigned uTimer, unsigned uMs) { m_stOwner.m_pDigitsMgr->StartTimer(uTimer, uMs); }

    bool IsServiceEnabled(ICallServicesProvision::EService eService) const
    {
        return m_pCallServicesProvision->IsServiceEnabled(m_id, eService);
    }

    // Nobody else may be called while it is held.
    CCallTableLock LockCallTable() const { return CCallTableLock(m_spCallManager->GetCallTable()); }
    void DropCallReference(unsigned uCallId) const { LockCallTable()->ReleaseCall(m_id, uCallId); }
    void NoteRemoteHold(unsigned uCallId, bool bHeld) const;

    const SKind& m_rstKind;
    SOwner m_stOwner{};
    ILineCtrl* m_pLineCtrl = nullptr;
    // Kept beyond the stop, for the events that are on their way then.
    CEComPtr<ICallManager> m_spCallManager;
    CEComPtr<ICallInterface> m_spCallInterface;
    CCommandDigitsInterface m_commandDigits;

    bool m_bEnabled = false;
    bool m_bLocked = true;
    bool m_bStopping = false;

    bool m_bChannelReserved = false;
    bool m_bMusicOnHold = false; // In place of the hold tone; as it was set when the call began.
    bool m_bHoldTonePlaying = false;
    unsigned m_uLastCause = uCAUSE_NONE; // Of the call that has failed: it chooses the tone.
    CCallProperties m_transferTarget;    // Whom the far end wants the line to call in its place.

protected:
    CAnalogLineContext(const SKind& rstKind, unsigned uNbrOfStates);
    virtual ~CAnalogLineContext();

    // A parent comes before its children.
    void AddState(std::unique_ptr<CAnalogLineState> pState, const char* pszName, unsigned uParent, EPlace ePlace);

    void Initialize(const SAnalogLine& rstLine, const SOwner& rstOwner, ILineCtrl* pLineCtrl, CString strDisplayId);
    bool JoinCallManager();
    // Ends the line's calls and takes no more. False when it has never run, or is stopped already.
    bool LeaveCallManager();

private:
    CString m_strDisplayId;
    std::vector<std::unique_ptr<CAnalogLineState>> m_vecpStates; // By their numbers.
    CAnalogLineState* m_pCurrentState = nullptr;
};

} // namespace JxTech
