// Changes to an open channel that leave its mode as it is.

#include "Dim/Legacy/Legacy.h"

namespace JxTech
{
namespace
{

// These go out even when a value is refused, with what there is.
template <class TPart>
int SendSetting(const CRequest& rRequest, const TPart& rPart)
{
    CCompound message = rRequest.NewCompound(CCompound::uSMALL_WORDS);
    // The type of the part selects the conversion, so a new kind of setting needs a dim_api_conv
    // that accepts it.
    dim_api_conv(message, rPart);
    return message.PreProcessAndSend();
}

// Finds the channel of the TCID through CRequest::Run and sends the one part to it. The %d in
// pszNoDsp stands for the TCID.
template <class TPart>
int SendSetting(uint16_t uTcid, const char* pszNoDsp, const TPart& rPart)
{
    return CRequest::Run(uTcid, 0, {pszNoDsp}, [&](const CRequest& r) { return SendSetting(r, rPart); });
}

int dim_set_coding_rate(uint16_t uTcid, uint16_t uBaud)
{
    return SendSetting(uTcid, "DIM: dim_set_coding_rate -> TCID %d has no DSP",
                       DIM_ENCODE_CONFIG{.valid_params = 1, .type = DIM_ENCODE_CONFIG::BAUD_RATE, .rate = uBaud});
}

// The value 0xFFFF leaves a setting as it is. Note that the arguments come in another order than
// the fields of DIM_VOICE_PLAYOUT.
int set_voice_playout_delay(uint16_t uTcid, uint16_t uPlcType, uint16_t uNominal, uint16_t uMax, uint16_t uMin,
                            uint16_t uPlayoutType)
{
    DIM_VOICE_PLAYOUT st{0, uMin, uNominal, uMax, uPlayoutType, uPlcType};
    // The list has to follow the order of the valid bits, from the minimum in bit 0 to the PLC
    // type in bit 4. A nominal delay of 60 and a maximum of 120, with 0xFFFF for the rest, give 2
    // | 4 = 6.
    for (unsigned uBit = 0; const uint16_t uValue : {uMin, uNominal, uMax, uPlayoutType, uPlcType})
    {
        st.valid_params |= (uValue != 0xFFFF) << uBit++;
    }
    return SendSetting(uTcid, "DIM set_voice_playout_delay TCID %d has no DSP", st);
}

int set_vad(uint16_t uTcid, bool bOn)
{
    // Takes the channel from the request, because the mode for "on" is derived from the threshold
    // kept in the channel's defaults. Off is mode 0.
    return CRequest::Run(uTcid, 0, {"DIM: set_vad TCID %d has no DSP"}, [&](const CRequest& r) {
        return SendSetting(r, DIM_VAD{1, bOn ? GetVadMode(r.m_rChannel.m_stDefaults.m_stVad.threshold) : uint16_t{0}});
    });
}

int line_echo_canceller(uint16_t uTcid, const DIM_LINE_EC& rst)
{
    return SendSetting(uTcid, "DIM: line_echo_canceller TCID %d has no DSP",
                       DIM_EC_CONFIG{1, DIM_EC_CONFIG::LINE, rst});
}

int aer_control(uint16_t uTcid, const DIM_ACOUSTIC_EC& rCanceller)
{
    // The empty braces fill the place of the line canceller, which comes first in the structure.
    // Its valid bit is 1 and that of the acoustic one is 2, so just the latter counts here.
    return SendSetting(uTcid, "DIM: aer_control TCID %d has no DSP",
                       DIM_EC_CONFIG{2, DIM_EC_CONFIG::ACOUSTIC, {}, rCanceller});
}

int resample(uint16_t uTcid, bool bOn)
{
    return SendSetting(uTcid, "DIM: resample TCID %d has no DSP", DIM_RESAMPLER{1, bOn});
}

int gain_ctrl(uint16_t uTcid, const DIM_GAIN& rst)
{
    return SendSetting(uTcid, "DIM: gain_ctrl TCID %d has no DSP", rst);
}

// Only a channel that listens to no time slot can copy another.
int channel_reconfig(uint16_t uTcid, int nRxTimeslot, int nTxTimeslot, int nReplicateTcid, int nWordH)
{
    constexpr uint16_t uNO_TIMESLOT = 0xFFFF;

    return CRequest::Run(uTcid, 0, {"DIM: channel_reconfig TCID %d has no DSP"}, [&](const CRequest& r) {
        // The value -2 means "leave as it is". Only the low 16 bits are compared, so 0xFFFE means
        // the same.
        const auto IsGiven = [](int nValue) { return Low(nValue) != Low(-2); };
        // Without a new receive time slot the present one decides whether the channel may copy
        // another.
        const uint16_t uRx = IsGiven(nRxTimeslot) ? Low(nRxTimeslot) : r.m_rChannel.GetSetUp().m_uRxTimeslot;
        // The bits are 1 for receive, 2 for transmit, 4 for the copied TCID and 8 for the last
        // argument. With -1 to receive, 7 to copy and -2 for the others, uRx is 0xFFFF and the
        // bits are 1 | 4 = 5. If the channel still listened to a slot, the 4 would be left out.
        const DIM_TDM_CONFIG st{Low(IsGiven(nRxTimeslot) | IsGiven(nTxTimeslot) << 1 |
                                    (IsGiven(nReplicateTcid) && uRx == uNO_TIMESLOT) << 2 | IsGiven(nWordH) << 3),
                                uRx, Low(nTxTimeslot), Low(nReplicateTcid), Low(nWordH)};
        return SendParts(r, &st);
    });
}

// Works out the whole options byte from the one in force, since the message carries it as one
// value. With no valid bit the answer is the present byte.
uint8_t ChangeOptions(const SChannel& rChannel, const DIM_RTP_OPTION_CHANGE& rst)
{
    const SIfValid If{rst.valid_params};
    // Clears an option bit only where a new value is about to replace it. From 0x30, a valid
    // option5 of 0 leaves 0x10.
    const int nKept = rChannel.GetSetUp().m_uRtpOptions & ~(If(0, 0x20) | If(1, 0x10));
    return static_cast<uint8_t>(nKept | If(0, rst.option5 << 5) | If(1, rst.option4 << 4) | If(2, rst.nibble & 15));
}

// What a change of an RTP channel sends; a part without valid bits stays out.
struct SRtpChange
{
    // Sends the parts in one call of SendParts, where a null pointer means that a part is left
    // out. The channel must already hold the new profile, as DescribeChange leaves it.
    int Send(const CRequest& rRequest, const DIM_CHANNEL_STATE* pstState) const
    {
        SChannel& rChannel = rRequest.m_rChannel;
        // Bit 1 of the encapsulation says that the ssrc is new; both forms of DescribeChange set
        // it as 0x02.
        const bool bNewSource = HasBit(m_stEncap.valid_params, 1);
        if (bNewSource)
        {
            // Has to come before GetDtmfRelayConfig, which gets nothing but the channel, so that
            // the relay goes out with the same new source.
            rChannel.m_stDefaults.m_stDtmfRelay.ssrc = m_stEncap.ssrc;
        }
        const DIM_P2P_TX_CONFIG stRelay = GetDtmfRelayConfig(rChannel);
        // The parts are passed by address, which is why the relay configuration is a named local
        // and not a temporary.
        return SendParts(rRequest, pstState, PointerIf(m_stEncap.valid_params != 0, m_stEncap),
                         PointerIf(m_bNewProfile, rChannel.m_stProfile), PointerIf(bNewSource, stRelay),
                         PointerIf(m_stEncode.valid_params != 0, m_stEncode));
    }

    DIM_ENCAP_CONFIG m_stEncap;
    DIM_ENCODE_CONFIG m_stEncode;
    // Only a flag, as the profile itself is in the channel. It stays false for a
    // dim_encode_modify.
    bool m_bNewProfile = false;
};

// Translates the caller's valid bits into those of the two parts. It also writes to the channel: a
// new receive payload type goes straight into its profile.
SRtpChange DescribeChange(SChannel& rChannel, const DIM_PROTOCOL_MODIFY& rst)
{
    const SIfValid If{rst.valid_params};
    // The two sets of bits are numbered differently, so each one is mapped by hand. Valid bits 1
    // and 4 of the caller, 0x12, become 0x02 | 0x40 = 0x42. Bits 0, 2 and 6 are missing here
    // because they belong to the channel state, the encoder and the profile.
    SRtpChange st{{Low(If(1, 0x02) | If(3, 0x04) | If(5, 0x08) | If(7, 0x10) | If(8, 0x20) | If(4, 0x40)), 0, rst.ssrc,
                   rst.timestamp, rst.rtp_value3, rst.rtp_value4, rst.rtp_value16,
                   ChangeOptions(rChannel, rst.options)},
                  {.valid_params = If(2, 2),
                   .type = DIM_ENCODE_CONFIG::VOICE_CODER,
                   .payload_type = static_cast<uint8_t>(rst.tx_payload_type)}};
    // initRxCodec is an index into the voice profiles in use. When it lies beyond num_vp there is
    // no entry to change, and the new type is passed over.
    if (DIM_PROFILE& rstProfile = rChannel.m_stProfile;
        HasBit(rst.valid_params, 6) && rstProfile.initRxCodec < rstProfile.num_vp)
    {
        // Stores the new type and compares it with the old one in a single step, so the profile is
        // sent only if it differs. A change from 0 to 96 sends it, and a second request for 96
        // does not.
        st.m_bNewProfile = std::exchange(rstProfile.vp[rstProfile.initRxCodec].payload_type, rst.rx_payload_type) !=
                           rst.rx_payload_type;
    }
    return st;
}

int protocol_modify(uint16_t uTcid, const DIM_PROTOCOL_MODIFY& rst)
{
    return CRequest::Run(uTcid, 0, {"DIM: protocol_modify TCID %d has no DSP"}, [&](const CRequest& r) {
        // The field has the opposite sense of the request: on gives 0 and off gives 1.
        const DIM_CHANNEL_STATE stState{1, !rst.on};
        const DIM_CHANNEL_STATE* pstState = PointerIf(HasBit(rst.valid_params, 0), stState);
        // For AAL2 the value travels in the upper half of ssrc, so 0x00120000 sends 0x0012.
        const DIM_ENCAP_CONFIG stAal2{.valid_params = 2, .aal2_value = High(rst.ssrc)};
        switch (r.m_rChannel.m_uEncap)
        {
        case DIM_ENCAP_RTP:
            return DescribeChange(r.m_rChannel, rst).Send(r, pstState);
        case DIM_ENCAP_AAL2:
            return SendParts(r, pstState, PointerIf(HasBit(rst.valid_params, 1), stAal2));
        }
        // Nothing is sent and nothing changed for any other encapsulation.
        return DIM_ERR_BAD_ENCAP;
    });
}

// The counterpart for dim_encode_modify, with its own numbering of the valid bits. It only reads
// the channel, so no profile goes out with it.
SRtpChange DescribeChange(const SChannel& rChannel, const DIM_ENCODE_MODIFY& rst)
{
    const SIfValid If{rst.valid_params};
    const DIM_ENCODE_CONFIG stRate{.valid_params = 1, .type = DIM_ENCODE_CONFIG::RATE_INDEX, .rate = rst.rate_index};
    // Bits 0, 3 and 1 of the caller become 1, 2 and 4, for the coding type, the payload type and
    // the vif. A request with 0x0B therefore sends 7. If none is set, the part has no valid bit
    // and Send drops it.
    const DIM_ENCODE_CONFIG stCoder{Low(If(0, 1) | If(3, 2) | If(1, 4)),
                                    DIM_ENCODE_CONFIG::VOICE_CODER,
                                    0,
                                    rst.coding_type,
                                    static_cast<uint8_t>(rst.tx_payload_type),
                                    rst.vif};
    // Bit 7 asks for a rate index, which takes the place of the coder part; bits 0, 1 and 3 are
    // then ignored. The encapsulation is filled in either way.
    return {{.valid_params = Low(If(2, 0x02) | If(4, 0x04) | If(5, 0x40)),
             .ssrc = rst.ssrc,
             .timestamp = rst.timestamp,
             .options = ChangeOptions(rChannel, rst.options)},
            HasBit(rst.valid_params, 7) ? stRate : stCoder};
}

int dim_encode_modify(uint16_t uTcid, const DIM_ENCODE_MODIFY& rst)
{
    return CRequest::Run(uTcid, 0, {"DIM: encode_modify TCID %d has no DSP"}, [&](const CRequest& r) {
        // On an AAL2 channel coding_type is not a coder but the index of a profile.
        const DIM_ENCODE_CONFIG stAal2{1, DIM_ENCODE_CONFIG::PROFILE_INDEX, static_cast<uint8_t>(rst.coding_type)};
        const uint16_t uEncap = r.m_rChannel.m_uEncap;
        switch (uEncap)
        {
        case DIM_ENCAP_RTP:
            return DescribeChange(r.m_rChannel, rst).Send(r, nullptr);
        // Bit 0 is the only one that counts for AAL2; without it there is nothing to send and the
        // request is refused.
        case DIM_ENCAP_AAL2:
            return HasBit(rst.valid_params, 0)
                       ? SendParts(r, &stAal2)
                       : DimRefuse(DIM_ERR_REFUSED, 3, "DIM %d: No AAL2 params specified for modification", r.m_uTcid);
        }
        return DimRefuse(DIM_ERR_BAD_ENCAP, 3, "DIM: %d:%d, dim_encode_modify - Not valid for channel encap %d",
                         r.GetDsp(), r.GetChannel(), uEncap);
    });
}

// Adds or updates one entry of the channel's payload profile, then sends the whole profile. Types
// 0 to 127 are handled one by one, while 128 and 129 stand for all of them.
int RoutePayloadType(const CRequest& rRequest, uint16_t uType, bool bToHost)
{
    constexpr uint16_t uALL_DROPPED = 128;
    constexpr uint16_t uALL_PASSED = 129;

    if (uType > uALL_PASSED)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, rtp p2p control. Wrong pload type 0x%x", rRequest.m_uTcid,
                         uType);
    }
    const uint8_t uByte = static_cast<uint8_t>(uType);
    // The entries for 128 and 129 name no payload type and differ in their route alone, 15 against
    // 14. An entry towards the host has filter off and one away from it has filter on, so the two
    // count as different entries.
    const DIM_PAYLOAD_PROFILE stEntry =
        uType >= uALL_DROPPED ? DIM_PAYLOAD_PROFILE{.filter = true, .route = uint8_t(uType == uALL_DROPPED ? 15 : 14)}
        : bToHost             ? DIM_PAYLOAD_PROFILE{false, uByte, 1, 16, 0, 1}
                              : DIM_PAYLOAD_PROFILE{true, uByte, 1, 0, 0, 14};

    DIM_PROFILE& rstProfile = rRequest.m_rChannel.m_stProfile;
    const auto itEnd = rstProfile.pp.begin() + rstProfile.num_pp;
    // Compares everything but the route, by giving each copy the new route first. When 129 follows
    // 128, the entry for "all dropped" is found and its route changes from 15 to 14; no second
    // entry contradicts it.
    const auto it = std::find_if(rstProfile.pp.begin(), itEnd, [&](DIM_PAYLOAD_PROFILE st) {
        st.route = stEntry.route;
        return st == stEntry;
    });
    // Without a match the search stops at the first free slot. That is the end of the array only
    // if the profile is full, and this must be known before anything is written.
    if (it == rstProfile.pp.end())
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, New pp prof idx (%d) > max_pp_prof %zu", rRequest.m_uTcid,
                         rstProfile.num_pp, rstProfile.pp.size());
    }
    // Writes the entry and is done if it was there already, with nothing to send. A free slot may
    // hold an equal leftover, which does not count until num_pp covers it, hence the second test.
    if (std::exchange(*it, stEntry) == stEntry && it != itEnd)
    {
        return DIM_OK;
    }
    // Grows only for an appended entry; an updated one keeps its place.
    rstProfile.num_pp += it == itEnd ? 1 : 0;
    const DIM_P2P_RX_CONFIG stReceive{DIM_ENCAP_RTP, 1, {{{.flags = 1}}}};
    return SendParts(rRequest, &rstProfile, PointerIf(bToHost, stReceive));
}

int rtp_p2p_ctrl(uint16_t uTcid, uint16_t uControlCode, uint16_t uPayloadType)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM rtp_p2p_ctrl TCID %d has no DSP"), [&](const CRequest& r) {
        // Code 1 is the only one known. Bit 15 of the payload type asks for delivery to the host
        // and the other bits are the type: 0x8065 routes type 101 to the host.
        return uControlCode == 1 ? RoutePayloadType(r, uPayloadType & 0x7FFF, HasBit(uPayloadType, 15))
                                 : DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, rtp p2p control. Wrong ctrl code %d",
                                             r.m_uTcid, uControlCode);
    });
}

template <class TPart>
int SendPart(uint16_t uTcid, const char* pszNoDsp, const TPart* pPart)
{
    // A TCID without a DSP is reported first, even when the part is null as well. The null pointer
    // is then refused here, without a message in the log.
    return CRequest::Run(uTcid, 0, {pszNoDsp, DIM_ERR_NO_DSP, 3},
                         [&](const CRequest& r) { return pPart != nullptr ? SendParts(r, pPart) : DIM_ERR_REFUSED; });
}

int profile_define(uint16_t uTcid, const DIM_PROFILE* pProfile)
{
    return SendPart(uTcid, "DIM: profile_define TCID %d has no DSP", pProfile);
}

int p2p_stm_cfg(uint16_t uTcid, const DIM_P2P_RX_CONFIG* pConfig)
{
    return SendPart(uTcid, "DIM: p2p_stm_cfg TCID %d has no DSP", pConfig);
}

int voice_prof_define(uint16_t uTcid, const DIM_AAL2_PROFILE& rst)
{
    return CRequest::Run(
        uTcid, 0, {"DIM: voice prof define TCID %d has no DSP", DIM_ERR_NO_DSP, 3}, [&](const CRequest& r) {
            // Wraps the AAL2 table in a profile with fixed violation settings. An empty table is
            // refused, so it cannot be used to clear a profile.
            const DIM_PROFILE stProfile{
                .encap = DIM_ENCAP_AAL2, .pktViolFilter = 0x0105, .pktViolThrottle = 13, .aal2 = rst};
            return rst.num_entries != 0
                       ? SendParts(r, &stProfile)
                       : DimRefuse(DIM_ERR_REFUSED, 3, "DIM %d: Empty AAL2 profile specified in profile define",
                                   r.m_uTcid);
        });
}

// Security goes through the newer channel configuration request instead of SendParts, under the
// transaction ID of the request that is already running.
int Secure(const CRequest& rRequest, const DIM_SECURITY_CONFIG& rstSecurity)
{
    const DIM_CHANNEL_CONFIG stConfig{.security = &rstSecurity};
    return dim_chan2_req_if.dim_api_channel_config2(rRequest.m_uTcid, rRequest.GetTransId(), &stConfig);
}

int msu_util_conv_encryption_key_define(const CRequest& rRequest, uint16_t uKeyType, uint16_t uDirection,
                                        std::span<const uint8_t> key)
{
    // Type 0 would make the shift below negative. The upper limit is checked by
    // dim_encryption_key_define, so another caller would have to do the same.
    if (uKeyType == 0)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, Invalid key_type (%d)", rRequest.m_uTcid, uKeyType);
    }
    // The valid bit chooses what it is.
    const DIM_SECURITY_KEY stKey{.valid_params = Low(1 << (uKeyType - 1)),
                                 .master_key = key,
                                 .master_salt = key,
                                 .cipher_key = key,
                                 .auth_key = key,
                                 .init_vector = key};
    // The same key is entered for both directions, and the first value tells which of them counts:
    // direction 0 gives 1 and direction 1 gives 2. Key types 1, 2 and 3 give the valid bits 1, 2
    // and 4.
    return Secure(rRequest, {.valid_params = 4, .keys = {1, {Low(1 << uDirection), stKey, stKey}}});
}

int dim_encryption_key_define(uint16_t uTcid, uint16_t uKeyType, uint16_t uDirection, std::span<const uint8_t> key)
{
    return CRequest::Run(
        uTcid, 0, RefusedFor("DIM: dim_encrypt_key_define TCID %d has no DSP"), [&](const CRequest& r) {
            if (uKeyType > 3)
            {
                return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, dim_encryption_key_define. Invalid key type (%d)",
                                 r.m_uTcid, uKeyType);
            }
            if (uDirection > 1)
            {
                return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, dim_encryption_key_define. Invalid direction (%d)",
                                 r.m_uTcid, uDirection);
            }
            if (key.data() == nullptr)
            {
                return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, dim_encryption_key_define. NULL ptr for p_key",
                                 r.m_uTcid);
            }
            // The trace names the TCID alone and nothing of the key.
            DimSpy(1, "DIM: %d, dim_encrypt_key_define called", r.m_uTcid);
            return msu_util_conv_encryption_key_define(r, uKeyType, uDirection, key);
        });
}

// The setup has a bit for the cipher of each way, and two for its authentication, which choose its key.
DIM_SECURITY_STREAM_CTRL DescribeSetup(uint16_t uSetup)
{
    DIM_SECURITY_STREAM_CTRL st{1};
    // Way 0 is transmit and way 1 is receive. The cipher bits are 0 and 1, and the authentication
    // is in bits 2 and 3 for transmit, 4 and 5 for receive. A setup of 0x09 has a cipher and
    // authentication 2 for transmit and nothing for receive, which gives valid_params 3 and
    // tx_rx_ctrl 1.
    for (const unsigned uWay : {0, 1})
    {
        const bool bCipher = HasBit(uSetup, uWay);
        // Any value but 0 turns authentication on; only 2 sets the last field of the stream.
        const int nAuthentication = uSetup >> (2 + 2 * uWay) & 3;
        if (bCipher || nAuthentication != 0)
        {
            st.valid_params |= 2 << uWay;
            st.tx_rx_ctrl |= 1 << uWay;
            (uWay == 0 ? st.tx : st.rx) = {7, uint8_t(bCipher ? 3 : 0), uint8_t(nAuthentication != 0 ? 2 : 0), 1,
                                           nAuthentication == 2};
        }
    }
    return st;
}

int msu_util_conv_encryption_control(const CRequest& rRequest, const DIM_ENCRYPTION_CONTROL& rst)
{
    const int nTcid = rRequest.m_uTcid;
    // The ciphers are remembered for each TCID, because a later MAC_OFF has to name them again.
    std::array<uint8_t, 2>& rauCiphers = dim_mcb.m_tcids[nTcid].m_stSecurity.m_auLegacyCiphers;
    // This is what MAC_OFF sends: both ways, each with the cipher of the last setup, so that
    // encryption goes on unchanged. After a setup of 0x09 the transmit cipher is 3. A setup
    // replaces all of it.
    DIM_SECURITY_STREAM_CTRL stRtp{6, 0, {3, rauCiphers[0]}, {3, rauCiphers[1]}};
    if (rst.control_type == DIM_ENCRYPTION_CONTROL::SETUP)
    {
        DimSpy(0, "DIM: %d, encryption_control setup = 0x%x", nTcid, rst.value);
        stRtp = DescribeSetup(rst.value);
        // Kept for the next MAC_OFF, and stored before the request goes out.
        rauCiphers = {stRtp.tx.cipher, stRtp.rx.cipher};
    }
    else if (rst.control_type != DIM_ENCRYPTION_CONTROL::MAC_OFF)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, Invalid control_type (%d)", nTcid, rst.control_type);
    }
    else if (rst.value != 1)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: %d, encryption_control MAC off - invalid param mode: (%d)", nTcid,
                         rst.value);
    }
    return Secure(rRequest, {3, DIM_SECURITY_CONFIG::PACKET_CABLE, {1, stRtp}});
}

int dim_encryption_control(uint16_t uTcid, const DIM_ENCRYPTION_CONTROL* pControl)
{
    return CRequest::Run(
        uTcid, 0, RefusedFor("DIM: dim_encryption_control TCID %d has no DSP"), [&](const CRequest& r) {
            return pControl != nullptr
                       ? msu_util_conv_encryption_control(r, *pControl)
                       : DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, dim_encryption_control. NULL ptr for p_encrypt_ctrl",
                                   r.m_uTcid);
        });
}

} // namespace

// Enters the handlers of this group and leaves the other members of the table alone. They sit in
// an unnamed namespace, so a new one can be called from elsewhere only once it is entered here.
void AddChangeRequests(DIM_CHN_REQ_IF& rst)
{
    rst.dim_set_coding_rate = dim_set_coding_rate;
    rst.set_voice_playout_delay = set_voice_playout_delay;
    rst.set_vad = set_vad;
    rst.line_echo_canceller = line_echo_canceller;
    rst.aer_control = aer_control;
    rst.resample = resample;
    rst.gain_ctrl = gain_ctrl;
    rst.channel_reconfig = channel_reconfig;
    rst.protocol_modify = protocol_modify;
    rst.dim_encode_modify = dim_encode_modify;
    rst.rtp_p2p_ctrl = rtp_p2p_ctrl;
    rst.profile_define = profile_define;
    rst.p2p_stm_cfg = p2p_stm_cfg;
    rst.voice_prof_define = voice_prof_define;
    rst.dim_encryption_key_define = dim_encryption_key_define;
    rst.dim_encryption_control = dim_encryption_control;
}

} // namespace JxTech
