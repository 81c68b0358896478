#include "SipLease/CUserLease.h"

#include "ApaSip/CHardwareInfo.h"
#include "SipBase/SipText.h"

namespace JxTech
{

namespace
{

constexpr char szANY_ADDRESS[] = "0.0.0.0";

CString MakeTracePrefix(const CStorage& rStorage, const CString& rstrId)
{
    CString strPrefix;
    strPrefix.Format(0, "[%s][%s]", rStorage.GetName().CStr(), rstrId.CStr());
    return strPrefix;
}

} // namespace

CUserLease::CUserLease(const SUserWords& rstWords, CStorage& rStorage, const CString& rstrId)
    : CLease(rstWords, MakeTracePrefix(rStorage, rstrId)), m_rStorage(rStorage), m_strId(rstrId),
      m_rstUserWords(rstWords)
{
}

CString CUserLease::Describe() const
{
    CString strText;
    strText.Format(0, "%s %s@%s:%d", m_strTracePrefix.CStr(), m_stUser.m_strUserName.CStr(),
                   m_localAddress.GetHost().CStr(), m_localAddress.GetPort());
    return strText;
}

bool CUserLease::HasNewSettings() const
{
    return m_stUser != m_rStorage.GetRegistrationUser(m_strId) || m_strContactHost != GetContactHost();
}

void CUserLease::ReloadSettings()
{
    m_localAddress = {m_rStorage.GetContactHost(),
                      m_rStorage.IsTls() ? m_rStorage.m_uSecondContactPort : m_rStorage.GetContactPort()};
    m_stUser = m_rStorage.GetRegistrationUser(m_strId);
    m_server = GetServer();
    m_strContactHost = GetContactHost();
}

CString CUserLease::GetContactHost() const
{
    unsigned uLineId = 0;
    CHardwareInfo::Instance()->GetLineIdFromLineName(m_strId, uLineId);
    const CString strDomain = m_rStorage.GetUserAgentDomain(uLineId);
    return strDomain.IsEmpty() ? m_localAddress.GetHost() : strDomain;
}

std::unique_ptr<CLeaseCx> CUserLease::CreateContext()
{
    ReloadSettings();
    CFqdn domain = m_rStorage.GetHomeDomainProxyHost();
    if (const CString strOverride = GetDomainOverride(); !strOverride.IsEmpty())
    {
        domain.SetHost(strOverride);
    }
    if (!CheckSettings(domain))
    {
        return nullptr;
    }

    const auto& [rstrUser, rstrName] = m_stUser;
    CLeaseCx::SAddresses stAddresses;
    stAddresses.m_requestUri.Set(m_server.GetHost(), m_server.GetPort(), {});
    stAddresses.m_to.SetSipUri(domain.GetHost(), domain.GetPort(), rstrUser, CSipUri::eNOT_SECURE, rstrName);
    stAddresses.m_from = stAddresses.m_to;
    const CFqdn contact = ToContactHost(m_strContactHost, m_localAddress.GetPort());
    stAddresses.m_contact.GetNameAddr().SetSipUri(contact.GetHost(), contact.GetPort(), rstrUser, CSipUri::eNOT_SECURE,
                                                  rstrName);

    std::unique_ptr<CLeaseCx> pContext = OpenContext(std::move(stAddresses));
    if (!pContext)
    {
        ReportFailure({SLeaseFailure::eSEND_FAILED});
    }
    return pContext;
}

bool CUserLease::CheckSettings(const CFqdn& rDomain)
{
    const struct
    {
        bool m_bWrong;
        const char* m_pszReason;
    } astChecks[] = {
        {m_stUser.m_strUserName.IsEmpty(), "the username is empty"},
        {m_strContactHost.IsEmpty(), "the contact host is empty"},
        {m_strContactHost == szANY_ADDRESS, "the contact host is set to '0.0.0.0'"},
        {m_server.IsEmpty(), "the %s FQDN is empty"},
        {m_server.GetHost() == szANY_ADDRESS, "the %s FQDN is '0.0.0.0'"},
        {rDomain.IsEmpty(), "the domain FQDN is empty"},
        {rDomain.GetHost() == szANY_ADDRESS, "the domain FQDN is '0.0.0.0'"},
        {m_localAddress.GetHost() == szANY_ADDRESS, "the local IP address is '0.0.0.0'"},
    };
    for (const auto& [bWrong, pszReason] : astChecks)
    {
        if (bWrong)
        {
            Complain(EStatus::eCONFIG_ERROR, pszReason, m_rstUserWords.m_pszServer);
            return false;
        }
    }
    return true;
}

void CUserLease::ReportFailure(SLeaseFailure stFailure)
{
    switch (stFailure.m_eReason)
    {
    case SLeaseFailure::eSEND_FAILED:
        return Complain(EStatus::eSEND_FAILED, "the %s cannot be sent", m_rstUserWords.m_pszVerb);
    case SLeaseFailure::eREJECTED:
        return Complain(EStatus::eREJECTED, "the server reject", "");
    case SLeaseFailure::eAUTH_FAILED:
        return Complain(EStatus::eAUTH_FAILED, "of authentication failure", "");
    case SLeaseFailure::eUNREACHABLE:
        return Complain(EStatus::eUNREACHABLE, "the %s is unreachable", m_rstUserWords.m_pszServer);
    case SLeaseFailure::eINVALID_RESPONSE:
        return Complain(EStatus::eINVALID_RESPONSE, "the response is invalid", "");
    case SLeaseFailure::eSERVER_TERMINATED:
        return Complain(EStatus::eRELEASED, "of unknown error", "");
    }
}

void CUserLease::Complain(EStatus eStatus, const char* pszReason, const char* pszWord)
{
    CString strReason;
    strReason.Format(0, pszReason, pszWord);
    LeaseTrace(eTRACE_ERROR, "cannot %s because %s.", m_rstUserWords.m_pszVerb, strReason.CStr());
    Publish(eStatus);
}

} // namespace JxTech
