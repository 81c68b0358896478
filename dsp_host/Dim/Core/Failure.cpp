#include "Dim/Core/Failure.h"

#include "Dim/Boot/Download.h"
#include "Dim/Core/Packets.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/SwitchOver.h"
#include "Dim/Core/Tcids.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Messages/VoiceBandData.h"

namespace JxTech
{
namespace
{

void TraceTcids(const SDsp& rDsp)
{
    constexpr size_t uLINE = 20;

    std::array<char, 28> szList{};
    size_t uUsed = 0;
    bool bAny = false;
    const auto Trace = [&](int nLevel) {
        DimSpy(nLevel, "DIM: %d:*, ( TCIDs %s) BRINGING DSP DOWN (dependents also)!!", rDsp.m_uNumber, szList.data());
        uUsed = 0;
    };
    for (const SChannel& rChannel : rDsp.GetChannels())
    {
        if (const uint16_t uTcid = rChannel.m_uTcid; uTcid != DIM_NO_TCID)
        {
            bAny = true;
            uUsed += snprintf(&szList[uUsed], szList.size() - uUsed, "%d ", uTcid);
        }
        if (uUsed >= uLINE)
        {
            Trace(4);
        }
    }
    if (uUsed != 0)
    {
        Trace(3);
    }
    if (!bAny)
    {
        DimSpy(3, "DIM: %d:*, ( no TCIDs! ) BRINGING DSP DOWN (dependents also)!!", rDsp.m_uNumber);
    }
}

bool CanBeBroughtDown(const SDsp& rDsp)
{
    using enum EDimProcType;
    constexpr EDimProcType aeTYPES[] = {eC549,  eC5402, eC5410, eHERC,  eC5409,      eORION,
                                        eC5510, eVDSP,  eTITAN, eC6416, eDSP_ON_HOST};
    return std::ranges::count(aeTYPES, rDsp.GetType()) != 0;
}

void Reset(SDsp& rDsp)
{
    if (dim_mcb.HasOption(DIM_OPT_NO_RESET) || (dim_mcb.m_stConfig.cfg_options & DIM_CONFIG::NEVER_RESET) != 0)
    {
        rDsp.m_bResetDeferred = true;
        DimSpy(2, "DIM: %d:*, Not putting processor in reset", rDsp.m_uNumber);
    }
    else if (rDsp.IsOwnRoute())
    {
        DimSpy(2, "DIM: %d:*, Putting processor in reset", rDsp.m_uNumber);
        CallIfSet(rDsp.m_pHardware, &DIM_HW_IF::hw_reset, rDsp.m_pHandle);
    }
    else
    {
        DimSpy(2, "DIM: %d:*, DSP reset controled by Slave DIM", rDsp.m_uNumber);
    }
}

void BringDown(SDsp& rDsp, int nReason)
{
    DimSpy(2, "DIM: %d:*, Process bring down", rDsp.m_uNumber);

    // First, so that no further request is taken.
    rDsp.m_eState = EDspState::eUNCONFIGURED;
    for (SChannel& rChannel : rDsp.GetChannels())
    {
        dimp_clean_channel(rChannel, nReason != 0 ? nFAILURE_DSP_WENT_DOWN : 0);
    }
    ForgetDownload(rDsp);
    dimp_reset_power_manage_params(rDsp);
    if (ILayoutManager* pLayout = rDsp.m_pLayout.exchange(nullptr))
    {
        pLayout->dim_lo_mgr_term();
    }
    dimp_dsp_flush_msgq(rDsp);
    dimp_dsp_reset_poll_period(rDsp);
    Reset(rDsp);
    if (nReason != 0)
    {
        ReportDspFailure(rDsp.m_uNumber, nReason);
    }
}

} // namespace

bool dimp_dsp_downloaded(const SDsp& rDsp)
{
    const EDspState eState = rDsp.m_eState;
    return eState != EDspState::eUNCONFIGURED && eState != EDspState::eDOWNLOADING;
}

bool dimp_dsp_ready(SDsp& rDsp, EWake eWake)
{
    return (dim_mcb.m_stConfig.power_ctrl == 0 || dimp_dsp_ready_power_check(rDsp, eWake)) && dimp_dsp_downloaded(rDsp);
}

void dimp_clean_channel(SChannel& rChannel, int nReason)
{
    uint16_t uTcid;
    DIM_IF_SET stUser;
    {
        CKitLock lock;
        rChannel.m_eState = EChannelState::eCLOSED;
        rChannel.m_bOpenRequested = false;
        rChannel.m_uAckTimerMs = 0; // Nobody is left to hear of a failure.
        rChannel.m_eProtocol = EProtocolManager::eIDLE;
        dimp_swo_clean_state(rChannel);
        dimp_reset_vbd_info(rChannel);
        stUser = std::exchange(rChannel.m_stInterfaces, {});
        uTcid = rChannel.m_uTcid.exchange(DIM_NO_TCID);
        if (uTcid != DIM_NO_TCID)
        {
            ClearSecurity(dim_mcb.m_tcids[uTcid]);
            dim_mcb.m_tcids[uTcid].m_pChannel = nullptr;
            dim_cleanup_tcid_transactions(uTcid, std::nullopt);
        }
    }
    if (nReason != 0)
    {
        CallIfSet(stUser.chan2, &DIM_CHAN2_RESP_IF::ind_channel_failure2, uTcid, 0, DIM_CHANNEL_ERROR{nReason});
        CallIfSet(stUser.legacy, &DIM_CHN_RESP_IF::channel_failure, uTcid, nReason);
    }
    dimp_dsp_flush_pktq(rChannel);
}

void dimp_bring_dsp_down(SDsp& rDsp, int nReason)
{
    if (nReason != nFAILURE_BAD_PARENT)
    {
        TraceTcids(rDsp);
    }
    if (CanBeBroughtDown(rDsp))
    {
        BringDown(rDsp, nReason);
    }
    else
    {
        DimSpy(4, "DIM: %d:*, dimp_bring_dsp_down() Unknown Dsp type %d", rDsp.m_uNumber,
               static_cast<int>(rDsp.GetType()));
    }
    DimSpy(2, "DIM: %d:*, Completed DSP bringdown", rDsp.m_uNumber);
}

void ReportDspFailure(uint16_t uDsp, int nReason)
{
    CallIfSet(dim_mcb.m_pHost, &DIM_HOST_CB_IF::dsp_failure, uDsp, nReason);
}

void dimp_display_dsp_alarm(uint16_t uDsp, std::string_view strReason)
{
    const int nLength = static_cast<int>(strReason.size());
    DimSpy(5, "DIM: %d:*, DSP ERROR: Reason= %.*s ", uDsp, nLength, strReason.data());
    XdbgPrintf("DIM: %d:*, DSP ERROR: Reason= %.*s\n", uDsp, nLength, strReason.data());
}

} // namespace JxTech
