/*
 * Provides the diagnostic requests of a channel through the table at the end: bit error tests,
 * loopbacks and traces. Each runs inside CRequest::Run, which finds the channel for the TCID, then
 * fills a compound and sends it. The trace request also keeps its stream type in the table of
 * TCIDs in dim_mcb, and can finish there without a message to the DSP.
 */
#include "Dim/Channel/Converters.h"
#include "Dim/Core/Tables.h"
#include "Dim/Core/Tcids.h"

namespace JxTech
{
namespace
{

// The two bytes are checked separately: 1 to 9 in the high one, 1 to 30 in the low one. So 0x0305
// passes, while 0x0A01 fails on its high byte and 0x031F on its low byte. Zero in either byte
// fails.
bool IsThreshold(uint16_t uWord)
{
    const int nHigh = uWord >> 8;
    const int nLow = uWord & 0xFF;
    return nHigh >= 1 && nHigh <= 9 && nLow >= 1 && nLow <= 30;
}

// The valid bits begin with the side's own.
bool CheckSide(const char* pszSide, uint16_t uValid, const DIM_BERT_SIDE& rst)
{
    // A value whose valid bit is clear is not looked at, so it may hold anything.
    if (HasBit(uValid, 0) && !IsThreshold(rst.upper_thresh))
    {
        return DimRefuse(false, 3, "DIM bert_mode2 %s upper_thresh (0x%x) out of range", pszSide, rst.upper_thresh);
    }
    if (HasBit(uValid, 1) && !IsThreshold(rst.lower_thresh))
    {
        return DimRefuse(false, 3, "DIM bert_mode2 %s lower_thresh (0x%x) out of range", pszSide, rst.lower_thresh);
    }
    if (HasBit(uValid, 2) && rst.bits_per_sample != 7 && rst.bits_per_sample != 8)
    {
        return DimRefuse(false, 3, "DIM bert_mode2 %s invalid bits_per_sample = %d", pszSide, rst.bits_per_sample);
    }
    if (HasBit(uValid, 3) && rst.test_pattern > 2)
    {
        return DimRefuse(false, 3, "DIM bert_mode2 %s invalid test pattern = %d", pszSide, rst.test_pattern);
    }
    return true;
}

// Adds the message first and checks afterwards; on false the caller must drop the compound. Valid
// bits 4 to 8 belong to the TDM side and 9 to 13 to the network side.
bool ConvertBertMode(CCompound& rMessage, const DIM_BERT_MODE& rst)
{
    const SIfValid If{rst.valid_params};
    // True only if all the given bits are set. Direction 0x607 gives 1 | 2 | 4 = 7, but 0x005
    // gives just 1, because 0x006 needs both of its bits.
    const auto Has = [&](uint16_t uBits) { return (rst.direction & uBits) == uBits; };
    rMessage.Put(eMSG_BERT_MODE, If(0, rst.word1), If(2, rst.word2), If(3, rst.word3),
                 If(6, rst.tdm.bits_per_sample == 7) | If(11, rst.net.bits_per_sample == 7) << 1,
                 If(1, Has(0x001) | Has(0x006) << 1 | Has(0x600) << 2), If(12, rst.net.test_pattern),
                 If(13, rst.net.value), If(9, rst.net.upper_thresh), If(10, rst.net.lower_thresh),
                 If(7, rst.tdm.test_pattern), If(8, rst.tdm.value), If(4, rst.tdm.upper_thresh),
                 If(5, rst.tdm.lower_thresh));
    // The shifts bring each side's own four bits down to bit 0, where CheckSide expects them: bit
    // 4 becomes bit 0 for TDM, and bit 9 does for the network.
    return CheckSide("TDM", rst.valid_params >> 4, rst.tdm) && CheckSide("NET", rst.valid_params >> 9, rst.net);
}

int bert_mode2(uint16_t uTcid, uint16_t uTransId, const DIM_BERT_PARAMS* pParams)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: bert_mode2 TCID %d has no DSP"}, [&](const CRequest& r) {
        // Either part may be missing, but not both.
        if (pParams == nullptr || (pParams->mode == nullptr && pParams->playout == nullptr))
        {
            return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, bert_mode2 NULL ptr for params", r.m_uTcid);
        }
        CCompound message = r.NewCompound();
        // Whatever the reason for a failure, the caller gets DIM_ERR_REFUSED, and the compound is
        // left unsent.
        if ((pParams->mode != nullptr && !ConvertBertMode(message, *pParams->mode)) ||
            ConvertParts(message, pParams->playout) != DIM_OK)
        {
            return DIM_ERR_REFUSED;
        }
        return message.Commit();
    });
}

// Each selected loopback adds a message of its own to one compound. An enable of 0 switches off
// all that are selected.
int SendLoopbacks(CCompound&& rMessage, const DIM_LOOPBACK_CONFIG& rst)
{
    const bool bOn = rst.enable != 0;
    for (const unsigned uLoop : {0, 1})
    {
        if (HasBit(rst.selection, uLoop))
        {
            // Each loop takes its own bit of enable and puts its flag in bit 4. With enable 2 and
            // flags 1, loop 0 sends 0x10 and loop 1 sends 2.
            rMessage.Put(eMSG_PCM_LPBACK_MODE, bOn ? (rst.enable & 1 << uLoop) | HasBit(rst.flags, uLoop) << 4 : 0);
        }
    }
    // These two have no body: on and off are different messages, and any enable other than 0 means
    // on.
    if (HasBit(rst.selection, 2))
    {
        rMessage.Put(bOn ? eMSG_RCV_LOOPBACK_ON : eMSG_RCV_LOOPBACK_OFF);
    }
    if (HasBit(rst.selection, 3))
    {
        rMessage.Put(bOn ? eMSG_SND_LOOPBACK_ON : eMSG_SND_LOOPBACK_OFF);
    }
    return rMessage.Send();
}

int loopback_config2(uint16_t uTcid, uint16_t uTransId, const DIM_LOOPBACK_CONFIG* pConfig)
{
    // Without valid bit 0 there is nothing to configure, so the request is refused before its TCID
    // is looked up.
    if (pConfig == nullptr || !HasBit(pConfig->valid_params, 0))
    {
        return DIM_ERR_REFUSED;
    }
    return CRequest::Run(uTcid, uTransId, {"DIM: loopback_config2 TCID %d has no DSP"},
                         [&](const CRequest& r) { return SendLoopbacks(r.NewCompound(), *pConfig); });
}

// The traces that the host makes itself may be asked for before the TCID has a channel.
int dim_api_diag_trace_config2(uint16_t uTcid, uint16_t uTransId, const DIM_DIAG_TRACE_CONFIG* pConfig)
{
    constexpr char szNO_DSP[] = "DIM: dim_api_diag_trace_config2(): TCID %d has no DSP";

    CRequestLock lock;
    // A copy is resolved, so that CRequest::Run below still gets the TCID as the caller gave it.
    uint16_t uOwner = uTcid;
    const bool bHasDsp = ResolveTcid(uOwner) != nullptr;
    if (pConfig == nullptr || uOwner == DIM_NO_TCID)
    {
        return pConfig == nullptr ? DIM_ERR_REFUSED : DimRefuse(DIM_ERR_REFUSED, 4, szNO_DSP, uOwner);
    }
    const uint16_t uStreams = pConfig->stream_type;
    const uint16_t uChosen = HasBit(pConfig->valid_params, 0) ? pConfig->mask & uStreams : 0;
    // Stored whether or not there is a DSP and whatever the valid bits say. The mask, in contrast,
    // counts only with valid bit 0.
    dim_mcb.m_tcids[uOwner].m_uStreamType = uStreams;
    if (!bHasDsp && (uChosen & STcid::uHOST_TRACES) != 0)
    {
        DimSpy(2, "DIM: dim_api_diag_trace_config2(): TCID %d, stream_type 0x%x cached", uOwner, uStreams);
    }
    // Streams that are all the host's own end here. A stream type of 0 does not: it goes on to the
    // DSP with an empty mask.
    if (uStreams != 0 && (uStreams & ~STcid::uHOST_TRACES) == 0)
    {
        DimSpy(2, "DIM: dim_api_diag_trace_config2(): TCID %d, stream_type 0x%x cached, no need to send to DSP", uOwner,
               uStreams);
        return DIM_OK;
    }
    return CRequest::Run(uTcid, uTransId, {szNO_DSP, DIM_ERR_REFUSED}, [&](const CRequest& r) {
        DimSpy(2, "DIM: %d, dim_api_conv_diag_trace2: diag_resp_if ", uTransId);
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        // The DSP is given only the low four bits of the chosen streams.
        message.Put(eMSG_PCMPKT_TRACE, uChosen & 0xF);
        return message.Send();
    });
}

} // namespace

const DIM_DIAG2_REQ_IF dim_diag2_req_if = {bert_mode2, loopback_config2, dim_api_diag_trace_config2};

} // namespace JxTech
