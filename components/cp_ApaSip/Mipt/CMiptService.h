#pragma once

#include "Events/IQosEvents.h"
#include "Interfaces/CApaSipComponentBase.h"
#include "Interfaces/ICapsProvision.h"
#include "MediaTransport/EPcmEncoding.h"
#include "MediaTransport/MediaStatistics.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CMiptCallObserver;
class CMiptProvisionSupplier;
class CRtpEngine;

// "Mipt": the media settings of the lines. It gives them to the line engine and the transports, answers SIP's questions
// about them, keeps the statistics of RTP, and has a channel's samples captured.
class CMiptService final : public CVornService, public IRtpStatisticsMgr, private IQosEvents
{
public:
    static constexpr char szTEXT_KEY[] = "Mipt";
    static constexpr uint16_t uNUM_KEY = 1600;
    static constexpr unsigned uTIMER_PERIOD = 0;

    // What a line's media may cost its DSP, which runs fewer channels for it.
    struct SChannelNeeds
    {
        bool m_bSrtp;
        bool m_bCompression;
        EPcmEncoding m_eEncoding;
    };
    static SChannelNeeds GetChannelNeeds(ICapsProvision& rCaps, unsigned uLineId);

    CMiptService();
    JxResult Initialize(CApaSipComponentBase* pComponent);

    ICapsProvision* GetCapsProvision(); // It lasts from the start to the stop; otherwise null, after an assertion.

    void EvConnectionClosed(const CRtpMonitoredStatistics& rTotal,
                            const CRtpMonitoredStatistics& rDifferential) override;

    // From its supplier.
    void CollectionPeriodReset();
    void ApplyPcmCaptureA(); // Later: it may wait for the call manager, which the supplier must not do under its lock.

private:
    ~CMiptService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvServiceClassDiffServChangedA(uint32_t uServiceClass, uint8_t, bool) override { ApplyMarks(uServiceClass); }
    void EvServiceClassTrafficClassChangedA(uint32_t uServiceClass, uint8_t, bool) override
    {
        ApplyMarks(uServiceClass);
    }
    void EvServiceClassUserPriorityChangedA(uint32_t uServiceClass, uint32_t, bool) override
    {
        ApplyMarks(uServiceClass);
    }

    bool IsRunning() const { return m_pRtpEngine != nullptr; }
    void ConfigureChannels();
    void ConfigureTransports();
    void ApplyMarks(unsigned uServiceClass);
    void ApplyPcmCapture();
    void SetPcmCapturePerCallA(unsigned uChannel);
    void EndPeriod();
    void NotifyStatistics(const SVornMsgInfo& rstMessage, const CRtpMonitoredStatistics& rStatistics) const;

    CApaSipComponentBase* m_pComponent = nullptr;
    std::unique_ptr<CMiptProvisionSupplier> m_pSupplier;
    CRtpEngine* m_pRtpEngine = nullptr;
    CRtpMonitoredStatistics m_period;

    std::unique_ptr<CMiptCallObserver> m_pCallObserver; // While the capture is on, and names no line.
    unsigned m_uMarkedCallChannel = 0;
};

} // namespace JxTech
