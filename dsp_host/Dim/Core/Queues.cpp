#include "Dim/Core/Queues.h"

#include "Dim/Core/Failure.h"
#include "Dim/Core/Transactions.h"
#include "Dim/Messages/ChannelState.h"
#include "Dim/Messages/Send.h"

namespace JxTech
{
namespace
{

// Only the very last part may ask for an acknowledgement.
void Tag(SHostMessage& rMessage, uint16_t uTransId)
{
    if (rMessage.m_uId != eMSG_COMPOUND_MSG)
    {
        rMessage.m_uTransId = uTransId;
        return;
    }
    uint16_t* puLast = nullptr;
    for (SHostMessage* pBuffer = &rMessage; pBuffer != nullptr; pBuffer = pBuffer->m_spNext.get())
    {
        for (std::span<uint16_t> part = pBuffer->GetWords(); !part.empty(); part = part.subspan(part[2]))
        {
            puLast = &part[1];
            *puLast = PlainTransId(uTransId);
        }
    }
    if (puLast != nullptr)
    {
        *puLast = uTransId;
    }
}

int Drop(SDsp& rDsp, EWork eQueue, EMxp eError)
{
    if (eQueue == eWORK_CONTROL)
    {
        DimSpy(5, "DIM %d: dimp_ctlmsg_to_dim : Can't Post Ctl message (error=%d)", rDsp.m_uNumber, int(eError));
    }
    else
    {
        DimSpy(5, "DIM %d: dimp_sigmsg_to_dim: Can't post message (error %d)", rDsp.m_uNumber, int(eError));
    }
    for (SDsp* pDsp : {&rDsp, rDsp.IsOwnRoute() ? nullptr : rDsp.m_pRoute})
    {
        if (pDsp != nullptr)
        {
            ++pDsp->m_stCounters.to_dsp_msgs_dropped;
            pDsp->m_bCongested = true;
        }
    }
    return DIM_ERR_QUEUE_FULL;
}

// A channel may have as much waiting as the queue has room left: one that is flooded must not silence the others.
EMxp PostFairly(SDsp& rRoute, SHostMessage& rMessage, EWork eQueue)
{
    CMxpQueue<SHostMessage>& rQueue = rRoute.m_astQueues[eQueue].m_queue;
    SChannel* pChannel = FindAddressedChannel(rMessage.m_uAddress);
    if (pChannel == nullptr)
    {
        return rQueue.Post(&rMessage);
    }
    std::atomic<uint32_t>& ruWaiting = pChannel->m_auWaiting[eQueue];
    const EMxp eCode = ruWaiting++ < rQueue.GetRoom() ? rQueue.Post(&rMessage) : EMxp::eQUEUE_FULL;
    ruWaiting -= eCode != EMxp::eOK;
    return eCode;
}

int Post(SDsp& rDsp, CMessagePtr spMessage, EWork eQueue)
{
    if (rDsp.m_pRoute == nullptr)
    {
        return Drop(rDsp, eQueue, EMxp::eBAD_QUEUE);
    }
    while (spMessage != nullptr)
    {
        CMessagePtr spNext = std::move(spMessage->m_spNext);
        if (spMessage->m_uClass == 0)
        {
            spMessage->m_uClass = eQueue == eWORK_CONTROL ? uCLASS_CONTROL : uCLASS_SIGNALLING;
        }
        if (const EMxp eCode = PostFairly(*rDsp.m_pRoute, *spMessage, eQueue); eCode != EMxp::eOK)
        {
            return Drop(rDsp, eQueue, eCode);
        }
        spMessage.release();
        spMessage = std::move(spNext);
        MarkPending(*rDsp.m_pRoute, eQueue);
        AskForPoll();
    }
    return DIM_OK;
}

CMessagePtr TakeNext(SDsp& rRoute, EWork eQueue)
{
    SMessageQueue& rstQueue = rRoute.m_astQueues[eQueue];
    if (rstQueue.m_pHeld != nullptr)
    {
        return CMessagePtr(std::exchange(rstQueue.m_pHeld, nullptr));
    }
    CMessagePtr spMessage(rstQueue.m_queue.Take());
    if (SChannel* pChannel = spMessage != nullptr ? FindAddressedChannel(spMessage->m_uAddress) : nullptr)
    {
        --pChannel->m_auWaiting[eQueue];
    }
    return spMessage;
}

void EndCongestion(SDsp& rRoute)
{
    if (!rRoute.m_bCongested)
    {
        return;
    }
    for (SDsp& rDsp : dim_mcb.m_dsps)
    {
        if (rDsp.m_pRoute == &rRoute && rDsp.m_bCongested.exchange(false))
        {
            ++rDsp.m_stCounters.dsp_congestions;
            if (!rDsp.IsControlProcessor())
            {
                CallIfSet(dim_mcb.m_pHost, &DIM_HOST_CB_IF::congestion_cleared, rDsp.m_uNumber);
            }
        }
    }
}

void Serve(SDsp& rDsp, EWork eQueue)
{
    if (!dimp_dsp_ready(rDsp, EWake::eWAKE))
    {
        MarkPending(rDsp, eQueue);
        return;
    }
    SMessageQueue& rstQueue = rDsp.m_astQueues[eQueue];
    int nBudget = dim_mcb.m_astServices[eQueue].m_nBudget;
    while (CMessagePtr spMessage = TakeNext(rDsp, eQueue))
    {
        // A tone travels apart from its channel's opening and closing. It must not overtake the one, as it would after
        // a late poll, and is of no use once the other has overtaken it.
        const SChannel* pChannel = FindAddressedChannel(spMessage->m_uAddress);
        const bool bIsSignal = eQueue == eWORK_SIGNALLING && pChannel != nullptr && !rDsp.IsControlProcessor();
        const bool bIsEarly = bIsSignal && AwaitsOpening(*pChannel);
        if (bIsSignal && !bIsEarly && !pChannel->IsOpen())
        {
            ++rDsp.m_stCounters.to_dsp_msgs_dropped;
        }
        else if (bIsEarly || !dimp_ctl_msg_to_dsp(rDsp, *spMessage, nBudget))
        {
            if (dimp_dsp_downloaded(rDsp))
            {
                rstQueue.m_pHeld = spMessage.release();
                MarkPending(rDsp, eQueue);
            }
            return;
        }
    }
    EndCongestion(rDsp);
}

} // namespace

int dimp_msg_to_dim(CMessagePtr spMessage, EWork eQueue)
{
    if (spMessage == nullptr)
    {
        return DIM_ERR_NO_BUFFER;
    }
    const SChannel* pChannel = FindAddressedChannel(spMessage->m_uAddress);
    if (const uint16_t uTransId = pChannel != nullptr ? pChannel->m_uTransId.load() : 0; uTransId != 0)
    {
        Tag(*spMessage, uTransId);
    }
    SDsp& rDsp = *dim_mcb.FindDsp(spMessage->GetView().GetDsp());
    return Post(rDsp, std::move(spMessage), eQueue);
}

void dimp_ctlmsg_to_mdim(CMessagePtr spMessage)
{
    SDsp* pLocal = dim_mcb.FindDsp(dim_mcb.m_uLocalProcessor);
    if (pLocal == nullptr)
    {
        DimSpy(4, "DIM: *:*, Attempt to send to MDIM from root processor");
    }
    else if (Post(*pLocal, std::move(spMessage), eWORK_CONTROL) != DIM_OK)
    {
        DimSpy(4, "DIM: d:*, dimp_ctlmsg_to_mdim: Queue Full!");
    }
}

void MarkPending(SDsp& rDsp, EWork eWork)
{
    rDsp.m_abPending[eWork] = true;
    dim_mcb.m_auPendingGroups[eWork] |= 1u << rDsp.m_uNumber / dim_mcb.m_uDspsPerGroup;
}

void AskForPoll()
{
    if (dim_mcb.IsInterruptDriven())
    {
        CallIfSet(dim_mcb.m_pHost, &DIM_HOST_CB_IF::api_pending);
    }
}

void dimp_poll_msgs(EWork eQueue)
{
    ServePending(eQueue, [&](SDsp& rDsp) { Serve(rDsp, eQueue); });
}

void dimp_dsp_flush_msgq(SDsp& rDsp)
{
    for (const EWork eQueue : {eWORK_SIGNALLING, eWORK_CONTROL})
    {
        rDsp.m_astQueues[eQueue].m_uWaitedMs = 0;
        while (TakeNext(rDsp, eQueue) != nullptr)
        {
        }
    }
}

} // namespace JxTech
