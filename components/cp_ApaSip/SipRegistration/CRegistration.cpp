/*
 * Keeps a user's registration as a lease and lets news of the registrars decide when it is
 * renewed. OpenContext prepares the contact and creates the CBasicRegCx that talks to the
 * registrar. OnNews weighs what the server chooser reports against the status that Publish last
 * stored, and posts a refresh if it matters. The phone entry made in the constructor connects all
 * of this with the chooser.
 */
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

    // Copied first, because the loop overwrites rContact with its first value. If no transport is
    // enabled, the contact stays as it was.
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
        // Without a configured preference the value carries no q parameter.
        if (const CString strPreference = rStorage.GetRegistrationQValue(eTransport); !strPreference.IsEmpty())
        {
            pValue->SetParam("q", strPreference);
        }

        // The first value replaces the original and later ones are chained to it. With two
        // transports enabled the header ends up with two values, not three.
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

CRegistration::CRegistration(CStorage& rStorage, const CString& rstrId)
    : CUserLease(ms_stWORDS, rStorage, rstrId),
      m_rstPhone(rStorage.m_pServerChooser->AddPhone([this](CServerChooser::ENews eNews) { OnNews(eNews); }))
{
}

CRegistration::~CRegistration()
{
    // The chooser's callback refers to this object, so the entry must not outlive it.
    m_rStorage.m_pServerChooser->RemovePhone(m_rstPhone);
}

CString CRegistration::GetDomainOverride() const
{
    const CString strOverride = m_rStorage.GetRegisterHomeDomainOverride();
    // The domain set for registration goes first; if it is empty, the general override applies.
    return strOverride.IsEmpty() ? CUserLease::GetDomainOverride() : strOverride;
}

std::unique_ptr<CLeaseCx> CRegistration::OpenContext(CLeaseCx::SAddresses stAddresses)
{
    if (const unsigned uExpiresS = m_rStorage.GetProposedRegistrationExpiresS(); uExpiresS != 0)
    {
        // Set before the split, so that the value for each transport inherits it. Zero leaves the
        // parameter out.
        stAddresses.m_contact.SetParam("expires", CString(std::to_string(uExpiresS)));
    }
    if (m_rStorage.IsRegistrationTransportEnable())
    {
        SplitByTransport(m_rStorage, stAddresses.m_contact);
    }

    // Filled in before the context is created, as the context works with this same entry.
    m_rstPhone.m_strUser = m_stUser.m_strUserName;
    m_rstPhone.m_strContactHost = stAddresses.m_contact.GetNameAddr().GetSipUri()->GetHostPort().GetHost();

    ILeaseCxMgr& rMgr = *this;
    auto pContext = std::make_unique<CBasicRegCx>(rMgr, m_rStorage, m_strTracePrefix, m_strId, m_rstPhone);
    // A context that fails to initialize is destroyed here, and the caller gets null.
    return JxSucceeded(pContext->Initialize(stAddresses)) ? std::move(pContext) : nullptr;
}

// Works in three steps: drop news that cannot move this line, put off what a granted line should
// not act on yet, then decide by status whether to refresh.
void CRegistration::OnNews(CServerChooser::ENews eNews)
{
    // Over TLS it goes where the connection goes, and a locked one stays with its server.
    if ((m_rStorage.IsTls() && eNews == CServerChooser::eIN_TROUBLE) ||
        (m_rStorage.IsLockDnsSrvRecordPerCallEnable() && m_eStatus == EStatus::eGRANTED &&
         eNews != CServerChooser::eFORGOTTEN))
    {
        return;
    }
    // A line that serves only as long as it is registered does not give that up for nothing.
    if (m_eStatus == EStatus::eGRANTED && !m_rStorage.IsUnregisteredUsable())
    {
        if (eNews == CServerChooser::eLEFT || eNews == CServerChooser::eIN_TROUBLE)
        {
            // The wish to leave is only remembered here, while trouble is dropped altogether.
            m_bLeaves |= eNews == CServerChooser::eLEFT;
            return;
        }
        // An answer redeems the remembered wish once. If eLEFT came while granted, the next
        // eANSWERED is treated as eLEFT and leads to a refresh elsewhere; without that wish it
        // stays eANSWERED and is ignored below.
        eNews = eNews == CServerChooser::eANSWERED && std::exchange(m_bLeaves, false) ? CServerChooser::eLEFT : eNews;
    }
    // A wrong password is not a matter of news: with it one is soon shut out.
    const bool bForbidden = eNews == CServerChooser::eFORGOTTEN || eNews == CServerChooser::eUNKNOWN;
    // A granted line heeds everything but an answer, an unreachable one heeds an answer,
    // eFORGOTTEN and eUNKNOWN, and a rejected one only the last two. In any other status news
    // changes nothing.
    const bool bHeeds = m_eStatus == EStatus::eGRANTED       ? eNews != CServerChooser::eANSWERED
                        : m_eStatus == EStatus::eUNREACHABLE ? bForbidden || eNews == CServerChooser::eANSWERED
                                                             : bForbidden && m_eStatus == EStatus::eREJECTED;
    if (bHeeds)
    {
        const bool bElsewhere = eNews == CServerChooser::eLEFT || eNews == CServerChooser::eUNKNOWN;
        // Posted rather than called, so that the refresh does not run inside the chooser's
        // callback.
        m_poster.Post([=, this] { EvLeaseRefreshNeeded(bElsewhere ? eELSEWHERE : eIN_DOUBT); });
    }
}

void CRegistration::Publish(EStatus eStatus)
{
    // Stored before anyone is told, as OnNews judges later news by it.
    m_eStatus = eStatus;
    // A new grant drops a remembered wish to leave; other statuses keep it.
    m_bLeaves &= eStatus != EStatus::eGRANTED;
    // A release that is only a step towards registering again keeps the phone's place with the
    // chooser.
    if (eStatus == EStatus::eRELEASED && !IsWanted())
    {
        m_rStorage.m_pServerChooser->Leave(m_rstPhone);
    }

    using EPublished = IRegistrationObserver::ERegStatus;
    // The cast below needs both enumerations to number their values alike. A value inserted before
    // this one on one side only stops the build.
    static_assert(static_cast<EPublished>(EStatus::eINVALID_RESPONSE) == EPublished::eREGSTATUS_INVALID_RESPONSE);

    for (IRegistrationObserver* const pObserver : m_rStorage.GetRegObservers())
    {
        pObserver->EvRegistrationStatus(m_rStorage.GetCallInterfaceId(), m_strId, static_cast<EPublished>(eStatus),
                                        m_server, m_stUser.m_strUserName, m_stUser.m_strFriendlyName);
    }
}

} // namespace JxTech
