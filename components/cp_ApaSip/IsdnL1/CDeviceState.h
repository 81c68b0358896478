#pragma once

#include "Cap/ByteCursor.h"
#include "IsdnBase/CIsdnTimers.h"
#include "IsdnL1/CIsdnDevice.h"
#include "IsdnL1/Primitives.h"

namespace JxTech
{

// Layer 1 of all lines: activates them, and moves frames to and from their devices. It never blocks.
class CDeviceState
{
public:
    static constexpr size_t uMAX_WRITE_QUEUE = 64;

    CDeviceState(IIsdnPhMessage& rPh, IIsdnMPhMessage& rMPh, CIsdnTimerMux& rMux);

    void DispatchPhMsg(CIsdnPhMessage message); // A Data Request or an Activate Request.

    void OnEventRecv(CIsdnDevice& rDevice); // The descriptor can be read, or has failed: then it is closed.
    void OnEventSent(CIsdnDevice& rDevice); // It can be written.

private:
    enum ETimer
    {
        eT100, // The device must report the activation.
        eT101  // The delay before an activation.
    };
    using TTimer = std::pair<CIsdnDevice*, ETimer>;

    void HandleDataRequest(CIsdnDevice& rDevice, CLapdDlc dlc);
    void HandleControlMessage(CIsdnDevice& rDevice, CByteReader message);
    void ActivateLine(CIsdnDevice& rDevice, bool bDelayed);
    void PhDataRequest(CIsdnDevice& rDevice, CLapdDlc dlc);
    void Report(CIsdnDevice& rDevice, CIsdnDevice::ELineState eState);

    void StartTimer(CIsdnDevice& rDevice, ETimer eTimer);
    void StopTimer(CIsdnDevice& rDevice, ETimer eTimer);
    void OnTimer(CIsdnDevice& rDevice, ETimer eTimer);

    IIsdnPhMessage& m_rPh;
    IIsdnMPhMessage& m_rMPh;
    CIsdnTimers<TTimer> m_timers;
};

} // namespace JxTech
