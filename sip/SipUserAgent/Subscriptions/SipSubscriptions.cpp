/*
 * Reads and writes the headers that both ends of a subscription share: its name, its state, times
 * in seconds and the type of a body. For the readers a missing header is an ordinary result and
 * not an error, so the caller decides how to answer the message. The setters build a complete
 * header and put it in place of those of the same type. The last two functions query a context for
 * its user-agent service, to check its configuration or to give up a use of the dialog.
 */
#include "SipUserAgent/Subscriptions/SipSubscriptions.h"

#include "Basic/JxAssert.h"
#include "ECom/CEComPtr.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

// "Event: refer;id=93" gives "refer" and "93". Without the parameter only the id stays empty,
// without the header both do.
SSipSubscriptionName GetSipSubscriptionName(const CHeaderList& rHeaders)
{
    SSipSubscriptionName stName;
    if (const CSipHeader* const pEvent = rHeaders.Get(eHDR_EVENT); pEvent != nullptr)
    {
        stName.m_tokEvent = pEvent->GetValue();
        if (const CToken* const ptokId = pEvent->GetParam("id"); ptokId != nullptr)
        {
            stName.m_strId = *ptokId;
        }
    }
    return stName;
}

void SetSipSubscriptionName(CHeaderList& rHeaders, const SSipSubscriptionName& rstName,
                            std::unique_ptr<CGenParamList> pParams)
{
    auto pEvent = std::make_unique<CSipHeader>(eHDR_EVENT);
    pEvent->GetValue() = rstName.m_tokEvent;
    if (pParams != nullptr)
    {
        // Only the name decides about the id. One among the parameters is dropped even when the
        // name has none, or the header would point to another subscription: an empty id with
        // "id=7;x=1" writes just "x=1".
        pParams->Remove("id");
        if (!pParams->IsEmpty())
        {
            pEvent->SetParamList(std::move(pParams));
        }
    }
    if (!rstName.m_strId.IsEmpty())
    {
        pEvent->SetParam("id", rstName.m_strId);
    }
    rHeaders.ReplaceHeaderTypeWith(std::move(pEvent));
}

ESipSubscriptionState GetSipSubscriptionState(const CHeaderList& rNotifyHeaders)
{
    const CSipHeader* const pState = rNotifyHeaders.Get(eHDR_SUBSCRIPTION_STATE);
    if (pState == nullptr)
    {
        return ESipSubscriptionState::eMISSING;
    }
    // Some phones end a transfer with "terminated;reason=reason=noresource", which the parser refuses as a whole.
    if (pState->HasRawHeader() && pState->GetRawHeader()->View().starts_with("terminated;"))
    {
        return ESipSubscriptionState::eTERMINATED;
    }
    const CToken& rtokState = pState->GetValue();
    // An empty value needs a state of its own, because the last branch takes whatever is left for
    // pending: "waiting" ends up there.
    return rtokState.IsEmpty()         ? ESipSubscriptionState::eINVALID
           : rtokState == "active"     ? ESipSubscriptionState::eACTIVE
           : rtokState == "terminated" ? ESipSubscriptionState::eTERMINATED
                                       : ESipSubscriptionState::ePENDING;
}

bool GetSipSubscriptionExpires(const CHeaderList& rNotifyHeaders, uint32_t& ruSeconds)
{
    const CSipHeader* const pState = rNotifyHeaders.Get(eHDR_SUBSCRIPTION_STATE);
    const CToken* const ptokExpires = pState == nullptr ? nullptr : pState->GetParam("expires");
    // Without the parameter ruSeconds keeps what the caller had put in, so a default set
    // beforehand survives. Go by the returned value before using the number as the peer's.
    return ptokExpires != nullptr && JxSucceeded(ptokExpires->GetUint32(ruSeconds));
}

bool GetSipSeconds(const CHeaderList& rHeaders, ESipHeaderType eType, uint32_t& ruSeconds)
{
    const CSipHeader* const pSeconds = rHeaders.Get(eType);
    return pSeconds != nullptr && JxSucceeded(pSeconds->GetValue().GetUint32(ruSeconds));
}

void SetSipSeconds(CHeaderList& rHeaders, ESipHeaderType eType, uint32_t uSeconds)
{
    auto pSeconds = std::make_unique<CSipHeader>(eType);
    pSeconds->GetValue() = uSeconds;
    rHeaders.ReplaceHeaderTypeWith(std::move(pSeconds));
}

bool HasSipContentType(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype)
{
    const CSipHeader* const pContentType = rPacket.GetHeaderList().Get(eHDR_CONTENT_TYPE);
    // Type and subtype must both match, while parameters are not looked at:
    // "message/sipfrag;version=2.0" passes for "message" and "sipfrag".
    return pContentType == nullptr ||
           (pContentType->GetValue() == pszType && pContentType->GetSecondValue() == pszSubtype);
}

std::unique_ptr<CSipHeader> MakeSipAccept(const char* pszType, const char* pszSubtype)
{
    auto pAccept = std::make_unique<CSipHeader>(eHDR_ACCEPT);
    pAccept->GetValue() = pszType;
    pAccept->GetSecondValue() = pszSubtype;
    return pAccept;
}

JxResult ValidateSipUserAgent(IEComUnknown* pSvc)
{
    CEComPtr<IPrivateSipUserAgentSvc> userAgent;
    // The code of a failed query is replaced by resFE_FAIL, and the service is called only once
    // the query has filled the pointer.
    return JxFailed(userAgent.QueryFrom(pSvc)) ? resFE_FAIL : userAgent->ValidateConfiguration();
}

void EndSipDialogUsage(IEComUnknown* pSvc)
{
    CEComPtr<ISipUserAgentSvc> userAgent;
    // The result of the assertion is also the condition, so nothing is called on an empty pointer
    // when the service is not there.
    if (JX_ASSERT(JxSucceeded(userAgent.QueryFrom(pSvc))))
    {
        userAgent->TerminateUsage();
    }
}

} // namespace JxTech
