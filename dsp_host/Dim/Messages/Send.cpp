#include "Dim/Messages/Send.h"

#include "Dim/Core/Failure.h"
#include "Dim/Messages/ChannelState.h"
#include "Dim/Messages/Trace.h"

namespace JxTech
{
namespace
{

constexpr uint32_t uMAX_WAIT_MS = 1000;

size_t GetLongestMessage(const SDsp& rRoute, uint16_t uClass)
{
    const SLayoutLimits& rst = rRoute.m_stLimits;
    const size_t uBytes = uClass == uCLASS_SIGNALLING ? rst.max_hiprio_msglen_b
                          : uClass == uCLASS_CONTROL  ? rst.max_msglen_b
                                                      : rst.max_loprio_msglen_b;
    return uBytes / 2;
}

bool dimp_check_dsp_rdy_ctl_msg(SDsp& rRoute, uint16_t uClass, size_t uBytes)
{
    ILayoutManager* pLayout = rRoute.m_pLayout;
    const bool bReady = pLayout != nullptr && pLayout->dim_lo_mgr_check_space(uALL_CHANNELS, uClass, uBytes);
    const bool bSignalling = uClass == uCLASS_SIGNALLING;
    uint32_t& ruWaitedMs = rRoute.m_astQueues[bSignalling ? eWORK_SIGNALLING : eWORK_CONTROL].m_uWaitedMs;
    ruWaitedMs = bReady || dim_mcb.HasOption(DIM_OPT_NO_STATUS) ? 0 : ruWaitedMs + dim_mcb.m_uStepMs;
    if (ruWaitedMs > uMAX_WAIT_MS)
    {
        DimSpy(4, "DIM: %d:*, Can't send %s message to DSP", rRoute.m_uNumber, bSignalling ? "signaling" : "control");
        ++rRoute.m_stCounters.dsp_not_responding;
        ruWaitedMs = 0;
        dimp_bring_dsp_down(rRoute, nFAILURE_TIMEOUT);
    }
    return bReady;
}

bool Write(SDsp& rRoute, uint16_t uClass, const SMessageView& rstMessage)
{
    // Only a control processor is told which DSP is meant.
    const uint16_t uField = rstMessage.GetChannelField();
    const uint16_t uAddress = rRoute.IsControlProcessor()     ? rstMessage.m_uAddress
                              : uField == uFIELD_ALL_CHANNELS ? uADDRESS_ALL_CHANNELS
                                                              : uField;
    if (!dimp_check_dsp_rdy_ctl_msg(rRoute, uClass, 2 * rstMessage.GetLength()) ||
        !rRoute.m_pLayout.load()->dim_lo_mgr_send_msg_dsp(
            uClass, {rstMessage.GetLength(), uAddress, rstMessage.m_uId, rstMessage.m_uTransId},
            rstMessage.m_words.first(rstMessage.dimp_partition_msg()), rstMessage.GetByteTail()))
    {
        return false;
    }

    SDspCounters& rst = rRoute.m_stCounters;
    ++(uClass == uCLASS_SIGNALLING ? rst.to_dsp_sig_msgs
       : uClass == uCLASS_CONTROL  ? rst.to_dsp_ctl_msgs
                                   : rst.to_dsp_lo_prio_msgs);
    dimp_spy_message(rRoute, EDirection::eTO_DSP, uClass, rstMessage);

    // Piece by piece, because the answer to one may come before the next has room.
    if (SChannel* pChannel = FindAddressedChannel(rstMessage.m_uAddress))
    {
        rstMessage.ForEachPart([&](const SMessageView& rstPart) { FollowWrittenMessage(*pChannel, rstPart.m_uId); });
    }
    return true;
}

// The first parts of a compound that fit one message; a part that is alone goes as a plain message.
SMessageView CutPiece(const SMessageView& rstRest, size_t uLongest)
{
    constexpr int nUSUAL_BYTES = 128;

    const SMessageView stFirst = rstRest.GetPart(0);
    if (dim_mcb.HasOption(DIM_OPT_SEND_SIMPLE_MSGS))
    {
        if (2 * stFirst.GetLength() > nUSUAL_BYTES)
        {
            DimSpy(3,
                   "DIM: %d:?, Warning.dimp_send_compound_msg_as_simple_msgs.Msg (id=%d) len_b %d exceeds "
                   "sizeof(mgb_t) %d",
                   stFirst.GetDsp(), stFirst.m_uId, 2 * stFirst.GetLength(), nUSUAL_BYTES);
        }
        return stFirst;
    }
    if (stFirst.GetLength() > uLongest)
    {
        gg_fatal_error(GG_ERR_INTERNAL, "Single Message is longer than fifo size");
    }
    size_t uWords = 0;
    size_t uParts = 0;
    for (; uWords < rstRest.m_words.size() && uMESSAGE_HEADER_WORDS + uWords + rstRest[uWords + 2] <= uLongest;
         ++uParts)
    {
        uWords += rstRest[uWords + 2];
    }
    return uParts < 2
               ? stFirst
               : SMessageView{rstRest.m_uAddress, rstRest.m_uId, rstRest.m_uTransId, rstRest.m_words.first(uWords)};
}

bool IsModemRequestForClosedChannel(const SDsp& rRoute, const SHostMessage& rMessage)
{
    const SChannel* pChannel = FindAddressedChannel(rMessage.m_uAddress);
    pChannel = pChannel != nullptr ? pChannel : rRoute.FindChannel(0);
    return rMessage.m_uId >= eMSG_MDM_MODE && rMessage.m_uId <= eMSG_MDM_SET_RXMAXSEG && !rRoute.IsControlProcessor() &&
           pChannel != nullptr && !pChannel->IsOpen();
}

bool WriteWithinBudget(SDsp& rRoute, uint16_t uClass, const SMessageView& rstMessage, int& rnBudget)
{
    if (rnBudget <= 0 || !Write(rRoute, uClass, rstMessage))
    {
        return false;
    }
    // The answers to these are long, so the DSP gets nothing more in this poll.
    rnBudget = rstMessage.m_uId == eMSG_STATS_REQ || uClass == uCLASS_LOW_PRIORITY ? 0 : rnBudget - 1;
    return true;
}

} // namespace

bool dimp_ctl_msg_to_dsp(SDsp& rRoute, SHostMessage& rMessage, int& rnBudget)
{
    if (rMessage.m_uId != eMSG_COMPOUND_MSG)
    {
        return IsModemRequestForClosedChannel(rRoute, rMessage) ||
               WriteWithinBudget(rRoute, rMessage.m_uClass, rMessage.GetView(), rnBudget);
    }
    while (rMessage.m_uSentWords < rMessage.m_uWords)
    {
        SMessageView stRest = rMessage.GetView();
        stRest.m_words = stRest.From(rMessage.m_uSentWords);
        const SMessageView stPiece = CutPiece(stRest, GetLongestMessage(rRoute, rMessage.m_uClass));
        if (!WriteWithinBudget(rRoute, rMessage.m_uClass, stPiece, rnBudget))
        {
            return false;
        }
        rMessage.m_uSentWords = Low(std::to_address(stPiece.m_words.end()) - rMessage.GetWords().data());
    }
    return true;
}

bool WriteMessageAtOnce(SDsp& rDsp, uint16_t uId, std::span<const uint16_t> words)
{
    return Write(rDsp, uCLASS_CONTROL, {rDsp.GetAddress(), uId, 0, words});
}

} // namespace JxTech
