#include "Eth/C8021XClientMgr.h"

#include "Daemons/DaemonFiles.h"
#include "Eth/C8021XWpaSupplicantClient.h"
#include "Eth/CEthService.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "Pki/CCertificate.h"
#include "Services/ICertCtrl.h"

#include <algorithm>
#include <utility>

#define EthTrace(level, format, ...) VornDiagnosticTrace(ePACKAGE_NETWORK, level, "CEthService - " format, __VA_ARGS__)

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stNO_VALID_CERTIFICATE{"EapTls8021XNoValidCertificate", 10, eSEV_ERROR};

// By the reason of a result.
constexpr SVornMsgInfo ms_astRESULTS[] = {
    {"EapTls8021XAuthenticationSucceed", 50, eSEV_DEBUG},
    {"EapTls8021XAuthenticationFailed", 30, eSEV_DEBUG},
    {"EapTls8021XServerUnreachable", 40, eSEV_DEBUG},
    {"EapTls8021XNoAuthenticator", 20, eSEV_ERROR},
};

bool WriteTrustedCaFile(const CString& rstrPath, const CVector<CCertificate>& rvecAuthorities)
{
    std::string strText;
    for (const CCertificate& rAuthority : rvecAuthorities)
    {
        CBlob blobPem;
        rAuthority.StorePem(&blobPem);
        strText += blobPem.View();
    }
    return DaemonFiles::Write(rstrPath, strText);
}

} // namespace

void C8021XClientMgr::Start(const CVector<CString>& rvecLinks, const IEthProvision& rProvision)
{
    for (const CString& rstrLink : rvecLinks)
    {
        const bool bEnabled = rProvision.GetLink8021XMode(rstrLink) == IEthProvision::e8021X_MODE_ENABLE;
        m_mapLinks.emplace(rstrLink, S8021XAuthentication{rstrLink, bEnabled, rProvision.GetLinkEapUsername(rstrLink)});
    }
    GetEventDispatcher<CCertificateEventDispatcher>().RegisterListener(this, &m_rService);
    GetEventDispatcher<CHostEventDispatcher>().RegisterListener(this, &m_rService);
    uint32_t uIgnored = 0;
    GetEventDispatcher<CHostEventDispatcher>().GetLastTimeSynchronizationChange(uIgnored, uIgnored,
                                                                                m_bTimeSynchronized);
}

void C8021XClientMgr::StopAll8021XClients(std::function<void()> onStopped)
{
    m_onStopped = std::move(onStopped);
    for (auto& [rstrLink, rst] : m_mapLinks)
    {
        Stop8021XClient(rst);
    }
    CompleteStop();
}

void C8021XClientMgr::CompleteStop()
{
    if (m_onStopped && std::ranges::all_of(m_mapLinks, [](const auto& rLink) {
            return rLink.second.m_e8021XClientState == e8021X_CLIENT_STOPPED;
        }))
    {
        std::exchange(m_onStopped, nullptr)();
    }
}

void C8021XClientMgr::Clear()
{
    GetEventDispatcher<CCertificateEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CHostEventDispatcher>().UnregisterListener(this);
    m_mapLinks.clear();
    m_onStopped = nullptr;
}

C8021XClientMgr::S8021XAuthentication* C8021XClientMgr::Find(const CString& rstrLink)
{
    const auto it = m_mapLinks.find(rstrLink);
    return it == m_mapLinks.end() ? nullptr : &it->second;
}

void C8021XClientMgr::SetLink8021XMode(const CString& rstrLink, IEthProvision::E8021XMode eMode)
{
    const bool bEnabled = eMode == IEthProvision::e8021X_MODE_ENABLE;
    if (S8021XAuthentication* const pst = Find(rstrLink); pst != nullptr && pst->m_bEnabled != bEnabled)
    {
        pst->m_bEnabled = bEnabled;
        bEnabled ? Start8021XClient(*pst) : Stop8021XClient(*pst);
    }
}

void C8021XClientMgr::SetEapTlsCredentials(const CString& rstrLink, const CString& rstrIdentity)
{
    if (S8021XAuthentication* const pst = Find(rstrLink); pst != nullptr && pst->m_strIdentity != rstrIdentity)
    {
        pst->m_strIdentity = rstrIdentity;
        Restart8021XClient(*pst);
    }
}

void C8021XClientMgr::OnCarrierChanged(const CString& rstrLink, bool bCarrier)
{
    S8021XAuthentication* const pst = Find(rstrLink);
    if (pst == nullptr || !pst->m_bEnabled)
    {
        return;
    }
    if (!bCarrier)
    {
        Stop8021XClient(*pst);
    }
    else if (m_bTimeSynchronized)
    {
        Start8021XClient(*pst);
    }
}

void C8021XClientMgr::EvTimeSynchronizationChangedA(uint32_t, uint32_t, bool bSynchronized)
{
    if (!std::exchange(m_bTimeSynchronized, bSynchronized))
    {
        RestartAll8021XClients();
    }
}

void C8021XClientMgr::Start8021XClient(S8021XAuthentication& rst)
{
    if (!m_bTimeSynchronized)
    {
        EthTrace(eTRACE_ERROR, "Time is not synchronized, cannot start 802.1x client on %s.", rst.m_strLink.CStr());
        return;
    }
    if (m_onStopped || !rst.m_bEnabled || !m_rService.IsLinkUp(rst.m_strLink))
    {
        return;
    }
    rst.m_bRestartNeeded = rst.m_e8021XClientState == e8021X_CLIENT_STOPPING;
    if (rst.m_e8021XClientState == e8021X_CLIENT_STOPPED && !StartWithCertificates(rst))
    {
        EthTrace(eTRACE_ERROR, "Failed to start the 802.1x client on Ethernet Link interface %s.",
                 rst.m_strLink.CStr());
        rst.m_eLastResult = eRESULT_NOT_POSSIBLE;
    }
}

bool C8021XClientMgr::StartWithCertificates(S8021XAuthentication& rst)
{
    const char* const pszLink = rst.m_strLink.CStr();
    const auto spCert = QueryCtrl<ICertCtrl>("Cert");
    if (!JX_ASSERT(spCert != nullptr))
    {
        return false;
    }
    CVector<CCertificate> vecAuthorities;
    CVector<CString> vecPaths;
    spCert->GetHostCertificateFileNamesS(vecAuthorities, false, nullptr);
    // A renewed certificate often lies beside the one that has ended.
    spCert->GetHostCertificatePathS(vecPaths, true, ICertCtrl::eUSAGE_EAP, ICertCtrl::uKEY_USAGE_CLIENT_AUTH);
    if (vecPaths.IsEmpty())
    {
        spCert->GetHostCertificatePathS(vecPaths, false, ICertCtrl::eUSAGE_EAP, ICertCtrl::uKEY_USAGE_CLIENT_AUTH);
    }
    if (vecAuthorities.IsEmpty() || vecPaths.IsEmpty())
    {
        EthTrace(eTRACE_DEBUG,
                 "Cannot start the 802.1x client on Ethernet Link interface %s due to missing certificates for EAP-TLS "
                 "uses.",
                 pszLink);
        m_rService.Notify(ms_stNO_VALID_CERTIFICATE, {pszLink});
        return false;
    }
    const CString strAuthorities = DaemonFiles::GetRunPath("trusted_ca.crt");
    if (!WriteTrustedCaFile(strAuthorities, vecAuthorities))
    {
        EthTrace(
            eTRACE_DEBUG,
            "Cannot start the 802.1x client on Ethernet Link interface %s due to an internal error with the trusted "
            "certificate file %s.",
            pszLink, strAuthorities.CStr());
        return false;
    }

    EthTrace(eTRACE_DEBUG, "Start the 802.1x client on Ethernet Link interface %s.", pszLink);
    if (rst.m_p8021XClient == nullptr)
    {
        rst.m_p8021XClient = std::make_unique<C8021XWpaSupplicantClient>();
    }
    rst.m_e8021XClientState = e8021X_CLIENT_STARTING;
    rst.m_p8021XClient->StartA(this, rst.m_strLink, rst.m_strIdentity, strAuthorities, *vecPaths[0]);
    return true;
}

void C8021XClientMgr::Stop8021XClient(S8021XAuthentication& rst)
{
    rst.m_bRestartNeeded = false;
    if (rst.m_e8021XClientState == e8021X_CLIENT_STARTING || rst.m_e8021XClientState == e8021X_CLIENT_STARTED)
    {
        EthTrace(eTRACE_DEBUG, "Stop the 802.1x client on Ethernet Link interface %s.", rst.m_strLink.CStr());
        rst.m_e8021XClientState = e8021X_CLIENT_STOPPING;
        rst.m_p8021XClient->StopA();
    }
}

void C8021XClientMgr::Restart8021XClient(S8021XAuthentication& rst)
{
    Stop8021XClient(rst);
    if (rst.m_bEnabled)
    {
        Start8021XClient(rst);
    }
}

void C8021XClientMgr::RestartAll8021XClients()
{
    for (auto& [rstrLink, rst] : m_mapLinks)
    {
        Restart8021XClient(rst);
    }
}

void C8021XClientMgr::Post(const CString& rstrLink, std::function<void(S8021XAuthentication&)> handler)
{
    m_rService.PostToThread([this, strLink = rstrLink, handler = std::move(handler)] {
        if (S8021XAuthentication* const pst = Find(strLink))
        {
            handler(*pst);
        }
    });
}

void C8021XClientMgr::EvClientStarted(const CString& rstrLink)
{
    Post(rstrLink, [](S8021XAuthentication& rst) {
        if (rst.m_e8021XClientState == e8021X_CLIENT_STARTING) // The order to stop may have crossed this.
        {
            EthTrace(eTRACE_DEBUG, "802.1x client succeeded to start on Ethernet Link interface %s.",
                     rst.m_strLink.CStr());
            rst.m_e8021XClientState = e8021X_CLIENT_STARTED;
            rst.m_eLastResult = eRESULT_NONE;
        }
    });
}

void C8021XClientMgr::EvClientStopped(const CString& rstrLink)
{
    Post(rstrLink, [this](S8021XAuthentication& rst) {
        EthTrace(eTRACE_DEBUG, "802.1x client succeeded to stop on Ethernet Link interface %s.", rst.m_strLink.CStr());
        rst.m_e8021XClientState = e8021X_CLIENT_STOPPED;
        rst.m_eLastResult = eRESULT_NONE;
        if (std::exchange(rst.m_bRestartNeeded, false))
        {
            Start8021XClient(rst);
        }
        CompleteStop();
    });
}

void C8021XClientMgr::EvClientRestartNeeded(const CString& rstrLink)
{
    Post(rstrLink, [this](S8021XAuthentication& rst) {
        EthTrace(eTRACE_DEBUG, "802.1x client needs to be restarted on Ethernet Link interface %s.",
                 rst.m_strLink.CStr());
        Restart8021XClient(rst);
    });
}

void C8021XClientMgr::EvAuthenticationResult(const CString& rstrLink, EResult eResult, EReason eReason)
{
    Post(rstrLink, [this, eResult, eReason](S8021XAuthentication& rst) {
        if (std::exchange(rst.m_eLastResult, eResult) != eRESULT_SUCCESS && eResult == eRESULT_SUCCESS &&
            rst.m_bEnabled)
        {
            // Only now does the switch let anything through: who has asked for an address so far must ask again.
            m_rService.AnnounceLinkState(rst.m_strLink, true, false);
        }
        m_rService.Notify(ms_astRESULTS[eReason], {rst.m_strLink});
    });
}

} // namespace JxTech
