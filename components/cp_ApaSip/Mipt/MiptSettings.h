#pragma once

#include "ApaSip/CLineSettingsSupplier.h"
#include "GeneratedDefs/Mipt.h"
#include "MediaTransport/Encodings.h"

// Which objects of the group belong together.
namespace JxTech::MiptSetting
{

using namespace MixObject;

// In ms.
struct SPTimeRule
{
    uint32_t m_uStep = 10;
    uint32_t m_uMin = 10;
    uint32_t m_uMax = 30;
};

// What a codec does not have is empty.
struct SCodec
{
    struct SUse
    {
        SLineSetting m_stEnable;
        SLineSetting m_stPriority;
    };

    ECompressionAlgorithm m_eCodec;
    SUnalignedUInt16 m_uEnableConfig;
    SUse m_stVoice;
    SLineSetting m_stMinPTime;
    SLineSetting m_stMaxPTime;
    SUse m_stData = {};
    SLineSetting m_stPayloadType = {};
    SPTimeRule m_stPTimeRule = {};
};

#define SETTING(Codec, Name)                                                                                           \
    SLineSetting                                                                                                       \
    {                                                                                                                  \
        MiptDefaultCodec##Codec##Name, MiptEpSpecificCodec##Codec##Name                                                \
    }
#define USE(Codec, Use)                                                                                                \
    SCodec::SUse                                                                                                       \
    {                                                                                                                  \
        SETTING(Codec, Use##Enable), SETTING(Codec, Use##Priority)                                                     \
    }
#define VOICE(Codec)                                                                                                   \
    MiptEpSpecificCodec##Codec##EnableConfig, USE(Codec, Voice), SETTING(Codec, MinPTime), SETTING(Codec, MaxPTime)

// Codecs of equal priority are offered in this order.
inline constexpr SCodec astCODECS[] = {
    {eALGORITHM_PCMU, VOICE(G711Mulaw), USE(G711Mulaw, Data)},
    {eALGORITHM_G729, VOICE(G729), {}, {}, {10, 20, 80}},
    {eALGORITHM_G723, VOICE(G723), {}, {}, {30, 30, 60}},
    {eALGORITHM_PCMA, VOICE(G711Alaw), USE(G711Alaw, Data)},
    {eALGORITHM_G726_40, VOICE(G726r40kbps), USE(G726r40kbps, Data), SETTING(G726r40kbps, PayloadType)},
    {eALGORITHM_G726_32, VOICE(G726r32kbps), USE(G726r32kbps, Data), SETTING(G726r32kbps, PayloadType)},
    {eALGORITHM_G726_24, VOICE(G726r24kbps), {}, SETTING(G726r24kbps, PayloadType)},
    {eALGORITHM_G726_16, VOICE(G726r16kbps), {}, SETTING(G726r16kbps, PayloadType)},
    {eALGORITHM_CLEAR_MODE, VOICE(ClearMode), USE(ClearMode, Data), SETTING(ClearMode, PayloadType)},
    {eALGORITHM_CLEAR_CHANNEL, VOICE(ClearChannel), USE(ClearChannel, Data), SETTING(ClearChannel, PayloadType)},
    {eALGORITHM_X_CCD, VOICE(XCCD), USE(XCCD, Data), SETTING(XCCD, PayloadType)},
};

inline constexpr SCodec::SUse stT38 = USE(T38, Data);
inline constexpr SLineSetting stT38_REDUNDANCY = SETTING(T38, RedundancyLevel);
inline constexpr SLineSetting stT38_THRESHOLD = SETTING(T38, DetectionThreshold);
inline constexpr SLineSetting stG723_BITRATE = SETTING(G723, Bitrate);
inline constexpr SLineSetting stG729_VAD = SETTING(G729, VoiceActivityDetection);
inline constexpr SLineSetting stGENERIC_VAD = SETTING(, GenericVoiceActivityDetection);

#undef VOICE
#undef USE
#undef SETTING

inline constexpr SLineSetting stJITTER_LEVEL{MiptDefaultJitterBufferLevel, MiptEpSpecificJitterBufferLevel};
inline constexpr SLineSetting stJITTER_MIN{MiptDefaultJitterBufferCustomMinLength,
                                           MiptEpSpecificJitterBufferCustomMinLength};
inline constexpr SLineSetting stJITTER_MAX{MiptDefaultJitterBufferCustomMaxLength,
                                           MiptEpSpecificJitterBufferCustomMaxLength};
inline constexpr SLineSetting stVBD_JITTER_MIN{MiptDefaultVbdJitterBufferCustomMinLength,
                                               MiptEpSpecificJitterBufferCustomVbdMinLength};
inline constexpr SLineSetting stVBD_JITTER_NOMINAL{MiptDefaultVbdJitterBufferCustomNomLength,
                                                   MiptEpSpecificJitterBufferCustomVbdNomLength};
inline constexpr SLineSetting stVBD_JITTER_MAX{MiptDefaultVbdJitterBufferCustomMaxLength,
                                               MiptEpSpecificJitterBufferCustomVbdMaxLength};
inline constexpr SLineSetting stVBD_JITTER_TYPE{MiptDefaultVbdJitterBufferType,
                                                MiptEpSpecificJitterBufferCustomVbdJitterBufferType};

inline constexpr SLineSetting stDTMF_METHOD{MiptDefaultDtmfTransportMethod, MiptEpSpecificDtmfTransportMethod};
inline constexpr SLineSetting stDTMF_PAYLOAD_TYPE{MiptDefaultDtmfTransportPayloadType,
                                                  MiptEpSpecificDtmfTransportPayloadType};

inline constexpr SLineSetting stRTP_MODE{MiptDefaultSecurityRtpMode, MiptEpSpecificSecurityRtpMode};
inline constexpr SLineSetting stKEY_MANAGEMENT{MiptDefaultSecurityKeyManagement, MiptEpSpecificSecurityKeyManagement};
inline constexpr SLineSetting stRTP_ENCRYPTION{MiptDefaultSecurityRtpEncryption, MiptEpSpecificSecurityRtpEncryption};

} // namespace JxTech::MiptSetting
