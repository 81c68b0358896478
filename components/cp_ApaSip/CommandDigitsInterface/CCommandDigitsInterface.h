#pragma once

#include "CommandDigitsInterface/CCommandDigitsParser.h"

#include <memory>
#include <optional>

namespace JxTech
{

class CHexAndDigitPlayer;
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

    CCommandDigitsInterface();
    ~CCommandDigitsInterface();

    // Leads to FINAL; events before it are dropped. Tones go to the one of the two controls that is given, if any.
    void Initialize(const CCallInterfaceId& rId, unsigned uLine, unsigned uEndPoint, IPstnCtrl* pPstnCtrl,
                    IPotsCtrl* pPotsCtrl, ICommandDigitsInterfaceMgr* pMgr, CHexAndDigitPlayer* pPlayer,
                    ICallServicesProvision* pCallServiceProvision);

    // Begins a collection. The flags limit what is recognised; the last two may be combined.
    void Reset(EDialToneType eDialToneType, bool bVoiceInformationOnly = false, bool bCcsbActivationOnly = false,
               bool bCcnrActivationOnly = false);
    void Terminate();

    void Dtmf(char cDigit);                                     // Pressed
    void DtmfOff(char cDigit);                                  // and released. A setting says which of the two counts.
    void DtmfString(const CString& rstrDigits, bool bComplete); // bComplete: no more will follow.
    void FlashDetected();
    void Timer(unsigned uTimerId);

    const char* GetStateName() const;

private:
    class CMachine;

    const std::unique_ptr<CMachine> m_pMachine;
};

} // namespace JxTech
