/*
 * Keeps the identity of a SIP dialog (Call-ID, tags, addresses, routes, CSeq numbers) and applies
 * it to packets in both directions. Establish, or EstablishForSentRequest followed by
 * CompleteDialogData, fills in this data and registers the object in the dialog matcher list under
 * its Call-ID. A count of usages holds it there until TerminateUsage ends the last one or
 * ClearCoreSvc takes it out. Received packets pass MatchesDialog and a CSeq check before they go
 * to the context. CreateBasicRequest writes the same data into new requests, and
 * UpdateCurrentContact adapts the Contact to the address that a packet leaves from.
 */
#include "SipUserAgent/CSipUserAgentSvc.h"

#include "Crypto/CSecurePrng.h"
#include "Crypto/CUuidGeneratorTavikFw.h"
#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/ISipForkedDialogGrouper.h"
#include "SipCore/SipStackObjects.h"
#include "SipUserAgent/CSipAutomaticAnswererReqCtxSvc.h"
#include "SipUserAgent/SipUserAgentResults.h"
#include "SipUserAgent/SipUserAgentSettings.h"

namespace JxTech
{

namespace
{

constexpr unsigned uTAG_LENGTH = 10;

// Serves for the Call-ID and for the local tag alike; they differ only in the length that the
// caller asks for.
CString MakeIdentifier(unsigned uLength)
{
    CString strIdentifier;
    CUuidGeneratorTavikFw::Generate(CHash::eHASH_MD5, CString(), uLength, strIdentifier);
    return strIdentifier;
}

// The packet keeps its own list, so the dialog data and new headers need a copy. Null stays null,
// which stands for no parameters.
std::unique_ptr<CGenParamList> CopyOf(const CGenParamList* pParams)
{
    return pParams == nullptr ? nullptr : std::make_unique<CGenParamList>(*pParams);
}

// Makes From and To out of an SParty, where the tag travels among the parameters, and Route out of
// a Record-Route entry. All is copied, so the header does not depend on its source.
std::unique_ptr<CSipHeader> MakePartyHeader(ESipHeaderType eType, const CNameAddr& rNameAddr,
                                            const CGenParamList* pParams)
{
    auto pHeader = std::make_unique<CSipHeader>(eType);
    pHeader->GetNameAddr() = rNameAddr;
    pHeader->SetParamList(CopyOf(pParams));
    return pHeader;
}

// How well a contact suits the address that a packet leaves from: at best it names that, with its port.
struct SContactFit
{
    // The order of the values is the ranking. A matching port outweighs a name: eEXACT_ADDRESS
    // beats eNAME.
    enum EFit
    {
        eNOT,
        eFAMILY,
        eADDRESS,
        eNAME,
        eEXACT_ADDRESS,
        eEXACT_NAME
    };

    EFit m_eFit = eNOT;
    int m_nName = 0; // The address may have several names, of which an earlier one is better: 0, -1, -2 ...

    // Compares in the order of declaration, so m_nName decides only between equal m_eFit values:
    // of two eEXACT_NAME fits, the name at place 0 beats the one at place 2, as 0 > -2.
    auto operator<=>(const SContactFit&) const = default;
};

// Names are tried first, and a host that equals one of them is rated at once by its place in the
// list. Any other host must be an IP address of the same family as the local one. An unknown host
// name therefore gets eNOT, and so does an IPv4 contact for an IPv6 address. pNames may be null.
SContactFit RateContact(const CSipUri& rContact, const CSocketAddr& rLocalAddr, const CVector<CString>* pNames)
{
    const CHostPort& rHostPort = rContact.GetHostPort();
    // A contact without a port is compared with the default port of its scheme, so it can still be
    // an exact fit.
    const bool bPort = rLocalAddr.GetPort() == OrDefaultSipPort(rHostPort.GetPort(), rContact.IsSecure());

    for (unsigned u = 0; pNames != nullptr && u < pNames->GetSize(); ++u)
    {
        if (rHostPort.GetHost().CaseInsCmp((*pNames)[u]->CStr()) == 0)
        {
            return {bPort ? SContactFit::eEXACT_NAME : SContactFit::eNAME, -static_cast<int>(u)};
        }
    }
    const bool bIpv6 = rLocalAddr.GetAddressFamily() == CSocketAddr::eINET6;
    if (!(bIpv6 ? rHostPort.IsIpv6Reference() : rHostPort.IsIpv4Address()))
    {
        return {};
    }
    if (!rHostPort.IsHostEquivalent(rLocalAddr))
    {
        return {SContactFit::eFAMILY};
    }
    return {bPort ? SContactFit::eEXACT_ADDRESS : SContactFit::eADDRESS};
}

} // namespace

// The result refers into the parameter list, or to a shared empty token if there is no tag. It is
// good only until the parameters are changed or replaced.
const CToken& CSipUserAgentSvc::SParty::GetTag() const
{
    static const CToken s_tokNone(CToken::eCS_SIPHEADER_PARAM);
    const CGenericParam* const pTag = m_pParams == nullptr ? nullptr : (*m_pParams)["tag"];
    return pTag == nullptr ? s_tokNone : pTag->GetValue();
}

// An empty tag removes the parameter, which is how TerminateUsage forgets the peer. If the tag was
// the last parameter the list goes too, so that null goes on meaning none.
void CSipUserAgentSvc::SParty::SetTag(const CString& rstrTag)
{
    if (!rstrTag.IsEmpty())
    {
        // An existing list passes through a temporary and comes back, so the other parameters are
        // kept.
        m_pParams = m_pParams == nullptr ? std::make_unique<CGenParamList>() : std::move(m_pParams);
        m_pParams->Set(std::make_unique<CGenericParam>(CGenericParam::eCS_SIP_HEADER, "tag", rstrTag));
    }
    else if (m_pParams != nullptr)
    {
        m_pParams->Remove("tag");
        if (m_pParams->IsEmpty())
        {
            m_pParams.reset();
        }
    }
}

// The mask clears the top bit, so the first CSeq is at most 0x7FFFFFFF: a draw of 0x80000005 gives
// 5. This leaves at least 2147483648 numbers before the 32-bit counter wraps. Call-ID and local
// tag exist from here on, and their setters are needed only to replace them.
CSipUserAgentSvc::CSipUserAgentSvc(IEComUnknown* pOuterIEComUnknown)
    : CSipContextSvc(pOuterIEComUnknown), m_uLocalCSeq(DrawRandom() & 0x7FFFFFFF)
{
    m_callId.GetValue() = MakeIdentifier(g_stSipUserAgentSettings.m_uCallIdLength);
    m_stLocal.SetTag(MakeIdentifier(uTAG_LENGTH));
}

// Only reports. ClearCoreSvc does not lower m_uUsages, so the message also comes for a cleared
// dialog whose usages were not all terminated.
CSipUserAgentSvc::~CSipUserAgentSvc()
{
    if (m_uUsages != 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::~CSipUserAgentSvc-destroyed while still in a dialog", this);
    }
}

JxResult CSipUserAgentSvc::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ISipUserAgentSvc>(this, riid, ppInterface) ? resS_OK
                                                              : CSipContextSvc::NonDelegatingQueryIf(riid, ppInterface);
}

// Set-up

JxResult CSipUserAgentSvc::AddLocalContact(std::unique_ptr<CSipHeader> pContact)
{
    if (pContact == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>, "CSipUserAgentSvc(%p)::AddLocalContact- NULL parameter.",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    if (pContact->GetType() != eHDR_CONTACT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::AddLocalContact- header %p is not a Contact header (%i)", this, pContact.get(),
                 pContact->GetType());
        return resFE_INVALID_ARGUMENT;
    }
    // The reference outlives the move, since the vector takes over the pointer and the header
    // itself stays where it is.
    CSipHeader& rFirst = *pContact;
    m_vecpLocalContacts.push_back(std::move(pContact));
    // One header may bring more contacts chained to it. Each gets an entry of its own, because
    // ChooseLocalContact rates entries and not chains: a header with two followers gives three
    // entries, in the same order.
    while (rFirst.GetNbNextHeaders() > 0)
    {
        m_vecpLocalContacts.push_back(rFirst.UnlinkNextHeader(0));
    }
    return resS_OK;
}

// Serves both route setters; pszOperation only names the caller in the trace. Null is accepted and
// clears the route. A header of another type leaves the stored route as it was.
JxResult CSipUserAgentSvc::SetRoute(const char* pszOperation, std::unique_ptr<CSipHeader>& rpRoute,
                                    std::unique_ptr<CSipHeader> pNewRoute)
{
    if (pNewRoute != nullptr && pNewRoute->GetType() != eHDR_ROUTE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>, "CSipUserAgentSvc(%p)::%s-header %p is not a Route header",
                 this, pszOperation, pNewRoute.get());
        return resFE_INVALID_ARGUMENT;
    }
    rpRoute = std::move(pNewRoute);
    return resS_OK;
}

JxResult CSipUserAgentSvc::SetPreloadedRoute(std::unique_ptr<CSipHeader> pRoute)
{
    return SetRoute("SetPreloadedRoute", m_pPreloadedRoute, std::move(pRoute));
}

JxResult CSipUserAgentSvc::SetEstablishedRoute(std::unique_ptr<CSipHeader> pRoute)
{
    return SetRoute("SetEstablishedRoute", m_pEstablishedRoute, std::move(pRoute));
}

// The cast rests on the type test before it. Null and other kinds of URI give null, so this can
// also be asked about a target that has not been set yet.
static CSipUri* AsSipUri(IUri* pUri)
{
    const bool bSip = pUri != nullptr && (pUri->GetUriType() == IUri::eSIP || pUri->GetUriType() == IUri::eSIPS);
    return bSip ? static_cast<CSipUri*>(pUri) : nullptr;
}

// Headers in the URI of the old target go over to the new one unless bDropHeaders is set. Headers
// that pTarget brings itself stay in either case. The new target is finished before it replaces
// the old one, so a failure changes nothing.
JxResult CSipUserAgentSvc::SetCurrentTarget(const IUri* pTarget, bool bDropHeaders)
{
    if (pTarget == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::SetCurrentTarget-Cannot set a NULL current target", this);
        return resFE_INVALID_ARGUMENT;
    }
    std::unique_ptr<IUri> pNewTarget = pTarget->GenerateCopy();
    const CSipUri* const pOldUri = AsSipUri(m_pCurrentTarget.get());
    const CHeaderList* const pOldHeaders = bDropHeaders || pOldUri == nullptr ? nullptr : pOldUri->GetHeaderList();
    if (pOldHeaders != nullptr)
    {
        CSipUri* const pNewUri = AsSipUri(pNewTarget.get());
        // Only a SIP URI can carry the old headers. A tel target, for example, is refused as long
        // as there are some to keep.
        if (pNewUri == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                     "CSipUserAgentSvc(%p)::SetCurrentTarget- cannot preserve headers when target has %i URI type.",
                     this, pNewTarget->GetUriType());
            return resFE_INVALID_ARGUMENT;
        }
        auto pHeaders = std::make_unique<CHeaderList>(*pOldHeaders);
        if (pNewUri->GetHeaderList() != nullptr)
        {
            pNewUri->GetHeaderList()->Append(std::move(pHeaders));
        }
        else
        {
            pNewUri->SetHeaderList(std::move(pHeaders));
        }
    }
    m_pCurrentTarget = std::move(pNewTarget);
    return resS_OK;
}

// The matcher list is given the Call-ID with each entry. During a dialog the object must therefore
// be taken out under the old value before m_callId changes, and put back under the new one.
// Without a dialog only the value changes, and the registration is left to Establish or
// EstablishForSentRequest.
JxResult CSipUserAgentSvc::SetCallId(const CSipHeader& rCallId)
{
    if (rCallId.GetType() != eHDR_CALL_ID)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::SetCallId-header %p is not a Call-ID header", this, &rCallId);
        return resFE_INVALID_ARGUMENT;
    }
    // The same conditions under which Register makes an entry; otherwise there is none to take
    // out.
    const bool bRegistered = m_uUsages != 0 && !m_bCleared && GetDialogMatcherList() != nullptr;
    if (bRegistered)
    {
        GetDialogMatcherList()->UnregisterSipDialogMatcher(*this, m_callId.GetValue());
    }
    m_callId = rCallId;
    return m_uUsages != 0 ? Register() : resS_OK;
}

// Checks every parameter before it takes any. The new list replaces the old one as a whole, with
// its tag: after null, or a list without a tag parameter, this side has no tag. A tag that is to
// last must be in the list or be set afterwards.
JxResult CSipUserAgentSvc::SetDescriptorParameters(const char* pszParty, SParty& rstParty,
                                                   std::unique_ptr<CGenParamList> pParams)
{
    for (unsigned u = 0; pParams != nullptr && u < pParams->GetSize(); ++u)
    {
        const CGenericParam& rParam = *pParams->InternalGetAt(u);
        if (rParam.GetName().GetCharSet() != CToken::eCS_SIPHEADER_PARAM ||
            rParam.GetValue().GetCharSet() != CToken::eCS_SIPHEADER_PARAM)
        {
            JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                     "CSipUserAgentSvc(%p)::SetDescriptorParameters-parameters in %s descriptor parameters %p must be "
                     "header parameters",
                     this, pszParty, pParams.get());
            return resFE_INVALID_ARGUMENT;
        }
    }
    rstParty.m_pParams = std::move(pParams);
    return resS_OK;
}

JxResult CSipUserAgentSvc::SetLocalDescriptorParameters(std::unique_ptr<CGenParamList> pParams)
{
    return SetDescriptorParameters("local", m_stLocal, std::move(pParams));
}

JxResult CSipUserAgentSvc::SetRemoteDescriptorParameters(std::unique_ptr<CGenParamList> pParams)
{
    return SetDescriptorParameters("remote", m_stRemote, std::move(pParams));
}

// The dialog

ESipHeaderType CSipUserAgentSvc::GetLocalPartyType(const CSipPacket& rPacket, ESipDirection eDirection)
{
    // From names the side that sent the request, in the response too. We are From in a sent
    // request and in a received response, where both comparisons are false and thus equal. We are
    // To in a received request and in a sent response.
    return rPacket.IsRequest() == (eDirection == ESipDirection::eSENT) ? eHDR_FROM : eHDR_TO;
}

// Without a dialog any packet matches, which lets Establish take its first one. Otherwise the
// Call-ID and our own tag must agree, and a missing tag counts as an empty one. The tag of the
// peer is compared only once it is known, so an incomplete dialog without one accepts an answer
// with any tag.
bool CSipUserAgentSvc::MatchesDialog(const CSipPacket& rPacket, ESipDirection eDirection) const
{
    if (m_uUsages == 0)
    {
        return true;
    }
    const ESipHeaderType eLocal = GetLocalPartyType(rPacket, eDirection);
    if (rPacket.GetFirstWord(eHDR_CALL_ID) != m_callId.GetValue().View() ||
        rPacket.GetTag(eLocal).value_or("") != GetLocalTag().View())
    {
        return false;
    }
    if (GetRemoteTag().IsEmpty() || rPacket.GetTag(eLocal == eHDR_FROM ? eHDR_TO : eHDR_FROM) == GetRemoteTag().View())
    {
        return true;
    }
    // Another answer to a forked request of this context comes here too.
    const CEComPtr<IPrivateSipContext> context = GetFromContext<IPrivateSipContext>();
    const std::shared_ptr<ISipForkedDialogGrouper> pGrouper = context ? context->GetForkedDialogGrouper() : nullptr;
    // Without a context or a grouper nobody can claim the packet, and it counts as foreign.
    return pGrouper != nullptr && pGrouper->MatchPacket(rPacket);
}

// Establish and CompleteDialogData use these headers without a null check, so this has to succeed
// before TakeParameters runs or the CSeq is read. pszOperation names the caller in the trace.
bool CSipUserAgentSvc::HasDialogHeaders(const CSipPacket& rPacket, const char* pszOperation) const
{
    for (const ESipHeaderType eType : {eHDR_CALL_ID, eHDR_FROM, eHDR_TO, eHDR_CSEQ})
    {
        if (rPacket.GetHeaderList().Get(eType, nullptr, 1) == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                     "CSipUserAgentSvc(%p)::%s-cannot establish dialog with packet %p because %s header is missing",
                     this, pszOperation, &rPacket, CSipHeader::GetHeaderName(eType).data());
            return false;
        }
    }
    return true;
}

// The way to the peer is that of the packet: as it stands from the side that was called, the other way round for a
// response.
void CSipUserAgentSvc::TakeRoute(const CSipPacket& rPacket, ESipDirection eDirection)
{
    // The old route goes even when the packet has no Record-Route; the dialog then has no route at
    // all.
    m_pEstablishedRoute.reset();
    // Record-Route entries A, B, C in a received response become the Route C, B, A, because each
    // new entry is put in front of those before it. In a received request or a sent response they
    // stay A, B, C.
    const bool bReverse = rPacket.IsResponse() && eDirection == ESipDirection::eRECEIVED;
    for (const CSipHeader* pRecordRoute = rPacket.GetHeaderList().Get(eHDR_RECORD_ROUTE); pRecordRoute != nullptr;
         pRecordRoute = pRecordRoute->InternalGetNextHeader())
    {
        if (pRecordRoute->GetNameAddr().GetUri() == nullptr)
        {
            continue; // Nobody can be reached there, and an empty Route would have our requests refused.
        }
        std::unique_ptr<CSipHeader> pRoute =
            MakePartyHeader(eHDR_ROUTE, pRecordRoute->GetNameAddr(), pRecordRoute->InternalGetParamList());
        if (m_pEstablishedRoute == nullptr)
        {
            m_pEstablishedRoute = std::move(pRoute);
        }
        else if (bReverse)
        {
            pRoute->AppendNextHeader(std::move(m_pEstablishedRoute));
            m_pEstablishedRoute = std::move(pRoute);
        }
        else
        {
            m_pEstablishedRoute->AppendNextHeader(std::move(pRoute));
        }
    }
}

// Replaces the parameters of both sides, tags included, by those in From and To. The addresses are
// not touched. HasDialogHeaders must have succeeded before.
void CSipUserAgentSvc::TakeParameters(const CSipPacket& rPacket, ESipDirection eDirection)
{
    const ESipHeaderType eLocal = GetLocalPartyType(rPacket, eDirection);
    m_stLocal.m_pParams = CopyOf(rPacket.GetHeaderList().Get(eLocal, nullptr, 1)->InternalGetParamList());
    m_stRemote.m_pParams = CopyOf(
        rPacket.GetHeaderList().Get(eLocal == eHDR_FROM ? eHDR_TO : eHDR_FROM, nullptr, 1)->InternalGetParamList());
}

// m_callId must have its final value here, since the entry is made under it. After ClearCoreSvc,
// or without a list, no entry is made and the result says so.
JxResult CSipUserAgentSvc::Register()
{
    if (m_bCleared || GetDialogMatcherList() == nullptr)
    {
        return resSW_SIPUSERAGENT_DIALOG_NOT_REGISTERED;
    }
    return GetDialogMatcherList()->RegisterSipDialogMatcher(*this, m_callId.GetValue());
}

// Makes the dialog if it is missing or incomplete, and otherwise adds a usage to it. Only a
// received request or a response from 101 to 299 will do. In an established dialog the packet is
// checked but nothing is taken from it, so routes and tags stay as they are. Each usage gained
// here is given back with TerminateUsage.
JxResult CSipUserAgentSvc::Establish(const CSipPacket& rPacket, ESipDirection eDirection)
{
    if (GetDialogMatcherList() == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::Establish-cannot establish dialog because dialog matcher list is uninitialized",
                 this);
        return resFE_FAIL;
    }
    if (rPacket.IsRequest() && eDirection == ESipDirection::eSENT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::Establish-cannot establish a dialog with sent request %p", this, &rPacket);
        return resFE_FAIL;
    }
    if (rPacket.IsResponse() && rPacket.GetStatusLine()->GetCode() == 100)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::Establish-Cannot establish a dialog with a 100 Trying response (packet %p)",
                 this, &rPacket);
        return resFE_FAIL;
    }
    if (rPacket.IsResponse() && rPacket.GetStatusLine()->GetClass() > eSIP_STATUS_CLASS_SUCCESS)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::Establish-Cannot establish a dialog with a >=300 response (packet %p)", this,
                 &rPacket);
        return resFE_FAIL;
    }
    if (!MatchesDialog(rPacket, eDirection))
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::Establish-trying to establish a new dialog usage with %s packet %p that does "
                 "not match this dialog",
                 this, eDirection == ESipDirection::eSENT ? "sent" : "received", &rPacket);
        return resFE_FAIL;
    }
    if (!HasDialogHeaders(rPacket, "Establish"))
    {
        return resFE_FAIL;
    }
    if (GetState() == eESTABLISHED)
    {
        ++m_uUsages;
        return resS_OK;
    }

    TakeRoute(rPacket, eDirection);
    if (GetLocalPartyType(rPacket, eDirection) == eHDR_TO) // The peer began it.
    {
        // Call-ID, addresses and the first remote CSeq come from the peer here. In a dialog that
        // we began, the Call-ID and addresses are those our request was made with, so only routes
        // and parameters are taken from the packet.
        SetCallId(*rPacket.GetHeaderList().Get(eHDR_CALL_ID, nullptr, 1));
        m_stLocal.m_nameAddr = rPacket.GetHeaderList().Get(eHDR_TO, nullptr, 1)->GetNameAddr();
        m_stRemote.m_nameAddr = rPacket.GetHeaderList().Get(eHDR_FROM, nullptr, 1)->GetNameAddr();
        // This is the mark that OnPacketReceived measures by: if the dialog began with CSeq 1, the
        // next request needs 2 or more, unless the order is ignored.
        rPacket.GetHeaderList().Get(eHDR_CSEQ)->GetValue().GetUint64(m_uRemoteCSeq);
    }
    TakeParameters(rPacket, eDirection);
    m_bIncomplete = false;
    // A dialog that was incomplete until now has been through Register in EstablishForSentRequest,
    // so only a count that was 0 calls for it here.
    return m_uUsages++ == 0 ? Register() : resS_OK;
}

// Enters the object in the matcher list before there is any answer, so that packets of the peer
// can find it. The dialog stays incomplete until CompleteDialogData or Establish takes routes and
// tags from a packet. If there is a dialog already, complete or not, this only adds a usage.
JxResult CSipUserAgentSvc::EstablishForSentRequest()
{
    if (GetDialogMatcherList() == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::EstablishForSentRequest-cannot establish dialog because dialog matcher list is "
                 "uninitialized",
                 this);
        return resFE_FAIL;
    }
    if (m_uUsages++ != 0)
    {
        return resS_OK;
    }
    // Forgets the count of an earlier peer. Otherwise, after one that had reached 50, a new peer
    // starting at 1 would be refused.
    m_uRemoteCSeq = uNO_CSEQ;
    m_bIncomplete = true;
    return Register();
}

// Adds no usage, unlike Establish: the one from EstablishForSentRequest goes on. Only the first
// matching packet changes the data. Later ones find the dialog complete and get resS_OK without
// any effect, as does a call when there is no dialog.
JxResult CSipUserAgentSvc::CompleteDialogData(const CSipPacket& rReceived)
{
    if (GetDialogMatcherList() == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::CompleteDialogData-cannot establish dialog because dialog matcher list is "
                 "uninitialized",
                 this);
        return resFE_FAIL;
    }
    if (!MatchesDialog(rReceived, ESipDirection::eRECEIVED))
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::CompleteDialogData-trying to establish a new dialog usage with received packet "
                 "%p that does not match this "
                 "dialog",
                 this, &rReceived);
        return resFE_FAIL;
    }
    if (!HasDialogHeaders(rReceived, "CompleteDialogData"))
    {
        return resFE_FAIL;
    }
    if (!m_bIncomplete)
    {
        return resS_OK;
    }
    TakeRoute(rReceived, ESipDirection::eRECEIVED);
    TakeParameters(rReceived, ESipDirection::eRECEIVED);
    // OnPacketReceived records a CSeq only in an established dialog. The number of a request that
    // completes the dialog is therefore taken here, or a repeat of it would pass as new.
    if (rReceived.IsRequest())
    {
        rReceived.GetHeaderList().Get(eHDR_CSEQ)->GetValue().GetUint64(m_uRemoteCSeq);
    }
    m_bIncomplete = false;
    return resS_OK;
}

// Takes nothing but the route from the response; tags, addresses, CSeq numbers and usages stay.
// The caller has to pass a response of this dialog, as no match is made here.
JxResult CSipUserAgentSvc::UpdateRoute(const CSipPacket& rInvite2xx)
{
    if (GetState() != eESTABLISHED)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::UpdateRoute-cannot update route because the dialog is not established", this);
        return resFE_INVALID_STATE;
    }
    if (!rInvite2xx.IsResponse() || rInvite2xx.GetStatusLine()->GetClass() != eSIP_STATUS_CLASS_SUCCESS ||
        rInvite2xx.GetMethod() != eSIP_METHOD_INVITE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::UpdateRoute-cannot update route because packet %p is not a valid 2xx response "
                 "to an INVITE",
                 this, &rInvite2xx);
        return resFE_INVALID_ARGUMENT;
    }
    TakeRoute(rInvite2xx, ESipDirection::eRECEIVED);
    return resS_OK;
}

// The counterpart of each successful Establish and EstablishForSentRequest. With three usages, the
// first two calls only count down and the third ends the dialog.
JxResult CSipUserAgentSvc::TerminateUsage()
{
    if (m_uUsages == 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::TerminateUsage-cannot terminate a dialog usage because there is no dialog",
                 this);
        return resFE_INVALID_STATE;
    }
    if (--m_uUsages != 0)
    {
        return resS_OK;
    }
    // The next dialog may be with another peer, whose packets must not be compared with this tag.
    // Call-ID, local tag and local CSeq stay and serve the next dialog, unless they are set anew.
    SetRemoteTag(CString());
    m_bIncomplete = false;
    // After ClearCoreSvc the entry is already gone, so the list must not be asked again.
    if (m_bCleared || GetDialogMatcherList() == nullptr)
    {
        return resSW_SIPUSERAGENT_DIALOG_NOT_UNREGISTERED;
    }
    GetDialogMatcherList()->UnregisterSipDialogMatcher(*this, m_callId.GetValue());
    return resS_OK;
}

// The flag is set on the first call, even without a dialog, and from then on Register makes no
// entry. Usages stay counted: the result is pending while there are some, and their holders still
// call TerminateUsage. A second call does nothing and returns resS_OK.
JxResult CSipUserAgentSvc::ClearCoreSvc()
{
    if (std::exchange(m_bCleared, true) || m_uUsages == 0)
    {
        return resS_OK;
    }
    if (GetDialogMatcherList() != nullptr)
    {
        GetDialogMatcherList()->UnregisterSipDialogMatcher(*this, m_callId.GetValue());
    }
    return resSW_SIPCORE_CLEAR_PENDING;
}

void CSipUserAgentSvc::GetDialogIdentifiers(CString& rstrCallId, CString& rstrLocalTag, CString& rstrRemoteTag)
{
    rstrCallId = m_callId.GetValue();
    rstrLocalTag = GetLocalTag();
    rstrRemoteTag = GetRemoteTag();
}

// Received packets

JxResult CSipUserAgentSvc::OnPacketReceived(const CSipPacket& rPacket)
{
    // A packet of another dialog is turned down before it is marked as expected or can touch the
    // CSeq.
    if (!MatchesDialog(rPacket, ESipDirection::eRECEIVED))
    {
        return resFE_INVALID_STATE;
    }
    rPacket.SetExpected();
    const uint64_t uFormerCSeq = m_uRemoteCSeq;
    uint64_t uCSeq = uNO_CSEQ;
    // An ACK repeats the number of its INVITE and would look like an old request, so it is left
    // out. For packets that skip this block uCSeq stays uNO_CSEQ.
    if (GetState() == eESTABLISHED && rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK)
    {
        const CSipHeader* const pCSeq = rPacket.GetHeaderList().Get(eHDR_CSEQ);
        if (pCSeq == nullptr || JxFailed(pCSeq->GetValue().GetUint64(uCSeq)))
        {
            JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                     "CSipUserAgentSvc(%p)::OnPacketReceived-cannot handle packet %p because it is missing CSeq header",
                     this, &rPacket);
            return resFE_FAIL;
        }
        // Numbers must rise but may leave gaps: after 7, a 7 or a 5 is refused and a 9 is taken.
        // uNO_CSEQ means that there is no number to compare with yet. With m_bIgnoreCSeqOrder
        // every number is taken, and the recorded one may then fall.
        if (m_uRemoteCSeq != uNO_CSEQ && uCSeq <= m_uRemoteCSeq && !m_bIgnoreCSeqOrder)
        {
            return RefuseRequest(rPacket);
        }
        // Recorded before the context gets the packet, so that a request arriving during that call
        // is already measured against this one.
        m_uRemoteCSeq = uCSeq;
    }

    const CEComPtr<ISipContext> context = GetFromContext<ISipContext>();
    if (!context)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::OnPacketReceived-unable to obtain the ISipContext interface", this);
        return resFE_FAIL;
    }
    const JxResult res = context->ReceivePacket(rPacket);
    // Takes back only what this call has recorded. If another packet or CompleteDialogData has
    // changed the number in the meantime, the newer value stays.
    if (JxFailed(res) && m_uRemoteCSeq == uCSeq)
    {
        m_uRemoteCSeq = uFormerCSeq; // Nobody has taken it: it may come again.
    }
    // A duplicate counts as handled; any other failure reaches the caller as resFE_FAIL, whatever
    // its cause was.
    return JxFailed(res) && res != resFE_DUPLICATE ? resFE_FAIL : resS_OK;
}

// No service is to see a request that was overtaken by a later one.
JxResult CSipUserAgentSvc::RefuseRequest(const CSipPacket& rRequest)
{
    const bool bCancel = rRequest.GetMethod() == eSIP_METHOD_CANCEL;
    AnswerAutomatically(static_cast<ISipCoreSvc*>(this), rRequest, bCancel ? 481 : 500,
                        bCancel ? "Call Leg/Transaction Does Not Exist" : "CSeq Number Out of order");
    // The request has been answered, so for the caller of OnPacketReceived it counts as handled.
    return resS_OK;
}

// Sent packets

JxResult CSipUserAgentSvc::ValidateConfiguration()
{
    // Once true, the flag stays so until ClearConfigurationValidated. It becomes true only when
    // there is a contact, and no method of this class removes one, so success also means that
    // m_vecpLocalContacts[0] exists.
    m_bConfigurationValidated |= !m_vecpLocalContacts.empty();
    return m_bConfigurationValidated ? resS_OK : resFE_INVALID_STATE;
}

// Fills a request that has only its request line so far, or replaces the same headers in one that
// has more. It needs a current target, a remote address and a local network interface. Via,
// Contact and Max-Forwards are not written here.
JxResult CSipUserAgentSvc::CreateBasicRequest(CSipPacket& rRequest)
{
    if (!rRequest.IsRequest())
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::CreateBasicRequest-cannot create a request with packet %p because it is not a "
                 "request",
                 this, &rRequest);
        return resFE_FAIL;
    }
    if (m_pCurrentTarget == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::CreateBasicRequest-cannot create request %p because there is no valid current "
                 "target",
                 this, &rRequest);
        return resFE_FAIL;
    }
    if (m_stRemote.m_nameAddr.GetUri() == nullptr) // The peer has called, and has no answer yet that makes a dialog.
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipUserAgentSvc>,
            "CSipUserAgentSvc(%p)::CreateBasicRequest-cannot create request %p because the peer has no address yet",
            this, &rRequest);
        return resFE_FAIL;
    }
    CSocketAddr localAddr;
    if (g_pSipNetworkInterfaceList == nullptr ||
        !g_pSipNetworkInterfaceList->GetLocalInterface(CSocketAddr(), localAddr))
    {
        JxTrace2(nullptr, g_stSipNode<CSipUserAgentSvc>,
                 "CSipUserAgentSvc(%p)::CreateBasicRequest-Cannot create request %p because there is no Local Address "
                 "configured.",
                 this, &rRequest);
        return resFE_FAIL;
    }

    // Nothing fails from here on. A refused request is thus left unchanged and uses up no CSeq
    // number.
    CHeaderList& rHeaders = rRequest.GetHeaderList();
    const bool bInDialog = GetState() == eESTABLISHED;
    rRequest.SetNextHopOfPeer(bInDialog); // A peer without a tag leaves no other trace of it in the request.
    // An incomplete dialog still uses the preloaded route. An established one never falls back on
    // it, even if it has no route of its own. When the chosen route is null, a Route header
    // already in the request stays.
    const CSipHeader* const pRoute = (bInDialog ? m_pEstablishedRoute : m_pPreloadedRoute).get();
    if (pRoute != nullptr)
    {
        rHeaders.ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(*pRoute));
    }
    rHeaders.ReplaceHeaderTypeWith(MakePartyHeader(eHDR_FROM, m_stLocal.m_nameAddr, m_stLocal.m_pParams.get()));
    rHeaders.ReplaceHeaderTypeWith(MakePartyHeader(eHDR_TO, m_stRemote.m_nameAddr, m_stRemote.m_pParams.get()));
    rHeaders.ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(m_callId));

    auto pCSeq = std::make_unique<CSipHeader>(eHDR_CSEQ);
    pCSeq->GetSecondValue() = rRequest.GetRequestLine()->GetMethodToken();
    // An ACK carries the number of the INVITE that it belongs to, so it gets none here and the
    // caller has to fill it in. For the others the counter holds the next number: starting at 100,
    // an INVITE gets 100 and a BYE after it 101.
    if (rRequest.GetMethod() != eSIP_METHOD_ACK)
    {
        pCSeq->GetValue() = m_uLocalCSeq++;
    }
    rHeaders.ReplaceHeaderTypeWith(std::move(pCSeq));

    MakeRequestUri(rRequest);
    return resS_OK;
}

// Headers in the URI of the first target are meant for the request that it makes; within a dialog they are the peer's.
void CSipUserAgentSvc::MakeRequestUri(CSipPacket& rRequest) const
{
    // Works on a copy, so m_pCurrentTarget keeps its headers and a further request before the
    // dialog is established gets them too.
    std::unique_ptr<IUri> pTarget = m_pCurrentTarget->GenerateCopy();
    CSipUri* const pSipUri = AsSipUri(pTarget.get());
    if (pSipUri != nullptr && pSipUri->GetHeaderList() != nullptr)
    {
        if (GetState() != eESTABLISHED)
        {
            // Headers that identify or route the request are not taken from the URI: a target with
            // ?Subject=hi&Max-Forwards=5 gives the request its Subject but not its Max-Forwards.
            // Without this the From, To, Call-ID and CSeq written just before could be replaced.
            CHeaderList headers(*pSipUri->GetHeaderList());
            for (const ESipHeaderType eType : {eHDR_VIA, eHDR_FROM, eHDR_TO, eHDR_CALL_ID, eHDR_CSEQ, eHDR_ROUTE,
                                               eHDR_RECORD_ROUTE, eHDR_CONTACT, eHDR_MAX_FORWARDS, eHDR_CONTENT_LENGTH})
            {
                headers.RemoveHeaderType(eType);
            }
            rRequest.GetHeaderList().ReplaceHeaders(headers);
        }
        // A Request-URI must not contain headers, so they go in every state, whether they were
        // used or not.
        pSipUri->SetHeaderList(nullptr);
    }
    rRequest.GetRequestLine()->SetRequestUri(std::move(pTarget));
}

// The number of contacts when none suits.
size_t CSipUserAgentSvc::ChooseLocalContact(const CSipPacket& rPacket) const
{
    // The names under which the local address is known. With null, RateContact can go only by IP
    // addresses.
    const CVector<CString>* const pNames = g_pSipNetworkInterfaceList == nullptr
                                               ? nullptr
                                               : g_pSipNetworkInterfaceList->GetFqdnVector(rPacket.GetLocalAddr());
    size_t uBest = m_vecpLocalContacts.size();
    SContactFit stBest;
    for (size_t u = 0; u < m_vecpLocalContacts.size(); ++u)
    {
        const CSipUri* const pUri = m_vecpLocalContacts[u]->GetNameAddr().GetSipUri();
        // A contact that names a transport suits only packets of that transport; one that names
        // none suits all.
        if (pUri == nullptr ||
            (pUri->GetParamTransport() != eINVALID_TRANSPORT && pUri->GetParamTransport() != rPacket.GetTransport()))
        {
            continue;
        }
        // stBest starts as eNOT, so a contact rated that low is not chosen. Between equals the
        // earlier entry wins, which favours the contact already in use.
        if (const SContactFit stFit = RateContact(*pUri, rPacket.GetLocalAddr(), pNames); stFit > stBest)
        {
            uBest = u;
            stBest = stFit;
        }
    }
    return uBest;
}

// Rewrites the Contact of the packet after the local contact that suits its local address and
// transport best. A packet without a Contact, or whose Contact has no SIP URI, is left alone, and
// the result then only tells whether the configuration is valid.
JxResult CSipUserAgentSvc::UpdateCurrentContact(CSipPacket& rPacket)
{
    const JxResult res = ValidateConfiguration();
    CSipHeader* const pContact = rPacket.GetHeaderList().Get(eHDR_CONTACT, nullptr, 1);
    CSipUri* const pUri = pContact == nullptr ? nullptr : pContact->GetNameAddr().GetSipUri();
    if (JxFailed(res) || pUri == nullptr)
    {
        return res;
    }
    if (const size_t uChosen = ChooseLocalContact(rPacket); uChosen < m_vecpLocalContacts.size())
    {
        // The chosen contact goes to the front, where GetLocalContact finds it, and the former
        // first one takes its place. When none suits, the order stays and the first one is used
        // all the same.
        std::swap(m_vecpLocalContacts[0], m_vecpLocalContacts[uChosen]);
    }
    // To be read after the swap, which may have put another header at the front.
    const CSipHeader& rLocal = *m_vecpLocalContacts[0];
    const CSipUri* const pLocalUri = rLocal.GetNameAddr().GetSipUri();
    // Happens only when no contact suited, since ChooseLocalContact passes over those without a
    // SIP URI. The packet then stays as it was.
    if (pLocalUri == nullptr)
    {
        return res;
    }

    pContact->RemoveRawHeader();
    pContact->GetNameAddr().GetDisplayName() = rLocal.GetNameAddr().GetDisplayName();
    pUri->SetSecure(pLocalUri->IsSecure());
    pUri->GetHostPort() = pLocalUri->GetHostPort();
    pUri->GetUser() = pLocalUri->GetUser();
    pUri->SetPassword(pLocalUri->GetPassword() == nullptr ? nullptr : pLocalUri->GetPassword()->CStr());
    // Headers of the local URI are added to those in the packet. They are copied, because the
    // local contact serves further packets.
    if (pLocalUri->GetHeaderList() != nullptr)
    {
        auto pHeaders = std::make_unique<CHeaderList>(*pLocalUri->GetHeaderList());
        if (pUri->GetHeaderList() != nullptr)
        {
            pUri->GetHeaderList()->Append(std::move(pHeaders));
        }
        else
        {
            pUri->SetHeaderList(std::move(pHeaders));
        }
    }

    // What the packet says itself stays, but for the transport.
    const auto addMissing = [](std::unique_ptr<CGenParamList> pParams, const CGenParamList* pLocalParams) {
        // Parameters are compared by name: with a=1 in the packet and a=2;b=3 in the local
        // contact, the result is a=1;b=3. pParams must not be null, which is why an empty list is
        // made below where the packet has none. An empty result becomes null again.
        for (unsigned u = 0; pLocalParams != nullptr && u < pLocalParams->GetSize(); ++u)
        {
            const CGenericParam& rParam = *pLocalParams->InternalGetAt(u);
            if ((*pParams)[rParam.GetName().View()] == nullptr)
            {
                pParams->Append(std::make_unique<CGenericParam>(rParam));
            }
        }
        return pParams->IsEmpty() ? nullptr : std::move(pParams);
    };
    auto pUriParams =
        pUri->GetParamList() == nullptr ? std::make_unique<CGenParamList>() : CopyOf(pUri->GetParamList());
    // Removed first, so that the local contact alone decides: if the packet says tcp and the local
    // contact names no transport, none is left.
    pUriParams->Remove("transport");
    pUri->SetParamList(addMissing(std::move(pUriParams), pLocalUri->GetParamList()));
    auto pParams = pContact->InternalGetParamList() == nullptr ? std::make_unique<CGenParamList>()
                                                               : CopyOf(pContact->InternalGetParamList());
    pContact->SetParamList(addMissing(std::move(pParams), rLocal.InternalGetParamList()));
    return res;
}

} // namespace JxTech
