/*
 * Sends REGISTER requests and keeps track of how long the contacts they register stay valid. Add,
 * Remove, Clear and QueryBindings end in RegisterContacts and then SendRequest, which keeps a copy
 * of the contacts sent, and one request may be under way at a time. OnPacketReceived checks a 2xx
 * against that copy, updates the registered contacts and queues an event, which CallEvent hands to
 * the manager. A single timer runs for the contact that is due first, and OnTimer reports contacts
 * that are about to end or have ended.
 */
#include "SipUserAgent/CSipRegistrationSvc.h"

#include "Basic/JxAssert.h"
#include "Kernel/CTimer.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/CSipNetworkInterfaceList.h"
#include "SipCore/SipStackObjects.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// Used by UpdateContact when its caller passes 0 seconds.
constexpr uint32_t uUPDATED_CONTACT_EXPIRATION_SEC = 3600;
// A matching type needs at least one of these bits. The default port bit merely refines a
// comparison, so it is not enough on its own.
constexpr unsigned uMATCHING_TYPES =
    SSipUserAgentSettings::eMATCH_URI | SSipUserAgentSettings::eMATCH_HOST_PORT | SSipUserAgentSettings::eMATCH_USER;
// Leaves the rest of the URI out of the comparison, such as its parameters.
constexpr unsigned uLOOSE_MATCHING = SSipUserAgentSettings::eMATCH_HOST_PORT | SSipUserAgentSettings::eMATCH_USER;

// Copies the address and parameters but not the headers chained behind the contact, so that each
// registered contact can end and be handed over separately.
std::unique_ptr<CSipHeader> CopyAlone(const CSipHeader& rContact)
{
    auto pCopy = std::make_unique<CSipHeader>(eHDR_CONTACT);
    pCopy->GetNameAddr() = rContact.GetNameAddr();
    pCopy->SetParamList(rContact.InternalGetParamList() == nullptr
                            ? nullptr
                            : std::make_unique<CGenParamList>(*rContact.InternalGetParamList()));
    return pCopy;
}

// Takes ownership of the contact. The first one becomes the head of the chain, so a chain that is
// still null means that nothing was collected.
void Append(std::unique_ptr<CSipHeader>& rpChain, std::unique_ptr<CSipHeader> pContact)
{
    if (rpChain == nullptr)
    {
        rpChain = std::move(pContact);
    }
    else
    {
        rpChain->AppendNextHeader(std::move(pContact));
    }
}

// Whatever "*" stands for is the registrar's business.
void WriteLocalAddress(CSipHeader* pContacts, const CHostPort& rHostPort)
{
    for (CSipHeader* p = pContacts; p != nullptr; p = p->InternalGetNextHeader())
    {
        if (p->IsStar())
        {
            continue;
        }
        // The address changes below, so the raw form of the header must not outlive it.
        p->RemoveRawHeader();
        if (CSipUri* const pUri = p->GetNameAddr().GetSipUri(); pUri != nullptr)
        {
            pUri->GetHostPort() = rHostPort;
        }
        else
        {
            // A contact without a SIP URI gets a new one with an empty user, so that it too names
            // the local address.
            p->GetNameAddr().SetSipUri(rHostPort.GetHost(), rHostPort.GetPort(), "");
        }
    }
}

} // namespace

// Settings

JxResult CSipRegistrationSvc::SetExpiringThreshold(uint32_t uSeconds, EThresholdKind eKind)
{
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::SetExpiringThreshold-manager is NULL.", this);
        return resFE_INVALID_STATE;
    }
    // Applies to lifetimes that are set from now on. Contacts already registered keep the
    // threshold that UpdateContacts computed for them.
    m_uThresholdMs = uSeconds * uMS_PER_SECOND;
    m_eThresholdKind = eKind;
    return resS_OK;
}

JxResult CSipRegistrationSvc::SetContactMatchingType(unsigned uType)
{
    if ((uType & uMATCHING_TYPES) == 0)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::SetContactMatchingType-Invalid argument.", this);
        return resFE_INVALID_ARGUMENT;
    }
    m_uContactMatchingType = uType;
    return resS_OK;
}

// Replaces the whole matching type, so a default port bit set through SetContactMatchingType is
// lost either way.
void CSipRegistrationSvc::SetLooseContactMatching(bool bLoose)
{
    m_uContactMatchingType = bLoose ? uLOOSE_MATCHING : SSipUserAgentSettings::eMATCH_URI;
}

// Requests

JxResult CSipRegistrationSvc::SetContactManagement(EContactManagement eManagement, const char* pszRefusal)
{
    // The first successful call fixes the mode. Later calls must ask for the same one, because
    // OnPacketReadyToSend rewrites the contacts of each request in local mode and would overwrite
    // addresses chosen by the application.
    if (m_eContactManagement != EContactManagement::eNONE && m_eContactManagement != eManagement)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::%s already called. Cannot mix local and non-local contact management.", this,
                 pszRefusal);
        return resFE_INVALID_STATE;
    }
    // The mode is kept even when the request that follows is refused, and ClearCoreSvc does not
    // reset it.
    m_eContactManagement = eManagement;
    return resS_OK;
}

JxResult CSipRegistrationSvc::Add(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                  std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                  CEComPtr<ISipClientTransaction>& rTransaction)
{
    const JxResult res = SetContactManagement(EContactManagement::eBY_APPLICATION, "Add() - AddLocalRegistration()");
    return JxFailed(res) ? res
                         : RegisterContacts(EChange::eADD, std::move(pContacts), pOpaque, std::move(pExtraHeaders),
                                            std::move(pBody), rTransaction);
}

JxResult CSipRegistrationSvc::AddLocalRegistration(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                                   std::unique_ptr<CHeaderList> pExtraHeaders,
                                                   std::unique_ptr<CSipMessageBody> pBody,
                                                   CEComPtr<ISipClientTransaction>& rTransaction)
{
    const JxResult res = SetContactManagement(EContactManagement::eLOCAL, "AddLocalRegistration() - Add()");
    return JxFailed(res) ? res
                         : RegisterContacts(EChange::eADD, std::move(pContacts), pOpaque, std::move(pExtraHeaders),
                                            std::move(pBody), rTransaction);
}

JxResult CSipRegistrationSvc::Remove(std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                     std::unique_ptr<CHeaderList> pExtraHeaders, std::unique_ptr<CSipMessageBody> pBody,
                                     CEComPtr<ISipClientTransaction>& rTransaction)
{
    // An expiration of 0 is how SIP asks for one binding to end. The loop stops at "*", which
    // takes no parameters and needs an Expires header instead, as Clear provides.
    for (CSipHeader* p = pContacts.get(); p != nullptr && !p->IsStar(); p = p->InternalGetNextHeader())
    {
        p->SetParam("expires", "0");
    }
    return RegisterContacts(EChange::eREMOVE, std::move(pContacts), pOpaque, std::move(pExtraHeaders), std::move(pBody),
                            rTransaction);
}

// Asks the registrar to drop every binding of the address, by sending "Contact: *" together with
// "Expires: 0". The service then forgets all its registered contacts once a 2xx without contacts
// arrives.
JxResult CSipRegistrationSvc::Clear(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                    std::unique_ptr<CSipMessageBody> pBody,
                                    CEComPtr<ISipClientTransaction>& rTransaction)
{
    auto pStar = std::make_unique<CSipHeader>(eHDR_CONTACT);
    pStar->SetStar(true);
    auto pExpires = std::make_unique<CSipHeader>(eHDR_EXPIRES);
    pExpires->GetValue() = 0u;
    pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
    // Replaces an Expires header given by the caller, since "*" is valid only with a value of 0.
    pExtraHeaders->ReplaceHeaderTypeWith(std::move(pExpires));
    return RegisterContacts(EChange::eREMOVE, std::move(pStar), pOpaque, std::move(pExtraHeaders), std::move(pBody),
                            rTransaction);
}

JxResult CSipRegistrationSvc::QueryBindings(void* pOpaque, std::unique_ptr<CHeaderList> pExtraHeaders,
                                            std::unique_ptr<CSipMessageBody> pBody,
                                            CEComPtr<ISipClientTransaction>& rTransaction)
{
    // Without contacts the REGISTER changes nothing at the registrar. It counts as an add of
    // nothing: no sent contact has to be found in the 2xx, but the bindings listed there can still
    // shorten the time of contacts already known.
    return RegisterContacts(EChange::eADD, nullptr, pOpaque, std::move(pExtraHeaders), std::move(pBody), rTransaction);
}

// Common path of the public requests. It checks the state and the arguments, moves the contacts
// into the extra headers and passes the kind of change on as the service's opaque value, from
// which SendRequest reads it back.
JxResult CSipRegistrationSvc::RegisterContacts(EChange eChange, std::unique_ptr<CSipHeader> pContacts, void* pOpaque,
                                               std::unique_ptr<CHeaderList> pExtraHeaders,
                                               std::unique_ptr<CSipMessageBody> pBody,
                                               CEComPtr<ISipClientTransaction>& rTransaction)
{
    rTransaction.Reset();
    if (m_pMgr == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::RegisterContacts-manager is NULL.", this);
        return resFE_INVALID_STATE;
    }
    // The sent contacts and the kind of change are stored once per service, so a second REGISTER
    // would mix up the check of the first one's response.
    if (m_currentRequest)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::RegisterContacts-cannot create REGISTER request when there is another "
                 "active request.",
                 this);
        return resFE_INVALID_STATE;
    }
    // A null contact is a query when adding, but a removal has to name what it removes.
    if (pContacts == nullptr && eChange == EChange::eREMOVE)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::RegisterContacts-the contact must not be NULL in Remove or Clear.", this);
        return resFE_INVALID_ARGUMENT;
    }
    if (pContacts != nullptr && pContacts->GetType() != eHDR_CONTACT)
    {
        JxTrace2(
            nullptr, g_stSipNode<CSipRegistrationSvc>,
            "CSipRegistrationSvc(%p)::RegisterContacts-invalid argument : the header passed as a Contact header is not",
            this);
        return resFE_INVALID_ARGUMENT;
    }
    if (pContacts != nullptr)
    {
        // Contacts may have been altered after they were parsed, as Remove does with the expires
        // parameter, so the raw form is dropped from the whole chain.
        for (CSipHeader* p = pContacts.get(); p != nullptr; p = p->InternalGetNextHeader())
        {
            p->RemoveRawHeader();
        }
        pExtraHeaders = pExtraHeaders == nullptr ? std::make_unique<CHeaderList>() : std::move(pExtraHeaders);
        if (JxFailed(pExtraHeaders->Insert(std::move(pContacts))))
        {
            JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                     "CSipRegistrationSvc(%p)::RegisterContacts-Appending contact headers to the list failed.", this);
            return resFE_FAIL;
        }
    }
    return SendRequest(pOpaque, CToken(CToken::eCS_SIP_HEADER, "REGISTER"), std::move(pExtraHeaders), std::move(pBody),
                       reinterpret_cast<void*>(eChange), rTransaction, nullptr, nullptr, nullptr);
}

// Notes what is being sent before the base class sends it. The contacts are taken from the extra
// headers, so a REGISTER sent directly through this method is tracked like the others, provided
// that its opaque service value is an EChange.
JxResult CSipRegistrationSvc::SendRequest(void* pOpaque, const CToken& rtokMethod,
                                          std::unique_ptr<CHeaderList> pExtraHeaders,
                                          std::unique_ptr<CSipMessageBody> pBody, void* pOpaqueService,
                                          CEComPtr<ISipClientTransaction>& rTransaction, CSipPacketPtr* ppPacket,
                                          ISipForkedDialogGrouperMgr* pGrouperMgr, const CToken* ptokCreatingMethod)
{
    // Dialog groupers and creating methods have no meaning for a REGISTER, so a caller that passes
    // either is refused.
    if (!JX_ASSERT(pGrouperMgr == nullptr && ptokCreatingMethod == nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (!m_currentRequest) // Else it is refused.
    {
        const CSipHeader* const pContacts =
            pExtraHeaders == nullptr ? nullptr : std::as_const(*pExtraHeaders).Get(eHDR_CONTACT);
        // The headers are moved away below, so the copy is what the response is compared with
        // later. It is null for a query.
        m_pSentContacts = pContacts == nullptr ? nullptr : std::make_unique<CSipHeader>(*pContacts);
        m_eChange = static_cast<EChange>(reinterpret_cast<uintptr_t>(pOpaqueService));
    }
    return CSipClientSvc::SendRequest(pOpaque, rtokMethod, std::move(pExtraHeaders), std::move(pBody), pOpaqueService,
                                      rTransaction, ppPacket, nullptr, nullptr);
}

// Returns null, which refuses the request, when a REGISTER is already under way or the method is
// another one. Otherwise the new context becomes the current request, by which OnPacketReceived
// recognises its responses.
CEComPtr<ISipRequestContext> CSipRegistrationSvc::CreateRequestContext(void* pOpaque, const CToken& rtokMethod)
{
    if (m_currentRequest || !(rtokMethod == "REGISTER"))
    {
        return {};
    }
    return m_currentRequest = MakeRequestContext(pOpaque);
}

void CSipRegistrationSvc::AbortRequestContext(ISipRequestContext& rReqCtx)
{
    // A context that is not the current one must not end the request under way.
    if (&rReqCtx == m_currentRequest.Get())
    {
        EndRequest();
    }
}

// Frees the service for the next REGISTER. It drops the sent contacts, so a 2xx has to be
// evaluated before this is called. Calling it with no request under way is harmless.
void CSipRegistrationSvc::EndRequest()
{
    m_pSentContacts.reset();
    // The member is emptied first and the local reference keeps the context alive until its owner
    // has been cleared.
    if (const CEComPtr<ISipRequestContext> ended = std::move(m_currentRequest); ended)
    {
        ended->SetOwner(nullptr);
    }
}

// In local mode, puts the address the packet really leaves from into its contacts. That address is
// known only now, when the packet is about to be sent.
void CSipRegistrationSvc::OnPacketReadyToSend(ISipRequestContext&, CSipPacket& rPacket)
{
    if (m_eContactManagement != EContactManagement::eLOCAL || g_pSipNetworkInterfaceList == nullptr)
    {
        return;
    }
    const CSocketAddr& rLocalAddr = rPacket.GetLocalAddr();
    const CVector<CString>* const pvecstrNames = g_pSipNetworkInterfaceList->GetFqdnVector(rLocalAddr);
    const bool bNamed = pvecstrNames != nullptr && !pvecstrNames->IsEmpty();
    // A local port of 0 says nothing about where the peer can reach us, so the first listening
    // port for this address and transport is used instead.
    const uint16_t uPort = rLocalAddr.GetPort() != 0
                               ? rLocalAddr.GetPort()
                               : g_pSipNetworkInterfaceList->FindFirstListeningPort(rLocalAddr, rPacket.GetTransport());
    // The first name known for the interface is preferred to its numeric address.
    const CHostPort hostPort(bNamed ? *(*pvecstrNames)[0] : rLocalAddr.GetAddress(false), uPort);
    WriteLocalAddress(rPacket.GetHeaderList().Get(eHDR_CONTACT), hostPort);
    // The kept copy must change in the same way, or the contacts in the 2xx would not match what
    // was sent.
    WriteLocalAddress(m_pSentContacts.get(), hostPort);
}

// Responses

void CSipRegistrationSvc::OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket,
                                           CSipCoreEventList& rEvents)
{
    if (!rPacket.IsResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::OnPacketReceived-we should not receive a request from the registrar", this);
        return;
    }
    // Responses to a request that was aborted or cleared are ignored, since their contacts are no
    // longer kept.
    if (&rReqCtx != m_currentRequest.Get())
    {
        return;
    }
    const ESipStatusClass eClass = rPacket.GetStatusLine()->GetClass();
    // A final response outside 2xx is a failure, redirections included. A 2xx can become a failure
    // too, when TakeSuccess finds that its contacts do not fit the request.
    const EEvent eEvent = eClass == eSIP_STATUS_CLASS_PROVISIONAL ? EEvent::ePROGRESS
                          : eClass == eSIP_STATUS_CLASS_SUCCESS   ? TakeSuccess(rPacket)
                                                                  : EEvent::eFAILURE;
    if (eEvent != EEvent::ePROGRESS)
    {
        // Ended before the event is queued, so that the manager can send the next REGISTER from
        // within EvSuccess or EvFailure.
        EndRequest();
    }
    rEvents.AddEvent(reinterpret_cast<void*>(eEvent), this, false);
}

void CSipRegistrationSvc::CallEvent(ISipRequestContext& rReqCtx, void* pOpaqueEvent, const CSipPacket& rPacket)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        // With no manager to tell, the events are cleared here, as nobody else would do it through
        // the control.
        control->ClearClientEvents();
        return;
    }
    switch (static_cast<EEvent>(reinterpret_cast<uintptr_t>(pOpaqueEvent)))
    {
    case EEvent::ePROGRESS:
        m_pMgr->EvProgress(*this, *control, rPacket);
        break;
    case EEvent::eSUCCESS:
        m_pMgr->EvSuccess(*this, *control, rPacket);
        break;
    case EEvent::eFAILURE:
        m_pMgr->EvFailure(*this, *control, rPacket);
        break;
    }
}

// Evaluates a 2xx in a fixed order: read the bindings, check them, forget the old entries of the
// sent contacts, add them anew and set their times. When the check fails, the registered contacts
// stay as they were.
CSipRegistrationSvc::EEvent CSipRegistrationSvc::TakeSuccess(const CSipPacket& rResponse)
{
    const std::vector<SBinding> vecBindings = GetBindings(rResponse);
    if (!IsAsRequested(vecBindings))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::OnPacketReceived-There has been a problem validating the Contact header of "
                 "the success response. Will "
                 "report EvFailure for a success response.",
                 this);
        return EEvent::eFAILURE;
    }
    for (const CSipHeader* pSent = m_pSentContacts.get(); pSent != nullptr; pSent = pSent->InternalGetNextHeader())
    {
        // Without this a refresh would leave two entries for one contact. It would also keep the
        // old end time, because UpdateContacts only shortens. For a removal this step is all that
        // is needed.
        Forget(*pSent);
    }
    for (const CSipHeader* pSent = m_pSentContacts.get(); pSent != nullptr && m_eChange == EChange::eADD;
         pSent = pSent->InternalGetNextHeader())
    {
        // The largest value lets UpdateContacts accept the first real lifetime, as that is always
        // shorter.
        m_vecstRegistered.push_back({CopyAlone(*pSent), UINT64_MAX, 0}); // The bindings tell how long.
    }
    UpdateContacts(vecBindings);
    return EEvent::eSUCCESS;
}

// Lists the contacts of the 2xx with their lifetimes. A contact's own expires parameter comes
// first, then the Expires header, then the time asked for. With "Expires: 600", a contact with
// expires=120 gets 120 seconds and one without the parameter gets 600.
std::vector<CSipRegistrationSvc::SBinding> CSipRegistrationSvc::GetBindings(const CSipPacket& rResponse) const
{
    const uint32_t uAskedSec = GetAskedSec();
    uint32_t uCommonSec = uAskedSec;
    if (const CSipHeader* const pExpires = rResponse.GetHeaderList().Get(eHDR_EXPIRES, nullptr, 1);
        pExpires != nullptr && JxFailed(pExpires->GetValue().GetUint32(uCommonSec)))
    {
        // A failed conversion may have changed the value, so it is set again.
        uCommonSec = uAskedSec;
    }
    std::vector<SBinding> vecBindings;
    for (const CSipHeader* p = rResponse.GetHeaderList().Get(eHDR_CONTACT); p != nullptr;
         p = p->InternalGetNextHeader())
    {
        uint32_t uSeconds = 0;
        const CToken* const ptokExpires = p->GetParam("expires");
        const bool bOwn = ptokExpires != nullptr && JxSucceeded(ptokExpires->GetUint32(uSeconds));
        vecBindings.push_back({p, bOwn ? uSeconds : uCommonSec});
    }
    // When removing, a contact missing from the 2xx is the wanted result and must not be added
    // back.
    if (m_eChange == EChange::eADD)
    {
        AddUnlisted(vecBindings, uCommonSec);
    }
    return vecBindings;
}

// What counts when the registrar names no time.
uint32_t CSipRegistrationSvc::GetAskedSec() const
{
    uint32_t uSeconds = 0;
    // Only the first sent contact is consulted. A removal sends 0 there, which would make a
    // contact still listed without a time look as if it had ended.
    const CToken* const ptokExpires =
        m_eChange == EChange::eADD && m_pSentContacts != nullptr ? m_pSentContacts->GetParam("expires") : nullptr;
    // The default is also an upper limit: with a default of 3600, asking for 7200 counts as 3600
    // and asking for 300 as 300.
    return ptokExpires != nullptr && JxSucceeded(ptokExpires->GetUint32(uSeconds))
               ? std::min(uSeconds, m_uDefaultExpirationSec)
               : m_uDefaultExpirationSec;
}

// By the 2xx the added contacts are registered, also when it gives them more parameters or another address, or lists
// none. A registrar that lists only some of them has refused the others.
void CSipRegistrationSvc::AddUnlisted(std::vector<SBinding>& rvecBindings, uint32_t uCommonSec) const
{
    // Collected apart, since adding to the list while looping over it would invalidate the
    // iterators, and since the return below must leave it untouched.
    std::vector<SBinding> vecAdded;
    for (const CSipHeader* pSent = m_pSentContacts.get(); pSent != nullptr; pSent = pSent->InternalGetNextHeader())
    {
        uint32_t uLongestSec = 0;
        const size_t uBefore = vecAdded.size();
        for (const auto& [pContact, uSeconds] : rvecBindings)
        {
            if (IsSameContact(*pSent, *pContact))
            {
                // One exact match shows that the registrar lists contacts as they were sent, so
                // those it leaves out were refused. IsAsRequested then finds them missing.
                return;
            }
            // The registrar may have changed the URI, for example by adding parameters. Same user,
            // host and port are enough here, with a missing port taken as the default one.
            if (IsSameContact(*pSent, *pContact, uLOOSE_MATCHING | SSipUserAgentSettings::eMATCH_DEFAULT_PORT))
            {
                // The binding refers to the sent contact, not the listed one, so that the exact
                // comparisons that follow find it.
                vecAdded.push_back({pSent, uSeconds});
            }
            uLongestSec = std::max(uLongestSec, uSeconds);
        }
        // Nothing resembles this contact. With no contacts listed it gets the common time;
        // otherwise the longest listed time, but no more than was asked for. If 3600 was asked, a
        // longest time of 1800 gives 1800 and one of 7200 gives 3600.
        if (vecAdded.size() == uBefore)
        {
            // Others at the same address may last longer.
            vecAdded.push_back({pSent, rvecBindings.empty() ? uCommonSec : std::min(uLongestSec, GetAskedSec())});
        }
    }
    rvecBindings.insert(rvecBindings.end(), vecAdded.begin(), vecAdded.end());
}

// A contact that was sent must be there when it was added, and gone when it was removed.
bool CSipRegistrationSvc::IsAsRequested(const std::vector<SBinding>& rvecBindings) const
{
    if (m_pSentContacts != nullptr && m_pSentContacts->IsStar())
    {
        // "*" cannot be compared with single contacts, so the list itself has to be empty.
        return rvecBindings.empty();
    }
    for (const CSipHeader* pSent = m_pSentContacts.get(); pSent != nullptr; pSent = pSent->InternalGetNextHeader())
    {
        const bool bListed = std::any_of(rvecBindings.begin(), rvecBindings.end(), [&](const SBinding& rstBinding) {
            // Some registrars list what has just ended.
            return rstBinding.m_uSeconds != 0 && IsSameContact(*pSent, *rstBinding.m_pContact);
        });
        // An added contact must be listed and a removed one must not. One contact that breaks this
        // fails the whole request. A query has no sent contacts and passes.
        if (bListed != (m_eChange == EChange::eADD))
        {
            return false;
        }
    }
    return true;
}

bool CSipRegistrationSvc::IsSameContact(const CSipHeader& rContact, const CSipHeader& rOther) const
{
    return IsSameContact(rContact, rOther, m_uContactMatchingType);
}

// Compares two contacts by the bits of the matching type. The URI bit decides alone when it is
// set; otherwise host with port and user are compared, each if its bit is set.
bool CSipRegistrationSvc::IsSameContact(const CSipHeader& rContact, const CSipHeader& rOther, unsigned uMatchingType)
{
    const auto isSet = [uMatchingType](unsigned uBit) { return (uMatchingType & uBit) != 0; };
    if (rContact.GetNameAddr().GetSipUri() == nullptr || rOther.GetNameAddr().GetSipUri() == nullptr)
    {
        // URIs of other schemes have no host or user to look at, so they can match only as a whole
        // and only under the URI bit.
        return isSet(SSipUserAgentSettings::eMATCH_URI) && rContact.GetNameAddr() == rOther.GetNameAddr();
    }
    // Copies, because filling in the default port must not alter the contacts themselves.
    CSipUri uri(*rContact.GetNameAddr().GetSipUri());
    CSipUri other(*rOther.GetNameAddr().GetSipUri());
    for (CSipUri* const p : {&uri, &other})
    {
        if (isSet(SSipUserAgentSettings::eMATCH_DEFAULT_PORT) && p->GetHostPort().GetPort() == 0)
        {
            // Makes sip:user@host equal to sip:user@host:5060. Without the bit, a missing port
            // differs from an explicit one.
            p->GetHostPort().SetPort(GetDefaultSipPort(p->IsSecure()));
        }
    }
    if (isSet(SSipUserAgentSettings::eMATCH_URI))
    {
        return uri == other;
    }
    return (!isSet(SSipUserAgentSettings::eMATCH_HOST_PORT) || uri.GetHostPort() == other.GetHostPort()) &&
           (!isSet(SSipUserAgentSettings::eMATCH_USER) || uri.GetUser() == other.GetUser());
}

// Registered contacts

void CSipRegistrationSvc::Forget(const CSipHeader& rContact)
{
    std::erase_if(m_vecstRegistered, [&](const SRegisteredContact& rst) {
        return rContact.IsStar() || IsSameContact(*rst.m_pContact, rContact);
    });
}

// Lets the application shorten the time of a registered contact without sending a REGISTER. A
// contact that is not registered is not added, and a longer time has no effect, yet both return
// success.
JxResult CSipRegistrationSvc::UpdateContact(std::unique_ptr<CSipHeader> pContact, uint32_t uExpiresSeconds)
{
    if (pContact == nullptr || pContact->GetType() != eHDR_CONTACT)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::UpdateContact-Error: Provided header is NULL or of incorrect type. MUST be "
                 "of type eHDR_CONTACT",
                 this);
        return resFE_INVALID_ARGUMENT;
    }
    if (pContact->GetNameAddr().GetSipUri() == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::UpdateContact-Error: Provided CONTACT uses an unsupported scheme.", this);
        return resFE_INVALID_ARGUMENT;
    }
    // The binding merely borrows the header, which stays alive until the call returns.
    UpdateContacts({{pContact.get(), uExpiresSeconds == 0 ? uUPDATED_CONTACT_EXPIRATION_SEC : uExpiresSeconds}});
    return resS_OK;
}

// What is known to last longer was refreshed from elsewhere, and may end as it began: only a shorter time counts.
void CSipRegistrationSvc::UpdateContacts(const std::vector<SBinding>& rvecBindings)
{
    const uint64_t uNowMs = CTimer::GetSystemUpTimeMs();
    for (const SBinding& rstBinding : rvecBindings)
    {
        const uint64_t uLifeMs = rstBinding.m_uSeconds * uMS_PER_SECOND;
        for (SRegisteredContact& rstContact : m_vecstRegistered)
        {
            // A lifetime of 0 marks a contact that is not registered, so it sets no end time.
            if (uLifeMs != 0 && uNowMs + uLifeMs < rstContact.m_uExpirationMs &&
                IsSameContact(*rstContact.m_pContact, *rstBinding.m_pContact))
            {
                // With a threshold of 60 s, a life of 3600 s is announced after 3540 s. For a life
                // of 90 s the half limit lowers the threshold to 45 s.
                const uint64_t uThresholdMs = m_eThresholdKind == eAT_MOST_HALF_EXPIRATION
                                                  ? std::min(m_uThresholdMs, uLifeMs / 2)
                                                  : m_uThresholdMs;
                rstContact.m_uExpirationMs = uNowMs + uLifeMs;
                // A threshold as long as the life would be due at once or in the past. With a life
                // of 30 s and a fixed threshold of 60 s it becomes 0, and the contact is reported
                // only when it expires.
                rstContact.m_uThresholdMs = uThresholdMs < uLifeMs ? uThresholdMs : 0;
            }
        }
    }
    StartTimer(uNowMs);
}

// Runs the one timer for the earliest due time of the registered contacts, so it has to be called
// after each change of their times. A time already past gives a delay of 0.
void CSipRegistrationSvc::StartTimer(uint64_t uNowMs)
{
    if (m_vecstRegistered.empty())
    {
        m_timer.Stop();
        return;
    }
    m_uDueMs = UINT64_MAX;
    for (const SRegisteredContact& rstContact : m_vecstRegistered)
    {
        m_uDueMs = std::min(m_uDueMs, rstContact.GetDueMs());
    }
    if (JxFailed(m_timer.Start(m_uDueMs > uNowMs ? m_uDueMs - uNowMs : 0)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipRegistrationSvc>,
                 "CSipRegistrationSvc(%p)::UpdateContacts-starting a timer failed.", this);
    }
}

// Contacts that are due within the same second are told together.
void CSipRegistrationSvc::OnTimer()
{
    // The timer may fire slightly before the due time by this clock. Taking the later of the two
    // ensures that the contact it ran for is handled now.
    const uint64_t uNowMs = std::max(m_uDueMs, CTimer::GetSystemUpTimeMs());
    std::unique_ptr<CSipHeader> pExpiring;
    std::unique_ptr<CSipHeader> pExpired;
    std::erase_if(m_vecstRegistered, [&](SRegisteredContact& rstContact) {
        // With a due time of 10000 ms, a contact due at 10900 is reported as well, while one due
        // at 11000 waits for the next run.
        if (rstContact.GetDueMs() >= uNowMs + uMS_PER_SECOND)
        {
            return false;
        }
        // A threshold of 0 means that the due time was the expiration itself. Such a contact is
        // moved to the manager's chain and its entry erased.
        const bool bExpired = rstContact.m_uThresholdMs == 0;
        if (bExpired)
        {
            Append(pExpired, std::move(rstContact.m_pContact));
        }
        else
        {
            // The contact is still registered, so the manager gets a copy. Setting the threshold
            // to 0 moves the due time to the expiration, for which the timer is started again
            // below.
            Append(pExpiring, std::make_unique<CSipHeader>(*rstContact.m_pContact));
            rstContact.m_uThresholdMs = 0;
        }
        return bExpired;
    });
    // Done before the manager is called: it may clear the service or register again from there,
    // and starting the timer afterwards would work on stale times.
    StartTimer(uNowMs);

    // The manager may give the context up within either.
    if (pExpiring != nullptr && m_pMgr != nullptr)
    {
        m_pMgr->EvExpiring(*this, std::move(pExpiring));
    }
    if (pExpired != nullptr && m_pMgr != nullptr)
    {
        m_pMgr->EvExpired(*this, std::move(pExpired));
    }
}

// Ending the request first makes later responses to it fall through in OnPacketReceived. The
// contacts are forgotten without EvExpired and without telling the registrar.
JxResult CSipRegistrationSvc::ClearCoreSvc()
{
    EndRequest();
    m_vecstRegistered.clear();
    m_timer.Stop();
    return CSipOwnerSvc::ClearCoreSvc();
}

} // namespace JxTech
