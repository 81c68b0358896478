// The objects of the group: which there are, what they accept, and what a change does.
#include "Mipt/CMiptProvisionSupplier.h"

#include "ApaSip/CApaSipProvisionUtility.h"
#include "Interfaces/ITelIfService.h"
#include "LineEngine/CLineEngine.h"
#include "Mipt/CMiptService.h"
#include "Mix/CMixManager.h"

namespace JxTech
{

namespace
{

using namespace MiptSetting;

constexpr unsigned uBEARER_MAPPINGS = 3;
constexpr SUnalignedUInt16 uEVERYTHING = 0; // In place of the object that has changed.

// Those that are read once, when the service starts.
bool NeedsRestart(SUnalignedUInt16 uObject)
{
    constexpr SUnalignedUInt16 auOTHERS[] = {MiptIpTransportRtpBasePort,        MiptIpTransportSrtpBasePort,
                                             MiptIpTransportT38BasePort,        MiptAllowUnsecureT38WithSrtp,
                                             MiptEnforceSymmetricRtpEnable,     MiptEpSpecificCodecT38EnableConfig,
                                             MiptEpSpecificSecurityEnableConfig};
    const auto isOf = [uObject](const SCodec::SUse& rstUse) {
        return rstUse.m_stEnable.Has(uObject) || rstUse.m_stPriority.Has(uObject);
    };
    const auto listsCodec = [&](const SCodec& rstCodec) {
        return uObject == rstCodec.m_uEnableConfig || isOf(rstCodec.m_stVoice) || isOf(rstCodec.m_stData);
    };
    return std::ranges::any_of(astCODECS, listsCodec) || isOf(stT38) || stRTP_MODE.Has(uObject) ||
           std::ranges::count(auOTHERS, uObject) != 0;
}

bool IsValid(SUnalignedUInt16 uObject, const CMixValue& rValue)
{
    if (uObject == MiptPcmCaptureIpAddr)
    {
        return rValue.GetText().empty() || CSocketAddr(CString(rValue.GetText()).CStr()).IsValidAddress();
    }
    for (const SCodec& rstCodec : astCODECS)
    {
        if (rstCodec.m_stMinPTime.Has(uObject) || rstCodec.m_stMaxPTime.Has(uObject))
        {
            const SPTimeRule& rstRule = rstCodec.m_stPTimeRule;
            const uint32_t uMs = rValue.GetUInt32();
            return uMs % rstRule.m_uStep == 0 && uMs >= rstRule.m_uMin && uMs <= rstRule.m_uMax;
        }
    }
    return true;
}

JxResult Validate(SUnalignedUInt16 uObject, const CMixValue& rOld, const CMixValue& rNew,
                  CVornConfigRequestInfo& rReply)
{
    if (!IsValid(uObject, rNew))
    {
        return resFE_MIX_VALUE_OUT_OF_RANGE;
    }
    rReply.m_bNeedRestart |= !(rOld == rNew) && NeedsRestart(uObject); // The two are equal while it registers.
    return resS_OK;
}

} // namespace

CMiptProvisionSupplier::CMiptProvisionSupplier(CMiptService& rService, ITelIfService& rTelIf)
    : m_rService(rService), m_rTelIf(rTelIf)
{
    Initialize(&rService);
}

void CMiptProvisionSupplier::InitializeObjects()
{
    const std::vector<CHardwareInfo::SLine> vecLines = CHardwareInfo::Instance()->GetLinesInfo();
    AddObjects(vecLines);
    ApplyToChannels(uEVERYTHING, nullptr);
    ApplyDspStats();

    for (const CHardwareInfo::SLine& rstLine : vecLines)
    {
        m_mapLineCaps[rstLine.m_uId] = ReadLineCaps(rstLine.m_strName);
    }
    m_bUnsecureT38WithSrtp = IsOn(MiptAllowUnsecureT38WithSrtp);
}

void CMiptProvisionSupplier::AddObjects(const std::vector<CHardwareInfo::SLine>& rvecLines)
{
    // All scalars of the group, up to those that every service has.
    for (SUnalignedUInt16 uObject = MiptDefaultCodecGenericVoiceActivityDetection; uObject < MiptMinSeverity; ++uObject)
    {
        if (GetMixObject(uObject).GetObjectType() == eMIX_OT_SCALAR)
        {
            AddScalars({uObject});
        }
    }
    Add(m_resetPeriod);

    AddTables<CMixOwnerTable_Mipt_EpSpecificCodec, CMixOwnerTable_Mipt_EpSpecificCodecG711Mulaw,
              CMixOwnerTable_Mipt_EpSpecificCodecG711Alaw, CMixOwnerTable_Mipt_EpSpecificCodecG723,
              CMixOwnerTable_Mipt_EpSpecificCodecG726r16kbps, CMixOwnerTable_Mipt_EpSpecificCodecG726r24kbps,
              CMixOwnerTable_Mipt_EpSpecificCodecG726r32kbps, CMixOwnerTable_Mipt_EpSpecificCodecG726r40kbps,
              CMixOwnerTable_Mipt_EpSpecificCodecG729, CMixOwnerTable_Mipt_EpSpecificCodecT38,
              CMixOwnerTable_Mipt_EpSpecificCodecClearMode, CMixOwnerTable_Mipt_EpSpecificCodecClearChannel,
              CMixOwnerTable_Mipt_EpSpecificCodecXCCD, CMixOwnerTable_Mipt_EpSpecificJitterBuffer,
              CMixOwnerTable_Mipt_EpSpecificDtmfTransport, CMixOwnerTable_Mipt_EpSpecificSecurity>(
        CApaSipProvisionUtility::GenerateLineKeys(rvecLines));
    Add(m_lastConnections.GetStub(), MiptLastConnectionsStats, &m_lastConnections);
    Add(m_lastPeriods.GetStub(), MiptLastPeriodsStats, &m_lastPeriods);

    if (!CHardwareInfo::Instance()->GetIsdnLinesInfo().empty())
    {
        CVector<CMixKey> vecRows;
        CApaSipProvisionUtility::GenerateLinearIndexs(1, uBEARER_MAPPINGS, vecRows);
        Add(m_bearerMapping, &vecRows);
    }
}

JxResult CMiptProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                                                CVornConfigRequestInfo& rReply, bool, bool)
{
    return Validate(uScalar, rOld, rNew, rReply);
}

JxResult CMiptProvisionSupplier::ValidateColumnar(SUnalignedUInt16, const CMixKey&, SUnalignedUInt16 uColumnar,
                                                  const CMixValue& rOld, CMixValue& rNew,
                                                  CVornConfigRequestInfo& rReply, bool, bool)
{
    return Validate(uColumnar, rOld, rNew, rReply);
}

void CMiptProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                         CVornConfigRequestInfo&, bool, bool bInitializing)
{
    CLineEngineProvision& rEngine = *m_rTelIf.GetLineEngineProvision();
    switch (uScalar)
    {
    case MiptDefaultCodecT38FinalFramesRedundancy:
        rEngine.SetNbDuplicatesForT38FinalFrames(rNew.GetUInt32());
        break;
    case MiptDefaultCodecT38NoSignalTimeout:
        rEngine.SetT38NoSignalTimeout(rNew.GetUInt32());
        break;
    case MiptInteropDtmfRtpInitialPacketQty:
        rEngine.SetDtmfRtpInitialPacketQty(rNew.GetUInt32());
        break;
    case MiptDspTracingEnable:
        m_rTelIf.GetLineEngine()->SetDimTraceLevelA(rNew.GetBool() ? CLineEngine::eDIM_TRACE_DETAILS
                                                                   : CLineEngine::eDIM_TRACE_ERRORS);
        break;
    default:
        if (!bInitializing) // These go with others, which may not be there yet.
        {
            ApplyJointly(uScalar);
        }
        break;
    }
}

void CMiptProvisionSupplier::ApplyJointly(SUnalignedUInt16 uScalar)
{
    switch (uScalar)
    {
    case MiptStatsCollectionPeriodDuration:
        m_rService.CollectionPeriodReset();
        break;
    case MiptPcmCaptureEnable:
    case MiptPcmCaptureEndpoint:
    case MiptPcmCaptureIpAddr:
        m_rService.ApplyPcmCaptureA();
        break;
    case MiptDspStatsEnable:
    case MiptDspStatsInterval:
    case MiptDspStatsFilter:
        ApplyDspStats();
        break;
    default:
        ApplyToChannels(uScalar, nullptr);
        break;
    }
}

void CMiptProvisionSupplier::ApplyColumnar(SUnalignedUInt16, const CMixKey& rKey, SUnalignedUInt16 uColumnar,
                                           const CMixValue&, const CMixValue&, CVornConfigRequestInfo&, bool,
                                           bool bInitializing)
{
    if (!bInitializing && rKey[0]->GetValueType() == eMIX_VT_OCTETSTRING)
    {
        ApplyToChannels(uColumnar, &rKey);
    }
}

JxResult CMiptProvisionSupplier::ExecuteCommand(SUnalignedUInt16, const CMixValue&, CVornConfigRequestInfo&)
{
    m_rService.CollectionPeriodReset();
    return resS_OK;
}

// For the line of the row, or for all.
void CMiptProvisionSupplier::ApplyToChannels(SUnalignedUInt16 uChanged, const CMixKey* pRow)
{
    for (const CHardwareInfo::SLine& rstLine : CHardwareInfo::Instance()->GetLinesInfo())
    {
        if (pRow != nullptr && rstLine.m_strName != (*pRow)[0]->GetText())
        {
            continue;
        }
        for (const CHardwareInfo::SChannel& rstChannel : rstLine.m_vecChannels)
        {
            ApplyJitterBuffer(rstLine.m_strName, rstChannel.m_uId);
            ApplyDetections(rstLine.m_strName, rstChannel.m_uId);
            ApplyDynamicPayloadInfo(rstLine.m_strName, rstChannel.m_uId, uChanged);
        }
    }
}

void CMiptProvisionSupplier::ApplyJitterBuffer(std::string_view line, unsigned uChannel)
{
    using CEngine = CLineEngineProvision;
    struct SLengths
    {
        uint32_t m_uMinMs;
        uint32_t m_uMaxMs;
    };
    constexpr SLengths astLEVELS[] = {{10, 40}, {30, 90}, {50, 125}, {70, 135}}; // Latency, normal, quality, fax.
    constexpr CEngine::EJitterBufferType aeTYPES[] = {CEngine::eJITTER_BUFFER_ADAPT_IMMEDIATELY,
                                                      CEngine::eJITTER_BUFFER_ADAPT_SILENCE,
                                                      CEngine::eJITTER_BUFFER_FIXED};

    SLengths stVoice{GetNumber(stJITTER_MIN, line), GetNumber(stJITTER_MAX, line)};
    CEngine::SJitterBuffer stData{0, 67, 135, CEngine::eJITTER_BUFFER_FIXED};
    if (const uint32_t uLevel = GetNumber(stJITTER_LEVEL, line);
        uLevel != CMixOwnerScalar_Mipt_DefaultJitterBufferLevel::eCustom)
    {
        stVoice = astLEVELS[GetSymbolPlace(uLevel)];
    }
    else
    {
        stData.m_uMinMs = GetNumber(stVBD_JITTER_MIN, line);
        stData.m_uNominalMs = GetNumber(stVBD_JITTER_NOMINAL, line);
        stData.m_uMaxMs = GetNumber(stVBD_JITTER_MAX, line);
        stData.m_eType = aeTYPES[GetSymbolPlace(GetNumber(stVBD_JITTER_TYPE, line))];
    }
    m_rTelIf.GetLineEngineProvision()->SetJitterBuffer(
        uChannel, stVoice.m_uMinMs, (stVoice.m_uMinMs + stVoice.m_uMaxMs) / 2, stVoice.m_uMaxMs, stData.m_uMinMs,
        stData.m_uNominalMs, stData.m_uMaxMs, stData.m_eType);
}

void CMiptProvisionSupplier::ApplyDetections(std::string_view line, unsigned uChannel)
{
    CLineEngineProvision& rEngine = *m_rTelIf.GetLineEngineProvision();
    rEngine.SetVAD(uChannel, CLineEngineProvision::EVADLevel{GetSymbolPlace(GetNumber(stGENERIC_VAD, line))});
    rEngine.SetT38DetectionThreshold(
        uChannel, CLineEngineProvision::ET38DetectionThreshold{GetSymbolPlace(GetNumber(stT38_THRESHOLD, line))});
}

// Not at every change: it also tells whether the codec is enabled, and that is to wait for the next start.
void CMiptProvisionSupplier::ApplyDynamicPayloadInfo(std::string_view line, unsigned uChannel,
                                                     SUnalignedUInt16 uChanged)
{
    for (const SCodec& rstCodec : astCODECS)
    {
        if (rstCodec.m_stPayloadType.m_uDefault != 0 &&
            (uChanged == uEVERYTHING || rstCodec.m_stPayloadType.Has(uChanged)))
        {
            m_rTelIf.GetLineEngineProvision()->SetDynamicPayloadCodecsInfo(
                uChannel, rstCodec.m_eCodec,
                {static_cast<uint8_t>(GetNumber(rstCodec.m_stPayloadType, line)),
                 IsOn(rstCodec.m_stVoice.m_stEnable, line), IsOn(rstCodec.m_stData.m_stEnable, line)});
        }
    }
}

void CMiptProvisionSupplier::ApplyDspStats()
{
    m_rTelIf.GetLineEngineProvision()->SetDspStats(IsOn(MiptDspStatsEnable), GetNumber(MiptDspStatsInterval),
                                                   GetNumber(MiptDspStatsFilter));
}

void CMiptProvisionSupplier::AddConnectionStatistics(const CRtpMonitoredStatistics& rStatistics)
{
    const CMutexLock lock(GetMutex());
    m_lastConnections.Append(rStatistics);
}

void CMiptProvisionSupplier::AddCollectionPeriodStatistics(const CRtpMonitoredStatistics& rStatistics)
{
    const CMutexLock lock(GetMutex());
    m_lastPeriods.Append(rStatistics);
}

} // namespace JxTech
