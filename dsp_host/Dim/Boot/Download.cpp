#include "Dim/Boot/Download.h"

#include "Dim/Boot/BootLoader.h"
#include "Dim/Boot/Layout.h"
#include "Dim/Boot/Version.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/UnitMessages.h"
#include "Dim/Messages/Send.h"

namespace JxTech
{
namespace
{

using enum EDownloadState;

constexpr uint16_t uDOWNLOAD_POLL_MS = 2;
constexpr size_t uCOMPANDING_WORD = 5;
constexpr uint16_t uMAX_COMPANDING = 2;

// A control processor gets and sends two words, the image, and two values that only a host of 32 bits could use.
constexpr size_t uREMOTE_HEADER_WORDS = 8;

bool Append(SDownloadRequest*& rpList, const SDownloadRequest& rstRequest)
{
    SDownloadRequest** ppEnd = &rpList;
    while (*ppEnd != nullptr)
    {
        ppEnd = &(*ppEnd)->m_pNext;
    }
    *ppEnd = GgNew(rstRequest).release();
    return *ppEnd != nullptr;
}

CGgPtr<SDownloadRequest> TakeFirst(SDownloadRequest*& rpList)
{
    CGgPtr<SDownloadRequest> spFirst(rpList);
    if (spFirst != nullptr)
    {
        rpList = std::exchange(spFirst->m_pNext, nullptr);
    }
    return spFirst;
}

bool IsDownloading(const SDsp& rDsp)
{
    return rDsp.m_eState == EDspState::eDOWNLOADING;
}

void Answer(const SDownloadRequest& rstRequest)
{
    if (rstRequest.m_pfnDone != nullptr)
    {
        rstRequest.m_pfnDone(rstRequest.m_uDsp, rstRequest.m_uImageId, rstRequest.m_pUser);
    }
}

void CloseChannels(const SDsp& rDsp)
{
    for (SChannel& rChannel : rDsp.m_allChannels)
    {
        rChannel.m_eState = EChannelState::eCLOSED;
    }
}

void Store(SDsp& rDsp, const SDownloadRequest& rstRequest)
{
    CKitLock lock;
    rDsp.m_stDownload = {.m_stRequest = rstRequest, .m_pWaiting = rDsp.m_stDownload.m_pWaiting};
    rDsp.m_uImageId = rstRequest.m_uImageId;
    rDsp.m_auConfig = rstRequest.m_auConfig;
}

void ReplayWaiting(SDsp& rDsp)
{
    while (const CGgPtr<SDownloadRequest> spRequest = TakeFirst(rDsp.m_stDownload.m_pWaiting))
    {
        dimp_iumsg_send({*spRequest});
    }
}

bool dimp_send_download_request(const SDsp& rDsp)
{
    const SDownloadRequest& rst = rDsp.m_stDownload.m_stRequest;
    std::array<uint16_t, uREMOTE_HEADER_WORDS + std::tuple_size_v<DIM_HW_CONFIG>> auPayload{
        rst.m_uChannels, 0, High(rst.m_uImageId), Low(rst.m_uImageId)};
    std::ranges::copy(rst.m_auConfig, &auPayload[uREMOTE_HEADER_WORDS]);

    const int nResult =
        dimp_ctlmsg_to_dim(dimp_build_rura_msg(rDsp.GetAddress(), 0, eMSG_DOWNLOAD_REQUEST, auPayload, "wwdddw*"));
    if (nResult == DIM_ERR_NO_BUFFER)
    {
        DimSpy(4, "DIM: %d:*, dimp_send_download_request: run out of buffers!", rDsp.m_uNumber);
    }
    return nResult == DIM_OK;
}

void dimp_send_download_result(const SDsp& rDsp)
{
    constexpr size_t uMAX_VERSION = 100;

    std::array<uint16_t, 60> auPayload{0, 0, High(rDsp.m_uImageId), Low(rDsp.m_uImageId)};
    {
        CKitLock lock;
        std::copy_n(rDsp.m_szVersion.data(), uMAX_VERSION, reinterpret_cast<char*>(&auPayload[uREMOTE_HEADER_WORDS]));
    }
    dimp_ctlmsg_to_mdim(dimp_build_rura_msg(rDsp.GetAddress(), 0, eMSG_DOWNLOAD_RESULT, auPayload, "wwdddB*"));
}

// It has nothing to load.
void AnswerForThisProcessor(SDsp& rDsp, const SDownloadRequest& rstRequest)
{
    Store(rDsp, rstRequest);
    SetVersionText(rDsp, "RURA Control Processor, Vorn, Built with the host");
    dimp_send_download_result(rDsp);
}

bool HasRunningParent(const SDsp& rDsp)
{
    const uint16_t uParent = rDsp.m_pNode->parent;
    const SDsp* pParent = dim_mcb.FindDsp(uParent);
    if (uParent == DIM_NO_PROC || rDsp.IsThisProcessor() ||
        (pParent != nullptr && (pParent->IsThisProcessor() || pParent->m_eState == EDspState::eNORMAL)))
    {
        return true;
    }
    if (dim_mcb.m_uLocalProcessor != DIM_NO_PROC)
    {
        gg_fatal_error(GG_ERR_INTERNAL, "Parent DSP not valid on SDIM");
    }
    return false;
}

// Answers 0 or why the request is refused.
int Check(SDsp& rDsp, SDownloadRequest& rstRequest)
{
    const int nDsp = rDsp.m_uNumber;
    if (rDsp.m_bResetDeferred && dim_mcb.HasOption(DIM_OPT_NO_RESET))
    {
        return DimRefuse(nFAILURE_NOT_SERVED, 3, "DIM: %d:*, DSP blocked", nDsp);
    }
    if (std::exchange(rDsp.m_bResetDeferred, false))
    {
        DimSpy(3, "DIM: %d:*, Clearing DSP blocked flag...", nDsp);
    }
    if (!HasRunningParent(rDsp))
    {
        return nFAILURE_BAD_PARENT;
    }
    if (const uint16_t uMax = Low(rDsp.m_allChannels.size()); rstRequest.m_uChannels > uMax)
    {
        DimSpy(3, "DIM: %d:*, Download requested %d channels, max is %d will use %d", nDsp, rstRequest.m_uChannels,
               uMax, uMax);
        rstRequest.m_uChannels = uMax;
    }
    if (rstRequest.m_auConfig[uCOMPANDING_WORD] > uMAX_COMPANDING)
    {
        return DimRefuse(nFAILURE_BAD_COMPANDING, 3, "DIM: %d:*, Dnld. hw_config companding(%d) > max(%d)", nDsp,
                         rstRequest.m_auConfig[uCOMPANDING_WORD], uMAX_COMPANDING);
    }
    return 0;
}

bool StartDsp(SDsp& rDsp)
{
    const int nDsp = rDsp.m_uNumber;
    rDsp.m_eState = EDspState::eDOWNLOADING;
    rDsp.m_uChannels = rDsp.m_stDownload.m_stRequest.m_uChannels;
    if (!rDsp.IsOwnRoute())
    {
        return dimp_send_download_request(rDsp) ||
               DimRefuse(false, 4, "DIM: %d:*, Download: dimp_send_download_request() failed!", nDsp);
    }
    if (!dimp_find_and_init_lo_mgr(rDsp))
    {
        return DimRefuse(false, 4, "DIM: %d:*, Download: Cannot init the DSP layout manager!", nDsp);
    }
    if (!HasBootLoader(rDsp))
    {
        return DimRefuse(false, 4, "DIM: %d:*, Download: Unsupported DSP type = %d!", nDsp,
                         static_cast<int>(rDsp.GetType()));
    }
    dimp_dsp_set_poll_period(rDsp, uDOWNLOAD_POLL_MS);
    dim_mcb.m_bDownloading = true;
    dimp_c549_download_dsp_image(rDsp);
    return true;
}

bool StartControlProcessor(SDsp& rDsp)
{
    if (!dimp_find_and_init_lo_mgr(rDsp))
    {
        return DimRefuse(false, 4, "DIM: %d:*, Download: Can not init the CP layout manager!", rDsp.m_uNumber);
    }
    rDsp.m_eState = EDspState::eNORMAL;
    return dimp_send_download_request(rDsp) ||
           DimRefuse(false, 4, "DIM: %d:*, Download: Can not send CP download request!", rDsp.m_uNumber);
}

void Start(SDsp& rDsp, SDownloadRequest& rstRequest)
{
    if (const int nReason = Check(rDsp, rstRequest))
    {
        return ReportDspFailure(rDsp.m_uNumber, nReason);
    }
    if (IsDownloading(rDsp) || rDsp.m_uImageId == rstRequest.m_uImageId)
    {
        // Another request for it went first.
        return dimp_proc_download_request(rstRequest);
    }
    CloseChannels(rDsp);
    Store(rDsp, rstRequest);
    Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, dim_download_dsp_image() image=%d  ", rDsp.m_uNumber, rstRequest.m_uImageId);
    if (rDsp.IsControlProcessor() && !StartControlProcessor(rDsp))
    {
        ReportDspFailure(rDsp.m_uNumber, nFAILURE_NOT_SERVED);
    }
    else if (!rDsp.IsControlProcessor() && !StartDsp(rDsp))
    {
        dimp_process_dnld_failure(rDsp, nFAILURE_NOT_SERVED);
    }
}

bool IsWaitingFor(const SDsp& rDsp, EDownloadState eState, const char* pszMessage)
{
    if (IsDownloading(rDsp) && rDsp.m_stDownload.m_eState == eState)
    {
        return true;
    }
    Xspy(SPY_DIM_DNLD, 4, "DIM: %d - MGB_DM_%s recvd while dsp not in right dnld state", rDsp.m_uNumber, pszMessage);
    return false;
}

// Words 20 and 21 are for DSPs with several cores, none of which has this boot loader.
void dimp_send_hw_cfg_msg(SDsp& rDsp)
{
    DIM_HW_CONFIG auConfig = rDsp.m_stDownload.m_stRequest.m_auConfig;
    auConfig[20] = auConfig[21] = 0;
    auConfig[25] = dim_mcb.HasOption(DIM_OPT_CLEAR_HW_WORD_25) ? 0 : auConfig[25];
    WriteMessageAtOnce(rDsp, eMSG_HW_CONFIG, auConfig);
}

void Finish(SDsp& rDsp, EDspState eState)
{
    if (!rDsp.IsControlProcessor())
    {
        CloseChannels(rDsp);
    }
    rDsp.m_stStatus = {};
    rDsp.m_eState = eState;
    dimp_download_goto(rDsp, eDNLD_IDLE);
}

} // namespace

void dimp_proc_download_request(const SDownloadRequest& rstRequest)
{
    SDsp* const pDsp = dim_mcb.FindDsp(rstRequest.m_uDsp);
    if (pDsp == nullptr)
    {
        return;
    }
    SDsp& rDsp = *pDsp;
    const bool bDownloading = IsDownloading(rDsp);
    if (!HasRunningParent(rDsp))
    {
        ReportDspFailure(rDsp.m_uNumber, nFAILURE_BAD_PARENT);
    }
    else if (rDsp.IsThisProcessor())
    {
        AnswerForThisProcessor(rDsp, rstRequest);
    }
    else if (!bDownloading && rDsp.m_uImageId == rstRequest.m_uImageId)
    {
        Answer(rstRequest);
    }
    else if (!Append(bDownloading ? rDsp.m_stDownload.m_pWaiting : dim_mcb.m_pDownloads, rstRequest))
    {
        DimSpy(4, "DIM: %d:*, Download Request dropped due to lack of buffer!", rDsp.m_uNumber);
        ReportDspFailure(rDsp.m_uNumber, nFAILURE_NOT_SERVED);
    }
    else if (!bDownloading && !rDsp.IsControlProcessor())
    {
        CloseChannels(rDsp);
        rDsp.m_eState = EDspState::eUNCONFIGURED;
        rDsp.m_uImageId = SDsp::uNO_IMAGE;
    }
}

void dimp_process_dnld_list()
{
    while (dim_mcb.m_pDownloads != nullptr &&
           std::ranges::count_if(dim_mcb.m_dsps, IsDownloading) < dim_mcb.m_stConfig.max_dnlds)
    {
        const CGgPtr<SDownloadRequest> spRequest = TakeFirst(dim_mcb.m_pDownloads);
        Start(*dim_mcb.FindDsp(spRequest->m_uDsp), *spRequest);
    }
}

bool dimp_check_download()
{
    bool bAny = false;
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        if (IsDownloading(rDsp) && rDsp.IsOwnRoute() && HasBootLoader(rDsp))
        {
            bAny = true;
            dimp_c549_downloader(rDsp);
        }
    }
    return bAny;
}

bool dimp_check_dnld_state(const SDsp& rDsp)
{
    const EDownloadState eState = rDsp.m_stDownload.m_eState;
    return IsDownloading(rDsp) && (eState == eWAIT_RESTART_IND || eState == eWAIT_READY_IND);
}

// The error indication is how a DSP refuses its hardware configuration.
bool dimp_check_msg_dnld_state(const SDsp& rDsp, uint16_t uMessageId)
{
    constexpr uint16_t auIDS[] = {eMSG_REQ_MEM_READ,
                                  eMSG_READY_INDICATION,
                                  eMSG_WARM_BOOT_READY,
                                  eMSG_ALARM_INDICATION,
                                  eMSG_DEBUG_INFO,
                                  eMSG_RESTART_INDICATION,
                                  eMSG_ERROR_INDICATION,
                                  eMSG_GENERAL_ACK,
                                  eMSG_MSG_ERROR,
                                  eMSG_BOOT_CFG_ACK,
                                  1044,
                                  eMSG_SYS_CHKSUM};
    return dimp_check_dnld_state(rDsp) && std::ranges::count(auIDS, uMessageId) != 0;
}

void dimp_proc_restart_indication(SDsp& rDsp, const SMessageView& rstMessage)
{
    if (!IsWaitingFor(rDsp, eWAIT_RESTART_IND, "RESTART_INDICATION"))
    {
        return;
    }
    SInfoPage stInfo;
    std::copy_n(rstMessage.m_words.begin(), std::min(rstMessage.m_words.size(), stInfo.m_auWords.size()),
                stInfo.m_auWords.begin());
    SetFirmwareInfo(rDsp, stInfo);
    dimp_send_hw_cfg_msg(rDsp);
    dimp_download_goto(rDsp, eWAIT_READY_IND);
}

void dimp_proc_ready_ind(SDsp& rDsp)
{
    if (!IsWaitingFor(rDsp, eWAIT_READY_IND, "READY_INDICATION"))
    {
        return;
    }
    Finish(rDsp, dim_mcb.HasOption(DIM_OPT_DIAG_MODE) ? EDspState::eDIAG_MODE : EDspState::eNORMAL);
    dimp_dsp_set_poll_period(rDsp, GetRestingPollPeriod());
    if (dim_mcb.m_uLocalProcessor == DIM_NO_PROC)
    {
        Answer(rDsp.m_stDownload.m_stRequest);
    }
    else
    {
        dimp_send_download_result(rDsp);
    }
    ReplayWaiting(rDsp);
}

void dimp_proc_error_ind(SDsp& rDsp)
{
    dimp_display_dsp_alarm(rDsp.m_uNumber, "DIM ERROR: Bad hardware cfg (No ready indication)");
    dimp_process_dnld_failure(rDsp, nFAILURE_BAD_HW_CONFIG);
}

void dimp_proc_download_result(SDsp& rDsp, const SMessageView& rstMessage)
{
    const int nResult = static_cast<int16_t>(rstMessage[1]);
    Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, Received DOWNLOAD RESPONSE message from RDIM result=%d", rDsp.m_uNumber, nResult);

    // A DSP that the kit boots itself has no business sending this.
    if (IsServedByKit(rDsp))
    {
        ++rDsp.m_stCounters.from_dsp_msgs_dropped;
        return;
    }
    if (nResult != 0)
    {
        return dimp_process_dnld_failure(rDsp, nResult);
    }
    const std::span<const uint8_t> text = rstMessage.GetByteTail();
    SetVersionText(rDsp, {reinterpret_cast<const char*>(text.data()), text.size()});
    Finish(rDsp, EDspState::eNORMAL);
    Answer(rDsp.m_stDownload.m_stRequest);
    ReplayWaiting(rDsp);
}

void ForgetDownload(SDsp& rDsp)
{
    if (rDsp.m_stDownload.m_pImage != nullptr)
    {
        dim_mcb.m_pHost->image_close(rDsp.m_stDownload.m_pImage);
    }
    while (TakeFirst(rDsp.m_stDownload.m_pWaiting) != nullptr)
    {
    }
    CKitLock lock;
    rDsp.m_stDownload = {};
    rDsp.m_uImageId = SDsp::uNO_IMAGE;
    rDsp.m_auConfig.reset();
}

} // namespace JxTech
