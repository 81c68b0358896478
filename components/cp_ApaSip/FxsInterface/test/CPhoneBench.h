/*
 * Puts a CFxsInterface on a simulated telephone line. Words of a script become events of the hook,
 * the keys, the lamp, the relay and call completion, and what the interface then asks of its line,
 * its provisioning and its manager arrives here, because the bench implements all three interfaces
 * that it hands over. Requests to the line come back as notes for the script to compare, while
 * questions are answered from the settings through Has and Get. Flags keep the state of ring,
 * power, polarity and second channel between the calls.
 */
#pragma once

#include "AnalogLine/testing/CLineBench.h"
#include "FxsInterface/CFxsInterface.h"

namespace JxTech
{

// The bench of a telephone, which is in service when the script begins.
class CPhoneBench final : public CLineBench, private IPotsCtrl, private IFxsProvision, private IFxsInterfaceMgr
{
public:
    explicit CPhoneBench(const char* pszSettings) : CLineBench(CCallInterfaceId::nINT_TYPE_FXS)
    {
        // Comes before Initialize, since from then on the line can ask for timeouts and features,
        // which are looked up in these settings.
        Set(pszSettings);
        m_pLine->Initialize(Describe(), this, this, this);
        Activate(*m_pLine);
        // Lifting gives a dial tone 2000 ms after the line is enabled. "starting" leaves that wait
        // to the script.
        Play(Has("starting") ? "enable, unlock" : "enable, unlock, wait 2000");
    }

    ~CPhoneBench()
    {
        // Must be called from here and not from the base class's destructor, where the overrides
        // of this class could no longer be reached.
        Finish();
        // Channel and ring must be given back by every script. Polarity is left unchecked, as
        // ReversesTheLineAtRest rightly ends reversed.
        EXPECT_FALSE(m_bSecondChannel);
        EXPECT_FALSE(m_bRinging);
    }

    using CLineBench::Run;
    IPotsMgr& GetPhone() const { return *m_pLine->GetPotsMgr(); }
    CFxsInterfaceContext& GetContext() const { return m_pLine->m_context; }

    // Repeated entries weigh more in an even draw: "lift" would have 3 chances in 8, a bare
    // "flash" 3 in 12.
    Words GetPossibleSteps() const
    {
        if (!m_pLine->m_context.m_bOffHook)
        {
            return {"lift", "lift", "lift", "lamp-sent", "message waits", "complete", "poll", "cancel"};
        }
        return {"hangup",  "flash",         "flash",         "flash",         "keys 22",  "keys 22",
                "keys 22", "flash, keys 2", "flash, keys 3", "flash, keys 4", "keys *08", "dialled"};
    }

private:
    // Must differ from the line's own channel, 3 in the scripts, or notes such as "mixed on 9"
    // would prove nothing.
    static constexpr unsigned uSECOND_CHANNEL = 9;
    // One number for "complete", "poll" and "cancel", so that a cancel meets the poll before it.
    static constexpr unsigned uCOMPLETION = 1;

    bool Do(const Words& rWords) override
    {
        IPotsMgr& rPhone = GetPhone();
        // With a single word this is the word itself: a bare "lamp-sent" is not "badly" and so
        // reports success.
        const std::string& rstrArgument = rWords.back();
        CCallProperties party;
        party.SetPropertyStr(uCP_E164, "22");

        // Built anew for each step, because the deeds refer to the local variables above.
        // "flash-timeout" calls the timer's handler directly, without any time passing.
        const std::map<std::string, std::function<void()>> mapDeeds{
            {"lift", [&] { rPhone.OffHookDetectA(uCHANNEL); }},
            {"hangup", [&] { rPhone.OnHookDetectA(uCHANNEL); }},
            {"flash", [&] { rPhone.FlashDetectedA(uCHANNEL); }},
            {"press", [&] { rPhone.DtmfDetectA(uCHANNEL, rstrArgument[0]); }},
            {"lets-go", [&] { rPhone.DtmfTerminatedA(uCHANNEL, rstrArgument[0]); }},
            {"dialled", [&] { rPhone.DialDtmfStringTerminatedA(uCHANNEL); }},
            {"lamp-sent", [&] { rPhone.VmwiTerminatedA(uCHANNEL, rstrArgument != "badly"); }},
            {"flash-timeout", [&] { m_pLine->m_context.m_flashEventMgr.EvTimerServiceMgrAwaken(false, 0, nullptr); }},
            {"message", [&] { m_pLine->SetMessageIsWaitingA(rstrArgument == "waits"); }},
            {"complete", [&] { m_pLine->ExecuteCallCompletionA(uCOMPLETION, party); }},
            {"poll", [&] { m_pLine->PollCallCompletionA(uCOMPLETION, party); }},
            {"cancel", [&] { m_pLine->CancelCallCompletionA(uCOMPLETION); }},
            {"relay", [&] { m_pLine->BypassInUseA(m_relay.m_bInUse = rstrArgument == "used"); }}};
        // A known word runs its deed, and the comma then yields true; an unknown one yields false
        // and runs nothing.
        return mapDeeds.contains(rWords[0]) && (mapDeeds.at(rWords[0])(), true);
    }

    static std::string Show(const CCallerIdInfo* pCallerId)
    {
        if (pCallerId == nullptr || !pCallerId->IsValid())
        {
            return "";
        }
        // The leading blank lets the result follow a word directly: 555 and Ann make "ring 555
        // Ann". Trim removes the blank left over when number or name is empty.
        return ' ' + std::string(Trim(pCallerId->GetNumber() + ' ' + pCallerId->GetName()));
    }

    bool SetPotsMgr(IPotsMgr*, const unsigned*) override { return true; }
    void StartRingA(unsigned, ERingType eType, const CCallerIdInfo* pCallerId) override
    {
        // Other ring types show their number, so type 3 is noted as "ring3".
        NoteChange(m_bRinging, true, (eType == RING_NORMAL ? "ring" : "ring" + std::to_string(eType)) + Show(pCallerId),
                   "");
    }
    void StopRingA(unsigned) override { NoteChange(m_bRinging, false, "", "no ring"); }
    void StartCallWaitingToneA(unsigned, const CCallerIdInfo* pCallerId) override
    {
        // Show copes with null, so a missing caller fails the test without ending it.
        EXPECT_NE(nullptr, pCallerId);
        NoteSound("beep" + Show(pCallerId));
    }
    void SetVmwiA(unsigned, bool bOn, const CCallerIdInfo*) override { Note(bOn ? "lamp on" : "lamp off"); }
    void PowerDenialA(unsigned, bool bDown) override { NoteChange(m_bPowerDown, bDown, "power off", "power on"); }
    void LineReversalA(unsigned, bool bReversed) override
    {
        NoteChange(m_bReversed, bReversed, "reversed", "straight");
    }
    void MuteDspA(unsigned uChannel, bool, bool bMute, bool, bool) override
    {
        Note((bMute ? "mute " : "unmute ") + std::to_string(uChannel));
    }
    bool ReserveConferenceChannel(unsigned, unsigned* puChannel) override
    {
        *puChannel = uSECOND_CHANNEL;
        // With "full" the flag stays false, nothing is noted, and the interface is refused the
        // channel.
        NoteChange(m_bSecondChannel, !Has("full"), "second channel", "");
        return m_bSecondChannel;
    }
    bool FreeConferenceChannel(unsigned) override
    {
        NoteChange(m_bSecondChannel, false, "", "no second channel");
        return true;
    }
    void StartConferenceA(unsigned, unsigned) override { Note("mix"); }
    void StopConferenceA(unsigned, unsigned) override { Note("no mix"); }
    // No script expects this call or the three below it, so making one fails the test.
    void StopToneS(unsigned) override { ADD_FAILURE(); }
    void DataTransmissionA(unsigned, const CCallerIdInfo&, ERingType) override { ADD_FAILURE(); }
    void StartMeterPulseA(unsigned, unsigned, unsigned, unsigned) override { ADD_FAILURE(); }
    void StopMeterPulseA(unsigned) override { ADD_FAILURE(); }

    void GetCallerIdentityProperties(const CCallInterfaceId&, CCallProperties& rProperties) override
    {
        rProperties.SetPropertyStr(uCP_E164, "1001");
    }
    unsigned GetFxsTimeoutMs(const CCallInterfaceId&, IFxsProvision::ETimeout eTimeout) override
    {
        // The order must match ETimeout, which is the index. Without "drop-ms" the power stays off
        // for 1000 ms.
        return std::array{Get("hangup-ms"), Get("relay-ms"), Get("drop-ms", 1000), Get("cancel-ms")}[eTimeout];
    }
    bool IsFxsFeatureEnabled(const CCallInterfaceId&, EFeature eFeature) override
    {
        // Indexed by EFeature, so a word in the wrong place would switch on another feature.
        return Has(std::array{"message-tone", "lamp", "inband", "power-down", "digits"}[eFeature]);
    }
    ELineSupervisionMode GetLineSupervisionMode() override
    {
        return static_cast<ELineSupervisionMode>(Get("supervision", eSUPERVISION_DROP_ON_DISCONNECT));
    }
    CString GetPrivateCallingPartyName(const CCallInterfaceId&) override { return "Private"; }

    void SetLineStateA(const CCallInterfaceId&, ELineState eState) override
    {
        NoteIfWatched("state " + std::to_string(eState));
    }
    void ServiceNotificationA(const CCallInterfaceId&, ENotification eNotification, unsigned, unsigned,
                              const CCallProperties*) override
    {
        // Noted on request, or the other scripts would have to list notifications that they are
        // not about.
        if (Has("notes"))
        {
            Note("note " + std::to_string(eNotification));
        }
    }
    void PowerProtectionEventA(const CCallInterfaceId&, ENotification, int) override {}
    void ActivateForwardA(const CCallInterfaceId&, IEpServProvision::EForwardType eType,
                          const CCallProperties& rTarget) override
    {
        // The brackets matter: they make a string first, as two plain character pointers cannot be
        // added.
        Note(ms_apszFORWARDS[eType] + (" to " + Number(rTarget)));
    }
    void DeactivateForwardA(const CCallInterfaceId&, IEpServProvision::EForwardType eType) override
    {
        Note(ms_apszFORWARDS[eType] + std::string(" off"));
    }
    void AddCallCompletionA(const SCallToComplete& rstCall, ECallCompletionKind eKind) override
    {
        // Gives, for example, "watch 22 at default busy"; the last word is chosen by the value of
        // eKind.
        Note("watch " + Number(rstCall.m_destinationRequested) + " at " + rstCall.m_destination.GetName() +
             std::array{" busy", " absent", " again"}[eKind]);
    }
    void CallCompletionResultA(const CCallInterfaceId&, unsigned, ECallCompletionEnd eEnd) override
    {
        Note(std::array{"completion deactivated", "completion expired", "completed"}[eEnd]);
    }
    void RemoveCallCompletionsA(const CCallInterfaceId&, ECallCompletionEnd) override { Note("watch nobody"); }
    void PollCallCompletionResultA(const CCallInterfaceId&, unsigned, EPollCallCompletionResult eResult) override
    {
        Note(std::array{"poll abandoned", "poll busy", "poll unanswered", "poll cancelled"}[eResult]);
    }

    // In the order of EForwardType, which is used as the index.
    static constexpr const char* ms_apszFORWARDS[] = {"forward", "forward on busy", "forward on no answer"};

    CLine<CFxsInterface>* const m_pLine = new CLine<CFxsInterface>(*this);
    bool m_bRinging = false;
    bool m_bPowerDown = false;
    bool m_bReversed = false;
    bool m_bSecondChannel = false;
};

} // namespace JxTech
