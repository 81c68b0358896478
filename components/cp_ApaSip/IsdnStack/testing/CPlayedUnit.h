/*
 * Provides a complete ISDN stack on simulated ports for tests, in one thread and with a clock that
 * moves only when told to. CWiredPorts writes the port files, creates the board and sets each
 * port's side; CPlayedUnit then builds the stack on top and starts it. A request goes in through
 * Ask or the stack's DispatchCCbMsg, Wait serves board and stack until nothing is left to do, and
 * what the stack reports comes back through SendCCbMessage into the log. m_mapCalls links the two
 * directions by keeping the latest call of each line, whether made or received.
 */
#pragma once

#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnIe/CIsdnIeBearerCapability.h"
#include "IsdnIe/CIsdnIeChannelIdentification.h"
#include "IsdnIe/TextIes.h"
#include "IsdnQ931/testing/Describe.h"
#include "IsdnStack/CIsdnStack.h"
#include "platform/played/CPlayedBoard.h"
#include "platform/testing/CBoardCopy.h"

#include <climits>
#include <fcntl.h>

namespace JxTech
{

// A played board whose ISDN ports are all on one wire, and set up as the lines say.
class CWiredPorts
{
public:
    explicit CWiredPorts(std::vector<CIsdnInterfaceInfo> vecLines) : m_vecLines(std::move(vecLines))
    {
        std::string strList;
        for (int nLine = 0; CIsdnInterfaceInfo & rLine : m_vecLines)
        {
            // strNumber gets the value before the increment, so below nLine is already one ahead:
            // the second line has strNumber 1 and nLine 2.
            const std::string strNumber = std::to_string(rLine.m_nIfNum = nLine++);
            const std::string strFile = "/dev/isdn/bri-" + strNumber;
            // A line that already names its device keeps it and gets neither a port file nor a
            // place in the list.
            if (rLine.m_strDevice.IsEmpty())
            {
                rLine.m_strDevice.Assign("/dev/isdn/d-" + strNumber);
                strList += "bri[" + strNumber + "].device=" + strFile + "\n";
                // Every port but the first is cabled to bri-0, which puts them all on one wire.
                m_copy.Write(strFile, "type=bri\ntimeslot_first=0\ntimeslot_count=2\nD_channel=/dev/isdn/d-" +
                                          strNumber + (nLine > 1 ? "\ncable=/dev/isdn/bri-0\n" : "\n"));
            }
        }
        m_copy.Write("/dev/userport/userport0", strList);
        // m_board is an optional so that the board can be created after its files have been
        // written.
        m_board.emplace();
        // Recording starts before there is a stack, so TakeFrames also has the frames with which
        // the link first comes up.
        GetWire().KeepFrames(1000);
        for (const CIsdnInterfaceInfo& rLine : m_vecLines)
        {
            const std::string_view mode = rLine.IsNetworkSide() ? "port_mode=NT" : "port_mode=TE";
            const CPacketSocket file(OpenDevice(("/dev/isdn/bri-" + std::to_string(rLine.m_nIfNum)).c_str(), O_WRONLY));
            WriteDevice(file.GetDescriptor(), mode.data(), mode.size());
        }
    }

    CIsdnWire& GetWire() { return m_board->GetPort<CPlayedIsdnPort>("Bri1")->GetWire(); }
    std::vector<CIsdnWire::SFrame> TakeFrames() { return GetWire().TakeFrames(); }

    // With the elements that every protocol demands of it.
    CIsdnCCbMessage MakeRequest(const CIsdnCCbCall& rCall, EIsdnPrimitive ePrimitive) const
    {
        CIsdnCCbMessage request{rCall, ePrimitive};
        if (ePrimitive == eISDN_SETUP_REQUEST)
        {
            request.m_ies.Add<CIsdnIeBearerCapability>().m_eLayer1 = eLAYER1_G711_ALAW;
            request.m_ies.Add<CIsdnIeCalledPartyNumber>().SetDigits("100");
        }
        if (ePrimitive == eISDN_SETUP_REQUEST || ePrimitive == eISDN_PROCEEDING_REQUEST)
        {
            auto& rChannel = request.m_ies.Add<CIsdnIeChannelIdentification>();
            // The line number is used as an index, which holds because the constructor numbers the
            // lines by position.
            rChannel.m_eInterfaceType =
                m_vecLines[rCall.m_nIfNum].IsBasicRate() ? eCHANNEL_ID_BASIC : eCHANNEL_ID_PRIMARY;
            rChannel.AddChannelSet(1);
        }
        if (ePrimitive == eISDN_DISCONNECT_REQUEST)
        {
            request.m_ies.Add(CIsdnIeCause(eLOCATION_USER, eISDN_CAUSE_NORMAL_CLEARING));
        }
        return request;
    }

    std::vector<CIsdnInterfaceInfo> m_vecLines;
    // Declared before the board, and so destroyed after it.
    CBoardCopy m_copy;
    std::optional<CPlayedBoard> m_board;
};

// The whole stack on those ports, without its thread and on a clock that is moved by hand. The log has what the lines'
// calls tell the service: "1 Setup Indication".
class CPlayedUnit final : public CWiredPorts, private IIsdnCCbMessage
{
public:
    explicit CPlayedUnit(std::vector<CIsdnInterfaceInfo> vecLines) : CWiredPorts(std::move(vecLines))
    {
        // Start belongs in the body: by then m_mapCalls and m_log, which are declared after the
        // stack, exist for the messages it sends.
        m_stack.Start();
        // Gives the links time to come up. The log of this time is dropped, but the frames stay on
        // record.
        Wait(4000);
    }

    // Each answers what has been logged since.
    std::string Settle() { return Wait(0); }
    std::string Wait(uint64_t uMs)
    {
        const uint64_t uEndMs = m_uNowMs + uMs;
        // Serves once before the clock moves and once after each step, so Wait(0) still handles
        // all that is due now.
        for (Serve(); m_uNowMs < uEndMs; Serve())
        {
            // Jumps to the next timer or to the end, whichever is nearer. With a timer due in 700
            // ms, Wait(2000) moves 700 ms, serves, and then has 1300 ms left; with no timer it
            // goes straight to the end.
            m_uNowMs += std::min<uint64_t>(m_mux.GetNextTimerEvent().value_or(INT_MAX), uEndMs - m_uNowMs);
        }
        return m_log.TakeLog();
    }

    // In the line's latest call; a Setup Request begins one.
    std::string Ask(int nLine, EIsdnPrimitive ePrimitive)
    {
        if (ePrimitive == eISDN_SETUP_REQUEST)
        {
            const int nCallRef = m_stack.GetIfFromIfNum(nLine)->GetNextCallRef();
            m_mapCalls[nLine] = {nLine, nCallRef};
        }
        // For a called line the map entry comes from SendCCbMessage, so its answers go to the call
        // last indicated there.
        m_stack.DispatchCCbMsg(MakeRequest(m_mapCalls[nLine], ePrimitive));
        return Settle();
    }

    // False when the call is not active at both ends afterwards.
    bool Connect(int nCaller, int nCalled)
    {
        // Each Ask settles, so a message has reached the other side before the next request is
        // made. The order is that of a normal call and cannot be changed.
        Ask(nCaller, eISDN_SETUP_REQUEST);
        Ask(nCalled, eISDN_PROCEEDING_REQUEST);
        Ask(nCalled, eISDN_ALERTING_REQUEST);
        Ask(nCalled, eISDN_SETUP_RESPONSE);
        Ask(nCaller, eISDN_SETUP_COMPLETE_REQUEST);
        return IsActive(nCaller) && IsActive(nCalled);
    }

    // False when a line has a call left.
    bool Clear(int nClearing, int nOther)
    {
        Ask(nClearing, eISDN_DISCONNECT_REQUEST);
        Ask(nOther, eISDN_RELEASE_REQUEST);
        return IsIdle(nClearing) && IsIdle(nOther);
    }

    bool IsIdle(int nLine) { return m_stack.GetIfFromIfNum(nLine)->GetIsdnCall(0) == nullptr; }
    bool IsActive(int nLine)
    {
        const CIsdnCCbCall& rHandle = m_mapCalls[nLine];
        // The lookup gives null once the call has ended, which counts as not active.
        const CIsdnCall* pCall =
            m_stack.GetIfFromIfNum(nLine)->GetIsdnCall(rHandle.m_eDirection, rHandle.m_nCallRef, rHandle.m_nTei);
        return pCall != nullptr && GetCallStateValue(pCall->m_eState) == eCALL_STATE_ACTIVE;
    }

    uint64_t m_uNowMs = 0;
    // The clock, the timers and the stack must stay in this order: the timers read m_uNowMs, and
    // the stack is built with m_mux and destroyed before it.
    CIsdnTimerMux m_mux{[this] { return m_uNowMs; }};
    CIsdnStack m_stack{*this, nullptr, m_vecLines, m_mux};
    std::map<int, CIsdnCCbCall> m_mapCalls;

private:
    void Serve()
    {
        m_board->Step();
        // Repeats until the stack returns false, so that work caused by one message is done within
        // the same step.
        while (m_stack.Serve(-1, false))
        {
        }
    }

    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        // A new call replaces the line's former one in the map, even if that one still exists.
        if (message.m_ePrimitive == eISDN_SETUP_INDICATION)
        {
            m_mapCalls[message.m_call.m_nIfNum] = message.m_call;
        }
        // Messages on the global call reference, such as those of a restart, belong to no call and
        // would upset the exact texts that tests compare.
        if (message.m_call.m_nCallRef != CIsdnCCbCall::nGLOBAL_CALL_REF)
        {
            m_log.Log(std::to_string(message.m_call.m_nIfNum) + " " + Describe(message));
        }
    }

    CIsdnBench m_log;
};

} // namespace JxTech
