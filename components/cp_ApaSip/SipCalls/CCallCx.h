#pragma once

#include "CallManager/CCallTable.h"
#include "CallManager/ICallInterface.h"
#include "SipBase/CClientAuthCx.h"
#include "SipCalls/CCallOfPeer.h"
#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"
#include "SipMedia/CSipMediaNegotiation.h"
#include "SipUserAgent/ISipRedirectionSvc.h"
#include "SipUserAgent/Sessions/ISipGlareSvc.h"
#include "SipUserAgent/Sessions/ISipReliableProvisionalResponseSvc.h"
#include "SipUserAgent/Sessions/ISipReplacesSvc.h"
#include "SipUserAgent/Sessions/ISipSessionSvc.h"
#include "SipUserAgent/Sessions/ISipSessionTimerSvc.h"
#include "SipUserAgent/Sessions/ISipUpdateSvc.h"
#include "SipUserAgent/Subscriptions/ISipTransferSvc07.h"

#include <functional>
#include <map>

namespace JxTech
{

class CCallCx;
class CCallDiscriminatorEvent;

// The call table, as its calls use it.
class ICallCxMgr
{
public:
    virtual void RemoveCallCx(unsigned uCallId) = 0;
    // The two exchange their call ids.
    virtual bool SwapCallCx(unsigned uCallIdA, unsigned uCallIdB) = 0;
    // Null when there is none, and while its table terminates. Those of other gateways are found too.
    virtual CEComPtr<CCallCx> FindCallCx(unsigned uCallId) const = 0;
    // Of a call of the gateway with itself; null for any other.
    virtual CEComPtr<CCallCx> FindOtherEnd(const CCallCx& rCall) const = 0;
    virtual CEComPtr<CCallCx> FindCallCx(ISipContext& rDialog) const = 0;

protected:
    ~ICallCxMgr() = default;
};

// The SIP side of one call: its dialog, its media, and its peer in the call manager's table. On the core thread.
//
//     IDLE                        nothing was sent; an incoming INVITE may have been offered to the call manager
//       incoming                  as the line wants it: SendProvisionalResponse, Accept
//         PROGRESSING, PROG_STREAM               183 was sent, without or with sound
//         PROG_RINGING, PROG_RINGING_STREAM      180 was sent
//       outgoing                  as the peer answers: ReportProgress, HandleInviteSuccess
//         TRYING                                 the INVITE has left
//         LOCAL_RINGBACK                         the peer makes progress, without sound
//         REMOTE_RINGBACK, REMOTE_RINGBACK_HOLD  the same with early media
//       established               by who holds whom: SetHoldState
//         CONNECTED, REMOTE_HOLD, LOCAL_HOLD, ALL_HOLD
//       terminating               whoever ends the call, and wherever it stands: EndDialog
//         CANCELLING                             the first INVITE waits for its outcome
//         TERMINATING                            the BYE waits for its answer, or for its turn
//         TERMINATED                             the dialog is gone; forks that lost may still have to end
//
// An answer that comes after the end leads once more through CONNECTED, to its BYE.
//
// Each dialog has a context of the stack; the first is the call's own, the others are forks. With the last of them the
// call leaves the table. The object goes by a message of its own, so it may end within any of its operations. The call
// manager is told of the release exactly once, unless it has asked for it.
//
// The operations stand in one file for each subject, which the headings below name.
class CCallCx final : public CSipModule<ISipContextSnapshot>,
                      private CClientAuthCx,
                      private ISipSessionMgr,
                      private ISipUpdateMgr,
                      private ISipRedirectionMgr,
                      private ISipSessionTimerMgr,
                      private ISipTransferMgr07,
                      private ISipReplacesMgr,
                      private ISipGlareMgr,
                      private ISipReliableProvisionalResponseMgr,
                      private ISipCoreOutputControllingMgr
{
public:
    enum ECallKind
    {
        eORDINARY_CALL,
        ePRIORITY_CALL,
        eCALL_TO_TRANSFER_TARGET
    };

    // How long a peer has to hang up on a call that a transfer has made needless.
    static constexpr unsigned uTRANSFEROR_GRACE_MS = 10000;
    static constexpr unsigned uTARGET_GRACE_MS = 1000;
    // How long a peer may take to tell what became of its transfer. A line that only waits for that gives up before.
    static constexpr unsigned uTRANSFER_OUTCOME_MS = 250000;
    // Between the answer of a transfer's target and the transfer. A server that is asked at once, while it still joins
    // the target with the line, may leave the other party without sound.
    static constexpr unsigned uTARGET_JOINING_MS = 500;
    // How long the line waits for the end of a BYE, which may wait for a lost connection. A silent peer takes 32 s.
    static constexpr unsigned uBYE_PATIENCE_MS = 35000;
    // For the answer to a re-INVITE for a fax, which has begun over the voice meanwhile: it gets over the change that
    // follows as long as its page has not begun. Servers that ask the other side first may take 5 s.
    static constexpr unsigned uFAX_INVITE_PATIENCE_MS = 6000;
    // How long the sender of a fax waits for the receiver to ask for voice. Asterisk does not pass that on.
    static constexpr unsigned uVOICE_AFTER_T38_MS = 3000;
    // And until a peer who has left that request waiting is asked again.
    static constexpr unsigned uVOICE_RETRY_MS = 30000;

    // CCallCx.cpp
    //
    // With a call id it is the destination of that call; without, the source of a new one.
    CCallCx(ICallCxMgr& rMgr, CStorage& rStorage, unsigned uCallId);

    unsigned GetCallId() const { return m_uCallId; }
    void SetCallId(unsigned uCallId);
    void SetLineId(unsigned uLineId) { m_uLineId = m_stream.m_uLineId = uLineId; }
    bool HasDialog(ISipContext& rDialog) const;
    bool IsOtherEndOf(const CCallCx& rCall) const;
    unsigned TraceContexts() override;

    // CallIncoming.cpp
    JxResult CreateServerContext(const CSipPacket& rInvite);
    // Gives the call its line and reads the offer, once. False: the call was refused.
    bool Proceed(unsigned uLineId, unsigned uChannelId);
    void Progress(bool bStream, bool bAllow183WithoutSdp);
    void Ring(bool bStream, bool bAllow180WithSdp, bool bCallWaiting);
    void Accept();

    // CallOutgoing.cpp
    //
    // After a failure the caller finishes the call.
    bool Invite(unsigned uLineId, unsigned uChannelId, CCallProperties source, CCallProperties destination,
                ECallKind eKind);
    void ListenForEarlyRtp();

    // CallRelease.cpp
    //
    // The call manager has let go of the call, and needs no release any more.
    void OnReleasedByManager() { m_bCallReleased = true; }
    // Ends the call towards the peer.
    void Terminate(unsigned uCause);
    // Ends the call on both of its sides.
    void FinishCall(unsigned uCause = uCAUSE_NORMAL_CLEARING);
    // The same at once, without a word to the peer.
    void Abandon();
    void CmSendCallRelease(unsigned uCause, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr);

    // CallHold.cpp. The results of these, and of the requests below, come as messages to the call manager.
    void Hold();
    void Unhold(unsigned uNewChannelId); // 0: the channel stays.
    void ConferenceCommand(unsigned uChannelId, bool bConference, bool bSilentHold);

    // CallTransferor.cpp
    void BlindTransfer(const CString& rstrTarget);
    void TransferToCall(unsigned uTargetCallId);
    void TransferrorTargetCallNoLongerNeeded();
    void Forward(const CCallProperties& rDestination);

    // CallTransferee.cpp
    //
    // As Invite, on behalf of the peer of another call, who hears how it goes.
    bool InviteTransferTarget(CCallCx& rWithTransferor, unsigned uLineId, unsigned uChannelId,
                              const CCallProperties& rSource, const CCallProperties& rDestination);
    void RejectTransfer();
    void TransfereeTransferrorCallNoLongerNeeded();

    // CallFax.cpp
    void CallDiscriminatorEvent(const CCallDiscriminatorEvent& rEvent);

    // CallInfoRequests.cpp
    void SendDtmf(const CString& rstrDigits);
    void SendHookFlash();
    void SendAoc(const CCallProperties& rAoc);

private:
    using CHeadersPtr = std::unique_ptr<CHeaderList>;
    using CBodyPtr = std::unique_ptr<CSipMessageBody>;
    using CTransactionPtr = CEComPtr<ISipClientTransaction>;
    using CPrackSvc = ISipReliableProvisionalResponseSvc;

    enum ECallState
    {
        eIDLE,
        eTRYING,
        ePROGRESSING,
        ePROG_RINGING,
        ePROG_STREAM,
        ePROG_RINGING_STREAM,
        eLOCAL_RINGBACK,
        eREMOTE_RINGBACK,
        eREMOTE_RINGBACK_HOLD,
        eCONNECTED,
        eREMOTE_HOLD,
        eLOCAL_HOLD,
        eALL_HOLD,
        eCANCELLING,
        eTERMINATING,
        eTERMINATED
    };

    // First this side's part in a transfer, then that of the call's peer.
    enum ERole
    {
        eBASIC_CALL,
        eTRANSFEREE_TARGET,
        eTRANSFEREE_TRANSFEROR,
        eTRANSFEROR_TARGET,
        eTRANSFEROR_TRANSFEREE
    };

    enum EInviteReason
    {
        eINVITE_VOICE,
        eINVITE_SESSION_TIMER,
        eINVITE_HOLD,
        eINVITE_UNHOLD,
        eINVITE_CONFERENCE_UNHOLD,
        eINVITE_T38,
        eINVITE_CLEAR_CHANNEL
    };

    // CCallCx.cpp
    JxResult CreateContext(unsigned& ruIndex, bool bOutboundProxy, EExtraSvcAttachment eAttachment);
    bool ConfigureContext(ISipContext& rContext);
    bool ConfigureSessionTimer(ISipContext& rContext);
    bool ConfigurePrack(ISipContext& rContext);
    bool AttachService(ISipContext& rContext, const SEComGuid& rclsid, const char* pszName);
    template <typename TSvc>
    CEComPtr<TSvc> AttachManagedService(ISipContext& rContext, const SEComGuid& rclsid, const char* pszName);
    bool SetContact(const CNameAddr& rNameAddr);
    void EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                        CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres) override;

    void SetState(ECallState eState);
    ECallState GetWantedState() const { return m_eAfterPrack.value_or(m_eState); }
    const char* GetStateName() const;
    bool IsEstablished() const { return m_eState >= eCONNECTED && m_eState <= eALL_HOLD; }
    bool IsTerminating() const { return m_eState >= eCANCELLING; }
    static bool HasEarlySound(ECallState eState) { return eState == ePROG_STREAM || eState == ePROG_RINGING_STREAM; }
    // Another dialog was first to answer, or the call is over.
    bool IsLostFork(unsigned uIndex) const { return m_bConfirmed && (uIndex != 0 || m_eState == eTERMINATED); }
    void SetRole(ERole eRole, unsigned uRelatedCallId = 0);
    const char* GetRoleName() const;
    CEComPtr<CCallCx> FindCall(unsigned uCallId) const;
    CEComPtr<CCallCx> FindOtherEnd() const;

    void NotifyCallObserver(ISipCallObserver::ECallEvent eEvent) const;
    template <typename TMessage, typename... TArguments>
    void CmSendMessage(TArguments&&... arguments) const
    {
        m_pStorage->GetCallInterface()->CallMessage(m_uCallId, std::make_unique<TMessage>(arguments...));
    }
    // Under the table's lock. False when the call manager has no such call.
    template <typename TVisit>
    bool WithCall(TVisit visit) const
    {
        const CCallTableLock table(*m_pStorage->GetCallTable());
        CCall* const pCall = table->GetCall(m_uCallId);
        if (pCall != nullptr)
        {
            visit(*pCall);
        }
        return pCall != nullptr;
    }
    int GetOtherSideType() const; // A CCallInterfaceId::EType.

    // CallMessages.cpp
    static std::optional<std::string_view> GetApplicationBody(const CSipPacket& rPacket, const char* pszSubtype);
    static std::optional<std::string_view> GetSdp(const CSipPacket& rPacket)
    {
        return GetApplicationBody(rPacket, "sdp");
    }
    CHeadersPtr CreateHeaders(bool bRequest, bool bWithSdp) const; // With Allow.
    void SendResponse(ISipServerEventControl& rControl, uint16_t uStatusCode, const char* pszReason,
                      CBodyPtr pBody = nullptr);
    void SendErrorResponse(ISipServerEventControl& rControl, uint16_t uStatusCode, const char* pszReason,
                           CHeadersPtr pHeaders = nullptr);
    void RejectUnsupportedOffer(ISipServerEventControl& rControl, bool bIsSdp);
    bool RejectUnsupportedRequire(ISipServerEventControl& rControl, const CSipPacket& rRequest); // Whether it did.
    CHeadersPtr AddReasonHeader(unsigned uCause, CHeadersPtr pHeaders = nullptr) const;
    unsigned ParseReasonCause(const CSipPacket& rPacket, unsigned uOtherwise) const;
    void SendAck(unsigned uIndex, CBodyPtr pBody = nullptr);
    bool CheckSent(JxResult res);

    // CallIncoming.cpp
    void EvInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rInvite) override;
    void EvAcknowledged(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& rAck) override;
    void EvCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rCancel) override;
    void EvRequestRejected(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& rRequest,
                           JxResult resReason) override;
    void EvAckNotReceived(ISipSessionSvc& rSvc, void* pOpaque, const CSipPacket& r2xx) override;
    void EvRequestIntervalTooSmall(ISipSessionTimerSvc& rSvc, void* pOpaque, const CSipPacket& rRequest) override;
    void EvResponseAcknowledged(CPrackSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rPrack) override;
    void EvInvalidPrack(CPrackSvc& rSvc, void* pOpaque, const CSipPacket& rPrack, JxResult resReason) override;
    void EvReliableProvisionalResponseTimeout(CPrackSvc& rSvc, void* pOpaqueInvite) override;
    bool CheckInvite(ISipServerEventControl& rControl, const CSipPacket& rInvite);
    void KeepInvite(ISipServerEventControl& rControl, const CSipPacket& rInvite);
    void OfferCall(const CSipPacket& rInvite);
    void ReleaseRefusedInvite();
    CEComPtr<ISipServerEventControl> TakeInviteControl() { return std::move(m_pSipServerEventControl); }
    void RefuseOffer();
    void SendProvisionalResponse(bool bRinging, bool bStream);
    const char* NegotiateInPrack(const CSipPacket& rPrack, CBodyPtr& rpBody);
    void SendBufferedResponse();
    bool NegotiateInAck(const CSipPacket& rAck);

    // CallOutgoing.cpp
    void EvProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvNewSessionNeeded(ISipSessionSvc& rSvc, const CSipPacket& rResponse) override;
    void EvReliableResponseReceived(CPrackSvc& rSvc, ISipClientEventControl& rControl,
                                    const CSipPacket& rResponse) override;
    void EvPrackProgress(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvPrackSuccess(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvPrackFailure(CPrackSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    bool CreateClientContext(CNameAddr& rFrom, CNameAddr& rTo, ECallKind eKind, const CCallProperties& rSource,
                             const CCallProperties* pDestination);
    std::optional<CSipUri> ChooseRequestUri(CNameAddr& rFrom, CNameAddr& rTo, ECallKind eKind,
                                            const CCallProperties* pDestination);
    EExtraSvcAttachment ChooseAttachment(const CSipUri& rRequestUri, bool bOutboundProxy) const;
    void DescribeParties(const IUri* pFrom, const IUri* pCalled);
    bool SendInvite(EInviteReason eReason);
    const char* GetInviteReasonName(EInviteReason eReason) const;
    void KeepOfferForEarlyRtp(std::string_view offer);
    bool HandleProvisionalResponse(unsigned uIndex, const CSipPacket& rResponse, bool bReliable);
    void ReportProgress(const CSipPacket& rResponse);
    void KeepFirstHop();
    void ReportSilence() const;
    bool HandleInviteSuccess(const CSipPacket& rResponse);
    bool ReceiveAnswer(const CSipPacket& rPacket, std::optional<std::string_view> answer);
    void Connect(const CSipPacket& rResponse);

    // CallFailures.cpp
    void EvFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvRedirected(ISipRedirectionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvIntervalTooSmall(ISipSessionTimerSvc& rSvc, ISipClientEventControl& rControl,
                            const CSipPacket& rResponse) override;
    void EvReadyToRetry(ISipGlareSvc& rSvc, bool bInterrupted) override;
    void EvCredentialsRequired(ISipDigestClientAuthSvc& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket& rChallenge) override;
    ISipGatewayProvision::SAuthEntityId GetAuthEntityId() const override { return {m_uLineId, {}}; }
    CString GetAuthUserName() const override { return m_strLocalUser; }
    bool CanRespondToAuthChallenges(const CSipPacket& rChallenge) override;
    bool MaySign(const CSipPacket& rRequest, bool bAsked) override;
    bool IsLetIn(const CString& rstrHost) const;
    void OnAuthenticationFailed(const CSipPacket& rChallenge) override;
    void OnRequestReIssued(CTransactionPtr transaction, const CSipPacket& rResponse) override;
    static bool IsMereRefusal(const CSipPacket& rResponse);
    bool RetryInvite(ISipClientEventControl& rControl, const CSipPacket& rResponse);
    void StayAsBeforeInvite();
    bool FallBackFromT38(uint16_t uStatusCode);
    bool ReturnToPreviousMedia();
    bool RaiseMinSE(const CSipPacket& rResponse);
    void ReIssue(ISipClientEventControl& rControl, const CSipPacket& rResponse);
    void FailByResponse(const CSipPacket& rResponse);
    void FollowForwarder(unsigned uCause) const;
    bool AsksForInitialRegistration(const CSipPacket& rResponse) const;
    void ReportDiversion(const CSipPacket& rResponse) const;
    void ReleaseForks();

    // CallRelease.cpp
    void EvTerminated(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rBye) override;
    void EvByeProgress(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvByeSuccess(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvByeFailure(ISipSessionSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void ReleaseContext(unsigned uIndex) override;
    void ReleaseEndedDialog(unsigned uIndex, unsigned uCause = uCAUSE_NORMAL_CLEARING);
    void RefuseInvite(unsigned uCause);
    void SessionFailed(unsigned uCause = uCAUSE_NORMAL_UNSPECIFIED, std::unique_ptr<ICallReleaseInfo> pInfo = nullptr);
    void EndDialog(unsigned uCause);
    void SendBye(unsigned uIndex, unsigned uCause);
    void SendDeferredBye(const char* pszOperation);
    void OnByeOverdue();
    void RecordSipDisconnectReason(uint16_t uStatusCode) const;
    void LeaveTables();

    // CallHold.cpp
    void EvReInvited(ISipSessionSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rInvite) override;
    void EvReInviteCancelled(ISipSessionSvc& rSvc, ISipServerEventControl& rControl,
                             const CSipPacket& rCancel) override;
    void EvUpdated(ISipUpdateSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rUpdate) override;
    void EvInvalidUpdate(ISipUpdateSvc& rSvc, void* pOpaque, const CSipPacket& rUpdate, JxResult resReason) override;
    void EvProgress(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvSuccess(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipUpdateSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvRefreshNeeded(ISipSessionTimerSvc& rSvc) override;
    void EvSessionExpiring(ISipSessionTimerSvc& rSvc) override;
    void RefreshByUpdate();
    bool RejectWhileEnding(IEComUnknown& rSvc, ISipServerEventControl& rControl);
    JxResult NegotiateInRequest(std::optional<std::string_view> offer, bool bNotifyOffer, CBodyPtr& rpBody);
    void RejectCrossingOffer(ISipServerEventControl& rControl);
    bool SendHoldInvite(EInviteReason eReason, const char* pszOperation, const char* pszVerb);
    void ReportInviteResult(bool bSuccess, const char* pszReason = "");
    void ReportConferenceResult(bool bSuccess, const char* pszReason = "");
    bool IsHeldLocally() const { return m_eState == eLOCAL_HOLD || m_eState == eALL_HOLD; }
    bool IsHeldRemotely() const { return m_eState == eREMOTE_HOLD || m_eState == eALL_HOLD; }
    void SetHoldState(bool bLocal, bool bRemote);
    void UpdateHoldState(bool bOfferReceived);

    // CallTransferor.cpp
    void EvReferProvisional(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                            const CSipPacket& rResponse) override;
    void EvReferAccepted(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                         const CSipPacket& rResponse) override;
    void EvReferFailure(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                        const CSipPacket& rResponse) override;
    void EvReferProgress(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl,
                         ISipReferrerMgr::ESubscriptionState eState, const CSipStatusLine& rStatusLine,
                         const CHeaderList* pFragmentHeaders, const CSipPacket& rNotify) override;
    void EvReferFinalStatus(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl,
                            const CSipStatusLine& rStatusLine, const CHeaderList* pFragmentHeaders,
                            const CSipPacket& rNotify) override;
    void EvReferExpired(ISipTransferSvc07& rSvc, unsigned uReferId) override;
    const char* FindTransferObstacle(const CCallCx* pTarget) const;
    const char* JoinOtherEndOf(const CCallCx& rInUnit);
    void OnReferSent(JxResult res);
    void ReportTransferResult(bool bSuccess, const char* pszReason = "");
    CEComPtr<CCallCx> ClearPendingTransfer();
    void ExecutePendingTransfer();
    void OnPendingTransferTimeout();
    void OnTransferOutcomeTimeout();
    void OnGraceTimeout(const char* pszPeer);

    // CallTransferee.cpp
    void EvTransferOffered(ISipTransferSvc07& rSvc, ISipServerEventControl& rControl, const CNameAddr& rReferTo,
                           const CSipPacket& rRefer) override;
    void EvStatusReportProgress(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                                const CSipPacket& rResponse) override;
    void EvStatusReportSuccess(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket& rResponse) override;
    void EvStatusReportFailure(ISipTransferSvc07& rSvc, ISipClientEventControl& rControl,
                               const CSipPacket& rResponse) override;
    void EvFinalStatusRequired(ISipTransferSvc07& rSvc, const CSipPacket* pSubscribe) override;
    void EvInvalidTransferRequest(ISipTransferSvc07& rSvc, void* pOpaque, const CSipPacket& rRequest,
                                  JxResult resReason) override;
    void EvReplacesMatched(ISipReplacesSvc& rSvc, ISipUserAgentSvc& rReplaced, bool bEarlyOnly,
                           const CSipPacket& rInvite, void*& rpOpaque) override;
    void EvReplacesFailed(ISipReplacesSvc& rSvc, void* pOpaque, const CSipPacket& rInvite, JxResult resReason) override;
    void SendTransferNotify(const CSipStatusLine& rStatus, bool bDecline = false);
    CEComPtr<CCallCx> UnlinkRelatedCall();
    void RelayTargetProgress(const CSipStatusLine& rStatus);
    void RelayTargetFailure(const CSipStatusLine& rStatus);
    void AbortTransferOfTransferee();
    void SetMediaActive(bool bActive);
    void HandleReplaces();
    void ReplaceCall(CCallCx& rReplaced);
    void CatchUp(ECallState eReached, const CCallProperties& rProperties);

    // CallFax.cpp
    bool IsInviteCompleted() const;
    void HandleT38Detection();
    void HandleClearChannelDetection();
    void HandleVoiceDetection();
    void AskForVoiceAfterT38();
    bool StayWithT38();      // False when the last INVITE did not ask for the end of the fax.
    bool IsFaxInvite() const // The last one.
    {
        return m_bConfirmed && (m_eLastInviteType == eINVITE_T38 || m_eLastInviteType == eINVITE_CLEAR_CHANNEL);
    }
    bool IsFaxEndInvite() const { return m_bConfirmed && m_eLastInviteType == eINVITE_VOICE && m_stream.IsT38InUse(); }
    void OnFaxInviteOverdue();
    void SendBufferedReInvite();

    // CallInfoRequests.cpp
    void EvRequest(ISipGenericSvc& rSvc, ISipServerEventControl& rControl, const CSipPacket& rRequest) override;
    void EvProgress(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvSuccess(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void EvFailure(ISipGenericSvc& rSvc, ISipClientEventControl& rControl, const CSipPacket& rResponse) override;
    void HandleOptions(ISipServerEventControl& rControl, const CSipPacket& rOptions);
    uint16_t HandleInfo(const CSipPacket& rInfo);
    uint16_t HandleDigits(const CString& rstrDigits) const;
    uint16_t HandleBroadsoftInfo(std::string_view body) const;
    uint16_t HandleAocInfo(const CSipPacket& rInfo) const;
    void SendInfo(CBodyPtr pBody, std::unique_ptr<CSipHeader> pHeader = nullptr);

    ICallCxMgr* m_pCallCxMgr; // Null once the call has left the table; from then on the storage may be gone too.
    unsigned m_uLineId = 0;
    unsigned m_uChannelId = 0;
    unsigned m_uCallId;
    const bool m_bCaller;
    ECallState m_eState = eIDLE;
    bool m_bConfirmed = false;    // It has been established: a 2xx has decided which dialog is the call's.
    bool m_bAcknowledged = false; // And its ACK has gone by.
    bool m_bProceeded = false;    // The called side has taken it up: a line that has read the offer, or the peer.
    CString m_strLocalUser;       // Chooses the credentials.
    CString m_strSipCallId;
    CString m_strFromDisplay;
    CString m_strRequestUriDisplay;

    CStream m_stream;
    CSipMediaNegotiation m_mediaNegotiation{m_stream};

    // As the called side.
    std::optional<CBlob> m_blobSdpInInvite; // Until a line reads it.
    bool m_bCallWaitingAlert = false;
    bool m_bReliableProvisional = false;
    // While a response waits for its PRACK: the state that the line wants by now. It is entered when the PRACK comes.
    std::optional<ECallState> m_eAfterPrack;
    unsigned m_uBufferedCause = uCAUSE_NORMAL_CLEARING; // When it wants the end.

    // The end.
    bool m_bCallReleased = false;                // The call manager has had its release, or has let go by itself.
    std::optional<unsigned> m_uDeferredByeCause; // The BYE waits for the ACK of an INVITE that was answered here.
    CCoreTimer m_byeTimer{[this] { OnByeOverdue(); }};

    // Our INVITEs.
    EInviteReason m_eLastInviteType = eINVITE_VOICE;
    CHeaderList m_initialInviteHeaders; // Who calls, for every attempt at the first one.
    CBlob m_blobEarlyRtpSdp;
    const ISipContext* m_pEarlyMediaDialog = nullptr; // Whose SDP came last. Only compared.
    // What forks have answered in a reliable response: their 2xx need not say it again.
    std::map<const ISipContext*, CString> m_mapForkAnswers;
    CCoreTimer m_answerMayTake{[] {}}; // So long the first INVITE may be without.
    uint32_t m_uLastMinSE = 0;
    unsigned m_uMinSERaises = 0;
    ESipMethod m_eRequestPendingMethod = eSIP_METHOD_UNKNOWN; // Refused with 491.
    std::vector<CString> m_vecstrFirstHop; // The name and the address to which the unit has sent the call by itself.
    bool m_bReInviteRefused = false;       // For want of credentials. An UPDATE may still refresh the session.

    // Hold and conference.
    bool m_bHeldBeforeInvite = false; // By us, when the last INVITE left: some refusals take the call back there.
    bool m_bHoldReported = false;     // What the call manager has heard last of the peer: that it holds us.
    unsigned m_uSavedChannelId = 0;   // To go back to when a conference command fails.
    std::function<void()> m_deferredConference; // A conference command that came before the sound.

    // Transfers.
    CCallInterfaceId m_forwarder; // The line of the unit that has sent this call elsewhere.
    ERole m_eRole = eBASIC_CALL;
    unsigned m_uRelatedCallId = 0;
    std::optional<CCallOfPeer> m_ofPeer;
    CString m_strBlindTransferTarget;
    bool m_bReferExpired = false; // Whoever is transferred reports no more: he is taken to have got there.
    // The peer has sent the line elsewhere, and does not know yet how that ended.
    bool m_bTransferUnsettled = false;
    bool m_bNotifyInProgress = false;
    struct SFinalNotify
    {
        CSipStatusLine m_status;
        bool m_bDecline;
    };
    std::optional<SFinalNotify> m_bufferedFinalNotify; // It waits for the answer to the one before.
    unsigned m_uPendingTransferCallId = 0;   // The other call of a transfer that waits until its target has answered.
    CEComPtr<ISipContext> m_pReplacedDialog; // From the Replaces of an INVITE to its EvInvited.
    bool m_bReplacesEarlyOnly = false;
    CCoreTimer m_transferorTimer{[this] { OnGraceTimeout("transferor"); }};
    CCoreTimer m_targetTimer{[this] { OnGraceTimeout("target"); }};
    CCoreTimer m_pendingTransferTimer{[this] { OnPendingTransferTimeout(); }};
    CCoreTimer m_joiningTimer{[this] { ExecutePendingTransfer(); }}; // Begins with the answer.
    CCoreTimer m_transferOutcomeTimer{[this] { OnTransferOutcomeTimeout(); }};

    // Fax and modem.
    bool m_bFaxSender = false;
    bool m_bT38Pending = false; // These two wait for the INVITE that is under way.
    bool m_bClearChannelPending = false;
    bool m_bVoiceReInviteOwed = false;                     // For when the clear channel is no longer needed.
    unsigned m_uVoicePatienceMs = uFAX_INVITE_PATIENCE_MS; // After a fax; longer each time, for a slow peer.
    CCoreTimer m_faxInviteTimer{[this] { OnFaxInviteOverdue(); }};
    CCoreTimer m_voiceAfterT38Timer{[this] { AskForVoiceAfterT38(); }};
};

} // namespace JxTech
