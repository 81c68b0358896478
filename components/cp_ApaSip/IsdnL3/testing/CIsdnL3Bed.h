/*
 * Puts the layer 3 machines on one line and stands in for everything around them. Receive parses
 * hex text and hands the message to the machine of a terminal or to that of the global calls,
 * while Request plays the part of call control. The machines get the bed itself as their receiver,
 * so what they send or report comes back through the private overrides into one log. Both methods
 * return that log and empty it.
 */
#pragma once

#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnL3/CIsdnCesState.h"
#include "IsdnL3/CIsdnGlobalState.h"

namespace JxTech
{

// The machines of a bus's terminals and of the global calls, on one line. Its log has the messages that leave, behind
// their TEI, and what is reported.
class CIsdnL3Bed : public CIsdnBench, IIsdnCCbMessage, ILapdDlMessage, IIsdnCesMgr
{
public:
    explicit CIsdnL3Bed(const CIsdnInterfaceInfo& rInfo = MakeLine(true, true)) : m_if(rInfo) {}

    CIsdnMessage Parse(int nTei, const std::string& rstrHex)
    {
        CLapdDlc dlc(FromHex("00 00 00 00 " + rstrHex));
        dlc.SetTei(nTei);
        CIsdnMessage message(m_if.m_info);
        message.ParseDlc(dlc);
        message.ParseIes();
        return message;
    }

    std::string Receive(int nTei, const std::string& rstrHex)
    {
        const CIsdnMessage message = Parse(nTei, rstrHex);
        if (CIsdnCall* pCall = m_if.GetIsdnCall(message.GetDirection(), message.m_header.m_nCallRef, nTei))
        {
            // A test that creates a call must also have added a record for this TEI: a broadcast
            // call is found by any TEI, and the result is used without a check.
            m_ces.DispatchMsg(*pCall->GetCesFromTei(nTei), message);
        }
        else
        {
            // What matches no call ends up here, whatever its call reference.
            m_global.DispatchIsdnMsg(m_if.GetGlobalCall(message.GetDirection()), message);
        }
        return TakeLog();
    }

    // With the elements that the message would have.
    std::string Request(EIsdnCallDirection eDirection, EIsdnPrimitive ePrimitive, const std::string& rstrMessage,
                        const std::string& rstrChannels = "", std::optional<int> nFirst = {})
    {
        // Only the elements of the parsed texts are used. Their header just has to be readable, so
        // its call reference and direction do not matter.
        m_global.DispatchCCbMsg(m_if.GetGlobalCall(eDirection),
                                {.m_call = {},
                                 .m_ePrimitive = ePrimitive,
                                 .m_ies = Parse(0, rstrMessage).m_ies,
                                 .m_nFirst = nFirst,
                                 .m_channelIes = Parse(0, "08 00 46 " + rstrChannels).m_ies});
        return TakeLog();
    }

    CIsdnInterface m_if;
    CIsdnGlobalState m_global{*this, *this, m_mux};
    CIsdnCesState m_ces{*this, *this, m_mux};
    bool m_bDeleteCallAtRelease = false;

private:
    void SendCCbMessage(CIsdnCCbMessage message) override
    {
        Log(CIsdnCCbMessage::ConvertPrimitiveToText(message.m_ePrimitive) +
            (message.m_nFirst ? ' ' + std::to_string(*message.m_nFirst) : ""));
    }
    void SendDlMessage(CLapdDlMessage message) override
    {
        // Only the information field is logged, so the expected texts begin at the protocol
        // discriminator.
        Log(std::to_string(message.m_nTei) + ": " + ToHex(message.m_dlc.GetInformation()));
    }
    void SendMessage(CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes, bool) override
    {
        // An outbound call gets its reference without the flag, so call 5 begins with 08 01 05.
        // Whether the message was to go unacknowledged is not logged.
        const CIsdnHeader header = m_if.MakeHeader(rCall.m_nCallRef, rCall.m_eDirection);
        SendDlMessage(
            {0, eDL_DATA_REQUEST, nTei, CIsdnMessage::GenerateDlc(m_if.m_info, nTei, false, header, eType, rIes)});
    }
    void IntAlertingIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("alerting"); }
    void IntCallProceedingIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("proceeding"); }
    void IntConnectIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("connect"); }
    void IntProgressIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("progress"); }
    void IntInfoIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("info"); }
    void IntReleaseCompleteIndication(CIsdnCall&, CIsdnCes&, CIsdnIes) override { Log("gone"); }
    void IntReleaseIndication(CIsdnCall& rCall, CIsdnCes&, CIsdnIes) override
    {
        Log("release");
        if (m_bDeleteCallAtRelease)
        {
            // The caller's references to the call and to its terminals are dead after this.
            m_if.ReleaseCall(rCall);
        }
    }
};

} // namespace JxTech
