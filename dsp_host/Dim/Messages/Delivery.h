#pragma once

#include "Dim/Core/Instance.h"

namespace JxTech
{

// A message, whom it concerns, and who is to hear of it.
struct SDelivery
{
    uint16_t operator[](size_t uIndex) const { return m_stMessage[uIndex]; }
    int GetDsp() const { return m_rDsp.m_uNumber; }
    int GetChannel() const { return m_pChannel->m_uNumber; }
    bool HasV2() const { return m_stUser.chan2 != nullptr; }

    // Each passes the TCID first, and false says that nobody is there.
    template <class TOperation, class... TArguments>
    bool Tell(TOperation DIM_CHAN2_RESP_IF::*pOperation, const TArguments&... arguments) const
    {
        return CallIfSet(m_stUser.chan2, pOperation, m_uTcid, m_stMessage.m_uTransId, arguments...);
    }

    template <class TOperation, class... TArguments>
    bool Tell(TOperation DIM_CHN_RESP_IF::*pOperation, const TArguments&... arguments) const
    {
        return CallIfSet(m_stUser.legacy, pOperation, m_uTcid, arguments...);
    }

    // False only when the user has no DIM_CHAN2_RESP_IF, so that the older callback is due.
    bool Indicate(uint32_t uFunction, const DIM_GEN_IND::DATA& rData = {}) const
    {
        Tell(&DIM_CHAN2_RESP_IF::report_gen_ind2, DIM_GEN_IND{.fn_id = uFunction, .data = rData});
        return HasV2();
    }

    SDsp& m_rDsp;
    SChannel* m_pChannel; // Null for a message of the whole DSP.
    uint16_t m_uTcid;
    SMessageView m_stMessage;
    DIM_IF_SET m_stUser;
    const DIM_HOST_CB_IF* m_pHost;
};

// The interfaces are the channel's, for a whole DSP those of its first channel that has any, unless the message's
// transaction has its own.
SDelivery dimp_set_cb_if(SDsp& rDsp, const SMessageView& rstMessage);

} // namespace JxTech
