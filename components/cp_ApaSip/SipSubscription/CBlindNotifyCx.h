#pragma once

#include "SipBase/CSipCx.h"

namespace JxTech
{

// Answers the NOTIFYs that come without a subscription: waiting messages, and, where the operator allows them, the
// commands to check the configuration and to reboot.
class CBlindNotifyCx final : public CSipModule<IBlindNotifyCtrl, ISipContextSnapshot>, private CSipCx
{
public:
    static JxResult InitializeCBlindNotifyCx();
    static void FinalizeCBlindNotifyCx();

    using CSipModule::CSipModule;
    ~CBlindNotifyCx() override;

    JxResult Initialize(CStorage* pStorage) override;
    JxResult HandlePacket(const CSipPacket& rRequest) override;
    unsigned TraceContexts() override;

private:
    void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    // True: it was valid.
    bool Answer(ISipServerEventControl& rControl, const CSipPacket& rNotify);
};

} // namespace JxTech
