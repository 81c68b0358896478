#include "SipUserAgent/CSipRedirectionSvc.h"

#include "SipCore/CSipCoreEventList.h"
#include "SipCoreSvc/SipRequestOfSvc.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr int32_t nBEST_PRIORITY = 1000;

// In thousandths. What cannot be read counts as none given.
int32_t GetPriority(const CSipHeader& rContact)
{
    int32_t nValue = 0;
    uint32_t uDivisor = 1;
    const CToken* const ptokQ = rContact.GetParam("q");
    const bool bValid = ptokQ != nullptr && JxSucceeded(ptokQ->GetFloat(nValue, uDivisor)) &&
                        uDivisor <= nBEST_PRIORITY && nValue >= 0 && static_cast<uint32_t>(nValue) <= uDivisor;
    return bValid ? nValue * nBEST_PRIORITY / static_cast<int32_t>(uDivisor) : nBEST_PRIORITY;
}

// The headers in a URI are gone from it when it is the address of a request.
std::unique_ptr<IUri> CopyWithoutHeaders(const IUri& rUri)
{
    std::unique_ptr<IUri> pCopy = rUri.GenerateCopy();
    if (pCopy->GetUriType() == IUri::eSIP || pCopy->GetUriType() == IUri::eSIPS)
    {
        static_cast<CSipUri&>(*pCopy).SetHeaderList(nullptr);
    }
    return pCopy;
}

bool IsSameTarget(const CSipHeader& rContact, const IUri& rUri)
{
    const IUri* const pUri = rContact.GetNameAddr().GetUri();
    return pUri != nullptr && *CopyWithoutHeaders(*pUri) == rUri;
}

} // namespace

CReqCtxCoreSvcPtr CSipRedirectionSvc::GetReqCtxCoreSvc(const CSipPacket& rPacket, ESipDirection eDirection)
{
    const bool bInDialog = rPacket.GetTag(eHDR_TO).has_value();
    const bool bOurRequest = rPacket.IsRequest() == (eDirection == ESipDirection::eSENT);
    return CReqCtxCoreSvcPtr(m_pMgr != nullptr && bOurRequest && !bInDialog ? this : nullptr);
}

JxResult CSipRedirectionSvc::TryContact(unsigned uIndex)
{
    const CEComPtr<ISipUserAgentSvc> userAgent = GetFromContext<ISipUserAgentSvc>();
    if (m_pMgr == nullptr || GetUntriedContacts() == nullptr || !userAgent)
    {
        return resFE_INVALID_STATE;
    }
    const CSipHeader* const pContact = m_untried.InternalGetNextHeader(uIndex);
    if (pContact == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    return JxFailed(userAgent->SetCurrentTarget(pContact->GetNameAddr().GetUri(), false)) ? resFE_FAIL : resS_OK;
}

JxResult CSipRedirectionSvc::RemoveContact(unsigned uIndex)
{
    if (m_pMgr == nullptr || GetUntriedContacts() == nullptr)
    {
        return resFE_INVALID_STATE;
    }
    const CSipHeader* const pContact = m_untried.InternalGetNextHeader(uIndex);
    if (pContact == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    SetTried(*CopyWithoutHeaders(*pContact->GetNameAddr().GetUri()));
    return resS_OK;
}

JxResult CSipRedirectionSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    const IUri* const pUri = rPacket.IsRequest() ? rPacket.GetRequestLine()->GetRequestUri() : nullptr;
    if (pUri == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipRedirectionSvc>,
                 "CSipRedirectionSvc(%p)::UpdatePacket-received a request with no Request-Uri", this);
        return resS_OK;
    }
    SetTried(*CopyWithoutHeaders(*pUri));
    return resS_OK;
}

bool CSipRedirectionSvc::WasTried(const IUri& rUri) const
{
    return std::any_of(m_vecpTried.begin(), m_vecpTried.end(),
                       [&](const std::unique_ptr<IUri>& rpTried) { return *rpTried == rUri; });
}

void CSipRedirectionSvc::SetTried(const IUri& rUri)
{
    for (unsigned u = m_untried.GetNbNextHeaders(); u > 0; --u)
    {
        if (IsSameTarget(*m_untried.InternalGetNextHeader(u - 1), rUri))
        {
            m_untried.RemoveNextHeader(u - 1);
        }
    }
    if (!WasTried(rUri))
    {
        m_vecpTried.push_back(rUri.GenerateCopy());
    }
}

void CSipRedirectionSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList& rEvents)
{
    if (!rPacket.IsResponse())
    {
        JxTrace2(nullptr, g_stSipNode<CSipRedirectionSvc>,
                 "CSipRedirectionSvc(%p)::OnPacketReceived-we should not receive a request", this);
        return;
    }
    switch (rPacket.GetStatusLine()->GetClass())
    {
    case eSIP_STATUS_CLASS_REDIRECTION:
        AddContacts(rPacket);
        break;
    case eSIP_STATUS_CLASS_CLIENT_ERROR:
    case eSIP_STATUS_CLASS_SERVER_ERROR:
        break;
    case eSIP_STATUS_CLASS_GLOBAL_FAILURE:
        while (GetUntriedContacts() != nullptr)
        {
            m_untried.RemoveNextHeader(0);
        }
        m_vecpTried.clear();
        return;
    default:
        return;
    }
    if (GetUntriedContacts() != nullptr)
    {
        rEvents.AddEvent(nullptr, this, false);
    }
}

void CSipRedirectionSvc::AddContacts(const CSipPacket& rResponse)
{
    std::vector<const CSipHeader*> vecpContacts;
    for (const CSipHeader* p = rResponse.GetHeaderList().Get(eHDR_CONTACT); p != nullptr;
         p = p->InternalGetNextHeader())
    {
        if (p->GetNameAddr().GetUri() != nullptr) // "*" has none.
        {
            vecpContacts.push_back(p);
        }
    }
    for (size_t u = vecpContacts.size(); u > 0; --u)
    {
        if (m_vecpTried.size() + m_untried.GetNbNextHeaders() >= ms_uMAX_CONTACTS)
        {
            JxTrace2(nullptr, g_stSipNode<CSipRedirectionSvc>,
                     "CSipRedirectionSvc(%p)::OnPacketReceived-too many contacts, %u ignored", this,
                     static_cast<unsigned>(u));
            return;
        }
        AddContact(*vecpContacts[u - 1]);
    }
}

void CSipRedirectionSvc::AddContact(const CSipHeader& rContact)
{
    const std::unique_ptr<IUri> pUri = CopyWithoutHeaders(*rContact.GetNameAddr().GetUri());
    if (WasTried(*pUri))
    {
        return;
    }
    const int32_t nPriority = GetPriority(rContact);
    unsigned uPlace = 0; // Behind those that are as good.
    for (unsigned u = 0; u < m_untried.GetNbNextHeaders(); ++u)
    {
        const CSipHeader& rUntried = *m_untried.InternalGetNextHeader(u);
        const int32_t nUntried = GetPriority(rUntried);
        if (IsSameTarget(rUntried, *pUri))
        {
            if (nUntried > nPriority)
            {
                return;
            }
            m_untried.RemoveNextHeader(u--);
        }
        else if (nUntried >= nPriority)
        {
            uPlace = u + 1;
        }
    }
    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    pContact->GetNameAddr() = rContact.GetNameAddr();
    pContact->SetParamList(rContact.InternalGetParamList() == nullptr
                               ? nullptr
                               : std::make_unique<CGenParamList>(*rContact.InternalGetParamList()));
    m_untried.InsertNextHeader(uPlace, std::move(pContact));
}

void CSipRedirectionSvc::CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket)
{
    const auto control = GetSipEventControl<ISipClientEventControl>(rReqCtx);
    if (m_pMgr == nullptr)
    {
        control->CallNextClientEvent();
        return;
    }
    m_pMgr->EvRedirected(*this, *control, rPacket);
}

} // namespace JxTech
