/*
 * Plays script rows against one analog line: the events of a row run on the line's thread,
 * whatever the line asks of its neighbours is gathered as text in m_strDone, and Play compares
 * that text with what stands after the arrow. The bench itself serves as line control,
 * provisioning and status manager, while the played call manager reaches it through ms_pBench. A
 * derived class calls Activate, plays its scripts and then calls Finish. The clock moves only in
 * Wait, so timers fire in a fixed order and no real time is spent.
 */
#pragma once

#include "AnalogLine/CAnalogLineContext.h"
#include "Interfaces/EndpointAdministration.h"
#include "Interfaces/FxsBypass.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <sstream>

namespace JxTech
{

// One analog line on its thread, with a played clock and played neighbours that write down what it asks of them. For
// tests only: link AnalogLine_testing and libs_testing.
//
// A script has a step in each row: what happens, and after '>' all that the line must do upon it.
//
//     A calls, lift
//     A releases 16       > power off
//     wait 1000           > power on, tone Busy
//
// Far ends are named A, B, C in the order of their calls. At the end the line is stopped: no assertion may have
// failed, and it may keep neither a call nor a channel.
class CLineBench : public virtual ILineCtrl, public ICallServicesProvision, public ITelephonyLineStatusManager
{
public:
    using Words = std::vector<std::string>;

    // TInterface with the bench's clock.
    template <typename TInterface>
    class CLine final : public TInterface
    {
    public:
        explicit CLine(CLineBench& rBench) : TInterface(nullptr), m_rBench(rBench) {}

        // One due time is kept for each timer id, so starting a running timer again replaces it:
        // 500 ms asked for at 1000 is stored as 1500.
        void StartTimer(unsigned uTimer, unsigned uMs) override
        {
            m_rBench.m_mapTimers[uTimer] = m_rBench.m_uNow + uMs;
        }
        void StopTimer(unsigned uTimer) override { m_rBench.m_mapTimers.erase(uTimer); }

        using TInterface::m_context;

    private:
        CLineBench& m_rBench;
    };

    // All events before the arrow share one expectation. A row without an arrow drops its notes
    // unchecked, while an arrow with nothing after it demands that the line do nothing.
    void Play(const std::string& rstrScript)
    {
        for (const std::string& rstrRow : Split(rstrScript, '\n'))
        {
            // Without an arrow this is npos, and substr then yields the whole row.
            const size_t uArrow = rstrRow.find('>');
            for (const std::string& rstrEvent : Split(rstrRow.substr(0, uArrow), ','))
            {
                const Words words = Split(rstrEvent, ' ');
                Step(words);
            }
            // Taken out before the comparison, so that notes of this row cannot count in the next
            // one.
            const std::string strDone = std::exchange(m_strDone, {});
            if (uArrow != rstrRow.npos)
            {
                // The first mismatch leaves Play, so the later rows of this script are not run.
                ASSERT_EQ(Trim(rstrRow.substr(uArrow + 1)), strDone) << rstrRow;
            }
        }
    }

    // Whatever may happen next, by chance: one of these steps, or a deed that one of the far ends is in a state to do.
    void PlayAtRandom(unsigned uSeed, const std::function<Words()>& getOwnSteps)
    {
        // A far end's name is a single letter, so the play ends before a 27th call would need one.
        constexpr size_t uLETTERS = 26;
        // The standard fixes the sequence of this generator, so a seed repeats the same play as
        // long as the lists of steps stay the same.
        std::minstd_rand random(uSeed);
        std::string strPlayed;
        for (int nStep = 0; nStep < 400 && m_vecFarEnds.size() < uLETTERS && !testing::Test::HasFailure(); ++nStep)
        {
            Words steps = getOwnSteps();
            // The letter before "calls" is not looked at: the new far end gets the next free name,
            // so the first one here becomes A.
            steps.insert(steps.end(), {"Z calls to=1_2", "wait 1000", "wait 6000"});
            // About one step in eight is drawn from this rarer list instead; the deeds of the far
            // ends are added to either list.
            if (random() % 8 == 0)
            {
                steps = {"lock", "lock now", "disable", "disable now", "set full", "wait 61000", "wait 300000"};
                // Fills the 7 entries up to 20 with 13 copies of the row that undoes them, so a
                // line that was locked or disabled soon comes back into use.
                steps.resize(20, "enable, unlock, unset full");
            }
            for (const SFarEnd& rstFar : m_vecFarEnds)
            {
                for (const std::string& rstrDeed : GetDeeds(rstFar))
                {
                    steps.push_back(Name(rstFar) + ' ' + rstrDeed);
                }
            }
            const std::string& rstrStep = steps[random() % steps.size()];
            // Written down before it is played, so that the step that fails is in the message too.
            // The text is itself a row that Play accepts.
            strPlayed += rstrStep + ", ";
            Play(rstrStep);
        }
        EXPECT_FALSE(testing::Test::HasFailure()) << strPlayed;
    }

    // All that keeps a line busy ends.
    void ComeToRest()
    {
        Play("unset full, enable, unlock");
        // Counted by index, since a release may lead the line to set up a new call, which lets the
        // vector grow and would leave iterators hanging. Far ends added that way are visited as
        // well.
        for (size_t u = 0; u < m_vecFarEnds.size(); ++u)
        {
            if (m_vecFarEnds[u].m_eState != SFarEnd::eGONE)
            {
                Play(Name(m_vecFarEnds[u]) + " releases");
            }
        }
        // Lets the timers due within the next 300 seconds run out.
        Play("wait 300000");
    }

protected:
    static constexpr unsigned uCHANNEL = 3;

    // The played classes find the bench through ms_pBench, so it is set first, and only one bench
    // may be in use at a time.
    explicit CLineBench(int nType) : m_id("Port1", nType)
    {
        ms_pBench = this;
        RegisterECom(CLSID_CCallManager, CreateEComObject<CPlayedCallManager>);
        // Turns a failed assertion in the line's code into a test failure at the place of that
        // assertion. The former handler is kept for the destructor.
        const SAssertFailHandler stHandler{[](void*, const char* pszExpression, int, const char*, const char* pszFile,
                                              unsigned uLine) { ADD_FAILURE_AT(pszFile, uLine) << pszExpression; },
                                           nullptr};
        m_stFormerHandler = JxAssertSetFailHandler(&stHandler);
    }

    ~CLineBench()
    {
        JxAssertSetFailHandler(&m_stFormerHandler);
        UnregisterECom(CLSID_CCallManager);
    }

    // Answers false to a word that it does not know.
    virtual bool Do(const Words& rWords) = 0;

    // Whether the line has a relay is settled here: "relay" must be set before this is called, as
    // a later change does not alter a description already given.
    SAnalogLine Describe()
    {
        return {
            m_id, 1, uCHANNEL, this, this, nullptr, Has("relay") ? static_cast<IFxsBypassCtrl*>(&m_relay) : nullptr};
    }

    // Keeps the same line under three interfaces, for administration, calls and timers, so that
    // the rest of the bench need not know TInterface. It must come before the first row that
    // reaches the line.
    template <typename TInterface>
    void Activate(CLine<TInterface>& rLine)
    {
        m_pLine = &rLine;
        m_pLineCalls = &rLine;
        m_pLineTimers = &rLine;
        rLine.Activate(CEComPtr<IEComUnknown>::Attach(m_runner.GetThread()->GetIEComUnknown()).Get());
        // An empty deed, so that what activation posted is worked off before the first row.
        Run([] {});
    }

    // The order matters: the line is terminated and its posted work done before its reference is
    // given up, and the channel and the call table are checked last, when the thread has stopped.
    // m_pLine may not be used afterwards.
    void Finish()
    {
        m_pLine->Terminate();
        Run([] {});
        m_pLine->ReleaseIfRef();
        m_runner.Stop();
        EXPECT_FALSE(m_bChannel);
        EXPECT_TRUE(m_table.IsEmpty());
    }

    // A setting is "name" or "name=value".
    bool Has(const std::string& rstrSetting) const { return m_mapSettings.contains(rstrSetting); }
    unsigned Get(const std::string& rstrSetting, unsigned uDefault = 0) const
    {
        return Has(rstrSetting) ? m_mapSettings.at(rstrSetting) : uDefault;
    }
    // "no-answer-ms=5000 relay" stores 5000 and 1. Has looks only for the name, so "relay=0" still
    // counts as set, and only "unset relay" takes it away.
    void Set(const std::string& rstrSettings)
    {
        for (const std::string& rstrSetting : Split(rstrSettings, ' '))
        {
            const Words parts = Split(rstrSetting, '=');
            m_mapSettings[parts[0]] = parts.size() > 1 ? std::stoul(parts[1]) : 1;
        }
    }

    // Joins the notes with a comma and a blank, as they must be written after the arrow, because
    // the comparison is letter for letter.
    void Note(const std::string& rstrWhat) { m_strDone += (m_strDone.empty() ? "" : ", ") + rstrWhat; }
    // Notes a change of state only, so asking twice for the same state leaves one note.
    void NoteChange(bool& rbState, bool bNew, const std::string& rstrOn, const std::string& rstrOff)
    {
        if (std::exchange(rbState, bNew) != bNew)
        {
            Note(bNew ? rstrOn : rstrOff);
        }
    }
    // Keeps such notes out of scripts that have not set "watch", which would otherwise have to
    // list them in their rows.
    void NoteIfWatched(const std::string& rstrWhat)
    {
        if (Has("watch"))
        {
            Note(rstrWhat);
        }
    }
    // Marks that something sounds, so that the next StopToneA is noted as "silence" and further
    // ones are not.
    void NoteSound(const std::string& rstrWhat)
    {
        m_bSound = true;
        Note(rstrWhat);
    }
    static std::string Number(const CCallProperties& rProperties) { return rProperties.GetStr(uCP_E164).CStr(); }

    // Each empty deed after the first lets one more generation of posted work finish: what the
    // deed posts, what that posts in turn, and once more. A longer chain would spill into the next
    // step.
    void Run(const std::function<void()>& deed)
    {
        m_runner.Run(deed);
        for (int nDepth = 0; nDepth < 3; ++nDepth) // What the line posts to itself.
        {
            m_runner.Run([] {});
        }
    }

    // A member of the bench and not an object on the heap, so its reference count stays at 1 and
    // it never deletes itself.
    struct SPlayedRelay final : IFxsBypassCtrl, IFxoBypassCtrl
    {
        // The two bases lie at different addresses, so the pointer must be cast to the right one
        // before it becomes void*. Any id but that of IFxsBypassCtrl gets the FXO side.
        JxResult QueryIf(const SEComGuid& riid, void** ppInterface) override
        {
            *ppInterface = riid == IFxsBypassCtrl::ms_iid ? static_cast<void*>(static_cast<IFxsBypassCtrl*>(this))
                                                          : static_cast<IFxoBypassCtrl*>(this);
            return resS_OK;
        }
        unsigned AddIfRef() override { return 1; }
        unsigned ReleaseIfRef() override { return 1; }
        JxResult SetFxsBypassMgr(IEComUnknown*) override { return resS_OK; }
        JxResult SetFxoBypassMgr(IEComUnknown*) override { return resS_OK; }
        void ActivateBypass(bool bOn) override { ms_pBench->NoteChange(m_bOn, bOn, "relay on", "relay off"); }
        void SetPortAvailable(bool bAvailable) override { ms_pBench->Note(bAvailable ? "port free" : "port taken"); }
        bool IsBypassActivated() override { return m_bOn; }
        bool IsBypassInUse() override { return m_bInUse; }

        bool m_bOn = false;
        // The bench only reads this; it stays false until a derived class sets it.
        bool m_bInUse = false;
    };

    const CCallInterfaceId m_id;
    SPlayedRelay m_relay;

private:
    // One call seen from the bench. m_uLinesId is the leg that the line knows and by which the two
    // speak of the call; m_uOwnId is the opposite leg, which LetGo releases. Entries are never
    // removed, since their place gives the name.
    struct SFarEnd
    {
        unsigned m_uLinesId;
        unsigned m_uOwnId;
        // eCALLING has called the line, eCALLED was called by it.
        enum
        {
            eCALLING,
            eCALLED,
            eCONNECTED,
            eGONE
        } m_eState;
        ICallMessageInfo::EType m_eAsked = {}; // What "agrees" and "refuses" answer.
    };

    // Gives only deeds that fit the state. An entry that stands more than once is drawn more
    // often: with a question open, 6 of the 8 entries agree and one refuses.
    static Words GetDeeds(const SFarEnd& rstFar)
    {
        if (rstFar.m_eState == SFarEnd::eGONE)
        {
            return {};
        }
        if (rstFar.m_eState != SFarEnd::eCONNECTED)
        {
            return rstFar.m_eState == SFarEnd::eCALLING
                       ? Words{"releases"}
                       : Words{"releases 17", "rings", "progresses", "answers", "answers"};
        }
        // An open question is answered, or the call released, before the far end does anything
        // else.
        if (rstFar.m_eAsked != ICallMessageInfo::EType{})
        {
            return {"releases", "refuses", "agrees", "agrees", "agrees", "agrees", "agrees", "agrees"};
        }
        return {"releases", "holds", "resumes", "sends 1_2", "transfers 33"};
    }

    // Call manager and call interface in one, without state of its own: what the line sends
    // towards a far end is passed to the bench, which notes it under that far end's name.
    class CPlayedCallManager final : public ICallManager, public ICallInterface, public CEComDelegatingUnknown
    {
    public:
        JX_ECOM_UNKNOWN

        explicit CPlayedCallManager(IEComUnknown* pOuter) : CEComDelegatingUnknown(pOuter) {}
        JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
        {
            return OfferIf<ICallManager, ICallInterface>(this, riid, ppInterface) ? resS_OK : resFE_FAIL;
        }

        void CallSetup(unsigned uCallId) override { ms_pBench->OnSetup(uCallId); }
        void CallProgress(unsigned uCallId, std::unique_ptr<ICallProgressInfo> pInfo) override
        {
            const auto* pRinging = CallInfoAs<CCallProgressInfoRinging>(pInfo);
            // Indexed by the number of the type, so the words must keep the order of that enum.
            // Ringing with a call waiting is told apart before the table is used.
            const char* const apszKINDS[] = {"", "ringing", "progress", "proceed"};
            ms_pBench->Tell(uCallId, pRinging && pRinging->m_bCallWaiting ? "waiting" : apszKINDS[pInfo->GetType()]);
        }
        void CallConnect(unsigned uCallId, std::unique_ptr<ICallConnectInfo>) override
        {
            // From now on GetDeeds offers what a connected far end can do.
            ms_pBench->Find(uCallId).m_eState = SFarEnd::eCONNECTED;
            ms_pBench->Tell(uCallId, "connect");
        }
        void CallRelease(unsigned uCallId, unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo) override
        {
            ms_pBench->OnRelease(uCallId, uCause, pInfo.get());
        }
        void CallMessage(unsigned uCallId, std::unique_ptr<ICallMessageInfo> pInfo) override
        {
            using enum ICallMessageInfo::EType;
            // These four expect a result, so the kind is kept for "agrees" or "refuses" to answer.
            // A newer question replaces an open one.
            if (std::set{eHOLD, eRESUME, eTRANSFEROR_TRANSFER_REQUEST, eCONFERENCE_COMMAND_REQUEST}.contains(
                    pInfo->GetType()))
            {
                ms_pBench->Find(uCallId).m_eAsked = pInfo->GetType();
            }
            ms_pBench->Tell(uCallId, ms_pBench->ToText(*pInfo));
        }

        // The line and the bench work on the same table, which lets Finish see whether the line
        // has left a call in it.
        CCallTable* GetCallTable() override { return &ms_pBench->m_table; }
        // Nothing needs to be registered, because the bench hands calls straight to the line
        // through m_pLineCalls.
        void RegisterCallInterface(const CCallInterfaceId&, ICallInterface*) override {}
        void UnregisterCallInterface(const CCallInterfaceId&) override {}
        void RegisterCallRouter(ICallRouter*) override {}
        void UnregisterCallRouter(ICallRouter*) override {}
        void RegisterCallPermission(ICallPermission*) override {}
        void UnregisterCallPermission(ICallPermission*) override {}
        JxResult AddCallObserver(ICallObserver*) override { return resS_OK; }
        JxResult RemoveCallObserver(ICallObserver*) override { return resS_OK; }
        std::vector<CCallInterfaceId> GetInterfaceIds() override { return {}; }
        unsigned GetNumberOfInterfaces() override { return 0; }
        void GetInterfaceInfo(const CCallInterfaceId&, CString&, CString&, CString&) override {}
        void SetInterfaceInfo(const CCallInterfaceId&, const CString&, const CString&, const CString&) override {}
        void SetAutoRouteData(const CCallInterfaceId&, bool, std::vector<CCallInterfaceId>,
                              const CCallInterfaceId&) override
        {
        }
        void SetAutoRoutingEnable(bool) override {}
        void SetAutoRoutingCriteriaType(int) override {}
        void SetAutoRoutingConfig(SAutoRoutingConfig) override {}
        void RefreshInterfacesInfo() override {}
    };

    // Without the blanks around them, and without the empty ones.
    static Words Split(const std::string& rstrText, char cSeparator)
    {
        Words parts;
        std::istringstream text(rstrText);
        for (std::string strPart; std::getline(text, strPart, cSeparator);)
        {
            if (!Trim(strPart).empty())
            {
                parts.emplace_back(Trim(strPart));
            }
        }
        return parts;
    }

    // "wait" stays outside Run because Wait calls Run itself for each timer. "keys 12" becomes
    // press 1, lets-go 1, press 2, lets-go 2, each a step of its own.
    void Step(const Words& rWords)
    {
        if (rWords[0] != "keys")
        {
            rWords[0] == "wait" ? Wait(std::stoul(rWords[1])) : Run([&] { Dispatch(rWords); });
            return;
        }
        for (const char cKey : rWords[1])
        {
            Step({"press", {cKey}});
            Step({"lets-go", {cKey}});
        }
    }

    // Jumps from one due time to the next. With timers due at 300 and 900, "wait 1000" from 0
    // fires both and ends at 1000. A timer started by a handler fires in the same wait if it falls
    // due by the end, the last millisecond included.
    void Wait(uint64_t uMs)
    {
        for (const uint64_t uEnd = m_uNow + uMs;;)
        {
            // Of timers due at the same time, the one with the lowest id comes first, as
            // min_element keeps the first it meets in the map.
            const auto itNext =
                std::ranges::min_element(m_mapTimers, {}, [](const auto& rTimer) { return rTimer.second; });
            if (itNext == m_mapTimers.end() || itNext->second > uEnd)
            {
                m_uNow = uEnd;
                return;
            }
            // Taken out before the line is told, so that the handler may start the same timer
            // again without losing it.
            const auto timer = m_mapTimers.extract(itNext);
            // The clock stands at the due time during the handler, so a timer restarted there
            // counts from that moment.
            m_uNow = timer.mapped();
            Run([&] { m_pLineTimers->EvTimerServiceMgrAwaken(false, timer.key(), nullptr); });
        }
    }

    // A single letter is a far end, the known words go to the line's administration, and the rest
    // is left to Do of the derived class.
    void Dispatch(const Words& rWords)
    {
        const std::string& rstrVerb = rWords[0];
        const bool bForced = rWords.back() == "now";
        if (rstrVerb.size() == 1)
        {
            // C is index 2; a letter that no call has taken yet makes at() throw.
            rWords[1] == "calls" ? Call(rWords) : DoAtFarEnd(m_vecFarEnds.at(rstrVerb[0] - 'A'), rWords);
        }
        else if (rstrVerb == "lock" || rstrVerb == "unlock")
        {
            m_pLine->SetLockA(rstrVerb == "lock", bForced);
        }
        else if (rstrVerb == "enable" || rstrVerb == "disable")
        {
            m_pLine->SetEnableA(rstrVerb == "enable", bForced);
        }
        else if (rstrVerb == "set" || rstrVerb == "unset")
        {
            // Only the word after "set" is read, so each setting needs its own event. The cast
            // gives both branches the type void.
            rstrVerb == "set" ? Set(rWords[1]) : static_cast<void>(m_mapSettings.erase(rWords[1]));
        }
        else if (rstrVerb == "stop")
        {
            m_pLine->Terminate();
        }
        else
        {
            // A misspelt word fails the test instead of passing unnoticed.
            EXPECT_TRUE(Do(rWords)) << rstrVerb;
        }
    }

    // "A calls to=9_555 name=Ann": '_' stands for a comma. With "gone" it has given up before the line hears of it.
    void Call(const Words& rWords)
    {
        // The call comes from 555 to an empty number unless the words say otherwise. A key that is
        // neither "to" nor in this map makes at() throw.
        const std::map<std::string, unsigned> mapTypes{
            {"from", uCP_E164}, {"name", uCP_NAME}, {"pi", uCP_PI}, {"dr", uCP_DR}};
        CCallProperties calling, called;
        calling.SetPropertyStr(uCP_E164, "555");
        called.SetPropertyStr(uCP_E164, "");
        for (size_t uWord = 2; uWord < rWords.size(); ++uWord)
        {
            Words parts = Split(rWords[uWord], '=');
            std::ranges::replace(parts.back(), '_', ',');
            // Passes over words such as "gone" and "group", and also "to=", since Split drops the
            // empty part behind the sign.
            if (parts.size() == 2)
            {
                parts[0] == "to" ? called.SetPropertyStr(uCP_E164, parts[1].c_str())
                                 : calling.SetPropertyStr(mapTypes.at(parts[0]), parts[1].c_str());
            }
        }
        {
            // Held only while the call is built. LetGo takes the lock itself, and the line hears
            // of the call with no lock held here.
            const CCallTableLock table(m_table);
            CCall& rCall = *table->CreateCall(m_gateway, calling, called);
            rCall.GetDstCallPeer()->SetInterfaceId(m_id);
            rCall.GetDstCallPeer()->m_uCallGroupId = rWords.back() == "group";
            m_vecFarEnds.push_back({rCall.GetDstCallId(), rCall.GetSrcCallId(), SFarEnd::eCALLING});
        }
        if (rWords.back() == "gone")
        {
            // The line is then told of a call whose far leg has already been released.
            LetGo(m_vecFarEnds.back());
        }
        m_pLineCalls->CallSetup(m_vecFarEnds.back().m_uLinesId);
    }

    void DoAtFarEnd(SFarEnd& rstFar, const Words& rWords)
    {
        const std::string& rstrVerb = rWords[1];
        // Copied because the line may set up a call when it is told something, and the growing
        // vector can move rstFar. Below, rstFar is therefore used only before the line is called.
        const unsigned uId = rstFar.m_uLinesId;
        if (rstrVerb == "rings")
        {
            m_pLineCalls->CallProgress(uId, std::make_unique<CCallProgressInfoRinging>(false, false));
        }
        else if (rstrVerb == "progresses")
        {
            m_pLineCalls->CallProgress(uId, std::make_unique<CCallProgressInfoProgressing>(rWords.back() != "mutely"));
        }
        else if (rstrVerb == "answers")
        {
            rstFar.m_eState = SFarEnd::eCONNECTED;
            m_pLineCalls->CallConnect(uId, nullptr);
        }
        else if (rstrVerb == "leaves") // For another member of the ring group; the release is still on its way.
        {
            const CCallTableLock table(m_table);
            CCall& rCall = *table->GetCall(uId);
            // Puts in a new destination and clears all others, the line's leg among them. The far
            // end's state is left as it is, so "releases" can still follow.
            rCall.ClearAllOtherDst(rCall.InsertDst(nullptr)->GetCallId());
        }
        else if (rstrVerb == "releases")
        {
            // The far leg is released in the table before the line is told, with cause 16 for
            // "releases 16" or normal clearing when no number is given.
            LetGo(rstFar);
            m_pLineCalls->CallRelease(uId, rWords.size() > 2 ? std::stoul(rWords[2]) : +uCAUSE_NORMAL_CLEARING,
                                      nullptr);
        }
        else
        {
            m_pLineCalls->CallMessage(uId, MakeMessage(rstFar, rstrVerb, rWords.back()));
        }
    }

    static std::unique_ptr<ICallMessageInfo> MakeMessage(SFarEnd& rstFar, const std::string& rstrVerb,
                                                         std::string strText)
    {
        std::ranges::replace(strText, '_', ',');
        CCallProperties target;
        target.SetPropertyStr(uCP_E164, strText.c_str());
        const bool bOk = rstrVerb == "agrees";

        // All messages are built and the one asked for is moved out. The text is the last word of
        // the event, so for "holds" it is the verb itself and is not used.
        std::map<std::string, std::unique_ptr<ICallMessageInfo>> mapMessages;
        mapMessages["holds"] = std::make_unique<CCallMessageInfoHold>();
        mapMessages["resumes"] = std::make_unique<CCallMessageInfoResume>();
        mapMessages["flashes"] = std::make_unique<CCallMessageInfoHookFlash>();
        mapMessages["sends"] = std::make_unique<CCallMessageInfoDtmf>(strText.c_str());
        mapMessages["transfers"] = std::make_unique<CCallMessageInfoTransfereeTransferRequest>(target);
        mapMessages["is-transferred"] = std::make_unique<CCallMessageInfoTransferorTransferResult>(true);
        mapMessages["announces"] = std::make_unique<CCallMessageInfoCallWaitingTonePlay>(strText.c_str(), "");
        mapMessages["unannounces"] = std::make_unique<CCallMessageInfoCallWaitingToneStop>();
        if (!bOk && rstrVerb != "refuses")
        {
            return std::move(mapMessages.at(rstrVerb));
        }
        // Reading the question also clears it, so one question gets one answer.
        switch (std::exchange(rstFar.m_eAsked, {}))
        {
        case ICallMessageInfo::eHOLD:
            return std::make_unique<CCallMessageInfoHoldResult>(bOk);
        case ICallMessageInfo::eRESUME:
            return std::make_unique<CCallMessageInfoResumeResult>(bOk);
        case ICallMessageInfo::eTRANSFEROR_TRANSFER_REQUEST:
            return std::make_unique<CCallMessageInfoTransferorTransferResult>(bOk);
        // Comes here for a conference command, and also when nothing was asked.
        default:
            return std::make_unique<CCallMessageInfoConferenceCommandResult>(bOk);
        }
    }

    std::string ToText(const ICallMessageInfo& rInfo)
    {
        if (const auto* pDtmf = CallInfoAs<CCallMessageInfoDtmf>(&rInfo))
        {
            return std::string("digit ") + pDtmf->GetDtmf().CStr();
        }
        if (const auto* pTransfer = CallInfoAs<CCallMessageInfoTransferorTransferRequest>(&rInfo))
        {
            // The target is named by the far end's own leg, not the line's. For a blind transfer
            // there may be no such entry, so the iterator is used only in the other case.
            const auto it = std::ranges::find(m_vecFarEnds, pTransfer->GetTargetCallId(), &SFarEnd::m_uOwnId);
            return "transfer to " + (pTransfer->IsBlindTransfer() ? pTransfer->GetTargetUrl().CStr() : Name(*it));
        }
        if (const auto* pCommand = CallInfoAs<CCallMessageInfoConferenceCommandRequest>(&rInfo))
        {
            // Indexed by the command; the second one on channel 3 reads "mixed on 3".
            const char* const apszCOMMANDS[] = {"alone on ", "mixed on ", "quiet on "};
            return apszCOMMANDS[pCommand->GetCommand()] + std::to_string(pCommand->GetChannelId());
        }
        using enum ICallMessageInfo::EType;
        const std::map<int, std::string> mapNames{
            {eHOLD, "hold"}, {eRESUME, "resume"}, {eHOOK_FLASH, "flash"}, {eTRANSFEREE_TRANSFER_REJECT, "no transfer"}};
        // A kind of message without a name here makes at() throw, so it cannot go by unseen.
        return mapNames.at(rInfo.GetType());
    }

    // Plays the routing of a call that the line sets up: the far leg is given to the gateway and
    // becomes a new far end. The note reads like "A setup 21 from 555".
    void OnSetup(unsigned uCallId)
    {
        const CCallTableLock table(m_table);
        CCall& rCall = *table->GetCall(uCallId);
        CCallPeer& rFar = *rCall.GetDstCallPeer();
        std::string strCalled = Number(rFar.GetProperties());
        // Must be asked before the leg is given to the gateway below, after which the comparison
        // would always hold.
        if (rFar.GetProperties().GetInt(uCP_EXT_CONF_FLAG) == 1 && rFar.GetInterfaceId() == m_gateway)
        {
            strCalled = "server";
            rFar.GetProperties().SetPropertyStr(uCP_EXT_CONF_SERVER_URI, "sip:room");
        }
        rFar.SetInterfaceId(m_gateway);
        rFar.AddReference(m_gateway);
        // Added before Tell, which looks up the name by this id.
        m_vecFarEnds.push_back({uCallId, rFar.GetCallId(), SFarEnd::eCALLED});
        Tell(uCallId, "setup " + strCalled + " from " + Number(rCall.GetSrcCallPeer()->GetProperties()));
    }

    void OnRelease(unsigned uCallId, unsigned uCause, const ICallReleaseInfo* pInfo)
    {
        // Release information that is not a forward is told as a transfer; a forward names its
        // target and reason instead.
        std::string strHow = pInfo != nullptr ? " transferred" : "";
        if (const auto* pForward = CallInfoAs<CCallReleaseInfoForward>(pInfo))
        {
            strHow = " to " + Number(pForward->GetDstProperties()) + " as " +
                     pForward->GetDstProperties().GetStr(uCP_LAST_DIV_REASON).CStr();
        }
        // The far end is gone in either case, but the release is noted only if the table answers
        // true for it.
        if (LetGo(Find(uCallId)))
        {
            Tell(uCallId, "release " + std::to_string(uCause) + strHow);
        }
    }

    // The lock is a temporary and lasts just for this one statement.
    bool LetGo(SFarEnd& rstFar)
    {
        rstFar.m_eState = SFarEnd::eGONE;
        return CCallTableLock(m_table)->ReleaseCall(m_gateway, rstFar.m_uOwnId);
    }
    SFarEnd& Find(unsigned uCallId)
    {
        // For an unknown id, find gives the end, the index equals the size and at() throws.
        return m_vecFarEnds.at(std::ranges::find(m_vecFarEnds, uCallId, &SFarEnd::m_uLinesId) - m_vecFarEnds.begin());
    }
    // Works out the letter from the place in the vector, so it must be given the element itself
    // and never a copy.
    std::string Name(const SFarEnd& rstFar) const { return {static_cast<char>('A' + (&rstFar - m_vecFarEnds.data()))}; }
    void Tell(unsigned uCallId, const std::string& rstrWhat)
    {
        Note(Name(Find(uCallId)) + ' ' + std::string(Trim(rstrWhat)));
    }

    // Asking for a second channel while one is held fails the test. With "full" set the answer is
    // false and nothing is noted, as the state does not change.
    bool ReserveChannel(unsigned, bool) override
    {
        EXPECT_FALSE(m_bChannel);
        NoteChange(m_bChannel, !Has("full"), "channel", "");
        return m_bChannel;
    }
    void FreeChannel(unsigned) override { NoteChange(m_bChannel, false, "", "no channel"); }
    void StartToneA(unsigned, CToneProfile::EEndPointTone eTone, bool bToLine, bool) override
    {
        NoteSound(bToLine ? std::string("tone ") + CToneProfile::GetToneName(eTone) : "tone for the far end");
    }
    void StopToneA(unsigned) override { NoteChange(m_bSound, false, "", "silence"); }
    void DialDtmfStringA(unsigned, const char* pszDigits, unsigned, unsigned, unsigned) override
    {
        Note(std::string("dial ") + pszDigits);
    }
    void StopDialDtmfStringA(unsigned) override { Note("stop dialling"); }
    void StartMusicOnHoldA(unsigned) override { Note("music"); }
    void StopMusicOnHoldA(unsigned) override { Note("no music"); }

    void SetLineInUseA(const CCallInterfaceId&, bool bInUse) override { NoteIfWatched(bInUse ? "in use" : "unused"); }
    void SetLineReadyA(const CCallInterfaceId&, bool) override {}

    unsigned GetTimeout(const CCallInterfaceId&, ETimeout eTimeout) override
    {
        // Without "no-answer-ms" the first is 0. The hour outlasts the 300 seconds of ComeToRest,
        // so those timeouts do not end a call there.
        return eTimeout == eTIMEOUT_FORWARD_NO_ANSWER ? Get("no-answer-ms")
               : eTimeout <= eTIMEOUT_INTER_DTMF      ? 3'600'000
                                                      : 0;
    }
    bool IsServiceEnabled(const CCallInterfaceId&, EService eService) override
    {
        // Indexed by the service, so the order must follow EService. Two services share the
        // setting "hotline".
        static constexpr const char* apszNAMES[] = {
            "forward",    "forward-no-answer", "forward-busy",     "auto-call", "hold",        "waiting",   "second",
            "blind",      "attended",          "conference",       "server",    "flash-relay", "direct",    "music",
            "reactivate", "sound-is-busy",     "sound-is-ringing", "hotline",   "hotline",     "on-release"};
        return Has(apszNAMES[eService]);
    }
    void GetServiceTarget(const CCallInterfaceId&, EService eService, CCallProperties& rTarget) override
    {
        // Service 3 has the target 703, so a script shows by the number which service placed the
        // call.
        rTarget.SetPropertyStr(uCP_E164, ("70" + std::to_string(eService)).c_str());
    }
    static CDigitMap Map(const char* pszMap)
    {
        CDigitMap map;
        map.Set(pszMap);
        return map;
    }
    void GetAllowedCallRules(const CCallInterfaceId&, std::vector<SAllowedCallRule>& rvecRules) override
    {
        // The maps begin with 2 to 8, with 9 and with 1, so a number can match only one of them.
        rvecRules = {{Map("[2-8]x"), "x", "", false}, {Map("911"), "x", "", true}, {Map("1x.#"), "x{#}", "", false}};
    }
    void GetRefuseCallRules(const CCallInterfaceId&, std::vector<SRefuseCallRule>&) override {}
    void GetVoiceInfoRules(const CCallInterfaceId&, std::vector<SVoiceInfoRule>& rvecRules) override
    {
        // Has counts as 1 or 0, so an empty vector ends up with one rule or with none.
        rvecRules.resize(Has("voice-info"), {Map("*#*0"), "1"});
    }
    // The code for a rule is '*' and its number in two digits.
    void GetConfigRules(const CCallInterfaceId& rId, std::vector<SConfigRule>& rvecRules) override
    {
        for (unsigned uType = 0; uType < eCONFIG_NONE; ++uType)
        {
            GetConfigRule(rId, static_cast<EConfigRuleType>(uType), rvecRules.emplace_back());
        }
    }
    bool GetConfigRule(const CCallInterfaceId&, EConfigRuleType eType, SConfigRule& rRule) override
    {
        // Type 7 has the code *07 and type 12 has *12; with equal lengths no code is the beginning
        // of another.
        rRule = {Map(((eType < 10 ? "*0" : "*") + std::to_string(eType)).c_str()), eType};
        return true;
    }
    bool IsEmergencyCallWithoutServices() override { return Has("bare-emergency"); }

    // Static because the factory that creates the call manager has no way to hand it a bench.
    static inline CLineBench* ms_pBench = nullptr;

    // The interface that holds the far legs, kept apart from m_id so that the table can tell the
    // two sides of a call.
    const CCallInterfaceId m_gateway{"default", CCallInterfaceId::nINT_TYPE_SIP};
    SAssertFailHandler m_stFormerHandler;
    std::map<std::string, unsigned> m_mapSettings;
    std::map<unsigned, uint64_t> m_mapTimers; // When each is due.
    uint64_t m_uNow = 0;
    CCallTable m_table;
    std::vector<SFarEnd> m_vecFarEnds;
    std::string m_strDone;
    bool m_bChannel = false;
    bool m_bSound = false;
    // These three point to the same line and are null until Activate.
    IAnalogInterface* m_pLine = nullptr;
    ICallInterface* m_pLineCalls = nullptr;
    ITimerServiceMgr* m_pLineTimers = nullptr;
    // Declared last and therefore destroyed first, before the members that its deeds work on.
    CRunner m_runner{"FxsInterface"};
};

// A row of a table of scripts.
struct SLineScript
{
    const char* m_pszName;
    const char* m_pszSettings;
    std::string m_strScript;

    // Becomes part of the test's name, so names must be unique within a table and hold only
    // letters, digits and underscores.
    static std::string GetName(const testing::TestParamInfo<SLineScript>& rInfo) { return rInfo.param.m_pszName; }
    // GoogleTest finds this by the argument's type and would otherwise print the bytes of the
    // struct.
    friend void PrintTo(const SLineScript& rstScript, std::ostream* pOut) { *pOut << rstScript.m_pszName; }
};

} // namespace JxTech
