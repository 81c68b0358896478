#pragma once

#include "SipBase/CSipCx.h"
#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"
#include "SipKeepAlive/CKeepAliveCxBase.h"

namespace JxTech
{

// Watches a server with OPTIONS requests. Whatever it answers shows that it is there.
class CKeepAliveCx final : public CKeepAliveCxBase, private CSipCx, private ISipCoreOutputControllingMgr
{
public:
    // Null when the stack has no context for it.
    static std::unique_ptr<CKeepAliveCx> Create(CStorage& rStorage, const CFqdn& rDestination);
    ~CKeepAliveCx() override;

    unsigned TraceContexts() const;

private:
    using CKeepAliveCxBase::CKeepAliveCxBase;
    const char* CreateContext(); // What has failed, or null.

    void OnStarted() override;
    void OnStopped(bool bNotify) override;
    void Probe() override;
    CString GetUser() const;
    void OnResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse);
    void OnRequestEnded(bool bReachable, const char* pszTrace);

    void EvProgress(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvSuccess(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                        CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres) override;

    uintptr_t m_uRequest = 0; // The last one. What becomes of those before a new start does not count.
    bool m_bRequestOutstanding = false;
    bool m_bNotifyOnStop = false; // The stop waits for the outcome of that request.
};

} // namespace JxTech
