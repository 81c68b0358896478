#pragma once

#include "IsdnBase/CIsdnTimers.h"
#include "IsdnL3/CIsdnInterface.h"
#include "IsdnL3/CIsdnMessage.h"

namespace JxTech
{

// What the machine of a terminal needs of the machine of its call.
class IIsdnCesMgr
{
public:
    virtual void SendMessage(CIsdnCall& rCall, int nTei, EIsdnMsgType eType, const CIsdnIes& rIes, bool bBroadcast) = 0;

    // After any of these the terminal, or its whole call, may be gone.
    virtual void IntAlertingIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntCallProceedingIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntConnectIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntProgressIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntInfoIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntReleaseIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;
    virtual void IntReleaseCompleteIndication(CIsdnCall& rCall, CIsdnCes& rCes, CIsdnIes ies) = 0;

protected:
    ~IIsdnCesMgr() = default;
};

// Follows each terminal that answers a call which the network side has offered to the whole bus.
//
//     I0     it has just been heard of
//     I25    it has sent SETUP ACKNOWLEDGE, and wants more digits
//     I9     it has sent CALL PROCEEDING
//     I7     it rings
//     I8     it has answered, and waits to be given the call
//     I19    it has been sent RELEASE
class CIsdnCesState
{
public:
    CIsdnCesState(IIsdnCesMgr& rMgr, IIsdnCCbMessage& rUpward, CIsdnTimerMux& rMux);

    // The terminal's first answer, which the call's machine has handled.
    void IntAlertingRequest(CIsdnCes& rCes);
    void IntProceedingRequest(CIsdnCes& rCes);
    void IntSetupAcknowledgeRequest(CIsdnCes& rCes);
    void IntConnectRequest(CIsdnCes& rCes);

    void IntReleaseRequest(CIsdnCes& rCes, const CIsdnIes& rIes);
    void IntStatusEnquiryRequest(CIsdnCes& rCes, const CIsdnIes& rIes);
    void IntInfoRequest(CIsdnCes& rCes, const CIsdnIes& rIes);

    void DispatchMsg(CIsdnCes& rCes, const CIsdnMessage& rMessage);

    // Of the terminal's link. The two confirmations mean nothing to it.
    void DlEstablishInd(CIsdnCes& rCes);
    void DlReleaseInd(CIsdnCes& rCes);

    void StopAllTimers(const CIsdnCes& rCes); // Before it is deleted.

private:
    // Names a terminal without relying on its being still there.
    struct SCesId
    {
        explicit SCesId(const CIsdnCes& rCes);
        bool operator==(const SCesId&) const = default;
        CIsdnCes* Find() const;

        CIsdnInterface* m_pIf;
        int m_nCallRef;
        EIsdnCallDirection m_eDirection;
        int m_nTei;
    };
    using TTimer = std::pair<SCesId, EIsdnL3TimerId>;
    using TReport = void (IIsdnCesMgr::*)(CIsdnCall&, CIsdnCes&, CIsdnIes);

    bool TakeFirstAnswer(CIsdnCes& rCes, const char* pszRequest, EIsdnPrimitive ePrimitive, EIsdnCesState eState);
    void HandleAnswer(CIsdnCes& rCes, const CIsdnIes& rIes, bool bFits, EIsdnCesState eState, TReport pfnReport);
    void HandleStatus(CIsdnCes& rCes, const CIsdnIes& rIes);

    void OnTimer(const SCesId& rId, EIsdnL3TimerId eTimer);
    void HandleT322(CIsdnCes& rCes);
    void StartTimer(const CIsdnCes& rCes, EIsdnL3TimerId eTimer);
    void StopTimer(const CIsdnCes& rCes, EIsdnL3TimerId eTimer);

    void Release(CIsdnCes& rCes, const CIsdnIes& rIes);
    void Clear(CIsdnCes& rCes, const CIsdnIes& rReportedIes, const CIsdnIes& rReleaseIes);
    void End(CIsdnCes& rCes, const CIsdnIes& rIes, bool bSendReleaseComplete);
    bool Report(CIsdnCes& rCes, TReport pfnReport, const CIsdnIes& rIes); // False when the terminal is gone.
    void Send(CIsdnCes& rCes, EIsdnMsgType eType, const CIsdnIes& rIes = {});
    void SendStatus(CIsdnCes& rCes, EIsdnIeCauseValue eCause);

    IIsdnCesMgr& m_rMgr;
    IIsdnCCbMessage& m_rUpward;
    CIsdnTimers<TTimer> m_timers;
};

} // namespace JxTech
