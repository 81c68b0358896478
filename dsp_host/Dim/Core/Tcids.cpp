#include "Dim/Core/Tcids.h"

#include "Dim/Channel/CRequest.h"
#include "Dim/Core/Failure.h"
#include "Dim/Core/PollPeriod.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Core/UnitMessages.h"

namespace JxTech
{
namespace
{

// Association has result codes of its own.
enum EAssociation
{
    eALREADY_ASSOCIATED = -1,
    eNO_DSP_INSTANCE = -2,
    eNO_CHANNEL = -3,
    eBAD_DSP = -5,
    eBAD_CHANNEL = -6,
    eBAD_TCID = -7,
    eNO_INTERFACE = -8,
    eNOT_ASSOCIATED = -9,
    eFAILED = -12
};

int Link(uint16_t uTcid, SChannel& rChannel, const DIM_CHN_RESP_IF& rstResponses, const DIM_PKT_SEND_IF* pPackets)
{
    CKitLock lock;
    if (dim_mcb.FindChannel(uTcid) != nullptr || rChannel.m_uTcid != DIM_NO_TCID)
    {
        return eALREADY_ASSOCIATED;
    }
    if (pPackets != nullptr && !IsComplete(pPackets))
    {
        return DimRefuse(eFAILED, 5, "DIM: %d, dim_assoc_dsp_channel: pkt_iface has one or more NULL functions", uTcid);
    }
    rChannel.m_stInterfaces = {.legacy = &rstResponses,
                               .interface_109 = rstResponses.interface_109,
                               .interface_108 = rstResponses.interface_108,
                               .pkt_send = pPackets};
    rChannel.m_eState = EChannelState::eCLOSED;
    rChannel.m_uTransId = 0;
    rChannel.m_uTcid = uTcid;
    dim_mcb.m_tcids[uTcid].m_pChannel = &rChannel;
    return DIM_OK;
}

// False without memory.
bool TellControlProcessor(const SChannel& rChannel, uint16_t uTcid, uint16_t uId)
{
    return rChannel.m_pDsp->IsOwnRoute() ||
           dimp_ctlmsg_to_dim(dimp_build_rura_msg(rChannel.GetAddress(), uTcid, uId, {}, "")) != DIM_ERR_NO_BUFFER;
}

} // namespace

SChannel* ResolveTcid(uint16_t& ruTcid)
{
    if (ruTcid >= dim_mcb.m_tcids.size())
    {
        const uint16_t uGiven = std::exchange(ruTcid, dimp_get_tcid_from_trans_id(ruTcid));
        if (ruTcid == DIM_NO_TCID)
        {
            DimSpy(3, "DIM: Invalid TCID/Pseudo TCID %d", uGiven);
            return nullptr;
        }
    }
    SChannel* pChannel = dim_mcb.FindChannel(ruTcid);
    if (pChannel != nullptr && !dimp_dsp_downloaded(*pChannel->m_pDsp))
    {
        DimSpy(3, "DIM: DSP %d not ready", pChannel->m_pDsp->m_uNumber);
        return nullptr;
    }
    return pChannel;
}

bool IsComplete(const DIM_PKT_SEND_IF* pPackets)
{
    return pPackets->get_packet_buffer != nullptr && pPackets->free_packet != nullptr &&
           pPackets->send_packet != nullptr;
}

void ClearSecurity(STcid& rTcid)
{
    rTcid.m_stSecurity.m_uProfileType = 0;
    rTcid.m_stSecurity.m_uKeyRequests = 0;
}

int dim_assoc_dsp_channel(uint16_t uTcid, uint16_t uDsp, uint16_t uChannel, const DIM_CHN_RESP_IF* pResponses,
                          const DIM_PKT_SEND_IF* pPackets)
{
    CRequestLock lock;
    const DIM_CONFIG& rstConfig = dim_mcb.m_stConfig;
    const SDsp* pDsp = dim_mcb.FindDsp(uDsp);
    const std::pair<bool, EAssociation> astCHECKS[] = {
        {uTcid >= rstConfig.num_tcids, eBAD_TCID},
        {uDsp >= rstConfig.no_of_dsps, eBAD_DSP},
        {uChannel >= rstConfig.max_chan_per_dsp, eBAD_CHANNEL},
        {pResponses == nullptr, eNO_INTERFACE},
        {pDsp == nullptr, eNO_DSP_INSTANCE},
        {pDsp != nullptr && uChannel >= pDsp->m_allChannels.size(), eNO_CHANNEL}};
    for (const auto& [bFails, eResult] : astCHECKS)
    {
        if (bFails)
        {
            return eResult;
        }
    }

    SChannel& rChannel = pDsp->m_allChannels[uChannel];
    if (const int nResult = Link(uTcid, rChannel, *pResponses, pPackets); nResult != DIM_OK)
    {
        return nResult;
    }
    if (!TellControlProcessor(rChannel, uTcid, eMSG_ASSOC))
    {
        return eFAILED;
    }
    DimSpy(2, "DIM: %d:%d, dim_assoc_dsp_channel_tcid(tcid=%d, dsp=%d, channel=%d)", uDsp, uChannel, uTcid, uDsp,
           uChannel);
    dimp_update_poll_info_assoc_state(rChannel);
    return DIM_OK;
}

int dim_dis_assoc_dsp_channel(uint16_t uTcid)
{
    CRequestLock lock;
    SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    if (pChannel == nullptr)
    {
        return uTcid >= dim_mcb.m_tcids.size() ? eBAD_TCID : eNOT_ASSOCIATED;
    }
    if (!TellControlProcessor(*pChannel, uTcid, eMSG_DISASSOC))
    {
        return eFAILED;
    }
    dimp_clean_channel(*pChannel, 0);
    DimSpy(2, "DIM: %d:%d, dim_dis_assoc_dsp_channel(tcid=%d)", pChannel->m_pDsp->m_uNumber, pChannel->m_uNumber,
           uTcid);
    return DIM_OK;
}

void dim_parse_tcid(uint16_t uTcid, uint16_t* puDsp, uint16_t* puChannel)
{
    const SChannel* pChannel = dim_mcb.FindChannel(uTcid);
    *puDsp = pChannel != nullptr ? pChannel->m_pDsp->m_uNumber : 0xFFFF;
    *puChannel = pChannel != nullptr ? pChannel->m_uNumber : 0xFFFF;
}

} // namespace JxTech
