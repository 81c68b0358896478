/*
 * Plays the exchange and the unit around one network line, so that a script can drive it. Do turns
 * the words of a step into events on the line's IPstnMgr, and what the line asks for in return
 * comes back through the overridden methods, which write it down as notes for the script to
 * compare. Provisioning is looked up in the settings at the moment the line asks, so a "set" step
 * changes its behaviour midway.
 */
#pragma once

#include "AnalogLine/testing/CLineBench.h"
#include "FxoInterface/CFxoInterface.h"

namespace JxTech
{

// The bench of a network line, which has just been put into service when the script begins.
class CExchangeBench final : public CLineBench, private IPstnCtrl, private IFxoProvision, private IFxoInterfaceMgr
{
public:
    explicit CExchangeBench(const char* pszSettings) : CLineBench(CCallInterfaceId::nINT_TYPE_FXO)
    {
        // The settings come before Initialize, because from then on the line can ask this object
        // for its provisioning, which is answered from them.
        Set(pszSettings);
        m_pLine->Initialize(Describe(), this, this, this);
        Activate(*m_pLine);
        Play("enable, unlock");
    }

    ~CExchangeBench()
    {
        Finish();
        // However a script ends, the line must have been put back on hook by the time Finish is
        // through.
        EXPECT_FALSE(m_bSeized);
    }

    Words GetPossibleSteps() const
    {
        // While the line is seized but has no current yet, current gets three chances in five, to
        // bring random runs past this point more often.
        if (m_bSeized && !m_pLine->m_context.m_bLineTaken)
        {
            return {"current", "current", "current", "ring", "hangup"};
        }
        return {"ring", "caller-id", "dial-tone", "hangup", "keys 22", "keys 22", "keys *", "dialled"};
    }

    bool IsIdle() const { return m_pLine->m_context.GetCurrentState()->GetNumber() == eFXO_ON_HOOK_IDLE; }

private:
    bool Do(const Words& rWords) override
    {
        IPstnMgr& rLine = *m_pLine->GetPstnMgr();
        const std::string& rstrArgument = rWords.back();
        CCallerIdInfo callerId;
        // For a lone word back() is the step's own name, hence the test of the size: "caller-id
        // 888" carries 888, a bare "caller-id" carries 999.
        callerId.SetNumber(rWords.size() > 1 ? rstrArgument.c_str() : "999");

        // The deeds hold locals by reference, so they must run before this call returns.
        const std::map<std::string, std::function<void()>> mapDeeds{
            {"ring", [&] { rLine.RingOnDetectA(uCHANNEL, 0); }},
            {"caller-id", [&] { rLine.CallerIdDetectedA(uCHANNEL, callerId); }},
            {"current", [&] { rLine.LineTakenA(uCHANNEL); }},
            {"dial-tone", [&] { rLine.ToneDetectedA(uCHANNEL, DIALTONE); }},
            {"end-tone", [&] { rLine.ToneDetectedA(uCHANNEL, FAR_END_DISCONNECT); }},
            {"hangup", [&] { rLine.RemotePartyHangupA(uCHANNEL); }},
            {"press", [&] { rLine.DtmfDetectA(uCHANNEL, rstrArgument[0]); }},
            {"lets-go", [&] { rLine.DtmfTerminatedA(uCHANNEL, rstrArgument[0]); }},
            {"dialled", [&] { rLine.DialDtmfStringTerminatedA(uCHANNEL); }},
            {"silent", [&] { rLine.SilencePeriodDetectedA(uCHANNEL, std::stoul(rWords[1]), std::stoul(rWords[2])); }},
            {"relay", [&] { m_pLine->BypassActivatedA(m_relay.m_bOn = rstrArgument == "on"); }}};
        // The comma runs the deed and yields true. An unknown word runs nothing and yields false.
        return mapDeeds.contains(rWords[0]) && (mapDeeds.at(rWords[0])(), true);
    }

    bool SetPstnMgr(IPstnMgr*, const unsigned*) override { return true; }
    void TakeLineA(unsigned) override { NoteChange(m_bSeized, true, "seize", ""); }
    void ReleaseLineA(unsigned) override { NoteChange(m_bSeized, false, "", "on hook"); }
    void GenerateFlashA(unsigned) override { Note("flash"); }

    void GetCallerIdentityProperties(const CCallInterfaceId&, CCallProperties& rProperties) override
    {
        rProperties.SetPropertyStr(uCP_E164, "1003");
    }
    unsigned GetFxoTimeoutMs(const CCallInterfaceId&, IFxoProvision::ETimeout eTimeout) override
    {
        // Milliseconds, in the order of ETimeout. A script can change only the seventh:
        // patience=9000 makes it 9000, and without the setting it is 6000.
        return std::array{5000u,   3000u, 200u, 500u, 300'000u, 4000u, Get("patience", 6000),
                          30'000u, 100u,  700u, 900u, 20'000u}[eTimeout];
    }
    bool IsFxoFeatureEnabled(const CCallInterfaceId&, EFeature eFeature) override
    {
        const bool bNamed = Has(std::array{"verify", "detect", "on-caller-id", "outgoing-only", "late",
                                           "end-on-failure", "block"}[eFeature]);
        // Naming a feature turns it on, except for incoming calls, which are on until
        // outgoing-only is named: true != true gives false.
        return bNamed != (eFeature == eFEATURE_INCOMING_CALLS);
    }
    ENotAllowedBehavior GetIncomingCallNotAllowedBehavior(const CCallInterfaceId&) override
    {
        return Has("refuse-aloud") ? eNOT_ALLOWED_PLAY_CONGESTION_TONE : eNOT_ALLOWED_DO_NOT_ANSWER;
    }
    ESilenceDetectionMode GetSilenceDetectionMode() override
    {
        return static_cast<ESilenceDetectionMode>(Get("silence"));
    }

    void SetLineStateA(const CCallInterfaceId&, ELineState eState) override
    {
        NoteIfWatched("state " + std::to_string(eState));
    }
    void SetLinkStatusA(const CCallInterfaceId&, ELineStatus eStatus) override
    {
        Note(std::array{"link down", "link up", "link unknown"}[eStatus]);
    }

    CLine<CFxoInterface>* const m_pLine = new CLine<CFxoInterface>(*this);
    bool m_bSeized = false;
};

} // namespace JxTech
