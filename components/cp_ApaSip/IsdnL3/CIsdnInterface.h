#pragma once

#include "IsdnL3/CIsdnCall.h"
#include "IsdnL3/CIsdnGlobalCall.h"
#include "IsdnL3/CIsdnHeader.h"

namespace JxTech
{

// One line as layer 3 sees it, with its calls.
class CIsdnInterface
{
public:
    // QSIG is symmetrical: here it is always the user side of a point-to-point line.
    explicit CIsdnInterface(const CIsdnInterfaceInfo& rInfo);
    CIsdnInterface(const CIsdnInterface&) = delete;
    CIsdnInterface& operator=(const CIsdnInterface&) = delete;

    int GetIfNum() const { return m_info.m_nIfNum; }
    int GetCallRefLength() const { return m_info.IsBasicRate() ? 1 : 2; }
    int GetTimerMs(EIsdnL3TimerId eTimer) const { return GetL3TimerMs(eTimer, m_info.IsNetworkSide()); }

    // For a message that this side sends in that call.
    CIsdnHeader MakeHeader(int nCallRef, EIsdnCallDirection eDirection,
                           EIsdnProtocolDiscriminator ePd = eISDN_PD_Q931) const;

    // A list with one cause, which has arisen here.
    CIsdnIes MakeCause(EIsdnIeCauseValue eCause, std::span<const uint8_t> diagnostics = {}) const;
    CIsdnIes MakeExpiryCause(EIsdnL3TimerId eTimer) const; // With the timer's three digits.

    // The next that no outbound call holds; when all are held, the next.
    int GetNextCallRef();

    CIsdnCall& CreateCall(int nCallRef, EIsdnCallDirection eDirection, bool bBroadcast, int nTei);
    bool ReleaseCall(const CIsdnCall& rCall); // Deletes it.

    // A broadcast call is found by any TEI, and so is each call on the user side of a bus, which has one at a time.
    CIsdnCall* GetIsdnCall(EIsdnCallDirection eDirection, int nCallRef, int nTei) const;
    CIsdnCall* GetIsdnCall(size_t uIndex) const; // In the order of their creation; null past the last.

    CIsdnGlobalCall& GetGlobalCall(EIsdnCallDirection eDirection)
    {
        return eDirection == eISDN_INBOUND ? m_inboundGlobalCall : m_outboundGlobalCall;
    }

    CIsdnInterfaceInfo m_info;
    EIsdnProtocolDiscriminator m_eMaintenancePd; // That of the last maintenance message, and what answers it.
    EIsdnMsgType m_eServiceAcknowledge = eISDN_MSG_SERVICE_ACKNOWLEDGE;
    bool m_bLineDown = false; // Layer 1 has said so.
    bool m_bLinkUp = false;   // On the network side of a bus: that of the terminal that was heard of last.

private:
    int m_nNextCallRef = 1;
    std::vector<std::unique_ptr<CIsdnCall>> m_vecpCall;
    CIsdnGlobalCall m_inboundGlobalCall{*this, eISDN_INBOUND};
    CIsdnGlobalCall m_outboundGlobalCall{*this, eISDN_OUTBOUND};
};

} // namespace JxTech
