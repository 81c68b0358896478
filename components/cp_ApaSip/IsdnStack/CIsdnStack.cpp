/*
 * Joins the three layers of an ISDN stack through one queue of messages. The layers append
 * messages, and EmptyQueue hands each to the layer that its type and primitive choose. Work enters
 * by Start, by a call-control request or by Serve, which polls the devices and the timers, and
 * these empty the queue before they return. The stack itself settles cases between the layers,
 * such as when a bus terminal asks for a TEI or gives it up.
 */
#include "IsdnStack/CIsdnStack.h"

#include "IsdnBase/IsdnTrace.h"
#include "platform/Device.h"

#include <cstring>
#include <fcntl.h>

namespace JxTech
{

namespace
{

// The codes are a bit mask with one bit per letter, and several may be set: MdlError('C') |
// MdlError('G') gives "CG". The result is empty when no bit from A to O is set.
std::string SpellMdlErrors(int nCodes)
{
    std::string strCodes;
    for (char cCode = 'A'; cCode <= 'O'; ++cCode)
    {
        if ((nCodes & MdlError(cCode)) != 0)
        {
            strCodes += cCode;
        }
    }
    return strCodes;
}

} // namespace

CIsdnStack::CIsdnStack(IIsdnCCbMessage& rUpward, IIsdnInterfaceEvent* pEvents,
                       const std::vector<CIsdnInterfaceInfo>& rvecInfos, CIsdnTimerMux& rMux)
    : m_rMux(rMux), m_deviceState(*this, *this, rMux), m_lapdState(*this, *this, *this, rMux),
      m_isdnState(rUpward, *this, rMux)
{
    for (const CIsdnInterfaceInfo& rInfo : rvecInfos)
    {
        const int nFd = OpenDevice(rInfo.m_strDevice.CStr(), O_RDWR | O_NONBLOCK);
        if (nFd < 0)
        {
            IsdnL3MsgTrace(eTRACE_ERROR, "Open - Failed to open channel '%s' : %s", rInfo.m_strDevice.CStr(),
                           std::strerror(errno));
            continue;
        }
        IsdnL3MsgTrace(eTRACE_DEBUG, "Open - Create LAPD interface");
        // The data link layer and queued messages refer to the device by address. A deque leaves
        // its elements in place when it grows at the end; a vector would move them.
        m_lapdState.RegisterInterface(m_dequeDevices.emplace_back(nFd, rInfo, pEvents));
        m_isdnState.RegisterInterface(rInfo);
    }
}

void CIsdnStack::Start()
{
    for (CIsdnDevice& rDevice : m_dequeDevices)
    {
        SendPhMessage({.m_pDevice = &rDevice, .m_ePrimitive = ePH_ACTIVATE_REQUEST, .m_bDelayed = true});
        // A point-to-point link needs no activation before its TEI is assigned, and gets it here.
        // On a bus this waits for the activation indication.
        if (!rDevice.m_info.IsMultipoint())
        {
            SendMDlMessage({&rDevice.GetFirstLink(), eMDL_ASSIGN_REQUEST, 0});
        }
    }
    EmptyQueue();
}

void CIsdnStack::DispatchCCbMsg(CIsdnCCbMessage message)
{
    m_isdnState.DispatchCCbMsg(std::move(message));
    EmptyQueue();
}

bool CIsdnStack::Serve(int nWakeUp, bool bWait)
{
    // A device that takes nothing more is read all the same, and so are the others.
    m_vecPolled.clear();
    for (const CIsdnDevice& rDevice : m_dequeDevices)
    {
        // POLLOUT is asked for only while output waits. An idle device is nearly always writable,
        // and poll would return at once each time.
        m_vecPolled.push_back(
            {rDevice.GetDescriptor(), static_cast<short>(rDevice.HasOutput() ? POLLIN | POLLOUT : POLLIN), 0});
    }
    m_vecPolled.push_back({nWakeUp, POLLIN, 0});
    const int nReady =
        poll(m_vecPolled.data(), m_vecPolled.size(), bWait ? m_rMux.GetNextTimerEvent().value_or(-1) : 0);

    const pollfd* pstPolled = m_vecPolled.data();
    for (CIsdnDevice& rDevice : m_dequeDevices)
    {
        // The entries lie in the order of m_dequeDevices, so one pointer runs along. If poll
        // fails, the events are still the zeros set above, and only the timers are served.
        const short nEvents = pstPolled++->revents;
        if ((nEvents & POLLOUT) != 0)
        {
            m_deviceState.OnEventSent(rDevice);
        }
        // POLLERR and POLLHUP come unasked and land here too.
        if ((nEvents & ~POLLOUT) != 0)
        {
            m_deviceState.OnEventRecv(rDevice);
        }
        EmptyQueue();
    }

    // In every pass: a line that never pauses must not hold up the timers.
    const bool bExpired = m_rMux.ServeTimerEvent();
    EmptyQueue();
    return nReady > 0 || bExpired;
}

void CIsdnStack::EmptyQueue()
{
    // The message leaves the queue only after its handler, which works on it by reference.
    // Handlers may append, which keeps that reference valid, but must not call EmptyQueue: it
    // would dispatch the same front message again.
    for (; !m_dequeMessages.empty(); m_dequeMessages.pop_front())
    {
        std::visit([this](auto& rMessage) { DispatchStackMessage(rMessage); }, m_dequeMessages.front());
    }
}

void CIsdnStack::DispatchStackMessage(CIsdnPhMessage& rMessage)
{
    const bool bDown = rMessage.m_ePrimitive == ePH_DATA_REQUEST || rMessage.m_ePrimitive == ePH_ACTIVATE_REQUEST;
    bDown ? m_deviceState.DispatchPhMsg(std::move(rMessage)) : m_lapdState.DispatchPhMsg(std::move(rMessage));
}

void CIsdnStack::DispatchStackMessage(CIsdnMPhMessage& rMessage)
{
    CIsdnDevice& rDevice = *rMessage.m_pDevice;
    if (rMessage.m_ePrimitive == eMPH_ACTIVATE_INDICATION && rDevice.m_info.IsNetworkOfBus())
    {
        SendMDlMessage({&rDevice.GetFirstLink(), eMDL_ASSIGN_REQUEST, nGROUP_TEI});
    }
    else if (rMessage.m_ePrimitive == eMPH_ACTIVATE_INDICATION && rDevice.m_info.IsTerminalOfBus())
    {
        SendDlMessage(CLapdDlMessage::ForLink(rDevice.GetFirstLink(), eDL_ESTABLISH_REQUEST));
    }
    else if (rMessage.m_ePrimitive == eMPH_DEACTIVATE_INDICATION && !m_isdnState.HasCalls(rDevice.GetIfNum()))
    {
        GiveUpTei(rDevice); // The network knows a call by the TEI, and would not find it under another.
    }
}

void CIsdnStack::DispatchStackMessage(CLapdDlMessage& rMessage)
{
    switch (rMessage.m_ePrimitive)
    {
    case eDL_UNIT_DATA_REQUEST:
    case eDL_DATA_REQUEST:
    case eDL_RELEASE_REQUEST:
    case eDL_ESTABLISH_REQUEST:
        return m_lapdState.DispatchDlMsg(std::move(rMessage));
    default:
        return m_isdnState.DispatchDlMsg(std::move(rMessage));
    }
}

void CIsdnStack::DispatchStackMessage(CLapdMDlMessage& rMessage)
{
    CLapdInterface& rLink = *rMessage.m_pLink;
    if (rMessage.m_ePrimitive == eMDL_ERROR_INDICATION)
    {
        return HandleMdlError(rLink, rMessage.m_nValue);
    }
    // Passed without a move, since the primitive and the link are read again below.
    m_lapdState.DispatchMDlMsg(rMessage);

    // A terminal that has lost its TEI asks for another at once.
    if (rMessage.m_ePrimitive == eMDL_REMOVE_REQUEST && rLink.m_rDevice.m_info.IsTerminalOfBus() &&
        rLink.m_rDevice.m_eLineState == CIsdnDevice::eACTIVATED)
    {
        SendDlMessage(CLapdDlMessage::ForLink(rLink, eDL_ESTABLISH_REQUEST));
    }
}

void CIsdnStack::HandleMdlError(CLapdInterface& rLink, int nCodes)
{
    IsdnL3MsgTrace(eTRACE_WARNING, "MDL - Primitive Indication (MDL Error Indication): %s to If (%d)",
                   SpellMdlErrors(nCodes).c_str(), rLink.GetIfNum());

    // A UA that nobody has asked for, or none when one was: the TEI may be in use twice, or not at all.
    if ((nCodes & (MdlError('C') | MdlError('D') | MdlError('G') | MdlError('H'))) == 0)
    {
        return;
    }
    CIsdnDevice& rDevice = rLink.m_rDevice;
    // On a bus the network side checks who holds the TEI and the terminal drops its own; on a
    // point-to-point line GiveUpTei does nothing.
    rDevice.m_info.IsNetworkOfBus() ? m_lapdState.GetTeiNtMgmtState().StartTeiCheck(rDevice, rLink.m_nTei)
                                    : GiveUpTei(rDevice);
}

void CIsdnStack::GiveUpTei(CIsdnDevice& rDevice)
{
    if (rDevice.m_info.IsTerminalOfBus() && !rDevice.m_info.m_bKeepTei)
    {
        m_lapdState.GetTeiTeMgmtState().RemoveTei(rDevice);
    }
}

} // namespace JxTech
