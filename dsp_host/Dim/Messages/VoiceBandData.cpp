/*
 * Carries caller identity and similar voice-band messages between a channel's buffer and its DSP,
 * piece by piece. The Begin functions put the channel's m_stVbd into the generating or detecting
 * state; from then on the DSP leads, and each of its responses is worked off by a CResponse. When
 * sending, the DSP asks for pieces of the stored payload by offset and size; when hearing, its
 * pieces are appended until one is marked as the last. The kit's lock guards m_stVbd, and the code
 * here lets go of it before it calls the user.
 */
#include "Dim/Messages/VoiceBandData.h"

#include "Dim/Core/Queues.h"
#include "Dim/Legacy/VbdMessages.h"

namespace JxTech
{
namespace
{

using enum SVoiceBandData::EState;
using EKind = DIM_VBD_DATA::EKind;

// Values of the first word of a response. A code that is not listed counts as a detection that
// failed, see TraceResult().
enum EStatus : uint16_t
{
    eSTATUS_DATA = 0,
    eSTATUS_STARTED = 1,
    eSTATUS_TIMED_OUT = 2,
    eSTATUS_DEACTIVATED = 3,
    eSTATUS_SENT = 9,
    eSTATUS_NOT_SENT = 10,
    eSTATUS_SENDING = 20
};

// Bytes set aside when a detection starts. Collect() asks for more when the DSP announces a longer
// message.
constexpr size_t uUSUAL_ROOM = 256;

// With what was heard so far. The caller holds the kit's lock.
bool Reallocate(SVoiceBandData& rst, size_t uSize)
{
    // The new buffer is taken before the old one is freed, so after a failure the channel still
    // has its old buffer and what it heard. uSize must be at least m_uHeard, or the copy would run
    // past the end.
    uint8_t* pNew = static_cast<uint8_t*>(gg_malloc(uSize));
    if (pNew != nullptr)
    {
        std::ranges::copy(rst.m_buffer.first(rst.m_uHeard), pNew);
        gg_free(rst.m_buffer.data());
        rst.m_buffer = {pNew, uSize};
    }
    return pNew != nullptr;
}

// The channel is idle before its user hears of the end, because he may ask for more at once. The buffer is the
// caller's.
SVoiceBandData End(SChannel& rChannel)
{
    CKitLock lock;
    // The kind outlives the end, so later messages of the DSP can still be matched to the right
    // callback.
    return std::exchange(rChannel.m_stVbd, {.m_eKind = rChannel.m_stVbd.m_eKind, .m_buffer = {}});
}

class CResponse
{
public:
    explicit CResponse(const SDelivery& rst)
        : m_rst(rst), m_rChannel(*rst.m_pChannel), m_rstCounters(m_rChannel.m_stCounters)
    {
        snprintf(m_szPrefix, sizeof(m_szPrefix), "DIM: %d:%d - MGB_DMS_CALLER_ID_RESPONSE", rst.GetDsp(),
                 rst.GetChannel());
    }

    void Process()
    {
        ++m_rstCounters.vbd_from_dsp;
        // Sent, not sent, sending and started have their own ways out. What is left over belongs
        // to a detection: a fragment, or a status that ends it.
        switch (m_rst[0])
        {
        case eSTATUS_SENT:
        case eSTATUS_NOT_SENT:
            return ReportSent();
        case eSTATUS_SENDING:
            return dim_vbd_multi_generate(m_rst[1], m_rst[2]);
        case eSTATUS_STARTED:
            return ReportStarted();
        }
        DimSpy(2, "%s - CID response statistics :", m_szPrefix);
        DimSpy(2, "%s -\t\tStatus = %d", m_szPrefix, m_rst[0]);
        DimSpy(2, "%s -\t\tMessage Type = %d", m_szPrefix, m_rst[4]);
        DimSpy(2, "%s -     Final state = 0x%x", m_szPrefix, m_rst[1]);
        DimSpy(2, "%s -     Dropout count = %d", m_szPrefix, m_rst[2]);
        DimSpy(2, "%s -     Bad mtype count = %d", m_szPrefix, m_rst[3]);
        // Collect() runs for a data status only, and the user hears nothing until it has seen the
        // last fragment. Another status, such as 2 for timed out, ends the detection at once.
        if (m_rst[0] != eSTATUS_DATA || Collect())
        {
            ReportHeard();
        }
    }

private:
    // True when the user took the indication. The callers turn to the older callbacks only when
    // this answers false.
    bool Indicate(const DIM_VBD_RESP& rstResponse) const
    {
        return m_rst.Indicate(DIM_IND_VBD, DIM_VBD_IND{1, rstResponse});
    }

    void ReportSent()
    {
        const bool bSent = m_rst[0] == eSTATUS_SENT;
        DimSpy(2, "%s - Generation %s", m_szPrefix, bSent ? "ended" : "deactivated");
        const SVoiceBandData stEnded = End(m_rChannel);
        gg_free(stEnded.m_buffer.data());
        if (!Indicate({DIM_VBD_RESP::SENT, 1, m_rst[0]}))
        {
            m_rst.Tell(stEnded.m_eKind == EKind::eCALLER_ID ? &DIM_CHN_RESP_IF::cid_gen_result
                                                            : &DIM_CHN_RESP_IF::vbd_gen_result,
                       bSent ? 0 : -1);
        }
        ++m_rstCounters.vbd_to_client;
    }

    static size_t Cut(size_t uSize, size_t uLimit, const char* pszLimit)
    {
        if (uSize > uLimit)
        {
            DimSpy(3, "Generate vbd multi message error: The fragment size %zu DSP asked was bigger than the %s %zu.",
                   uSize, pszLimit, uLimit);
        }
        return std::min(uSize, uLimit);
    }

    // Answers the DSP's request for a piece of the payload. Five header words go first, then the
    // bytes, two to a word. With 250 bytes stored and a limit of 108, a request for 108 bytes at
    // offset 216 is cut to the 34 that remain.
    void dim_vbd_multi_generate(size_t uOffset, size_t uSize)
    {
        std::array<uint16_t, uCALLER_ID_CTRL_WORDS> auWords{};
        {
            // Held while the payload is read, because dimp_reset_vbd_info() on another thread
            // would free it. The message has its own copy in auWords, so it can be sent after the
            // lock is gone.
            CKitLock lock;
            const SVoiceBandData& rstVbd = m_rChannel.m_stVbd;
            if (rstVbd.m_eState != eGENERATING)
            {
                ++m_rstCounters.vbd_errs_from_dsp;
                DimSpy(4, "Error: DIM report generate vbd multi segment in 0x%x state",
                       static_cast<int>(rstVbd.m_eState));
                return;
            }
            DimSpy(2, "%s - Generation progressing, fragment_offset %zu, fragment_size %zu", m_szPrefix, uOffset,
                   uSize);
            // The offset comes from the DSP, and subspan() is undefined beyond the end. An offset
            // that is too large gives an empty rest, and so a fragment of size 0.
            const std::span<const uint8_t> rest = rstVbd.m_buffer.subspan(std::min(uOffset, rstVbd.m_buffer.size()));
            uSize = Cut(Cut(uSize, rest.size(), "remainder of the message"), GetLargestFragment(m_rst.m_rDsp), "max");
            std::ranges::copy(Words(0x00FF, 0, uOffset, uSize, rstVbd.m_buffer.size()), auWords.begin());
            dimp_pack_8to16_be(std::span(auWords).subspan(uCALLER_ID_FIRST_DATA_WORD), rest.first(uSize));
        }
        if (dimp_ctlmsg_to_dim(dimp_build_dsp_ctl_msg(m_rChannel.GetAddress(), eMSG_CALLER_ID_CTRL, auWords)) == DIM_OK)
        {
            ++m_rstCounters.vbd_to_dsp;
        }
    }

    // The caller holds the kit's lock. On failure the buffer stays as it was.
    bool MakeRoom(size_t uSize)
    {
        return Reallocate(m_rChannel.m_stVbd, uSize) ||
               DimRefuse(
                   false, 4,
                   "DIM %d: dimp_proc_caller_id_result(): No memory to allocate %zu bytes for CID/VBD payload buffer",
                   m_rst.m_uTcid, uSize);
    }

    void ReportStarted()
    {
        DimSpy(2, "%s - Detection started", m_szPrefix);
        // Copied under the lock, so that the callback below can be chosen without it.
        bool bRaw;
        {
            CKitLock lock;
            SVoiceBandData& rstVbd = m_rChannel.m_stVbd;
            bRaw = rstVbd.m_eKind == EKind::eRAW;
            rstVbd.m_uHeard = 0;
            // While generating, the buffer holds the payload that the DSP still fetches, so it
            // must not be replaced.
            if (rstVbd.m_eState != eGENERATING && !MakeRoom(uUSUAL_ROOM))
            {
                return;
            }
        }
        if (!Indicate({DIM_VBD_RESP::HEARD, 1, eSTATUS_STARTED}))
        {
            m_rst.Tell(bRaw ? &DIM_CHN_RESP_IF::vbd_detect_started : &DIM_CHN_RESP_IF::cid_detect_started);
        }
    }

    // True when this was the last fragment.
    bool Collect()
    {
        CKitLock lock;
        SVoiceBandData& rstVbd = m_rChannel.m_stVbd;
        const size_t uTotal = m_rst[5];
        // The buffer is empty when no start was reported before, or when there was no memory for
        // it then.
        if (rstVbd.m_eState != eDETECTING || rstVbd.m_buffer.empty())
        {
            return DimRefuse(false, 3, "Detected vbd message while not in the detect state");
        }
        // A total below what was already heard would make uMissing wrap round to a huge size.
        if (uTotal > uMAX_VBD_BYTES || uTotal < rstVbd.m_uHeard)
        {
            return DimRefuse(false, 4, "Detected vbd message length %s.",
                             uTotal > uMAX_VBD_BYTES ? "more than max" : "error");
        }
        // A total of 300 outgrows the usual 256, and what was heard moves along. Without memory
        // the detection is given up and the channel becomes idle.
        if (uTotal > rstVbd.m_buffer.size() && !MakeRoom(uTotal))
        {
            dimp_reset_vbd_info(m_rChannel);
            return false;
        }

        const std::span<const uint16_t> data = m_rst.m_stMessage.From(6);
        const size_t uMissing = uTotal - rstVbd.m_uHeard;
        const size_t uLargest = GetLargestFragment(m_rst.m_rDsp);
        const bool bLast = HasBit(m_rst[1], 15);
        if (bLast && uMissing > uLargest)
        {
            DimSpy(3, "The vbd fragment size %zu is bigger than the max %zu", uMissing, uLargest);
        }
        // Bounded by what the message lacks, by the largest fragment and by the words that really
        // came, so that neither buffer is overrun. A message of 250 bytes at a limit of 108 comes
        // as 108, 108 and 34.
        const size_t uSize = std::min({uMissing, uLargest, data.size_bytes()});
        dimp_unpack_16to8_be(rstVbd.m_buffer.subspan(rstVbd.m_uHeard, uSize), data);
        // Counts only messages of more than one fragment: m_uHeard is still 0 when the first is
        // also the last.
        if (bLast && rstVbd.m_uHeard != 0)
        {
            ++m_rstCounters.vbd_msgs_reassembled;
        }
        rstVbd.m_uHeard += Low(uSize);
        return bLast || DimRefuse(false, 2, "%s - Detection ended", m_szPrefix);
    }

    // Answers the result for the older callbacks.
    int TraceResult() const
    {
        // Indexed by the status. The empty texts at 1, 9 and 10 belong to codes that Process() has
        // handled before it gets here.
        constexpr const char* apszTEXTS[] = {"Detection successful",
                                             "",
                                             "Detection timed out",
                                             "Detection deactivated",
                                             "Detection lost signal",
                                             "Detection no end bit",
                                             "Detection long marks",
                                             "Detection truncated msg",
                                             "Detection bad checksum",
                                             "",
                                             "",
                                             "Bad parity bit detected, NTT standard",
                                             "Bad CRC, NTT standard",
                                             "standard not supported in this build"};

        const uint16_t uStatus = m_rst[0];
        if (uStatus < std::size(apszTEXTS))
        {
            DimSpy(2, "%s - %s", m_szPrefix, apszTEXTS[uStatus]);
        }
        else
        {
            DimSpy(2, "%s - Detection error - code = 0x%X", m_szPrefix, uStatus);
        }
        // Some examples: 0 gives 0, 3 gives -1, 2 gives -2, and 8, a bad checksum, gives -3 like
        // the other failures.
        return uStatus == eSTATUS_DATA          ? 0
               : uStatus == eSTATUS_DEACTIVATED ? -1
               : uStatus == eSTATUS_TIMED_OUT   ? -2
                                                : -3;
    }

    void ReportHeard()
    {
        constexpr int nERROR = -3;

        const int nResult = TraceResult();
        const SVoiceBandData stEnded = End(m_rChannel);
        // Owns the buffer until the callbacks have returned, because the response only points into
        // it.
        const CGgPtr<uint8_t> spBuffer(stEnded.m_buffer.data());
        DIM_VBD_RESP stResponse{DIM_VBD_RESP::HEARD, 1, m_rst[0]};
        if (nResult == 0)
        {
            stResponse = {DIM_VBD_RESP::HEARD, 3, eSTATUS_DATA, m_rst[4], stEnded.m_buffer.first(stEnded.m_uHeard)};
        }
        if (!Indicate(stResponse))
        {
            const DIM_VBD_DATA stData = vbd_utl_conv_vbd_resp2_to_vbd_info_detect(stResponse);
            // Raw data and single message waiting go straight to the general callback. Other kinds
            // try the caller identity callback first and fall back when Tell() answers false.
            if (stEnded.m_eKind == EKind::eRAW || stEnded.m_eKind == EKind::eSINGLE_MESSAGE_WAITING ||
                !m_rst.Tell(&DIM_CHN_RESP_IF::cid_detect_result, nResult, stData))
            {
                m_rst.Tell(&DIM_CHN_RESP_IF::vbd_detect_result, nResult, stData);
            }
        }
        ++m_rstCounters.vbd_to_client;
        // Time-outs and deactivations are ordinary ends and are not counted as errors.
        if (nResult == nERROR)
        {
            ++m_rstCounters.vbd_errs_from_dsp;
        }
    }

    const SDelivery& m_rst;
    SChannel& m_rChannel;
    SChannelCounters& m_rstCounters;
    char m_szPrefix[64];
};

} // namespace

// The message has room for 2 * (59 - 5) = 108 bytes, so a DSP that claims more is held to 108.
size_t GetLargestFragment(const SDsp& rDsp)
{
    return std::min<size_t>(rDsp.GetInfo(SInfoPage::uCID_FRAGMENT),
                            2 * (uCALLER_ID_CTRL_WORDS - uCALLER_ID_FIRST_DATA_WORD));
}

int BeginVbdGeneration(SChannel& rChannel, uint16_t uMessageType, std::optional<std::span<const uint8_t>> payload)
{
    CKitLock lock;
    SVoiceBandData& rst = rChannel.m_stVbd;
    // A payload needs an idle channel, because it replaces the buffer in use. Without a payload
    // neither the state nor the buffer is looked at, and only the state changes.
    if (payload && rst.m_eState != eIDLE)
    {
        ++rChannel.m_stCounters.vbd_errs_from_client;
        return DimRefuse(DIM_ERR_REFUSED, 4, "DIM Generate message (type %d) in 0x%x state", uMessageType,
                         static_cast<int>(rst.m_eState));
    }
    if (payload)
    {
        if (!Reallocate(rst, payload->size()))
        {
            return DimRefuse(DIM_ERR_NO_BUFFER, 4, "DIM: %d, vbd_generate(): No memory to allocate CID payload buffer",
                             rChannel.m_uTcid.load());
        }
        std::ranges::copy(*payload, rst.m_buffer.begin());
    }
    ++rChannel.m_stCounters.vbd_from_client;
    rst.m_eState = eGENERATING;
    return DIM_OK;
}

void BeginVbdDetection(SChannel& rChannel)
{
    CKitLock lock;
    // Drops whatever was going on, a generation too. It takes the kit's lock a second time on this
    // thread, so that lock has to allow nesting.
    dimp_reset_vbd_info(rChannel);
    rChannel.m_stVbd.m_eState = eDETECTING;
}

void dimp_reset_vbd_info(SChannel& rChannel)
{
    gg_free(End(rChannel).m_buffer.data());
}

void dimp_proc_caller_id_result(const SDelivery& rst)
{
    CResponse(rst).Process();
}

} // namespace JxTech
