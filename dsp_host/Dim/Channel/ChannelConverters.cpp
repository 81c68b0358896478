/*
 * Turns the set-up structures of a channel into the words of DSP messages, which gather in one
 * compound. The overload for the whole configuration passes its parts on to the others and stops
 * at the first refusal. The channel record is shared state: the encapsulation converter writes its
 * type there, and the profile and peer-to-peer converters read it back, so encapsulation has to
 * come first. Optional values go through SIfValid, which puts 0 in the word when the caller has
 * not marked the value as valid.
 */
#include "Dim/Channel/Converters.h"
#include "Dim/Core/Codecs.h"
#include "Dim/Core/Tcids.h"

namespace JxTech
{
namespace
{

// Rounds up to whole bytes: 8 bits give 1 and 9 bits give (9 + 7) / 8 = 2. The sum is made in 64
// bits so that a count near the top of the 32-bit range does not wrap. The mask keeps the result
// within 14 bits.
uint16_t ToBytes(uint32_t uBits)
{
    return Low((uint64_t{uBits} + 7) / 8 & 0x3FFF);
}

// Asks the channel record, not the structure being converted, so the answer already reflects an
// encapsulation part converted earlier in the same compound.
bool IsRtp(const CCompound& rMessage)
{
    return rMessage.m_pChannel->m_uEncap == DIM_ENCAP_RTP;
}

// The words are written before the values are checked, so a refusal leaves them in the compound,
// and the caller must act on the result. Both checks apply only to values whose valid bit is set.
int ConvertAal1(const CCompound& rMessage, std::span<uint16_t> w, const DIM_ENCAP_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    std::ranges::copy(Words(rst.valid_params & 7, 6, If(1, rst.cell_fill), If(2, rst.net_coding_type)), w.begin());
    if (HasBit(rst.valid_params, 1) && rst.cell_fill != 40 && rst.cell_fill != 44 && rst.cell_fill != 47)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, Unsupported cell_fill %d for AAL1 encap", rMessage.m_uTcid,
                         rst.cell_fill);
    }
    if (HasBit(rst.valid_params, 2) && rst.net_coding_type != uCODING_G711_ALAW &&
        rst.net_coding_type != uCODING_G711_MULAW)
    {
        return DimRefuse(DIM_ERR_BAD_CODEC, 3, "DIM: %d, Unsupported net_coding_type %d for AAL1 encap",
                         rMessage.m_uTcid, rst.net_coding_type);
    }
    return DIM_OK;
}

// Fills all 13 words that the caller has added. A 32-bit value takes two of them, high half first;
// the low half needs no call of its own because SIfValid cuts its value to 16 bits. The words do
// not follow the order of the valid bits: options, under bit 6, comes before value3, under bit 3.
void ConvertRtp(std::span<uint16_t> w, const DIM_ENCAP_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    std::ranges::copy(Words(rst.valid_params & 0xFF, 3, If(1, High(rst.ssrc)), If(1, rst.ssrc),
                            If(2, High(rst.timestamp)), If(2, rst.timestamp), If(6, rst.options),
                            If(3, High(rst.value3)), If(3, rst.value3), If(4, High(rst.value4)), If(4, rst.value4),
                            If(5, rst.value16), If(7, rst.seq_num)),
                      w.begin());
}

// Packs a voice profile into two words, or answers nothing if no packet size exists for its coding
// and vif. With coding 3 and payload type 96 the first word is 0x0360. With codec profile 2, 3
// frames and frame kind 1 the second is 2 << 6 | 3 << 2 | 1 = 141.
std::optional<std::array<uint16_t, 2>> ConvertVoiceProfile(const DIM_VOICE_PROFILE& rst, uint16_t uDspFrameFlags)
{
    constexpr uint16_t uNO_PAYLOAD_TYPE = 128;

    const uint16_t uCoding = dimp_xlate_coding_mic_to_dsp(rst.coding_type);
    const int nCodecProfile = (rst.codec_profile & 7) << 6;
    // Without a payload type no packet size is worked out, so here the vif is not checked against
    // the coding.
    if (rst.payload_type == uNO_PAYLOAD_TYPE)
    {
        return Words(uCoding << 8, nCodecProfile);
    }
    const SPacketSize stSize = dimp_calc_pkt_size(uCoding, rst.vif, uDspFrameFlags);
    if (stSize.m_uFrames == 0)
    {
        return std::nullopt;
    }
    return Words(uCoding << 8 | (rst.payload_type & 0x7F),
                 nCodecProfile | (stSize.m_uFrames & 15) << 2 | stSize.m_uFrameKind);
}

// Bit 7 of the first word tells a filter from a plain range. For 4 types from 96 on, a filter
// gives 0x4E0 and a range gives 0x460. In a filter the first type is added unmasked, so it has to
// be below 128 or it would carry into the count above it.
std::array<uint16_t, 2> ConvertPayloadProfile(const DIM_PAYLOAD_PROFILE& rst)
{
    if (rst.filter)
    {
        return Words(0x80 + rst.first_payload_type + ((rst.filter_num_types & 0x3F) << 8), rst.route & 15);
    }
    return Words((rst.first_payload_type & 0x7F) | (rst.num_types & 0x3F) << 8,
                 rst.first_nse_subtype << 8 | (rst.route & 15));
}

// Serves both limits: the sizes of the structure's arrays and the length of the message.
int RefuseTooMany(const CCompound& rMessage, const DIM_PROFILE& rst)
{
    return DimRefuse(DIM_ERR_REFUSED, 3,
                     "DIM: %d, Too many RTP profiles (vp=%d,pp=%d, cp=%d)specified in profile define msg",
                     rMessage.m_uTcid, rst.num_vp, rst.num_pp, rst.num_cp);
}

int ConvertRtpProfile(CCompound& rMessage, const DIM_PROFILE& rst)
{
    constexpr size_t uMAX_WORDS = 59;

    // The message has room for at least one codec profile of 3 words, and its header counts one,
    // even when the caller gives none.
    const size_t uCodecProfiles = std::max<size_t>(rst.num_cp, 1);
    const size_t uWords = CProfileWords::uFIRST_PROFILE + 2 * (rst.num_vp + rst.num_pp) + 3 * uCodecProfiles;
    if (rst.num_vp == 0)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, No RTP voice profiles specified in profile define msg",
                         rMessage.m_uTcid);
    }
    // Tested before Add, so a profile that is too long leaves no message behind in the compound.
    if (uWords > uMAX_WORDS)
    {
        return RefuseTooMany(rMessage, rst);
    }

    auto it = rMessage.Add(eMSG_PROFILE_DEFINE, uWords).begin();
    // Writes at the iterator and moves it on, so the order of the calls is the order of the words.
    // It holds the iterator by reference, so the copy of it that for_each takes below moves the
    // same one.
    const auto Append = [&](std::span<const uint16_t> words) { it = std::ranges::copy(words, it).out; };
    // The first word holds three counts, from bits 0, 5 and 10. Two voice profiles, one payload
    // profile and no codec profile give 2 | 1 << 5 | 1 << 10 = 0x422. Both throttles come in bits
    // and go out in bytes.
    Append(Words(rst.num_vp | rst.num_pp << 5 | uCodecProfiles << 10, rst.initTxCodec | rst.initRxCodec << 8,
                 rst.pktViolFilter, ToBytes(rst.pktViolThrottle), ToBytes(rst.hostPktThrottle), 0, 0, 0));
    for (int nIndex = 0; nIndex < rst.num_vp; ++nIndex)
    {
        const auto auWords = ConvertVoiceProfile(rst.vp[nIndex], rMessage.m_rDsp.GetInfo(SInfoPage::uFRAMES));
        // A single voice profile that cannot be sized refuses the whole request, and the trace
        // names its index.
        if (!auWords)
        {
            return DimRefuse(DIM_ERR_REFUSED, 3,
                             "DIM: %d, Invalid vif and coding type combination (vif=%d,coding_type =%d)in "
                             "p_rtp_prof->vp.prof[%d]",
                             rMessage.m_uTcid, rst.vp[nIndex].vif, rst.vp[nIndex].coding_type, nIndex);
        }
        Append(*auWords);
    }
    for (const DIM_PAYLOAD_PROFILE& rstPayload : std::span(rst.pp).first(rst.num_pp))
    {
        Append(ConvertPayloadProfile(rstPayload));
    }
    std::ranges::for_each(std::span(rst.cp).first(rst.num_cp), Append);
    return DIM_OK;
}

} // namespace

// The order matters: encap may change the encapsulation in the channel record, which profile,
// p2p_rx and p2p_tx then go by. Parts that are null are skipped.
int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_CONFIG& rst)
{
    return ConvertParts(rMessage, rst.encap, rst.channel_state, rst.tdm, rst.profile, rst.p2p_rx, rst.p2p_tx, rst.gain,
                        rst.security);
}

int dim_api_conv(CCompound& rMessage, const DIM_CHANNEL_STATE& rst)
{
    constexpr unsigned uMUTE_BIT = 8;
    constexpr unsigned uACOUSTIC_ECHO_FEATURE = 14;

    // Values go out with their masks, so the message carries both which bits are meant and what
    // they become.
    rMessage.Put(eMSG_CHANNEL_STATE, rst.to_net_mask, rst.to_net, rst.to_line_mask, rst.to_line);
    // The extra message follows both muting and unmuting towards the network, as long as the mask
    // selects that bit. It carries 1 or 0, and is added only on an own route with the echo feature
    // present.
    if (HasBit(rst.to_net_mask, uMUTE_BIT) && rMessage.m_rDsp.IsOwnRoute() &&
        HasBit(rMessage.m_rDsp.GetInfo(SInfoPage::uFEATURES), uACOUSTIC_ECHO_FEATURE))
    {
        rMessage.Put(eMSG_AER_MUTE_INDICATION, HasBit(rst.to_net, uMUTE_BIT));
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_TDM_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    uint16_t uReplicated = rst.replicate_tcid;
    // The TCID to replicate is looked up only when bit 2 marks it as valid; otherwise the pointer
    // stays null and both checks below pass.
    const SChannel* pReplicated = HasBit(rst.valid_params, 2) ? ResolveTcid(uReplicated) : nullptr;
    if (HasBit(rst.valid_params, 2) && pReplicated == nullptr)
    {
        return DimRefuse(DIM_ERR_NO_DSP, 4, "DIM: %d, tdm_config(): repTCID %d has no DSP", rMessage.m_uTcid,
                         uReplicated);
    }
    // The message names the other channel only by its number, with no DSP beside it, so both
    // channels have to be on the same DSP.
    if (pReplicated != nullptr && pReplicated->m_pDsp != &rMessage.m_rDsp)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4,
                         "DIM: %d, tdm_config: can't replicate tcid on different dsp, recfg tcid dsp_num=%d, "
                         "rep_tcid dsp_num=%d",
                         rMessage.m_uTcid, rMessage.m_rDsp.m_uNumber, pReplicated->m_pDsp->m_uNumber);
    }
    // The valid bits are renumbered for the DSP: bits 0, 1, 4, 2 and 3 become 1, 2, 4, 8 and 0x10,
    // so 0x13 goes out as 7. The replicated channel goes out as its number plus one, which leaves
    // 0 to mean none: channel 0 is sent as 1.
    rMessage.Put(eMSG_TDM_CONFIG, If(0, 1) | If(1, 2) | If(4, 4) | If(2, 8) | If(3, 0x10), If(0, rst.rx_timeslot),
                 If(1, rst.tx_timeslot), If(4, rst.companding), pReplicated != nullptr ? pReplicated->m_uNumber + 1 : 0,
                 If(3, rst.word_h));
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_ENCAP_CONFIG& rst)
{
    const SIfValid If{rst.valid_params};
    const auto w = rMessage.Add(eMSG_ENCAP_CONFIG, 13);
    // Stands only for encapsulations whose case leaves the first word alone, such as UDP. The RTP,
    // AAL2 and AAL1 cases write over it.
    w[0] = If(0, 1);
    // The record changes here, during conversion and before anything is sent, so that the parts
    // that follow see the new type. Without bit 0 the remaining values are taken for the
    // encapsulation the channel already has.
    if (HasBit(rst.valid_params, 0))
    {
        rMessage.m_pChannel->m_uEncap = rst.encap;
    }
    switch (rMessage.m_pChannel->m_uEncap)
    {
    case DIM_ENCAP_RTP:
        ConvertRtp(w, rst);
        break;
    case DIM_ENCAP_UDP:
        w[1] = 99;
        break;
    case DIM_ENCAP_AAL2:
        std::ranges::copy(Words(rst.valid_params & 3, 4, If(1, rst.aal2_value)), w.begin());
        break;
    case DIM_ENCAP_AAL1:
        return ConvertAal1(rMessage, w, rst);
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_PROFILE& rst)
{
    // The counts come from the caller and later index the arrays, so they are held against the
    // array sizes before anything else.
    if (rst.num_vp > rst.vp.size() || rst.num_pp > rst.pp.size() || rst.num_cp > rst.cp.size())
    {
        return RefuseTooMany(rMessage, rst);
    }
    // Recorded ahead of the encapsulation checks. For AAL2 this copy is all the request does, as
    // no message is added.
    rMessage.m_pChannel->m_stProfile = rst;

    const uint16_t uEncap = rMessage.m_pChannel->m_uEncap;
    if (rst.encap != uEncap)
    {
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d, profile_define. Channel encap %d != profile encap %d",
                         rMessage.m_uTcid, uEncap, rst.encap);
    }
    if (uEncap != DIM_ENCAP_RTP && uEncap != DIM_ENCAP_AAL2)
    {
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d, profile_define. Unsupported encap %d", rMessage.m_uTcid,
                         uEncap);
    }
    return uEncap == DIM_ENCAP_RTP ? ConvertRtpProfile(rMessage, rst) : DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_P2P_RX_CONFIG& rst)
{
    if (const uint16_t uEncap = rMessage.m_pChannel->m_uEncap; rst.encap != uEncap)
    {
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d, p2p_stm_cfg. Channel encap %d != input encap %d",
                         rMessage.m_uTcid, uEncap, rst.encap);
    }
    // One word of valid bits and 4 words for each of four streams make 17. The block of stream 2
    // starts at word 1 + 4 * 2 = 9.
    const auto w = rMessage.Add(eMSG_P2P_RX_STM_CONFIG, 17);
    w[0] = rst.valid_params & 0xF;
    for (unsigned uIndex = 0; uIndex < rst.streams.size(); ++uIndex)
    {
        const DIM_P2P_RX_STREAM& r = rst.streams[uIndex];
        const SIfValid If{r.flags};
        // Outside RTP the value and the option go out as 0, while the size and the three flags are
        // still sent.
        const uint32_t uValue = IsRtp(rMessage) ? r.value : 0;
        const int nFlags = If(0, 0x200) | If(1, 0x100) | If(2, 0x400) | (IsRtp(rMessage) ? r.option & 1 : 0);
        // Blocks keep their fixed places: a stream that is not selected is passed over, and the
        // later ones do not move up.
        if (HasBit(rst.valid_params, uIndex))
        {
            std::ranges::copy(Words(ToBytes(r.size_bits), High(uValue), uValue, nFlags), &w[1 + 4 * uIndex]);
        }
    }
    return DIM_OK;
}

int dim_api_conv(CCompound& rMessage, const DIM_P2P_TX_CONFIG& rst)
{
    // One word of valid bits and 6 words for each of four groups make 25, so group 1 starts at
    // word 7.
    const auto w = rMessage.Add(eMSG_P2P_TO_PKT_CONFIG, 25);
    w[0] = rst.valid_params & 0xF;
    for (unsigned uIndex = 0; uIndex < rst.groups.size(); ++uIndex)
    {
        const DIM_P2P_TX_GROUP& r = rst.groups[uIndex];
        const auto auWords = Words(r.initial_packets, r.word2, r.interval_ms, High(r.ssrc), r.ssrc, r.payload_type);
        if (HasBit(rst.valid_params, uIndex))
        {
            // The last three words, which hold the SSRC and the payload type, are written only for
            // RTP.
            std::copy_n(auWords.begin(), IsRtp(rMessage) ? 6 : 3, &w[1 + 6 * uIndex]);
        }
    }
    return DIM_OK;
}

// Kept apart from the converter because the merged IP phone message in the generic request embeds
// the same 8 words.
std::array<uint16_t, 8> GetGainWords(const DIM_GAIN& rst)
{
    return Words(rst.valid_params, rst.gain0, rst.gain1, rst.words[0], rst.words[1], rst.words[2], rst.words[3],
                 rst.words[4]);
}

int dim_api_conv(CCompound& rMessage, const DIM_GAIN& rst)
{
    std::ranges::copy(GetGainWords(rst), rMessage.Add(eMSG_GAIN_CTRL, 8).begin());
    return DIM_OK;
}

} // namespace JxTech
