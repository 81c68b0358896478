#include "Dim/Messages/ChannelState.h"

#include "Dim/Core/Codecs.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Packets.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/SwitchOver.h"
#include "Dim/Core/Tcids.h"

namespace JxTech
{
namespace
{

using enum EChannelState;

constexpr uint16_t uACK_TIMEOUT_MS = 2000;

// The numbers of the protocol managers for data, none of which this kit has.
constexpr uint16_t uFIRST_DATA_PROTOCOL = 256;

void StartAckTimer(SChannel& rChannel, const char* pszWhat)
{
    if (rChannel.m_pDsp->IsOwnRoute())
    {
        rChannel.m_uAckTimerMs = uACK_TIMEOUT_MS;
        dim_mcb.m_bAckTimers = true;
        DimSpy(0, "DIM: %d:%d, Setting ack timer to %d for %s ch", rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber,
               uACK_TIMEOUT_MS, pszWhat);
    }
}

void StopAckTimer(SChannel& rChannel, const char* pszWhat)
{
    rChannel.m_uAckTimerMs = 0;
    DimSpy(0, "DIM: %d:%d, Turning off ack timer for %s ch", rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber, pszWhat);
}

bool HasProfiles(const SChannel& rChannel, const char* pszCaller)
{
    const uint16_t uEncap = rChannel.m_uEncap;
    return uEncap == DIM_ENCAP_RTP || uEncap == DIM_ENCAP_AAL2 ||
           DimRefuse(false, 3, "DIM: %d:%d, %s. Unsupported encap %d", rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber,
                     pszCaller, uEncap);
}

void pre_process_profile_define(SChannel& rChannel, const SMessageView& rst)
{
    const CProfileWords profiles(rst.m_words);
    const std::optional<DIM_VOICE_PROFILE> stRx = profiles.GetVoiceProfile(profiles.GetRxIndex());
    const std::optional<DIM_VOICE_PROFILE> stTx = profiles.GetVoiceProfile(profiles.GetTxIndex());
    if (!stRx || !stTx || !HasProfiles(rChannel, __func__))
    {
        return;
    }
    SChannelSetUp& rstSetUp = rChannel.m_stSetUp;
    if (rChannel.m_uEncap == DIM_ENCAP_RTP)
    {
        rstSetUp.m_stRx = *stRx;
        rstSetUp.m_stTx = *stTx;
    }
    for (size_t uIndex = 0; uIndex < rstSetUp.m_auProfile.size(); ++uIndex)
    {
        rstSetUp.m_auProfile[uIndex] = rst[uIndex];
    }
}

void pre_process_encode_config(SChannel& rChannel, const SMessageView& rst)
{
    SChannelSetUp& rstSetUp = rChannel.m_stSetUp;
    const CProfileWords profiles(rstSetUp.m_auProfile);
    std::optional<size_t> uIndex;
    if (rst[1] == 0 && HasBit(rst[0], 0) && HasProfiles(rChannel, __func__) && rst[3] < profiles.GetVoiceProfiles())
    {
        uIndex = rst[3];
        rstSetUp.m_stTx = rChannel.m_uEncap == DIM_ENCAP_RTP ? *profiles.GetVoiceProfile(rst[3]) : rstSetUp.m_stTx;
    }
    if (rst[1] == 1)
    {
        DIM_VOICE_PROFILE& rstTx = rstSetUp.m_stTx;
        if (HasBit(rst[0], 1))
        {
            rstTx.coding_type = rst[3];
            uIndex = profiles.Find([&](const DIM_VOICE_PROFILE& r) { return r.coding_type == rst[3]; });
        }
        rstTx.payload_type = HasBit(rst[0], 2) ? rst[4] : rstTx.payload_type;
    }
    if (uIndex)
    {
        rstSetUp.m_auProfile[1] = Low(profiles.GetRxIndex() << 8 | *uIndex);
    }
}

void pre_process_tdm_config(SChannel& rChannel, const SMessageView& rst)
{
    SChannelSetUp& rstSetUp = rChannel.m_stSetUp;
    rstSetUp.m_uRxTimeslot = HasBit(rst[0], 0) ? rst[1] : rstSetUp.m_uRxTimeslot;
    rstSetUp.m_uTxTimeslot = HasBit(rst[0], 1) ? rst[2] : rstSetUp.m_uTxTimeslot;
    if (HasBit(rst[0], 2))
    {
        rstSetUp.m_uCompanding = rst[3];
    }
    else if (rstSetUp.m_uCompanding == SChannelSetUp::uNO_COMPANDING)
    {
        rstSetUp.m_uCompanding = rChannel.m_pDsp->m_auConfig.value_or(DIM_HW_CONFIG())[5];
    }
}

void SelectEncapsulation(SChannel& rChannel, uint16_t uDspCode)
{
    struct SEncap
    {
        uint16_t m_uDspCode;
        uint16_t m_uEncap;
        uint16_t m_uHeader;
    };
    constexpr SEncap astENCAPS[] = {
        {3, DIM_ENCAP_RTP, 12}, {4, DIM_ENCAP_AAL2, 3}, {6, DIM_ENCAP_AAL1, 0}, {99, DIM_ENCAP_UDP, 0}};

    const SEncap* pstEncap = std::ranges::find(astENCAPS, uDspCode, &SEncap::m_uDspCode);
    if (pstEncap == std::end(astENCAPS))
    {
        gg_fatal_error(GG_ERR_INTERNAL, "Bad encap");
    }
    const EProtocolManager eProtocol = dim_query_prot_mgr_if(pstEncap->m_uEncap);
    rChannel.m_uEncap = pstEncap->m_uEncap;
    rChannel.m_uNetworkHeader = pstEncap->m_uHeader;
    rChannel.m_eProtocol = rChannel.m_pDsp->IsOwnRoute() ? eProtocol : EProtocolManager::eIDLE;
    if (pstEncap->m_uEncap == DIM_ENCAP_AAL1)
    {
        rChannel.m_stSetUp.m_stRx = rChannel.m_stSetUp.m_stTx = {.coding_type = uCODING_G711_MULAW, .vif = 376};
    }
}

void pre_process_encap_config(SChannel& rChannel, const SMessageView& rst)
{
    SChannelSetUp& rstSetUp = rChannel.m_stSetUp;
    if (HasBit(rst[0], 0))
    {
        SelectEncapsulation(rChannel, rst[1]);
    }
    if (rChannel.m_uEncap == DIM_ENCAP_AAL1)
    {
        rstSetUp.m_stTx.vif = HasBit(rst[0], 1) ? Low(8 * rst[2]) : rstSetUp.m_stTx.vif;
        rstSetUp.m_stTx.coding_type = HasBit(rst[0], 2) ? rst[3] : rstSetUp.m_stTx.coding_type;
        rstSetUp.m_stRx = rstSetUp.m_stTx;
    }
    if (rChannel.m_uEncap == DIM_ENCAP_RTP && HasBit(rst[0], 6))
    {
        rstSetUp.m_uRtpOptions = static_cast<uint8_t>(rst[6]);
    }
}

void PreProcess(SChannel& rChannel, const SMessageView& rst)
{
    CKitLock lock;
    switch (rst.m_uId)
    {
    case eMSG_OPEN_CHANNEL2:
        StartAckTimer(rChannel, "open");
        [[fallthrough]];
    case eMSG_DSIG_OPEN_CHANNEL:
        return dimp_force_power_manage_check(*rChannel.m_pDsp);
    case eMSG_CLOSE_CHANNEL2:
        return StartAckTimer(rChannel, "close");
    case eMSG_PROFILE_DEFINE:
        return pre_process_profile_define(rChannel, rst);
    case eMSG_ENCODE_CONFIG:
        return pre_process_encode_config(rChannel, rst);
    case eMSG_TDM_CONFIG:
        return pre_process_tdm_config(rChannel, rst);
    case eMSG_ENCAP_CONFIG:
        return pre_process_encap_config(rChannel, rst);
    case eMSG_FLOW_CTRL_CONFIG:
        rChannel.m_stSetUp.m_bFlowControlToDsp |= rst[0] == 1;
    }
}

void EnterClearData(SChannel& rChannel)
{
    constexpr const char* apszMODES[] = {"Hdr proc", "Hdr pass", "Hdr none"};

    const uint16_t uMode = rChannel.m_uClearDataHeaderMode;
    rChannel.m_eProtocol = dim_query_prot_mgr_if(uFIRST_DATA_PROTOCOL + uMode);
    DimSpy(2, "DIM: %d:%d, Clear data (%s) protocol mgr initialized", rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber,
           apszMODES[uMode]);
}

void Enter(SChannel& rChannel, EChannelState eState)
{
    SDsp& rDsp = *rChannel.m_pDsp;
    if (rChannel.m_eState.exchange(eState) == eAUDIO && (eState == eIDLE || eState == eCLOSING))
    {
        dimp_dsp_flush_pktq(rChannel);
    }
    if (eState == eOPENING && rDsp.IsOwnRoute())
    {
        rDsp.m_pLayout.load()->dim_lo_mgr_reset(rChannel.m_uNumber, uCLASS_PACKETS);
        dimp_swo_init_state(rChannel);
    }
    else if (eState == eCLOSING)
    {
        dimp_update_poll_info(rChannel, eMSG_IDLE_MODE);
        dimp_swo_clean_state(rChannel);
    }
    else if (eState == eCLEAR_DATA)
    {
        EnterClearData(rChannel);
    }
    else if (eState == eAUDIO)
    {
        rChannel.m_eProtocol = dim_query_prot_mgr_if(uFIRST_DATA_PROTOCOL);
    }
}

// True when the time has just run out.
bool CountDownAck(SChannel& rChannel, uint16_t uElapsedMs)
{
    CKitLock lock;
    if (rChannel.m_uAckTimerMs > uElapsedMs)
    {
        rChannel.m_uAckTimerMs -= uElapsedMs;
        dim_mcb.m_bAckTimers = true;
        return false;
    }
    return std::exchange(rChannel.m_uAckTimerMs, 0) != 0;
}

} // namespace

void dimp_pre_process_ctl_msg_to_dsp(SChannel& rChannel, const SMessageView& rstMessage)
{
    rstMessage.ForEachPart([&](const SMessageView& rstPart) {
        PreProcess(rChannel, rstPart);
        dimp_update_poll_info(rChannel, rstPart.m_uId);
    });
}

void FollowWrittenMessage(SChannel& rChannel, uint16_t uMessageId)
{
    constexpr std::pair<uint16_t, EChannelState> astMODES[] = {{eMSG_OPEN_CHANNEL2, eOPENING},
                                                               {eMSG_CLOSE_CHANNEL2, eCLOSING},
                                                               {eMSG_IDLE_MODE, eIDLE},
                                                               {eMSG_VOICE_MODE2, eVOICE},
                                                               {eMSG_DTMF_MODE2, eDIGIT},
                                                               {eMSG_FAX_RELAY_MODE2, eFAX_RELAY},
                                                               {eMSG_MODEM_RELAY_MODE, eMODEM_RELAY},
                                                               {eMSG_CLEAR_DATA_MODE2, eCLEAR_DATA},
                                                               {eMSG_BERT_MODE, eBERT},
                                                               {eMSG_AUDIO_MODE2, eAUDIO}};

    for (const auto& [uId, eState] : astMODES)
    {
        if (uId == uMessageId)
        {
            Enter(rChannel, eState);
        }
    }
    if (uMessageId == eMSG_DATA_MODEM_MODE)
    {
        DimSpy(3, "DIM: %d:%d, Modem termination like dsp mode (%d) used while not in modemterm state",
               rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber, uMessageId);
    }
    if (uMessageId == eMSG_FAX_MODEM_MODE2)
    {
        DimSpy(3, "DIM: %d:%d, Modem termination like dsp mode (%d) used while not in modemterm state (in state 0x%X)",
               rChannel.m_pDsp->m_uNumber, rChannel.m_uNumber, uMessageId,
               static_cast<unsigned>(rChannel.m_eState.load()));
    }
}

void FollowOpened(SChannel& rChannel)
{
    CKitLock lock;
    StopAckTimer(rChannel, "open");
    if (rChannel.m_eState == eOPENING)
    {
        rChannel.m_eState = eIDLE;
    }
}

void FollowClosed(SChannel& rChannel)
{
    CKitLock lock;
    if (rChannel.m_eState == eCLOSING)
    {
        rChannel.m_eState = eCLOSED;
    }

    // The next call may have been asked for already; then timer, protocol and keys are its own.
    if (rChannel.m_bOpenRequested)
    {
        return;
    }
    StopAckTimer(rChannel, "close");
    if (const uint16_t uTcid = rChannel.m_uTcid; uTcid != DIM_NO_TCID && rChannel.m_eState == eCLOSED)
    {
        rChannel.m_uNetworkHeader = 0;
        rChannel.m_eProtocol = EProtocolManager::eIDLE;
        rChannel.m_stSetUp.m_bFlowControlToDsp = false;
        ClearSecurity(dim_mcb.m_tcids[uTcid]);
    }
}

bool AwaitsOpening(const SChannel& rChannel)
{
    CKitLock lock;
    return rChannel.m_bOpenRequested && rChannel.m_uAckTimerMs != 0;
}

void dim_general_ack_timer(uint16_t uElapsedMs)
{
    if (!dim_mcb.m_bAckTimers.exchange(false))
    {
        return;
    }
    for (const SDsp& rDsp : dim_mcb.m_dsps)
    {
        for (SChannel& rChannel : rDsp.GetChannels())
        {
            const EChannelState eState = rChannel.m_eState;
            if (CountDownAck(rChannel, uElapsedMs) && (eState == eOPENING || eState == eCLOSING))
            {
                DimSpy(4, "DIM: %d:%d, Timed out waiting for ack in state %d", rDsp.m_uNumber, rChannel.m_uNumber,
                       static_cast<int>(eState));
                dimp_clean_channel(rChannel, nFAILURE_NO_ACKNOWLEDGEMENT);
            }
        }
    }
    if (!dim_mcb.m_bAckTimers)
    {
        DimSpy(0, "DIM: Turning OFF ack timer polling");
    }
}

} // namespace JxTech
