/*
 * Turns the events of a channel with a TCID into callbacks. ReportEvent looks the message up in a
 * table of ids and handlers; a typical handler packs the words into a structure, offers it through
 * Indicate, and calls the older callback when there is no newer interface. Some change state
 * first: a packet violation can rewrite the channel's receive profile under the kit's lock, and a
 * key request is counted. Handlers use m_pChannel untested, relying on the dispatcher to have
 * found a channel.
 */
#include "Cap/ByteCursor.h"
#include "Dim/Core/Codecs.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/SwitchOver.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Messages/Dispatch.h"
#include "Dim/Messages/VoiceBandData.h"

namespace JxTech
{
namespace
{

using Legacy = DIM_CHN_RESP_IF;

void ReportDigit(const SDelivery& rst)
{
    const DIM_DIGIT_IND stDigit{0x001F, static_cast<uint8_t>(rst[0]), 0, rst[1], rst[2], rst[3]};
    if (!rst.Indicate(DIM_IND_DIGIT, stDigit))
    {
        rst.Tell(&Legacy::digit_detected, stDigit.digit, stDigit.event, stDigit.duration);
    }
}

// A DSP that tells only the tone means its beginning.
void ReportTone(const SDelivery& rst)
{
    constexpr uint16_t uCALL_PROGRESS = 3;

    DimSpy(rst[0] == uCALL_PROGRESS ? 0 : 2, "DIM: %d:%d - MGB_DM_TONE_DETECT: Tone Id: %d", rst.GetDsp(),
           rst.GetChannel(), rst[0]);
    // With fewer than two words there is no state to read, so {3} and {3, 1} both begin tone 3 and
    // {3, 0} ends it.
    const bool bOn = rst.m_stMessage.m_words.size() < 2 || rst[1] != 0;
    // The fourth word is signed: 0xFFF6 is -10.
    const DIM_TONE_IND stTone{0x033F, rst[0], bOn,    rst[2], static_cast<int16_t>(rst[3]),
                              rst[4], rst[5], rst[6], rst[7]};
    if (!rst.Indicate(DIM_IND_TONE, stTone))
    {
        rst.Tell(&Legacy::tone_detected, stTone);
    }
}

void ReportSilence(const SDelivery& rst)
{
    if (!rst.Indicate(DIM_IND_TONE, DIM_TONE_IND{1, DIM_TONE_IND::SILENCE}))
    {
        rst.Tell(&Legacy::silence_detected);
    }
}

void ReportFaxCleardown(const SDelivery& rst)
{
    if (!rst.Indicate(DIM_IND_FAX_CLEARDOWN, DIM_FAX_CLEARDOWN{1, rst[0]}))
    {
        rst.Tell(&Legacy::fax_cleardown, rst[0]);
    }
}

// The function and the older callback are fixed at compile time, so each instance is an ordinary
// function that fits the event table.
template <uint32_t uFUNCTION, Legacy::EVENT Legacy::*pLEGACY>
void ReportPlain(const SDelivery& rst)
{
    if (!rst.Indicate(uFUNCTION))
    {
        rst.Tell(pLEGACY);
    }
}

void ReportVoiceNotification(const SDelivery& rst)
{
    if (!rst.Indicate(DIM_IND_VOICE_NOTIFICATION))
    {
        rst.Tell(&Legacy::voice_notification, rst.m_stMessage.m_uTransId, rst.m_stMessage.m_words);
    }
}

void ReportModemRelayCleardown(const SDelivery& rst)
{
    // A user of the newer interface is not told of this at all.
    if (!rst.HasV2())
    {
        rst.Tell(&Legacy::modem_relay_cleardown);
    }
}

void ReportGains(const SDelivery& rst)
{
    DIM_GAINS_IND auGains;
    std::ranges::generate(auGains, [&, uIndex = 0]() mutable { return rst[uIndex++]; });
    if (!rst.Indicate(DIM_IND_GAINS, auGains))
    {
        rst.Tell(&Legacy::gains_report);
    }
}

void ReportCodecRegister(const SDelivery& rst)
{
    DimSpy(0, "DIM: %d:%d - MGB_DM_ANALOG_CODEC_REG_RETURN", rst.GetDsp(), rst.GetChannel());
    const DIM_CODEC_REGISTER stRegister{15, rst[1], rst[2], rst[3]};
    // With the newer interface the register goes to codec2 alone; if that is null nobody hears of
    // it, and the older callback is not tried.
    if (rst.HasV2())
    {
        CallIfSet(rst.m_stUser.codec2, &DIM_CODEC2_RESP_IF::report_codec_register2, rst.m_uTcid,
                  rst.m_stMessage.m_uTransId, stRegister);
        return;
    }
    rst.Tell(&Legacy::codec_register, stRegister);
}

void ReportEchoPath(const SDelivery& rst)
{
    DimSpy(0, "DIM: %d:%d - MGB_DM_GET_ECPATH_COEFF", rst.GetDsp(), rst.GetChannel());
    CallIfSet(rst.m_pHost, &DIM_HOST_CB_IF::ecpath_coeff_resp, rst.m_uTcid, rst.m_stMessage.m_words);
}

void dim_proc_auto_cot_resp(const SDelivery& rst)
{
    rst.Tell(&DIM_CHAN2_RESP_IF::report_auto_cot2, rst[0]);
}

void ReportKeyRequest(const SDelivery& rst)
{
    constexpr uint16_t uLIFETIME = 1;
    constexpr uint16_t uMKI = 2;

    // The older interface is not told of key requests, and leaving early also keeps the request
    // out of the TCID's count.
    if (!rst.HasV2())
    {
        return;
    }
    // A first word above 2 goes out as 0. What word 2 means depends on word 1: a direction for 1,
    // an MKI index for 2, and otherwise it is not passed on.
    DIM_KEY_REQUEST stRequest{Low(rst[0] <= 2 ? rst[0] : 0), rst[1]};
    if (rst[1] == uLIFETIME)
    {
        stRequest.direction = rst[2];
        stRequest.remaining_lifetime = rst[3];
    }
    stRequest.mki_index = rst[1] == uMKI ? rst[2] : 0;
    ++dim_mcb.m_tcids[rst.m_uTcid].m_stSecurity.m_uKeyRequests;
    rst.Indicate(DIM_IND_KEY_REQUEST, stRequest);
}

void ReportDigitsDone(const SDelivery& rst)
{
    const uint16_t uStatus = rst[1];
    if (!rst.HasV2())
    {
        // The older callback gets a result and a code: status 0 gives 0 and 6, status 8 gives 0
        // and 8, and status 3 gives -1 and 8.
        rst.Tell(&Legacy::digits_done, rst.m_stMessage.m_uTransId,
                 uStatus == 0 || uStatus == 6 || uStatus == 8 ? 0 : -1, Low(uStatus == 0 ? 6 : 8));
    }
    else if (!rst.Tell(&DIM_CHAN2_RESP_IF::report_digit_req2, DIM_DIGIT_EVENT{rst[0], uStatus, {rst[2], rst[3]}}))
    {
        rst.Tell(&DIM_CHAN2_RESP_IF::report_transaction2, DIM_TRANS_DONE, nullptr);
    }
}

void ReportToneDone(const SDelivery& rst)
{
    const uint16_t uTransId = rst.m_stMessage.m_uTransId;
    // An id that maps back to this TCID is reported through dim_report_transaction2. The test
    // below is separate: an id of 0 names no transaction, so neither of its callbacks is called.
    if (dimp_get_tcid_from_trans_id(uTransId) == rst.m_uTcid)
    {
        dim_report_transaction2(rst.m_uTcid, uTransId, DIM_TRANS_DONE, rst.m_stUser.chan2);
    }
    if (uTransId != 0 && rst.HasV2())
    {
        rst.Tell(&DIM_CHAN2_RESP_IF::report_transaction2, DIM_TRANS_DONE, nullptr);
    }
    else if (uTransId != 0)
    {
        rst.Tell(&Legacy::tone_done, uTransId);
    }
}

void ReportGenerationDone(const SDelivery& rst)
{
    constexpr uint16_t uLAST_FOR_DIGITS = 14;
    constexpr uint16_t uTONE_ENDED = 16;
    constexpr uint16_t uTONE_FAILED = 17;
    constexpr uint16_t uTONE_ALSO_ENDED = 18;

    const uint16_t uStatus = rst[1];
    // Statuses 0 to 14 end digits, 16 and 18 end a tone, 17 is a failed tone, and 15 and anything
    // above 18 are only logged.
    if (uStatus <= uLAST_FOR_DIGITS)
    {
        ReportDigitsDone(rst);
    }
    else if (uStatus == uTONE_ENDED || uStatus == uTONE_ALSO_ENDED)
    {
        ReportToneDone(rst);
    }
    else if (uStatus == uTONE_FAILED)
    {
        dim_report_channel_exception2(rst, {uStatus, rst.m_stMessage.m_uTransId, eMSG_TONE_ON});
    }
    else
    {
        DimSpy(3, "DIM: %d:%d - MGB_DM_DIGIT_TONE_GENERATION_DONE. Unknown status code %d", rst.GetDsp(),
               rst.GetChannel(), uStatus);
    }
}

void dimp_proc_recv_p2p_msg(const SDelivery& rst)
{
    constexpr size_t uMAX_PACKET = 98;

    const uint16_t uEncap = rst.m_pChannel->m_uEncap;
    if (uEncap != DIM_ENCAP_RTP && uEncap != DIM_ENCAP_AAL2)
    {
        DimSpy(3, "DIM: %d:%d - dimp_proc_recv_p2p_msg, for channel in wrong encapsulation %d", rst.GetDsp(),
               rst.GetChannel(), uEncap);
        return;
    }
    // The second word counts in eights: 20 becomes 160. The packet stays empty for AAL2 and after
    // a timeout.
    DIM_RX_P2P_INFO stInfo{15, uEncap, {}, rst[0], 8u * rst[1]};
    const bool bHasPacket = uEncap == DIM_ENCAP_RTP && stInfo.timeout == 0;
    if (bHasPacket)
    {
        if (rst[5] > uMAX_PACKET)
        {
            DimSpy(3, "DIM: %d:%d - dimp_proc_recv_p2p_msg, pkt_len from dsp (%d) > max_pkt_len (%zu)", rst.GetDsp(),
                   rst.GetChannel(), rst[5], uMAX_PACKET);
        }
        const std::span<const uint8_t> bytes = rst.m_stMessage.GetByteTail();
        // The length is the least of the DSP's claim, 98 and the bytes present: a claim of 120
        // with 110 present gives 98, a claim of 40 with 30 present gives 30. An overlong packet is
        // thus cut, not refused.
        stInfo.packet = {rst[6], rst[7], bytes.first(std::min<size_t>({rst[5], uMAX_PACKET, bytes.size()}))};
    }
    // Each callback is tried only when the one before has no taker; recv_rtp_msg takes nothing but
    // a packet, so it is left out when there is none.
    if (!rst.Indicate(DIM_IND_RX_P2P, stInfo) && !rst.Tell(&Legacy::recv_p2p_msg, stInfo) && bHasPacket)
    {
        rst.Tell(&Legacy::recv_rtp_msg, stInfo.packet);
    }
}

void ReportViolation(const SDelivery& rst, const DIM_PKT_VIOLATION& rstViolation)
{
    if (rstViolation.suggests_switch_over)
    {
        DimSpy(2, "DIM: %d:%d - dim_rx_pkt_violation suggests swo", rst.GetDsp(), rst.GetChannel());
    }
    // Users are told only when no local processor is set; the suggestion above is logged in either
    // case.
    if (dim_mcb.m_uLocalProcessor == DIM_NO_PROC && !rst.Indicate(DIM_IND_PKT_VIOLATION, rstViolation))
    {
        rst.Tell(&Legacy::rx_pkt_violation, rstViolation);
    }
}

bool IsRtp(const SDelivery& rst, const char* pszMessage)
{
    const uint16_t uEncap = rst.m_pChannel->m_uEncap;
    return uEncap == DIM_ENCAP_RTP ||
           DimRefuse(false, 4, "DIM: %d:%d - MGB_DM_%s **** Called with unsupported encapsulation (0x%X) ****",
                     rst.GetDsp(), rst.GetChannel(), pszMessage, uEncap);
}

bool ReceiveWithPayloadType(SChannel& rChannel, uint16_t uPayloadType)
{
    // The lock covers search and change, so that the receive profile and the index in the profile
    // words change together. Without a match nothing is changed.
    CKitLock lock;
    SChannelSetUp& rstSetUp = rChannel.m_stSetUp;
    const CProfileWords profiles(rstSetUp.m_auProfile);
    const auto uIndex = profiles.Find([&](const DIM_VOICE_PROFILE& r) { return r.payload_type == uPayloadType; });
    if (uIndex)
    {
        rstSetUp.m_stRx = *profiles.GetVoiceProfile(*uIndex);
        // The high byte is the receive index and the low byte keeps the transmit index: receive 2
        // with transmit 1 gives 0x0201.
        rstSetUp.m_auProfile[1] = Low(*uIndex << 8 | profiles.GetTxIndex());
    }
    return uIndex.has_value();
}

void dimp_proc_rx_pkt_violation(const SDelivery& rst)
{
    if (!IsRtp(rst, "RECEIVE_PACKET_VIOLATION"))
    {
        return;
    }
    const DIM_PKT_VIOLATION::RTP stRtp{rst[0], rst.m_stMessage.Long(1), rst[3], rst[5], rst[6]};
    DimSpy(2,
           "DIM: %d:%d - MGB_DM_RECEIVE_PACKET_VIOLATION. RTP, rxPT=%d, rxSSRC=0x%x, eventCode=%d, stm=%d, "
           "pktViolReason=0x%x",
           rst.GetDsp(), rst.GetChannel(), stRtp.payload_type, stRtp.ssrc, stRtp.event_code, stRtp.stream,
           stRtp.reason);
    // Bit 0 of the reason makes reception follow the payload type that arrived; the poll is
    // updated after the lock is released. Reason 5 has bits 0 and 2, so it also passes true to
    // dimp_swo_on_violation below.
    if (HasBit(stRtp.reason, 0) && ReceiveWithPayloadType(*rst.m_pChannel, stRtp.payload_type))
    {
        dimp_update_poll_info(*rst.m_pChannel, eMSG_VOICE_MODE2);
    }
    else if (HasBit(stRtp.reason, 0))
    {
        DimSpy(3, "DIM: %d:%d - RTP Pkt_violation prof_line. No match in prof", rst.GetDsp(), rst.GetChannel());
    }
    // No value means that nothing is reported; a value of false still reports, without suggesting
    // a switch-over.
    if (const std::optional<bool> bSwitchOver = dimp_swo_on_violation(*rst.m_pChannel, HasBit(stRtp.reason, 2)))
    {
        ReportViolation(rst, {DIM_ENCAP_RTP, stRtp, *bSwitchOver});
    }
}

void ReportCodecModeRequest(const SDelivery& rst)
{
    constexpr uint16_t uNO_MODE = 15;

    if (IsRtp(rst, "REPORT_CMR"))
    {
        ReportViolation(rst, {DIM_ENCAP_RTP, DIM_PKT_VIOLATION::CODEC_MODE{rst[0], rst[1]}, rst[1] != uNO_MODE});
    }
}

void ReportNetworkViolation(const SDelivery& rst)
{
    const DIM_PKT_VIOLATION::NETWORK st{
        rst[0], rst[1], rst[2], rst[3], rst[4], rst[5], rst.m_stMessage.Long(6), rst[8], rst.m_stMessage.Long(9)};
    DimSpy(2,
           "DIM: %d:%d - MGB_DM_RECEIVE_PACKET_VIOLATION. NEU. valid_params=0x%x, src_id=%d, layer_id=%d, "
           "layer_err_type=%d, proto=%d, local_port=0x%x, local_addr=0x%x, remote_port=0x%x, remote_addr=0x%x",
           rst.GetDsp(), rst.GetChannel(), st.valid_params, st.src_id, st.layer_id, st.layer_err_type, st.proto,
           st.local_port, st.local_addr, st.remote_port, st.remote_addr);
    ReportViolation(rst, {DIM_PKT_VIOLATION::ENCAP_NETWORK, st});
}

// Blocks of samples, each behind a word with its length and stream and a word with its number.
void dimp_proc_pcm_sample_trace(const SDelivery& rst)
{
    CByteReader reader(rst.m_stMessage.GetByteTail());
    for (uint16_t uHeader, uSequence; reader.ReadInto(uHeader, uSequence);)
    {
        // The header holds the length in bytes in its upper twelve bits and the stream in the
        // lower four: 0x0A03 is 160 bytes of stream 3.
        const uint16_t uLength = uHeader >> 4;
        const uint16_t uStream = uHeader & 15;
        // A length beyond the rest ends the message, since the next block can no longer be found;
        // blocks already reported stand.
        if (uLength > reader.GetRemaining())
        {
            DimSpy(4, "DIM: %d:%d, Dropping corrupted PCMPKT_TRACE buffers. pktlen_b(%d) > total_len_b(%zu)",
                   rst.GetDsp(), rst.GetChannel(), uLength, reader.GetRemaining());
            return;
        }
        const std::span<const uint8_t> samples = reader.GetRest().first(uLength);
        reader.ReadBytes(uLength & ~1);
        // The older callback is used only without diag2, and gets the stream's number; diag2 gets
        // a bit for it, so stream 3 becomes 8.
        if (rst.m_stUser.diag2 == nullptr)
        {
            rst.Tell(&Legacy::trace, samples, uStream, uSequence);
        }
        CallIfSet(rst.m_stUser.diag2, &DIM_DIAG2_RESP_IF::ind_diag_trace2, rst.m_uTcid, rst.m_stMessage.m_uTransId,
                  DIM_DIAG_TRACE{15, samples, Low(1u << uStream), uSequence});
    }
}

struct SEvent
{
    uint16_t m_uId;
    void (*m_pfnReport)(const SDelivery&);
};

// The search takes the first match, so ids must be distinct; otherwise order does not matter. A
// new event needs a handler and a row here.
constexpr SEvent astEVENTS[] = {
    {eMSG_DTMF_DIGIT, ReportDigit},
    {eMSG_TONE_DETECT, ReportTone},
    {eMSG_BIDIR_SILENCE_DETECTED, ReportSilence},
    {eMSG_GEN_DONE, ReportGenerationDone},
    {eMSG_CALLER_ID_RESPONSE, dimp_proc_caller_id_result},
    {eMSG_FAX_CLEARDOWN, ReportFaxCleardown},
    {eMSG_RECEIVE_P2P_PACKET, dimp_proc_recv_p2p_msg},
    {eMSG_PCMPKT_TRACE, dimp_proc_pcm_sample_trace},
    {eMSG_RX_PKT_VIOLATION, dimp_proc_rx_pkt_violation},
    {eMSG_REPORT_CMR, ReportCodecModeRequest},
    {eMSG_NEU_RX_PKT_VIOLATION, ReportNetworkViolation},
    {eMSG_SECURITY_KEY_REQUEST, ReportKeyRequest},
    {eMSG_PCM_PATTERN_DETECTED, ReportPlain<DIM_IND_PCM_PATTERN, &Legacy::pcm_pattern_detected>},
    {eMSG_PO_STARVATION_DETECTED, ReportPlain<DIM_IND_PLAYOUT_STARVATION, &Legacy::playout_starvation>},
    {eMSG_VOICE_NOTIFICATION, ReportVoiceNotification},
    {eMSG_MODEM_RELAY_CLEARDOWN, ReportModemRelayCleardown},
    {eMSG_GET_GAINS, ReportGains},
    {eMSG_ANALOG_CODEC_REGISTER_RET, ReportCodecRegister},
    {eMSG_REQ_ECPATH_COEFF, ReportEchoPath},
    {eMSG_AUTO_COT_RESP2, dim_proc_auto_cot_resp}};

} // namespace

bool ReportEvent(const SDelivery& rst)
{
    const SEvent* pstEvent = std::ranges::find(astEVENTS, rst.m_stMessage.m_uId, &SEvent::m_uId);
    if (pstEvent == std::end(astEVENTS))
    {
        return false;
    }
    pstEvent->m_pfnReport(rst);
    // True even if nobody listened: the id was known, so the dispatcher does not count the message
    // as dropped.
    return true;
}

} // namespace JxTech
