#pragma once

#include "IsdnInterface/CIsdnCallContext.h"

namespace JxTech
{

// Chooses the elements of each request to the stack, and judges those that come from it. What is to be remembered of a
// call it leaves in its context.
class CIsdnProtocolCtrl
{
public:
    using CContext = CIsdnCallContext;

    void Initialize(IIsdnCCbMessage& rStack) { m_pStack = &rStack; }
    void Send(CIsdnCCbMessage message) const { m_pStack->SendCCbMessage(std::move(message)); }

    // eHairpinLaw: that of the ISDN line from which the call comes.
    void SendSetupRequest(CContext& rCall, const CCallProperties& rCalling, const CCallProperties& rCalled,
                          std::optional<EIsdnIeLayer1Protocol> eHairpinLaw) const;
    void SendMoreInfoRequest(CContext& rCall) const;
    void SendCallProceedingRequest(CContext& rCall, bool bInband) const;
    void SendAlertingRequest(CContext& rCall, const CCallProperties& rProperties) const;
    void SendProgressRequest(CContext& rCall, const CCallProperties& rProperties, bool bInband,
                             bool bForceInbandPi = false, unsigned uCause = uCAUSE_NONE) const;
    void SendSetupResponse(CContext& rCall, const CCallProperties& rProperties, bool bInband) const;
    void SendSetupCompleteRequest(CContext& rCall) const;
    void SendSignalRequest(CContext& rCall) const;
    void SendNotifyRequest(CContext& rCall, EIsdnIeNiNotificationDescription eDescription) const;
    void SendDisconnectRequest(CContext& rCall, unsigned uCause, bool bInband) const;
    void SendReleaseRequest(CContext& rCall, unsigned uCause, bool bInband) const;
    void SendRejectRequest(CContext& rCall, unsigned uCause) const;
    void SendRejectRequest(const CIsdnIfDesc& rIf, const CIsdnCCbMessage& rReceived, unsigned uCause) const;
    void SendRestartRequest(CContext& rCall, unsigned uCause) const; // The stack forgets the call without a word.
    void SendHoldConfirm(CContext& rCall) const;
    void SendHoldReject(CContext& rCall, unsigned uCause) const;
    void SendRetrieveConfirm(CContext& rCall) const;
    void SendRetrieveReject(CContext& rCall, unsigned uCause) const;
    void SendFacCallRerouteingRequest(CContext& rCall, const CCallProperties& rRerouteing) const;
    void SendFacDivertLegInfoRequest(CContext& rCall, const CCallProperties& rProperties) const;

    // Answers the rank of the one that is accepted, or -1 and a cause.
    static int CheckIeBearerCap(const CContext& rCall, const CIsdnIes& rIes, CIsdnIeBearerCapability& rAccepted,
                                unsigned& ruCause);
    static void CheckIeCallingPartyNumber(const CContext& rCall, const CIsdnIes& rIes, CCallProperties& rCalling);
    static unsigned CheckIeCause(const CContext& rCall, const CIsdnIes& rIes, unsigned uOtherwise);
    static void CheckIeProgressInd(CContext& rCall, const CIsdnIes& rIes);
    static void CheckIeSignal(CContext& rCall, const CIsdnIes& rIes);
    static void HandleStatusIndication(CContext& rCall, const CIsdnIes& rIes, bool bIncompatibleState);
    static bool IsCalledPartyNumberComplete(const CIsdnIes& rIes)
    {
        return rIes.GetIe(eISDN_IE_SENDING_COMPLETE) != nullptr;
    }

private:
    void Send(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const;
    void SendUnlessEmpty(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const;
    void SendHoldAnswer(const CContext& rCall, EIsdnPrimitive ePrimitive, CIsdnIes ies) const;

    IIsdnCCbMessage* m_pStack = nullptr;
};

} // namespace JxTech
