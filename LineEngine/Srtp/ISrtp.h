#pragma once

#include "ECom/IEComUnknown.h"
#include "Srtp/CMasterKey.h"

// The faces of CSrtp, which protects the RTCP of one connection by RFC 3711. It has no lock: it is configured while
// nobody gives it packets.
namespace JxTech
{

inline constexpr SEComGuid CLSID_CSrtp{"CSrtp"};

inline constexpr JxResult resSW_SRTP_NOT_ACTIVE{0x40010400}; // The packet was left alone.
inline constexpr JxResult resSW_SRTP_KEY_USAGE_LIMIT{0x40010401};
inline constexpr JxResult resFE_SRTP_MASTER_KEY_NOT_SET{0x80010400};
inline constexpr JxResult resFE_SRTP_NO_MASTER_KEY{0x80010402};
inline constexpr JxResult resFE_SRTP_KEY_EXPIRED{0x80010403};
inline constexpr JxResult resFE_SRTP_NO_FITTING_KEY{0x80010404};
inline constexpr JxResult resFE_SRTP_AUTHENTICATION{0x80010405};
inline constexpr JxResult resFE_SRTP_NO_CONTEXT{0x80010406};
inline constexpr JxResult resFE_SRTP_REPLAYED{0x80010407};
inline constexpr JxResult resFE_SRTP_OTHER_KEY_OPEN{0x80010408};
inline constexpr JxResult resFE_SRTP_NO_KEY_OPEN{0x80010409};

// The contexts of the voice packets live in the DSP: to name one here answers resFE_SRTP_NO_CONTEXT.
enum ESrtpContext : uint32_t
{
    eSRTP_CONTEXT_RTP_SEND,
    eSRTP_CONTEXT_RTP_RECV,
    eSRTP_CONTEXT_RTCP_SEND,
    eSRTP_CONTEXT_RTCP_RECV,
    eSRTP_CONTEXT_ALL
};

enum ESrtpKeyDerivation : uint32_t
{
    eSRTP_KEY_DERIVATION_AES_CM = 1
};

// Lengths are in bytes.
struct SSrtpConfig
{
    bool m_bEnabled = true;
    uint32_t m_uSrtcpIndex = 0;
    bool m_bEncryption = true;     // AES in counter mode.
    bool m_bAuthentication = true; // HMAC-SHA1.
    bool m_bMki = false;
    unsigned m_uMkiLength = 0;
    unsigned m_uEncryptionKeyLength = 16;
    unsigned m_uAuthKeyLength = 20;
    unsigned m_uSaltLength = uSRTP_SALT_SIZE;
    unsigned m_uAuthTagLength = 10;
    unsigned m_uExtraKeyLength = 0; // Only kept.
    ESrtpKeyDerivation m_eKeyDerivation = eSRTP_KEY_DERIVATION_AES_CM;
};

// All that one context knows. Its index and SSRC are those of the last packet.
struct SSrtpContextState
{
    static constexpr unsigned uMAX_MASTER_KEYS = 4;
    static constexpr unsigned uMAX_AUTH_KEY_SIZE = 100;

    SSrtpConfig m_stConfig;
    uint32_t m_uSsrc = 0;
    std::array<uint8_t, uSRTP_MAX_MKI_SIZE> m_auMki{};

    std::array<CMasterKey, uMAX_MASTER_KEYS> m_aMasterKeys; // A ring.
    unsigned m_uMasterKeys = 0;
    unsigned m_uNextSlot = 0;
    bool m_bKeyPending = false;

    std::array<uint8_t, uSRTP_MAX_KEY_SIZE> m_auEncryptionKey{};
    std::array<uint8_t, uMAX_AUTH_KEY_SIZE> m_auAuthKey{};
    std::array<uint8_t, uSRTP_SALT_SIZE> m_auSalt{};
};

class ISrtpCfg : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISrtpCfg"};

    // A master key has protected as many packets as its limit says. A new limit brings another call.
    using KeyUsageCallback = void (*)(uint64_t uIndex, void* pOpaque, uint64_t& ruLimit);

    virtual void SetEnable(bool bEnable) = 0;
    virtual bool IsEnabled() const = 0;
    // Stops at the first value that is refused.
    virtual JxResult SetConfiguration(ESrtpContext eContext, const SSrtpConfig& rstConfig) = 0;
    virtual JxResult GetConfiguration(ESrtpContext eContext, SSrtpContextState& rstState) = 0;
    // Of the next packet that is sent.
    virtual void SetSrtcpIndex(uint32_t uIndex) = 0;
    virtual uint32_t GetSrtcpIndex() const = 0;

    virtual JxResult SetEncryption(ESrtpContext eContext, bool bOn) = 0;
    virtual JxResult SetAuthentication(ESrtpContext eContext, bool bOn) = 0;
    virtual JxResult SetMkiUsage(ESrtpContext eContext, bool bUse, unsigned uLength) = 0;
    virtual JxResult SetEncryptionKeyLength(ESrtpContext eContext, unsigned uLength) = 0;
    virtual JxResult SetAuthKeyLength(ESrtpContext eContext, unsigned uLength) = 0;
    virtual JxResult SetSaltLength(ESrtpContext eContext, unsigned uLength) = 0;
    virtual JxResult SetAuthTagLength(ESrtpContext eContext, unsigned uLength) = 0;
    virtual JxResult SetExtraKeyLength(ESrtpContext eContext, unsigned uLength) = 0;
    virtual JxResult SetKeyDerivation(ESrtpContext eContext, ESrtpKeyDerivation eKeyDerivation) = 0;
    // By how much a packet grows.
    virtual JxResult GetOverhead(ESrtpContext eContext, uint16_t& ruOverhead) = 0;

    // In between, ISrtpMasterKey fills the key in. A context keeps its four newest.
    virtual JxResult OpenMasterKey(ESrtpContext eContext) = 0;
    virtual JxResult CloseMasterKey() = 0;
    virtual JxResult SetKeyUsageCallback(ESrtpContext eContext, KeyUsageCallback pfnCallback, void* pOpaque) = 0;
};

// The operations of CMasterKey, on the key that is open.
class ISrtpMasterKey : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISrtpMasterKey"};

    virtual JxResult Reset() = 0;
    virtual JxResult SetMasterKey(std::span<const uint8_t> key) = 0;
    virtual JxResult SetMasterSalt(std::span<const uint8_t> salt) = 0;
    virtual JxResult SetKeyDerivationRate(unsigned uExponent) = 0;
    virtual JxResult SetSrtpLifetime(uint64_t uPackets) = 0;
    virtual JxResult SetSrtcpLifetime(uint64_t uPackets) = 0;
    virtual JxResult SetFromIndex(uint64_t uIndex) = 0;
    virtual JxResult SetToIndex(uint64_t uIndex) = 0;
    virtual JxResult SetMki(std::span<const uint8_t> mki) = 0;
    virtual JxResult SetKeyUsageLimit(uint64_t uPackets) = 0;
};

class ISrtpProtect : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISrtpProtect"};

    // The two may begin at the same byte. The output is the room there is, and is cut to what was written.
    struct SPacket
    {
        std::span<const uint8_t> m_in;
        std::span<uint8_t> m_out;
    };

    virtual JxResult ProtectRtcp(SPacket& rstPacket) = 0;
    virtual JxResult UnprotectRtcp(SPacket& rstPacket) = 0;
};

} // namespace JxTech
