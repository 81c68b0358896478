#pragma once

#include "IsdnL1/CDeviceState.h"
#include "IsdnL2/CLapdState.h"
#include "IsdnQ931/CIsdnState.h"

#include <poll.h>
#include <variant>

namespace JxTech
{

// The three layers of all lines, and the queue through which they talk to each other. It has no thread and no lock.
//
//     CIsdnState      call control       the service's requests, DL indications
//     CLapdState      the data links     DL requests, MDL requests, PH indications
//     CDeviceState    the D channels     PH requests, what the devices have to read
class CIsdnStack final : private IIsdnPhMessage,
                         private IIsdnMPhMessage,
                         private ILapdDlMessage,
                         private ILapdMDlMessage
{
public:
    // Opens the lines' devices, and leaves out those that do not open. The receivers and the timers outlive it.
    CIsdnStack(IIsdnCCbMessage& rUpward, IIsdnInterfaceEvent* pEvents, const std::vector<CIsdnInterfaceInfo>& rvecInfos,
               CIsdnTimerMux& rMux);

    // Each of these returns with the queue empty: whatever followed from it has been done.
    void Start();
    void DispatchCCbMsg(CIsdnCCbMessage message);

    // Waits for the devices, the first timer and nWakeUp, which it does not read; then serves each device once, and one
    // timer. False when there was nothing to do.
    bool Serve(int nWakeUp, bool bWait);

    // Into the queue, which the next of the calls above empties.
    void SendDlMessage(CLapdDlMessage message) override { m_dequeMessages.emplace_back(std::move(message)); }

    CIsdnInterface* GetIfFromIfNum(int nIfNum) { return m_isdnState.GetIfFromIfNum(nIfNum); }

private:
    using TMessage = std::variant<CIsdnPhMessage, CIsdnMPhMessage, CLapdDlMessage, CLapdMDlMessage>;

    void SendPhMessage(CIsdnPhMessage message) override { m_dequeMessages.emplace_back(std::move(message)); }
    void SendMPhMessage(CIsdnMPhMessage message) override { m_dequeMessages.emplace_back(message); }
    void SendMDlMessage(CLapdMDlMessage message) override { m_dequeMessages.emplace_back(message); }

    void EmptyQueue();
    void DispatchStackMessage(CIsdnPhMessage& rMessage);
    void DispatchStackMessage(CIsdnMPhMessage& rMessage);
    void DispatchStackMessage(CLapdDlMessage& rMessage);
    void DispatchStackMessage(CLapdMDlMessage& rMessage);
    void HandleMdlError(CLapdInterface& rLink, int nCodes);
    void GiveUpTei(CIsdnDevice& rDevice);

    CIsdnTimerMux& m_rMux;
    std::deque<CIsdnDevice> m_dequeDevices;
    std::vector<pollfd> m_vecPolled; // The devices, and then the wake-up.
    std::deque<TMessage> m_dequeMessages;
    CDeviceState m_deviceState;
    CLapdState m_lapdState;
    CIsdnState m_isdnState;
};

} // namespace JxTech
