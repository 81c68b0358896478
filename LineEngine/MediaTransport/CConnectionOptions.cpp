/*
 * Turns the codec word and packet time of a call into checked values, and these into the coding,
 * bits per packet and voice activity flag for a DSP. The voice and the clear channel setters both
 * go through BuildCodec, which settles the packet time first and then packs the frame count that
 * follows from it into the codec word. The two codec getters translate only when they are asked,
 * from the stored word and time, so these two have to be changed together. The SRTP setters stand
 * apart from this and share CopySecret.
 */
#include "MediaTransport/CConnectionOptions.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <span>

namespace JxTech
{

namespace
{

// The values are bits 0-4 of a codec word and also index astFRAMES, so neither their order nor
// that of the table can change alone.
enum EFamily : uint32_t
{
    eG711,
    eG726,
    eG729,
    eG723
};

constexpr HSEVOICECODE uFAMILY_BITS = 0x1F;
constexpr HSEVOICECODE uFRAME_COUNT_BITS = 0xE0;

// By family.
constexpr struct
{
    uint8_t m_uFrameMs;
    uint8_t m_uMaxMs;
} astFRAMES[] = {{5, 30}, {5, 30}, {10, 80}, {30, 60}};

// The rate is a pair of numbers because it need not be whole per millisecond: 160 bits in 30 ms is
// about 5.33.
struct SCoding
{
    TSG_CODING_ID_tag m_eCoding;
    unsigned m_uBits; // In so many ms:
    unsigned m_uMs;
    const char* m_pszName;
};

constexpr SCoding astCODINGS[] = {
    {TSG_CODING_G711_A, 64, 1, "G.711 A-law 64 kbps"}, {TSG_CODING_G711_MU, 64, 1, "G.711 mu-law 64 kbps"},
    {TSG_CODING_G726_16, 16, 1, "G.726 16 kbps"},      {TSG_CODING_G726_24, 24, 1, "G.726 24 kbps"},
    {TSG_CODING_G726_32, 32, 1, "G.726 32 kbps"},      {TSG_CODING_G726_40, 40, 1, "G.726 40 kbps"},
    {TSG_CODING_G729A, 160, 20, "G.729A 8 kbps"},      {TSG_CODING_G723_53, 160, 30, "G.723.1 5.3 kbps"},
    {TSG_CODING_G723_63, 192, 30, "G.723.1 6.3 kbps"},
};

// Null for a coding without a row. Only TSG_CODING_NONE may lack one without an assertion, so
// callers have to handle null.
const SCoding* FindCoding(TSG_CODING_ID_tag eCoding)
{
    const SCoding* pstCoding = std::ranges::find(astCODINGS, eCoding, &SCoding::m_eCoding);
    const bool bKnown = pstCoding != std::end(astCODINGS);
    JX_ASSERT(bKnown || eCoding == TSG_CODING_NONE);
    return bKnown ? pstCoding : nullptr;
}

TSG_CODING_ID_tag ToCoding(HSEVOICECODE uCodec)
{
    // The mask keeps bits 8-13 and drops the voice activity bits above them, so a codec gives the
    // same variant with and without detection.
    const unsigned uVariant = uCodec >> 8 & 0x3F;
    switch (uCodec & uFAMILY_BITS)
    {
    case eG711:
        return uVariant == 0 ? TSG_CODING_G711_MU : TSG_CODING_G711_A;
    case eG726:
        // Relies on the four G.726 codings being consecutive, in the order of the variants: 0x201
        // has variant 2, and 10 + 2 is TSG_CODING_G726_32.
        return uVariant <= 3 ? TSG_CODING_ID_tag(TSG_CODING_G726_16 + uVariant) : TSG_CODING_NONE;
    case eG729:
        return TSG_CODING_G729A;
    case eG723:
        return uVariant == 0 ? TSG_CODING_G723_53 : TSG_CODING_G723_63;
    default:
        // uVOICE_CODE_NONE is an expected input here, as options without a codec hold it; other
        // unknown families assert but give the same result.
        JX_ASSERT((uCodec & uFAMILY_BITS) == uVOICE_CODE_NONE);
        return TSG_CODING_NONE;
    }
}

// A time that is too long gives way to one that divides it.
uint8_t ValidatePTime(uint32_t uFamily, uint8_t uMs)
{
    // Zero needs its own test: it would pass the modulo, and BuildCodec would then compute a frame
    // count of -1.
    if (uMs != 0 && uMs <= astFRAMES[uFamily].m_uMaxMs && uMs % astFRAMES[uFamily].m_uFrameMs == 0)
    {
        return uMs;
    }
    // For G.723 this catches whatever is not 30 or 60. For the others 90 ms becomes 30, a third of
    // it.
    if (uFamily == eG723 || (uMs >= 81 && uMs <= 90))
    {
        return 30;
    }
    // Also the answer for times that are no multiple of the frame, such as 12 ms, and for zero; 40
    // and 80 ms are halved or quartered to it.
    if (uFamily == eG729 || uMs < 41 || uMs > 60)
    {
        return 20;
    }
    // Only G.711 and G.726 with 41 to 60 ms get here: 45 becomes 15, 50 becomes 25 and 60 becomes
    // 30.
    return uMs <= 45 ? 15 : uMs <= 50 ? 25 : 30;
}

// Both outputs are written in either case. On failure they get the values that a new
// CConnectionOptions has, so no earlier codec survives a rejected one.
bool BuildCodec(HSEVOICECODE uCodec, uint8_t uPTimeMs, HSEVOICECODE& ruCodec, uint8_t& ruPTimeMs)
{
    const uint32_t uFamily = uCodec & uFAMILY_BITS;
    // Has to come before ValidatePTime, which indexes astFRAMES with the family unchecked.
    if (!JX_ASSERT(uFamily < std::size(astFRAMES)))
    {
        VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_ERROR, "Selected codec (%s) not supported.",
                            CConnectionOptions::GetDspKitCodecName(ToCoding(uCodec)));
        ruCodec = uVOICE_CODE_NONE;
        ruPTimeMs = 30;
        return false;
    }
    ruPTimeMs = ValidatePTime(uFamily, uPTimeMs);
    // The old frame count is cleared before the new one goes in. G.729 with 20 ms has two frames
    // of 10 ms, so 0x002 becomes 0x022. The longest case, 80 ms, gives 7, which just fills the
    // three bits.
    ruCodec = (uCodec & ~uFRAME_COUNT_BITS) | (ruPTimeMs / astFRAMES[uFamily].m_uFrameMs - 1) << 5;
    return true;
}

CConnectionOptions::SDspKitCodec ToDspKitCodec(HSEVOICECODE uCodec, uint8_t uPTimeMs)
{
    const TSG_CODING_ID_tag eCoding = ToCoding(uCodec);
    const SCoding* pstCoding = FindCoding(eCoding);
    // Multiplying before dividing keeps packets shorter than the table's period exact: 10 ms of
    // G.729A are 10 * 160 / 20 = 80 bits, where 10 / 20 would already be 0. Without a coding the
    // size is 0.
    const unsigned uBits = pstCoding != nullptr ? uPTimeMs * pstCoding->m_uBits / pstCoding->m_uMs : 0;
    return {eCoding, static_cast<uint16_t>(uBits), (uCodec & uVOICE_CODE_VAD_BITS) != 0};
}

// The length has to match the field exactly, as a shorter key would leave old bytes behind its
// end. The trace shows the pointer and the length, but not the bytes.
bool CopySecret(const void* pOptions, const char* pszSetter, std::span<uint8_t> field, const uint8_t* puBytes,
                unsigned uLength)
{
    if (puBytes == nullptr || uLength != field.size())
    {
        JxTrace2(nullptr, g_stAllTracesNode, "CConnectionOptions(%p)::%s() - Invalid parameter (%p, %d)", pOptions,
                 pszSetter, puBytes, uLength);
        return false;
    }
    std::copy_n(puBytes, uLength, field.begin());
    return true;
}

} // namespace

// The connection id is stored even when the codec is refused; the result and m_bCodecValid speak
// of the codec alone.
bool CConnectionOptions::SetBasicOptions(uint32_t uConnectionId, HSEVOICECODE uCodec, uint8_t uPTimeMs)
{
    m_uConnectionId = uConnectionId;
    m_bCodecValid = BuildCodec(uCodec, uPTimeMs, m_uCodec, m_uPTimeMs);
    return m_bCodecValid;
}

bool CConnectionOptions::SetMachineOptions(const SMachineOptions& rstOptions, HSEVOICECODE uClearChannelCodec,
                                           uint8_t uClearChannelPTimeMs)
{
    // The cast limits the assignment to the base part, so codec, keys and flags of this object
    // stay. The options are copied before the codec is checked: after a false they are already the
    // new ones, with m_bMachineOptionsValid cleared.
    static_cast<SMachineOptions&>(*this) = rstOptions;
    return SetClearChannelCodec(uClearChannelCodec, uClearChannelPTimeMs);
}

// The result says nothing of the codec; whether that was accepted shows in m_bMachineOptionsValid.
// T.38 is switched off because the fax or modem signal is to go through the clear channel instead.
bool CConnectionOptions::ForceClearChannelMode(HSEVOICECODE uCodec, uint8_t uPTimeMs, bool bDigital)
{
    m_bT38 = false;
    m_bForceClearChannel = true;
    m_bForceDigitalClearChannel = bDigital;
    SetClearChannelCodec(uCodec, uPTimeMs);
    return true;
}

bool CConnectionOptions::SetClearChannelCodec(HSEVOICECODE uCodec, uint8_t uPTimeMs)
{
    // Voice activity detection is taken out because it would treat quiet parts of a modem signal
    // as silence. The flag covers the machine options too, so a bad clear channel codec
    // invalidates both.
    m_bMachineOptionsValid =
        BuildCodec(uCodec & ~uVOICE_CODE_VAD_BITS, uPTimeMs, m_uClearChannelCodec, m_uClearChannelPTimeMs);
    return m_bMachineOptionsValid;
}

bool CConnectionOptions::SetSrtpTxMasterKey(const uint8_t* puKey, unsigned uLength)
{
    // __func__ has to be evaluated here, so that the trace in CopySecret names the setter that was
    // called.
    return CopySecret(this, __func__, m_aucSrtpTxMasterKey, puKey, uLength);
}

bool CConnectionOptions::SetSrtpRxMasterKey(const uint8_t* puKey, unsigned uLength)
{
    return CopySecret(this, __func__, m_aucSrtpRxMasterKey, puKey, uLength);
}

bool CConnectionOptions::SetSrtpTxMasterSaltKey(const uint8_t* puSalt, unsigned uLength)
{
    return CopySecret(this, __func__, m_aucSrtpTxMasterSalt, puSalt, uLength);
}

bool CConnectionOptions::SetSrtpRxMasterSaltKey(const uint8_t* puSalt, unsigned uLength)
{
    return CopySecret(this, __func__, m_aucSrtpRxMasterSalt, puSalt, uLength);
}

CConnectionOptions::SDspKitCodec CConnectionOptions::GetDspKitCodec() const
{
    return ToDspKitCodec(m_uCodec, m_uPTimeMs);
}

CConnectionOptions::SDspKitCodec CConnectionOptions::GetDspKitClearChannelCodec() const
{
    return ToDspKitCodec(m_uClearChannelCodec, m_uClearChannelPTimeMs);
}

// The inverse of the size computed in ToDspKitCodec: 1280 bits of G.711 are 1280 * 1 / 64 = 20 ms.
// Zero for a coding without a row.
unsigned CConnectionOptions::GetPTime(TSG_CODING_ID_tag eCoding, uint16_t uFrameBits)
{
    const SCoding* pstCoding = FindCoding(eCoding);
    return pstCoding != nullptr ? uFrameBits * pstCoding->m_uMs / pstCoding->m_uBits : 0;
}

// Never null, so the result can go straight to a %s. A coding without a row gets the name of the
// first one, which gives the order of astCODINGS a meaning.
const char* CConnectionOptions::GetDspKitCodecName(TSG_CODING_ID_tag eCoding)
{
    const SCoding* pstCoding = FindCoding(eCoding);
    return pstCoding != nullptr ? pstCoding->m_pszName : astCODINGS[0].m_pszName;
}

void CConnectionOptions::Dump() const
{
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG,
                        "CN ID: 0x%08X, CODEC BRCM: 0x%08X, CC BRCM: 0x%08X, ptime: %dms, inband DTMF: %d, "
                        "RTP DTMF: %d, RTP flash tx: %d, RTP flash gen: %d\n",
                        m_uConnectionId, m_uCodec, m_uClearChannelCodec, m_uPTimeMs, m_bInbandDtmf, m_bRtpDtmf,
                        m_bRtpFlashTx, m_bRtpFlashGen);
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG,
                        "T38: %d, CC ptime ms: %d,  !V34 out: %d, !V34 in: %d, CNG switchover ignore: %d, "
                        "CED switchover ignore: %d,V21 switchover ignore: %d, m_bDspEnableCDIS = %d, "
                        "LE CNG ignore: %d, LE CED ignore: %d, LE V21 ignore: %d\n",
                        m_bT38, m_uClearChannelPTimeMs, m_bNoV34Out, m_bNoV34In, m_bIgnoreCngSwitchover,
                        m_bIgnoreCedSwitchover, m_bIgnoreV21Switchover, m_bDspEnableCDIS, m_bLineEngineIgnoreCng,
                        m_bLineEngineIgnoreCed, m_bLineEngineIgnoreV21);
    // These flags tell which values of the two traces before count. The last %s completes a word:
    // an unset flag prints "(not valid)".
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG,
                        "machine opt valid: %d, con. ID valid: %d, CODEC valid: %d m_bDtmfEncoderIsValid: %d, "
                        "flash tx valid: %d, flash rx valid: %d, force CC: %d, force digital CC: %d, force T.38: %d, "
                        "digit type: %d (%svalid)\n",
                        m_bMachineOptionsValid, m_bConnectionIdValid, m_bCodecValid, m_bDtmfEncoderIsValid,
                        m_bFlashTxValid, m_bFlashRxValid, m_bForceClearChannel, m_bForceDigitalClearChannel,
                        m_bForceT38, m_uDigitType, m_bDigitTypeValid ? "" : "not ");
}

} // namespace JxTech
