#include "SipUserAgent/CSipDiversionSvc.h"

namespace JxTech
{

void CSipDiversionSvc::SetDiversionReason(const char* pszReason)
{
    m_strReason = pszReason == nullptr ? std::nullopt : std::optional<CString>(pszReason);
}

void CSipDiversionSvc::SetCounter(const char* pszCounter)
{
    m_strCounter = pszCounter == nullptr ? std::nullopt : std::optional<CString>(pszCounter);
}

void CSipDiversionSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList&)
{
    const CSipHeader* const pDiversion = rPacket.GetHeaderList().Get(eHDR_DIVERSION);
    if (rPacket.IsResponse())
    {
        const ESipStatusClass eClass = rPacket.GetStatusLine()->GetClass();
        if (eClass == eSIP_STATUS_CLASS_REDIRECTION && pDiversion != nullptr)
        {
            m_pRedirectionDiversion = std::make_unique<CSipHeader>(*pDiversion);
        }
        else if (eClass == eSIP_STATUS_CLASS_SUCCESS)
        {
            m_pRedirectionDiversion.reset();
        }
        return;
    }
    if (rPacket.GetMethod() != eSIP_METHOD_INVITE)
    {
        return;
    }
    if (const CSipUri* const pCalled = rPacket.GetRequestLine()->InternalGetSipUri())
    {
        m_divertingAddr.emplace().SetSipUri(pCalled->GetHostPort().GetHost(), pCalled->GetHostPort().GetPort(),
                                            pCalled->GetUser());
    }
    if (m_pInviteDiversion == nullptr && pDiversion != nullptr)
    {
        m_pInviteDiversion = std::make_unique<CSipHeader>(*pDiversion);
    }
}

JxResult CSipDiversionSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    CHeaderList& rHeaders = rPacket.GetHeaderList();
    if (rPacket.IsRequest())
    {
        const bool bRedirected = m_pRedirectionDiversion != nullptr && rPacket.GetMethod() == eSIP_METHOD_INVITE;
        return bRedirected ? rHeaders.ReplaceHeaderTypeWith(std::make_unique<CSipHeader>(*m_pRedirectionDiversion))
                           : resS_OK;
    }
    if (rPacket.GetStatusLine()->GetClass() != eSIP_STATUS_CLASS_REDIRECTION || !m_strReason || !m_divertingAddr)
    {
        return resS_OK;
    }

    auto pDiversion = std::make_unique<CSipHeader>(eHDR_DIVERSION);
    pDiversion->GetNameAddr() = *m_divertingAddr;
    pDiversion->SetParam("reason", *m_strReason);
    if (m_strCounter)
    {
        pDiversion->SetParam("counter", *m_strCounter);
    }
    if (m_pInviteDiversion != nullptr)
    {
        pDiversion->AppendNextHeader(std::make_unique<CSipHeader>(*m_pInviteDiversion));
    }
    return rHeaders.Insert(std::move(pDiversion));
}

} // namespace JxTech
