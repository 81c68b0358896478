#pragma once

#include "MediaTransport/Encodings.h"

#include <vector>

namespace JxTech
{

enum ERtpSecurityMode : uint32_t
{
    eRTP_UNSECURE = 0,
    eRTP_SECURE = 1,
    eRTP_SECURE_WITH_FALLBACK = 2 // SRTP is preferred, and plain RTP accepted.
};

// What media a line may offer and accept. Any thread may ask, as long as "Mipt" runs.
//
// The lists of codecs, the security mode and the two flags of T.38 are those of the service's start; everything else
// follows the settings. Lines are named by their ids.
class ICapsProvision
{
public:
    enum ERtpEncryption : uint32_t
    {
        eENCRYPTION_NULL = 0,
        eENCRYPTION_AES_CM_128 = 1
    };

    enum EKeyManagement : uint32_t
    {
        eKEY_MANAGEMENT_MIKEY = 0,
        eKEY_MANAGEMENT_SDES = 1
    };

    // The service classes of "LQos".
    static constexpr unsigned uQOS_CLASS_VOICE = 200;
    static constexpr unsigned uQOS_CLASS_T38 = 300;

    // What an ISDN call of one bearer capability does with a codec.
    struct CCodecVsBearerCapsMappingItem
    {
        enum EMappingType : uint32_t
        {
            ePRIORITIZE = 0, // Puts it first.
            eSELECT = 1      // Offers no other.
        };

        ECompressionAlgorithm m_eCodec;
        EMappingType m_eMappingType;
        uint8_t m_uInformationTransferCap; // A CCallProperties::EItc.

        bool operator==(const CCodecVsBearerCapsMappingItem&) const = default;
    };

    // The preferred codec first. G.723 stands there without its rate, and T.38 never.
    virtual std::vector<ECompressionAlgorithm> GetVoiceCodecs(unsigned uLineId) = 0;
    virtual std::vector<ECompressionAlgorithm> GetDataCodecs(unsigned uLineId) = 0;
    // For voice or for data, in no order.
    virtual std::vector<ECompressionAlgorithm> GetCodecsOfAllLines() = 0;
    virtual ECompressionAlgorithm GetG723CompressionAlgorithm(unsigned uLineId) = 0; // With its rate.
    // In ms; the maximum is never below the minimum.
    virtual void GetPTimeRange(unsigned uLineId, ECompressionAlgorithm eCodec, uint16_t& ruMin, uint16_t& ruMax) = 0;
    virtual uint8_t GetDynamicPayloadType(unsigned uLineId, ECompressionAlgorithm eCodec) = 0;
    virtual bool IsGenericVadOffered(unsigned uLineId) = 0; // It is on, and the line has a voice codec that uses it.
    virtual bool IsG729VadEnabled(unsigned uLineId) = 0;
    virtual std::vector<CCodecVsBearerCapsMappingItem> GetCodecVsBearerCapsMapping() = 0;

    virtual bool IsDtmfRelayedViaRtp(unsigned uLineId) = 0;
    virtual bool IsDtmfRelayedViaSignalling(unsigned uLineId) = 0;
    virtual uint8_t GetDtmfPayloadType(unsigned uLineId) = 0;
    // Whether a "telephone-event" payload that is there for the hook flash announces the digits too.
    virtual bool IsRtpEventRelayAllowed(unsigned uLineId) = 0;

    virtual bool IsT38Enabled(unsigned uLineId) = 0;
    virtual bool IsUnsecureT38AllowedWithSrtp() = 0;
    virtual bool IsT38NoSignalEnabled() = 0;
    virtual uint16_t GetT38RedundancyLevel(unsigned uLineId) = 0;
    virtual uint16_t GetT38Port(unsigned uChannelId) = 0;

    virtual ERtpSecurityMode GetRtpSecurityMode(unsigned uLineId) = 0;
    virtual ERtpEncryption GetRtpEncryption(unsigned uLineId) = 0;
    virtual EKeyManagement GetKeyManagement(unsigned uLineId) = 0;

    virtual uint16_t GetRtpBasePort() = 0;
    virtual uint16_t GetSrtpBasePort() = 0;
    virtual bool IsSymmetricRtpEnforced() = 0;

    // These wait for "LQos". Without it they answer 0 and uNO_USER_PRIORITY.
    virtual uint8_t GetDiffServ(unsigned uServiceClass) = 0;
    virtual uint8_t GetUserPriority(unsigned uServiceClass) = 0;

protected:
    ~ICapsProvision() = default;
};

} // namespace JxTech
