#include "Dim/Core/Failure.h"
#include "Dim/Core/Poll.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/Tables.h"
#include "Dim/Core/Tcids.h"
#include "Dim/Core/UnitMessages.h"
#include "DimImage/ImageList.h"

namespace JxTech
{
namespace
{

bool IsInRange(uint16_t uDsp)
{
    return uDsp < dim_mcb.m_dspsByNumber.size();
}

SDsp* FindDspToControl(uint16_t uDsp, const char* pszRequest)
{
    SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    if (pDsp == nullptr)
    {
        DimSpy(5, "DIM: DSP %d %s(): %s", uDsp, pszRequest,
               IsInRange(uDsp) ? "Cannot obtain DSP session" : "DSP number out of range");
    }
    return pDsp;
}

SDsp* FindDspForMemory(uint16_t uDsp, const char* pszRequest)
{
    SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    if (pDsp == nullptr)
    {
        DimSpy(3, "DIM: %d, %s -> %s", uDsp, pszRequest,
               IsInRange(uDsp) ? "DSP instance NULL" : "DSP number out of range");
    }
    return pDsp;
}

SChannel* FindChannel(uint16_t uTcid, const char* pszRequest, const char* pszDissociated)
{
    SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    if (uTcid >= dim_mcb.m_tcids.size())
    {
        DimSpy(4, "DIM: %s -> Tcid %d invalid", pszRequest, uTcid);
    }
    else if (pChannel == nullptr)
    {
        DimSpy(3, "DIM: DSP %s -> %s tcid %d", pszRequest, pszDissociated, uTcid);
    }
    return pChannel;
}

int Send(uint16_t uAddress, uint16_t uId, std::span<const uint16_t> words, uint16_t uTransId = 0)
{
    CMessagePtr spMessage = dimp_build_dsp_ctl_msg(uAddress, uId, words);
    if (spMessage != nullptr)
    {
        spMessage->m_uTransId = uTransId;
    }
    return dimp_ctlmsg_to_dim(std::move(spMessage));
}

const char* Describe(int nResult)
{
    return nResult == DIM_ERR_NO_BUFFER ? "out of buffers" : "Queue Full";
}

std::string dim_get_dsp_version(uint16_t uDsp)
{
    CKitLock lock;
    const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    return pDsp != nullptr   ? pDsp->m_szVersion.data()
           : IsInRange(uDsp) ? "Cannot find DSP instance!"
                             : "Requested DSP number exceeds configured DSP range!";
}

int dim_get_loaded_image(uint16_t uDsp)
{
    const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    return static_cast<int>(pDsp != nullptr ? pDsp->m_uImageId.load() : SDsp::uNO_IMAGE);
}

void dim_download_dsp_image(uint16_t uDsp, uint32_t uImageId, uint16_t uChannels, const DIM_HW_CONFIG& rConfig,
                            void* pUser, DIM_DOWNLOAD_DONE pfnDone)
{
    if (!dim_mcb.m_bImageShown.exchange(true) && !dspld_image_list().empty())
    {
        dspi_display_image(dspld_image_list().back(), 2);
    }
    if (FindDspToControl(uDsp, __func__) != nullptr &&
        !dimp_iumsg_send({SDownloadRequest{uDsp, uChannels, uImageId, rConfig, pUser, pfnDone}}))
    {
        DimSpy(4, "DIM: %d:*, Download Request dropped due to lack of buffer!", uDsp);
        ReportDspFailure(uDsp, nFAILURE_NOT_SERVED);
    }
}

void dim_reset_dsp(uint16_t uDsp, uint16_t uKind)
{
    const SDsp* pDsp = FindDspToControl(uDsp, __func__);
    if (pDsp != nullptr && IsServedByKit(*pDsp))
    {
        dimp_iumsg_send({SResetRequest{uDsp, uKind}});
    }
    else if (pDsp != nullptr)
    {
        dimp_ctlmsg_to_dim(dimp_build_rura_msg(pDsp->GetAddress(), 0, eMSG_DSP_RESET, Words(uKind), "w"));
    }
}

void dim_read_dsp_memory(uint16_t uDsp, uint16_t uWordA, uint32_t uAddress, uint16_t uWordB, uint16_t uTransId)
{
    const SDsp* pDsp = FindDspForMemory(uDsp, __func__);
    if (pDsp == nullptr)
    {
        return;
    }
    const int nResult =
        Send(pDsp->GetAddress(), eMSG_REQ_MEM_READ, Words(High(uAddress), uAddress, uWordA, uWordB), uTransId);
    if (nResult != DIM_OK)
    {
        DimSpy(4, "DIM: %d, dim_read_dsp_memory ->%s%s", uDsp, nResult == DIM_ERR_NO_BUFFER ? "" : " ",
               Describe(nResult));
    }
}

void dim_write_dsp_memory(uint16_t uDsp, uint16_t uKind, uint32_t uAddress, uint16_t uWords,
                          std::span<const uint16_t> source)
{
    constexpr size_t uMAX_PIECE = 128;

    const SDsp* pDsp = FindDspForMemory(uDsp, __func__);
    const bool bPattern = source.size() < uWords;
    if (pDsp != nullptr && bPattern && source.size() > uMAX_PIECE)
    {
        DimSpy(3, "DIM: %d, dim_write_dsp_memory -> un-supported combinationsrc_len = %zu, dest_len = %d", uDsp,
               source.size(), uWords);
        return;
    }
    for (size_t uDone = 0; pDsp != nullptr && uDone < uWords;)
    {
        const size_t uPiece = bPattern ? uWords : std::min(uMAX_PIECE, uWords - uDone);
        const uint32_t uAt = static_cast<uint32_t>(uAddress + uDone);
        const int nResult = dimp_ctlmsg_to_dim(
            dimp_build_dsp_ctl_msg(pDsp->GetAddress(), eMSG_MEM_WRITE, Words(High(uAt), uAt, uKind, uPiece),
                                   bPattern ? source : source.subspan(uDone, uPiece)));
        if (nResult == DIM_ERR_NO_BUFFER)
        {
            return;
        }
        if (nResult != DIM_OK)
        {
            DimSpy(3, "DIM: %d, dim_write_dsp_memory -> Queue Full", uDsp);
        }
        uDone += uPiece;
    }
}

void dim_read_ecpath_coeff(uint16_t uTcid, uint16_t uWord0, uint16_t uWord1, uint16_t uWord2)
{
    const SChannel* pChannel = FindChannel(uTcid, __func__, "Disassoc'ed");
    if (pChannel == nullptr)
    {
        return;
    }
    if (const int nResult = Send(pChannel->GetAddress(), eMSG_REQ_ECPATH_COEFF, Words(uWord0, uWord1, uWord2)))
    {
        DimSpy(4, "DIM: dim_read_ecpath_coeff-> %s: tcid = %d", Describe(nResult), uTcid);
    }
}

int dim_grant_sync(uint16_t uTcid, uint16_t uValue)
{
    const SChannel* pChannel = FindChannel(uTcid, __func__, "Disassociated");
    if (pChannel == nullptr)
    {
        return DIM_ERR_NO_DSP;
    }
    const int nResult = Send(pChannel->GetAddress(), eMSG_PACKET_SYNC, Words(uValue));
    return nResult == DIM_OK
               ? DIM_OK
               : DimRefuse(nResult, 4, "DIM: DSP dim_grant_sync -> %s! tcid %d", Describe(nResult), uTcid);
}

int dim_req_per_dsp_stat(uint16_t uDsp, uint16_t uTransId, const DIM_STAT_REQ& rstRequest)
{
    constexpr int nBAD_DSP = -5;
    constexpr int nFAILED = -12;

    const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    if (!IsInRange(uDsp))
    {
        return DimRefuse(nBAD_DSP, 3, "DIM:%d.* - Req_per_dsp_stat, DSP number out of range", uDsp);
    }
    if (pDsp == nullptr)
    {
        return DimRefuse(DIM_ERR_NO_DSP_INSTANCE, 3, "DIM:%d.* - Req_per_dsp_stat,DSP instance NULL", uDsp);
    }
    if (!dimp_dsp_downloaded(*pDsp))
    {
        return DimRefuse(nFAILED, 3, "DIM:%d.* - Req_per_dsp_stat,DSP not ready", uDsp);
    }
    const int nResult = Send(pDsp->GetAddress(), eMSG_STATS_REQ,
                             Words(High(rstRequest.mask), rstRequest.mask, rstRequest.reset, 0, 0, 0), uTransId);
    if (nResult == DIM_ERR_QUEUE_FULL)
    {
        DimSpy(3, "DIM: %d, dim_req_per_dsp_stat -> Queue Full", uDsp);
    }
    return nResult == DIM_OK ? DIM_OK : nFAILED;
}

} // namespace

const DIM_REQ_IF dim_comm_req_if = {dim_poll,
                                    dim_poll_packets,
                                    dim_assoc_dsp_channel,
                                    dim_dis_assoc_dsp_channel,
                                    dim_get_dsp_version,
                                    dim_parse_tcid,
                                    dim_download_dsp_image,
                                    dim_reset_dsp,
                                    dim_read_dsp_memory,
                                    dim_read_ecpath_coeff,
                                    dim_grant_sync,
                                    dim_write_dsp_memory,
                                    [] { return DIM_ERR_NOT_SUPPORTED; },
                                    [] { return DIM_OK; },
                                    dim_req_per_dsp_stat,
                                    dim_get_loaded_image};

} // namespace JxTech
