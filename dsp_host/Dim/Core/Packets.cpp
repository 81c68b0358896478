#include "Dim/Core/Packets.h"

#include "Dim/Core/Failure.h"
#include "Dim/Core/Queues.h"
#include "Dim/Core/SwitchOver.h"
#include "Dim/Core/Tables.h"
#include "Dim/Core/Tcids.h"

namespace JxTech
{

struct SQueuedPacket
{
    void GiveBack() const { m_pOwner->free_packet(m_uTcid, m_pData, m_pHandle); }

    uint16_t m_uTcid;
    uint16_t m_uLength;
    uint8_t* m_pData;
    void* m_pHandle;
    const DIM_PKT_SEND_IF* m_pOwner;
};

namespace
{

void dimp_free_tele_pkt(SQueuedPacket* pPacket, CCounter& rReason)
{
    pPacket->GiveBack();
    gg_free(pPacket);
    ++rReason;
}

SQueuedPacket* TakeNext(SChannel& rChannel)
{
    SQueuedPacket* pHeld = rChannel.m_pHeldPacket.exchange(nullptr);
    return pHeld != nullptr ? pHeld : rChannel.m_packets.Take();
}

// Data must not be lost, so its sender is told when it cannot be taken. Late voice is worth nothing.
bool CarriesData(const SChannel& rChannel)
{
    return rChannel.m_eState == EChannelState::eCLEAR_DATA || rChannel.m_eState == EChannelState::eAUDIO;
}

bool HasSpace(const SChannel& rChannel, const SQueuedPacket& rstPacket)
{
    ILayoutManager* pLayout = rChannel.m_pDsp->m_pLayout;
    return pLayout != nullptr && pLayout->dim_lo_mgr_check_space(rChannel.m_uNumber, uCLASS_PACKETS,
                                                                 rstPacket.m_uLength + rChannel.m_uNetworkHeader);
}

// There is space. False when the channel has no protocol; a packet that is no good counts as written.
bool Write(SChannel& rChannel, const SQueuedPacket& rstPacket)
{
    SChannelCounters& rstCounters = rChannel.m_stCounters;
    const EProtocolManager eProtocol = rChannel.m_eProtocol;
    if (eProtocol == EProtocolManager::eIDLE)
    {
        ++rstCounters.from_net_bad_state;
        return DimRefuse(false, 0, "DIM: %d, Bad channel state (dim_recv_packet) chan_st=%d", rstPacket.m_uTcid,
                         static_cast<int>(rChannel.m_eState.load()));
    }
    ILayoutManager* pLayout = rChannel.m_pDsp->m_pLayout;
    const bool bWritten =
        rstPacket.m_uLength > rChannel.m_uNetworkHeader &&
        pLayout->dim_lo_mgr_send_pkt_dsp(rChannel.m_uNumber, {rstPacket.m_pData, rstPacket.m_uLength});
    ++(bWritten ? rstCounters.to_dsp : rstCounters.to_dsp_err);
    if (eProtocol == EProtocolManager::eRTP)
    {
        dimp_swo_count_packet(rChannel);
    }
    return true;
}

// The host port's buffers are the poll thread's alone, and no packet overtakes one that waits.
bool WriteAtOnce(SChannel& rChannel, const SQueuedPacket& rstPacket)
{
    return dim_mcb.m_pollThread == std::this_thread::get_id() && rChannel.m_pDsp->IsOwnRoute() &&
           rChannel.m_pHeldPacket == nullptr && rChannel.m_packets.IsEmpty() && HasSpace(rChannel, rstPacket) &&
           Write(rChannel, rstPacket);
}

// False: packet and buffer are still the caller's.
bool dimp_queue_to_tele_packet(SChannel& rChannel, SQueuedPacket* pPacket)
{
    SDsp& rDsp = *rChannel.m_pDsp;
    SChannelCounters& rstCounters = rChannel.m_stCounters;
    if (!rDsp.IsOwnRoute())
    {
        return DimRefuse(false, 3, "DIM: %d:%d, No CP FIFO assigned for this DSP channel", rDsp.m_uNumber,
                         rChannel.m_uNumber);
    }
    if (rChannel.m_packets.Post(pPacket) != EMxp::eOK)
    {
        if (rDsp.IsControlProcessor() || rChannel.m_eState == EChannelState::eAUDIO)
        {
            return false;
        }
        if (SQueuedPacket* pOldest = rChannel.m_packets.Take())
        {
            dimp_free_tele_pkt(pOldest, rstCounters.to_dsp_queue_drop);
        }
        if (rChannel.m_packets.Post(pPacket) != EMxp::eOK)
        {
            dimp_free_tele_pkt(pPacket, rstCounters.to_dsp_queue_error);
            return true;
        }
    }
    ++rstCounters.to_dsp_queued;
    MarkPending(rDsp, eWORK_PACKETS);
    AskForPoll();
    return true;
}

bool Queue(SChannel& rChannel, const SQueuedPacket& rstPacket)
{
    if (dim_mcb.m_stConfig.to_tele_q_depth == 0)
    {
        ++rChannel.m_stCounters.to_dsp_not_ready;
        if (CarriesData(rChannel))
        {
            return false;
        }
        rstPacket.GiveBack();
        return true;
    }

    // Only the smallest blocks, so that a flood of packets leaves room for the messages that end its call.
    CGgPtr<SQueuedPacket> spQueued = GgNew(rstPacket, uSMALLEST_BLOCK);
    if (spQueued == nullptr)
    {
        ++rChannel.m_stCounters.to_dsp_queue_error;
        return DimRefuse(false, 4, "DIM: Cannot allocate queuing buffer)");
    }
    if (!dimp_queue_to_tele_packet(rChannel, spQueued.get()))
    {
        return DimRefuse(false, 0, "DIM: %d, Couldn't queue packet...", rstPacket.m_uTcid);
    }
    spQueued.release();
    return true;
}

bool recv_packet(uint16_t uTcid, uint32_t, uint8_t* pData, uint16_t uLength, void* pHandle)
{
    SChannel* pChannel = ResolveTcid(uTcid);
    if (pChannel == nullptr)
    {
        return DimRefuse(false, 0, "DIM: recv_packet() TCID %d has no DSP", uTcid);
    }
    const SQueuedPacket stPacket{uTcid, uLength, pData, pHandle, pChannel->GetInterfaces().pkt_send};
    if (stPacket.m_pOwner == nullptr)
    {
        return DimRefuse(false, 3, "DIM: recv_packet() TCID %d has no packet I/F", uTcid);
    }
    if (dim_mcb.m_stConfig.pkt_xfer_mode == 1)
    {
        ++pChannel->m_stCounters.from_net_hw_xfer;
        return DimRefuse(false, 0, "DIM %d: Pkt recv via host when DIM cfged for HW transfer.(dim_recv_packet)", uTcid);
    }
    if (uLength == 0)
    {
        ++pChannel->m_stCounters.from_net_bad_len;
        return DimRefuse(false, 0, "DIM: Bad packet length (dim_recv_packet)");
    }

    ++pChannel->m_stCounters.from_net;
    if (!WriteAtOnce(*pChannel, stPacket))
    {
        return Queue(*pChannel, stPacket);
    }
    stPacket.GiveBack();
    return true;
}

// False when the DSP has not taken all.
bool Serve(SChannel& rChannel)
{
    while (SQueuedPacket* pPacket = TakeNext(rChannel))
    {
        if (!dimp_dsp_ready(*rChannel.m_pDsp, EWake::eWAKE))
        {
            dimp_free_tele_pkt(pPacket, rChannel.m_stCounters.to_dsp_queue_flush);
        }
        else if (rChannel.m_uTcid != pPacket->m_uTcid)
        {
            // It came while its channel was taken away. The first channel of all counts for those that have none.
            dimp_free_tele_pkt(pPacket, dim_mcb.m_dsps[0].m_allChannels[0].m_stCounters.to_dsp_no_tcid);
        }
        else if (HasSpace(rChannel, *pPacket) && (Write(rChannel, *pPacket) || !CarriesData(rChannel)))
        {
            dimp_free_tele_pkt(pPacket, rChannel.m_stCounters.to_dsp_de_queued);
        }
        else
        {
            rChannel.m_pHeldPacket = pPacket;
            return false;
        }
    }
    return true;
}

// While the DSP has too little room, each poll begins with another channel.
void ServeChannels(SDsp& rDsp)
{
    const std::span<SChannel> channels = rDsp.GetChannels();
    bool bAllTaken = true;
    for (size_t uVisit = 1; uVisit <= channels.size(); ++uVisit)
    {
        bAllTaken &= Serve(channels[(rDsp.m_uLastServedChannel + uVisit) % channels.size()]);
    }
    rDsp.m_uLastServedChannel =
        Low(bAllTaken ? channels.size() - 1 : (rDsp.m_uLastServedChannel + 1) % channels.size());
    if (!bAllTaken)
    {
        MarkPending(rDsp, eWORK_PACKETS);
    }
}

} // namespace

const DIM_PKT_RECV_IF dim_pkt_recv_if = {recv_packet};

EProtocolManager dim_query_prot_mgr_if(uint16_t uProtocol)
{
    if (uProtocol == DIM_ENCAP_RTP || uProtocol == DIM_ENCAP_UDP)
    {
        return uProtocol == DIM_ENCAP_RTP ? EProtocolManager::eRTP : EProtocolManager::eUDP;
    }
    DimSpy(3, "DIM: Err. Protocol mgr requested for unsupported protocol (%d)", uProtocol);
    return EProtocolManager::eIDLE;
}

void dimp_poll_pkt_queues()
{
    ServePending(eWORK_PACKETS, ServeChannels);
}

void dimp_recv_tele_pkt(SChannel& rChannel, uint16_t uLength, IRecordReader& rPacket)
{
    SChannelCounters& rstCounters = rChannel.m_stCounters;
    const uint16_t uTcid = rChannel.m_uTcid;
    const DIM_PKT_SEND_IF* pNetwork = rChannel.GetInterfaces().pkt_send;
    const int nState = static_cast<int>(rChannel.m_eState.load());
    uint8_t* pData = nullptr;
    void* pHandle = nullptr;

    ++rstCounters.from_dsp;
    if (uTcid == DIM_NO_TCID || pNetwork == nullptr)
    {
        ++rstCounters.from_dsp_bad_chn;
        DimSpy(0, "DIM: %d:%d, Got pkt from dsp for chan in wrong state (len=%d, state=%d)", rChannel.m_pDsp->m_uNumber,
               rChannel.m_uNumber, uLength, nState);
    }
    else if (rChannel.m_eProtocol == EProtocolManager::eIDLE)
    {
        ++rstCounters.from_dsp_bad_chn;
        DimSpy(0, "DIM: %d, Got pkt from dsp for chan in wrong state (len=%d, state=%d)", uTcid, uLength, nState);
    }
    else if (uLength <= rChannel.m_uNetworkHeader)
    {
        ++rstCounters.from_dsp_err;
    }
    else if (!pNetwork->get_packet_buffer(uTcid, &pData, uLength, &pHandle))
    {
        ++rstCounters.to_net_no_buff;
        DimSpy(0, "DIM: %d Cannot allocate buffer - dimp_recv_tele_pkt()", uTcid);
    }
    else
    {
        rPacket.ReadBytes({pData, uLength});
        if (pNetwork->send_packet(uTcid, 0, pData, uLength, pHandle))
        {
            ++rstCounters.to_net;
            return;
        }
        ++rstCounters.to_net_err;
        DimSpy(0, "DIM: %d Could not send pkt to net in dimp_recv_tele_pkt()", uTcid);
        pNetwork->free_packet(uTcid, pData, pHandle);
    }
}

void dimp_dsp_flush_pktq(SChannel& rChannel)
{
    while (SQueuedPacket* pPacket = TakeNext(rChannel))
    {
        dimp_free_tele_pkt(pPacket, rChannel.m_stCounters.to_dsp_queue_flush);
    }
}

} // namespace JxTech
