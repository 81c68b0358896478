/*
 * Carries out the channel requests that the table at the end offers: opening, configuring,
 * changing mode, resetting and closing. Each runs inside CRequest::Run, which finds the channel
 * for the TCID, and there checks its pointers, converts its structures into a compound and sends
 * that. Opening and closing flip one flag in the channel, so that neither can succeed twice in a
 * row. Keys the DSP is waiting for are tracked by a counter for each TCID, which decides whether a
 * configuration is split in two. Some requests must convert without error before they send, while
 * others send whatever could be converted.
 */
#include "Dim/Channel/Converters.h"
#include "Dim/Channel/GenericRequest.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Tables.h"
#include "Dim/Core/Tcids.h"
#include "Dim/Core/Transactions.h"

namespace JxTech
{
namespace
{

int RefuseNull(uint16_t uTcid, const char* pszRequest)
{
    return DimRefuse(DIM_ERR_REFUSED, 3, "DIM: %d, %s NULL ptr for params", uTcid, pszRequest);
}

// A request that is one small message.
struct SSmallRequest
{
    const char* m_pszNoDsp;
    const char* m_pszName;
    EWork m_eQueue; // Tones and digits overtake what is being configured.
};

// These are template arguments of RequestSmall, so each yields a separate function without an
// extra parameter, as the request table needs.
constexpr SSmallRequest stAUTO_COT{"DIM: auto_cot_req2 TCID %d has no DSP", "auto_cot_req2", eWORK_CONTROL};
constexpr SSmallRequest stTONE{"DIM: tone_gen2 TCID %d has no DSP", "tone_gen2", eWORK_SIGNALLING};
constexpr SSmallRequest stCONNECT{"DIM: conn_gen2 TCID %d has no DSP", "conn_req2", eWORK_CONTROL};
constexpr SSmallRequest stDIGITS{"DIM: digit_req2 TCID %d has no DSP", "digit_gen2", eWORK_SIGNALLING};

// The queue is part of the kind: tones and digits go out as signalling, the other two as control.
template <const SSmallRequest& rstKIND, class TParams>
int RequestSmall(uint16_t uTcid, uint16_t uTransId, const TParams* pParams)
{
    return CRequest::Run(uTcid, uTransId, {rstKIND.m_pszNoDsp}, [&](const CRequest& r) {
        if (pParams == nullptr)
        {
            return RefuseNull(r.m_uTcid, rstKIND.m_pszName);
        }
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        int nResult = dim_api_conv(message, *pParams);
        nResult = nResult == DIM_OK ? message.Send(rstKIND.m_eQueue) : nResult;
        // Running out of buffers is reported as a plain refusal, whether it came from the
        // conversion or from sending.
        return nResult == DIM_ERR_NO_BUFFER ? DIM_ERR_REFUSED : nResult;
    });
}

// Only the pointer is kept, so the caller's interface has to stay in place for as long as it is
// registered. Null empties the slot. The ID alone decides the type that the pointer is cast to.
int Register(const CRequest& rRequest, int nId, const void* pInterface)
{
    CKitLock lock;
    DIM_IF_SET& rst = rRequest.m_rChannel.m_stInterfaces;
    // Takes the type to cast to from the slot it is given, so a case needs to name only its slot.
    const auto Store = [&]<class T>(const T*& rpSlot) {
        rpSlot = static_cast<const T*>(pInterface);
        return DIM_OK;
    };
    switch (nId)
    {
    case DIM_CHN_RESP_IF::ID:
        return Store(rst.legacy);
    case DIM_CHAN2_RESP_IF::ID:
        return Store(rst.chan2);
    case DIM_DIAG2_RESP_IF::ID:
        return Store(rst.diag2);
    case DIM_CODEC2_RESP_IF::ID:
        return Store(rst.codec2);
    case 109:
        return Store(rst.interface_109);
    case 108:
        return Store(rst.interface_108);
    case 107:
        return Store(rst.interface_107);
    case DIM_PKT_SEND_IF::ID:
        // This interface must have all its functions set, as a partly filled one is refused. Null
        // is still accepted, to take the interface away.
        if (pInterface != nullptr && !IsComplete(static_cast<const DIM_PKT_SEND_IF*>(pInterface)))
        {
            return DimRefuse(DIM_ERR_REFUSED, 5,
                             "DIM: %d, dim_api_register_if2: pkt_iface has one or more NULL functions",
                             rRequest.m_uTcid);
        }
        return Store(rst.pkt_send);
    }
    return DimRefuse(DIM_ERR_REFUSED, 5, "dim_register_if2() Interface (%d) not supported", nId);
}

int dim_register_if2(uint16_t uTcid, int nInterfaceId, const void* pInterface)
{
    // Only the low byte of the ID counts, so 0x16D selects the same slot as 109.
    return CRequest::Run(uTcid, 0, {"DIM: api_register_if2 TCID %d has no DSP"},
                         [&](const CRequest& r) { return Register(r, nInterfaceId & 0xFF, pInterface); });
}

int commit_transaction2(uint16_t uTcid, uint16_t uTransId)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: commit_transaction2 TCID %d has no DSP"}, [&](const CRequest& r) {
        // The flag has to be in the channel's transaction ID before the compound is made and sent.
        r.m_rChannel.m_uTransId |= uTRANS_ID_MANAGED;
        CCompound message = r.NewCompound(uPART_HEADER_WORDS);
        message.Put(eMSG_COMMIT_TRANSACTION);
        // Puts the commit at low priority, unlike the other requests here.
        message.SetLowPriority();
        return message.Send();
    });
}

// False when it is open already. Under the kit's lock, against the acknowledgement of the close before.
bool BeginCall(const CRequest& rRequest)
{
    CKitLock lock;
    // Tests and sets in one step, so of two opens at the same time only one goes on.
    if (rRequest.m_rChannel.m_bOpenRequested.exchange(true))
    {
        return false;
    }
    STcid& rTcid = dim_mcb.m_tcids[rRequest.m_uTcid];
    // Security state left from the call before must not reach the new one, so it is wiped before
    // any configuration is converted.
    ClearSecurity(rTcid);
    rTcid.m_stSecurity.m_aauKeyIndexes = {};
    rTcid.m_stSecurity.m_auLegacyCiphers = {};
    return true;
}

int dim_api_open_channel2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_CONFIG* pConfig)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: open_channel2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (!BeginCall(r))
        {
            return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: open_channel2 TCID %d has already been opened", r.m_uTcid);
        }
        // A channel cannot open without its TDM and encapsulation parts. The other parts are
        // optional, and the converter skips them when null.
        if (pConfig == nullptr || pConfig->tdm == nullptr || pConfig->encap == nullptr)
        {
            return RefuseNull(r.m_uTcid, "open_channel2");
        }
        CCompound message = r.NewCompound();
        // Goes in ahead of the configuration, so that the channel's parts follow the open in the
        // same compound.
        message.Put(eMSG_OPEN_CHANNEL2);
        if (const int nResult = dim_api_conv(message, *pConfig))
        {
            return DimRefuse(nResult, 3, "DIM: %d, dim_api_conv_channel_config2 failed", r.m_uTcid);
        }
        return message.Commit();
    });
}

int dim_api_close_channel2(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REQ* pStatistics)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: close_channel2 TCID %d has no DSP"}, [&](const CRequest& r) {
        // Clears the flag and learns its old value in one step. A channel that was not open is
        // refused, and nothing is sent.
        if (!r.m_rChannel.m_bOpenRequested.exchange(false))
        {
            return DimRefuse(DIM_ERR_REFUSED, 4, "DIM: close_channel2 TCID %d has already been closed", r.m_uTcid);
        }
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        // The result is ignored on purpose of closing: bad statistics parameters must not keep the
        // channel open. The statistics are asked for ahead of the close, in the same compound.
        ConvertParts(message, pStatistics);
        message.Put(eMSG_CLOSE_CHANNEL2);
        return message.PreProcessAndSend();
    });
}

// Keys that the DSP has asked for overtake everything else, which follows on its own.
int ConfigureWithUrgentKeys(const CRequest& rRequest, DIM_CHANNEL_CONFIG stConfig)
{
    constexpr uint16_t uKEYS = 4;

    // Works on copies, so the caller's structures stay as they are.
    DIM_SECURITY_CONFIG stSecurity = *stConfig.security;
    // Splits the valid bits: 7 leaves 4 in the copy for the keys and 3 for the message that
    // follows.
    const uint16_t uOtherBlocks = std::exchange(stSecurity.valid_params, uKEYS) & ~uKEYS;
    // Clears the managed flag for the keys and keeps the old ID, which is put back before the
    // second compound is made.
    const uint16_t uTransId = rRequest.m_rChannel.m_uTransId.fetch_and(Low(~uTRANS_ID_MANAGED));
    CCompound keys = rRequest.NewCompound();
    int nResult = dim_api_conv(keys, stSecurity);
    if (nResult != DIM_OK || (nResult = keys.Send(eWORK_SIGNALLING)) != DIM_OK)
    {
        return nResult;
    }
    {
        // The test and the subtraction are two steps even on an atomic, so the lock holds them
        // together. At 0 nothing is taken off, because the unsigned count would wrap to 65535. It
        // is reached only once the keys have been sent.
        CKitLock lock;
        std::atomic<uint16_t>& ruRequests = dim_mcb.m_tcids[rRequest.m_uTcid].m_stSecurity.m_uKeyRequests;
        ruRequests -= ruRequests != 0 ? 1 : 0;
    }

    rRequest.m_rChannel.m_uTransId = uTransId;
    // The rest goes without the keys' bit, or they would be sent a second time. The configuration
    // now points to the local copy, which lives until this function returns.
    stSecurity.valid_params = uOtherBlocks;
    stConfig.security = &stSecurity;
    CCompound message = rRequest.NewCompound();
    nResult = dim_api_conv(message, stConfig);
    // If the keys were all there was to configure, a commit fills the second message, so that it
    // does not go out empty.
    if (message.IsEmpty())
    {
        message.Put(eMSG_COMMIT_TRANSACTION);
    }
    return nResult != DIM_OK ? nResult : message.PreProcessAndSend();
}

int dim_api_channel_config2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_CONFIG* pConfig)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: channel_config2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (pConfig == nullptr)
        {
            return RefuseNull(r.m_uTcid, "channel_config2");
        }
        // Keys are urgent only if this request brings them and the DSP still has a request for
        // them open. Otherwise they travel in order with the rest.
        const bool bUrgent = pConfig->security != nullptr && HasBit(pConfig->security->valid_params, 2) &&
                             dim_mcb.m_tcids[r.m_uTcid].m_stSecurity.m_uKeyRequests != 0;
        return bUrgent ? ConfigureWithUrgentKeys(r, *pConfig) : SendParts(r, pConfig);
    });
}

int voice_config2(uint16_t uTcid, uint16_t uTransId, const DIM_VOICE_CONFIG* pConfig)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: voice_config2 TCID %d has no DSP"}, [&](const CRequest& r) {
        return pConfig != nullptr ? SendParts(r, pConfig) : RefuseNull(r.m_uTcid, "voice_config2");
    });
}

// Takes the same structure as voice_config2, but switches the mode: it insists on the playout
// part, puts the mode message first and ends with a commit.
int dim_api_voice_mode2(uint16_t uTcid, uint16_t uTransId, const DIM_VOICE_CONFIG* pConfig)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: voice_mode2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (pConfig == nullptr || pConfig->playout == nullptr)
        {
            return RefuseNull(r.m_uTcid, "voice_mode2");
        }
        CCompound message = r.NewCompound();
        message.Put(eMSG_VOICE_MODE2);
        const int nResult = dim_api_conv(message, *pConfig);
        return nResult != DIM_OK ? nResult : message.Commit();
    });
}

// Each that is there, whether the others fail or not.
template <class... T>
void ConvertRegardless(CCompound& rMessage, const T*... pParts)
{
    (ConvertParts(rMessage, pParts), ...);
}

int dim_api_fax_relay_mode2(uint16_t uTcid, uint16_t uTransId, const DIM_FAX_RELAY_MODE* pMode)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: fax_relay_mode2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (pMode == nullptr || pMode->params == nullptr)
        {
            return RefuseNull(r.m_uTcid, "fax_relay_mode2");
        }
        CCompound message = r.NewCompound();
        message.Put(eMSG_FAX_RELAY_MODE2);
        // The results are dropped, so the mode change is committed even if one of its parts was
        // refused.
        ConvertRegardless(message, pMode->encap, pMode->params, pMode->channel_state);
        return message.Commit();
    });
}

int idle_mode2(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REQ* pStatistics)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: idle_mode2 TCID %d has no DSP"}, [&](const CRequest& r) {
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        // Optional, and its failure does not stop the channel from going idle.
        ConvertParts(message, pStatistics);
        message.Put(eMSG_IDLE_MODE);
        // The idle message is followed by its own commit of the state, and the compound then goes
        // out with a plain Send.
        message.Put(eMSG_COMMIT_STATE);
        return message.Send();
    });
}

int call_prog_mode2(uint16_t uTcid, uint16_t uTransId, const DIM_CALL_PROG_MODE* pMode)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: idle_mode2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (pMode == nullptr || pMode->digit_detect == nullptr)
        {
            return RefuseNull(r.m_uTcid, "call_prog_mode2");
        }
        CCompound message = r.NewCompound(CCompound::uSMALL_WORDS);
        // The statistics come before the change of mode and may fail without consequence. The
        // digit detection below may not: its failure abandons the whole message.
        ConvertParts(message, pMode->stat_req);
        message.Put(eMSG_DTMF_MODE2);
        if (const int nResult = dim_api_conv(message, *pMode->digit_detect))
        {
            return DimRefuse(nResult, 3, "DIM: %d, dim_api_conv_digit_detect_config2 failed", r.m_uTcid);
        }
        return message.Commit();
    });
}

int stat_req2(uint16_t uTcid, uint16_t uTransId, const DIM_STAT_REQ* pRequest)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: stat_req2 TCID %d has no DSP"}, [&](const CRequest& r) {
        // Takes a route of its own instead of Send, because this request may be put off behind
        // others.
        return pRequest != nullptr ? dimp_stat_req_to_dim2(r.NewCompound(CCompound::uSMALL_WORDS), *pRequest)
                                   : RefuseNull(r.m_uTcid, "stat_req2");
    });
}

int alarm_proc2(uint16_t uTcid, uint16_t uTransId, const DIM_ALARM* pAlarm)
{
    return CRequest::Run(uTcid, uTransId, {"DIM: alarm_proc2 TCID %d has no DSP"}, [&](const CRequest& r) {
        if (pAlarm == nullptr)
        {
            return RefuseNull(r.m_uTcid, "alarm_proc2");
        }
        CCompound message = r.NewCompound();
        // The four parts do not depend on one another: a refused channel state still lets the
        // pattern, the notification and the peer message go out.
        ConvertRegardless(message, pAlarm->channel_state, pAlarm->pattern_gen, pAlarm->voice_notify, pAlarm->p2p_msg);
        return message.Send();
    });
}

// Shared by the reset of one channel and that of all; the compound it is given already holds the
// destination.
int Reset(CCompound&& rMessage, const DIM_CHANNEL_RESET* pReset)
{
    if (pReset == nullptr)
    {
        return RefuseNull(rMessage.m_uTcid, "channel_reset2");
    }
    // The converter for the reset leaves out the channel state, so that is passed as a second
    // part. It follows only if the reset itself converts, and the send happens either way.
    ConvertParts(rMessage, pReset, pReset->channel_state);
    return rMessage.Send();
}

// Sends one message to each DSP, addressed to all its channels. The first failure ends the loop,
// and DSPs before it have been reset by then. This path does not go through CRequest::Run, so it
// takes the request lock itself.
int ResetAllChannels(uint16_t uTransId, const DIM_CHANNEL_RESET* pReset)
{
    CRequestLock lock;
    int nResult = DIM_OK;
    for (int nDsp = 0; nDsp < dim_mcb.m_stConfig.no_of_dsps && nResult == DIM_OK; ++nDsp)
    {
        SDsp* pDsp = dim_mcb.FindDsp(nDsp);
        if (pDsp == nullptr)
        {
            return DimRefuse(DIM_ERR_NO_DSP_INSTANCE, 3, "DIM:%d.* - channel_reset2 (broadcast),DSP instance NULL",
                             nDsp);
        }
        // A DSP that is not loaded yet, or that is a control processor, is passed over without an
        // error.
        if (dimp_dsp_downloaded(*pDsp) && !pDsp->IsControlProcessor())
        {
            nResult = Reset({*pDsp, uFIELD_ALL_CHANNELS, uTransId}, pReset);
        }
    }
    return nResult;
}

int channel_reset2(uint16_t uTcid, uint16_t uTransId, const DIM_CHANNEL_RESET* pReset)
{
    // The value for all channels belongs to no single one, so it is sorted out before a TCID is
    // looked up.
    if (uTcid == DIM_ALL_TCIDS)
    {
        return ResetAllChannels(uTransId, pReset);
    }
    return CRequest::Run(uTcid, uTransId, {"DIM: channel_reset2 TCID %d has no DSP"},
                         [&](const CRequest& r) { return Reset(r.NewCompound(), pReset); });
}

} // namespace

// Filled by position, so the order must match the members of the structure. Several entries have
// the same signature, such as dim_api_voice_mode2 and voice_config2; the compiler would accept
// them swapped, and callers would then send the wrong request.
const DIM_CHAN2_REQ_IF dim_chan2_req_if = {dim_register_if2,
                                           alloc_transaction2,
                                           free_transaction2,
                                           commit_transaction2,
                                           dim_api_open_channel2,
                                           dim_api_channel_config2,
                                           dim_api_close_channel2,
                                           dim_api_voice_mode2,
                                           voice_config2,
                                           dim_api_fax_relay_mode2,
                                           stat_req2,
                                           alarm_proc2,
                                           channel_reset2,
                                           RequestSmall<stAUTO_COT, DIM_AUTO_COT>,
                                           RequestSmall<stTONE, DIM_TONE_GEN>,
                                           RequestSmall<stCONNECT, DIM_CONN_REQ>,
                                           RequestSmall<stDIGITS, DIM_DIGIT_REQ>,
                                           idle_mode2,
                                           dim_api_gen_req2,
                                           call_prog_mode2};

} // namespace JxTech
