/*
 * Declares the server side of an INVITE, whose state runs from eRECEIVED, by way of eRINGING or
 * directly, to eACCEPTED and eTERMINATED. The overrides take in packets, events and answers, while
 * the private methods serve the two timers and the common end.
 */
#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/Sessions/CSipSessionTransaction.h"

namespace JxTech
{

// A received INVITE, until the ACK of its 2xx, which is repeated until then.
class CSipSessionTransactionUasInvite final : public CSipSessionTransaction
{
public:
    CSipSessionTransactionUasInvite(CSipSessionSvc& rSession, bool bReInvite)
        : CSipSessionTransaction(rSession), m_bReInvite(bReInvite)
    {
    }

    JxResult AllowSendingRequest(ESipMethod eMethod) const override;
    SSipRefusal AllowReceivingRequest(ESipMethod eMethod) const override;
    bool CanHandlePacket(const CSipPacket& rPacket) const override; // The ACK.
    bool IsHoldingSessionDialog(bool bFinal) override;
    void Clear() override { Terminate(); }

    JxResult HandlePacket(const CSipPacket& rRequest) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rRequest) override;
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rResponse) override;
    void OnRequestCancelled(ISipRequestContext& rReqCtx, const CSipPacket& rCancel) override;

private:
    // The order counts: OnRequestCancelled compares with >= eACCEPTED to cover both states in
    // which a CANCEL comes too late.
    enum class EState
    {
        eRECEIVED,
        eRINGING,  // A response has made the dialog.
        eACCEPTED, // With a 2xx, that waits for its ACK.
        eTERMINATED
    };

    JxResult HandleInvite(const CSipPacket& rInvite);
    void StartRepeating();
    void Repeat2xx();
    void OnAckTimeout();
    void Terminate();

    const bool m_bReInvite;
    EState m_eState = EState::eRECEIVED;
    CEComPtr<ISipRequestContext> m_reqCtx; // From the INVITE to the end.
    // Null until a 2xx is given, then kept to the end of the object: its CSeq identifies the ACK,
    // and OnAckTimeout shows it to the manager.
    CNewSipPacketPtr m_2xx;
    // Set when the dialog should end but has to wait for this INVITE.
    bool m_bEndsDialog = false;
    bool m_bEndIsFinal = false;
    CCoreTimer m_repeatTimer{[this] { Repeat2xx(); }};
    // Limits the repetitions of m_repeatTimer; Terminate stops both.
    CCoreTimer m_ackTimer{[this] { OnAckTimeout(); }};
};

} // namespace JxTech
