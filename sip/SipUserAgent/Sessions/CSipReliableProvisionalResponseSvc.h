#pragma once

#include "SipCore/CoreThread.h"
#include "SipUserAgent/CSipOwnerSvc.h"
#include "SipUserAgent/Sessions/ISipReliableProvisionalResponseSvc.h"

#include <optional>

namespace JxTech
{

// See ISipReliableProvisionalResponseSvc. It takes part in the INVITEs of the session, and owns the PRACKs. The two
// directions have nothing to do with each other.
class CSipReliableProvisionalResponseSvc final
    : public CSipOwnerSvc<CSipReliableProvisionalResponseSvc, ISipReliableProvisionalResponseSvc,
                          ISipReliableProvisionalResponseMgr, CSipClientSvc>,
      public ISipServerEventControl // The one that answers the received INVITE reliably.
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipReliableProvisionalResponseSvc;
    static constexpr const char* ms_pszNO_SERVER_TRANSACTION = "Error when trying to create the transaction.";
    using CSipOwnerSvc::CSipOwnerSvc;
    JX_ECOM_UNKNOWN

    JxResult SetLocalReliabilityLevel(bool bRequired) override;
    JxResult GetReliableServerEventControl(ISipServerEventControl& rInviteControl,
                                           CEComPtr<ISipServerEventControl>& rReliableControl) override;
    JxResult Prack(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                   CEComPtr<ISipClientTransaction>& rTransaction) override;
    bool IsReliabilitySupportedByPeer() const override { return m_ePeerReliability != EReliability::eNOT_SUPPORTED; }
    bool IsReliabilityRequiredByPeer() const override { return m_ePeerReliability == EReliability::eREQUIRED; }

    // Answers to the INVITE.
    JxResult SendResponse(uint16_t uStatusCode, const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;
    void* GetOpaque() override { return m_invite ? m_invite->GetOpaque() : nullptr; }
    void SetOpaque(void* pOpaque) override;

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection) override;
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket& rPacket) override;
    JxResult ClearCoreSvc() override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    void CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket) override;
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;
    // Answers to a PRACK.
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rPrack, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override;

private:
    enum class EReliability
    {
        eNOT_SUPPORTED,
        eSUPPORTED,
        eREQUIRED
    };
    enum class EPrack
    {
        eNONE,
        eDUE,
        eSENT
    };

    // Names one reliable response.
    struct SRAck
    {
        uint64_t m_uRSeq = 0; // 0: none.
        uint64_t m_uCSeq = 0;
    };
    struct SAnswer
    {
        uint16_t m_uStatusCode;
        CString m_strReason;
        std::unique_ptr<CHeaderList> m_pExtraHeaders;
        std::unique_ptr<CSipMessageBody> m_pBody;
    };

    // Our INVITE
    bool AcceptReliableResponse(const CSipPacket& rResponse);
    void OnReliableResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse);
    void OnPrackResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse);
    CEComPtr<ISipRequestContext> CreateRequestContext(void* pOpaque, const CToken& rtokMethod) override;
    void AbortRequestContext(ISipRequestContext& rReqCtx) override;

    // The peer's INVITE
    void FollowInvite(ISipRequestContext& rReqCtx, const CSipPacket& rInvite);
    void LeaveInvite();
    JxResult SendReliably(SAnswer stAnswer);
    JxResult AnswerInvite(const SAnswer& rstAnswer);
    void Repeat();
    void SendDelayed2xx();
    bool IsAwaited(const CSipPacket& rPrack) const;
    void OnPrack(ISipServerEventControl& rControl, const CSipPacket& rPrack);

    bool m_bRequired = false; // Of the peer.
    SRAck m_stAccepted;       // The last reliable response that was accepted.
    EPrack m_ePrack = EPrack::eNONE;

    CEComPtr<ISipRequestContext> m_invite; // Until its final response.
    EReliability m_ePeerReliability = EReliability::eNOT_SUPPORTED;
    uint64_t m_uInviteCSeq = 0;
    uint64_t m_uRSeq = 0;                    // Of the last reliable response to it.
    SRAck m_stAwaited;                       // Its PRACK may also come after the final response.
    std::optional<SAnswer> m_unacknowledged; // It is repeated.
    std::optional<SAnswer> m_delayed2xx;     // Until the PRACK is there.
    unsigned m_uRepetitions = 0;
    CCoreTimer m_repeatTimer{[this] { Repeat(); }};
};

} // namespace JxTech
