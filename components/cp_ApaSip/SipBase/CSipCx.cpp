/*
 * Builds the stack contexts through which a gateway speaks SIP and supplies what its messages
 * share: Contacts, extra headers, body type checks and the answer to an unsupported Require. A
 * derived class calls Initialize first, since contexts are built from the settings in m_pStorage.
 * CreateBasicContext then appends to m_vecpContext and gives out an index, which holds only until
 * ReleaseContext erases an earlier entry. The stack reports back through the generic service,
 * whose manager is this object; the default handlers forbid requests and drop the first context on
 * a response. The body checks share GetContents, so single and multipart bodies take one path.
 */
#include "SipBase/CSipCx.h"

#include "SipBase/SipText.h"
#include "SipCoreSvc/CSipConnectionBlacklistSvc.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipSymmetricUdpSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "SipUserAgent/SipExtensions.h"

#include <algorithm>

namespace JxTech
{

namespace
{

struct SContent
{
    const CSipHeader* m_pType; // Null: none is named.
    // Can be null, as a packet may have no body.
    const CBlob* m_pBytes;
};

bool IsOfType(const CSipHeader* pType, const char* pszType, const char* pszSubtype)
{
    return pType != nullptr && IsEqualNoCase(pType->GetValue(), pszType) &&
           IsEqualNoCase(pType->GetSecondValue(), pszSubtype);
}

bool IsMultipartMixed(const CSipPacket& rPacket)
{
    return IsOfType(rPacket.GetHeaderList().Get(eHDR_CONTENT_TYPE),
                    CSipMessageBody::ms_pszCONTENT_TYPE_MULTIPART_MEDIA_TYPE,
                    CSipMessageBody::ms_pszCONTENT_TYPE_MIXED_MEDIA_SUBTYPE);
}

// The body, or its parts. One that cannot be taken apart is a whole, of a type that nobody wants.
std::vector<SContent> GetContents(const CSipPacket& rPacket)
{
    // Only multipart/mixed is taken apart. Another type, multipart/alternative for example, gives
    // exactly one entry, even when the packet has neither a type nor a body, so callers need no
    // case of their own for it.
    const CSipMessageBody* const pBody = IsMultipartMixed(rPacket) ? rPacket.CreateSipMessageBody() : nullptr;
    if (pBody == nullptr)
    {
        return {{rPacket.GetHeaderList().Get(eHDR_CONTENT_TYPE), rPacket.GetBody()}};
    }
    std::vector<SContent> vecstParts;
    for (unsigned uPart = 0; uPart < pBody->GetPartCount(); ++uPart)
    {
        const CHeaderList* const pHeaders = pBody->GetMimeHeaders(uPart);
        // A part without MIME headers is kept with a null type. Were it skipped,
        // AreContentTypesSupported would not count it as unsupported.
        vecstParts.push_back(
            {pHeaders != nullptr ? pHeaders->Get(eHDR_CONTENT_TYPE) : nullptr, pBody->GetBlobBody(uPart)});
    }
    return vecstParts;
}

// Parameters count as well as the type. An entry without a charset matches only a type with no
// parameters; one with a charset matches only when that is the sole parameter, quoted or not. So
// application/sdp;charset="UTF-8" passes by the fourth entry, while application/sdp with a charset
// and a second parameter passes by none. A null type is refused by IsOfType before pType is used.
bool IsContentTypeSupported(const CSipHeader* pType)
{
    struct SApplicationType
    {
        const char* m_pszSubtype;
        const char* m_pszCharset = nullptr;
    };
    static constexpr SApplicationType ms_astTYPES[] = {
        {"sdp"},        {"sdp", "ISO-10646"}, {"sdp", "ISO10646"}, {"sdp", "UTF-8"},    {"vnd.nortelnetworks.digits"},
        {"dtmf-relay"}, {"dialog-info+xml"},  {"3gpp-ims+xml"},    {"vnd.3gpp.cw+xml"}, {"broadsoft"},
    };
    return std::ranges::any_of(ms_astTYPES, [pType](const SApplicationType& rst) {
        if (!IsOfType(pType, CSipMessageBody::ms_pszCONTENT_TYPE_APPLICATION_MEDIA_TYPE, rst.m_pszSubtype))
        {
            return false;
        }
        const CToken* const ptokCharset = pType->GetParam("charset");
        const CGenParamList* const pParams = pType->InternalGetParamList();
        const unsigned uParams = pParams != nullptr ? pParams->GetSize() : 0;
        return rst.m_pszCharset == nullptr ? uParams == 0
                                           : uParams == 1 && ptokCharset != nullptr &&
                                                 IsEqualNoCase(Trim(*ptokCharset, "\""), rst.m_pszCharset);
    });
}

// The argument is a set of bits, but only a set with a single transport has a name. With eUDP |
// eTCP the value equals none of the cases and the result is null, so the Contact gets no transport
// parameter.
const char* GetTransportParam(unsigned uTransports)
{
    switch (uTransports)
    {
    case eUDP:
        return "udp";
    case eTCP:
        return "tcp";
    case eTLS:
        return "tls";
    default:
        return nullptr; // The peer may choose.
    }
}

// The line's own user-agent domain goes before the address the gateway listens on; when both are
// empty there is no Contact. The user part, the display name and the "user" parameter come from
// rSource, whose URI may be missing or not a SIP one: then the user is empty and the parameter is
// left out.
std::unique_ptr<CSipHeader> MakeContact(const CStorage& rStorage, const CNameAddr& rSource, unsigned uLineId,
                                        bool bAddTransport, uint16_t uPort)
{
    const CString strDomain = rStorage.GetUserAgentDomain(uLineId);
    const CString strHost = strDomain.IsEmpty() ? rStorage.GetContactHost() : strDomain;
    if (strHost.IsEmpty())
    {
        return nullptr;
    }

    const CSipUri* const pSource = rSource.GetSipUri();
    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    const CFqdn host = ToContactHost(strHost, uPort);
    // The URI is marked as not secure with TLS too. What tells the peer of TLS is the transport
    // parameter below, and that only if the caller wants it and TLS is the sole transport.
    pContact->GetNameAddr().SetSipUri(host.GetHost(), host.GetPort(),
                                      pSource != nullptr ? CString(pSource->GetUser()) : CString(),
                                      CSipUri::eNOT_SECURE, rSource.GetDisplayName());
    CSipUri& rUri = *pContact->GetNameAddr().GetSipUri();
    if (const char* const pszTransport = GetTransportParam(rStorage.GetTransports());
        bAddTransport && pszTransport != nullptr)
    {
        rUri.SetParam("transport", pszTransport);
    }
    if (const CToken* const ptokUser = pSource != nullptr ? pSource->GetParam("user") : nullptr)
    {
        rUri.SetParam("user", *ptokUser);
    }
    return pContact;
}

} // namespace

// Contexts that the derived class has not released are released here, which still uses the storage
// and its observer. The storage must therefore outlive this object while contexts remain.
CSipCx::~CSipCx()
{
    if (!m_vecpContext.empty())
    {
        SipGatewayTrace(*m_pStorage, eTRACE_DEBUG, "CSipCx::ReleaseAllContext - Forcing release of %zu call contexts.",
                        m_vecpContext.size());
    }
    while (!m_vecpContext.empty())
    {
        // The derived part is already gone, so an override of ReleaseContext can no longer run;
        // the qualified name says so. Each pass removes the first entry, which ends the loop, and
        // the last pass also drops the transaction and the server event control.
        CSipCx::ReleaseContext(0);
    }
}

JxResult CSipCx::Initialize(CStorage* pStorage)
{
    JX_ASSERT(m_pStorage == nullptr && pStorage != nullptr);
    m_pStorage = pStorage;
    return resS_OK;
}

JxResult CSipCx::CreateBasicContext(unsigned& ruIndex, EExtraSvcAttachment eAttachment)
{
    CEComPtr<ISipContext> context;
    if (JxFailed(context.CreateInstance(CLSID_CSipContext)))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR, "CSipCx::Initialize - Cannot create basic context.");
        return resFE_SIPENGINE_NO_CALL_CONTEXT;
    }
    // The entity id itself travels as the pointer value. It is a number and must not be
    // dereferenced.
    context->SetOpaque(reinterpret_cast<void*>(uintptr_t{m_pStorage->m_uEntityId}));
    if (const JxResult res = AttachBasicServices(*context, eAttachment); JxFailed(res))
    {
        // A context that lacks a service never enters m_vecpContext, and ruIndex keeps what the
        // caller had in it.
        context->Clear();
        return res;
    }
    ruIndex = static_cast<unsigned>(m_vecpContext.size());
    m_vecpContext.push_back(std::move(context));
    return resS_OK;
}

// Attaches the wanted services in the order of the table and stops at the first failure, leaving
// the earlier ones attached; CreateBasicContext then clears the context. With
// eATTACH_TARGET_REUSE, the penalty box on and TLS as the only transport, these are destination
// selection, target reuse, blacklist, generic, persistent connection and Via management.
JxResult CSipCx::AttachBasicServices(ISipContext& rContext, EExtraSvcAttachment eAttachment)
{
    // Asked once, because the storage reads the settings anew on each call. The warning and the
    // table thus go by the same answer.
    const bool bPenaltyBox = m_pStorage->IsPenaltyBoxEnable();
    if (bPenaltyBox && eAttachment == eATTACH_NONE)
    {
        SipGatewayTrace(*m_pStorage, eTRACE_WARNING,
                        "CSipCx::Initialize - Do not attach black list svc. Server location svc and target reuse svc "
                        "are not present.");
    }

    const struct
    {
        bool m_bWanted;
        SEComGuid m_clsid;
        const char* m_pszFailure;
    } astServices[] = {
        {true, CLSID_CSipDestinationSelectionSvc, "CSipCx:Initialize - Cannot attach destination selection srv."},
        {eAttachment == eATTACH_TARGET_REUSE, CSipTargetReuseSvc::ms_clsid,
         "CSipCx:Initialize - Cannot attach target reuse svc."},
        {eAttachment == eATTACH_SERVER_LOCATION, CSipServerLocationSvc::ms_clsid,
         "CSipCx:Initialize - Cannot attach server location svc."},
        {bPenaltyBox && eAttachment != eATTACH_NONE, CSipConnectionBlacklistSvc::ms_clsid,
         "CSipCx::Initialize - Cannot attach black list svc."},
        {true, CLSID_CSipGenericSvc, "CSipCx::Initialize - Cannot attach generic svc."},
        {m_pStorage->IsTls(), CLSID_CSipPersistentConnectionSvc,
         "CSipCx::Initialize - Cannot attach persistent connection svc."},
        {true, CLSID_CSipViaManagementSvc, "CSipCx::Initialize - Cannot attach via svc."},
        {(m_pStorage->GetTransports() & eUDP) != 0 && m_pStorage->IsUseSymmetricUdpSourcePort(),
         CLSID_CSipSymmetricUdpSvc, "CSipCx::Initialize - Cannot attach symmetric UDP svc."},
    };
    for (const auto& rstService : astServices)
    {
        if (rstService.m_bWanted && JxFailed(rContext.AttachService(rstService.m_clsid)))
        {
            SipGatewayTrace(*m_pStorage, eTRACE_ERROR, "%s", rstService.m_pszFailure);
            return resFE_FAIL;
        }
    }

    // These blocks ask the context what it offers instead of repeating the conditions of the
    // table. A service that was not attached gives null and its block is passed over.
    if (const auto location = GetInterface<ISipServerLocationSvc>(&rContext))
    {
        location->SetTransports(m_pStorage->GetTransports());
        // The chooser belongs to the storage, so the contexts of one gateway that look up servers
        // share it.
        location->SetServerChooser(m_pStorage->m_pServerChooser);
    }
    if (const auto reuse = GetInterface<ISipTargetReuseSvc>(&rContext))
    {
        reuse->SetTransports(m_pStorage->GetTransports());
    }
    if (const auto symmetricUdp = GetInterface<ISipSymmetricUdpSvc>(&rContext))
    {
        symmetricUdp->SetListeningInfo(m_pStorage->m_stContact.m_pUdpSocket);
    }
    // The generic service is wanted without condition, so it is there once the loop has passed.
    // From here on its events arrive at the Ev methods of this object.
    return GetInterface<ISipGenericSvc>(&rContext)->SetManager(this);
}

void CSipCx::ReleaseContext(unsigned uIndex)
{
    // The transaction and the event control exist once for the whole object, not per context, so
    // they stay until the last context goes. This also runs when the vector is already empty,
    // before the index is checked.
    if (m_vecpContext.size() <= 1)
    {
        ClearSipClientTransaction();
        m_pSipServerEventControl.Reset();
    }
    if (!JX_ASSERT(uIndex < m_vecpContext.size()))
    {
        SipGatewayTrace(*m_pStorage, eTRACE_ERROR, "CSipCx::ReleaseContext - Call context inexistant (%d).", uIndex);
        return;
    }

    // The local reference keeps the context alive past the erase. It leaves the vector before the
    // observer hears of it, so a call back into this object finds the remaining contexts only.
    // After releasing index 0 of three, the former indexes 1 and 2 are 0 and 1.
    const CEComPtr<ISipContext> context = std::move(m_vecpContext[uIndex]);
    m_vecpContext.erase(m_vecpContext.begin() + uIndex);
    if (m_pStorage->m_pSipCxObserver != nullptr)
    {
        m_pStorage->m_pSipCxObserver->EvContextReleased(context.Get());
    }
    context->SetUserData(nullptr);
    context->Clear();
}

unsigned CSipCx::FindContext(IEComUnknown& rSvc) const
{
    // Compares context pointers, so a context and its services lead to the same index. An object
    // without a context gives null, which equals no entry, and the result is then the size of the
    // vector.
    const auto it =
        std::ranges::find(m_vecpContext, GetInterface<ISipContext>(&rSvc).Get(), &CEComPtr<ISipContext>::Get);
    return static_cast<unsigned>(it - m_vecpContext.begin());
}

void CSipCx::NotifyTargetSet(unsigned uIndex, const CSocketAddr* pTarget, bool bTrack) const
{
    if (m_pStorage->m_pSipCxObserver != nullptr && uIndex < m_vecpContext.size())
    {
        m_pStorage->m_pSipCxObserver->EvContextTargetSet(m_vecpContext[uIndex].Get(), pTarget, bTrack);
    }
}

// Keeps the new transaction in place of the former one, so that GetSipClientTransaction gives the
// one now under way. The response is there for overrides.
void CSipCx::OnRequestReIssued(CEComPtr<ISipClientTransaction> transaction, const CSipPacket& rResponse)
{
    SaveSipClientTransaction(std::move(transaction));
}

// The next hop decides, which is the outbound proxy when the request goes by it and one is
// configured. Without TLS the answer is true. With TLS it is true for an IP address and false for
// a host name.
bool CSipCx::TargetRequireServerLocatorSvc(const CFqdn& rTarget, bool bViaProxy) const
{
    const CFqdn& rNextHop =
        bViaProxy && m_pStorage->IsOutboundProxyEnable() ? m_pStorage->GetOutboundProxyHost() : rTarget;
    return !m_pStorage->IsTls() || IsAnIpAddress(rNextHop.GetHost());
}

// There are two ways to lead requests through the proxy: to set it as the destination, which
// leaves no trace in the message, or to preload a Route header that names it. Without a configured
// proxy this succeeds and changes nothing.
JxResult CSipCx::ConfigureOutboundProxy(unsigned uIndex)
{
    if (!m_pStorage->IsOutboundProxyEnable())
    {
        return resS_OK;
    }
    CSipUri proxy;
    proxy.Set(m_pStorage->GetOutboundProxyHost().GetHost(), m_pStorage->GetOutboundProxyHost().GetPort(), {});

    if (m_pStorage->IsOutboundProxyNoRouteHeader())
    {
        const auto selection = GetSvc<ISipDestinationSelectionSvc>(uIndex);
        if (!JX_ASSERT(selection))
        {
            return resFE_FAIL;
        }
        selection->SetDestination(proxy);
        return resS_OK;
    }

    // AttachBasicServices does not attach this service, so the derived class must have done so
    // before it calls here.
    const auto userAgent = GetSvc<ISipUserAgentSvc>(uIndex);
    if (!JX_ASSERT(userAgent))
    {
        return resFE_FAIL;
    }
    if (m_pStorage->IsOutboundProxyLooseRouting())
    {
        // The bare "lr" parameter marks a loose router. Without it the Route describes a strict
        // one, for which the request URI is rewritten, so it is set only for that proxy type.
        proxy.SetParam("lr", {});
    }
    auto pRoute = std::make_unique<CSipHeader>(eHDR_ROUTE);
    pRoute->GetNameAddr() = proxy;
    return userAgent->SetPreloadedRoute(std::move(pRoute));
}

// Support for sdp-anat is announced in requests and responses alike, but only a request can
// require it: with bRequest false, bRequireAnat has no effect. The call type header needs all four
// conditions, so a REGISTER goes without it even with TLS.
std::unique_ptr<CHeaderList> CSipCx::CreateExtraHeaders(bool bRequest, bool bSecure, bool bRequireAnat,
                                                        bool bIdentifiesDevice) const
{
    auto pHeaders = std::make_unique<CHeaderList>();
    if (!bIdentifiesDevice && bSecure && m_pStorage->IsTls() && m_pStorage->IsSiemensTransportHeaderEnabled())
    {
        pHeaders->Insert(std::make_unique<CSipHeader>("x-Siemens-Call-Type", CRawHeader("ST-secure")));
    }
    AddSipOptionTag(*pHeaders, eHDR_SUPPORTED, ms_szSDP_ANAT);
    if (bRequest && bRequireAnat)
    {
        AddSipOptionTag(*pHeaders, eHDR_REQUIRE, ms_szSDP_ANAT);
    }
    return pHeaders;
}

std::vector<std::unique_ptr<CSipHeader>> CSipCx::CreateContacts(const CStorage& rStorage, const CNameAddr& rSource,
                                                                unsigned uLineId, bool bAddTransport)
{
    std::vector<std::unique_ptr<CSipHeader>> vecpContacts;
    // Without a host there is no first Contact and the second is not tried, as it would need the
    // same host. The two differ in their port only.
    if (std::unique_ptr<CSipHeader> pFirst = CreateContact(rStorage, rSource, uLineId, bAddTransport))
    {
        vecpContacts.push_back(std::move(pFirst));
        if (rStorage.IsTls())
        {
            vecpContacts.push_back(
                MakeContact(rStorage, rSource, uLineId, bAddTransport, rStorage.m_uSecondContactPort));
        }
    }
    return vecpContacts;
}

std::unique_ptr<CSipHeader> CSipCx::CreateContact(const CStorage& rStorage, const CNameAddr& rSource, unsigned uLineId,
                                                  bool bAddTransport)
{
    return MakeContact(rStorage, rSource, uLineId, bAddTransport, rStorage.GetContactPort());
}

// The first matching part wins when several have the type. Null may also mean that the type
// matched but the packet has no body.
const CBlob* CSipCx::GetPayload(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype)
{
    for (const SContent& rstContent : GetContents(rPacket))
    {
        if (IsOfType(rstContent.m_pType, pszType, pszSubtype))
        {
            return rstContent.m_pBytes;
        }
    }
    return nullptr;
}

bool CSipCx::ContainsContentType(const CSipPacket& rPacket, const char* pszType, const char* pszSubtype,
                                 const CGenParamList* pParams)
{
    const std::unique_ptr<CSipHeader> pWanted = CSipMessageBody::MakeContentType(pszType, pszSubtype);
    if (pParams != nullptr)
    {
        // The header takes ownership of its list, so it gets a copy and the caller keeps his own.
        pWanted->SetParamList(std::make_unique<CGenParamList>(*pParams));
    }
    return std::ranges::any_of(GetContents(rPacket), [&](const SContent& rstContent) {
        return rstContent.m_pType != nullptr && pWanted->IsSingleHdrEquivalent(*rstContent.m_pType);
    });
}

// An empty body needs no support. Otherwise eIGNORE accepts everything, eALLOW wants at least one
// supported part and eREJECT wants all of them. A multipart body with application/sdp and
// text/plain gives bAny true and bAll false: it passes with eALLOW and fails with eREJECT. A body
// without a Content-Type counts as unsupported.
bool CSipCx::AreContentTypesSupported(const CStorage* pStorage, const CSipPacket& rPacket)
{
    if (rPacket.GetBody() == nullptr || rPacket.GetBody()->IsEmpty())
    {
        return true;
    }

    bool bAny = false;
    bool bAll = true;
    const bool bMultipart = IsMultipartMixed(rPacket);
    for (const auto& [pType, pBytes] : GetContents(rPacket))
    {
        const bool bSupported = IsContentTypeSupported(pType);
        bAny = bAny || bSupported;
        bAll = bAll && bSupported;
        if (!bSupported && bMultipart && pType != nullptr)
        {
            VornDiagnosticTrace(
                ePACKAGE_SIP_ENGINE, eTRACE_WARNING,
                "CSipCx::AreContentTypesSupported - Unsupported content type %s/%s in multipart/mixed payload.",
                pType->GetValue().CStr(), pType->GetSecondValue().CStr());
        }
    }
    if (!bAll && bMultipart)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_ERROR,
                            "CSipCx::AreContentTypesSupported - At least one content type is not supported.");
    }

    using enum EUnsupportedContentTypeBehavior;
    const EUnsupportedContentTypeBehavior eBehavior =
        pStorage != nullptr ? pStorage->GetUnsupportedContentTypeBehavior() : eREJECT;
    return eBehavior == eIGNORE || (eBehavior == eALLOW ? bAny : bAll);
}

// Each flag selects a header to look in, and one hit is enough. With all flags false the answer is
// false.
bool CSipCx::IsSdpAnatOptionPresent(const CSipPacket& rPacket, bool bInRequire, bool bInSupported, bool bInUnsupported)
{
    const auto isIn = [&](ESipHeaderType eType) {
        return HasSipOptionTag(rPacket.GetHeaderList(), eType, ms_szSDP_ANAT);
    };
    return (bInRequire && isIn(eHDR_REQUIRE)) || (bInSupported && isIn(eHDR_SUPPORTED)) ||
           (bInUnsupported && isIn(eHDR_UNSUPPORTED));
}

bool CSipCx::IsTransmissionTimeout(const CSipPacket& rResponse)
{
    if (!JX_ASSERT(rResponse.IsResponse()))
    {
        return false;
    }
    const uint16_t uCode = rResponse.GetStatusLine()->GetCode();
    // Both conditions matter: a 503 that a server really sent is an answer and must not pass for
    // silence.
    return (uCode == 408 || uCode == 503) && rResponse.IsLocallyGenerated();
}

// Tags are kept as given, while IsSupportedRequireHdr lowers those it receives before it compares.
// One added with a capital letter would never match.
void CSipCx::AddSupportedRequireOptionsTag(const CString& rstrTag)
{
    if (std::ranges::count(m_vecstrOptionTags, rstrTag) == 0)
    {
        m_vecstrOptionTags.push_back(rstrTag);
    }
}

// Walks the chain of Require values and builds a chain of Unsupported ones in the same order. With
// only "100rel" known, "100rel, foo, bar" gives "foo, bar" and false. An empty tag discards what
// was collected, so false with a null header means unreadable, and true means that every tag is
// known.
bool CSipCx::IsSupportedRequireHdr(const CSipHeader& rRequire, std::unique_ptr<CSipHeader>& rpUnsupported) const
{
    rpUnsupported.reset();
    CSipHeader* pLast = nullptr;
    for (const CSipHeader* pValue = &rRequire; pValue != nullptr; pValue = pValue->InternalGetNextHeader())
    {
        CString strTag = pValue->GetValue();
        if (strTag.IsEmpty())
        {
            rpUnsupported.reset();
            return false;
        }
        strTag.ToLowerCase();
        if (std::ranges::count(m_vecstrOptionTags, strTag) != 0)
        {
            continue;
        }

        auto pUnsupported = std::make_unique<CSipHeader>(eHDR_UNSUPPORTED);
        pUnsupported->GetValue() = strTag;
        // pLast points at the tail, which the chain itself owns. The first unsupported tag becomes
        // the head in rpUnsupported; later ones are hung on the former tail.
        if (CSipHeader* const pFormer = std::exchange(pLast, pUnsupported.get()))
        {
            pFormer->AppendNextHeader(std::move(pUnsupported));
        }
        else
        {
            rpUnsupported = std::move(pUnsupported);
        }
    }
    return rpUnsupported == nullptr;
}

// True means that the final response has been sent, so the caller must not answer the request
// again.
bool CSipCx::RefuseExtensions(ISipServerEventControl& rControl, const CSipPacket& rRequest) const
{
    if (!rRequest.GetHeaderList().Has(eHDR_REQUIRE) || m_pStorage->IsRequiredHeaderIgnored())
    {
        return false;
    }
    const CSipHeader* const pRequire = rRequest.GetHeaderList().Get(eHDR_REQUIRE);
    std::unique_ptr<CSipHeader> pUnsupported;
    // Has and Get can disagree: a Require that is present but comes back null leaves pUnsupported
    // empty, and so gets the 400 below, just like one with an empty tag.
    if (pRequire != nullptr && IsSupportedRequireHdr(*pRequire, pUnsupported))
    {
        return false;
    }
    if (!pUnsupported)
    {
        rControl.SendResponse(400, "Require Header Not Parsable", nullptr, nullptr);
        return true;
    }
    auto pHeaders = std::make_unique<CHeaderList>();
    pHeaders->Insert(std::move(pUnsupported));
    rControl.SendResponse(420, "Bad Extension", std::move(pHeaders), nullptr);
    return true;
}

unsigned CSipCx::TraceOnlyContext(const char* pszTitle) const
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|   - %s:", pszTitle);
    if (m_vecpContext.empty())
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - null");
        return 0;
    }
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - 0x%08zX", ToNumber(m_vecpContext[0].Get()));
    return 1;
}

// Gives the peer a final answer, so that its transaction ends even where the derived class handles
// no requests.
void CSipCx::EvRequest(ISipGenericSvc&, ISipServerEventControl& rControl, const CSipPacket&)
{
    rControl.SendResponse(403, nullptr, nullptr, nullptr);
}

void CSipCx::EvProgress(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&)
{
    OnUnexpectedResponse();
}

void CSipCx::EvSuccess(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&)
{
    OnUnexpectedResponse();
}

void CSipCx::EvFailure(ISipGenericSvc&, ISipClientEventControl&, const CSipPacket&)
{
    OnUnexpectedResponse();
}

// Goes through the virtual ReleaseContext, so the cleanup of a derived class runs too. With a
// single context the pending transaction goes with it.
void CSipCx::OnUnexpectedResponse()
{
    JX_ASSERT(false);
    ReleaseContext(0);
}

} // namespace JxTech
