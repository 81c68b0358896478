#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/Sessions/CSipSessionTransaction.h"

namespace JxTech
{

// An INVITE of ours. After its 2xx it sends the ACK, and again as often as the 2xx comes again.
//
// In the context of a further dialog of a forked INVITE it begins with the first response.
class CSipSessionTransactionUacInvite final : public CSipSessionTransaction
{
public:
    CSipSessionTransactionUacInvite(CSipSessionSvc& rSession, bool bReInvite)
        : CSipSessionTransaction(rSession), m_bInitial(!bReInvite), m_bInDialog(bReInvite)
    {
    }

    CEComPtr<ISipRequestContext> MakeRequestContext(void* pOpaque) override;
    JxResult AllowSendingRequest(ESipMethod eMethod) const override;
    SSipRefusal AllowReceivingRequest(ESipMethod eMethod) const override;
    bool CanHandlePacket(
        const CSipPacket& rPacket) const override; // A response that no SIP transaction waits for any more.
    bool CanSendAck() const override;
    JxResult Ack(std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody) override;
    bool IsHoldingSessionDialog(bool bFinal) override;
    void Clear() override { Terminate(); }

    JxResult HandlePacket(const CSipPacket& rResponse) override;
    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rResponse,
                          CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rResponse) override;
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    void OnPacketReadyToSend(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    enum class EState
    {
        eCALLING,
        eANSWERED, // With a 2xx, that waits for the application's ACK.
        eACKNOWLEDGED,
        eTERMINATED
    };

    JxResult HandleFirstResponse(const CSipPacket& rResponse);
    void OnResponseInDialog(const CSipPacket& rResponse);
    void OnWindowClosed();
    void EndDialog();
    void Terminate();

    const bool m_bInitial;
    bool m_bInDialog;
    EState m_eState = EState::eCALLING;
    CEComPtr<ISipRequestContext> m_reqCtx; // Of the INVITE, later of the ACK.
    CString m_strBranch;                   // What the responses to the INVITE have in common.
    std::unique_ptr<IUri> m_pCalled;       // By the first INVITE; null before an early dialog leads elsewhere.
    bool m_bEndsDialog = false;            // With itself, for another one that has asked for it.
    bool m_bEndIsFinal = false;
    bool m_bDialogReleased = false;
    CCoreTimer m_windowTimer{[this] { OnWindowClosed(); }}; // As long as the 2xx may come again.
};

} // namespace JxTech
