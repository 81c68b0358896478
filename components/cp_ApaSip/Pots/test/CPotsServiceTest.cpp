/*
 * Runs the real "Pots" service beside "EpAdm", "EpServ", "TelIf" and the Mipt service on a played
 * board, with fake lines below it. CTelephone and CNetworkLine are registered under the ids from
 * which the service creates its lines; they write what they are told into a shared diary and keep
 * what Initialize gave them. The tests work from both ends: they change settings with Script and
 * read the diary with Told, or call the service through a line's m_pMgr and m_pProvision and look
 * at the outcome. Told lets posted work settle before it reads.
 */
#include "Pots/CPotsService.h"

#include "DcmCore/IDcmCtrl.h"
#include "EpAdm/CEpAdmService.h"
#include "EpServ/CEpServService.h"
#include "LineEngine/CLineEngine.h"
#include "Mipt/CMiptService.h"
#include "NetLink/CNetLinkManager.h"
#include "Pots/CFxsBypass.h"
#include "Pots/CPotsProvisionSupplier.h"
#include "ServiceBed/CServiceBed.h"
#include "TelIf/CMwiCtrl.h"
#include "TelIf/CTelIfService.h"
#include "platform/played/CPlayedBoard.h"
#include "platform/testing/COwnNetwork.h"

namespace JxTech
{

namespace
{

using IServices = ICallServicesProvision;

const COwnNetwork ms_network; // Only root may listen to the machine's routers.
CDiary ms_diary;

// Call control that writes down what it is told, and shows the test what it was given.
template <class TInterface, class TCtrl, class TProvision, class TMgr>
class CFakeLine : public TInterface, public CEComDelegatingUnknown
{
public:
    struct SGiven : SAnalogLine
    {
        TProvision* m_pProvision;
        TMgr* m_pMgr;
    };
    // Separate for telephones and network lines, as each set of template arguments has its own
    // static. Entries outlive the line objects: after a restart, Initialize overwrites the entry
    // of the same name, and references to it stay valid.
    static inline std::map<std::string, SGiven> ms_mapGiven;

    explicit CFakeLine(IEComUnknown* pOuter) : CEComDelegatingUnknown(pOuter) {}
    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<TInterface>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }

    void Initialize(const SAnalogLine& rstLine, TCtrl*, TProvision* pProvision, TMgr* pMgr) override
    {
        ms_mapGiven[m_strName = rstLine.m_id.GetName()] = {rstLine, pProvision, pMgr};
    }
    void Activate(IEComUnknown*) override {}
    void Terminate() override { Write("ends"); }
    void SetEnableA(bool bEnable, bool) override { Write(bEnable ? "on" : "off"); }
    // An exclamation mark tells a forced lock from a plain one.
    void SetLockA(bool bLock, bool bForced) override { Write(!bLock ? "open" : bForced ? "locked!" : "locked"); }

protected:
    void Write(const std::string& rstrWhat) const { ms_diary.Write(m_strName + ' ' + rstrWhat); }

private:
    std::string m_strName;
};

struct CTelephone : CFakeLine<IFxsInterface, IPotsCtrl, IFxsProvision, IFxsInterfaceMgr>
{
    using CFakeLine::CFakeLine;
    void SetMessageIsWaitingA(bool bWaiting) override { Write(bWaiting ? "lamp on" : "lamp off"); }
    void ExecuteCallCompletionA(unsigned, const CCallProperties&) override { Write("recalls"); }
    void PollCallCompletionA(unsigned, const CCallProperties&) override { Write("polls"); }
    void CancelCallCompletionA(unsigned) override { Write("cancels"); }
    IPotsMgr* GetPotsMgr() override { return nullptr; }
    unsigned GetChannelId() override { return 0; }
};

struct CNetworkLine : CFakeLine<IFxoInterface, IPstnCtrl, IFxoProvision, IFxoInterfaceMgr>
{
    using CFakeLine::CFakeLine;
    IPstnMgr* GetPstnMgr() override { return nullptr; }
};

// The phones Port1 and Port2, and the network line Port3, which shares a relay with Port1.
class CPotsTest : public testing::Test, protected CServiceBed
{
protected:
    CPotsTest()
    {
        // The board files are finished before m_played is made. Port1 and Port3 name the same
        // relay device, which makes them share it.
        const std::string strRelay = "bypass[0].device=/dev/relay\n";
        m_board.Write("/dev/relay", "state=off\ninuse=no\n");
        m_board.Write("/dev/fxx/line-0", m_board.Read("/dev/fxx/line-0") + strRelay);
        // Overwrites the first eight characters of the file, so the type has to be its first
        // entry.
        m_board.Write("/dev/fxx/line-2", m_board.Read("/dev/fxx/line-2").replace(0, 8, "type=fxo") + strRelay);
        m_played.emplace();
        for (const char cLine : {'0', '1', '2'})
        {
            // '0' + 1 is an int; the cast turns it back into the character '1', which gives Port1
            // for line-0.
            CHardwareInfo::Instance()->AddLine(CString("Port") + char(cLine + 1), CString("/dev/fxx/line-") + cLine, "",
                                               0);
        }

        CMwiCtrl::InitializeCMwiCtrl();
        CFxsBypass::InitializeCFxsBypass();
        // Has to precede Start: the service creates its lines by these ids and asserts when a
        // class is missing.
        RegisterECom(IFxsInterface::ms_clsid, CreateEComObject<CTelephone>);
        RegisterECom(IFxoInterface::ms_clsid, CreateEComObject<CNetworkLine>);
        Start("Pots", [this](CComponent& rComponent) {
            rComponent.m_pPotsCallCompletionCtrl = m_pPots = rComponent.Create<CPotsService>();
            rComponent.m_pEpAdmService = m_pEpAdm = rComponent.Create<CEpAdmService>();
            rComponent.m_pEpServService = rComponent.Create<CEpServService>();
            rComponent.m_pMiptService = rComponent.Create<CMiptService>();
            rComponent.m_pTelIfService = m_pTelIf = rComponent.Create<CTelIfService>();
        });
        // Throws away what the lines were told during the start, so a test begins with an empty
        // diary.
        Told();
    }
    ~CPotsTest() override
    {
        Stop();
        UnregisterECom(IFxoInterface::ms_clsid);
        UnregisterECom(IFxsInterface::ms_clsid);
        CFxsBypass::FinalizeCFxsBypass();
        CMwiCtrl::FinalizeCMwiCtrl();
    }

    std::string Told()
    {
        Settle();
        return ms_diary.Take();
    }

    std::optional<CPlayedBoard> m_played;
    CPotsService* m_pPots = nullptr;
    CEpAdmService* m_pEpAdm = nullptr;
    CTelIfService* m_pTelIf = nullptr;
    // Bound before the body of the constructor runs, which creates the entries if need be; the
    // lines fill them during Start and again after a restart.
    CTelephone::SGiven& m_rPort1 = CTelephone::ms_mapGiven["Port1"];
    CTelephone::SGiven& m_rPort2 = CTelephone::ms_mapGiven["Port2"];
    CNetworkLine::SGiven& m_rPort3 = CNetworkLine::ms_mapGiven["Port3"];
};

} // namespace

TEST_F(CPotsTest, PassesLocksOnAndBringsNewLinesUpToDate)
{
    Script("EpAdm.Endpoint[EpId=Port3].ForceLock=ForceLock\nEpAdm.Endpoint[EpId=Port2].Lock=Lock");
    EXPECT_EQ(Told(), "Port3 locked!, Port2 locked");

    StopService("Pots");
    // No line exists now, so the diary gets just the three endings; "EpAdm" keeps the change for
    // the next lines.
    Script("EpAdm.Endpoint[EpId=Port2].Unlock=Unlock");
    EXPECT_EQ(Told(), "Port1 ends, Port2 ends, Port3 ends");
    StartService("Pots");
    // Port2 shows the change made during the stop. Port3 is still locked, but the lock no longer
    // comes as a forced one.
    EXPECT_EQ(Told(), "Port1 on, Port2 on, Port3 on, Port1 open, Port2 open, Port3 locked");
}

TEST_F(CPotsTest, ShowsWhatTheLinesReport)
{
    // With no registration fault, OpState below follows the link alone.
    m_pEpAdm->RegistrationFaultA("Port3", false);
    const std::string strLink = "Pots.FxoLinkState\nEpAdm.Endpoint[EpId=Port3].OpState";
    EXPECT_EQ(Script(strLink), "Port3|Unknown; Disable");
    m_rPort1.m_pMgr->SetLineStateA(m_rPort1.m_id, IFxsInterfaceMgr::eLINE_BYPASS);
    m_rPort3.m_pMgr->SetLineStateA(m_rPort3.m_id, IFxoInterfaceMgr::eLINE_IN_USE);
    EXPECT_EQ(Script("Pots.Line"), "Port1|Fxs|Bypass;Port2|Fxs|Down;Port3|Fxo|InUse;");

    // The order matters: unknown follows up and leaves the endpoint enabled, whereas at the
    // beginning unknown went with Disable, as no link had been reported yet.
    for (const auto& [eStatus, pszShown] : {std::pair{IFxoInterfaceMgr::eLINK_UP, "Port3|Up; Enable"},
                                            {IFxoInterfaceMgr::eLINK_UNKNOWN, "Port3|Unknown; Enable"},
                                            {IFxoInterfaceMgr::eLINK_DOWN, "Port3|Down; Disable"}})
    {
        m_rPort3.m_pMgr->SetLinkStatusA(m_rPort3.m_id, eStatus);
        Settle();
        EXPECT_EQ(Script(strLink), pszShown);
    }
}

TEST_F(CPotsTest, CarriesWhatAUserDialsToTheEndpointServices)
{
    CCallProperties target;
    target.SetPropertyStr(uCP_E164, "102");
    m_rPort2.m_pMgr->ActivateForwardA(m_rPort2.m_id, IEpServProvision::eFORWARD_ON_BUSY, target);
    // The kind eCC_KIND_NO_REPLY is shown as Ccnr. The entry gets the number 1, by which the calls
    // below name it.
    m_rPort2.m_pMgr->AddCallCompletionA({m_rPort2.m_id, {}, {"default", CCallInterfaceId::nINT_TYPE_SIP}, {}, target},
                                        eCC_KIND_NO_REPLY);
    const std::string strState =
        "EpServ.ForwardOnBusyConfig[EpId=Port2].ForwardingAddress\nEpServ.CallCompletionConfig";
    EXPECT_EQ(Script(strState), "102 1|Port2|Ccnr|102|Unknown;");

    // Called on the service's thread, since the method reads the map of telephones without
    // posting.
    OnServiceThread([&] { m_pPots->ExecuteCallCompletionA(1, m_rPort2.m_id, target); });
    EXPECT_EQ(Told(), "Port2 recalls");
    m_rPort2.m_pMgr->DeactivateForwardA(m_rPort2.m_id, IEpServProvision::eFORWARD_ON_BUSY);
    m_rPort2.m_pMgr->CallCompletionResultA(m_rPort2.m_id, 1, eCC_END_COMPLETED);
    EXPECT_EQ(Script(strState), "");
}

TEST_F(CPotsTest, ShowsWaitingMessagesAsEachLineIsSet)
{
    CEComPtr<IMwiCtrl> spMwi;
    spMwi.CreateInstance(CLSID_CMwiCtrl);
    spMwi->SetMwiUser("Port2", "bob", true);
    // True as Port2 shows the messages of bob; once the default is Disabled, the same kind of call
    // returns false.
    EXPECT_TRUE(spMwi->UpdateMwiState("bob", IMwiCtrl::eMESSAGES_WAITING));
    EXPECT_EQ(Told(), "Port2 lamp on");

    // Port1 gets a setting of its own and Port2 falls back on the default. Port1 therefore has the
    // tone but no visual sign, and Port2 does not have the tone.
    Script("Pots.FxsSpecificMessageWaitingIndicator[Id=Port1].Activation=Tone\nPots.FxsSpecificMessageWaitingIndicator["
           "Id=Port1].EnableConfig=Enable\nPots.FxsDefaultMessageWaitingIndicatorActivation=Disabled");
    EXPECT_FALSE(spMwi->UpdateMwiState("bob", IMwiCtrl::eNO_MESSAGE_WAITING));
    EXPECT_TRUE(m_rPort1.m_pProvision->IsFxsFeatureEnabled(m_rPort1.m_id, IFxsProvision::eFEATURE_MWI_TONE));
    EXPECT_FALSE(m_rPort1.m_pProvision->IsFxsFeatureEnabled(m_rPort1.m_id, IFxsProvision::eFEATURE_MWI_VISUAL));
    EXPECT_FALSE(m_rPort2.m_pProvision->IsFxsFeatureEnabled(m_rPort2.m_id, IFxsProvision::eFEATURE_MWI_TONE));
}

TEST_F(CPotsTest, GivesARelayOnlyToThoseWhoMayUseIt)
{
    EXPECT_TRUE(m_rPort1.m_pBypass != nullptr && m_rPort1.m_pBypass == m_rPort3.m_pBypass &&
                m_rPort2.m_pBypass == nullptr);
    Script("Pots.FxsBypass[Id=Port1].ActivationDtmfMap=\"*99\"");
    const auto codes = [](const SAnalogLine& rstLine) {
        std::vector<IServices::SConfigRule> vecRules;
        rstLine.m_pCallServicesProvision->GetConfigRules(rstLine.m_id, vecRules);
        return std::ranges::count(vecRules, IServices::eCONFIG_ACTIVATE_BYPASS, &IServices::SConfigRule::m_eType);
    };
    // Port3 shares the relay but gets no code: the map belongs to the telephone.
    EXPECT_EQ(std::tuple(codes(m_rPort1), codes(m_rPort2), codes(m_rPort3)), std::tuple(1, 0, 0));

    // The first answer is given before the change, the second after it: PowerOff waits for a
    // restart.
    EXPECT_EQ(Script("Pots.NeedRestartInfo\nPots.FxsBypass[Id=Port1].Activation=PowerOff\nPots.NeedRestartInfo"),
              "No Yes");
    m_board.Write("/dev/relay", "state=on\ninuse=no\n"); // As a telephone leaves it when it stops.
    Restart("Pots");
    // Port1 is no longer given the relay, Port3 still is, and StartTelephone has switched it off.
    EXPECT_TRUE(m_rPort1.m_pBypass == nullptr && m_rPort3.m_pBypass != nullptr);
    EXPECT_TRUE(m_board.Read("/dev/relay").starts_with("state=off"));
}

TEST_F(CPotsTest, LeavesTheNetworkLineToItsTelephoneWhenItStopsInACall)
{
    {
        // The scope gives both pointers back before the stop, so the test itself does not keep the
        // relay alive.
        CEComPtr<IFxoBypassCtrl> spNetworkLine;
        spNetworkLine.QueryFrom(m_rPort3.m_pBypass);
        // An unavailable port stands for a call, so the activation asked for next is delayed and
        // the service takes the longer way to stop, with its timer.
        spNetworkLine->SetPortAvailable(false);
        CEComPtr<IFxsBypassCtrl> spTelephone;
        spTelephone.QueryFrom(m_rPort1.m_pBypass);
        spTelephone->ActivateBypass(true); // As it does when it stops.
    }
    StopService("Pots");
    EXPECT_TRUE(m_board.Read("/dev/relay").starts_with("state=on"));
}

TEST_F(CPotsTest, SpellsTheAddressesOfTheUnit)
{
    // Without a listener it answers nothing.
    CVornRegistry::Instance()->RegisterCtrlInterface("Dcm/IDcmCtrl", std::make_shared<CDcmCtrlSerializer>());
    CNetLinkManager& rNetworks = *CNetLinkManager::Instance();
    // The loopback address B must not be spoken; A and C appear in the text, with dots for colons
    // and two blanks between them.
    rNetworks.AddNetworkInfo("A", CSocketAddr("192.168.0.10"), 24, 2);
    rNetworks.AddNetworkInfo("B", CSocketAddr("127.0.0.1"), 8, 2);
    rNetworks.AddNetworkInfo("C", CSocketAddr("2001:db8::1"), 64, 2);

    std::vector<IServices::SVoiceInfoRule> vecRules;
    m_rPort1.m_pCallServicesProvision->GetVoiceInfoRules(m_rPort1.m_id, vecRules);
    // Both calls fill the same vector, so the two rules expected below are counted after a call
    // with None too.
    Script("Pots.VocalUnitInformation=None");
    m_rPort1.m_pCallServicesProvision->GetVoiceInfoRules(m_rPort1.m_id, vecRules);
    // Comes before the assertions, because ASSERT_EQ leaves the test at once when it fails.
    CVornRegistry::Instance()->UnregisterCtrlInterface("Dcm/IDcmCtrl");

    unsigned uPattern = 0;
    ASSERT_EQ(vecRules.size(), 2u);
    EXPECT_EQ(vecRules[0].m_digitMap.Apply("*#*0", uPattern), eDIGIT_MAP_QUALIFIED);
    EXPECT_STREQ(vecRules[0].m_strText.CStr(), "192.168.0.10  2001.db8..1");
}

TEST_F(CPotsTest, AnswersTheLinesInMilliseconds)
{
    Script(R"(Pots.FxsDisconnectDelay=3
              Pots.DtmfMapDigitDetection=WhenReleased
              Pots.FxoFeocOnSilenceDetectionMode=InbountAndOutboundSilent
              Pots.FxoAnsweringDelay[Id=Port3].WaitForCalleeToAnswer=Enable)");
    std::vector<unsigned> vecMs;
    // Walks the enumeration from 0 to eTIMEOUT_AUTO_CANCEL, which gives four answers; the first is
    // the delay of 3 s set above, in ms.
    for (unsigned u = 0; u <= IFxsProvision::eTIMEOUT_AUTO_CANCEL; ++u)
    {
        vecMs.push_back(m_rPort1.m_pProvision->GetFxsTimeoutMs(m_rPort1.m_id, IFxsProvision::ETimeout{u}));
    }
    EXPECT_EQ(vecMs, (std::vector<unsigned>{3000, 32000, 1000, 180000}));
    EXPECT_EQ(m_rPort1.m_pProvision->GetLineSupervisionMode(), IFxsProvision::eSUPERVISION_DROP_ON_DISCONNECT);
    EXPECT_TRUE(m_rPort1.m_pCallServicesProvision->IsServiceEnabled(m_rPort1.m_id, IServices::eSERVICE_NONE));

    const auto fxoMs = [this](IFxoProvision::ETimeout eTimeout) {
        return m_rPort3.m_pProvision->GetFxoTimeoutMs(m_rPort3.m_id, eTimeout);
    };
    EXPECT_EQ(fxoMs(IFxoProvision::eTIMEOUT_END_ON_CALL_FAILURE), 30000u);
    EXPECT_EQ(fxoMs(IFxoProvision::eTIMEOUT_BEFORE_ANSWERING), 8000u);
    EXPECT_EQ(fxoMs(IFxoProvision::eTIMEOUT_BLOCKING_THIRD), 0u);
    EXPECT_EQ(m_rPort3.m_pProvision->GetSilenceDetectionMode(), IFxoProvision::eSILENCE_BOTH);
    EXPECT_EQ(m_rPort3.m_pProvision->GetIncomingCallNotAllowedBehavior(m_rPort3.m_id),
              IFxoProvision::eNOT_ALLOWED_PLAY_CONGESTION_TONE);

    // Waiting for the callee is already enabled, but it has no effect until an automatic call is
    // set up as well.
    EXPECT_FALSE(m_rPort3.m_pProvision->IsFxoFeatureEnabled(m_rPort3.m_id, IFxoProvision::eFEATURE_WAIT_FOR_CALLEE));
    Script("EpServ.DefaultAutoCallEnable=Enable\nEpServ.DefaultAutoCallTargetAddress=1");
    EXPECT_TRUE(m_rPort3.m_pProvision->IsFxoFeatureEnabled(m_rPort3.m_id, IFxoProvision::eFEATURE_WAIT_FOR_CALLEE));
}

TEST_F(CPotsTest, SetsTheLineEngineWhenItStarts)
{
    const auto read = [this] {
        m_pTelIf->GetLineEngine()->RefreshLineSettingsS();
        const CLineEngineProvision::SLineSettings stLines = m_pTelIf->GetLineEngineProvision()->GetLineSettings();
        return std::tuple<int, int, int>(stLines.m_uLoopCurrentMa, stLines.m_stFlash.m_uMinMs,
                                         stLines.m_stFlash.m_uMaxMs);
    };
    const auto ofCountry = read();
    EXPECT_EQ(Script("Pots.FxsCountryCustomizationOverride=Enable\nPots.FxsCountryCustomizationLoopCurrent=21\nPots."
                     "FxsCountryCustomizationFlashHookDetectionRange=\"50-400\""),
              "");
    // New values do not reach the running engine; the restart brings them.
    EXPECT_EQ(read(), ofCountry);
    Restart("Pots");
    EXPECT_EQ(read(), std::tuple(21, 50, 400));
    // The values stay set, but without the override the next start goes back to those of the
    // country.
    Script("Pots.FxsCountryCustomizationOverride=Disable");
    Restart("Pots");
    EXPECT_EQ(read(), ofCountry);
}

TEST_F(CPotsTest, RefusesWhatTheLinesCannotDo)
{
    // The range 5-1200 is well formed but exceeds the limits, 900-100 runs backwards, and Port2
    // has no relay and so no such row.
    for (const auto& [pszSetting, pszReply] :
         {std::pair{"FxsCountryCustomizationFlashHookDetectionRange=\"5-1200\"", "CsbErrRange"},
          {"FxsCountryCustomizationFlashHookDetectionRange=\"900-100\"", "CsbErrSyntax"},
          {"FxoFeocToneCustomCadence=\"300;200\"", "CsbErrRange"},
          {"FxsBypass[Id=Port1].ActivationDtmfMap=\"[1\"", "CsbErrSyntax"},
          {"FxsBypass[Id=Port2].ActivationDtmfMap=1", "CsbErrNotFound"},
          {"FxsDefaultVisualMessageWaitingIndicatorType=FskAndVoltage",
           "UnsupportedVisualMessageWaitingIndicatorType"}})
    {
        EXPECT_EQ(Script(std::string("Pots.") + pszSetting), pszReply) << pszSetting;
    }
    // A refused value leaves nothing to restart for.
    EXPECT_EQ(Script("Pots.NeedRestartInfo"), "No");
}

TEST(CPotsProvisionSupplier, ReadsTheCadenceOfATone)
{
    using CCadence = CPotsProvisionSupplier::CCadence;
    // 65836 is 65536 + 300 and would pass as 300 if it were cut to 16 bits before the check. The
    // comma after the 6 opens a seventh entry, one more than fits. Times left out are zero.
    const std::pair<const char*, std::optional<CCadence>> aCASES[] = {
        {"", CCadence{200}},
        {"100", CCadence{200}},
        {"100,50", CCadence{100, 50}},
        {"3 00, 200", CCadence{300, 200}},
        {"1,2,3,4,5,32766", CCadence{1, 2, 3, 4, 5, 32766}},
        {"0,500", std::nullopt},
        {"1,2,3,4,5,6,", std::nullopt},
        {"32767", std::nullopt},
        {"65836", std::nullopt},
        {"-1", std::nullopt},
    };
    for (const auto& [pszText, auCadence] : aCASES)
    {
        EXPECT_EQ(CPotsProvisionSupplier::ParseCustomToneCadence(pszText), auCadence) << pszText;
    }
}

} // namespace JxTech
