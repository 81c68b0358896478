/*
 * Builds and reads the parts of SIP messages that the rest of the call shares: headers, error
 * responses, bodies, Reason causes and the ACK. Ordinary responses get the full set of headers
 * from CreateHeaders, while error responses carry just what the caller hands in. The Reason
 * methods translate between ISDN causes and SIP, as far as the settings allow. CheckSent turns a
 * failed sending into the end of the call.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipEngineHelper.h"
#include "SipConversions/SipCauses.h"

namespace JxTech
{

namespace
{

std::unique_ptr<CHeaderList> MakeHeaders(std::unique_ptr<CSipHeader> pHeader)
{
    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::move(pHeader));
    return pHeaders;
}

} // namespace

std::optional<std::string_view> CCallCx::GetApplicationBody(const CSipPacket& rPacket, const char* pszSubtype)
{
    const CBlob* const pblob =
        GetPayload(rPacket, CSipMessageBody::ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE, pszSubtype);
    // An empty body is treated like a missing one. The view points into the packet and must not be
    // kept longer than it.
    return pblob == nullptr || pblob->IsEmpty() ? std::nullopt : std::optional(pblob->View());
}

CCallCx::CHeadersPtr CCallCx::CreateHeaders(bool bRequest, bool bWithSdp) const
{
    // Allow lists the optional methods by the settings that also govern them elsewhere, so it must
    // change together with the handlers. INFO, for instance, depends on the line's call-waiting
    // relay.
    CString strAllow = "INVITE, ACK, BYE, CANCEL, REFER, NOTIFY, UPDATE";
    strAllow += m_pStorage->IsCallWaitingRelayInfoEnable(m_uLineId) ? ", INFO" : "";
    strAllow += m_pStorage->IsAlwaysAnswer200OkOnOptionsEnable() ? ", OPTIONS" : "";
    strAllow += m_pStorage->GetUasPrackSupport() != EPrackSupport::eUNSUPPORTED ? ", PRACK" : "";

    // SRTP and ANAT concern the SDP, so both flags stay false for a message without one.
    CHeadersPtr pHeaders =
        CreateExtraHeaders(bRequest, bWithSdp && m_stream.IsSrtpOpen(), bWithSdp && m_stream.IsAnatEnabled());
    pHeaders->Insert(std::make_unique<CSipHeader>("Allow", CRawHeader(strAllow)));
    return pHeaders;
}

void CCallCx::SendResponse(ISipServerEventControl& rControl, uint16_t uStatusCode, const char* pszReason,
                           CBodyPtr pBody)
{
    // The body is tested here, before it is moved away below.
    CHeadersPtr pHeaders = CreateHeaders(false, pBody != nullptr);
    if (uStatusCode == 180 && m_bCallWaitingAlert)
    {
        pHeaders->Insert(CSipEngineHelper::MakeAlertInfo("urn", "alert:service:call-waiting"));
    }
    rControl.SendResponse(uStatusCode, pszReason, std::move(pHeaders), std::move(pBody));
}

void CCallCx::SendErrorResponse(ISipServerEventControl& rControl, uint16_t uStatusCode, const char* pszReason,
                                CHeadersPtr pHeaders)
{
    SipCallTrace(eTRACE_DEBUG, "Send error response %d (%s).", uStatusCode, pszReason == nullptr ? "" : pszReason);
    rControl.SendResponse(uStatusCode, pszReason, std::move(pHeaders), nullptr);
}

void CCallCx::RejectUnsupportedOffer(ISipServerEventControl& rControl, bool bIsSdp)
{
    // Any configured value other than 488 means 415, and a body that is not SDP gets 415 in any
    // case. The Accept header tells the peer what to send instead.
    if (bIsSdp && m_pStorage->GetRejectCodeForUnsupportedSdpOffer() == 488)
    {
        SendErrorResponse(rControl, 488, "Not Acceptable Here");
        return;
    }
    SendErrorResponse(rControl, 415, "Unsupported Media Type",
                      MakeHeaders(std::make_unique<CSipHeader>("Accept", CRawHeader("application/sdp"))));
}

// True means that the request is dealt with: the callers stop there and send no response
// themselves.
bool CCallCx::RejectUnsupportedRequire(ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    const bool bRefused = RefuseExtensions(rControl, rRequest);
    if (bRefused)
    {
        SipCallTrace(eTRACE_DEBUG, "Unsupported or not parsable Require header.");
    }
    return bRefused;
}

// Only an ISDN line has causes of its own to tell, or a use for the peer's.
CCallCx::CHeadersPtr CCallCx::AddReasonHeader(unsigned uCause, CHeadersPtr pHeaders) const
{
    const EReasonHeaderSupport eSupport = m_pStorage->GetReasonHeaderSupport();
    if ((eSupport != EReasonHeaderSupport::eSEND_Q850 && eSupport != EReasonHeaderSupport::eSEND_RECEIVE_Q850) ||
        GetOtherSideType() != CCallInterfaceId::nINT_TYPE_ISDN)
    {
        // The headers go back as they came, possibly null. A list is created further down only
        // when there is a Reason to put in it.
        return pHeaders;
    }
    CSipReasonHeaderParser reason;
    reason.m_uQ850Cause = uCause;
    pHeaders = pHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pHeaders);
    pHeaders->Insert(reason.CreateHeaders(), CHeaderList::eINSERT_TOP);
    return pHeaders;
}

unsigned CCallCx::ParseReasonCause(const CSipPacket& rPacket, unsigned uOtherwise) const
{
    const EReasonHeaderSupport eSupport = m_pStorage->GetReasonHeaderSupport();
    if ((eSupport != EReasonHeaderSupport::eRECEIVE_Q850 && eSupport != EReasonHeaderSupport::eSEND_RECEIVE_Q850) ||
        GetOtherSideType() != CCallInterfaceId::nINT_TYPE_ISDN)
    {
        return uOtherwise;
    }
    // A peer cannot ask the call manager to forward the call.
    const unsigned uCause = CSipReasonHeaderParser::Parse(rPacket).m_uQ850Cause.value_or(uCAUSE_REDIRECT);
    if (uCause == uCAUSE_REDIRECT)
    {
        return uOtherwise;
    }
    SipCallTrace(eTRACE_DEBUG, "Received Reason Q.850 %u.", uCause);
    return uCause;
}

void CCallCx::SendAck(unsigned uIndex, CBodyPtr pBody)
{
    CHeadersPtr pHeaders = CreateExtraHeaders(true, pBody != nullptr && m_stream.IsSrtpOpen());
    const JxResult res = GetSvc<ISipSessionSvc>(uIndex)->Ack(std::move(pHeaders), std::move(pBody));
    // The ACK to a lost fork neither counts as the call's own nor ends the call if it cannot be
    // sent.
    if (!IsLostFork(uIndex))
    {
        m_bAcknowledged = true;
        CheckSent(res);
    }
}

// A peer that cannot be reached ends the call, but not while the sender is still at work on it.
bool CCallCx::CheckSent(JxResult res)
{
    if (res == resFE_SIPCORE_PACKET_UPDATE_FAILED)
    {
        // Posted rather than called, because SendDtmf, for one, may be in the middle of its loop
        // and goes on using this object after the failure. Other errors just return false.
        Post([this] { FinishCall(); });
    }
    return JxSucceeded(res);
}

} // namespace JxTech
