#include "IsdnL1/CDeviceState.h"

#include "IsdnBase/IsdnTrace.h"
#include "platform/Device.h"

#include <cerrno>
#include <unistd.h>
#include <utility>

namespace JxTech
{

namespace
{

// A control message is this tag and a primitive. No frame begins so.
constexpr uint8_t auCONTROL_TAG[] = {'T', 'L', 'Q', 0};

// By ETimer: milliseconds and name.
constexpr SIsdnText astDEVICE_TIMERS[] = {{30000, "T100"}, {3000, "T101"}};

const char* GetPath(const CIsdnDevice& rDevice)
{
    return rDevice.m_info.m_strDevice.CStr();
}

// The error, or 0.
int Write(const CIsdnDevice& rDevice, const CLapdDlc& rDlc)
{
    if (WriteDevice(rDevice.GetDescriptor(), rDlc.GetOctets().data(), rDlc.GetLength()) >= 0)
    {
        return 0;
    }
    return errno == EINTR ? EAGAIN : errno;
}

void TracePrimitive(const CIsdnDevice& rDevice, EIsdnPhPrimitive ePrimitive)
{
    IsdnL1Trace(eTRACE_DEBUG, "PH - Primitive request (%s) to If (%d)",
                CIsdnPhMessage::ConvertPrimitiveToText(ePrimitive), rDevice.GetIfNum());
}

void TraceUnexpected(const CIsdnDevice& rDevice, EIsdnPhPrimitive ePrimitive)
{
    IsdnL1Trace(eTRACE_ERROR, "ISDN Dev %d: Unexpected primitive %s", rDevice.GetIfNum(),
                CIsdnPhMessage::ConvertPrimitiveToText(ePrimitive));
}

} // namespace

CDeviceState::CDeviceState(IIsdnPhMessage& rPh, IIsdnMPhMessage& rMPh, CIsdnTimerMux& rMux)
    : m_rPh(rPh), m_rMPh(rMPh), m_timers(rMux, [this](const TTimer& rTimer) { OnTimer(*rTimer.first, rTimer.second); })
{
}

void CDeviceState::DispatchPhMsg(CIsdnPhMessage message)
{
    CIsdnDevice& rDevice = *message.m_pDevice;
    TracePrimitive(rDevice, message.m_ePrimitive);
    switch (message.m_ePrimitive)
    {
    case ePH_DATA_REQUEST:
        return HandleDataRequest(rDevice, std::move(message.m_dlc));
    case ePH_ACTIVATE_REQUEST:
        return ActivateLine(rDevice, message.m_bDelayed);
    default:
        return TraceUnexpected(rDevice, message.m_ePrimitive);
    }
}

// A frame that meets a sleeping line wakes it, and is lost: the layers above repeat.
void CDeviceState::HandleDataRequest(CIsdnDevice& rDevice, CLapdDlc dlc)
{
    if (rDevice.m_eLineState == CIsdnDevice::eACTIVATED)
    {
        PhDataRequest(rDevice, std::move(dlc));
    }
    else if (rDevice.m_eLineState == CIsdnDevice::eDEACTIVATED)
    {
        IsdnL1Trace(eTRACE_DEBUG,
                    "PH - Primitive request (PH Activate Request) to If (%d) to activate line, waiting...",
                    rDevice.GetIfNum());
        ActivateLine(rDevice, false);
    }
}

void CDeviceState::ActivateLine(CIsdnDevice& rDevice, bool bDelayed)
{
    if (rDevice.m_eLineState != CIsdnDevice::eDEACTIVATED || rDevice.GetDescriptor() < 0)
    {
        return;
    }
    if (bDelayed)
    {
        StartTimer(rDevice, eT101);
        return;
    }
    uint8_t auRequest[8];
    CSpanWriter request(auRequest);
    request.WriteBytes(auCONTROL_TAG);
    request.Write<uint32_t>(ePH_ACTIVATE_REQUEST);
    PhDataRequest(rDevice, CLapdDlc(auRequest));
    StartTimer(rDevice, eT100);
    rDevice.m_eLineState = CIsdnDevice::eACTIVATION_REQUESTED;
}

void CDeviceState::PhDataRequest(CIsdnDevice& rDevice, CLapdDlc dlc)
{
    // No frame overtakes those that wait.
    const int nError = rDevice.HasOutput() ? EAGAIN : Write(rDevice, dlc);
    if (nError == EAGAIN && rDevice.m_dequeWrite.size() < uMAX_WRITE_QUEUE)
    {
        IsdnL1Trace(
            eTRACE_ERROR,
            "PhDataRequest - Failed to write to device '%s' : %s - Waiting for the device to empty the write queue",
            GetPath(rDevice), strerror(nError));
        rDevice.m_dequeWrite.push_back(std::move(dlc));
    }
    else if (nError != 0)
    {
        IsdnL1Trace(eTRACE_ERROR, "PhDataRequest - Failed to write to device '%s' : %s", GetPath(rDevice),
                    nError == EAGAIN ? "the write queue is full" : strerror(nError));
    }
}

void CDeviceState::OnEventSent(CIsdnDevice& rDevice)
{
    for (; rDevice.HasOutput(); rDevice.m_dequeWrite.pop_front())
    {
        const int nError = Write(rDevice, rDevice.m_dequeWrite.front());
        if (nError == EAGAIN)
        {
            return;
        }
        if (nError == 0)
        {
            IsdnL1Trace(eTRACE_DEBUG, "OnEventSent - Succeeded in retrying to write to device '%s'", GetPath(rDevice));
        }
        else
        {
            IsdnL1Trace(eTRACE_ERROR, "OnEventSent - Failed to write to device '%s' : %s - No more retries",
                        GetPath(rDevice), strerror(nError));
        }
    }
}

void CDeviceState::OnEventRecv(CIsdnDevice& rDevice)
{
    uint8_t auBuffer[nMAX_DLC_SIZE];
    const ssize_t nSize = read(rDevice.GetDescriptor(), auBuffer, sizeof(auBuffer));
    const int nError = nSize < 0 ? errno : 0;
    if (nError == EAGAIN || nError == EINTR)
    {
        return;
    }
    if (nSize <= 0)
    {
        // It would be readable for ever.
        IsdnL1Trace(eTRACE_ERROR, "OnEventRecv - Failed to read device '%s' : %s", GetPath(rDevice),
                    nSize == 0 ? "end of file" : strerror(nError));
        rDevice.Close();
        Report(rDevice, CIsdnDevice::eDEACTIVATED);
        return;
    }
    if (nSize == nMAX_DLC_SIZE)
    {
        IsdnL1Trace(eTRACE_ERROR, "OnEventRecv - Frame of device '%s' fills the buffer", GetPath(rDevice));
    }

    const std::span<const uint8_t> octets(auBuffer, static_cast<size_t>(nSize));
    CByteReader message(octets);
    if (std::ranges::equal(message.ReadBytes(sizeof(auCONTROL_TAG)), auCONTROL_TAG))
    {
        HandleControlMessage(rDevice, message);
    }
    else
    {
        m_rPh.SendPhMessage({&rDevice, ePH_DATA_INDICATION, CLapdDlc(octets)});
    }
}

void CDeviceState::HandleControlMessage(CIsdnDevice& rDevice, CByteReader message)
{
    const EIsdnPhPrimitive ePrimitive{message.Read<uint32_t>()};
    TracePrimitive(rDevice, ePrimitive);
    switch (ePrimitive)
    {
    case ePH_ACTIVATE_INDICATION:
        rDevice.m_dequeWrite.clear();
        return Report(rDevice, CIsdnDevice::eACTIVATED);
    case ePH_DEACTIVATE_INDICATION:
        return Report(rDevice, CIsdnDevice::eDEACTIVATED);
    case ePH_FRAME_SLIP_INDICATION:
        if (rDevice.m_pEvents != nullptr)
        {
            rDevice.m_pEvents->NotifyEvent(IIsdnInterfaceEvent::uFRAME_SLIP_DETECTED, {rDevice.m_info.m_strDevice});
        }
        return IsdnL1Trace(eTRACE_ERROR, "ISDN Device (%s) - Frame slip detected!", GetPath(rDevice));
    case ePH_SENDING_YELLOW_ALARM_INDICATION:
    case ePH_RECEIVING_YELLOW_ALARM_INDICATION:
        return IsdnL1Trace(eTRACE_ERROR, "ISDN Device (%s) - %s Yellow alarm %s", GetPath(rDevice),
                           ePrimitive == ePH_SENDING_YELLOW_ALARM_INDICATION ? "Send" : "Received",
                           message.Read() != 0 ? "ON" : "OFF");
    default:
        return TraceUnexpected(rDevice, ePrimitive);
    }
}

// A line that is down is asked for again. The exchange may only let it rest between two calls, and nobody else wakes a
// peer that has just been plugged in.
void CDeviceState::Report(CIsdnDevice& rDevice, CIsdnDevice::ELineState eState)
{
    const bool bActive = eState == CIsdnDevice::eACTIVATED;
    const CIsdnDevice::ELineState eFormer = std::exchange(rDevice.m_eLineState, eState);
    StopTimer(rDevice, eT100);
    m_rMPh.SendMPhMessage({&rDevice, bActive ? eMPH_ACTIVATE_INDICATION : eMPH_DEACTIVATE_INDICATION});
    m_rPh.SendPhMessage({&rDevice, bActive ? ePH_ACTIVATE_INDICATION : ePH_DEACTIVATE_INDICATION});
    if (!bActive)
    {
        ActivateLine(rDevice, eFormer != CIsdnDevice::eACTIVATED);
    }
}

void CDeviceState::StartTimer(CIsdnDevice& rDevice, ETimer eTimer)
{
    const auto [nDurationMs, pszName] = astDEVICE_TIMERS[eTimer];
    if (m_timers.Start({&rDevice, eTimer}, nDurationMs))
    {
        IsdnL1Trace(eTRACE_DEBUG, "%d) Starting %s Timer", rDevice.GetIfNum(), pszName);
    }
    else
    {
        IsdnL1Trace(eTRACE_WARNING, "%d) Timer %s not started because it's running", rDevice.GetIfNum(), pszName);
    }
}

void CDeviceState::StopTimer(CIsdnDevice& rDevice, ETimer eTimer)
{
    IsdnL1Trace(eTRACE_DEBUG, "%d) Stopping %s Timer", rDevice.GetIfNum(), astDEVICE_TIMERS[eTimer].m_pszText);
    m_timers.Stop({&rDevice, eTimer});
}

void CDeviceState::OnTimer(CIsdnDevice& rDevice, ETimer eTimer)
{
    IsdnL1Trace(eTRACE_DEBUG, "ISDN if %d: Timer %s expired", rDevice.GetIfNum(), astDEVICE_TIMERS[eTimer].m_pszText);
    if (eTimer == eT100)
    {
        Report(rDevice, CIsdnDevice::eDEACTIVATED);
    }
    else
    {
        ActivateLine(rDevice, false);
    }
}

} // namespace JxTech
