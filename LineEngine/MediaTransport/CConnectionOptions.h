#pragma once

#include <array>
#include <cstdint>

namespace JxTech
{

// A codec as the calls name it. Bits 0-4: the family; 5-7: frames in a packet less one, which the options fill in;
// 8-13: the variant; 14-15: voice activity detection when either is set.
using HSEVOICECODE = uint32_t;

inline constexpr HSEVOICECODE uVOICE_CODE_PCMU = 0x000;
inline constexpr HSEVOICECODE uVOICE_CODE_PCMA = 0x100;
inline constexpr HSEVOICECODE uVOICE_CODE_G726_16 = 0x001;
inline constexpr HSEVOICECODE uVOICE_CODE_G726_24 = 0x101;
inline constexpr HSEVOICECODE uVOICE_CODE_G726_32 = 0x201;
inline constexpr HSEVOICECODE uVOICE_CODE_G726_40 = 0x301;
inline constexpr HSEVOICECODE uVOICE_CODE_G729 = 0x002;
inline constexpr HSEVOICECODE uVOICE_CODE_G723_53 = 0x003;
inline constexpr HSEVOICECODE uVOICE_CODE_G723_63 = 0x103;
inline constexpr HSEVOICECODE uVOICE_CODE_NONE = 31;
inline constexpr HSEVOICECODE uVOICE_CODE_VAD_BITS = 0xC000;

// A codec as the DSPs name it.
enum TSG_CODING_ID_tag : uint32_t
{
    TSG_CODING_NONE = 0,
    TSG_CODING_G711_A = 8,
    TSG_CODING_G711_MU = 9,
    TSG_CODING_G726_16 = 10,
    TSG_CODING_G726_24 = 11,
    TSG_CODING_G726_32 = 12,
    TSG_CODING_G726_40 = 13,
    TSG_CODING_G729A = 68,
    TSG_CODING_G723_53 = 80,
    TSG_CODING_G723_63 = 81,
    TSG_CODING_COMFORT_NOISE = 224
};

// What happens when a fax or a modem is heard.
struct SMachineOptions
{
    bool m_bT38 = false;
    bool m_bNoV34Out = false;
    bool m_bNoV34In = false;
    bool m_bDspEnableCDIS = true;
    bool m_bIgnoreCngSwitchover = false; // The tone switches nothing ...
    bool m_bIgnoreCedSwitchover = false;
    bool m_bIgnoreV21Switchover = false;
    bool m_bLineEngineIgnoreCng = false; // ... and is not even reported.
    bool m_bLineEngineIgnoreCed = false;
    bool m_bLineEngineIgnoreV21 = false;
};

// All that a call has decided about the media of one connection of a DSP channel.
//
// A group of fields counts only while its flag "...Valid" is set. Who writes such fields himself sets the flag too.
class CConnectionOptions : public SMachineOptions
{
public:
    using MasterKey = std::array<uint8_t, 16>;
    using MasterSalt = std::array<uint8_t, 14>;

    CConnectionOptions() = default;
    explicit CConnectionOptions(uint32_t uConnectionId) : m_uConnectionId(uConnectionId) {}

    // A packet time that the codec cannot have is replaced. False for an unknown codec.
    bool SetBasicOptions(uint32_t uConnectionId, HSEVOICECODE uCodec, uint8_t uPTimeMs);
    // The clear channel is that of a fax or a modem without T.38.
    bool SetMachineOptions(const SMachineOptions& rstOptions, HSEVOICECODE uClearChannelCodec,
                           uint8_t uClearChannelPTimeMs);
    bool ForceClearChannelMode(HSEVOICECODE uCodec, uint8_t uPTimeMs, bool bDigital); // Always true.

    // False, and nothing changes, for another length than the field's.
    bool SetSrtpTxMasterKey(const uint8_t* puKey, unsigned uLength);
    bool SetSrtpRxMasterKey(const uint8_t* puKey, unsigned uLength);
    bool SetSrtpTxMasterSaltKey(const uint8_t* puSalt, unsigned uLength);
    bool SetSrtpRxMasterSaltKey(const uint8_t* puSalt, unsigned uLength);

    struct SDspKitCodec
    {
        TSG_CODING_ID_tag m_eCoding = TSG_CODING_NONE;
        uint16_t m_uFrameBits = 0; // Of one packet.
        bool m_bVad = false;
    };

    SDspKitCodec GetDspKitCodec() const;
    SDspKitCodec GetDspKitClearChannelCodec() const;
    static unsigned GetPTime(TSG_CODING_ID_tag eCoding, uint16_t uFrameBits);
    static const char* GetDspKitCodecName(TSG_CODING_ID_tag eCoding);

    void Dump() const; // To the traces, without the keys.

    bool m_bConnectionIdValid = false;
    uint32_t m_uConnectionId = 0;

    bool m_bCodecValid = false;
    HSEVOICECODE m_uCodec = uVOICE_CODE_NONE;
    uint8_t m_uPTimeMs = 30;

    bool m_bMachineOptionsValid = false; // For SMachineOptions too.
    HSEVOICECODE m_uClearChannelCodec = uVOICE_CODE_NONE;
    uint8_t m_uClearChannelPTimeMs = 30;

    bool m_bDtmfEncoderIsValid = false;
    bool m_bInbandDtmf = true;
    bool m_bRtpDtmf = true;

    bool m_bFlashTxValid = false;
    bool m_bRtpFlashTx = false; // A hook flash goes out as a telephone event.
    bool m_bFlashRxValid = false;
    bool m_bRtpFlashGen = false; // Such an event is made on the line.

    bool m_bSrtpEnabled = false;
    bool m_bSrtpKeysChanged = false;
    uint32_t m_uSrtpEncryption = 0;     // 1 encrypts.
    uint32_t m_uSrtpAuthentication = 0; // 0 none, 1 and 2 the DSP's two kinds.
    MasterKey m_aucSrtpRxMasterKey{};
    MasterSalt m_aucSrtpRxMasterSalt{};
    MasterKey m_aucSrtpTxMasterKey{};
    MasterSalt m_aucSrtpTxMasterSalt{};

    bool m_bForceClearChannel = false;
    bool m_bForceDigitalClearChannel = false; // No gain, no echo canceller.
    bool m_bForceT38 = false;

    bool m_bDigitTypeValid = false;
    uint32_t m_uDigitType = 0; // 0 DTMF, 1 MF R1, 2 and 3 the two directions of R2.

private:
    bool SetClearChannelCodec(HSEVOICECODE uCodec, uint8_t uPTimeMs);
};

} // namespace JxTech
