#include "Mipt/CMiptService.h"

#include "LineEngine/CLineEngine.h"
#include "RtpEngine/CRtpEngine.h"
#include "ServiceBed/CServiceBed.h"
#include "Services/ILQosCtrl.h"
#include "TelIf/CTelIfService.h"
#include "platform/played/CPlayedBoard.h"

#include <netinet/ip.h>

namespace JxTech
{

namespace
{

using CCodecs = std::vector<ECompressionAlgorithm>;

constexpr unsigned uPORT1 = 1;
constexpr unsigned uPORT2 = 2;

class CPlayedQos final : public CVornService, private ILQosCtrl
{
public:
    JxResult Initialize(CApaSipComponentBase* pComponent)
    {
        return CVornService::Initialize({"LQos", 2500, pComponent});
    }

    std::atomic<uint8_t> m_uVoiceDiffServ = 0xB8;

private:
    bool StartServiceS() override { return JxSucceeded(m_ctrl.Publish("LQos", this, this)); }
    void OnServiceStopped() override { m_ctrl.Withdraw(); }

    void GetServiceClassInfoS(uint32_t uId, bool& rbFound, SServiceClass& rstClass) override
    {
        rbFound = uId == eCLASS_VOICE;
        rstClass = {uId, {}, m_uVoiceDiffServ, 0, 5};
    }
    void GetServiceClassIdsS(CVector<uint32_t>&) override {}
    void OverrideServiceClassInfoA(uint32_t, uint32_t, uint8_t) override {}
    void CancelServiceClassOverrideA(uint32_t) override {}
    void OverrideVlanTaggingA(const CString&, bool, uint32_t) override {}
    void CancelVlanTaggingOverrideA(const CString&) override {}

    CVornPublishedCtrl<CLQosCtrlSerializer> m_ctrl;
};

// Two played phones and an ISDN port, whose channels are 3 and 4, with the real engines.
class CMiptTest : public testing::Test, protected CServiceBed
{
protected:
    CMiptTest()
    {
        m_board.Write("/dev/bri",
                      "type=bri\ndsp[0].device=/dev/dsp/dsp0\ntimeslot_first=8\ntimeslot_count=2\nD_channel=none\n");
        CHardwareInfo::Instance()->AddLine("Port1", "/dev/fxx/line-0", "", 0);
        CHardwareInfo::Instance()->AddLine("Port2", "/dev/fxx/line-1", "", 0);
        CHardwareInfo::Instance()->AddLine("Bri1", "/dev/bri", "", 0);
        Start("Mipt", [this](CComponent& rComponent) {
            m_pMipt = rComponent.Create<CMiptService>();
            rComponent.m_pTelIfService = m_pTelIf = rComponent.Create<CTelIfService>();
            m_pQos = rComponent.Create<CPlayedQos>();
        });
    }
    ~CMiptTest() override { Stop(); }

    ICapsProvision& Caps() { return *m_pMipt->GetCapsProvision(); }
    CLineEngineProvision& Engine() { return *m_pTelIf->GetLineEngineProvision(); }
    void RestartWith(const std::string& rstrSettings)
    {
        ASSERT_EQ(Script(rstrSettings + "\nMipt.NeedRestartInfo"), "Yes");
        Restart("Mipt");
    }

    CPlayedBoard m_played;
    CMiptService* m_pMipt = nullptr;
    CTelIfService* m_pTelIf = nullptr;
    CPlayedQos* m_pQos = nullptr;
};

CRtpMonitoredStatistics Received(uint64_t uPackets)
{
    CRtpMonitoredStatistics statistics;
    statistics.m_uPacketsReceived = uPackets;
    return statistics;
}

} // namespace

TEST_F(CMiptTest, OrdersTheCodecsByPriorityFromItsNextStartOn)
{
    const std::string strSettings = R"(Mipt.DefaultCodecG729VoiceEnable=Enable
                                       Mipt.DefaultCodecG723VoiceEnable=Enable
                                       Mipt.DefaultCodecG726r32kbpsDataEnable=Enable
                                       Mipt.DefaultCodecG726r32kbpsDataPriority=1
                                       Mipt.EpSpecificCodecG711Alaw[EpId=Port1].VoicePriority=5
                                       Mipt.EpSpecificCodecG711Alaw[EpId=Port2].VoicePriority=5
                                       Mipt.EpSpecificCodecG711Alaw[EpId=Port2].EnableConfig=Enable
                                       Mipt.EpSpecificCodecT38[EpId=Port2].DataEnable=Disable
                                       Mipt.EpSpecificCodecT38[EpId=Port2].EnableConfig=Enable
                                       Mipt.DefaultSecurityRtpMode=SecureWithFallback)";
    Script(strSettings);
    EXPECT_EQ(Caps().GetVoiceCodecs(uPORT2), (CCodecs{eALGORITHM_PCMU, eALGORITHM_PCMA}));
    EXPECT_EQ(Caps().GetRtpSecurityMode(uPORT1), eRTP_UNSECURE);

    RestartWith(strSettings);
    EXPECT_EQ(Caps().GetVoiceCodecs(uPORT1),
              (CCodecs{eALGORITHM_PCMU, eALGORITHM_G729, eALGORITHM_G723, eALGORITHM_PCMA}));
    EXPECT_EQ(Caps().GetVoiceCodecs(uPORT2),
              (CCodecs{eALGORITHM_PCMA, eALGORITHM_PCMU, eALGORITHM_G729, eALGORITHM_G723}));
    EXPECT_EQ(Caps().GetDataCodecs(uPORT1), (CCodecs{eALGORITHM_G726_32, eALGORITHM_PCMU, eALGORITHM_PCMA}));
    EXPECT_TRUE(Caps().IsT38Enabled(uPORT1) && !Caps().IsT38Enabled(uPORT2));
    EXPECT_EQ(Caps().GetRtpSecurityMode(uPORT1), eRTP_SECURE_WITH_FALLBACK);
    EXPECT_TRUE(Engine().GetDynamicPayloadCodecsInfo(3, eALGORITHM_G726_32).m_bDataEnable);
    EXPECT_EQ(Script("Mipt.NeedRestartInfo"), "No");
}

TEST_F(CMiptTest, KnowsWhatALineCostsItsDsp)
{
    const auto needs = [this](unsigned uLine) {
        const CMiptService::SChannelNeeds stNeeds = CMiptService::GetChannelNeeds(Caps(), uLine);
        return std::tuple(stNeeds.m_bSrtp, stNeeds.m_bCompression, stNeeds.m_eEncoding);
    };
    EXPECT_EQ(needs(uPORT1), std::tuple(false, true, ePCM_ENCODING_ULAW));
    RestartWith(
        "Mipt.DefaultCodecT38DataEnable=Disable\nMipt.DefaultCodecG711MulawVoiceEnable=Disable\nMipt."
        "EpSpecificCodecG729[EpId=Port2].EnableConfig=Enable\n"
        "Mipt.EpSpecificSecurity[EpId=Port2].EnableConfig=Enable\nMipt.EpSpecificSecurity[EpId=Port2].RtpMode=Secure");
    EXPECT_EQ(needs(uPORT1), std::tuple(false, false, ePCM_ENCODING_ALAW));
    EXPECT_EQ(needs(uPORT2), std::tuple(true, true, ePCM_ENCODING_ALAW));
}

TEST_F(CMiptTest, AnswersSipFromTheSettingsOfTheMoment)
{
    EXPECT_TRUE(Caps().IsGenericVadOffered(uPORT1) && Caps().IsDtmfRelayedViaRtp(uPORT1) &&
                !Caps().IsDtmfRelayedViaSignalling(uPORT1));
    EXPECT_EQ(Script(R"(Mipt.DefaultCodecG711MulawMinPTime=30
                        Mipt.DefaultCodecG711MulawMaxPTime=10
                        Mipt.DefaultCodecG723Bitrate=Rate53kbps
                        Mipt.DefaultCodecGenericVoiceActivityDetection=Disable
                        Mipt.DefaultCodecClearModePayloadType=111
                        Mipt.DefaultDtmfTransportMethod=SignalingProtocolDependent
                        Mipt.EpSpecificDtmfTransport[EpId=Port2].EnableConfig=Enable
                        Mipt.EpSpecificDtmfTransport[EpId=Port2].Method=OutOfBandUsingRtp
                        Mipt.EpSpecificDtmfTransport[EpId=Port2].PayloadType=101
                        Mipt.DefaultSecurityKeyManagement=Sdes
                        Mipt.DefaultSecurityRtpEncryption=Null
                        Mipt.DefaultCodecVsBearerCapabilitiesMapping[Index=2].EnableMap=Enable
                        Mipt.DefaultCodecVsBearerCapabilitiesMapping[Index=3].EnableMap=Enable
                        Mipt.DefaultCodecVsBearerCapabilitiesMapping[Index=3].Codec=G72616kbps
                        Mipt.DefaultCodecVsBearerCapabilitiesMapping[Index=3].InformationTransferCap=Audio31kHz
                        Mipt.DefaultCodecVsBearerCapabilitiesMapping[Index=3].MappingType=Select
                        Mipt.NeedRestartInfo)"),
              "No");

    const auto ptime = [this](ECompressionAlgorithm eCodec) {
        std::pair<uint16_t, uint16_t> range;
        Caps().GetPTimeRange(uPORT1, eCodec, range.first, range.second);
        return std::pair<int, int>(range);
    };
    EXPECT_EQ(ptime(eALGORITHM_PCMU), std::pair(30, 30));
    EXPECT_EQ(ptime(eALGORITHM_G723_53), std::pair(30, 60));
    EXPECT_EQ(Caps().GetG723CompressionAlgorithm(uPORT1), eALGORITHM_G723_53);
    EXPECT_EQ(Caps().GetDynamicPayloadType(uPORT1, eALGORITHM_CLEAR_MODE), 111);
    EXPECT_FALSE(Caps().IsGenericVadOffered(uPORT1));
    EXPECT_TRUE(Caps().IsDtmfRelayedViaRtp(uPORT1) && Caps().IsDtmfRelayedViaSignalling(uPORT1));
    EXPECT_TRUE(Caps().IsDtmfRelayedViaRtp(uPORT2) && !Caps().IsDtmfRelayedViaSignalling(uPORT2));
    EXPECT_EQ(Caps().GetDtmfPayloadType(uPORT2), 101);
    EXPECT_EQ(Caps().GetKeyManagement(uPORT1), ICapsProvision::eKEY_MANAGEMENT_SDES);
    EXPECT_EQ(Caps().GetRtpEncryption(uPORT1), ICapsProvision::eENCRYPTION_NULL);
    EXPECT_EQ(Caps().GetT38Port(4), 6007);

    using CItem = ICapsProvision::CCodecVsBearerCapsMappingItem;
    EXPECT_EQ(Caps().GetCodecVsBearerCapsMapping(),
              (std::vector<CItem>{{eALGORITHM_G729, CItem::ePRIORITIZE, 0}, {eALGORITHM_G726_16, CItem::eSELECT, 16}}));
}

TEST_F(CMiptTest, RefusesValuesThatNoDspTakes)
{
    for (const char* pszSetting :
         {"DefaultCodecG711MulawMinPTime=15", "EpSpecificCodecG726r32kbps[EpId=Port1].MaxPTime=25",
          "DefaultCodecG723MaxPTime=40", "DefaultJitterBufferCustomMaxLength=136",
          "EpSpecificJitterBuffer[EpId=Port1].CustomMinLength=136", "PcmCaptureIpAddr=host",
          "PcmCaptureIpAddr=0.0.0.0"})
    {
        EXPECT_EQ(Script(std::string("Mipt.") + pszSetting), "CsbErrRange") << pszSetting;
    }
}

TEST_F(CMiptTest, GivesEveryChannelOfALineItsSettingsAtOnce)
{
    const auto jitter = [this](unsigned uChannel) {
        const CLineEngineProvision::SEndPointSettings stSettings = Engine().GetEndPointSettings(uChannel);
        const auto& [uMin, uNominal, uMax, eVoiceType] = stSettings.m_stVoiceJitterBuffer;
        return std::vector<unsigned>{uMin, uNominal, uMax, stSettings.m_stDataJitterBuffer.m_uMaxMs,
                                     stSettings.m_stDataJitterBuffer.m_eType};
    };
    EXPECT_EQ(jitter(4), (std::vector<unsigned>{30, 60, 90, 135, CLineEngineProvision::eJITTER_BUFFER_FIXED}));
    EXPECT_EQ(Engine().GetEndPointSettings(1).m_eVadLevel, CLineEngineProvision::eVAD_CONSERVATIVE);

    Script(R"(Mipt.EpSpecificJitterBuffer[EpId=Bri1].Level=Custom
              Mipt.EpSpecificJitterBuffer[EpId=Bri1].CustomVbdJitterBufferType=AdaptiveImmediately
              Mipt.EpSpecificJitterBuffer[EpId=Bri1].EnableConfig=Enable
              Mipt.DefaultJitterBufferLevel=OptimizeLatency
              Mipt.DefaultCodecT38DetectionThreshold=Lowest
              Mipt.DefaultCodecXCCDPayloadType=120
              Mipt.DefaultCodecT38FinalFramesRedundancy=2
              Mipt.DspStatsInterval=9)");
    EXPECT_EQ(jitter(2), (std::vector<unsigned>{10, 25, 40, 135, CLineEngineProvision::eJITTER_BUFFER_FIXED}));
    EXPECT_EQ(jitter(4),
              (std::vector<unsigned>{30, 77, 125, 125, CLineEngineProvision::eJITTER_BUFFER_ADAPT_IMMEDIATELY}));
    EXPECT_EQ(Engine().GetEndPointSettings(3).m_eT38DetectionThreshold, CLineEngineProvision::eT38_THRESHOLD_LOWEST);
    EXPECT_EQ(Engine().GetDynamicPayloadCodecsInfo(0, eALGORITHM_X_CCD).m_uPayloadType, 120);
    EXPECT_EQ(Engine().GetMediaSettings().m_uDspStatsPeriodS, 9u);

    m_bSimulated = true;
    Script("Mipt.DefaultCodecT38FinalFramesRedundancy=1");
    EXPECT_EQ(Engine().GetMediaSettings().m_uT38FinalFrameDuplicates, 2u);
}

TEST_F(CMiptTest, MarksVoiceAsSoonAsThereIsSomebodyToAsk)
{
    const auto readTos = [this] {
        CRtpEngine& rRtp = *m_pTelIf->GetRtpEngine();
        rRtp.SetRtpBasePort(0);
        CRtpLocalConnectionDescriptor local;
        CSocketAddr address("127.0.0.1");
        local.m_localAddr = address;
        local.m_vecAlgorithms = {eALGORITHM_PCMU};
        int nSocket = -1;
        int nTos = -1;
        socklen_t uSize = sizeof nTos;
        rRtp.OpenConnection(1, 1, CSocketAddr("127.0.0.1", 9), local, address, false);
        rRtp.GetSocketHandle(1, 1, nSocket);
        getsockopt(nSocket, IPPROTO_IP, IP_TOS, &nTos, &uSize);
        rRtp.CloseAllConnections();
        return std::to_string(nTos);
    };
    StopService("LQos");
    Restart("Mipt");
    EXPECT_EQ(readTos(), "0");
    EXPECT_EQ(Caps().GetUserPriority(ICapsProvision::uQOS_CLASS_VOICE), uNO_USER_PRIORITY);

    StartService("LQos");
    EXPECT_EQ(Await(readTos, "184"), "184");
    m_pQos->m_uVoiceDiffServ = 96;
    GetEventDispatcher<CQosEventDispatcher>().EvServiceClassDiffServChangedA(200, 96, false);
    Settle();
    EXPECT_EQ(readTos(), "96");
}

TEST_F(CMiptTest, ShowsTheLastTenConnections)
{
    CRtpMonitoredStatistics first = Received(3);
    first.m_uOctetsSent = 5'000'000'000;
    first.m_uJitterSum = 10;
    first.m_uLatencySum = 100;
    first.m_uLatencySamples = 5;
    m_pMipt->EvConnectionClosed(first, {});
    const auto read = [this](unsigned uRow, const char* pszColumn) {
        return Script("Mipt.LastConnectionsStats[ConnectionsIndex=" + std::to_string(uRow) + "]." + pszColumn);
    };
    EXPECT_EQ(read(1, "OctetsTransmitted") + ' ' + read(1, "AverageInterarrivalJitter") + ' ' +
                  read(1, "AverageLatency") + ' ' + read(1, "MinimumLatency"),
              "5000000000 5 10 0");

    for (unsigned uPackets = 1; uPackets <= 10; ++uPackets)
    {
        m_pMipt->EvConnectionClosed(Received(uPackets), {});
    }
    EXPECT_EQ(read(1, "PacketsReceived") + read(1, "AverageInterarrivalJitter") + read(10, "PacketsReceived") +
                  read(11, "PacketsReceived"),
              "1010CsbErrNotFound");

    StopService("Mipt");
    m_pMipt->EvConnectionClosed(first, {});
    StartService("Mipt");
    EXPECT_EQ(Script("Mipt.LastConnectionsStats"), "");
}

TEST_F(CMiptTest, AddsUpWhatHappenedWithinAPeriod)
{
    const auto endPeriod = [this] {
        OnServiceThread([this] {
            static_cast<CEventDriven*>(m_pMipt)->EvTimerServiceMgrAwaken(false, CMiptService::uTIMER_PERIOD, nullptr);
        });
    };
    Script("Mipt.StatsCollectionPeriodDuration=15");
    m_pMipt->EvConnectionClosed(Received(1000), Received(100));
    Script("Mipt.ResetPeriod");
    m_pMipt->EvConnectionClosed(Received(1000), Received(20));
    m_pMipt->EvConnectionClosed(Received(1000), Received(3));
    endPeriod();
    endPeriod();
    EXPECT_EQ(Script("Mipt.LastPeriodsStats[PeriodIndex=1].PacketsReceived\nMipt.LastPeriodsStats[PeriodIndex=2]."
                     "PacketsReceived"),
              "23 0");
}

TEST_F(CMiptTest, CapturesOnlyAChannelThatExists)
{
    Script("Mipt.PcmCaptureEndpoint=None\nMipt.PcmCaptureEnable=Enable");
    unsigned uHost = 1;
    for (const auto& [pszEndpoint, bCaptured] : {std::pair{"Port2", true},
                                                 {"Port2-2", false},
                                                 {"Bri1-2", true},
                                                 {"Bri1-0", false},
                                                 {"Bri1--1", false},
                                                 {"Port9", false},
                                                 {"", false}})
    {
        const std::string strAddress = "127.0.0." + std::to_string(++uHost);
        EXPECT_EQ(
            Script(std::string("Mipt.PcmCaptureEndpoint=\"") + pszEndpoint + "\"\nMipt.PcmCaptureIpAddr=" + strAddress),
            "");
        Settle();
        EXPECT_EQ(Engine().GetPcmCaptureAddress().GetAddress(false) == strAddress.c_str(), bCaptured) << pszEndpoint;
    }
}

} // namespace JxTech
