/*
 * Gets provisional responses acknowledged by PRACK (RFC 3262), for INVITEs of both directions. For
 * our INVITE, a response accepted in sequence makes a PRACK due, Prack sends it, and a 2xx to it
 * opens the way for the next response. For the peer's INVITE, SendResponse sends one numbered
 * response at a time and repeats it until its PRACK is answered with a 2xx or the repetitions run
 * out; a 2xx to the INVITE waits until then. The two halves share no state: m_stAccepted and
 * m_ePrack serve the first, m_invite, m_stAwaited, m_unacknowledged and m_delayed2xx the second.
 */
#include "SipUserAgent/Sessions/CSipReliableProvisionalResponseSvc.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipCore/ISipTransactionTimerSvc.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipUserAgent/SipExtensions.h"
#include "SipUserAgent/SipUserAgentResults.h"

#include <limits>

namespace JxTech
{

namespace
{

constexpr const char* psz100REL = "100rel";
constexpr const char* pszINVITE = "INVITE";
constexpr uint16_t uTRYING = 100;

// After T1, then after twice the former time each.
constexpr unsigned uMAX_REPETITIONS = 6;
// The sixth wait is 2^5 = 32 times T1. With a T1 of 500 ms the waits are 0.5, 1, 2, 4, 8 and 16 s,
// 31.5 s together.
constexpr unsigned uLAST_PERIOD_T1 = 1 << (uMAX_REPETITIONS - 1);

bool IsReliable(const CSipPacket& rResponse)
{
    // A 100 is not reliable even if it carries the tag. Callers pass responses only, since a
    // request has no status line.
    return !rResponse.IsFinalResponse() && rResponse.GetStatusLine()->GetCode() != uTRYING &&
           HasSipOptionTag(rResponse.GetHeaderList(), eHDR_REQUIRE, psz100REL);
}

// Sending takes ownership of headers and body, while a stored answer is needed again for each
// repetition. Null stays null.
template <typename T>
std::unique_ptr<T> CopyOf(const std::unique_ptr<T>& rp)
{
    return rp == nullptr ? nullptr : std::make_unique<T>(*rp);
}

} // namespace

JxResult CSipReliableProvisionalResponseSvc::SetLocalReliabilityLevel(bool bRequired)
{
    if (m_pMgr == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    m_bRequired = bRequired;
    return resS_OK;
}

JxResult CSipReliableProvisionalResponseSvc::ClearCoreSvc()
{
    LeaveInvite();
    return CSipOwnerSvc::ClearCoreSvc();
}

// A part of the INVITEs only: the PRACKs are its own.
CReqCtxCoreSvcPtr CSipReliableProvisionalResponseSvc::GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection)
{
    // An INVITE that begins while there is no manager is therefore not followed, and gets no
    // 100rel tag from here.
    return CReqCtxCoreSvcPtr(m_pMgr != nullptr && rPacket.GetMethod() == eSIP_METHOD_INVITE ? this : nullptr);
}

ESipOwnerConfidenceLevel CSipReliableProvisionalResponseSvc::GetOwnerConfidenceLevel(const CSipPacket& rPacket)
{
    const bool bPrack = rPacket.IsRequest(eSIP_METHOD_PRACK);
    // A PRACK is claimed even when none is awaited, so that OnPrack can refuse it.
    return !bPrack ? eUNABLE : m_stAwaited.m_uRSeq != 0 ? eEXPECTED : eEXPECTED_ERROR;
}

void CSipReliableProvisionalResponseSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                                          CSipCoreEventList& rEvents)
{
    const ESipMethod eMethod = rPacket.GetMethod();
    if (eMethod == eSIP_METHOD_INVITE && rPacket.IsRequest())
    {
        FollowInvite(rReqCtx, rPacket);
    }
    else if (eMethod == eSIP_METHOD_PRACK || (eMethod == eSIP_METHOD_INVITE && IsReliable(rPacket)))
    {
        if (rPacket.IsFinalResponse())
        {
            // Only a PRACK can have a final response here, as IsReliable excludes those of an
            // INVITE. After a failure the PRACK is due again, so Prack may be called anew for the
            // same response. This is set before the event, so the manager already finds it when it
            // is told.
            m_ePrack = rPacket.GetStatusLine()->GetClass() == eSIP_STATUS_CLASS_SUCCESS ? EPrack::eNONE : EPrack::eDUE;
            rReqCtx.SetOwner(nullptr);
        }
        rEvents.AddEvent(nullptr, this, false);
    }
}

void CSipReliableProvisionalResponseSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket)
{
    // The only requests that come here are PRACKs: OnPacketReceived adds no event for an INVITE.
    if (rPacket.IsRequest())
    {
        OnPrack(*GetSipEventControl<ISipServerEventControl>(rReqCtx), rPacket);
        return;
    }
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (rPacket.GetMethod() == eSIP_METHOD_INVITE)
    {
        OnReliableResponse(*control, rPacket);
    }
    else
    {
        OnPrackResponse(*control, rPacket);
    }
}

JxResult CSipReliableProvisionalResponseSvc::UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        AddSipOptionTag(rPacket.GetHeaderList(), m_bRequired ? eHDR_REQUIRE : eHDR_SUPPORTED, psz100REL);
    }
    else if (rPacket.IsFinalResponse() && &rReqCtx == m_invite.Get())
    {
        // Our final answer ends the repetitions, while that of another INVITE, such as a refused
        // second one, leaves them alone. m_stAwaited stays, so a PRACK still on its way is
        // recognised.
        LeaveInvite();
    }
    return resS_OK;
}

// Our INVITE

// In order, and one after the other: the peer repeats what comes too early.
bool CSipReliableProvisionalResponseSvc::AcceptReliableResponse(const CSipPacket& rResponse)
{
    const uint64_t uMaxFirst = CSipParserSvc::ms_b64bitsSequenceNumberSupported ? std::numeric_limits<int64_t>::max()
                                                                                : std::numeric_limits<int32_t>::max();
    const SRAck stResponse{GetSipNumber(rResponse.GetHeaderList(), eHDR_RSEQ),
                           GetSipNumber(rResponse.GetHeaderList(), eHDR_CSEQ)};
    // Another CSeq means another INVITE, whose responses are numbered anew.
    const bool bFirst = m_stAccepted.m_uRSeq == 0 || m_stAccepted.m_uCSeq != stResponse.m_uCSeq;
    // The first number may be anything from 1 to the limit, each later one must be the former plus
    // 1. After RSeq 5 of CSeq 10 only 6 is taken, and only once the PRACK for 5 has got its 2xx.
    // For a new INVITE a PRACK that is merely due is no obstacle, but one under way is.
    const bool bExpected = bFirst
                               ? stResponse.m_uRSeq != 0 && stResponse.m_uRSeq <= uMaxFirst && m_ePrack != EPrack::eSENT
                               : stResponse.m_uRSeq == m_stAccepted.m_uRSeq + 1 && m_ePrack == EPrack::eNONE;
    if (bExpected)
    {
        m_stAccepted = stResponse;
        m_ePrack = EPrack::eDUE;
    }
    return bExpected;
}

void CSipReliableProvisionalResponseSvc::OnReliableResponse(ISipClientEventControl& rControl,
                                                            const CSipPacket& rResponse)
{
    if (!AcceptReliableResponse(rResponse))
    {
        rControl.ClearClientEvents(); // The application has heard of it, or will when it is repeated.
    }
    else if (m_pMgr == nullptr)
    {
        rControl.CallNextClientEvent();
    }
    else
    {
        m_pMgr->EvReliableResponseReceived(*this, rControl, rResponse);
    }
}

// Whether a PRACK is due is not checked here but in CreateRequestContext, which gives no context
// otherwise.
JxResult CSipReliableProvisionalResponseSvc::Prack(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                                   std::unique_ptr<CSipMessageBody> pBody,
                                                   CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
                 "CSipReliableProvisionalResponseSvc(%p)::Prack-manager is not set", this);
        return resFE_INVALID_STATE;
    }
    // Names the accepted response by its RSeq, its CSeq and the method, as in "6 10 INVITE". It
    // replaces any RAck among the headers of the application.
    auto pRAck = std::make_unique<CSipHeader>(eHDR_RACK);
    pRAck->GetValue() = static_cast<unsigned long long>(m_stAccepted.m_uRSeq);
    pRAck->GetSecondValue() = static_cast<unsigned long long>(m_stAccepted.m_uCSeq);
    pRAck->GetThirdValue() = pszINVITE;
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    pExtraHeaders->ReplaceHeaderTypeWith(std::move(pRAck));
    return SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, "PRACK"), std::move(pExtraHeaders), std::move(pBody),
                       nullptr, rTransaction, nullptr, nullptr, nullptr);
}

CEComPtr<ISipRequestContext> CSipReliableProvisionalResponseSvc::CreateRequestContext(void* pOpaque, const CToken&)
{
    if (m_ePrack != EPrack::eDUE)
    {
        return {};
    }
    // Taken before the request leaves, so a second PRACK for the same response finds none due.
    // AbortRequestContext takes it back.
    m_ePrack = EPrack::eSENT;
    return MakeRequestContext(pOpaque);
}

void CSipReliableProvisionalResponseSvc::AbortRequestContext(ISipRequestContext& rReqCtx)
{
    rReqCtx.SetOwner(nullptr);
    // The response is still unacknowledged, so the application can call Prack again.
    m_ePrack = EPrack::eDUE;
}

void CSipReliableProvisionalResponseSvc::OnPrackResponse(ISipClientEventControl& rControl, const CSipPacket& rResponse)
{
    if (m_pMgr == nullptr)
    {
        // m_ePrack was already brought up to date in OnPacketReceived, so only the report is lost.
        rControl.ClearClientEvents();
        return;
    }
    switch (rResponse.GetStatusLine()->GetClass())
    {
    case eSIP_STATUS_CLASS_PROVISIONAL:
        m_pMgr->EvPrackProgress(*this, rControl, rResponse);
        break;
    case eSIP_STATUS_CLASS_SUCCESS:
        m_pMgr->EvPrackSuccess(*this, rControl, rResponse);
        break;
    default:
        m_pMgr->EvPrackFailure(*this, rControl, rResponse);
        break;
    }
}

// The peer's INVITE

void CSipReliableProvisionalResponseSvc::FollowInvite(ISipRequestContext& rReqCtx, const CSipPacket& rInvite)
{
    const CHeaderList& rHeaders = rInvite.GetHeaderList();
    // Require is looked at first, so a peer that names the tag in both headers counts as requiring
    // it.
    const EReliability eReliability = HasSipOptionTag(rHeaders, eHDR_REQUIRE, psz100REL) ? EReliability::eREQUIRED
                                      : HasSipOptionTag(rHeaders, eHDR_SUPPORTED, psz100REL)
                                          ? EReliability::eSUPPORTED
                                          : EReliability::eNOT_SUPPORTED;
    if (m_invite || eReliability == EReliability::eNOT_SUPPORTED)
    {
        return; // A second INVITE is about to be refused.
    }
    // Holding the context lets the timer and a delayed 2xx answer the INVITE long after this
    // packet was handled.
    m_invite = CEComPtr<ISipRequestContext>::Share(&rReqCtx);
    m_ePeerReliability = eReliability;
    m_uInviteCSeq = GetSipNumber(rHeaders, eHDR_CSEQ);
    // The first reliable response gets number 1, as SendReliably adds 1 before use.
    m_uRSeq = 0;
}

void CSipReliableProvisionalResponseSvc::LeaveInvite()
{
    // Repeat dereferences m_unacknowledged, so the timer must not run once that is empty.
    m_repeatTimer.Stop();
    m_unacknowledged.reset();
    m_delayed2xx.reset();
    m_invite.Reset();
    m_ePeerReliability = EReliability::eNOT_SUPPORTED;
}

JxResult CSipReliableProvisionalResponseSvc::GetReliableServerEventControl(
    ISipServerEventControl& rInviteControl, CEComPtr<ISipServerEventControl>& rReliableControl)
{
    rReliableControl.Reset();
    if (m_pMgr == nullptr || !IsReliabilitySupportedByPeer())
    {
        return resFE_INVALID_STATE;
    }
    CEComPtr<ISipRequestContext> invite;
    // Only the INVITE that is being followed qualifies, because the control returned below answers
    // m_invite whatever control was passed in.
    if (JxFailed(invite.QueryFrom(&rInviteControl)) || invite.Get() != m_invite.Get())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The service is itself the control: its SendResponse sorts the answers into reliable, delayed
    // and plain ones.
    rReliableControl = CEComPtr<ISipServerEventControl>::Share(this);
    return resS_OK;
}

void CSipReliableProvisionalResponseSvc::SetOpaque(void* pOpaque)
{
    if (m_invite)
    {
        m_invite->SetOpaque(pOpaque);
    }
}

JxResult CSipReliableProvisionalResponseSvc::SendResponse(uint16_t uStatusCode, const char* pszReason,
                                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                                          std::unique_ptr<CSipMessageBody> pBody)
{
    if (!m_invite)
    {
        JxTrace2(nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
                 "CSipReliableProvisionalResponseSvc(%p)::SendResponse-No INVITE supporting reliable responses was "
                 "received.",
                 this);
        return resFE_FAIL;
    }
    // A 2xx that is held back already counts as the final answer, so nothing can follow it, not
    // even a refusal.
    if (m_delayed2xx)
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
            "CSipReliableProvisionalResponseSvc(%p)::SendResponse-a final response was already sent for this request.",
            this);
        return resFE_FAIL;
    }
    SAnswer stAnswer{uStatusCode, pszReason, std::move(pExtraHeaders), std::move(pBody)};
    const ESipStatusClass eClass = JxGetSipStatusClass(uStatusCode);
    // Everything from 101 to 199 goes out reliably. A 100, a refusal, or a 2xx with nothing
    // outstanding is sent at once below.
    if (eClass == eSIP_STATUS_CLASS_PROVISIONAL && uStatusCode != uTRYING)
    {
        return SendReliably(std::move(stAnswer));
    }
    if (eClass == eSIP_STATUS_CLASS_SUCCESS && m_unacknowledged)
    {
        // The application has accepted the call, so a CANCEL that arrives while the 2xx waits must
        // not undo that. The result says only that the 2xx is kept: if sending it fails later,
        // that is traced and not returned.
        m_invite->SetIgnoreCancel(true);
        m_delayed2xx = std::move(stAnswer);
        return resS_OK;
    }
    return AnswerInvite(stAnswer);
}

JxResult CSipReliableProvisionalResponseSvc::SendReliably(SAnswer stAnswer)
{
    // One at a time: a 183 sent before the PRACK for a 180 is answered is refused, and the
    // application has to send it again.
    if (m_unacknowledged)
    {
        return resFE_FAIL;
    }
    auto pRSeq = std::make_unique<CSipHeader>(eHDR_RSEQ);
    pRSeq->GetValue() = static_cast<unsigned long long>(m_uRSeq + 1);
    stAnswer.m_pExtraHeaders =
        stAnswer.m_pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(stAnswer.m_pExtraHeaders);
    stAnswer.m_pExtraHeaders->ReplaceHeaderTypeWith(std::move(pRSeq));
    AddSipOptionTag(*stAnswer.m_pExtraHeaders, eHDR_REQUIRE, psz100REL);
    if (const JxResult res = AnswerInvite(stAnswer); JxFailed(res))
    {
        return res; // The next one has the same number: the peer accepts no gap.
    }

    // Changed only after the response has left, so a failure leaves number, timer and awaited
    // PRACK as they were.
    m_stAwaited = {++m_uRSeq, m_uInviteCSeq};
    m_unacknowledged = std::move(stAnswer);
    m_uRepetitions = 0;
    const CEComPtr<ISipTransactionTimerSvc> timers = GetFromContext<ISipTransactionTimerSvc>();
    // A context without the timer service uses the global T1.
    const uint64_t uT1Ms = timers ? timers->GetT1() : CSipTransaction::ms_uGlobalT1Ms;
    m_repeatTimer.StartDoubling(uT1Ms, uT1Ms * uLAST_PERIOD_T1);
    return resS_OK;
}

JxResult CSipReliableProvisionalResponseSvc::AnswerInvite(const SAnswer& rstAnswer)
{
    // Copies go out, so rstAnswer stays whole for Repeat.
    return GetSipEventControl<ISipServerEventControl>(*m_invite)->SendResponse(
        rstAnswer.m_uStatusCode, rstAnswer.m_strReason.CStr(), CopyOf(rstAnswer.m_pExtraHeaders),
        CopyOf(rstAnswer.m_pBody));
}

void CSipReliableProvisionalResponseSvc::Repeat()
{
    if (JxFailed(AnswerInvite(*m_unacknowledged)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
                 "CSipReliableProvisionalResponseSvc(%p)::EvTimerServiceMgrAwaken-retransmission of reliable "
                 "provisional response failed.",
                 this);
    }
    // A repetition that could not be sent counts too. The sixth is the last, and the response is
    // given up right after it.
    if (++m_uRepetitions < uMAX_REPETITIONS)
    {
        return;
    }
    m_repeatTimer.Stop();
    // Emptied before the event, so that the manager can send another reliable response from within
    // it. A PRACK that comes from now on gets a 481.
    m_unacknowledged.reset();
    m_stAwaited = {};
    if (m_pMgr != nullptr)
    {
        m_pMgr->EvReliableProvisionalResponseTimeout(*this, GetOpaque());
    }
    SendDelayed2xx();
}

void CSipReliableProvisionalResponseSvc::SendDelayed2xx()
{
    if (m_delayed2xx)
    {
        // Moved out before sending: UpdatePacket sees the final response and calls LeaveInvite,
        // which resets m_delayed2xx and would destroy an answer still in use.
        const SAnswer stAnswer = std::move(*m_delayed2xx);
        m_delayed2xx.reset();
        if (JxFailed(AnswerInvite(stAnswer)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
                     "CSipReliableProvisionalResponseSvc(%p)::SendDelayed2xx-Unable to send the response.", this);
        }
    }
}

// Received PRACKs

bool CSipReliableProvisionalResponseSvc::IsAwaited(const CSipPacket& rPrack) const
{
    const CSipHeader* const pRAck = rPrack.GetHeaderList().Get(eHDR_RACK);
    uint64_t uRSeq = 0;
    uint64_t uCSeq = 0;
    // RSeq, CSeq and method must all match: for {1, 10} only "1 10 INVITE" will do. The test
    // against 0 keeps "0 0 INVITE" from matching when nothing is awaited.
    return pRAck != nullptr && m_stAwaited.m_uRSeq != 0 && JxSucceeded(pRAck->GetValue().GetUint64(uRSeq)) &&
           uRSeq == m_stAwaited.m_uRSeq && JxSucceeded(pRAck->GetSecondValue().GetUint64(uCSeq)) &&
           uCSeq == m_stAwaited.m_uCSeq && pRAck->GetThirdValue() == pszINVITE;
}

void CSipReliableProvisionalResponseSvc::OnPrack(ISipServerEventControl& rControl, const CSipPacket& rPrack)
{
    if (m_pMgr != nullptr && IsAwaited(rPrack))
    {
        // The repetitions go on until the application answers this PRACK with a 2xx, which clears
        // them in the other SendResponse.
        m_pMgr->EvResponseAcknowledged(*this, rControl, rPrack);
        return;
    }
    const bool bRAck = rPrack.GetHeaderList().Get(eHDR_RACK) != nullptr;
    // 500 without a manager, 481 for a RAck that matches nothing awaited, 400 for none at all.
    const uint16_t uStatusCode = m_pMgr == nullptr ? 500 : bRAck ? 481 : 400;
    if (JxFailed(
            rControl.SendResponse(uStatusCode, uStatusCode == 400 ? "Missing RAck header" : nullptr, nullptr, nullptr)))
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipReliableProvisionalResponseSvc>,
            "CSipReliableProvisionalResponseSvc(%p)::ProcessEventHelper-an automatic %u response could not be sent.",
            this, uStatusCode);
    }
    if (m_pMgr != nullptr)
    {
        // The PRACK has had its answer, so the manager gets the opaque value and not the control.
        m_pMgr->EvInvalidPrack(*this, rControl.GetOpaque(), rPrack,
                               bRAck ? resFE_SIPUSERAGENT_NO_DIALOG : resFE_SIPUSERAGENT_MISSING_HEADER);
    }
}

JxResult CSipReliableProvisionalResponseSvc::SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rPrack,
                                                          uint16_t uStatusCode, const char* pszReason,
                                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                                          std::unique_ptr<CSipMessageBody> pBody)
{
    const CNewSipPacketPtr response =
        CNewSipPacketPtr::Make(rPrack, uStatusCode, pszReason, CSipPacket::eDONT_COPY_RECORD_ROUTE,
                               std::move(pExtraHeaders), std::move(pBody));
    // The PRACK is answered before a delayed 2xx to the INVITE goes out.
    const JxResult res = SendAnswer(rReqCtx, rPrack, *response);
    // Asked again, since the awaited response may have timed out while the application was
    // deciding. The result of SendAnswer does not matter here, as the PRACK has shown that the
    // peer has the response. With any other status the repetitions continue.
    if (JxGetSipStatusClass(uStatusCode) == eSIP_STATUS_CLASS_SUCCESS && IsAwaited(rPrack))
    {
        m_stAwaited = {};
        m_repeatTimer.Stop();
        m_unacknowledged.reset();
        SendDelayed2xx();
    }
    return res;
}

} // namespace JxTech
