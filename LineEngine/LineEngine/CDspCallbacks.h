/*
 * Declares the functions through which the DSP kit and the CAS service reach the line engine. The
 * class is a set of static functions without state of its own, because the kit takes plain
 * function pointers; the engine is found through CLineEngine::ms_pLineEngine, which has to be set
 * while callbacks can come. The public part is what the engine registers, and the private part
 * serves the tables built from it.
 */
#pragma once

#include "DimApi/DimResponses.h"
#include "LineChips/Cas.h"

namespace JxTech
{

class CEndPoint;

// What the DSP host interface and the CAS service call of the line engine, inside a tick of the poll thread.
//
// Packets, statistics and confirmations are served at once. What changes an endpoint is posted to its thread.
class CDspCallbacks
{
public:
    static const DIM_HOST_CB_IF ms_stHostCbIf;
    // Each endpoint context gets a copy; the tables behind it are static.
    static DIM_IF_SET GetChannelInterfaces();

    static void CASEventHostEntryPoint(const HSZEVT& rstEvent);
    static void TraceKit(int nLevel, const char* pszText); // Any thread.

private:
    // Null if the channel has no endpoint.
    static CEndPoint* Find(uint16_t uTcid);
    // Defined in the source file, so it can be used only there.
    template <typename TCall>
    static void Post(uint16_t uTcid, TCall call);
    // Lets the compiler check the arguments against the format.
    [[gnu::format(printf, 1, 2)]] static void Fail(const char* pszFormat, ...);

    static void DIMtoALE_set_poll_period(uint16_t uMs);
    static void DIMtoALE_dsp_failure(uint16_t uDsp, int nError);
    static void DIMtoALE_api_pending();

    // Returns false while the transaction is no more than acknowledged.
    static bool DIMtoALE_report_transaction2(uint16_t uTcid, uint16_t uTransId, uint16_t uState, void* pUserData);
    static void DIMtoALE_report_channel_open2(uint16_t uTcid, uint16_t uTransId);
    static void DIMtoALE_report_channel_closed2(uint16_t uTcid, uint16_t uTransId);
    static void DIMtoALE_report_stat2(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REPORT& rstReport);
    static void DIMtoALE_ind_channel_exception2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_ERROR& rstError);
    static void DIMtoALE_ind_channel_failure2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_ERROR& rstError);
    static void DIMtoALE_report_auto_cot2(uint16_t uTcid, uint16_t uTransId, uint16_t uEvent);
    static void DIMtoALE_report_digit_req2(uint16_t uTcid, uint16_t uTransId, const DIM_DIGIT_EVENT& rstEvent);
    static void DIMtoALE_report_gen_ind2(uint16_t uTcid, uint16_t uTransId, const DIM_GEN_IND& rstIndication);
    static void DIMtoALE_ind_diag_trace2(uint16_t uTcid, uint16_t uTransId, const DIM_DIAG_TRACE& rstTrace);

    // On true the caller holds the packet through ppHandle, until it sends or frees it.
    static bool DIMtoALE_get_packet_buffer(uint16_t uTcid, uint8_t** ppData, uint16_t uLength, void** ppHandle);
    static void DIMtoALE_free_packet(uint16_t uTcid, uint8_t* pData, void* pHandle);
    static bool DIMtoALE_send_packet(uint16_t uTcid, uint32_t uPacketType, uint8_t* pData, uint16_t uLength,
                                     void* pHandle);

    static void Indicate(uint16_t uTcid, const DIM_DIGIT_IND& rstDigit);
    static void Indicate(uint16_t uTcid, const DIM_TONE_IND& rstTone);
    static void Indicate(uint16_t uTcid, const DIM_RX_P2P_INFO& rstInfo);
    static void Indicate(uint16_t uTcid, const DIM_FAX_CLEARDOWN& rstCleardown);
    static void Indicate(uint16_t uTcid, const DIM_VBD_IND& rstData);
    // Takes the records that have no overload above, since a plain function is preferred to a
    // template when both match exactly.
    static void Indicate(uint16_t uTcid, const auto& rstOfNoInterest) {}
};

} // namespace JxTech
