/*
 * Posts requests to the kit on one queue and carries them out later, in the poll, instead of in
 * the caller. dimp_iumsg_send queues a heap copy and asks for a poll; dimp_check_inter_unit_msgs
 * empties the queue and lets the type held in the variant choose the Process overload. Separate
 * from that path, dimp_build_rura_msg builds a control message and has dimp_conv_msg_uint16 swap
 * the halves of its 32 bit items.
 */
#include "Dim/Core/UnitMessages.h"

#include "Dim/Boot/Download.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/Queues.h"

namespace JxTech
{
namespace
{

void Process(const SDownloadRequest& rstRequest)
{
    dimp_proc_download_request(rstRequest);
}

void Process(const SResetRequest& rstRequest)
{
    constexpr uint16_t uHOLD_IN_RESET = 1;

    SDsp& rDsp = *dim_mcb.FindDsp(rstRequest.m_uDsp);
    if (dim_mcb.HasOption(DIM_OPT_NO_RESET))
    {
        DimSpy(4, "DIM: %d:*, Reset request dropped since DIM option set for NO_RESET", rDsp.m_uNumber);
        ReportDspFailure(rDsp.m_uNumber, nFAILURE_NOT_SERVED);
    }
    else if (rstRequest.m_uKind == uHOLD_IN_RESET)
    {
        CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_reset, rDsp.m_pHandle);
        dimp_bring_dsp_down(rDsp, nFAILURE_RESET_REQUEST);
        // Cleared after dimp_bring_dsp_down, so that it ends false whatever that call did.
        rDsp.m_bResetDeferred = false;
    }
    else
    {
        CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_release, rDsp.m_pHandle);
    }
}

void Process(const STransactionMessage& rstMessage)
{
    rstMessage.m_pfnProcess(rstMessage.m_uTcid, rstMessage.m_uTransId);
}

void Process(const SForeignMessage& rstMessage)
{
    DimSpy(4, "DIM: *:*, Unknown interunit message type (%d)", rstMessage.m_uId);
}

void CheckFormat(bool bGood, const char* pszFault)
{
    if (!bGood)
    {
        gg_fatal_error(GG_ERR_INTERNAL, (std::string("Bad message conversion format, ") + pszFault).c_str());
    }
}

// Answers the item's size.
size_t ConvertItem(char cItem, std::span<uint16_t> payload, size_t uOffset)
{
    // The star and the end of the text are tested first, as the test for letters would catch both
    // and give a less exact reason.
    CheckFormat(cItem != '*', "repeat character (*) not at end of string");
    CheckFormat(cItem != '\0', "message ended before format");
    CheckFormat(std::string_view("wdBb").find(cItem) != std::string_view::npos, "character other than b, w, or d");
    CheckFormat(cItem != 'w' || uOffset % 2 == 0, "non-aligned 16 bit value");
    CheckFormat(cItem != 'd' || uOffset % 4 == 0, "non-aligned 32 bit value");
    CheckFormat(cItem != 'b' || uOffset % 2 != 0, "non-aligned switch between word & byte mode");
    // A "d" at offset 4 swaps words 2 and 3; if the payload ends after word 2, nothing moves, but
    // 4 is still answered.
    if (cItem == 'd' && uOffset / 2 + 1 < payload.size())
    {
        std::swap(payload[uOffset / 2], payload[uOffset / 2 + 1]);
    }
    return cItem == 'd' ? 4 : cItem == 'w' ? 2 : 1;
}

} // namespace

bool dimp_iumsg_send(const SUnitMessage& rstMessage)
{
    CGgPtr<SUnitMessage> spMessage = GgNew(rstMessage);
    if (spMessage == nullptr)
    {
        return false;
    }
    // The queue owns the copy from here until Take hands it to the poll, which frees it.
    MxpMustSucceed(dim_mcb.m_unitMessages.Post(spMessage.release()));
    AskForPoll();
    return true;
}

void dimp_check_inter_unit_msgs()
{
    while (const CGgPtr<SUnitMessage> spMessage{dim_mcb.m_unitMessages.Take()})
    {
        std::visit([](const auto& rstContent) { Process(rstContent); }, spMessage->m_content);
    }
}

void dimp_conv_msg_uint16(std::span<uint16_t> payload, const char* pszFormat)
{
    // In "wd*" this holds at "d" but not at "w", so "d" is used again until the payload ends.
    const auto IsRepeated = [](const char* psz) { return *psz != '\0' && std::string_view(psz + 1) == "*"; };

    const char* pszItem = pszFormat;
    size_t uOffset = 0;
    while (uOffset < payload.size_bytes())
    {
        uOffset += ConvertItem(*pszItem, payload, uOffset);
        pszItem += IsRepeated(pszItem) ? 0 : 1;
    }
    CheckFormat(payload.empty() || *pszItem == '\0' || IsRepeated(pszItem), "Format ended before len");
    // A "d" at offset 4 of 6 bytes ends at 8, which is reported but not fatal.
    if (uOffset != payload.size_bytes())
    {
        DimSpy(3, "DIM: *:*, format string not exact length len=%zu, format=%s", payload.size_bytes(), pszFormat);
    }
}

CMessagePtr dimp_build_rura_msg(uint16_t uAddress, uint16_t uRouting, uint16_t uId, std::span<const uint16_t> payload,
                                const char* pszFormat)
{
    CMessagePtr spMessage = dimp_build_dsp_ctl_msg(uAddress, uId, Words(uRouting), payload);
    if (spMessage == nullptr)
    {
        DimSpy(4, "DIM: %d, Can't allocate message buffer for Modem API call", uRouting);
        return nullptr;
    }
    // Word 0 is the routing word and keeps its place; offsets and alignment count from the word
    // behind it.
    dimp_conv_msg_uint16(spMessage->GetWords().subspan(1), pszFormat);
    return spMessage;
}

bool IsServedByKit(const SDsp& rDsp)
{
    return rDsp.IsOwnRoute() && !rDsp.IsControlProcessor();
}

} // namespace JxTech
