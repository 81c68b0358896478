// The modes of a channel, with what its opening has stored, and how it treats digits in them.

#include "Dim/Core/Codecs.h"
#include "Dim/Legacy/Legacy.h"

namespace JxTech
{
namespace
{

constexpr DIM_DETECTOR_WORDS aDETECTORS[] = {
    {-30, 1, 5, 9, -32}, {-20, 0, 7, 7, -22}, {-37, -5, 8, 8, -39}, {-37, -5, 8, 8, -39}, {-30, 0, 7, 7, -32}};

constexpr SNoDsp stDIGITS_NO_DSP{"DIM: digit_mode TCID %d has no DSP"};

int digit_mode(uint16_t uTcid, uint16_t uDetector, const DIM_DETECTOR_WORDS* pWords)
{
    return CRequest::Run(uTcid, 0, stDIGITS_NO_DSP, [&](const CRequest& r) {
        if (uDetector >= std::size(aDETECTORS))
        {
            return DIM_ERR_REFUSED;
        }
        const DIM_DIGIT_DETECT stDetect{13, uDetector, 0, 1, pWords != nullptr ? *pWords : aDETECTORS[uDetector]};
        const DIM_CALL_PROG_MODE stMode{.digit_detect = &stDetect};
        return dim_chan2_req_if.call_prog_mode2(r.m_uTcid, r.GetTransId(), &stMode);
    });
}

// Answers whether the profile has changed.
bool ReceiveDigitsAs(DIM_PROFILE& rstProfile, uint8_t uPayloadType)
{
    const auto used = std::span(rstProfile.pp).first(rstProfile.num_pp);
    if (const auto it = std::ranges::find(used, uROUTE_DIGITS, &DIM_PAYLOAD_PROFILE::route); it != used.end())
    {
        return std::exchange(it->first_payload_type, uPayloadType) != uPayloadType;
    }
    if (used.size() == rstProfile.pp.size())
    {
        return false;
    }
    rstProfile.pp[rstProfile.num_pp++] = {true, uPayloadType, 0, 0, 16, uROUTE_DIGITS};
    return true;
}

int RelayDigitsInRtp(const CRequest& rRequest, const DIM_DTMF_RELAY& rst, const DIM_DIGIT_DETECT& rstDetect)
{
    SChannel& rChannel = rRequest.m_rChannel;
    DIM_P2P_TX_GROUP& rstStream = rChannel.m_stDefaults.m_stDtmfRelay;
    const bool bNewType = rst.tx_payload_type != DIM_NO_PAYLOAD_TYPE;
    const bool bNewWord = rst.stream_word != DIM_NO_PAYLOAD_TYPE;
    if (bNewType && HasBit(rstDetect.actions, 1) && rst.tx_payload_type == rChannel.GetSetUp().m_stTx.payload_type)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, DTMF relay rtp tx dig pload == tx voice pload",
                         rRequest.m_uTcid);
    }
    rstStream.payload_type = bNewType ? static_cast<uint8_t>(rst.tx_payload_type) : rstStream.payload_type;
    rstStream.initial_packets = bNewWord ? rst.stream_word & 0xFF : rstStream.initial_packets;

    const bool bNewProfile = rst.rx_payload_type != DIM_NO_PAYLOAD_TYPE &&
                             ReceiveDigitsAs(rChannel.m_stProfile, static_cast<uint8_t>(rst.rx_payload_type));
    const DIM_P2P_TX_CONFIG stSend = GetDtmfRelayConfig(rChannel);
    return SendParts(rRequest, PointerIf(bNewProfile, rChannel.m_stProfile), PointerIf(bNewType || bNewWord, stSend),
                     &rstDetect);
}

int dtmf_relay_config(uint16_t uTcid, const DIM_DTMF_RELAY& rst)
{
    // By relay type: the valid bits, the actions and the direction.
    static constexpr uint16_t aauTYPES[][3] = {{3, 0, 0}, {15, 6, 1}, {15, 7, 1}, {15, 1, 1}, {15, 5, 1}, {15, 1, 2}};

    return CRequest::Run(uTcid, 0, stDIGITS_NO_DSP, [&](const CRequest& r) {
        const DIM_DETECTOR_SETTING stDetector =
            rst.detector != nullptr ? *rst.detector : DIM_DETECTOR_SETTING{aDETECTORS[0]};
        if (stDetector.detection >= std::size(aDETECTORS) || rst.relay_type >= std::size(aauTYPES))
        {
            return DIM_ERR_REFUSED;
        }
        const auto& [uValid, uActions, uDirection] = aauTYPES[rst.relay_type];
        const DIM_DIGIT_DETECT stDetect{uValid, stDetector.detection, uActions, uDirection, stDetector.words};
        return r.m_rChannel.m_uEncap == DIM_ENCAP_RTP ? RelayDigitsInRtp(r, rst, stDetect) : SendParts(r, &stDetect);
    });
}

// Answers whether it was another codec.
bool SwitchToG711(uint32_t& ruCoding, uint32_t uG711)
{
    const uint32_t uBefore = std::exchange(ruCoding, uG711);
    return uBefore != uCODING_G711_ALAW && uBefore != uCODING_G711_MULAW;
}

// Answers the new length of a packet in ms, or 0 when that stays.
uint16_t MakeProfileClear(DIM_PROFILE& rst, uint32_t uG711)
{
    if (rst.encap == DIM_ENCAP_RTP && rst.initTxCodec < rst.vp.size())
    {
        rst.initRxCodec = rst.initTxCodec;
        if (DIM_VOICE_PROFILE& rstVoice = rst.vp[rst.initTxCodec]; SwitchToG711(rstVoice.coding_type, uG711))
        {
            rstVoice.vif = 640;
            return 10;
        }
    }
    if (rst.encap == DIM_ENCAP_AAL2 && rst.aal2.tx_index < rst.aal2.entries.size())
    {
        rst.aal2.rx_index = rst.aal2.tx_index;
        if (DIM_AAL2_ENTRY& rstEntry = rst.aal2.entries[rst.aal2.tx_index]; SwitchToG711(rstEntry.coding_type, uG711))
        {
            rstEntry = {uG711, 40, 50};
            return 5;
        }
    }
    return 0;
}

// Nothing may change a sample any more.
void MakeDefaultsClear(SLegacyDefaults& rst, uint16_t uPacketMs)
{
    DIM_EC_CONFIG& rstEcho = rst.m_stEchoCanceller;
    if (rstEcho.type == 1)
    {
        rstEcho.usage = DIM_EC_CONFIG::LINE;
        rstEcho.line.valid_params |= 4;
        rstEcho.line.control |= 1;
        rstEcho.line.control2 = 0;
    }
    if (rstEcho.type == 2 || rstEcho.type == 3)
    {
        rstEcho.usage = DIM_EC_CONFIG::ACOUSTIC;
        rstEcho.acoustic[0] |= 0x10;
        rstEcho.acoustic[5] |= 1;
    }
    if (uPacketMs != 0)
    {
        rst.m_stPlayout.valid_params |= 7;
        rst.m_stPlayout.vp_min_delay = uPacketMs;
        rst.m_stPlayout.vp_nom_delay = 3 * uPacketMs;
        rst.m_stPlayout.vp_max_delay = 8 * uPacketMs;
    }
    rst.m_stVad.valid_params |= 1;
    rst.m_stVad.mode = 0;
    rst.m_stDcOffset = {1, 0};
}

int EnterClearChannel(const CRequest& rRequest)
{
    SChannel& rChannel = rRequest.m_rChannel;
    const uint16_t uEncap = rChannel.m_uEncap;
    if (uEncap != DIM_ENCAP_RTP && uEncap != DIM_ENCAP_AAL2 && uEncap != DIM_ENCAP_AAL1)
    {
        return DIM_ERR_BAD_ENCAP;
    }
    const SChannelSetUp stSetUp = rChannel.GetSetUp();
    const uint32_t uG711 = stSetUp.m_uCompanding != 0 ? uCODING_G711_MULAW : uCODING_G711_ALAW;
    const bool bHasProfile =
        uEncap == DIM_ENCAP_RTP || (uEncap == DIM_ENCAP_AAL2 && rChannel.m_stProfile.encap == uEncap);
    SLegacyDefaults& rst = rChannel.m_stDefaults;
    MakeDefaultsClear(rst, bHasProfile ? MakeProfileClear(rChannel.m_stProfile, uG711) : 0);

    const uint16_t uTransId = rRequest.GetTransId();
    const DIM_ENCAP_CONFIG stAal1{.valid_params = 4, .net_coding_type = uG711};
    const DIM_GAIN stNoGain{3};
    const DIM_CHANNEL_CONFIG stChannel{
        .encap = PointerIf(uEncap == DIM_ENCAP_AAL1 && stSetUp.m_stTx.coding_type != uG711, stAal1),
        .profile = PointerIf(bHasProfile, rChannel.m_stProfile),
        .gain = &stNoGain};
    const DIM_VOICE_CONFIG stVoice{.echo_canceller = &rst.m_stEchoCanceller,
                                   .playout = &rst.m_stPlayout,
                                   .vad = &rst.m_stVad,
                                   .dc_offset = &rst.m_stDcOffset};
    const int nResult = dim_chan2_req_if.dim_api_channel_config2(rRequest.m_uTcid, uTransId, &stChannel);
    return nResult != DIM_OK ? nResult : dim_chan2_req_if.dim_api_voice_mode2(rRequest.m_uTcid, uTransId, &stVoice);
}

int clear_channel_mode(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM Clear channel mode TCID %d has no DSP"), EnterClearChannel);
}

int voice_mode(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, {"DIM: voice_mode TCID %d has no DSP"}, [](const CRequest& r) {
        const SLegacyDefaults& rst = r.m_rChannel.m_stDefaults;
        const DIM_VOICE_CONFIG stVoice{.echo_canceller = &rst.m_stEchoCanceller,
                                       .playout = &rst.m_stPlayout,
                                       .vad = &rst.m_stVad,
                                       .resampler = PointerTo(rst.m_stResampler),
                                       .dc_offset = &rst.m_stDcOffset,
                                       .vqm = PointerTo(rst.m_stVqm)};
        return rst.m_bClearChannel ? EnterClearChannel(r)
                                   : dim_chan2_req_if.dim_api_voice_mode2(r.m_uTcid, r.GetTransId(),
                                                                          PointerIf(rst.m_bHasVoice, stVoice));
    });
}

int fax_mode(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, {"DIM: Fax mode TCID %d has no DSP"}, [](const CRequest& r) {
        const SLegacyDefaults& rst = r.m_rChannel.m_stDefaults;
        const DIM_FAX_RELAY_MODE stMode{PointerTo(rst.m_stFaxEncap), PointerIf(rst.m_bHasFax, rst.m_stFax)};
        return dim_chan2_req_if.dim_api_fax_relay_mode2(r.m_uTcid, r.GetTransId(), &stMode);
    });
}

int idle_mode(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM Idle mode TCID %d has no DSP"), [](const CRequest& r) {
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        message.Put(eMSG_IDLE_MODE);
        return message.Commit();
    });
}

constexpr uint16_t uWITHOUT_HEADER = 2;

bool IsSupported(const CRequest& rRequest, const DIM_DATA_FRAMING& rst, const char* pszRequest)
{
    return rst.mode == 0 || rst.mode == 3 || rst.mode == 5 ||
           DimRefuse(false, 3, "DIM: %d, %s unsupported mode %d", rRequest.m_uTcid, pszRequest, rst.mode);
}

void PutFraming(CCompound& rMessage, const DIM_DATA_FRAMING& rst)
{
    constexpr uint16_t uLONGEST_FRAME = 278;

    const auto& f = rst.words;
    rMessage.Put(eMSG_DATA_FRAMING_CONFIG, 0x07FF, rst.mode, rst.mode, std::min(rst.frame_length, uLONGEST_FRAME), f[0],
                 f[1], f[2], f[3], f[4], rMessage.m_pChannel->m_uClearDataHeaderMode == uWITHOUT_HEADER, f[5], f[6]);
}

void dim_msg_add_flow_control_config(CCompound& rMessage, bool bToDsp)
{
    if (bToDsp && rMessage.m_pChannel->GetSetUp().m_bFlowControlToDsp)
    {
        DimSpy(3, "DIM: %d:%d, flow_ctrl_cfg(): invalid M2D FC state %d", rMessage.m_rDsp.m_uNumber,
               rMessage.m_pChannel->m_uNumber, 1);
        return;
    }
    rMessage.Put(eMSG_FLOW_CTRL_CONFIG, bToDsp, 0, 0);
}

int digital_data_cfg(uint16_t uTcid, const DIM_DATA_FRAMING& rst)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM digital_data_cfg TCID %d has no DSP"), [&](const CRequest& r) {
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        PutFraming(message, rst);
        return IsSupported(r, rst, "digital_data_cfg") ? message.Send() : DIM_ERR_REFUSED;
    });
}

int digital_data_mode(uint16_t uTcid, const DIM_CLEAR_DATA& rst)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM digital_data_mode TCID %d has no DSP"), [&](const CRequest& r) {
        if (!IsSupported(r, rst.framing, "digital_data_mode"))
        {
            return DIM_ERR_REFUSED;
        }
        if (rst.hdr_mode > uWITHOUT_HEADER)
        {
            return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, digital_data_mode unsupported hdr_mode %d", r.m_uTcid,
                             rst.hdr_mode);
        }
        r.m_rChannel.m_uClearDataHeaderMode = rst.hdr_mode;

        const auto& c = rst.words;
        CCompound message = r.NewCompound();
        message.Put(eMSG_CLEAR_DATA_MODE2);
        message.Put(eMSG_CLEAR_DATA_CONFIG, c[0], c[2], c[3], c[4], c[5], c[6], c[1]);
        PutFraming(message, rst.framing);
        dim_msg_add_flow_control_config(message, rst.hdr_mode != uWITHOUT_HEADER);
        return message.Commit();
    });
}

} // namespace

void AddModeRequests(DIM_CHN_REQ_IF& rst)
{
    rst.digit_mode = digit_mode;
    rst.dtmf_relay_config = dtmf_relay_config;
    rst.clear_channel_mode = clear_channel_mode;
    rst.voice_mode = voice_mode;
    rst.fax_mode = fax_mode;
    rst.idle_mode = idle_mode;
    rst.digital_data_cfg = digital_data_cfg;
    rst.digital_data_mode = digital_data_mode;
}

} // namespace JxTech
