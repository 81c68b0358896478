#include "EpServ/CEpServService.h"

#include "ServiceBed/CEnginelessTelIf.h"
#include "ServiceBed/CServiceBed.h"

namespace JxTech
{

namespace
{

using IServices = ICallServicesProvision;

const CCallInterfaceId ms_port1("Port1", CCallInterfaceId::nINT_TYPE_FXS);
const CCallInterfaceId ms_port2("Port2", CCallInterfaceId::nINT_TYPE_FXS);
const CCallInterfaceId ms_port3("Port3", CCallInterfaceId::nINT_TYPE_FXO);

CCallProperties Number(const CString& rstrNumber)
{
    CCallProperties properties;
    properties.SetPropertyStr(uCP_E164, rstrNumber);
    return properties;
}

class CEpServBed : public CServiceBed
{
public:
    // With services that have nothing but the keys of "SipEp" and "Pots".
    void StartEpServ(ISipEpCallCompletionCtrl* pSipEp = nullptr, IPotsCallCompletionCtrl* pPots = nullptr)
    {
        struct SEmptyService : CVornService
        {
        };
        Start("EpServ", [=, this](CComponent& rComponent) {
            rComponent.m_pTelIfService = m_pTelIf = rComponent.Create<CEnginelessTelIf>();
            m_pEpServ = rComponent.Create<CEpServService>();
            rComponent.m_pSipEpCallCompletionCtrl = pSipEp;
            rComponent.m_pPotsCallCompletionCtrl = pPots;
            (new SEmptyService)->Initialize({"SipEp", 1400, &rComponent});
            (new SEmptyService)->Initialize({"Pots", 1800, &rComponent});
        });
    }
    IServices& Services() { return *m_pEpServ->GetCallServicesProvision(); }

    CEnginelessTelIf* m_pTelIf = nullptr;
    CEpServService* m_pEpServ = nullptr;
};

class CEpServTest : public testing::Test, protected CEpServBed
{
protected:
    CEpServTest()
    {
        AddLine("Port1", "fxs");
        AddLine("Port2", "fxs");
        AddLine("Port3", "fxo");
        StartEpServ();
    }

    // The numbers of the services that the line has.
    std::string Enabled(const CCallInterfaceId& rLine)
    {
        std::string strList;
        for (unsigned u = 0; u <= IServices::eSERVICE_NONE; ++u)
        {
            strList += Services().IsServiceEnabled(rLine, IServices::EService{u}) ? std::to_string(u) + ' ' : "";
        }
        return strList;
    }
    std::string Codes(const CCallInterfaceId& rLine)
    {
        std::vector<IServices::SConfigRule> vecRules;
        Services().GetConfigRules(rLine, vecRules);
        std::string strList;
        for (const IServices::SConfigRule& rstRule : vecRules)
        {
            strList += std::to_string(rstRule.m_eType) + ' ';
        }
        return strList;
    }
    std::string Target(const CCallInterfaceId& rLine, IServices::EService eService)
    {
        CCallProperties target = Number("former");
        Services().GetServiceTarget(rLine, eService, target);
        return target.ToString().CStr();
    }
};

} // namespace

TEST_F(CEpServTest, TakesAwayWhatStandsOnAServiceThatIsOff)
{
    struct SStep
    {
        const char* m_pszSettings;
        const char* m_pszEnabled;
    };
    constexpr SStep astSTEPS[] = {
        {"", "4 5 6 7 8 9 "},
        {"EpServ.DefaultConferenceType=ConferenceServer\nEpServ.DefaultTransferBlindEnable=Disable", "4 5 6 8 10 "},
        {"EpServ.DefaultAutoCallEnable=Enable", "4 5 6 8 10 "},
        {"EpServ.DefaultAutoCallTargetAddress=9", "3 4 5 "},
        {"EpServ.EpSpecificAutoCall[EpId=Port1].EnableConfig=Enable", "4 5 6 8 10 "},
        {"EpServ.EpSpecificCall[EpId=Port1].HookFlashProcessing=TransmitUsingSignalingProtocol", "4 5 6 8 10 "},
        {"EpServ.EpSpecificCall[EpId=Port1].EnableConfig=Enable", "11 "},
        {"EpServ.DefaultDelayedHotlineEnable=Enable\nEpServ.DefaultCallAllowDirectIp=Enable", "11 12 "},
        {"EpServ.DefaultDelayedHotlineTargetAddress=8", "11 12 17 "},
        {"EpServ.DefaultDelayedHotlineCondition=InterDtmfOrCompletionTimeout", "11 12 18 "},
        {"EpServ.DefaultDelayedHotlineCondition=AnyTimeout\nEpServ.DefaultCallCompletionEarlyMediaBehaviour=Ccnr",
         "11 12 16 17 18 "},
    };
    for (const SStep& rstStep : astSTEPS)
    {
        EXPECT_EQ(Script(rstStep.m_pszSettings), "");
        EXPECT_EQ(Enabled(ms_port1), rstStep.m_pszEnabled) << rstStep.m_pszSettings;
    }
    EXPECT_EQ(Script("EpServ.HoldStatus\nEpServ.SecondCallStatus"),
              "Port1|Inactive;Port2|Active; Port1|Inactive;Port2|Inactive;");
    EXPECT_EQ(Target(ms_port3, IServices::eSERVICE_DELAYED_HOTLINE_FIRST_DTMF), "e164=8");
    EXPECT_TRUE(m_pEpServ->GetEpServProvision()->IsHookFlashTransmitted(1));
    EXPECT_FALSE(m_pEpServ->GetEpServProvision()->IsHookFlashTransmitted(2));
    EXPECT_EQ(Script("EpServ.NeedRestartInfo"), "No");
}

TEST_F(CEpServTest, AnswersTheTimeoutsOfTheLineAndOfTheCountry)
{
    Script("EpServ.EpSpecificDtmfMapTimeout[EpId=Port3].EnableConfig=Enable\nEpServ.EpSpecificDtmfMapTimeout[EpId="
           "Port3].InterDtmf=600\nEpServ.DtmfMapTimeoutFirstDtmf=7000");
    const auto timeouts = [this](const CCallInterfaceId& rLine) {
        std::vector<unsigned> vecMs;
        for (unsigned u = 0; u <= IServices::eTIMEOUT_COUNTRY_LONG; ++u)
        {
            vecMs.push_back(Services().GetTimeout(rLine, IServices::ETimeout{u}));
        }
        return vecMs;
    };
    EXPECT_EQ(timeouts(ms_port1), (std::vector<unsigned>{7000, 60000, 4000, 1500, 5000, 0, 0}));
    m_pTelIf->m_eCountry = CCountryProperty::ISRAEL2;
    EXPECT_EQ(timeouts(ms_port3), (std::vector<unsigned>{20000, 60000, 600, 1500, 5000, 50000, 240000}));
}

TEST_F(CEpServTest, GivesALineTheDiallingRulesThatAreMeantForIt)
{
    EXPECT_EQ(Script(R"(EpServ.CallDtmfMapAllowed[Index=1].ApplyTo=Endpoint
                        EpServ.CallDtmfMapAllowed[Index=1].EpId=" Port1 ,, port2,Port33"
                        EpServ.CallDtmfMapAllowed[Index=1].TargetHost="[2001:db8::1]:5062"
                        EpServ.CallDtmfMapAllowed[Index=1].Emergency=Enable
                        EpServ.CallDtmfMapAllowed[Index=2].Enable=Disable
                        EpServ.CallDtmfMapAllowed[Index=3].DtmfMap=""
                        EpServ.CallDtmfMapRefuse[Index=1].Enable=Enable
                        EpServ.CallDtmfMapRefuse[Index=2].Enable=Enable
                        EpServ.CallDtmfMapRefuse[Index=2].DtmfMap=900)"),
              "");
    for (const CCallInterfaceId& rLine : {ms_port1, ms_port2, ms_port3})
    {
        std::vector<IServices::SAllowedCallRule> vecAllowed;
        std::vector<IServices::SRefuseCallRule> vecRefused;
        Services().GetAllowedCallRules(rLine, vecAllowed);
        Services().GetRefuseCallRules(rLine, vecRefused);
        ASSERT_EQ(vecAllowed.size(), rLine == ms_port1 ? 8u : 7u);
        EXPECT_EQ(vecAllowed[0].m_bEmergency, rLine == ms_port1);
        EXPECT_STREQ(vecAllowed[0].m_strTargetHost.CStr(), rLine == ms_port1 ? "[2001:db8::1]:5062" : "");
        EXPECT_EQ(vecRefused.size(), 1u);
    }
}

TEST_F(CEpServTest, OffersTheCodesOfTheServicesThatAreEnabled)
{
    for (const char* pszCode :
         {"ForwardOnBusyDtmfMapActivation", "ForwardNoAnswerDtmfMapActivation", "ForwardNoAnswerDtmfMapDeactivation",
          "CallWaitingCancelDtmfMap", "CallCompletionBusySubscriberDtmfMapActivation",
          "CallCompletionNoReplyDtmfMapActivation", "CallCompletionDtmfMapDeactivation"})
    {
        ASSERT_EQ(Script(std::string("EpServ.Default") + pszCode + "=\"*5\""), "");
    }
    EXPECT_EQ(Codes(ms_port1), "6 ");
    Script("EpServ.DefaultForwardOnBusyEnable=Enable\nEpServ.DefaultForwardNoAnswerEnable=Enable\nEpServ."
           "DefaultCallCompletionBusySubscriberEnable=Enable");
    EXPECT_EQ(Codes(ms_port1), "4 2 3 6 9 ");
    Script("EpServ.EpSpecificForwardNoAnswer[EpId=Port2].EnableConfig=Enable\nEpServ.EpSpecificCallCompletion[EpId="
           "Port2].EnableConfig=Enable");
    EXPECT_EQ(Codes(ms_port2), "4 6 8 11 ");
    Script("EpServ.DefaultCallCompletionNoReplyDtmfMapActivation=\"*6\"");
    EXPECT_EQ(Codes(ms_port2), "4 6 9 10 11 ");

    IServices::SConfigRule stRule;
    unsigned uPattern = 0;
    EXPECT_FALSE(Services().GetConfigRule(ms_port1, IServices::eCONFIG_CCNR_ACTIVATION, stRule));
    ASSERT_TRUE(Services().GetConfigRule(ms_port2, IServices::eCONFIG_CCNR_ACTIVATION, stRule));
    EXPECT_EQ(stRule.m_digitMap.Apply("*6", uPattern), eDIGIT_MAP_QUALIFIED);
}

TEST_F(CEpServTest, SavesAForwardingThatTheUserHasDialled)
{
    m_pEpServ->GetEpServProvision()->ActivateForwarding(ms_port1, IEpServProvision::eFORWARD_NO_ANSWER, Number("102"));
    m_pEpServ->GetEpServProvision()->ActivateForwarding(ms_port1, IEpServProvision::eFORWARD_NO_ANSWER,
                                                        Number(CString(std::string(200, '1'))));
    m_pEpServ->GetEpServProvision()->ActivateForwarding(ms_port2, IEpServProvision::eFORWARD_ON_BUSY, Number("103"));
    m_pEpServ->GetEpServProvision()->ActivateForwarding(ms_port2, IEpServProvision::eFORWARD_UNCONDITIONAL,
                                                        Number("104"));
    m_pEpServ->GetEpServProvision()->DeactivateForwarding(ms_port2, IEpServProvision::eFORWARD_UNCONDITIONAL);
    Stop();
    StartEpServ();

    EXPECT_EQ(Enabled(ms_port1), "1 4 5 6 7 8 9 ");
    EXPECT_EQ(Enabled(ms_port2), "2 4 5 6 7 8 9 ");
    EXPECT_EQ(Target(ms_port1, IServices::eSERVICE_FORWARD_NO_ANSWER), "e164=102");
    EXPECT_EQ(Target(ms_port2, IServices::eSERVICE_FORWARD_UNCONDITIONAL), "");
    EXPECT_EQ(Script("EpServ.ForwardOnBusyConfig[EpId=Port2].ForwardingAddress"), "103");

    Script("EpServ.ForwardOnBusyConfig[EpId=Port2].ForwardingAddress=\"\"");
    EXPECT_FALSE(Services().IsServiceEnabled(ms_port2, IServices::eSERVICE_FORWARD_ON_BUSY));
}

TEST_F(CEpServTest, RefusesTextsThatMeanNothing)
{
    for (const auto& [pszObject, pszText] : {std::pair{"CallDtmfMapAllowed[Index=1].DtmfMap", "911|912"},
                                             {"CallDtmfMapAllowed[Index=1].DtmfTransformation", "12a"},
                                             {"CallDtmfMapAllowed[Index=1].TargetHost", "host:65536"},
                                             {"DefaultCallWaitingCancelDtmfMap", "[1"},
                                             {"DefaultAutoCallTargetAddress", "tel:5"},
                                             {"ForwardNoAnswerConfig[EpId=Port1].ForwardingAddress", "bob"}})
    {
        const std::string strObject = std::string("EpServ.") + pszObject;
        const std::string strFormer = Script(strObject);
        EXPECT_EQ(Script(strObject + "=\"" + pszText + '"'), "CsbErrSyntax") << pszObject;
        EXPECT_EQ(Script(strObject), strFormer);
    }
}

TEST_F(CEpServTest, TakesTheDefaultForASavedTextThatMeansNothing)
{
    Script("EpServ.CallDtmfMapAllowed[Index=4].DtmfMap=7654321\nEpServ.DefaultAutoCallTargetAddress=7654321\nEpServ."
           "DtmfMapTimeoutInterDtmf=700");
    Stop();
    constexpr char szFILE[] = "/vorn/persistent/Services/EpServ/var/mix.cfg";
    std::string strSaved = m_board.Read(szFILE);
    for (int nTexts = 2; nTexts > 0; --nTexts)
    {
        strSaved.replace(strSaved.find("7654321"), 7, "911|912");
    }
    m_board.Write(szFILE, strSaved);
    StartEpServ();
    EXPECT_EQ(Script("EpServ.CallDtmfMapAllowed[Index=4].DtmfMap\nEpServ.DefaultAutoCallTargetAddress\nEpServ."
                     "DtmfMapTimeoutInterDtmf"),
              "x.T 700");
}

TEST(CEpServService, HasOnlyTheObjectsThatFitTheLines)
{
    CEpServBed bed;
    bed.AddLine("Bri1", "bri");
    bed.AddLine("Port3", "fxo");
    bed.StartEpServ();
    EXPECT_EQ(bed.Script("EpServ.HoldStatus\nEpServ.DtmfMapTimeoutInterDtmf"), "Bri1|Active; 4000");
    EXPECT_EQ(bed.Script("EpServ.DefaultCallWaitingEnable\nEpServ.CallCompletionConfig"),
              "CsbErrNotFound CsbErrNotFound");
    EXPECT_FALSE(bed.Services().IsServiceEnabled(ms_port3, IServices::eSERVICE_CALL_WAITING));
}

namespace
{

// The list under a clock of the test's own, with the real settings.
class CCallCompletionTest : public testing::Test,
                            protected CEpServBed,
                            protected CCallCompletionList::IOwner,
                            private ISipEpCallCompletionCtrl,
                            private IPotsCallCompletionCtrl
{
protected:
    CCallCompletionTest()
    {
        AddLine("Port1", "fxs");
        AddLine("Port2", "fxs");
        StartEpServ(this, this);
        Await([this] { return std::to_string(m_pMgr != nullptr && m_pEpServ->IsRelatedServiceStarted("Pots")); }, "1");
    }
    ~CCallCompletionTest() override { Stop(); }

    static SCallToComplete Call(const CCallInterfaceId& rFrom, const char* pszTo)
    {
        SCallToComplete stCall{
            rFrom, {}, {"default", CCallInterfaceId::nINT_TYPE_SIP}, Number(CString("9") + pszTo), Number(pszTo)};
        stCall.m_destinationFinal.SetPropertyStr(uCP_HOST, "host");
        return stCall;
    }
    std::string Tick(unsigned uCount)
    {
        for (; uCount > 0 && std::exchange(m_bTickWanted, false); --uCount)
        {
            m_list.Tick();
        }
        return m_diary.Take();
    }
    std::string See(ECallCompletionEvent eEvent)
    {
        m_list.OnStatus(1, eEvent);
        return m_diary.Take();
    }

    CDiary m_diary;
    CCallCompletionList m_list{*this};
    std::atomic<ISipEpCallCompletionMgr*> m_pMgr = nullptr;
    bool m_bTickWanted = false;

private:
    void Write(const char* pszWhat, unsigned uId, const CCallProperties& rTo = {})
    {
        m_diary.Write(pszWhat + std::to_string(uId) +
                      (rTo == CCallProperties() ? "" : ' ' + rTo.GetStr(uCP_E164)).CStr());
    }

    IEpServProvision* GetEpServProvision() override { return m_pEpServ->GetEpServProvision(); }
    ISipEpCallCompletionCtrl* GetMonitor() override { return this; }
    IPotsCallCompletionCtrl* GetTelephones() override { return this; }
    void Announce(const SVornMsgInfo& rstMessage, const char*, const CString&) override
    {
        Write("tell ", rstMessage.m_uId);
    }
    void RequestTick() override { m_bTickWanted = true; }

    void SetCallCompletionMgr(ISipEpCallCompletionMgr* pMgr) override { m_pMgr = pMgr; }
    void AddCallCompletionA(unsigned uId, const CCallInterfaceId&, const CCallProperties&, const CCallInterfaceId&,
                            const CCallProperties& rTo) override
    {
        Write("watch ", uId, rTo);
    }
    void RemoveCallCompletionA(unsigned uId) override { Write("unwatch ", uId); }
    void ExecuteCallCompletionA(unsigned uId, const CCallInterfaceId&, const CCallProperties& rTo) override
    {
        Write("recall ", uId, rTo);
    }
    void PollCallCompletionA(unsigned uId, const CCallInterfaceId&, const CCallProperties&) override
    {
        Write("poll ", uId);
    }
    void CancelCallCompletionA(unsigned uId, const CCallInterfaceId&) override { Write("cancel ", uId); }
};

} // namespace

TEST_F(CCallCompletionTest, RecallsWhileABusySubscriberIsIdle)
{
    m_list.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_BUSY_SUBSCRIBER);
    m_list.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_REACTIVATION);
    EXPECT_EQ(Tick(3), "watch 1 5, tell 120");
    EXPECT_EQ(See(eCC_EVENT_TARGET_BUSY), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE), "recall 1 95");
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE) + Tick(3), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_BUSY), "cancel 1");
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE), "recall 1 95");
    m_list.RemoveCallCompletion(1, eCC_END_COMPLETED);
    EXPECT_EQ(Tick(1), "unwatch 1, tell 140");
    EXPECT_FALSE(m_bTickWanted);
}

TEST_F(CCallCompletionTest, WaitsUntilWhoDidNotAnswerIsSeenInACall)
{
    Script("EpServ.DefaultCallCompletionMethod=MonitoringAndPolling");
    m_list.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_NO_REPLY);
    EXPECT_EQ(See(eCC_EVENT_TARGET_UNKNOWN), "watch 1 5, tell 160");
    EXPECT_EQ(Tick(10), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_BUSY), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_ACTIVE), "");
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE), "recall 1 95");
    EXPECT_EQ(See(eCC_EVENT_MONITORING_FAILURE), "tell 210");
    EXPECT_TRUE(m_list.GetCallCompletions().empty());
}

TEST_F(CCallCompletionTest, DelaysAReactivationAndLetsItExpire)
{
    Script("EpServ.DefaultCallCompletionExpirationTimeout=1");
    m_list.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_REACTIVATION);
    EXPECT_EQ(See(eCC_EVENT_TARGET_IDLE), "watch 1 5, tell 200");
    EXPECT_EQ(Tick(29), "");
    EXPECT_EQ(Tick(1), "recall 1 95");
    EXPECT_EQ(Tick(29), "");
    EXPECT_EQ(Tick(1), "cancel 1, unwatch 1, tell 150");
}

TEST_F(CCallCompletionTest, PollsADestinationWhoseStateNobodyTells)
{
    m_list.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_BUSY_SUBSCRIBER);
    See(eCC_EVENT_TARGET_UNKNOWN);
    EXPECT_EQ(Tick(10), "");

    Script("EpServ.DefaultCallCompletionMethod=MonitoringAndPolling");
    See(eCC_EVENT_TARGET_UNKNOWN);
    EXPECT_EQ(Tick(5), "");
    See(eCC_EVENT_TARGET_UNKNOWN);
    EXPECT_EQ(Tick(2), "poll 1, poll 1");
    m_list.CallCompletionPolled(1, eCC_POLL_BUSY);
    EXPECT_EQ(Tick(5), "");
    EXPECT_EQ(Tick(1), "poll 1");
    EXPECT_EQ(See(eCC_EVENT_TARGET_BUSY), "cancel 1");
    EXPECT_EQ(Tick(10), "");
}

TEST_F(CCallCompletionTest, ShowsItsRecordsAndCatchesUpWithServicesThatRestart)
{
    OnServiceThread([this] {
        IEpServCallCompletionCtrl& rCtrl = m_pEpServ->GetCallCompletionCtrl();
        rCtrl.ActivateCallCompletion(Call(ms_port2, "5"), eCC_KIND_BUSY_SUBSCRIBER);
        rCtrl.ActivateCallCompletion(Call(ms_port1, "5"), eCC_KIND_NO_REPLY);
        rCtrl.ActivateCallCompletion(Call(ms_port1, "6"), eCC_KIND_BUSY_SUBSCRIBER);
    });
    m_diary.Take();
    StopService("Pots");
    m_pMgr.load()->EvCallCompletionStatusA(1, eCC_EVENT_TARGET_IDLE);
    EXPECT_EQ(Script("EpServ.CallCompletionConfig"),
              "1|Port1|Ccbs|6@host|Unknown;2|Port1|Ccnr|5@host|Unknown;3|Port2|Ccbs|5@host|Idle;");
    EXPECT_EQ(Script("EpServ.CallCompletionConfig[Index=0].EpId\nEpServ.CallCompletionConfig[Index=4].EpId"),
              "CsbErrNotFound CsbErrNotFound");
    EXPECT_EQ(m_diary.Take(), "");

    const auto told = [this] { return Settle(), m_diary.Take(); };
    StartService("Pots");
    EXPECT_EQ(Await(told, "recall 1 95"), "recall 1 95");
    OnServiceThread(
        [this] { m_pEpServ->GetCallCompletionCtrl().RemoveLineCallCompletions(ms_port1, eCC_END_DEACTIVATED); });
    EXPECT_EQ(told(), "unwatch 3, unwatch 2");
    Restart("SipEp");
    EXPECT_EQ(Await(told, "watch 1 5"), "watch 1 5");
    Restart("EpServ");
    EXPECT_EQ(told(), "unwatch 1");
    EXPECT_EQ(Script("EpServ.CallCompletionConfig"), "");
}

} // namespace JxTech
