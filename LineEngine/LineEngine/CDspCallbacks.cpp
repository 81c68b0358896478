/*
 * Receives what the DSP kit and the CAS service report and hands it to the endpoint concerned. The
 * kit counts channels from zero and the engine counts endpoints from one, so a TCID is raised by
 * one on its way. Indications that change an endpoint's state go through Post to the engine's
 * thread, while packets, playout delay, open confirmations and PCM capture are dealt with before
 * the callback returns. General indications are sorted by the type of their record, through the
 * overloads of Indicate. Errors that end the service of the DSP meet in Fail, which tells the
 * engine.
 */
#include "LineEngine/CDspCallbacks.h"

#include "Basic/JxAssert.h"
#include "EndPoints/CPotsEndPoint.h"
#include "LineEngine/CLineEngine.h"
#include "LineEngine/DspStatistics.h"

#include <cstdarg>
#include <cstdio>

// Needs a uTcid in scope, which a lambda has to capture, and a format that starts with a %d for
// the endpoint number.
#define ChannelTrace(level, format, ...)                                                                               \
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, level, format, uTcid + 1 __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

namespace
{

// Levels from here up are traced as errors, lower ones as debug output; the fatal level goes to
// the console as well.
constexpr int nKIT_LEVEL_ERROR = 3;
constexpr int nKIT_LEVEL_FATAL = 5;

// The DSP raises these in every call.
constexpr int32_t nHARMLESS_ERROR = 195;
// An exception is left out of the trace if it has either this message id or the harmless error
// code.
constexpr uint16_t uMESSAGE_ENCAP_CONFIG = 2059;

// clang-format off
constexpr std::pair<uint16_t, const char*> aTONE_NAMES[] = {
    {0, "V21"}, {1, "CED_NO_PHASE_REV"}, {2, "CED_W_PHASE_REV"}, {3, "CPROG"}, {4, "V18A"}, {5, "SS7_COT"},
    {6, "SF_SIG"}, {7, "CNG"}, {8, "SS7_COR"}, {9, "TT1KHZ"}, {10, "CIDCAS_TX"}, {11, "CIDCAS_RX"},
    {15, "CED_NO_PHASE_REV_NET"}, {16, "CED_W_PHASE_REV_NET"}, {99, "RESERVED"}, {273, "BELL_2225_TDM"},
    {274, "V8BIS_1375_TDM"}, {275, "V21_980_TDM"}, {276, "V23_1300_TDM"}, {277, "V21_CM_FAX_TDM"},
    {529, "BELL_2225_PKT"}, {1297, "BELL_2250_TDM"}, {1298, "V8BIS_1529_TDM"}, {1299, "V21_1650_TDM"},
    {1300, "V23_390_TDM"}, {1553, "BELL_2250_PKT"},
};
// clang-format on

const char* GetToneName(uint16_t uCode)
{
    // A code that is not in the table gives a text too, so the result can go straight to a %s.
    const auto* pName = std::ranges::find(aTONE_NAMES, uCode, &std::pair<uint16_t, const char*>::first);
    return pName != std::end(aTONE_NAMES) ? pName->second : "Unknown";
}

// Takes the bits from the lowest up, one word for each: 3 gives "ACK DONE " and 0x21 gives "ACK
// ERROR ". Bits above the sixth are not shown.
CString DescribeTransaction(uint16_t uState)
{
    CString strText;
    for (const char* pszWord : {"ACK ", "DONE ", "COMMIT ", "CLOSE ", "TIMEOUT ", "ERROR "})
    {
        strText += uState & 1 ? pszWord : "";
        uState >>= 1;
    }
    return strText;
}

} // namespace

// Handed to dim_create by address, which a static object keeps valid for as long as the kit runs.
const DIM_HOST_CB_IF CDspCallbacks::ms_stHostCbIf = {.set_poll_period = DIMtoALE_set_poll_period,
                                                     .dsp_failure = DIMtoALE_dsp_failure,
                                                     .api_pending = DIMtoALE_api_pending};

// The result holds only the addresses of the tables, so these are static and outlive the call.
DIM_IF_SET CDspCallbacks::GetChannelInterfaces()
{
    static constexpr DIM_CHN_RESP_IF ms_stDimChnRespIf{};
    // Filled by position: the functions have to stay in the order of the structure's members.
    static constexpr DIM_CHAN2_RESP_IF ms_stDimChn2RespIf{
        DIMtoALE_report_transaction2, DIMtoALE_report_channel_open2,   DIMtoALE_report_channel_closed2,
        DIMtoALE_report_stat2,        DIMtoALE_ind_channel_exception2, DIMtoALE_ind_channel_failure2,
        DIMtoALE_report_auto_cot2,    DIMtoALE_report_digit_req2,      DIMtoALE_report_gen_ind2};
    static constexpr DIM_DIAG2_RESP_IF ms_stDimDiag2RespIf{DIMtoALE_ind_diag_trace2};
    static constexpr DIM_PKT_SEND_IF ms_stPktSendIf{DIMtoALE_get_packet_buffer, DIMtoALE_free_packet,
                                                    DIMtoALE_send_packet};
    return {.legacy = &ms_stDimChnRespIf,
            .chan2 = &ms_stDimChn2RespIf,
            .diag2 = &ms_stDimDiag2RespIf,
            .pkt_send = &ms_stPktSendIf};
}

// Gives null for a channel without an endpoint. The pointer holds for the rest of the tick,
// because RemoveEndPoint takes the poll thread's mutex before it deletes one; it must not be kept
// for later.
CEndPoint* CDspCallbacks::Find(uint16_t uTcid)
{
    return CLineEngine::ms_pLineEngine->FindEndPoint(uTcid + 1u);
}

// The call runs later, so it has to own its data: references into a kit record must not be
// captured.
template <typename TCall>
void CDspCallbacks::Post(uint16_t uTcid, TCall call)
{
    CLineEngine* pEngine = CLineEngine::ms_pLineEngine;
    // Carries the channel's number and not a pointer, as the endpoint may be gone by the time this
    // runs. It is looked up again then, and the call is dropped if there is none.
    pEngine->PostToThread([pEngine, uTcid, call = std::move(call)] {
        if (CEndPoint* pEndPoint = pEngine->FindEndPoint(uTcid + 1u))
        {
            call(*pEndPoint);
        }
    });
}

void CDspCallbacks::TraceKit(int nLevel, const char* pszText)
{
    if (nLevel == nKIT_LEVEL_FATAL)
    {
        printf("DIM_FATAL_ERR: %s\n", pszText);
    }
    // The text goes in as an argument, so that a percent sign in it is not taken for a format.
    VornDiagnosticTrace(ePACKAGE_DSP, nLevel < nKIT_LEVEL_ERROR ? eTRACE_DEBUG : eTRACE_ERROR, "%s", pszText);
}

void CDspCallbacks::CASEventHostEntryPoint(const HSZEVT& rstEvent)
{
    // CAS indexes count only the chip-driven ports, so the index has to be turned back into a
    // position in m_vecPorts, which is the TCID. With an ISDN port first and two phones after it,
    // CAS index 0 is TCID 1. Events of unknown lines or of types outside the range are dropped.
    const std::vector<SLinePort>& rvecPorts = CLineEngine::ms_pLineEngine->m_vecPorts;
    const auto itPort = std::ranges::find(rvecPorts, rstEvent.m_uCasIndex, &SLinePort::m_uCasIndex);
    if (itPort != rvecPorts.end() && rstEvent.m_eType >= eCAS_EVENT_DETECT &&
        rstEvent.m_eType <= eCAS_EVENT_PULSE_DIGIT)
    {
        Post(static_cast<uint16_t>(itPort - rvecPorts.begin()),
             [rstEvent](CEndPoint& rEndPoint) { rEndPoint.CasEvent(rstEvent); });
    }
}

// On the console too: the unit is about to start again, and syslog may not get its turn.
void CDspCallbacks::Fail(const char* pszFormat, ...)
{
    // A longer text is cut by vsnprintf, which still ends it with a zero.
    char szText[160];
    va_list arguments;
    va_start(arguments, pszFormat);
    vsnprintf(szText, sizeof szText, pszFormat, arguments);
    va_end(arguments);

    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "%s", szText);
    printf("\n%s\n", szText);
    // Without this the text could still be in the buffer of stdout when the unit restarts.
    fflush(stdout);
    JX_ASSERT_MSG(false, szText);
    CLineEngine::ms_pLineEngine->DspFailure();
}

void CDspCallbacks::DIMtoALE_set_poll_period(uint16_t uMs)
{
    CLineEngine::ms_pLineEngine->m_dimThread.SetDimPollPeriod(uMs);
}

void CDspCallbacks::DIMtoALE_dsp_failure(uint16_t uDsp, int nError)
{
    Fail("Lowlevel dsp failure dsp=%d, err=%d", uDsp, nError);
}

void CDspCallbacks::DIMtoALE_api_pending()
{
    // The kit is created with DIM_OPMODE_POLLED, so it is served by polling and has no need to ask
    // for it.
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR,
                        "LowLevel Set API pending. Should not occur in polled mode");
    JX_ASSERT(false);
}

bool CDspCallbacks::DIMtoALE_report_transaction2(uint16_t uTcid, uint16_t uTransId, uint16_t uState, void* pUserData)
{
    ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report transaction: trans_id = 0x%x, trans_state = %d(%s)", uTransId,
                 uState, DescribeTransaction(uState).CStr());
    // Only a transaction with this id is of interest to the endpoint; the others are just traced.
    if (uTransId == CToneToDspKit::uTRANSACTION_REPORTED)
    {
        Post(uTcid, [](CEndPoint& rEndPoint) { rEndPoint.ToneComplete(); });
    }
    // An ACK alone gives false; any further bit, such as DONE or ERROR, gives true.
    return (uState & ~DIM_TRANS_ACK) != 0;
}

void CDspCallbacks::DIMtoALE_report_channel_open2(uint16_t uTcid, uint16_t uTransId)
{
    if (CEndPoint* pEndPoint = Find(uTcid))
    {
        // Called directly and not posted, so the endpoint knows of its open channel before this
        // tick goes on.
        pEndPoint->ConfirmOpen();
        ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report channel open : id=%d", uTransId);
    }
}

void CDspCallbacks::DIMtoALE_report_channel_closed2(uint16_t uTcid, uint16_t uTransId)
{
    ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report channel closed : id=%d", uTransId);
}

void CDspCallbacks::DIMtoALE_report_stat2(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REPORT& rstReport)
{
    // Null for the other kinds of report, which leave the stored delay as it was but are traced
    // all the same.
    const auto* pstPlayout = std::get_if<DIM_VP_STAT>(&rstReport.data);
    if (CEndPoint* pEndPoint = Find(uTcid); pEndPoint != nullptr && pstPlayout != nullptr)
    {
        pEndPoint->m_uAveragePlayoutDelay = pstPlayout->avg_playout_delay;
    }
    TraceDspStatistics(uTcid + 1u, uTransId, rstReport);
}

void CDspCallbacks::DIMtoALE_ind_channel_exception2(uint16_t uTcid, uint16_t uTransId,
                                                    const DIM_CHANNEL_ERROR& rstError)
{
    if (rstError.err_code != nHARMLESS_ERROR && rstError.msg_id != uMESSAGE_ENCAP_CONFIG)
    {
        ChannelTrace(eTRACE_DEBUG,
                     "EP%d LowLevel ind channel exception: Called, trans_id = %d err_code = %d, msg_id = %d, "
                     "trans_id = %d",
                     uTransId, rstError.err_code, rstError.msg_id, rstError.trans_id);
    }
}

// Unlike an exception, which is only traced, this is taken as a failure of the DSP and reported
// through Fail.
void CDspCallbacks::DIMtoALE_ind_channel_failure2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_ERROR& rstError)
{
    Fail("EP%d LowLevel ind channel failure: Called, trans_id = %d err_code = %d, msg_id = %d, trans_id = %d",
         uTcid + 1, uTransId, rstError.err_code, rstError.msg_id, rstError.trans_id);
}

void CDspCallbacks::DIMtoALE_report_auto_cot2(uint16_t uTcid, uint16_t uTransId, uint16_t uEvent)
{
    ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report auto cot: trans_id=%d, event=0x%x", uTransId, uEvent);
}

void CDspCallbacks::DIMtoALE_report_digit_req2(uint16_t uTcid, uint16_t uTransId, const DIM_DIGIT_EVENT& rstEvent)
{
    ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report digit req: trans_id=%d", uTransId);
    JX_ASSERT(rstEvent.valid_params & 0x0001);
    // Only the status is copied into the call, since the event itself is a reference into the
    // kit's data.
    Post(uTcid, [uStatus = rstEvent.status](CEndPoint& rEndPoint) { rEndPoint.DigitGenerationDone(uStatus); });
}

void CDspCallbacks::Indicate(uint16_t uTcid, const DIM_DIGIT_IND& rstDigit)
{
    // The four low flags say that the fields used here are filled in. The event is then passed on
    // as a bool, where anything but zero is true.
    JX_ASSERT((rstDigit.valid_params & 0xF) == 0xF && rstDigit.type == 0 && rstDigit.event != 2);
    Post(uTcid, [uTcid, rstDigit](CEndPoint& rEndPoint) {
        // Translated on the engine's thread, because the endpoint decides how its digits read. An
        // unknown one becomes '?', which is traced and passed on like the others.
        const char cDigit = rEndPoint.DspDigitToReadable(rstDigit.digit);
        if (cDigit == '?')
        {
            ChannelTrace(eTRACE_ERROR, "EP%d LowLevel ind digit called INVALID DIGIT");
        }
        rEndPoint.DigitDetected(cDigit, rstDigit.event != 0);
    });
}

void CDspCallbacks::Indicate(uint16_t uTcid, const DIM_TONE_IND& rstTone)
{
    // Silence arrives as a tone code but has its own way to the endpoint; each other code goes on
    // with the whole record.
    if (rstTone.code == DIM_TONE_IND::SILENCE)
    {
        ChannelTrace(eTRACE_DEBUG, "EP%d Silence detected");
        Post(uTcid, [](CEndPoint& rEndPoint) { rEndPoint.SilencePeriodDetected(); });
        return;
    }
    ChannelTrace(eTRACE_DEBUG, "EP%d Tone detected: %s (%d)", GetToneName(rstTone.code), rstTone.code);
    Post(uTcid, [rstTone](CEndPoint& rEndPoint) { rEndPoint.ToneDetected(rstTone); });
}

// A telephone event from the network that is no digit.
void CDspCallbacks::Indicate(uint16_t uTcid, const DIM_RX_P2P_INFO& rstInfo)
{
    // The check of the offset keeps the read of the first byte below within the packet. The
    // assertion is last, so it speaks up only for a record that is otherwise usable.
    if ((rstInfo.valid_params & 0xF) != 0xF || rstInfo.timeout != 0 ||
        rstInfo.packet.offset >= rstInfo.packet.bytes.size() || !JX_ASSERT(rstInfo.type == DIM_ENCAP_RTP))
    {
        return;
    }
    // The first byte of the payload is the event's number. Flash is the one that is carried out;
    // others are traced and dropped.
    if (const uint8_t uFirstByte = rstInfo.packet.bytes[rstInfo.packet.offset]; uFirstByte != uFLASH_EVENT)
    {
        ChannelTrace(eTRACE_ERROR, "EP%d Unsupported p2p msg (uFirstByte = 0x%X)", uFirstByte);
        return;
    }
    Post(uTcid, [](CEndPoint& rEndPoint) { rEndPoint.GenerateFlash(true); });
}

void CDspCallbacks::Indicate(uint16_t uTcid, const DIM_FAX_CLEARDOWN& rstCleardown)
{
    JX_ASSERT(rstCleardown.valid_params & 0x0001);
    ChannelTrace(eTRACE_DEBUG, "EP%d Fax End (reason=%d)", rstCleardown.reason);
    // The endpoint learns only that the fax has ended; the reason goes no further than the trace.
    Post(uTcid, [](CEndPoint& rEndPoint) {
        rEndPoint.CallDiscriminatorAnalyser(CCallDiscriminator::eFAX_END, CCallDiscriminator::eFROM_TELEPHONY);
    });
}

void CDspCallbacks::Indicate(uint16_t uTcid, const DIM_VBD_IND& rstData)
{
    const DIM_VBD_RESP& rstResponse = rstData.response;
    JX_ASSERT((rstData.valid_params & 0x0001) && (rstResponse.valid_params & (0x0001 | 0x0002)));
    // Whatever is not SENT is something heard on the line and goes up with its bytes. Of the SENT
    // responses only the end of a generation is passed on.
    if (rstResponse.kind != DIM_VBD_RESP::SENT)
    {
        // The bytes are the kit's only until this returns.
        Post(uTcid, [uResult = rstResponse.status, uType = rstResponse.msg_type,
                     vecBytes = std::vector(rstResponse.bytes.begin(), rstResponse.bytes.end())](CEndPoint& rEndPoint) {
            rEndPoint.VbdDetectionResult(uResult, uType, vecBytes);
        });
    }
    else if (rstResponse.status == CPotsEndPoint::uGENERATION_DONE)
    {
        Post(uTcid, [](CEndPoint& rEndPoint) { rEndPoint.VbdGenerationEvent(CPotsEndPoint::uGENERATION_DONE); });
    }
}

void CDspCallbacks::DIMtoALE_report_gen_ind2(uint16_t uTcid, uint16_t uTransId, const DIM_GEN_IND& rstIndication)
{
    ChannelTrace(eTRACE_DEBUG, "EP%d LowLevel report gen ind2: trans_id=%d group_status=%d fn_id=%d", uTransId,
                 rstIndication.group_status, rstIndication.fn_id);
    // The type held by the variant selects the overload. A record type without one of its own
    // falls to the empty template in the header and is dropped without a trace.
    std::visit([uTcid](const auto& rstRecord) { Indicate(uTcid, rstRecord); }, rstIndication.data);
}

void CDspCallbacks::DIMtoALE_ind_diag_trace2(uint16_t uTcid, uint16_t uTransId, const DIM_DIAG_TRACE& rstTrace)
{
    constexpr uint16_t uFROM_LINE = 1;
    constexpr uint16_t uTO_LINE = 2;

    // This flag marks the stream id as filled in; without it the direction of the samples is
    // unknown and they are not captured.
    if ((rstTrace.valid_params & 0x0004) == 0)
    {
        printf("CLineEngine::DIMtoALE_ind_diag_trace2() Received diagnostic trace without valid stream id!, "
               "p_diag_trace->valid_params = 0x%08X\n",
               rstTrace.valid_params);
    }
    else if (rstTrace.stream_id == 0)
    {
        printf("File %s - %s - %d: DIM_DIAG_TRACE_NONE!\n", __FILE_NAME__, __func__, __LINE__);
    }
    else if (CEndPoint* pEndPoint = Find(uTcid); pEndPoint != nullptr && rstTrace.stream_id <= uTO_LINE)
    {
        // Stream 1 is captured as coming from the line and stream 2 as going to it. This happens
        // in the tick, while the kit's samples are still there.
        pEndPoint->CapturePcm(rstTrace.stream_id == uFROM_LINE, rstTrace.data, rstTrace.sequence);
    }
}

bool CDspCallbacks::DIMtoALE_get_packet_buffer(uint16_t uTcid, uint8_t** ppData, uint16_t buff_size, void** ppHandle)
{
    // No packet is taken from the pool if the kit wants more room than one has, or if the endpoint
    // has no sink to send to.
    if (!JX_ASSERT(buff_size <= RTP_RAW_PACKET_SIZE) || Find(uTcid) == nullptr || !Find(uTcid)->HasSink())
    {
        return false;
    }
    // On success the packet is released to the kit as the handle, and from then on nothing here
    // owns it. It comes back through DIMtoALE_send_packet or DIMtoALE_free_packet.
    std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate();
    if (pPacket == nullptr)
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "CRtpPacket pool is empty!");
        return false;
    }
    *ppData = pPacket->BeginHeader();
    *ppHandle = pPacket.release();
    return true;
}

void CDspCallbacks::DIMtoALE_free_packet(uint16_t uTcid, uint8_t* pData, void* pHandle)
{
    // The handle is the packet released by DIMtoALE_get_packet_buffer; pData points into it and
    // needs no freeing of its own.
    delete static_cast<CRtpPacket*>(pHandle);
}

bool CDspCallbacks::DIMtoALE_send_packet(uint16_t uTcid, uint32_t pload_type, uint8_t* pData, uint16_t uLength,
                                         void* pHandle)
{
    JX_ASSERT(pload_type == 0);
    CEndPoint* pEndPoint = Find(uTcid);
    // Checked before the handle is taken over: after a false return the packet has not been
    // deleted here.
    if (pEndPoint == nullptr)
    {
        return false;
    }
    std::unique_ptr<CRtpPacket> pPacket(static_cast<CRtpPacket*>(pHandle));
    // The kit wrote into the buffer directly, so the packet has to be told how many bytes are in
    // it.
    pPacket->Resize(uLength);
    pEndPoint->HHEventPacket(std::move(pPacket));
    return true;
}

} // namespace JxTech
