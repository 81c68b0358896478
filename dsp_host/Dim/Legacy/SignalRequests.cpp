// Tones, digits, caller identity and single packets.

#include "Dim/Legacy/Legacy.h"
#include "Dim/Legacy/VbdMessages.h"

namespace JxTech
{
namespace
{

using EKind = DIM_VBD_DATA::EKind;

constexpr uint16_t uREPLACE_TONE = 0x1000;

class CCadence
{
public:
    void Add(int nElement) { m_auElements[m_uCount++] = Low(nElement); }

    // An element lasts whole seconds, or less than one in steps of 5 ms.
    void AddPhase(size_t uFrequencies, uint16_t uMs)
    {
        const int nPlay = 0x1000 | ((1 << uFrequencies) - 1) << 8;
        if (uMs >= 1000)
        {
            Add(nPlay | (199 + std::min(uMs / 1000, 56)));
        }
        if (uMs < 1000 || uMs % 1000 != 0)
        {
            Add(nPlay | (uMs % 1000 + 4) / 5);
        }
    }

    std::span<const uint16_t> Get() const { return {m_auElements.data(), m_uCount}; }

private:
    std::array<uint16_t, 7> m_auElements{};
    size_t m_uCount = 0;
};

int tone_on(uint16_t uTcid, const DIM_TONE_ON& rst, uint16_t uDirection)
{
    if (rst.freqs.empty() || rst.freqs.size() > 4)
    {
        return DimRefuse(DIM_ERR_REFUSED, 3, "DIM %d: tone on num_freq = %zu out of range(1-4)", uTcid,
                         rst.freqs.size());
    }
    if (rst.restart_status > 1 && rst.restart_status != 5)
    {
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: tone on TCID %d invalid restart status (%d)", uTcid,
                         rst.restart_status);
    }
    CCadence cadence;
    cadence.AddPhase(rst.freqs.size(), rst.on_ms);
    if (rst.off_ms != 0)
    {
        cadence.AddPhase(0, rst.off_ms);
    }
    if (rst.repeat_count != 1)
    {
        cadence.Add(0x3000 + std::max(rst.repeat_count - 1, 0));
    }
    cadence.Add(0x5000);
    cadence.Add(0);
    const DIM_TONE_GEN stTone{Low(rst.restart_status == 5 ? 0x2000 : rst.restart_status * uREPLACE_TONE), 0,
                              Low(uDirection & 0xFF), rst.freqs, cadence.Get()};
    return dim_chan2_req_if.dim_api_tone_gen2(uTcid, rst.trans_id, &stTone);
}

int tone_off(uint16_t uTcid)
{
    const DIM_TONE_GEN stNone{uREPLACE_TONE, 0, 3};
    return dim_chan2_req_if.dim_api_tone_gen2(uTcid, 0, &stNone);
}

int tone_digits_gen(uint16_t uTcid, uint16_t uTransId, const DIM_DIGITS_GEN& rst)
{
    return CRequest::Run(uTcid, uTransId, RefusedFor("DIM tone_digits_gen TCID %d has no DSP"), [&](const CRequest& r) {
        if (rst.dig_type > 1)
        {
            return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, tone_digits_gen wrong dig_type=%d", r.m_uTcid, rst.dig_type);
        }
        if (rst.dig_type == 1 && (rst.dir > 3 || rst.num_cadenced > 1 || rst.digits.size() > 30))
        {
            return DimRefuse(DIM_ERR_REFUSED, 3,
                             "DIM: %d, tone_digits_gen wrong param (dig_type=%d, dir=%d, num_cadenced=%d, "
                             "num_digits=%zu)",
                             r.m_uTcid, rst.dig_type, rst.dir, rst.num_cadenced, rst.digits.size());
        }
        const DIM_DIGIT_REQ st{Low(rst.dig_type == 0 ? DIM_DIGIT_REQ::STOP : 0),
                               0,
                               rst.dir,
                               rst.level1,
                               rst.level2,
                               {rst.on_ms, rst.off_ms},
                               {},
                               rst.digits};
        return SendParts(r, &st);
    });
}

int SendVbd(const CRequest& rRequest, const std::optional<DIM_VBD_REQ>& rst, EKind eKind)
{
    if (!rst)
    {
        return DIM_ERR_REFUSED;
    }
    const int nResult =
        dim_chan2_req_if.dim_api_gen_req2(rRequest.m_uTcid, rRequest.GetTransId(), std::array{DIM_GEN_ELEMENT(&*rst)});
    if (nResult == DIM_OK)
    {
        CKitLock lock;
        rRequest.m_rChannel.m_stVbd.m_eKind = eKind;
    }
    return nResult;
}

int Generate(const CRequest& rRequest, const SVbdDescription& rst, const DIM_VBD_DATA& rstData)
{
    CCallerIdBody body;
    return SendVbd(rRequest, vbd_utl_conv_vbd_info_to_vbd_req2_generate(rRequest.m_uTcid, rst, rstData, body),
                   rstData.kind);
}

bool IsInVoice(const CRequest& rRequest, const char* pszRequest)
{
    return rRequest.m_rChannel.m_eState == EChannelState::eVOICE ||
           DimRefuse(false, 4, "DIM: %s(): TCID %d is not in voice mode", pszRequest, rRequest.m_uTcid);
}

SVoiceBandData::EState GetVbdState(const CRequest& rRequest)
{
    CKitLock lock;
    return rRequest.m_rChannel.m_stVbd.m_eState;
}

int dim_cid_generate(uint16_t uTcid, const DIM_CID_INFO& rstCaller, bool bOffHook, uint32_t uMsgCode,
                     uint16_t uLevelWord)
{
    DimSpy(2, "DIM: %d, dim_cid_generate", uTcid);
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: cid_generate(): TCID %d has no DSP"), [&](const CRequest& r) {
        DimSpy(2, "DIM:%d dim_cid_generate. msg type = %d", r.m_uTcid, uMsgCode);
        return Generate(r, {!bOffHook, uMsgCode, uLevelWord}, {.caller = rstCaller});
    });
}

int dim_cid_detect(uint16_t uTcid, uint16_t uLevelWord, bool bOffHook, uint16_t uOptions, uint16_t uWordA,
                   uint32_t uModulation)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: cid_detect(): TCID %d has no DSP"), [&](const CRequest& r) {
        DimSpy(2, "DIM: %d, dim_cid_detect", r.m_uTcid);
        const SVbdDescription st{!bOffHook, vbd_utl_get_vbd_msgtype(uModulation), uLevelWord, uOptions, uWordA};
        if (st.m_uCode == uNO_VBD_CODE)
        {
            return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: dim_cid_detect(): TCID %d wrong cid_mod_type %d", r.m_uTcid,
                             uModulation);
        }
        return SendVbd(r, vbd_utl_conv_vbd_info_to_vbd_req2_detect(st), EKind::eCALLER_ID);
    });
}

int dim_cid_deactivate(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: cid_deactivate(): TCID %d has no DSP"), [](const CRequest& r) {
        DimSpy(2, "DIM: %d, dim_cid_deactivate", r.m_uTcid);
        return SendVbd(r, vbd_utl_conv_vbd_info_to_vbd_req2_deactivate(), EKind::eCALLER_ID);
    });
}

int dim_vbd_generate(uint16_t uTcid, const DIM_VBD_DATA& rstData, bool bOnHook, uint32_t uMsgCode, uint16_t uLevelWord)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: dim_vbd_generate(): TCID %d has no DSP"), [&](const CRequest& r) {
        if (!IsInVoice(r, "dim_vbd_generate"))
        {
            return DIM_ERR_REFUSED;
        }
        DimSpy(2, "DIM: %d, dim_vbd_generate", r.m_uTcid);
        return Generate(r, {bOnHook, uMsgCode, uLevelWord}, rstData);
    });
}

int dim_vbd_detect(uint16_t uTcid, uint16_t uLevelWord, bool bOnHook, uint16_t uOptions, uint16_t uWordA,
                   uint32_t uMsgCode)
{
    return CRequest::Run(uTcid, 0, RefusedFor("DIM: dim_vbd_detect(): TCID %d has no DSP"), [&](const CRequest& r) {
        if (!IsInVoice(r, "dim_vbd_detect"))
        {
            return DIM_ERR_REFUSED;
        }
        if (const SVoiceBandData::EState eState = GetVbdState(r); eState != SVoiceBandData::EState::eIDLE)
        {
            return DimRefuse(DIM_ERR_REFUSED, 4,
                             "dim_vbd_detect() initial vbd detection while not in the idle state: %d",
                             static_cast<int>(eState));
        }
        DimSpy(2, "DIM: %d, dim_vbd_detect", r.m_uTcid);
        return SendVbd(r, vbd_utl_conv_vbd_info_to_vbd_req2_detect({bOnHook, uMsgCode, uLevelWord, uOptions, uWordA}),
                       EKind::eRAW);
    });
}

// Any kind but caller identity sends the late report to the callbacks for data.
int dim_vbd_deactivate(uint16_t uTcid)
{
    return CRequest::Run(uTcid, 0, RefusedFor(nullptr), [](const CRequest& r) {
        DimSpy(2, "DIM: %d, dim_vbd_deactivate", r.m_uTcid);
        return SendVbd(r, vbd_utl_conv_vbd_info_to_vbd_req2_deactivate(), EKind::eSINGLE_MESSAGE_WAITING);
    });
}

int send_p2p_msg(uint16_t uTcid, uint16_t uTransId, const DIM_P2P_MSG* pMessage)
{
    return CRequest::Run(
        uTcid, uTransId, {"DIM: send_p2p_msg TCID %d has no DSP", DIM_ERR_NO_DSP, 3}, [&](const CRequest& r) {
            CCompound message = r.NewCompound();
            const int nResult = pMessage != nullptr ? dim_api_conv(message, *pMessage) : DIM_ERR_REFUSED;
            return nResult != DIM_OK ? nResult : message.Send(eWORK_SIGNALLING);
        });
}

int rtp_p2p_msg(uint16_t uTcid, const DIM_P2P_MSG& rstMessage)
{
    DIM_P2P_MSG st = rstMessage;
    st.layer = DIM_ENCAP_RTP;
    return send_p2p_msg(uTcid, 0, &st);
}

int aal2_p2p_event(uint16_t uTcid)
{
    const DIM_P2P_MSG st{DIM_ENCAP_AAL2};
    return send_p2p_msg(uTcid, 0, &st);
}

} // namespace

void AddSignalRequests(DIM_CHN_REQ_IF& rst)
{
    rst.tone_on = tone_on;
    rst.tone_off = tone_off;
    rst.tone_digits_gen = tone_digits_gen;
    rst.dim_cid_generate = dim_cid_generate;
    rst.dim_cid_detect = dim_cid_detect;
    rst.dim_cid_deactivate = dim_cid_deactivate;
    rst.dim_vbd_generate = dim_vbd_generate;
    rst.dim_vbd_detect = dim_vbd_detect;
    rst.dim_vbd_deactivate = dim_vbd_deactivate;
    rst.send_p2p_msg = send_p2p_msg;
    rst.rtp_p2p_msg = rtp_p2p_msg;
    rst.aal2_p2p_event = aal2_p2p_event;
}

} // namespace JxTech
