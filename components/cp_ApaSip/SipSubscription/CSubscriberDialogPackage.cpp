/*
 * Supplies what is particular to the event "dialog": the addresses of the request, the Accept
 * header and the reading of the NOTIFY. The addresses are worked out from the properties of the
 * intended call, so that the subscription reaches the party which that call would reach. A NOTIFY
 * body passes through the XML parser, and the resulting state goes to the observer under the id of
 * this package.
 */
#include "SipSubscription/CSubscriberDialogPackage.h"

#include "SipConversions/CSipEngineHelper.h"
#include "SipSubscription/CDialogInfoXmlParser.h"

// Usable only in members, as it reads m_strTraceId. The format must be a literal to be joined to
// the prefix, and __VA_OPT__ drops the comma when no arguments follow.
#define NotifyTrace(eLevel, pszFormat, ...)                                                                            \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), "%s CSubscriberDialogPackage::InterpretNotify - " pszFormat,    \
                        m_strTraceId.CStr() __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

namespace
{

constexpr char szTYPE[] = "application";
constexpr char szSUBTYPE[] = "dialog-info+xml";
// Indexed by EDialogState, so the order must match the enumeration and a new state needs its text
// here.
constexpr const char* apszTARGET_STATES[] = {"IDLE", "UNANSWERED", "CONFIRMED", "UNKNOWN"};

} // namespace

CSubscriberDialogPackage::CSubscriberDialogPackage(uint32_t uId, const CString& rstrEndpoint, const CStorage& rStorage,
                                                   const CCallProperties& rSource, const CCallProperties& rDestination)
    : m_uId(uId), m_strEndpoint(rstrEndpoint), m_rStorage(rStorage), m_srcCallProperties(rSource),
      m_dstCallProperties(rDestination)
{
    m_strTraceId.Format(0, "[%s][%d][%s]", rStorage.GetName().CStr(), uId, rstrEndpoint.CStr());
}

std::optional<CLeaseCx::SAddresses> CSubscriberDialogPackage::GetRequestAddresses() const
{
    const int nLineId = m_srcCallProperties.GetInt(uCP_LINE_ID);
    // The macros are replaced in copies, so the next attempt starts from the original properties
    // again.
    CCallProperties source = m_srcCallProperties;
    CCallProperties destination = m_dstCallProperties;
    CSipEngineHelper::ReplaceMacro(m_rStorage, source, 0);
    CSipEngineHelper::ReplaceMacro(m_rStorage, destination, nLineId);

    CLeaseCx::SAddresses st;
    if (!CSipEngineHelper::ConvertCallPropertiesToUri(source, m_rStorage, st.m_from) ||
        !CSipEngineHelper::ConvertCallPropertiesToUri(destination, m_rStorage, st.m_to) ||
        st.m_to.GetSipUri() == nullptr)
    {
        return std::nullopt;
    }
    CSipUri& rRemote = *st.m_to.GetSipUri();
    RemoveTransferHeaders(rRemote);
    // Copied once the transfer headers are gone but before the domain is put in. Without a domain
    // the request therefore goes to the same URI as in To.
    st.m_requestUri = rRemote;

    if (const CString& rstrDomain = m_rStorage.GetSipDomainName(); !rstrDomain.IsEmpty())
    {
        const CFqdn& rProxy = m_rStorage.GetHomeDomainProxyHost();
        // A domain without a proxy leaves no host to send to, so there are no addresses at all.
        if (!IsHostConfigured(rProxy))
        {
            return std::nullopt;
        }
        // The request goes to the proxy, while From and To name the domain and keep their own
        // ports. For user 200 at host h, port 5070, with domain d and proxy p, port 5060, the
        // request URI is 200 at p:5060 and To is 200 at d:5070.
        st.m_requestUri.Set(rProxy.GetHost(), rProxy.GetPort(), rRemote.GetUser());
        for (CSipUri* const pUri : {st.m_from.GetSipUri(), &rRemote})
        {
            // Only To was tested above; From may have no SIP URI.
            if (pUri != nullptr)
            {
                pUri->GetHostPort() = CHostPort(rstrDomain, pUri->GetHostPort().GetPort());
            }
        }
    }
    // Has to follow the choice of the proxy, which would otherwise overwrite the translated
    // address.
    CSipEngineHelper::OverrideReqUriWithAddrTranslation(destination, st.m_requestUri);

    const auto pContact = CSipCx::CreateContact(m_rStorage, st.m_from, nLineId, m_rStorage.IsContactTransportEnable());
    if (!pContact)
    {
        return std::nullopt;
    }
    st.m_contact = *pContact;
    return st;
}

void CSubscriberDialogPackage::AddExtraHeaders(CHeaderList& rHeaders) const
{
    auto pAccept = std::make_unique<CSipHeader>(eHDR_ACCEPT);
    pAccept->GetValue() = szTYPE;
    pAccept->GetSecondValue() = szSUBTYPE;
    rHeaders.Insert(std::move(pAccept));
}

SNotifyAnswer CSubscriberDialogPackage::InterpretNotify(const CSipPacket& rNotify)
{
    const CBlob* const pBody = rNotify.GetBody();
    // No body is no error: the notifier gets a 200 and the observer hears nothing.
    if (pBody == nullptr || pBody->IsEmpty())
    {
        NotifyTrace(eTRACE_WARNING, "Receive notify without body. Ignore it.");
        return {};
    }
    // A body without a Content-Type is taken for dialog-info; one of another type is answered with
    // 415 and not parsed.
    if (const CSipHeader* const pType = rNotify.GetHeaderList().Get(eHDR_CONTENT_TYPE);
        pType != nullptr && !CSipMessageBody::MakeContentType(szTYPE, szSUBTYPE)->IsSingleHdrEquivalent(*pType))
    {
        return {415};
    }

    const std::optional<IDialogSubscriptionObserver::EDialogState> eState = CDialogInfoXmlParser::Parse(pBody->View());
    // Nothing is reported for a document that cannot be read, so the observer is left with the
    // state it was last told.
    if (!eState)
    {
        NotifyTrace(eTRACE_ERROR, "Fail to parse the XML of the NOTIFY bosy.");
        return {400, "Error parsing dialog-info"};
    }
    NotifyTrace(eTRACE_DEBUG, "The target state is '%s'.", apszTARGET_STATES[*eState]);
    Report(*eState);
    return {};
}

void CSubscriberDialogPackage::Report(IDialogSubscriptionObserver::EDialogState eState) const
{
    if (IDialogSubscriptionObserver* const pObserver = m_rStorage.GetDialogSubscriptionObserver();
        JX_ASSERT(pObserver != nullptr))
    {
        pObserver->EvDialogSubscriptionState(m_rStorage.GetCallInterfaceId(), m_uId, eState);
    }
}

} // namespace JxTech
