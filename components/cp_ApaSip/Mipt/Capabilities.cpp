// What the settings of the group mean for the media of a line.
#include "CallManager/CCallProperties.h"
#include "Mipt/CMiptProvisionSupplier.h"
#include "Services/ILQosCtrl.h"

namespace JxTech
{

namespace
{

using namespace MiptSetting;
using CDtmfMethod = CMixOwnerScalar_Mipt_DefaultDtmfTransportMethod;

// For a line or a codec that has none.
constexpr uint8_t uFALLBACK_DTMF_PAYLOAD_TYPE = 96;
constexpr uint8_t uFALLBACK_CODEC_PAYLOAD_TYPE = 97;

// The columns of the bearer mapping, in the order of their symbols.
constexpr ECompressionAlgorithm ms_aeMAPPED_CODECS[] = {
    eALGORITHM_PCMA,       eALGORITHM_PCMU,          eALGORITHM_G723,    eALGORITHM_G726_16,
    eALGORITHM_G726_24,    eALGORITHM_G726_32,       eALGORITHM_G726_40, eALGORITHM_G729,
    eALGORITHM_CLEAR_MODE, eALGORITHM_CLEAR_CHANNEL, eALGORITHM_X_CCD};
constexpr uint8_t ms_auMAPPED_CAPABILITIES[] = {CCallProperties::eITC_3_1_KHZ, CCallProperties::eITC_SPEECH,
                                                CCallProperties::eITC_UNRESTRICTED};

// Null, after an assertion, for what is no voice codec.
const SCodec* FindCodec(ECompressionAlgorithm eCodec)
{
    const bool bG723 = eCodec == eALGORITHM_G723_53 || eCodec == eALGORITHM_G723_63;
    const SCodec* const pstCodec = std::ranges::find(astCODECS, bG723 ? eALGORITHM_G723 : eCodec, &SCodec::m_eCodec);
    return JX_ASSERT(pstCodec != std::end(astCODECS)) ? pstCodec : nullptr;
}

// The others have a detection of their own, or none.
bool UsesGenericVad(ECompressionAlgorithm eCodec)
{
    return eCodec == eALGORITHM_PCMU || eCodec == eALGORITHM_PCMA ||
           (eCodec >= eALGORITHM_G726_40 && eCodec <= eALGORITHM_G726_16);
}

} // namespace

CMiptProvisionSupplier::SLineCaps CMiptProvisionSupplier::ReadLineCaps(const CString& rstrLine)
{
    return {.m_strName = rstrLine,
            .m_vecVoiceCodecs = ListCodecs(rstrLine, &SCodec::m_stVoice),
            .m_vecDataCodecs = ListCodecs(rstrLine, &SCodec::m_stData),
            .m_eSecurityMode = ERtpSecurityMode{GetSymbolPlace(GetNumber(stRTP_MODE, rstrLine))},
            .m_bT38 = IsOn(stT38.m_stEnable, rstrLine)};
}

std::vector<ECompressionAlgorithm> CMiptProvisionSupplier::ListCodecs(std::string_view line,
                                                                      SCodec::SUse SCodec::*pstUse)
{
    std::vector<ECompressionAlgorithm> vecCodecs;
    for (const SCodec& rstCodec : astCODECS)
    {
        if (IsOn((rstCodec.*pstUse).m_stEnable, line))
        {
            vecCodecs.push_back(rstCodec.m_eCodec);
        }
    }
    std::ranges::stable_sort(vecCodecs, std::greater(), [&](ECompressionAlgorithm eCodec) {
        return GetNumber((FindCodec(eCodec)->*pstUse).m_stPriority, line);
    });
    return vecCodecs;
}

const CMiptProvisionSupplier::SLineCaps& CMiptProvisionSupplier::GetLineCaps(unsigned uLineId) const
{
    static const SLineCaps s_stNone;
    const auto it = m_mapLineCaps.find(uLineId);
    return JX_ASSERT(it != m_mapLineCaps.end()) ? it->second : s_stNone;
}

std::vector<ECompressionAlgorithm> CMiptProvisionSupplier::GetCodecsOfAllLines()
{
    std::vector<ECompressionAlgorithm> vecCodecs;
    for (const auto& [uLineId, rstCaps] : m_mapLineCaps)
    {
        vecCodecs.insert(vecCodecs.end(), rstCaps.m_vecVoiceCodecs.begin(), rstCaps.m_vecVoiceCodecs.end());
        vecCodecs.insert(vecCodecs.end(), rstCaps.m_vecDataCodecs.begin(), rstCaps.m_vecDataCodecs.end());
    }
    return vecCodecs;
}

std::optional<uint32_t> CMiptProvisionSupplier::GetOfLine(const SLineSetting& rstSetting, unsigned uLineId)
{
    const CString& rstrLine = GetLineCaps(uLineId).m_strName;
    return rstrLine.IsEmpty() ? std::nullopt : std::optional(GetNumber(rstSetting, rstrLine));
}

ECompressionAlgorithm CMiptProvisionSupplier::GetG723CompressionAlgorithm(unsigned uLineId)
{
    const std::optional<uint32_t> uRate = GetOfLine(stG723_BITRATE, uLineId);
    if (!uRate)
    {
        return eALGORITHM_UNDEFINED;
    }
    return *uRate == CMixOwnerScalar_Mipt_DefaultCodecG723Bitrate::eRate53kbps ? eALGORITHM_G723_53
                                                                               : eALGORITHM_G723_63;
}

void CMiptProvisionSupplier::GetPTimeRange(unsigned uLineId, ECompressionAlgorithm eCodec, uint16_t& ruMin,
                                           uint16_t& ruMax)
{
    if (const SCodec* const pstCodec = FindCodec(eCodec))
    {
        ruMin = GetOfLine(pstCodec->m_stMinPTime, uLineId).value_or(ruMin);
        ruMax = GetOfLine(pstCodec->m_stMaxPTime, uLineId).value_or(ruMax);
    }
    ruMax = std::max(ruMin, ruMax);
}

uint8_t CMiptProvisionSupplier::GetDynamicPayloadType(unsigned uLineId, ECompressionAlgorithm eCodec)
{
    const SCodec* const pstCodec = FindCodec(eCodec);
    if (pstCodec == nullptr || !JX_ASSERT(pstCodec->m_stPayloadType.m_uDefault != 0))
    {
        return uFALLBACK_CODEC_PAYLOAD_TYPE;
    }
    return GetOfLine(pstCodec->m_stPayloadType, uLineId).value_or(uFALLBACK_CODEC_PAYLOAD_TYPE);
}

bool CMiptProvisionSupplier::IsGenericVadOffered(unsigned uLineId)
{
    return std::ranges::any_of(GetLineCaps(uLineId).m_vecVoiceCodecs, UsesGenericVad) &&
           *GetOfLine(stGENERIC_VAD, uLineId) !=
               CMixOwnerScalar_Mipt_DefaultCodecGenericVoiceActivityDetection::eDisable;
}

bool CMiptProvisionSupplier::IsG729VadEnabled(unsigned uLineId)
{
    return GetOfLine(stG729_VAD, uLineId).value_or(0) != 0;
}

std::vector<ICapsProvision::CCodecVsBearerCapsMappingItem> CMiptProvisionSupplier::GetCodecVsBearerCapsMapping()
{
    const CMutexLock lock(GetMutex());
    std::vector<CCodecVsBearerCapsMappingItem> vecItems;
    for (unsigned u = 0; const auto* const pRow = m_bearerMapping.GetRowAt(u); ++u)
    {
        if (pRow->m_EnableMap.Get() != 0)
        {
            vecItems.push_back({ms_aeMAPPED_CODECS[GetSymbolPlace(pRow->m_Codec.Get())],
                                CCodecVsBearerCapsMappingItem::EMappingType{GetSymbolPlace(pRow->m_MappingType.Get())},
                                ms_auMAPPED_CAPABILITIES[GetSymbolPlace(pRow->m_InformationTransferCap.Get())]});
        }
    }
    return vecItems;
}

bool CMiptProvisionSupplier::IsDtmfRelayedViaRtp(unsigned uLineId)
{
    const uint32_t uMethod = GetOfLine(stDTMF_METHOD, uLineId).value_or(CDtmfMethod::eInBand);
    return uMethod == CDtmfMethod::eOutOfBandUsingRtp || uMethod == CDtmfMethod::eSignalingProtocolDependent;
}

bool CMiptProvisionSupplier::IsDtmfRelayedViaSignalling(unsigned uLineId)
{
    const uint32_t uMethod = GetOfLine(stDTMF_METHOD, uLineId).value_or(CDtmfMethod::eInBand);
    return uMethod == CDtmfMethod::eOutOfBandUsingSignalingProtocol ||
           uMethod == CDtmfMethod::eSignalingProtocolDependent;
}

uint8_t CMiptProvisionSupplier::GetDtmfPayloadType(unsigned uLineId)
{
    return GetOfLine(stDTMF_PAYLOAD_TYPE, uLineId).value_or(uFALLBACK_DTMF_PAYLOAD_TYPE);
}

uint16_t CMiptProvisionSupplier::GetT38RedundancyLevel(unsigned uLineId)
{
    return GetOfLine(stT38_REDUNDANCY, uLineId).value_or(0);
}

ICapsProvision::ERtpEncryption CMiptProvisionSupplier::GetRtpEncryption(unsigned uLineId)
{
    const std::optional<uint32_t> uEncryption = GetOfLine(stRTP_ENCRYPTION, uLineId);
    return uEncryption ? ERtpEncryption{GetSymbolPlace(*uEncryption)} : eENCRYPTION_AES_CM_128;
}

ICapsProvision::EKeyManagement CMiptProvisionSupplier::GetKeyManagement(unsigned uLineId)
{
    const std::optional<uint32_t> uManagement = GetOfLine(stKEY_MANAGEMENT, uLineId);
    return uManagement ? EKeyManagement{GetSymbolPlace(*uManagement)} : eKEY_MANAGEMENT_MIKEY;
}

CMiptProvisionSupplier::SMarks CMiptProvisionSupplier::GetMarks(unsigned uServiceClass)
{
    // While the unit boots "LQos" is usually not there yet.
    bool bFound = false;
    ILQosCtrl::SServiceClass stClass;
    if (const auto spQos = QueryCtrl<ILQosCtrl>("LQos"))
    {
        spQos->GetServiceClassInfoS(uServiceClass, bFound, stClass);
    }
    return bFound ? SMarks{stClass.m_uDiffServ, stClass.m_uTrafficClass, static_cast<uint8_t>(stClass.m_uUserPriority)}
                  : SMarks{};
}

} // namespace JxTech
