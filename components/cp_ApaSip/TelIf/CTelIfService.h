#pragma once

#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/ITelIfService.h"
#include "LineControl/LineManagers.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CTelIfProvisionSupplier;

// The service "TelIf": the media side of the unit. It owns the line engine, the RTP engine and their thread, and makes
// them anew at each start.
class CTelIfService final : public CVornService, public ITelIfService, private IDspFailureMgr
{
public:
    CTelIfService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    // Each fails an assertion and answers null while the service does not run.
    ITelIfProvision* GetTelIfProvision() override;
    CLineEngine* GetLineEngine() override;
    CLineEngineProvision* GetLineEngineProvision() override;
    CRtpEngine* GetRtpEngine() override;
    CIsdnEventMultiplexer* GetIsdnEventMux() override;
    IRtpCtrl* GetRtpCtrl() override;
    IPacketCtrl* GetPacketCtrl() override;
    void SetMachineDetectionMgr(IMachineDetectionMgr* pMgr) override;

    CString GetMohStreamingFifoPath() const override { return m_strFifoPath; }

private:
    ~CTelIfService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override { NotifyStopCompleted(true); }
    void OnServiceStopped() override;
    void DspFailure() override;

    void CreateLineEngine();

    CString m_strFifoPath;
    std::unique_ptr<CVornThread> m_pThread;
    CLineEngine* m_pLineEngine = nullptr; // These two end by Release.
    CRtpEngine* m_pRtpEngine = nullptr;
    std::unique_ptr<CLineEngineProvision> m_pLineEngineProvision;
    std::unique_ptr<CIsdnEventMultiplexer> m_pIsdnEventMux;
    std::unique_ptr<CTelIfProvisionSupplier> m_pTelIfProvision;
    bool m_bSrtpInitialized = false;
};

} // namespace JxTech
