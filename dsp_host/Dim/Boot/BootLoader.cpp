#include "Dim/Boot/BootLoader.h"

#include "Dim/Boot/Layout.h"
#include "Dim/Core/Failure.h"

namespace JxTech
{
namespace
{

using enum EDownloadState;
using enum EDimProcType;

// Byte offsets in the boot area. All below the status takes the boot loader, and then each block.
constexpr uint32_t uBOOT_PARAMETERS = 0xFDA;
constexpr uint32_t uCLOCK_MULTIPLIER = 0xFFC;
constexpr uint32_t uBOOT_STATUS = 0xFFE;
constexpr size_t uBLOCK_SIZE = uBOOT_STATUS;

constexpr uint32_t uBOOT_LOADER_IMAGE = 0xBABEFACE;
constexpr uint32_t uFIRST_STAGE_IMAGE = 0xDEADFEED;

enum EBootStatus : uint16_t
{
    eSTATUS_SERVED,
    eSTATUS_FIRST_BLOCK,
    eSTATUS_NEXT_BLOCK,
    eSTATUS_LOADER_RUNS = 4,
    eSTATUS_CONFIGURED
};

uint16_t dimp_get_boot_status(const SDsp& rDsp)
{
    uint16_t uStatus = eSTATUS_SERVED;
    rDsp.m_pLayout.load()->dim_lo_mgr_read_dsp_mem(GetBootBase(rDsp) + uBOOT_STATUS, {&uStatus, 1});
    return uStatus;
}

void CloseImage(SDsp& rDsp)
{
    if (SImageAccess* pImage = std::exchange(rDsp.m_stDownload.m_pImage, nullptr))
    {
        dim_mcb.m_pHost->image_close(pImage);
    }
}

void Release(const SDsp& rDsp)
{
    CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_release, rDsp.m_pHandle);
}

// Answers 0 or why it failed.
int WriteBootImage(SDsp& rDsp, uint32_t uImageId, uint32_t uOffset)
{
    SImageAccess*& rpImage = rDsp.m_stDownload.m_pImage;
    if (rpImage != nullptr)
    {
        return nFAILURE_IMAGE_STILL_OPEN;
    }
    rpImage = dim_mcb.m_pHost->image_open(uImageId);
    if (rpImage == nullptr)
    {
        return nFAILURE_NO_BOOT_IMAGE;
    }
    const std::span<const uint8_t> code = dim_mcb.m_pHost->image_read(rpImage, uBLOCK_SIZE + 1);
    const int nReason = code.empty() || code.size() > uBLOCK_SIZE ? nFAILURE_BAD_BOOT_IMAGE
                        : WriteDspBytes(rDsp, uOffset, code)      ? 0
                                                                  : nFAILURE_WRITE;
    CloseImage(rDsp);
    return nReason;
}

int WriteBootCode(SDsp& rDsp)
{
    const EDimProcType eType = rDsp.GetType();
    if (eType == eHERC || eType == eORION)
    {
        if (const int nReason = WriteBootImage(rDsp, uFIRST_STAGE_IMAGE, eType == eHERC ? 0xF00 : 0x3F00))
        {
            return nReason;
        }
    }
    if (eType == eC5402 || eType == eC5409)
    {
        Release(rDsp);
    }
    return WriteBootImage(rDsp, uBOOT_LOADER_IMAGE, GetBootBase(rDsp));
}

bool WriteBootParameters(SDsp& rDsp)
{
    DIM_BOOT_PARAMS stParams;
    const auto pfnAsk = rDsp.m_pHardware->hw_boot_params;
    const uint32_t uCount = pfnAsk != nullptr ? pfnAsk(rDsp.m_pHandle, stParams) : 0;
    if (uCount > stParams.words.size())
    {
        return DimRefuse(false, 4, "Error: num_params %u is bigger than the max %zu", uCount, stParams.words.size());
    }
    WriteDspWords(rDsp, GetBootBase(rDsp) + uBOOT_PARAMETERS, std::span(stParams.words).first(uCount));
    return true;
}

void StartBootLoader(SDsp& rDsp)
{
    CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_reset, rDsp.m_pHandle);
    Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, Halted; Copying boot code into DPR", rDsp.m_uNumber);
    if (const int nReason = WriteBootCode(rDsp))
    {
        dimp_process_dnld_failure(rDsp, nReason);
        return;
    }
    if (rDsp.GetType() == eC5510 && !WriteBootParameters(rDsp))
    {
        return;
    }
    WriteDspWords(rDsp, GetBootBase(rDsp) + uCLOCK_MULTIPLIER, Words(rDsp.m_stDownload.m_stRequest.m_auConfig[0]));
    dimp_set_boot_status(rDsp, eSTATUS_SERVED);

    // Two types run already and wait for an entry point; one needs a jump at its reset vector.
    if (rDsp.GetType() == eC5402 || rDsp.GetType() == eC5409)
    {
        WriteDspWords(rDsp, 0xFE, Words(0x1000));
    }
    else
    {
        if (rDsp.GetType() == eC5410)
        {
            WriteDspWords(rDsp, 0x4000, Words(0xF073, 0x1000));
        }
        Release(rDsp);
    }
    dimp_download_goto(rDsp, eBOOTLOAD_COMPLETE);
}

// A block that is not full is the last.
void FeedBlock(SDsp& rDsp)
{
    SDownload& rst = rDsp.m_stDownload;
    if (rst.m_pImage == nullptr && (rst.m_pImage = dim_mcb.m_pHost->image_open(rDsp.m_uImageId)) == nullptr)
    {
        Xspy(SPY_DIM_DNLD, 4, "DIM: %d:CANNOT OPEN DSP IMAGE!", rDsp.m_uNumber);
        dimp_process_dnld_failure(rDsp, nFAILURE_NO_IMAGE);
        return;
    }
    const std::span<const uint8_t> block = dim_mcb.m_pHost->image_read(rst.m_pImage, uBLOCK_SIZE);
    if (!WriteDspBytes(rDsp, GetBootBase(rDsp), block))
    {
        dimp_process_dnld_failure(rDsp, nFAILURE_WRITE);
        return;
    }
    if (!block.empty())
    {
        dimp_set_boot_status(rDsp, eSTATUS_SERVED);
    }
    if (block.size() != uBLOCK_SIZE)
    {
        CloseImage(rDsp);
    }
    dimp_download_goto(rDsp, block.size() == uBLOCK_SIZE ? eDNLD_CORE_PKT : eWAIT_CORE_COMPLETE);
}

void Serve(SDsp& rDsp, EDownloadState eNext)
{
    dimp_set_boot_status(rDsp, eSTATUS_SERVED);
    dimp_download_goto(rDsp, eNext);
}

// False when the DSP is not ready for the step.
bool TakeStep(SDsp& rDsp, EDownloadState eState, uint16_t uStatus)
{
    if (eState == eBOOTLOAD_COMPLETE && uStatus == eSTATUS_LOADER_RUNS)
    {
        Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, BOOTLOAD COMPLETE", rDsp.m_uNumber);
        Serve(rDsp, eDNLD_CORE_PKT);
    }
    else if (eState == eDNLD_CORE_PKT && (uStatus == eSTATUS_FIRST_BLOCK || uStatus == eSTATUS_NEXT_BLOCK))
    {
        FeedBlock(rDsp);
    }
    else if (eState == eWAIT_CORE_COMPLETE && uStatus == eSTATUS_NEXT_BLOCK)
    {
        Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, Core Download complete!", rDsp.m_uNumber);
        Serve(rDsp, eWAIT_CONFIG);
    }
    else if (eState == eWAIT_CONFIG && uStatus == eSTATUS_CONFIGURED)
    {
        Xspy(SPY_DIM_DNLD, 2, "DIM: %d:*, CONFIG has been received!", rDsp.m_uNumber);
        if (!dimp_hpi_startup(rDsp))
        {
            gg_fatal_error(GG_ERR_INTERNAL, "HPI initialization failed.");
        }
        Serve(rDsp, eWAIT_RESTART_IND);
    }
    else
    {
        return false;
    }
    return true;
}

void CountPoll(SDsp& rDsp)
{
    constexpr const char* apszNAMES[] = {"DNLD_IDLE",          "INIT_DNLD",   "BOOTLOAD_COMPLETE", "DNLD_CORE_PKT",
                                         "WAIT_CORE_COMPLETE", "WAIT_CONFIG", "WAIT_RESTART_IND",  "WAIT_READY_IND"};

    SDownload& rst = rDsp.m_stDownload;
    const size_t uState = static_cast<size_t>(rst.m_eState);
    const uint32_t uLimit = rst.m_eState == eBOOTLOAD_COMPLETE ? 2000 : 1000;
    ++rDsp.state_poll_counts[uState];
    if (++rst.m_uPolls > uLimit && !dim_mcb.HasOption(DIM_OPT_DNLD_TIMEOUT_DISABLE))
    {
        Xspy(SPY_DIM_DNLD, 5, "DIM: %d:*, State Timeout Error (State = %s)", rDsp.m_uNumber, apszNAMES[uState]);
        dimp_process_dnld_failure(rDsp, nFAILURE_TIMEOUT);
    }
}

} // namespace

bool HasBootLoader(const SDsp& rDsp)
{
    constexpr EDimProcType aeTYPES[] = {eC549, eC5402, eC5410, eHERC, eC5409, eORION, eC5510, eDSP_ON_HOST};
    return std::ranges::count(aeTYPES, rDsp.GetType()) != 0;
}

void dimp_c549_download_dsp_image(SDsp& rDsp)
{
    const bool bLoadedByEmulator =
        dim_mcb.HasOption(DIM_OPT_DNLD_EMULATOR) && dim_mcb.HasOption(DIM_OPT_DNLD_TIMEOUT_DISABLE);
    if (rDsp.GetType() == eDSP_ON_HOST)
    {
        Serve(rDsp, eWAIT_CONFIG);
        Release(rDsp);
    }
    else if (bLoadedByEmulator)
    {
        Serve(rDsp, eWAIT_CONFIG);
    }
    else
    {
        dimp_download_goto(rDsp, eINIT_DNLD);
    }
}

void dimp_c549_downloader(SDsp& rDsp)
{
    switch (const EDownloadState eState = rDsp.m_stDownload.m_eState)
    {
    case eDNLD_IDLE:
        gg_fatal_error(773, "Download state corrupted!");
    case eDNLD_FAILED:
        return ReportDspFailure(rDsp.m_uNumber, nFAILURE_DOWNLOAD);
    case eINIT_DNLD:
        return StartBootLoader(rDsp);
    case eWAIT_RESTART_IND:
    case eWAIT_READY_IND:
        return CountPoll(rDsp);
    default:
        if (!TakeStep(rDsp, eState, dimp_get_boot_status(rDsp)))
        {
            CountPoll(rDsp);
        }
    }
}

void dimp_download_goto(SDsp& rDsp, EDownloadState eState)
{
    rDsp.m_stDownload.m_eState = eState;
    rDsp.m_stDownload.m_uPolls = 0;
}

void dimp_set_boot_status(SDsp& rDsp, uint16_t uStatus)
{
    WriteDspWords(rDsp, GetBootBase(rDsp) + uBOOT_STATUS, Words(uStatus));
}

void dimp_process_dnld_failure(SDsp& rDsp, int nReason)
{
    dimp_download_goto(rDsp, eDNLD_FAILED);
    dimp_display_dsp_alarm(rDsp.m_uNumber, "DIM ERROR: Download Failed");
    dimp_bring_dsp_down(rDsp, nReason);
}

} // namespace JxTech
