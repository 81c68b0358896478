#include "Dim/Messages/Receive.h"

#include "Dim/Boot/Download.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Packets.h"
#include "Dim/Messages/Dispatch.h"
#include "Dim/Messages/Trace.h"

namespace JxTech
{
namespace
{

constexpr size_t uMAX_PARAMETERS = 61;

// Reads one record of a DSP, which may be a compound.
class CReception
{
public:
    CReception(SDsp& rDsp, uint16_t uClass, const SMessageHeader& rstHeader, IRecordReader& rReader)
        : m_rDsp(rDsp), m_uClass(uClass), m_rstHeader(rstHeader), m_rReader(rReader)
    {
    }

    void Run()
    {
        SDspCounters& rst = m_rDsp.m_stCounters;
        if (!IsValid())
        {
            ++rst.from_dsp_msgs_dropped;
            return;
        }
        ++(IsSignalling()                     ? rst.from_dsp_sig_msgs
           : (m_uClass & uCLASS_CONTROL) != 0 ? rst.from_dsp_ctl_msgs
                                              : rst.from_dsp_lo_prio_msgs);

        const size_t uWords = m_rstHeader.m_uLength - uMESSAGE_HEADER_WORDS;
        if (m_rstHeader.m_uId == eMSG_COMPOUND_MSG)
        {
            ReceiveParts(uWords);
            return;
        }
        Receive(m_rstHeader.m_uId, m_rstHeader.m_uTransId, uWords);
    }

private:
    bool IsSignalling() const { return (m_uClass & (uCLASS_SIGNALLING | uCLASS_CONTROL)) == uCLASS_SIGNALLING; }

    bool IsValid() const
    {
        const auto [uLength, uAddress, uId, uTransId] = m_rstHeader;
        const int nDsp = m_rDsp.m_uNumber;
        const char* pszKind = IsSignalling() ? "sig" : "ctl";
        if (m_uClass == 0 || (m_uClass & ~uCLASS_MESSAGES) != 0)
        {
            return DimRefuse(false, 4, "DIM: %d:*, Err. Layout mgr called recv_msg_dsp with wrong type=0x%x", nDsp,
                             m_uClass);
        }
        if (uLength < uMESSAGE_HEADER_WORDS || uId == 0)
        {
            return DimRefuse(false, 4, "DIM: %d:*, Invalid %s msg from DSP, len=%d, chan=%d, msg_id=%d, trans_id=%d",
                             nDsp, pszKind, uLength, uAddress, uId, uTransId);
        }
        if (m_rDsp.IsControlProcessor() ? dim_mcb.FindDsp(uAddress >> 6) == nullptr
                                        : uAddress != uADDRESS_ALL_CHANNELS && uAddress > m_rDsp.m_uChannels)
        {
            return DimRefuse(false, 3, "DIM: %d:*, Invalid %s msg from DSP, chan_num(%d) >= num_channels(%d)", nDsp,
                             pszKind, uAddress - 1, m_rDsp.m_uChannels.load());
        }
        return true;
    }

    void ReceiveParts(size_t uRest)
    {
        const auto [uLength, uAddress, uId, uTransId] = m_rstHeader;
        const int nDsp = m_rDsp.m_uNumber;
        while (uRest >= uPART_HEADER_WORDS)
        {
            std::array<uint16_t, uPART_HEADER_WORDS> auHeader;
            m_rReader.ReadWords(auHeader);
            const auto [uPartId, uPartTransId, uPartLength] = auHeader;
            if (uPartLength < uPART_HEADER_WORDS || uPartId == 0)
            {
                DimSpy(
                    3,
                    "DIM: %d:*, Inconsistent simple msg in compound msg from DSP, simple_msg_len_w(legacy format)=%d, "
                    "simple_msg_id=%d",
                    nDsp, uPartLength + 2, uPartId);
                return;
            }
            if (uPartLength > uRest)
            {
                DimSpy(3,
                       "DIM: %d:*, Inconsistent compound msg len from DSP, len_w=%d, chan=%d, msg_id=%d, trans_id=%d, "
                       "len_pending_b=%zu, last_msg_body_len_b=%d",
                       nDsp, uLength, uAddress, uId, uTransId, 2 * (uRest - uPART_HEADER_WORDS),
                       2 * (uPartLength - uPART_HEADER_WORDS));
                return;
            }
            Receive(uPartId, uPartTransId, uPartLength - uPART_HEADER_WORDS);
            uRest -= uPartLength;
        }
        if (uRest != 0)
        {
            DimSpy(3,
                   "DIM: %d:*, Inconsistent compound msg len from DSP, len_w=%d, chan=%d, msg_id=%d, trans_id=%d, "
                   "len_pending_b=%zu",
                   nDsp, uLength, uAddress, uId, uTransId, 2 * uRest);
        }
    }

    void Receive(uint16_t uId, uint16_t uTransId, size_t uWords)
    {
        if (uWords > uMAX_PARAMETERS)
        {
            DimSpy(4, "DIM: %d:*, Err. Rx message id=%d, msg_len_w(%zu) > max_w(%zu)", m_rDsp.m_uNumber, uId,
                   uWords + uMESSAGE_HEADER_WORDS, uMAX_PARAMETERS + uMESSAGE_HEADER_WORDS);
        }
        std::array<uint16_t, uMAX_PARAMETERS> auBuffer{};
        const std::span<uint16_t> words = std::span(auBuffer).first(std::min(uWords, uMAX_PARAMETERS));
        const uint16_t uAddress = m_rstHeader.m_uAddress;
        const SMessageView stMessage{m_rDsp.IsControlProcessor() ? uAddress : MakeAddress(m_rDsp.m_uNumber, uAddress),
                                     uId, uTransId, words};

        const std::span<uint16_t> tail = words.subspan(stMessage.dimp_partition_msg());
        m_rReader.ReadWords(words.first(words.size() - tail.size()));
        m_rReader.ReadBytes({reinterpret_cast<uint8_t*>(tail.data()), tail.size_bytes()});
        m_rReader.Skip(2 * (uWords - words.size()));

        if (!dimp_dsp_downloaded(m_rDsp) && (IsSignalling() || !dimp_check_msg_dnld_state(m_rDsp, uId)))
        {
            ++m_rDsp.m_stCounters.from_dsp_msgs_dropped;
            return;
        }
        dimp_spy_message(m_rDsp, EDirection::eFROM_DSP, m_uClass, stMessage);
        dimp_process_ctrl_msg_from_dsp(*dim_mcb.FindDsp(stMessage.GetDsp()), stMessage);
    }

    SDsp& m_rDsp;
    const uint16_t m_uClass;
    const SMessageHeader& m_rstHeader;
    IRecordReader& m_rReader;
};

// It takes everything: what cannot be used is counted and dropped.
class CLayoutResponse final : public ILayoutResponse
{
    bool lo_resp_recv_pkt_dsp(uint16_t uDsp, uint16_t uChannel, uint16_t uLength, IRecordReader& rPacket) override
    {
        const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
        if (uLength == 0)
        {
            return true;
        }
        if (pDsp == nullptr || !dimp_dsp_downloaded(*pDsp))
        {
            return DimRefuse(true, 4, "DIM: %d:*, lo_resp_recv_pkt_dsp called for DSP %s", uDsp,
                             pDsp == nullptr ? "with no inst" : "that is not ready");
        }
        SChannel* pChannel = pDsp->FindChannel(uChannel);
        if (pChannel == nullptr)
        {
            return DimRefuse(true, 4, "DIM: %d:%d, lo_resp_recv_pkt_dsp called for invalid chan_num", uDsp, uChannel);
        }
        dimp_recv_tele_pkt(*pChannel, uLength, rPacket);
        return true;
    }

    bool lo_resp_recv_msg_dsp(uint16_t uDsp, uint16_t uClass, const SMessageHeader& rstHeader,
                              IRecordReader& rParameters) override
    {
        SDsp* pDsp = dim_mcb.FindDsp(uDsp);
        if (pDsp == nullptr)
        {
            return DimRefuse(true, 4, "DIM: %d:*, lo_resp_recv_msg_dsp called for DSP with no inst", uDsp);
        }
        if (pDsp->m_eState == EDspState::eUNCONFIGURED)
        {
            ++pDsp->m_stCounters.from_dsp_msgs_dropped;
            return DimRefuse(true, 4, "DIM: %d:*, lo_resp_recv_msg_dsp called for unconfigured DSP", uDsp);
        }
        pDsp->m_stStatus = {};
        CReception(*pDsp, uClass, rstHeader, rParameters).Run();
        return true;
    }

    void lo_resp_dpr_err(uint16_t uDsp, uint16_t uChannel, int nError) override
    {
        constexpr int nWRITE_ERROR = -4;
        constexpr int nSURVIVABLE = -15;

        SDsp& rDsp = *dim_mcb.FindDsp(uDsp);
        SChannel* pChannel = rDsp.FindChannel(uChannel != uALL_CHANNELS ? uChannel : 0);
        if (pChannel == nullptr && uChannel != uALL_CHANNELS)
        {
            DimSpy(4, "DIM: %d:%d, dim_lo_resp_dpr_err called for invalid chan_num", uDsp, uChannel);
            return;
        }
        if (pChannel != nullptr && (nError == nWRITE_ERROR || nError == nHPI_INCONSISTENT))
        {
            SChannelCounters& rst = pChannel->m_stCounters;
            ++(nError == nWRITE_ERROR ? rst.layout_mgr_err_m2d : rst.layout_mgr_err_d2m);
        }
        if (nError != nSURVIVABLE || !dim_mcb.HasOption(DIM_OPT_SURVIVE_HPI_ERROR_15))
        {
            dimp_bring_dsp_down(rDsp, nError);
        }
    }
};

} // namespace

ILayoutResponse& dim_lo_resp_if()
{
    static CLayoutResponse ms_response;
    return ms_response;
}

} // namespace JxTech
