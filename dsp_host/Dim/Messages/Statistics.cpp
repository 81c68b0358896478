#include "Dim/Channel/Security.h"
#include "Dim/Messages/Dispatch.h"

namespace JxTech
{
namespace
{

using Legacy = DIM_CHN_RESP_IF;
using CData = DIM_STAT_REPORT::DATA;

// Collects the fields of a record that has no names for them.
class CValues
{
public:
    explicit CValues(const SMessageView& rstMessage) : m_rstMessage(rstMessage) {}

    CValues& Add(std::initializer_list<uint32_t> values)
    {
        for (const uint32_t uValue : values)
        {
            m_auValues.at(m_uCount++) = uValue;
        }
        return *this;
    }

    CValues& AddWords(size_t uFirst, size_t uCount)
    {
        for (size_t uIndex = 0; uIndex < uCount; ++uIndex)
        {
            Add({m_rstMessage[uFirst + uIndex]});
        }
        return *this;
    }

    CValues& AddLongs(size_t uFirst, size_t uCount)
    {
        for (size_t uIndex = 0; uIndex < uCount; ++uIndex)
        {
            Add({m_rstMessage.Long(uFirst + 2 * uIndex)});
        }
        return *this;
    }

    CData Get() const { return DIM_STAT_VALUES(m_auValues).first(m_uCount); }

private:
    const SMessageView& m_rstMessage;
    std::array<uint32_t, 24> m_auValues{};
    size_t m_uCount = 0;
};

CData ReadErrors(const SMessageView& p, CValues&)
{
    return DIM_ERROR_STAT{p.Long(0),
                          {p.Long(2), p.Long(4), p.Long(6), p.Long(8)},
                          p.Long(12),
                          p.Long(14),
                          p.Long(16),
                          p.Long(18),
                          {p.Long(20), p[22], p[23], p[24]}};
}

CData ReadRxTx(const SMessageView& p, CValues&)
{
    return DIM_RX_TX_STAT{p.Long(0),     p.Long(2),  p.Long(4),  p.Long(6),  p.Long(8),  p.Long(10),
                          p.Long(12),    p.Long(14), p.Long(16), p.Long(18), p.Long(20), p.Long(22),
                          p.Long(24),    p.Long(26), p.Long(28), p[30],      p[31],      p[32],
                          p[33] & 0xFFu, p.Long(34), p.Long(36), p[38],      p[39],      p.Long(40),
                          p.Long(42),    p.Long(44), p.Long(46), p.Long(48), p.Long(50), Low(p[33] >> 8)};
}

CData ReadPlayout(const SMessageView& p, CValues&)
{
    return DIM_VP_STAT{p[0],  p.Long(1), p.Long(3), p.Long(5), p.Long(7), p[9],
                       p[10], p[11],     p[12],     p[13],     p[14],     p[15]};
}

CData ReadLineEcho(const SMessageView& p, CValues&)
{
    return DIM_EC_DBG_STAT{0, p[0], p[1], p[2], p[3], p[4], p.From(5)};
}

CData ReadAcousticEcho(const SMessageView& p, CValues&)
{
    return DIM_EC_DBG_STAT{1, 0, 0, 0, 0, 0, p.m_words};
}

// The high halves of the first four counters stand apart.
CData ReadFaxRelay(const SMessageView& p, CValues&)
{
    const auto Counter = [&](size_t uIndex) { return uint32_t{p[12 + uIndex]} << 16 | p[uIndex]; };
    return DIM_FAX_RELAY_STAT{Counter(0), Counter(1), Counter(2), Counter(3), p.Long(4),  p[6],
                              p[7],       p.Long(8),  p.Long(10), p.Long(16), p.Long(18), p.Long(20)};
}

CData ReadQuality(const SMessageView& p, CValues&)
{
    return DIM_VQMON_STAT{{p.Long(0), p.Long(2), p.Long(4), p.Long(6), p.Long(8), p.Long(10), p.Long(12), p.Long(14)},
                          p.Long(16),
                          p.Long(18),
                          p[20],
                          {p[21], p[22]}};
}

CData ReadFaxCall(const SMessageView& p, CValues& r)
{
    return r.AddWords(0, 5).AddLongs(5, 2).Add({HasBit(p[9], 0), HasBit(p[9], 1)}).AddWords(10, 3).Get();
}

CData ReadBitErrors(const SMessageView& p, CValues& r)
{
    r.Add({p[0]});
    for (const size_t uSide : {1, 10})
    {
        r.Add({p.Long(uSide), p.Long(uSide + 2), p.Long(uSide + 6), p[uSide + 5], p[uSide + 8], p[uSide + 4]});
    }
    return r.Get();
}

struct SStatistics
{
    uint16_t m_uMessageId;
    uint16_t m_uStatId;
    Legacy::STAT Legacy::*m_pLegacy;
    CData (*m_pfnRead)(const SMessageView&, CValues&);
};

constexpr SStatistics astSTATISTICS[] = {
    {eMSG_ERROR_STAT, DIM_STAT_ID_ERROR, &Legacy::error_stat, ReadErrors},
    {eMSG_RXTX_STAT, DIM_STAT_ID_RX_TX, &Legacy::rx_tx_stat, ReadRxTx},
    {eMSG_VP_STAT, DIM_STAT_ID_VP, &Legacy::vp_stat, ReadPlayout},
    {eMSG_EC_DBGSTAT, DIM_STAT_ID_EC_DBG, &Legacy::ec_dbg_stat, ReadLineEcho},
    {eMSG_AER_DBGSTAT, DIM_STAT_ID_EC_DBG, &Legacy::ec_dbg_stat, ReadAcousticEcho},
    {eMSG_FAX_RELAY_STAT, DIM_STAT_ID_FAX_RELAY, &Legacy::fax_relay_stat, ReadFaxRelay},
    {eMSG_FAX_CALL_STAT, DIM_STAT_ID_FAX_CALL, &Legacy::fax_call_stat, ReadFaxCall},
    {eMSG_VQM_STAT, DIM_STAT_ID_VQMON, &Legacy::vqm_stat, ReadQuality},
    {eMSG_BERT_STAT, DIM_STAT_ID_BERT, nullptr, ReadBitErrors},
    {eMSG_TELE_LEVELS, DIM_STAT_ID_TELE_LEVELS, &Legacy::tele_levels,
     [](auto& p, auto& r) {
         return r.Add({p[0], p[2], p[1], p[3], 0, p[5]}).Get();
     }},
    {eMSG_FAX_MODEM_STAT, DIM_STAT_ID_FAX_MODEM, &Legacy::fax_modem_stat,
     [](auto&, auto& r) { return r.AddWords(0, 12).AddLongs(12, 4).Get(); }},
    {eMSG_CLEAR_DATA_STAT, DIM_STAT_ID_CLEAR_DATA, &Legacy::clear_data_stat,
     [](auto&, auto& r) { return r.AddLongs(0, 4).AddWords(8, 10).Get(); }},
    {eMSG_AGC_DBGSTAT, DIM_STAT_ID_AGC_DBG, &Legacy::agc_dbg_stat,
     [](auto&, auto& r) { return r.AddWords(0, 23).Get(); }},
    {eMSG_GET_MAG_DBGSTAT, DIM_STAT_ID_MAG_DBG, &Legacy::mag_dbg_stat, [](auto& p, auto&) { return CData(p.m_words); }},
    {eMSG_NEU_STAT, DIM_STAT_ID_NET_ENCAP, nullptr, [](auto&, auto& r) { return r.AddWords(0, 6).Get(); }},
    {eMSG_AUDIO_STAT, DIM_STAT_ID_AUDIO, nullptr,
     [](auto& p, auto& r) {
         return r.Add({p.Long(0), p[2], p.Long(3), p[5]}).Get();
     }},
    {eMSG_MODEM_RELAY_STAT, DIM_STAT_ID_NONE, &Legacy::modem_relay_stat,
     [](auto&, auto& r) { return r.AddLongs(0, 7).AddWords(14, 2).AddLongs(16, 1).Get(); }}};

// Its fields depend on how the channel is protected.
void msu_util_conv_security_stat(const SDelivery& rst)
{
    const SMessageView& p = rst.m_stMessage;
    const uint32_t uKind = p[0] <= 2 ? p[0] : 0;
    CValues values(p);
    DIM_STAT_REPORT stReport;
    switch (dim_mcb.m_tcids[rst.m_uTcid].m_stSecurity.m_uProfileType)
    {
    case DIM_SECURITY_CONFIG::SRTP:
        stReport = {DIM_STAT_ID_SEC_RTP,
                    DIM_SEC_RTP_STAT{uKind, p[1], p[2], p.Long(3), p.Long(5), p[7], p[8], p.Long(9), p.Long(11)}};
        break;
    case DIM_SECURITY_CONFIG::PACKET_CABLE:
        stReport = {DIM_STAT_ID_SEC_PACKET_CABLE, values.Add({uKind}).AddWords(1, 4).AddLongs(5, 2).Get()};
        break;
    default:
        return msu_util_display_error_message(rst.m_uTcid, ESecurityError::ePROFILE_TYPE);
    }
    rst.Tell(&DIM_CHAN2_RESP_IF::report_stat2, stReport);
}

void Trace(const SDelivery& rst)
{
    if (rst.m_stMessage.m_uId == eMSG_NEU_STAT)
    {
        DimSpy(3, "DIM: %d:%d, %s", rst.GetDsp(), rst.GetChannel(),
               rst.HasV2() ? "Called dimp_proc_stat_net_encap()" : "call back not done for net_encap_stat");
    }
    if (rst.m_stMessage.m_uId == eMSG_BERT_STAT && !rst.HasV2())
    {
        DimSpy(3, "DIM: %d, dimp_proc_bert_stat: p_chan2_resp_if does not exist", rst.m_uTcid);
    }
}

} // namespace

bool ReportStatistics(const SDelivery& rst)
{
    constexpr size_t uECHO_LEVELS = 5;

    const SMessageView& rstMessage = rst.m_stMessage;
    if (rstMessage.m_uId == eMSG_GET_SECURITY_STATS)
    {
        msu_util_conv_security_stat(rst);
        return true;
    }
    const SStatistics* pstRow = std::ranges::find(astSTATISTICS, rstMessage.m_uId, &SStatistics::m_uMessageId);
    if (pstRow == std::end(astSTATISTICS) ||
        (rstMessage.m_uId == eMSG_EC_DBGSTAT && rstMessage.m_words.size() < uECHO_LEVELS))
    {
        return false;
    }

    Trace(rst);
    CValues values(rstMessage);
    const DIM_STAT_REPORT stReport{pstRow->m_uStatId, pstRow->m_pfnRead(rstMessage, values)};
    if (rst.HasV2() && stReport.stat_id != DIM_STAT_ID_NONE)
    {
        rst.Tell(&DIM_CHAN2_RESP_IF::report_stat2, stReport);
    }
    else if (!rst.HasV2() && pstRow->m_pLegacy != nullptr)
    {
        rst.Tell(pstRow->m_pLegacy, stReport);
    }
    return true;
}

} // namespace JxTech
