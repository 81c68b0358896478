/*
 * Works out under the kit's lock whom a message addresses and whose callbacks hear of it, and
 * returns both so that those callbacks run after the lock is released.
 */
#include "Dim/Messages/Delivery.h"

#include "Dim/Core/Transactions.h"

namespace JxTech
{

SDelivery dimp_set_cb_if(SDsp& rDsp, const SMessageView& rstMessage)
{
    CKitLock lock;
    SDelivery st{rDsp, FindAddressedChannel(rstMessage.m_uAddress), DIM_NO_TCID, rstMessage, {}, dim_mcb.m_pHost};
    if (st.m_pChannel != nullptr)
    {
        st.m_uTcid = st.m_pChannel->m_uTcid;
        st.m_stUser = st.m_pChannel->m_stInterfaces;
    }
    else
    {
        const std::span<SChannel> channels = rDsp.GetChannels();
        const auto it = std::ranges::find_if(channels, [](const SChannel& r) { return r.m_uTcid != DIM_NO_TCID; });
        st.m_stUser = it != channels.end() ? it->m_stInterfaces : DIM_IF_SET();
    }

    // Done last, so a transaction's own interfaces replace the channel's; a null set silences them
    // rather than falling back to the channel's.
    if (const DIM_ALT_INTERFACES* pAlternative = FindAlternativeInterfaces(rstMessage.m_uTransId))
    {
        st.m_stUser = pAlternative->set != nullptr ? *pAlternative->set : DIM_IF_SET();
        st.m_pHost = pAlternative->host;
    }
    return st;
}

} // namespace JxTech
