#include "IsdnInterface/CIsdnMultiplexer.h"

#include "CallManager/testing/CCallBed.h"
#include "Csb/CVornThread.h"
#include "IsdnBase/IsdnTrace.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/IndicatorIes.h"
#include "IsdnIe/TextIes.h"
#include "IsdnInterface/IsdnFacilities.h"
#include "TelIf/CIsdnEventMultiplexer.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

using C = CIsdnInterfaceConfig;

CIsdnIeChannelIdentification Channel(int nChannel)
{
    CIsdnIeChannelIdentification id;
    id.m_bExclusive = true;
    id.AddChannelSet(nChannel);
    return id;
}

// One BRI line, with neighbours that write down what they are told. No digit map takes any number.
class CIsdnMultiplexerTest : public testing::Test,
                             IIsdnInterfaceProvision,
                             ICallServicesProvision,
                             IIsdnInterfaceEvent,
                             IIsdnCtrl,
                             ITelephonyLineStatusManager,
                             IIsdnCCbMessage
{
protected:
    CIsdnMultiplexerTest()
    {
        m_config.m_eIfType = eISDN_IF_TYPE_BRI;
        m_config.m_eSwitchType = eSWITCH_DSS1_BRI;
        m_config.m_eConnectionType = C::ePOINT_TO_POINT;
        m_config.m_eEndpointType = C::eUSER_SIDE;
        m_config.m_eLocation = eLOCATION_USER;
        m_config.m_bInbandToneGeneration = m_config.m_bOverlapDialing = m_config.m_bSendingComplete = true;
        m_config.m_stCalling.m_bPresent = m_config.m_bCallingSiByContext = m_config.m_stProgressIn.m_bSetup = true;
        m_config.m_vecLineChannels = {0, 1};
        m_thread.Activate("IsdnMultiplexer", 0);
    }

    void Start()
    {
        m_pMux = new CIsdnMultiplexer({*this, *this, *this, *this, *this}, m_eventMux);
        m_pMux->Activate(CEComPtr<IEComUnknown>::Attach(m_thread.GetIEComUnknown()).Get(), {m_config}, this);
    }

    void TearDown() override
    {
        m_pMux->TerminateS();
        m_pMux->Release();
        m_thread.Deactivate();
        m_bed.Heard();
        EXPECT_TRUE(m_bed.LockTable()->IsEmpty());
        EXPECT_TRUE(m_reserved.empty());
    }

    // Each answers what has gone down to the stack: "Reject Request 28".
    std::string Sent()
    {
        for (int nRound = 0; nRound < 3; ++nRound)
        {
            m_thread.OnThread([] {});
            m_bed.Heard();
        }
        return m_thread.OnThread([this] { return std::exchange(m_strSent, {}); });
    }

    std::string Dial()
    {
        CCallProperties calling;
        CCallProperties called;
        calling.SetPropertyStr(uCP_E164, "101");
        called.SetPropertyStr(uCP_E164, "1001");
        {
            const CCallTableLock table = m_bed.LockTable();
            CCall& rCall = *table->CreateCall(m_rPhone.m_id, calling, called);
            rCall.GetDstCallPeer()->SetInterfaceId(GetCallInterfaceId(1));
            m_rPhone.m_uCallId = rCall.GetSrcCallId();
            m_uCallId = rCall.GetDstCallId();
        }
        m_pMux->CallSetup(m_uCallId);
        const std::string strSent = Sent();
        m_call = m_last.m_call;
        return strSent;
    }

    template <typename... TIes>
    std::string Up(EIsdnPrimitive ePrimitive, TIes... ies)
    {
        m_pMux->SendCCbMessage({m_call, ePrimitive, CIsdnIes(ies...)});
        return Sent();
    }

    void Connect()
    {
        Start();
        Dial();
        Up(eISDN_SETUP_CONFIRM, Channel(0));
    }

    std::string Tell(std::unique_ptr<ICallMessageInfo> pInfo)
    {
        m_pMux->CallMessage(m_uCallId, std::move(pInfo));
        return Sent();
    }

    struct SThread : CVornThread
    {
        using CVornThread::OnThread;
    };

    CCallBed m_bed;
    CCallBed::CLine& m_rPhone = m_bed.AddLine("A");
    SThread m_thread;
    CIsdnEventMultiplexer m_eventMux;
    C m_config;
    CIsdnMultiplexer* m_pMux = nullptr;
    CIsdnCCbCall m_call{0, 5, eISDN_INBOUND};
    CIsdnCCbMessage m_last{{}, eISDN_ABORT_INDICATION};
    unsigned m_uCallId = 0;
    std::string m_strSent;
    std::set<unsigned> m_reserved;
    std::map<unsigned, int> m_states;

private:
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        const auto* const pCause = message.m_ies.GetIe<CIsdnIeCause>();
        m_strSent += (m_strSent.empty() ? "" : ", ") +
                     std::string(CIsdnCCbMessage::ConvertPrimitiveToText(message.m_ePrimitive)) +
                     (pCause ? ' ' + std::to_string(pCause->m_eValue) : "");
        m_last = std::move(message);
    }

    CCallInterfaceId GetCallInterfaceId(unsigned) override { return {"Bri1", CCallInterfaceId::nINT_TYPE_ISDN}; }
    std::vector<SBearerChannelInfo> GetBearerChannelInfos(unsigned) override
    {
        return {{0, 1, 0, 1, "Bri1/1"}, {0, 2, 1, 2, "Bri1/2"}};
    }
    void SetBChannelState(unsigned, unsigned uBChannel, EBChanState eState) override { m_states[uBChannel] = eState; }
    bool ReserveChannel(unsigned uEndpoint, bool) override { return m_reserved.insert(uEndpoint).second; }
    void FreeChannel(unsigned uEndpoint) override { m_reserved.erase(uEndpoint); }
    void StartToneA(unsigned uEndpoint, CToneProfile::EEndPointTone, bool, bool) override { StopToneA(uEndpoint); }
    void StopToneA(unsigned uEndpoint) override { EXPECT_TRUE(m_reserved.contains(uEndpoint)); }
    bool IsServiceEnabled(const CCallInterfaceId&, EService eService) override { return eService == eSERVICE_HOLD; }
    unsigned GetTimeout(const CCallInterfaceId&, ETimeout) override { return 60'000; }

    std::vector<C> GetInterfaceConfigs() override { return {}; }
    EAllocation GetChannelAllocationStrategy(unsigned) override { return eASCENDING; }
    bool IsLineFramingUp(unsigned) override { return true; }
    unsigned AddStateChangeObserver(IIsdnStateChangeObserver*) override { return 0; }
    void RemoveStateChangeObserver(unsigned) override {}
    bool ApplyDeviceConfig(const C&) override { return true; }
    bool SaveDeviceConfig(const C&) override { return true; }
    void GetServiceTarget(const CCallInterfaceId&, EService, CCallProperties&) override {}
    void GetAllowedCallRules(const CCallInterfaceId&, std::vector<SAllowedCallRule>&) override {}
    void GetRefuseCallRules(const CCallInterfaceId&, std::vector<SRefuseCallRule>&) override {}
    void GetVoiceInfoRules(const CCallInterfaceId&, std::vector<SVoiceInfoRule>&) override {}
    void GetConfigRules(const CCallInterfaceId&, std::vector<SConfigRule>&) override {}
    bool GetConfigRule(const CCallInterfaceId&, EConfigRuleType, SConfigRule&) override { return false; }
    bool IsEmergencyCallWithoutServices() override { return false; }
    void NotifyEvent(uint32_t, TArguments) override {}
    void DialDtmfStringA(unsigned, const char* pszDigits, unsigned, unsigned, unsigned) override
    {
        m_strSent += pszDigits;
    }
    void StopDialDtmfStringA(unsigned) override {}
    void StartMusicOnHoldA(unsigned) override {}
    void StopMusicOnHoldA(unsigned) override {}
    bool SetIsdnMgr(IIsdnMgr*, const unsigned*) override { return true; }
    void SetDigitTypeA(unsigned, EDigitType) override {}
    void StartCallWaitingToneA(unsigned, const CCallerIdInfo*) override {}
    void StopToneS(unsigned) override {}
    void SetLineInUseA(const CCallInterfaceId&, bool) override {}
    void SetLineReadyA(const CCallInterfaceId&, bool) override {}
};

TEST_F(CIsdnMultiplexerTest, SendsThePlainSetupOfATerminal)
{
    Start();
    EXPECT_EQ(Dial(), "Setup Request");
    uint8_t auFrame[64];
    CSpanWriter writer(auFrame);
    size_t uSize = 0;
    for (const auto& rpIe : m_last.m_ies)
    {
        uSize += rpIe->Transmit(writer, m_config);
    }
    EXPECT_EQ(DumpOctets({auFrame, uSize}),
              "04 03 90 90 a3 18 01 81 1e 02 80 81 6c 05 00 80 31 30 31 70 05 80 31 30 30 31 a1 ");
}

TEST_F(CIsdnMultiplexerTest, MovesToTheChannelThatTheNetworkNames)
{
    Start();
    Dial();
    EXPECT_EQ(Up(eISDN_PROCEEDING_INDICATION, Channel(1)), "");
    EXPECT_EQ(m_reserved, std::set{2u});
}

TEST_F(CIsdnMultiplexerTest, ClearsAnAnswerThatNamesNoChannel)
{
    Start();
    Dial();
    EXPECT_EQ(Up(eISDN_SETUP_CONFIRM), "Disconnect Request 6");
}

TEST_F(CIsdnMultiplexerTest, AnswersADisconnectThatCrossesItsOwn)
{
    Connect();
    m_rPhone.HangUp();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
    EXPECT_EQ(Up(eISDN_DISCONNECT_INDICATION), "Release Request 16");
    Up(eISDN_RELEASE_CONFIRM);
    EXPECT_TRUE(m_reserved.empty());
}

TEST_F(CIsdnMultiplexerTest, PassesNoCauseOnThatMeansSomethingElseToTheCallManager)
{
    Start();
    Dial();
    m_pMux->SendCCbMessage({m_call, eISDN_RELEASE_CONFIRM, CIsdnIes(CIsdnIeCause())});
    m_thread.OnThread([] {});
    EXPECT_EQ(m_bed.Heard(), "A release 31");

    Dial();
    m_pMux->SendCCbMessage({m_call, eISDN_RELEASE_CONFIRM});
    m_thread.OnThread([] {});
    EXPECT_EQ(m_bed.Heard(), "A release 16");
}

TEST_F(CIsdnMultiplexerTest, AHeldCallGivesItsChannelBack)
{
    Connect();
    Up(eISDN_HOLD_INDICATION);
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHoldResult>(true)), "Hold Confirm");
    EXPECT_TRUE(m_reserved.empty());

    Up(eISDN_RETRIEVE_INDICATION, Channel(1));
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoResumeResult>(true)), "Retrieve Confirm");
    EXPECT_EQ(m_reserved, std::set{2u});

    Tell(std::make_unique<CCallMessageInfoHoldResult>(true));
    m_rPhone.HangUp();
    EXPECT_EQ(Sent(), "Disconnect Request 16");
    m_pMux->SendCCbMessage({.m_call = m_call, .m_ePrimitive = eISDN_TIMEOUT_INDICATION, .m_eTimer = eISDN_T305});
}

TEST_F(CIsdnMultiplexerTest, RefusesSetupsThatLeadNowhere)
{
    Start();
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION), "Reject Request 96");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), Channel(7)), "Reject Request 44");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability(), CIsdnIeSendingComplete()), "Reject Request 28");
    EXPECT_TRUE(m_reserved.empty());

    CIsdnIeCalledPartyNumber digits;
    digits.SetDigits("10");
    EXPECT_EQ(Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability()), "More Info Request");
    EXPECT_EQ(Up(eISDN_INFO_INDICATION, digits, CIsdnIeSendingComplete()), "Disconnect Request 28");
}

TEST_F(CIsdnMultiplexerTest, AnswersACallerWhoHangsUpWhileDialling)
{
    Start();
    Up(eISDN_SETUP_INDICATION, CIsdnIeBearerCapability());
    EXPECT_EQ(Up(eISDN_DISCONNECT_INDICATION), "Release Request 16");
}

TEST_F(CIsdnMultiplexerTest, ItsOwnRestartWaitsForTheLastCall)
{
    m_config.m_bRestartOnStartup = true;
    Connect();
    EXPECT_EQ(Up(eISDN_DATA_LINK_UP), "");
    EXPECT_EQ(Up(eISDN_RELEASE_INDICATION), "Management Restart Request");
}

TEST_F(CIsdnMultiplexerTest, ThePeersRestartBlocksAChannelNoLongerThanItsTimer)
{
    Connect();
    m_call = {0, 0, eISDN_INBOUND};
    EXPECT_EQ(Up(eISDN_MANAGEMENT_RESTART_REQUEST, CIsdnIeRestartIndicator(), Channel(0)),
              "Q.931 Restart Request 127, Global Restart Confirm");
    EXPECT_EQ(m_states[1], 5);
    m_pMux->SendCCbMessage({.m_call = m_call, .m_ePrimitive = eISDN_TIMEOUT_INDICATION, .m_eTimer = eISDN_T317});
    Sent();
    EXPECT_EQ(m_states[1], 1);
}

TEST_F(CIsdnMultiplexerTest, OnlyAnAcceptedStatusSparesTheCall)
{
    m_config.m_vecAcceptedStatusCauses = {30};
    Connect();
    const auto status = [this](EIsdnIeCauseValue eCause) {
        m_pMux->SendCCbMessage({m_call, eISDN_STATUS_INDICATION, CIsdnIes(CIsdnIeCause(eLOCATION_USER, eCause)), 0});
        return Sent();
    };
    EXPECT_EQ(status(eISDN_CAUSE_STATUS_ENQUIRY_RESPONSE), "");
    EXPECT_EQ(status(eISDN_CAUSE_UNKNOWN_IE), "Disconnect Request 99");
}

TEST_F(CIsdnMultiplexerTest, PlaysDigitsInPortionsThatTheLineEngineTakes)
{
    Connect();
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoDtmf>("12")), "12");
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoDtmf>(CString(std::string(40, '3')))), "");
    m_pMux->DialDtmfStringTerminated(1);
    EXPECT_EQ(Sent(), std::string(29, '3'));
}

TEST_F(CIsdnMultiplexerTest, TellsOnceThatTheOtherSideHolds)
{
    m_config.m_bOutgoingNotify = true;
    Connect();
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHold>()), "Notify Request");
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoHold>()), "");
    EXPECT_EQ(Tell(std::make_unique<CCallMessageInfoResume>()), "Notify Request");
}

TEST_F(CIsdnMultiplexerTest, GivesNoCallAChannelThatIsOutOfService)
{
    Connect();
    CIsdnIeChangeStatus status;
    status.m_eNewStatus = eCHANNEL_STATUS_OUT_OF_SERVICE;
    EXPECT_EQ(Up(eISDN_MANAGEMENT_SERVICE_REQUEST, status, Channel(0)),
              "Q.931 Restart Request 127, Management Service Confirm");
    Dial();
    EXPECT_EQ(m_reserved, std::set{2u});
}

TEST(IsdnFacilities, LeavesOutANumberThatDoesNotFit)
{
    CCallProperties diversion;
    diversion.SetPropertyInt(uCP_DIV_COUNTER, 2);
    diversion.SetPropertyInt(uCP_LAST_DIV_REASON, 1);
    diversion.SetPropertyStr(uCP_LAST_DIV_E164, CString(std::string(200, '1')));
    diversion.SetPropertyStr(uCP_ORIG_DIV_E164, "555");
    CIsdnIes ies;
    IsdnFacilities::AddDivertingLegInfo2(ies, diversion);

    CCallProperties read;
    ASSERT_TRUE(IsdnFacilities::CheckFacDivertLegInfo2(ies.GetIe<CIsdnIeFacility>()->m_invoke, read));
    EXPECT_EQ(read.GetStr(uCP_LAST_DIV_E164), "");
    EXPECT_EQ(read.GetStr(uCP_ORIG_DIV_E164), "555");
}

} // namespace

} // namespace JxTech
