#include "SipRegistration/CRegistration.h"

#include "SipRegistration/CBasicRegCx.h"

namespace JxTech
{

namespace
{

constexpr const char* apszSTATES[] = {
    "ROOT",        "IDLE",       "PAUSE",      "WAIT",           "REGISTRATION_COMPLEX",
    "REGISTERING", "REGISTERED", "REFRESHING", "REGISTERCANCEL", "TERMINATED"};
constexpr const char* apszEVENTS[] = {
    "REGISTER",    "UNREGISTER",        "REFRESH",           "TERMINATE",         "NETWORK_READY",
    "TIMEOUT",     "BASIC_REG_SUCCESS", "BASIC_REG_FAILURE", "BASIC_REG_REFRESH", "BASIC_REG_TERMINATED",
    "TERM_TIMEOUT"};

// One value for each transport of the gateway.
void SplitByTransport(const CStorage& rStorage, CSipHeader& rContact)
{

    const CSipHeader plain = rContact;
    bool bFirst = true;
    for (const auto& [eTransport, pszName] : CUserLease::ms_aTRANSPORTS)
    {
        if ((rStorage.GetTransports() & eTransport) == 0)
        {
            continue;
        }
        auto pValue = std::make_unique<CSipHeader>(plain);
        pValue->GetNameAddr().GetSipUri()->SetParam("transport", pszName);
        if (const CString strPreference = rStorage.GetRegistrationQValue(eTransport); !strPreference.IsEmpty())
        {
            pValue->SetParam("q", strPreference);
        }

        if (std::exchange(bFirst, false))
        {
            rContact = *pValue;
        }
        else
        {
            rContact.AppendNextHeader(std::move(pValue));
        }
    }
}

} // namespace

const CUserLease::SUserWords CRegistration::ms_stWORDS{
    {{"CRegistration", apszSTATES, apszEVENTS}, "registration", "registering", "registered", "refreshing"},
    "register",
    "registrar"};

CString CRegistration::GetDomainOverride() const
{
    const CString strOverride = m_rStorage.GetRegisterHomeDomainOverride();
    return strOverride.IsEmpty() ? CUserLease::GetDomainOverride() : strOverride;
}

std::unique_ptr<CLeaseCx> CRegistration::OpenContext(CLeaseCx::SAddresses stAddresses)
{
    if (const unsigned uExpiresS = m_rStorage.GetProposedRegistrationExpiresS(); uExpiresS != 0)
    {
        stAddresses.m_contact.SetParam("expires", CString(std::to_string(uExpiresS)));
    }
    if (m_rStorage.IsRegistrationTransportEnable())
    {
        SplitByTransport(m_rStorage, stAddresses.m_contact);
    }

    ILeaseCxMgr& rMgr = *this;
    auto pContext = std::make_unique<CBasicRegCx>(rMgr, m_rStorage, m_strTracePrefix, m_strId, m_stUser.m_strUserName);
    return JxSucceeded(pContext->Initialize(stAddresses)) ? std::move(pContext) : nullptr;
}

// The line was away for a moment, or the name leads to another server by now. Or the server leaves only REGISTER
// unanswered, and should not get many more of them.
void CRegistration::RetryEarly()
{
    if (!m_noEarlyRetry.IsRunning())
    {
        m_noEarlyRetry.Start(ms_uSHORTEST_PERIOD_MS);
        m_poster.Post([this] { Refresh(true, true, 0); });
    }
}

void CRegistration::Publish(EStatus eStatus)
{
    m_pWaiting.reset();
    if (eStatus == EStatus::eUNREACHABLE || eStatus == EStatus::eREJECTED)
    {
        const CFqdn& rNextHop = m_rStorage.IsOutboundProxyEnable() ? m_rStorage.GetOutboundProxyHost() : m_server;
        m_pWaiting = m_rStorage.m_pBindings->Await({rNextHop.GetHost(), rNextHop.GetPort()},
                                                   eStatus == EStatus::eREJECTED, [this] { RetryEarly(); });
    }

    using EPublished = IRegistrationObserver::ERegStatus;
    static_assert(static_cast<EPublished>(EStatus::eINVALID_RESPONSE) == EPublished::eREGSTATUS_INVALID_RESPONSE);

    for (IRegistrationObserver* const pObserver : m_rStorage.GetRegObservers())
    {
        pObserver->EvRegistrationStatus(m_rStorage.GetCallInterfaceId(), m_strId, static_cast<EPublished>(eStatus),
                                        m_server, m_stUser.m_strUserName, m_stUser.m_strFriendlyName);
    }
}

} // namespace JxTech
