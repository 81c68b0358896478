#pragma once

// Any thread queues a message for a DSP; the poll writes it.

#include "Dim/Core/Instance.h"

#include <bit>

namespace JxTech
{

// DIM_OK; DIM_ERR_QUEUE_FULL; DIM_ERR_NO_BUFFER for null, so that building and queueing are one statement. A message
// for a channel gets the channel's transaction id.
int dimp_msg_to_dim(CMessagePtr spMessage, EWork eQueue);

inline int dimp_ctlmsg_to_dim(CMessagePtr spMessage)
{
    return dimp_msg_to_dim(std::move(spMessage), eWORK_CONTROL);
}

// Up to the unit that this processor serves.
void dimp_ctlmsg_to_mdim(CMessagePtr spMessage);

// Set after queueing and cleared before serving, so that the next poll at the latest finds the work.
void MarkPending(SDsp& rDsp, EWork eWork);
void AskForPoll();

// The rest is for the poll.

template <class TFunction>
void ServePending(EWork eWork, TFunction fnServe)
{
    for (uint32_t uGroups = dim_mcb.m_auPendingGroups[eWork].exchange(0); uGroups != 0; uGroups &= uGroups - 1)
    {
        const size_t uFirst = std::countr_zero(uGroups) * size_t{dim_mcb.m_uDspsPerGroup};
        for (size_t uNumber = uFirst; uNumber < uFirst + dim_mcb.m_uDspsPerGroup; ++uNumber)
        {
            if (SDsp* pDsp = dim_mcb.FindDsp(uNumber); pDsp != nullptr && pDsp->m_abPending[eWork].exchange(false))
            {
                fnServe(*pDsp);
            }
        }
    }
}

void dimp_poll_msgs(EWork eQueue);
void dimp_dsp_flush_msgq(SDsp& rDsp);

} // namespace JxTech
