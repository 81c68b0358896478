#pragma once

#include "CommandDigitsInterface/CCommandDigitsParser.h"
#include "CommandDigitsInterface/CCommandDigitsToneProvision.h"

#include <optional>

namespace JxTech
{

class CHexAndDigitPlayer;
class ILineCtrl;
class IPotsCtrl;
class IPstnCtrl;

// The owner of a CCommandDigitsInterface. It is called from inside an event, and gives the machine no other until it
// has returned: it posts the three reports to itself.
class ICommandDigitsInterfaceMgr
{
public:
    virtual void MakeCallA(CCallProperties called) = 0;
    // A service code, with the number that was dialled after it if it takes one. Not bLast: MakeCallA follows at once.
    virtual void ConfigA(ICallServicesProvision::EConfigRuleType eType, std::optional<CCallProperties> target,
                         bool bLast) = 0;
    virtual void CommandFailedA() = 0; // The machine plays the tone itself.

    // One-shot timers, whose expiry goes to CCommandDigitsInterface::Timer.
    virtual void StartTimer(unsigned uTimerId, unsigned uDurationMs) = 0;
    virtual void StopTimer(unsigned uTimerId) = 0;

protected:
    ~ICommandDigitsInterfaceMgr() = default;
};

// Collects what a user dials, and tells its owner what it means: a number to call, a service code, or nothing.
//
//     ROOT
//       FINAL                           At rest: before the first Reset, after a report, after Terminate.
//       INITIAL                         Passed through: places the automatic call, if there is one.
//       IDLE                            Dial tone, and no key yet; again after a code that takes a number.
//       DTMF                            The keys so far may still become something.
//       FAILURE                         They cannot: congestion tone.
//       NO DIGIT                        Nothing was dialled in time: busy tone or howler.
//       WAIT BEFORE VOICE INFORMATION   Time to put the handset back to the ear.
//       VOICE INFORMATION               The line speaks.
//
// For its owner's thread. It never waits.
class CCommandDigitsInterface
{
public:
    enum EDialToneType : unsigned
    {
        eNORMAL = 3,
        eSTUTTER = 4, // Also: only numbers count, no codes.
        eMESSAGE_WAITING = 5,
        eNONE = 6
    };

    enum ETimer : unsigned
    {
        eTIMER_FIRST_DIGIT = 1000,
        eTIMER_COMPLETION = 1001,
        eTIMER_INTER_DIGIT = 1002,
        eTIMER_BEFORE_VOICE_INFORMATION = 1003,
        eTIMER_NO_DIGIT_FIRST_PERIOD = 1004,
        eTIMER_NO_DIGIT_SECOND_PERIOD = 1005
    };

    // Leads to FINAL; events before it are dropped. Tones go to the one of the two controls that is given, if any.
    void Initialize(const CCallInterfaceId& rId, unsigned uLine, unsigned uEndPoint, IPstnCtrl* pPstnCtrl,
                    IPotsCtrl* pPotsCtrl, ICommandDigitsInterfaceMgr* pMgr, CHexAndDigitPlayer* pPlayer,
                    ICallServicesProvision* pCallServiceProvision);

    // Begins a collection. The flags limit what is recognised; the last two may be combined.
    void Reset(EDialToneType eDialToneType, bool bVoiceInformationOnly = false, bool bCcsbActivationOnly = false,
               bool bCcnrActivationOnly = false);
    void Terminate();

    // A key is pressed, and released. A setting says which of the two counts.
    void Dtmf(char cDigit) { OnKey(cDigit, true); }
    void DtmfOff(char cDigit) { OnKey(cDigit, false); }
    void DtmfString(const CString& rstrDigits, bool bComplete); // bComplete: no more will follow.
    void FlashDetected();
    void Timer(unsigned uTimerId);

    const char* GetStateName() const { return m_pstState == nullptr ? "" : m_pstState->m_pszName; }

private:
    struct SLine
    {
        CCallInterfaceId m_id;
        unsigned m_uLine = 0;
        unsigned m_uEndPoint = 0;
        ILineCtrl* m_pTones = nullptr;
        CHexAndDigitPlayer* m_pPlayer = nullptr;
        ICommandDigitsInterfaceMgr* m_pMgr = nullptr;
        ICallServicesProvision* m_pProvision = nullptr;
    };

    // All states are children of ROOT, which takes Reset and Terminate and drops the rest. Null: nothing to do.
    struct SState
    {
        const char* m_pszName;
        void (CCommandDigitsInterface::*m_pfnEnter)() = nullptr;
        void (CCommandDigitsInterface::*m_pfnExit)() = nullptr;
        void (CCommandDigitsInterface::*m_pfnTimer)(unsigned uTimer) = nullptr;
    };

    static const SState ms_stFINAL, ms_stINITIAL, ms_stIDLE, ms_stDTMF, ms_stFAILURE, ms_stNO_DIGIT,
        ms_stWAIT_BEFORE_VOICE_INFORMATION, ms_stVOICE_INFORMATION;

    void OnKey(char cDigit, bool bDown);

    void EnterFinal();
    void EnterIdle();
    void ExitIdle();
    void OnIdleTimer(unsigned uTimer);
    void EnterDtmf();
    void ExitDtmf();
    void OnDtmfTimer(unsigned uTimer);
    void EnterFailure();
    void EnterNoDigit();
    void ExitNoDigit();
    void OnNoDigitTimer(unsigned uTimer);
    void EnterWait();
    void ExitWait();
    void OnWaitTimer(unsigned uTimer);
    void EnterVoiceInformation();
    void ExitVoiceInformation();

    bool Receive(const CString& rstrEvent) const; // False before the start.
    void PassToRoot(const char* pszEvent) const;
    void Drop(const char* pszEvent) const;
    void GoTo(const SState& rstTarget);
    void Enter(const SState& rstTarget);

    bool IsCollecting() const { return m_pstState == &ms_stIDLE || m_pstState == &ms_stDTMF; }
    void Proceed(EDigitMapResult eResult);
    void Complete();
    void CompleteServiceCode(ICallServicesProvision::EConfigRuleType eType, std::optional<CCallProperties> number);
    void CallOr(ICallServicesProvision::EService eService, const SState& rstOtherwise);
    void Finish();

    void StartTimer(ETimer eTimer, ICallServicesProvision::ETimeout eTimeout) const;
    void StopTimer(ETimer eTimer) const { m_stLine.m_pMgr->StopTimer(eTimer); }
    unsigned GetTimeout(ICallServicesProvision::ETimeout eTimeout) const
    {
        return m_stLine.m_pProvision->GetTimeout(m_stLine.m_id, eTimeout);
    }
    void PlayTone(CCommandDigitsToneProvision::EToneScenario eScenario) const;
    void Silence();

    SLine m_stLine;
    const SState* m_pstState = nullptr; // Null until it is started.
    CCommandDigitsParser m_parser;
    EDialToneType m_eDialToneType = eNORMAL;
    bool m_bDigitOnKeyDown = true;
};

} // namespace JxTech
