#pragma once

#include "IsdnInterface/CIsdnProtocolCtrl.h"

namespace JxTech
{

// The procedures of the global call reference: RESTART both ways, and the peer's SERVICE. Their state is in the marks
// of the B channels.
class CIsdnGlobalCallCtrl
{
public:
    explicit CIsdnGlobalCallCtrl(const CIsdnProtocolCtrl& rProtocol) : m_rProtocol(rProtocol) {}

    void SendRestartIfDue(CIsdnIfDesc& rIf) const;         // And the line has no call, which it would clear.
    static void StopAwaitingAcknowledge(CIsdnIfDesc& rIf); // Of that RESTART: the line takes calls again.
    void HandleManagementRestartRequest(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage) const;
    static void HandleManagementRestartConfirm(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage);
    static void HandleRestartTimeout(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage);
    void HandleManagementServiceRequest(CIsdnIfDesc& rIf, const CIsdnCCbMessage& rMessage) const;

private:
    void ClearCalls(CIsdnIfDesc& rIf, const CIsdnBearer* pBearer, bool bRestart) const; // Null: the held ones.
    void ClearCall(CIsdnCallContext& rCall, bool bRestart) const;

    const CIsdnProtocolCtrl& m_rProtocol;
};

} // namespace JxTech
