#pragma once

#include "SipCore/CSipForkedDialogGrouper.h"

namespace JxTech
{

// Groups the dialogs of a request of the user agent. Each new context learns who talks to whom before it takes its
// first packet.
class CSipUaForkedDialogGrouper final : public CSipForkedDialogGrouper
{
public:
    using CSipForkedDialogGrouper::CSipForkedDialogGrouper;

    JxResult ContextCreated(ISipContext& rNewContext, const CSipPacket& rPacket, void* pOpaque) override;
};

} // namespace JxTech
