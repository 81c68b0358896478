#include "SipUserAgent/CSipDiversionSvc.h"

namespace JxTech
{

void CSipDiversionSvc::SetDiversionReason(const char* pszReason)
{
    m_strReason = pszReason == nullptr ? std::nullopt : std::optional<CString>(pszReason);
}

void CSipDiversionSvc::OnPacketReceived(ISipRequestContext&, const CSipPacket& rPacket, CSipCoreEventList&)
{
    if (rPacket.IsResponse())
    {
        const ESipStatusClass eClass = rPacket.GetStatusLine()->GetClass();
        const CSipHeader* const pDiversion = rPacket.GetHeaderList().Get(eHDR_DIVERSION);
        if (eClass == eSIP_STATUS_CLASS_REDIRECTION && pDiversion != nullptr)
        {
            m_pReceivedDiversion = std::make_unique<CSipHeader>(*pDiversion);
        }
        else if (eClass == eSIP_STATUS_CLASS_SUCCESS)
        {
            m_pReceivedDiversion.reset();
        }
        return;
    }
    const IUri* const pCalled = rPacket.GetRequestLine()->GetRequestUri();
    if (rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_INVITE && pCalled != nullptr &&
        (pCalled->GetUriType() == IUri::eSIP || pCalled->GetUriType() == IUri::eSIPS))
    {
        const CSipUri& rCalled = static_cast<const CSipUri&>(*pCalled);
        m_divertingAddr.emplace().SetSipUri(rCalled.GetHostPort().GetHost(), rCalled.GetHostPort().GetPort(),
                                            rCalled.GetUser());
    }
}

JxResult CSipDiversionSvc::UpdatePacket(ISipRequestContext&, CSipPacket& rPacket)
{
    if (rPacket.IsRequest())
    {
        const bool bRedirected =
            m_pReceivedDiversion != nullptr && rPacket.GetRequestLine()->GetMethod() == eSIP_METHOD_INVITE;
        return bRedirected ? rPacket.GetHeaderList().Insert(std::make_unique<CSipHeader>(*m_pReceivedDiversion))
                           : resS_OK;
    }
    if (rPacket.GetStatusLine()->GetClass() != eSIP_STATUS_CLASS_REDIRECTION || !m_strReason || !m_divertingAddr)
    {
        return resS_OK;
    }
    auto pDiversion = std::make_unique<CSipHeader>(eHDR_DIVERSION);
    pDiversion->GetNameAddr() = *m_divertingAddr;
    const JxResult res = pDiversion->SetParam("reason", *m_strReason);
    return JxFailed(res) ? res : rPacket.GetHeaderList().Insert(std::move(pDiversion));
}

} // namespace JxTech
