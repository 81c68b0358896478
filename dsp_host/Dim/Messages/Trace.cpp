#include "Dim/Messages/Trace.h"

#include "Dim/Messages/Delivery.h"

namespace JxTech
{
namespace
{

// The bits of a kind of trace, which index its name.
constexpr unsigned uRECEIVED = 1;
constexpr unsigned uREVERSED = 2; // This processor stands in the DSP's place.
constexpr unsigned uSIGNALLING = 4;
constexpr const char* apszKINDS[] = {"Tx", "Rx", "RevTx", "RevRx", "SigTx", "SigRx", "RevSigTx", "RevSigRx"};

bool HasKeys(const SMessageView& rstMessage)
{
    bool bHasKeys = false;
    rstMessage.ForEachPart([&](const SMessageView& rst) { bHasKeys |= rst.m_uId == eMSG_SECURITY_KEY_CTRL; });
    return bHasKeys;
}

bool WantsMessages(const SChannel& rChannel, uint16_t uStreams)
{
    const uint16_t uTcid = rChannel.m_uTcid;
    return uTcid != DIM_NO_TCID && (dim_mcb.m_tcids[uTcid].m_uStreamType & uStreams) != 0;
}

bool IsWanted(const SDsp& rDsp, const SChannel* pChannel)
{
    const auto WantsAny = [](const SChannel& rChannel) { return WantsMessages(rChannel, STcid::uHOST_TRACES); };
    return pChannel != nullptr ? WantsMessages(*pChannel, STcid::uTRACE_MESSAGES)
                               : std::ranges::any_of(rDsp.GetChannels(), WantsAny);
}

void dimp_do_msg_trace(SDsp& rDsp, const SMessageView& rstMessage)
{
    constexpr uint16_t uMESSAGE_STREAM = 4;

    std::array<uint16_t, 140> auCopy{0, rstMessage.GetLength(), rstMessage.m_uAddress, rstMessage.m_uId,
                                     rstMessage.m_uTransId};
    const std::span<uint16_t> copy = std::span(auCopy).first(std::min<size_t>(auCopy.size(), rstMessage.GetLength()));
    const std::span<uint16_t> words = copy.subspan(uMESSAGE_HEADER_WORDS);
    std::copy_n(rstMessage.m_words.begin(), words.size(), words.begin());
    SMessageView{0, rstMessage.m_uId, 0, words}.ForEachPart([&](const SMessageView& rstPart) {
        if (rstPart.m_uId == eMSG_SECURITY_KEY_CTRL)
        {
            std::ranges::fill(words.subspan(rstPart.m_words.data() - words.data(), rstPart.m_words.size()), 0);
        }
    });

    const SDelivery st = dimp_set_cb_if(rDsp, rstMessage);
    uint16_t& ruSequence =
        st.m_uTcid != DIM_NO_TCID ? dim_mcb.m_tcids[st.m_uTcid].m_uTraceSequence : rDsp.m_uTraceSequence;
    const DIM_DIAG_TRACE stTrace{
        15, {reinterpret_cast<const uint8_t*>(copy.data()), copy.size_bytes()}, uMESSAGE_STREAM, ruSequence++};
    if (st.HasV2())
    {
        CallIfSet(st.m_stUser.diag2, &DIM_DIAG2_RESP_IF::ind_diag_trace2, st.m_uTcid, rstMessage.m_uTransId, stTrace);
        return;
    }
    st.Tell(&DIM_CHN_RESP_IF::trace, stTrace.data, stTrace.stream_id, stTrace.sequence);
}

void TraceText(const SDsp& rDsp, unsigned uKind, const SMessageView& rstMessage)
{
    const int nSpy = rDsp.m_eState == EDspState::eDOWNLOADING ? SPY_DIM_DNLD : SPY_DIM;
    const char* pszName = dimp_msg_to_ascii(rstMessage.m_uId, ((uKind & uRECEIVED) != 0) != ((uKind & uREVERSED) != 0));
    const int nLevel = pszName != nullptr ? 2 : 3;
    if (!XspyIsOn(nSpy, nLevel))
    {
        return;
    }

    char szChannel[8] = "*";
    char szTcid[8] = "?";
    const uint16_t uField = rstMessage.GetChannelField();
    if (const SChannel* pChannel = FindAddressedChannel(rstMessage.m_uAddress))
    {
        snprintf(szChannel, sizeof(szChannel), "%d", pChannel->m_uNumber);
        if (const uint16_t uTcid = pChannel->m_uTcid; uTcid != DIM_NO_TCID)
        {
            snprintf(szTcid, sizeof(szTcid), "%d", uTcid);
        }
        Xspy(nSpy, 2, "DIM: DSP_CHN_PAR 0x%4.4X 0x%4.4X 0x%4.4X 0x%4.4X 0x%4.4X", rDsp.m_uChannels.load(),
             pChannel->m_uNumber, static_cast<unsigned>(pChannel->m_eState.load()), pChannel->m_uEncap.load(), uKind);
    }
    else if (uField == uFIELD_ALL_CHANNELS)
    {
        snprintf(szChannel, sizeof(szChannel), "all");
    }
    else if (uField != 0)
    {
        Xspy(nSpy, 3, "DIM: %d:?, dimp_spy_message, chan_num(%d) >= num_channels(%d)", rDsp.m_uNumber, uField - 1,
             rDsp.m_uChannels.load());
        return;
    }

    Xspy(nSpy, nLevel, "DIM: %d:%s, (TCID %s) %s='%s'(%d) Len=%2d, trans_id=0x%x", rDsp.m_uNumber, szChannel, szTcid,
         apszKINDS[uKind], pszName != nullptr ? pszName : "UNKNOWN_MESSAGE", rstMessage.m_uId, rstMessage.GetLength(),
         rstMessage.m_uTransId);
    const size_t uShown = HasKeys(rstMessage) ? 0 : rstMessage.m_words.size();
    for (size_t uIndex = 0; uIndex < uShown; uIndex += uWORDS_PER_LINE)
    {
        Xspy(nSpy, nLevel, "DIM: %d:%s, ---- params=%s%s", rDsp.m_uNumber, szChannel,
             FormatWords(rstMessage.From(uIndex), "0x").data(), uIndex + uWORDS_PER_LINE < uShown ? "..." : "");
    }
}

} // namespace

void dimp_spy_message(const SDsp& rRoute, EDirection eDirection, uint16_t uClass, const SMessageView& rstMessage)
{
    SDsp* const pDsp = dim_mcb.FindDsp(rstMessage.GetDsp());
    if (pDsp == nullptr)
    {
        return;
    }
    SDsp& rDsp = *pDsp;
    const unsigned uKind = (eDirection == EDirection::eFROM_DSP ? uRECEIVED : 0) |
                           (rRoute.IsThisProcessor() ? uREVERSED : 0) | (uClass == uCLASS_SIGNALLING ? uSIGNALLING : 0);
    if (IsWanted(rDsp, FindAddressedChannel(rstMessage.m_uAddress)))
    {
        dimp_do_msg_trace(rDsp, rstMessage);
    }
    if (rstMessage.m_uId == eMSG_COMPOUND_MSG && dim_mcb.HasOption(DIM_OPT_SPY_FULL_MSG))
    {
        TraceText(rDsp, uKind, rstMessage);
    }
    rstMessage.ForEachPart([&](const SMessageView& rstPart) { TraceText(rDsp, uKind, rstPart); });
}

} // namespace JxTech
