/*
 * Handles requests inside a dialog that no other service takes, above all INFO, and sends the INFO
 * requests of our own. EvRequest chooses by method; for an INFO, HandleInfo finds the kind by
 * content type or header, passes digits, hook flash, call-waiting tones or charges to the call
 * manager as messages, and returns the status code that EvRequest answers with. In the other
 * direction, the Send methods build a body or a header and meet in SendInfo, which holds them back
 * when there is no dialog to carry them.
 */
#include "SipCalls/CCallCx.h"
#include "SipConversions/CSipAocHeaderParser.h"
#include "SipConversions/InfoBodies.h"
#include "SipCore/ISipRequestContext.h"

namespace JxTech
{

namespace
{

constexpr const char* pszAPPLICATION = CSipMessageBody::ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE;

bool IsBroadsoft(const CSipPacket& rInfo)
{
    CGenParamList version;
    version.Append(CGenericParam::eCS_SIP_HEADER, "version", "1.0");
    // Asked twice, because the type is accepted both bare and with the parameter version=1.0.
    return CSipCx::ContainsContentType(rInfo, pszAPPLICATION, szSUBTYPE_BROADSOFT) ||
           CSipCx::ContainsContentType(rInfo, pszAPPLICATION, szSUBTYPE_BROADSOFT, &version);
}

} // namespace

// Requests that no other service has taken

void CCallCx::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket& rRequest)
{
    const char* const pszMethod = rRequest.GetRequestLine()->GetMethodToken().CStr();
    switch (rRequest.GetMethod())
    {
    case eSIP_METHOD_ACK:
        // SIP has no response to an ACK, so it is the one method here that is passed over in
        // silence.
        break;

    case eSIP_METHOD_INFO:
        // When this returns true the request has had its answer, and a second response must not
        // follow.
        if (!RejectUnsupportedRequire(rControl, rRequest))
        {
            SendResponse(rControl, HandleInfo(rRequest), nullptr);
        }
        break;

    case eSIP_METHOD_OPTIONS:
        HandleOptions(rControl, rRequest);
        break;

    case eSIP_METHOD_BYE:
    case eSIP_METHOD_CANCEL:
    case eSIP_METHOD_INVITE:
    case eSIP_METHOD_NOTIFY:
    case eSIP_METHOD_REFER:
        // These methods are supported, so 405 would be wrong; they end up here if their own
        // service did not accept them, and are answered as malformed.
        SipCallTrace(eTRACE_ERROR, "Received bad request '%s'.", pszMethod);
        SendResponse(rControl, 400, nullptr);
        break;

    default:
        SipCallTrace(eTRACE_WARNING, "Received not allowed request '%s'.", pszMethod);
        SendResponse(rControl, 405, nullptr);
    }
}

void CCallCx::HandleOptions(ISipServerEventControl& rControl, const CSipPacket& rOptions)
{
    if (m_pStorage->IsIgnoreOptions())
    {
        SipCallTrace(eTRACE_DEBUG, "Received in-dialog OPTIONS. Ignore it.");
        // Else the stack would keep it for as long as the call lasts.
        GetInterface<ISipRequestContext>(&rControl)->SetOwner(nullptr);
    }
    else if (!RejectUnsupportedRequire(rControl, rOptions))
    {
        // The same setting puts OPTIONS into the Allow header in CreateHeaders, so what is
        // announced and what is answered agree.
        const uint16_t uStatusCode = m_pStorage->IsAlwaysAnswer200OkOnOptionsEnable() ? 200 : 405;
        SipCallTrace(eTRACE_DEBUG, "Received in-dialog OPTIONS. Reply with %d %s.", uStatusCode,
                     JxGetDefaultReasonPhrase(uStatusCode));
        SendResponse(rControl, uStatusCode, nullptr);
    }
}

// These answer the status code for the INFO.
uint16_t CCallCx::HandleInfo(const CSipPacket& rInfo)
{
    // A missing body reads as empty text, so the readers need no null check; if no digits come out
    // of it, HandleDigits answers 415.
    const auto GetText = [&](const char* pszSubtype) { return GetApplicationBody(rInfo, pszSubtype).value_or(""); };

    if (ContainsContentType(rInfo, pszAPPLICATION, szSUBTYPE_NORTEL_DIGITS))
    {
        return m_stream.IsInfoRequestPayloadSent() ? HandleDigits(ReadNortelDigits(GetText(szSUBTYPE_NORTEL_DIGITS)))
                                                   : 400;
    }
    if (ContainsContentType(rInfo, pszAPPLICATION, szSUBTYPE_DTMF_RELAY))
    {
        return m_stream.IsDtmfRelayInfoReqNegotiated()
                   ? HandleDigits(ReadDtmfRelayDigits(GetText(szSUBTYPE_DTMF_RELAY)))
                   : 400;
    }
    if (IsBroadsoft(rInfo))
    {
        return HandleBroadsoftInfo(GetText(szSUBTYPE_BROADSOFT));
    }
    // Charges travel in a header rather than a body, so this must be looked at before the test for
    // an empty body, which would answer 200 and lose them.
    if (rInfo.GetHeaderList().Get(CSipAocHeaderParser::ms_szHEADER) != nullptr)
    {
        return HandleAocInfo(rInfo);
    }
    if ((rInfo.GetBody() == nullptr || rInfo.GetBody()->IsEmpty()) && m_pStorage->IsAnswer200OkOnInfoWithoutContent())
    {
        return 200;
    }
    SipCallTrace(eTRACE_WARNING, "Unsupported INFO body type.");
    return 415;
}

uint16_t CCallCx::HandleDigits(const CString& rstrDigits) const
{
    if (rstrDigits.IsEmpty())
    {
        return 415;
    }
    CmSendMessage<CCallMessageInfoDtmf>(rstrDigits);
    return 200;
}

uint16_t CCallCx::HandleBroadsoftInfo(std::string_view body) const
{
    // Tested ahead of the setting: a hook flash is taken even where the call-waiting relay is
    // switched off.
    if (IsHookFlashBody(body))
    {
        CmSendMessage<CCallMessageInfoHookFlash>();
        return 200;
    }
    if (!m_pStorage->IsCallWaitingRelayInfoEnable(m_uLineId))
    {
        SipCallTrace(eTRACE_WARNING, "Broadsoft INFO support is no enabled.");
        return 400;
    }
    if (body.empty())
    {
        SipCallTrace(eTRACE_ERROR, "Fail to parse the body of the INFO.");
        return 415;
    }

    const CCallWaitingTonePacket packet(body);
    if (packet.m_eCommand == CCallWaitingTonePacket::eNONE)
    {
        SipCallTrace(eTRACE_ERROR, "Receive unsupported Broadsoft command in INFO.");
        return 400;
    }
    if (packet.m_eCommand == CCallWaitingTonePacket::eSTOP)
    {
        CmSendMessage<CCallMessageInfoCallWaitingToneStop>();
        return 200;
    }

    // Neither none nor stop, so a tone is to be played. What remains to settle is whether the
    // caller's number may be shown.
    const CString strCriteria = m_pStorage->GetCallWaitingSipInfoPrivateNumberCriteria();
    const bool bPrivate = packet.IsNumberPrivate(strCriteria);
    if (bPrivate)
    {
        SipCallTrace(eTRACE_INFO, "The call waiting number '%s' is private.", packet.m_strNumber.CStr());
    }
    else if (!strCriteria.IsEmpty())
    {
        SipCallTrace(eTRACE_DEBUG, "The call waiting number '%s' did not matched '%s'.", packet.m_strNumber.CStr(),
                     strCriteria.CStr());
    }
    // For a private caller "P" takes the place of the number; the name is passed on as received.
    CmSendMessage<CCallMessageInfoCallWaitingTonePlay>(bPrivate ? "P" : packet.m_strNumber, packet.m_strName);
    return 200;
}

uint16_t CCallCx::HandleAocInfo(const CSipPacket& rInfo) const
{
    std::optional<CCallProperties> aoc;
    // A header that cannot be parsed gives 400 and no message, so the call manager does not see
    // half-read charges.
    if (JxFailed(CSipAocHeaderParser::ParseHeader(rInfo, *m_pStorage, aoc)))
    {
        SipCallTrace(eTRACE_ERROR, "The INFO contains an unsupported AOC header.");
        return 400;
    }
    SipCallTrace(eTRACE_DEBUG, "Receive INFO with AOC.");
    CmSendMessage<CCallMessageInfoAoc>(*aoc);
    return 200;
}

// INFO requests of ours

void CCallCx::SendDtmf(const CString& rstrDigits)
{
    const bool bDtmfRelay = m_stream.IsDtmfRelayInfoReqNegotiated();
    // If the call uses neither of the INFO formats, the digits are not sent from here.
    if (!bDtmfRelay && !m_stream.IsInfoRequestPayloadSent())
    {
        return;
    }
    SipCallTrace(eTRACE_DEBUG, "Send DTMF string via SIP INFO.");
    // One INFO for each digit: "12#" makes three requests. The relay format wins if both are in
    // use, and it alone carries a duration.
    for (const char cDigit : rstrDigits.View())
    {
        SendInfo(bDtmfRelay ? BuildDtmfRelayBody(cDigit, m_pStorage->GetDtmfRelayInfoReqDuration())
                            : BuildNortelDigitsBody(cDigit));
    }
}

void CCallCx::SendHookFlash()
{
    SipCallTrace(eTRACE_DEBUG, "Send Hook-Flash event via SIP INFO.");
    SendInfo(BuildHookFlashBody());
}

void CCallCx::SendAoc(const CCallProperties& rAoc)
{
    SipCallTrace(eTRACE_DEBUG, "Send AOC event via SIP INFO.");
    // Null means that the properties cannot be expressed as a header. Then no INFO goes out, as it
    // would be an empty one.
    if (std::unique_ptr<CSipHeader> pAoc = CSipAocHeaderParser::GenerateHeader(rAoc, *m_pStorage))
    {
        SendInfo(nullptr, std::move(pAoc));
        return;
    }
    SipCallTrace(eTRACE_ERROR, "Invalid AOC properties.");
}

void CCallCx::SendInfo(CBodyPtr pBody, std::unique_ptr<CSipHeader> pHeader)
{
    // Without a dialog it would be a request of its own, to whomever.
    if (IsTerminating() || m_eState <= eTRYING)
    {
        return;
    }
    CHeadersPtr pHeaders = CreateExtraHeaders(true);
    if (pHeader != nullptr)
    {
        pHeaders->Insert(std::move(pHeader));
    }
    CTransactionPtr transaction;
    // The answer arrives in the Ev methods below and is not awaited. CheckSent matters for a peer
    // that cannot be reached, which ends the call.
    CheckSent(
        GetSvc<ISipGenericSvc>()->SendRequest("INFO", nullptr, std::move(pHeaders), std::move(pBody), transaction));
}

// Whatever the peer makes of an INFO, the call goes on.
void CCallCx::EvProgress(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
}

void CCallCx::EvSuccess(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
}

void CCallCx::EvFailure(ISipGenericSvc&, ISipClientEventControl& rControl, const CSipPacket&)
{
    rControl.ClearClientEvents();
}

} // namespace JxTech
