/*
 * Carries packets that nobody has handled from the transport thread to the core thread, where a
 * CANCEL is offered to the transactions once more, and whatever they do not take goes to the
 * application.
 */
#include "SipCore/CSipEntity.h"

#include "SipCore/CoreThread.h"
#include "SipCore/SipCoreResults.h"
#include "SipTransaction/CSipTransactionMgr.h"

namespace JxTech
{

JxResult CSipEntity::EvPacketReceived(const CSipPacket& rPacket, bool bHandled)
{
    if (!bHandled)
    {
        // The task keeps its own reference, because the packet is used after this call has
        // returned.
        PostToCore([this, packet = CSipPacketPtr::Share(&rPacket)] { InternalEvPacketReceived(*packet); });
    }
    return resS_OK;
}

void CSipEntity::InternalEvPacketReceived(const CSipPacket& rPacket)
{
    rPacket.EndWaiting();
    // Tested here, not when posting: both belong to the core thread, and packets already queued
    // are dropped too.
    if (ms_pCoreUser == nullptr || m_bIsShuttingDown)
    {
        JxTrace2(nullptr, g_stSipNode<CSipEntity>,
                 "CSipEntity(%p)::InternalEvPacketReceived-ISipCoreUser not initialized (%p) or CSipEntity shutting "
                 "down (%d). Packet ignored.",
                 this, ms_pCoreUser, m_bIsShuttingDown);
        return;
    }
    // Close behind its INVITE, a CANCEL has passed the transactions before there was one to match it.
    const bool bCancel = rPacket.IsRequest(eSIP_METHOD_CANCEL);
    if (!bCancel || CSipTransaction::ms_pTransactionMgr->EvPacketReceived(rPacket, false) != resS_OK)
    {
        ms_pCoreUser->EvPacketReceived(rPacket);
    }
}

} // namespace JxTech
