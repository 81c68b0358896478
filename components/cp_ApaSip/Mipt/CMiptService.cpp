#include "Mipt/CMiptService.h"

#include "Interfaces/ITelIfService.h"
#include "LineEngine/CLineEngine.h"
#include "Mipt/CMiptCallObserver.h"
#include "Mipt/CMiptProvisionSupplier.h"
#include "RtpEngine/CRtpEngine.h"
#include "T38/CT38Connection.h"
#include "Time/FormatLocalTime.h"

namespace JxTech
{

namespace
{

using namespace MixObject;

constexpr uint16_t uLQOS = 2500;
constexpr uint64_t uMS_PER_MINUTE = 60'000;

constexpr SVornMsgInfo ms_stCONNECTION_END{"ConnectionEndStatisticsNotification", 80, eSEV_INFO};
constexpr SVornMsgInfo ms_stPERIOD_END{"PeriodEndStatisticsNotification", 90, eSEV_INFO};

bool IsG711(ECompressionAlgorithm eCodec)
{
    return eCodec == eALGORITHM_PCMU || eCodec == eALGORITHM_PCMA;
}

bool IsCompressed(ECompressionAlgorithm eCodec)
{
    return eCodec >= eALGORITHM_G723 && eCodec <= eALGORITHM_G729;
}

// Empty while the clock is not set.
CString GetLocalTime()
{
    const CTime now(true);
    return now.IsSet() ? FormatLocalTime(now, "%Y/%m/%d %H:%M:%S") : CString();
}

// "Bri1" is the first channel of that line, and "Bri1-2" its second. 0 when there is none.
unsigned FindChannel(const CString& rstrEndpoint)
{
    const CHardwareInfo& rInventory = *CHardwareInfo::Instance();
    unsigned uLineId = 0;
    unsigned uNumber = 1;
    if (!rInventory.GetLineIdFromLineName(rstrEndpoint, uLineId))
    {
        const size_t uDash = rstrEndpoint.View().find('-');
        if (uDash == std::string_view::npos ||
            !rInventory.GetLineIdFromLineName(CString(rstrEndpoint.View().substr(0, uDash)), uLineId))
        {
            return 0;
        }
        uNumber = strtoul(rstrEndpoint.CStr() + uDash + 1, nullptr, 10);
    }
    const std::vector<unsigned> vecChannels = rInventory.GetLineChannelIds(uLineId);
    return uNumber >= 1 && uNumber <= vecChannels.size() ? vecChannels[uNumber - 1] : 0;
}

} // namespace

CMiptService::CMiptService() = default;

CMiptService::~CMiptService() = default;

JxResult CMiptService::Initialize(CApaSipComponentBase* pComponent)
{
    m_pComponent = pComponent;
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {ITelIfService::uSERVICE_KEY},
                                     .m_vecRelatedServices = {uLQOS},
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

ICapsProvision* CMiptService::GetCapsProvision()
{
    JX_ASSERT(m_pSupplier != nullptr);
    return m_pSupplier.get();
}

void CMiptService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CMiptProvisionSupplier>(*this, *m_pComponent->GetTelIfService());
}

void CMiptService::StartServiceA()
{
    GetEventDispatcher<CQosEventDispatcher>().RegisterListener(this, this);
    ConfigureChannels();
    ConfigureTransports();
    ApplyPcmCapture();
    CollectionPeriodReset();
    NotifyStartCompleted(true);
}

void CMiptService::StopServiceA()
{
    if (IsRunning())
    {
        m_pRtpEngine->SetStatisticsManager(nullptr);
    }
    NotifyStopCompleted(true);
}

void CMiptService::OnServiceStopped()
{
    GetEventDispatcher<CQosEventDispatcher>().UnregisterListener(this);
    StopTimer(uTIMER_PERIOD);
    m_pRtpEngine = nullptr;
    m_pCallObserver.reset();
    m_pSupplier.reset();
}

CMiptService::SChannelNeeds CMiptService::GetChannelNeeds(ICapsProvision& rCaps, unsigned uLineId)
{
    const std::vector<ECompressionAlgorithm> vecVoice = rCaps.GetVoiceCodecs(uLineId);
    const std::vector<ECompressionAlgorithm> vecData = rCaps.GetDataCodecs(uLineId);
    const auto itG711 = std::ranges::find_if(vecVoice, IsG711);
    return {.m_bSrtp = rCaps.GetRtpSecurityMode(uLineId) != eRTP_UNSECURE,
            .m_bCompression = std::ranges::any_of(vecVoice, IsCompressed) ||
                              std::ranges::any_of(vecData, IsCompressed) ||
                              (!vecData.empty() && rCaps.IsT38Enabled(uLineId)),
            .m_eEncoding =
                itG711 != vecVoice.end() && *itG711 == eALGORITHM_PCMU ? ePCM_ENCODING_ULAW : ePCM_ENCODING_ALAW};
}

void CMiptService::ConfigureChannels()
{
    CLineEngine& rLineEngine = *m_pComponent->GetTelIfService()->GetLineEngine();
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetLinesInfo())
    {
        const SChannelNeeds stNeeds = GetChannelNeeds(*m_pSupplier, rstLine.m_uId);
        for (const CHardwareInfo::SChannel& rstChannel : rstLine.m_vecChannels)
        {
            rLineEngine.SetSrtpAllowed(rstChannel.m_uId, stNeeds.m_bSrtp);
            rLineEngine.SetCompressedCodecAllowed(rstChannel.m_uId, stNeeds.m_bCompression);
            rLineEngine.SetDefaultPcmEncoding(rstChannel.m_uId, stNeeds.m_eEncoding);
        }
    }
    rLineEngine.ComputeMaxChannelPerDsp();
}

void CMiptService::ConfigureTransports()
{
    m_pRtpEngine = m_pComponent->GetTelIfService()->GetRtpEngine();
    m_pRtpEngine->SetRtpBasePort(m_pSupplier->GetRtpBasePort());
    m_pRtpEngine->SetSrtpBasePort(m_pSupplier->GetSrtpBasePort());
    m_pRtpEngine->SetStatisticsManager(this);
    m_pRtpEngine->ConnectRtpSessionSockets(m_pSupplier->IsSymmetricRtpEnforced());
    CT38Connection::Instance()->SetBasePort(m_pSupplier->GetT38Port(1));

    ApplyMarks(ICapsProvision::uQOS_CLASS_VOICE);
    ApplyMarks(ICapsProvision::uQOS_CLASS_T38);
}

// "LQos" usually starts after this service, and then tells only what changes.
void CMiptService::OnRelatedServiceStart(uint16_t)
{
    ApplyMarks(ICapsProvision::uQOS_CLASS_VOICE);
    ApplyMarks(ICapsProvision::uQOS_CLASS_T38);
}

void CMiptService::ApplyMarks(unsigned uServiceClass)
{
    if (!IsRunning())
    {
        return;
    }
    if (uServiceClass == ICapsProvision::uQOS_CLASS_VOICE)
    {
        const CMiptProvisionSupplier::SMarks stMarks = m_pSupplier->GetMarks(uServiceClass);
        m_pRtpEngine->SetDSFieldValue(eENCODING_NAME_MAX, stMarks.m_uDiffServ, RTP_INVALID_CHANNELID,
                                      RTP_INVALID_CONNECTIONID);
        m_pRtpEngine->SetTrafficClass(eENCODING_NAME_MAX, stMarks.m_uTrafficClass, RTP_INVALID_CHANNELID,
                                      RTP_INVALID_CONNECTIONID);
        m_pRtpEngine->SetUserPriority(eENCODING_NAME_MAX, stMarks.m_uUserPriority, RTP_INVALID_CHANNELID,
                                      RTP_INVALID_CONNECTIONID);
    }
    else if (uServiceClass == ICapsProvision::uQOS_CLASS_T38)
    {
        const CMiptProvisionSupplier::SMarks stMarks = m_pSupplier->GetMarks(uServiceClass);
        CT38Connection& rT38 = *CT38Connection::Instance();
        rT38.SetTOS(stMarks.m_uDiffServ);
        rT38.SetTrafficClass(stMarks.m_uTrafficClass);
        rT38.SetIeee8021QUserPriority(stMarks.m_uUserPriority != uNO_USER_PRIORITY, stMarks.m_uUserPriority);
    }
}

void CMiptService::ApplyPcmCaptureA()
{
    PostToThread([this] { ApplyPcmCapture(); });
}

void CMiptService::SetPcmCapturePerCallA(unsigned uChannel)
{
    PostToThread([this, uChannel] {
        m_uMarkedCallChannel = uChannel;
        ApplyPcmCapture();
    });
}

void CMiptService::ApplyPcmCapture()
{
    if (!IsRunning())
    {
        return;
    }
    const CString strAddress = m_pSupplier->GetText(MiptPcmCaptureIpAddr);
    const CString strEndpoint = m_pSupplier->GetText(MiptPcmCaptureEndpoint);
    const bool bOn = m_pSupplier->IsOn(MiptPcmCaptureEnable) && !strAddress.IsEmpty();
    if (!bOn || !strEndpoint.IsEmpty())
    {
        m_pCallObserver.reset();
    }
    else if (m_pCallObserver == nullptr)
    {
        m_uMarkedCallChannel = 0;
        m_pCallObserver =
            std::make_unique<CMiptCallObserver>([this](unsigned uChannel) { SetPcmCapturePerCallA(uChannel); });
    }

    CLineEngineProvision& rEngine = *m_pComponent->GetTelIfService()->GetLineEngineProvision();
    const unsigned uChannel = strEndpoint.IsEmpty() ? m_uMarkedCallChannel : FindChannel(strEndpoint);
    if (bOn && uChannel != 0)
    {
        const CSocketAddr address(strAddress.CStr());
        rEngine.SetPcmCapture(uChannel, true, &address);
    }
    else
    {
        rEngine.SetPcmCapture(1, false, nullptr); // It ends the capture of whichever channel.
    }
}

void CMiptService::CollectionPeriodReset()
{
    m_period.Reset();
    StopTimer(uTIMER_PERIOD);
    if (const uint32_t uMinutes = m_pSupplier->GetNumber(MiptStatsCollectionPeriodDuration); uMinutes != 0)
    {
        m_period.m_strPeriodBeginning = GetLocalTime();
        m_pITimerService->StartTimer(this, uTIMER_PERIOD, uMinutes * uMS_PER_MINUTE, nullptr,
                                     ITimerService::eAFTER_SERVICE);
    }
}

void CMiptService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped && IsRunning())
    {
        EndPeriod();
    }
}

void CMiptService::EndPeriod()
{
    const CString strNow = GetLocalTime();
    m_pRtpEngine->SummarizeStatistics(m_period);
    m_period.m_strPeriodEnd = strNow;
    m_pSupplier->AddCollectionPeriodStatistics(m_period);
    if (m_pSupplier->IsOn(MiptStatsPerPeriodNotificationEnable))
    {
        NotifyStatistics(ms_stPERIOD_END, m_period);
    }
    m_period.Reset();
    m_period.m_strPeriodBeginning = strNow;
}

void CMiptService::EvConnectionClosed(const CRtpMonitoredStatistics& rTotal,
                                      const CRtpMonitoredStatistics& rDifferential)
{
    PostToThread([this, total = rTotal, differential = rDifferential] {
        if (!IsRunning()) // It has stopped while they were on their way.
        {
            return;
        }
        m_pSupplier->AddConnectionStatistics(total);
        if (m_pSupplier->IsOn(MiptStatsPerConnectionNotificationEnable))
        {
            NotifyStatistics(ms_stCONNECTION_END, total);
        }
        if (m_pSupplier->GetNumber(MiptStatsCollectionPeriodDuration) != 0)
        {
            m_period.Summarize(differential);
        }
    });
}

// Only the text of a period has places for the last two.
void CMiptService::NotifyStatistics(const SVornMsgInfo& rstMessage, const CRtpMonitoredStatistics& rStatistics) const
{
    const auto low = [](uint64_t uCount) { return static_cast<uint32_t>(uCount); };
    Notify(rstMessage, {low(rStatistics.m_uPacketsSent), low(rStatistics.m_uPacketsReceived),
                        rStatistics.m_uPacketsLost, low(rStatistics.m_uOctetsSent), low(rStatistics.m_uOctetsReceived),
                        rStatistics.GetJitterMin(), rStatistics.m_uJitterMax, GetAverageJitter(rStatistics),
                        rStatistics.GetLatencyMin(), rStatistics.m_uLatencyMax, GetAverageLatency(rStatistics),
                        rStatistics.m_strPeriodBeginning, rStatistics.m_strPeriodEnd});
}

} // namespace JxTech
