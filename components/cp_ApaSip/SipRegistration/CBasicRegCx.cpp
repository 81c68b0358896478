#include "SipRegistration/CBasicRegCx.h"

#include "SipBase/SipText.h"
#include "SipCore/SipCoreResults.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

constexpr const char* apszCX_STATES[] = {"ROOT", "IDLE", "REGISTERING", "REGISTERED", "UNREGISTERING", "TERMINATED"};
constexpr const char* apszCX_EVENTS[] = {"REGISTER", "TERMINATE", "SUCCESS", "FAILURE", "EXPIRING", "EXPIRED"};
constexpr CTracedStateMachine::SNames stNAMES{"CBasicRegCx", apszCX_STATES, apszCX_EVENTS};

} // namespace

CBasicRegCx::CBasicRegCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const CString& rstrTracePrefix, const CString& rstrId,
                         const CString& rstrUser)
    : CLeaseCx(rMgr, rStorage, stNAMES, {rstrTracePrefix, "reg-ID=" + rstrId, rstrId, rstrUser})
{
}

JxResult CBasicRegCx::Initialize(const SAddresses& rstAddresses)
{
    m_contact = rstAddresses.m_contact;
    m_strRegistrar = rstAddresses.m_requestUri.GetHostPort().GetHost();
    if (const JxResult res = Open(
            rstAddresses,
            {{CLSID_CSipRegistrationSvc, "registration service"}, {CLSID_CSipUserAgentSvc, "useragent service"}}, true);
        JxFailed(res))
    {
        return res;
    }

    const auto registration = GetSvc<ISipRegistrationSvc>();
    registration->SetManager(this);
    registration->SetExpiringThreshold(m_pStorage->GetReRegistrationTimeS(), ISipRegistrationSvc::eFIXED_THRESHOLD);
    registration->SetDefaultExpiration(m_pStorage->GetDefaultRegistrationExpiresS());
    registration->SetLooseContactMatching(m_pStorage->GetRegistrationContactMatching() !=
                                          ERegistrationContactMatching::eSTRICT);

    const CString& rstrHost = m_contact.GetNameAddr().GetSipUri()->GetHostPort().GetHost();
    std::weak_ptr<void>& rpBinding = m_pStorage->m_mapBindings[m_stIdentity.m_strUser + "@" + rstrHost];
    m_pBinding = rpBinding.lock();
    if (!m_pBinding)
    {
        rpBinding = m_pBinding = std::make_shared<char>();
    }
    return resS_OK;
}

bool CBasicRegCx::IsLastHolder()
{
    const bool bLast = m_pBinding.use_count() == 1;
    m_pBinding.reset();
    return bLast;
}

std::optional<SLeaseFailure::EReason> CBasicRegCx::Send(int nState)
{
    const auto pfnSend = nState == eSTATE_RELEASING ? &ISipRegistrationSvc::Remove : &ISipRegistrationSvc::Add;
    CEComPtr<ISipClientTransaction> transaction;
    const JxResult res = std::invoke(pfnSend, *GetSvc<ISipRegistrationSvc>(), std::make_unique<CSipHeader>(m_contact),
                                     nullptr, CreateExtraHeaders(true, false, false, true), nullptr, transaction);
    if (JxSucceeded(res))
    {
        return std::nullopt;
    }
    return res == resFE_SIPCORE_PACKET_UPDATE_FAILED ? SLeaseFailure::eUNREACHABLE : SLeaseFailure::eSEND_FAILED;
}

void CBasicRegCx::EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                                 CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres)
{
    if (!IsAnIpAddress(m_strRegistrar))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "%s Domain %s is resolved to %s:%d",
                            m_strTracePrefix.CStr(), m_strRegistrar.CStr(),
                            rPacket.GetPeerAddr().GetAddress(true).CStr(), rPacket.GetPeerAddr().GetPort());
    }
    CLeaseCx::EvPacketToSend(pSvc, pOpaque, pReqCtx, rPacket, rbAsynchronous, rres);
}

} // namespace JxTech
