#pragma once

#include "SipCore/CSipContextSvc.h"
#include "SipUserAgent/ISipDiversionSvc.h"

#include <optional>

namespace JxTech
{

// See ISipDiversionSvc. It watches all requests of its context.
class CSipDiversionSvc final : public CSipSharedCoreSvc<ISipDiversionSvc>
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipDiversionSvc;
    using CSipSharedCoreSvc::CSipSharedCoreSvc;

    void SetDiversionReason(const char* pszReason) override;
    void SetCounter(const char* pszCounter) override;

    void OnPacketReceived(ISipRequestContext& rReqCtx, const CSipPacket& rPacket, CSipCoreEventList& rEvents) override;
    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override;

private:
    std::unique_ptr<CSipHeader> m_pRedirectionDiversion; // Of the last redirection. Null: none to take over.
    std::unique_ptr<CSipHeader> m_pInviteDiversion;      // Who has diverted the call before it came here.
    std::optional<CString> m_strReason;
    std::optional<CString> m_strCounter;
    std::optional<CNameAddr> m_divertingAddr; // Whom the last INVITE has called.
};

} // namespace JxTech
