#pragma once

#include "SipCore/ISipContext.h"

namespace JxTech
{

// The dialogs that one request has made, one context for each.
class ISipForkedDialogGrouper
{
public:
    // The answer to EvNewForkedDialog: the context takes the packet and with it the new dialog. The opaque value is
    // that of the group while it does so.
    virtual JxResult ContextCreated(ISipContext& rNewContext, const CSipPacket& rPacket, void* pOpaque) = 0;

    // For the contexts of the group: every received packet is offered here first. resFE_FAIL: handle it yourself.
    virtual JxResult OnPacketReceived(const CSipPacket& rPacket) = 0;
    // Takes the group off the context.
    virtual void ContextCleared(IPrivateSipContext& rContext) = 0;

    // Whether a packet belongs to the request, or to one of its dialogs.
    virtual bool MatchPacket(const CSipPacket& rPacket) const = 0;
    virtual const CToken& GetCreatingMethod() const = 0;
    virtual void* GetCurrentOpaque() const = 0; // While a new context takes its first packet.

protected:
    ~ISipForkedDialogGrouper() = default;
};

class ISipForkedDialogGrouperMgr
{
public:
    // One more dialog was made. The manager has a context created for it and answers with ContextCreated, within the
    // call or later; without an answer the dialog is ignored.
    virtual void EvNewForkedDialog(std::shared_ptr<ISipForkedDialogGrouper> pGrouper, const CSipPacket& rPacket,
                                   IPrivateSipContext& rOriginatorContext) = 0;

protected:
    ~ISipForkedDialogGrouperMgr() = default;
};

} // namespace JxTech
