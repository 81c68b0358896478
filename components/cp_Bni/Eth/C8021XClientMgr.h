#pragma once

#include "Eth/I8021XClient.h"
#include "Eth/IEthProvision.h"
#include "Events/ICertificateEvents.h"
#include "Events/IHostEvents.h"

#include <functional>
#include <map>
#include <memory>

namespace JxTech
{

class CEthService;

// Runs an 802.1X client on each physical link that is to have one, as long as the link has a carrier. A client needs
// certificates, and a clock that is set to judge them by. It lives on the thread of its service.
class C8021XClientMgr final : private I8021XClientMgr, private ICertificateEvents, private IHostEvents
{
public:
    explicit C8021XClientMgr(CEthService& rService) : m_rService(rService) {}

    void Start(const CVector<CString>& rvecLinks, const IEthProvision& rProvision);
    void StopAll8021XClients(std::function<void()> onStopped); // It may be called at once.
    void Clear();                                              // Ends what is left, and tells nobody.

    void SetLink8021XMode(const CString& rstrLink, IEthProvision::E8021XMode eMode);
    void SetEapTlsCredentials(const CString& rstrLink, const CString& rstrIdentity);
    void OnCarrierChanged(const CString& rstrLink, bool bCarrier);

private:
    enum EClientState
    {
        e8021X_CLIENT_STARTING,
        e8021X_CLIENT_STARTED,
        e8021X_CLIENT_STOPPING,
        e8021X_CLIENT_STOPPED
    };

    struct S8021XAuthentication
    {
        CString m_strLink;
        bool m_bEnabled;
        CString m_strIdentity;
        EClientState m_e8021XClientState = e8021X_CLIENT_STOPPED;
        EResult m_eLastResult = eRESULT_NONE;
        bool m_bRestartNeeded = false; // As soon as it has stopped.
        std::unique_ptr<I8021XClientCtrl> m_p8021XClient = nullptr;
    };

    S8021XAuthentication* Find(const CString& rstrLink);
    void Start8021XClient(S8021XAuthentication& rst);
    bool StartWithCertificates(S8021XAuthentication& rst);
    void Stop8021XClient(S8021XAuthentication& rst);
    void Restart8021XClient(S8021XAuthentication& rst); // Or start it, if it is to run.
    void RestartAll8021XClients();
    void CompleteStop();

    // These carry what a client says to the service's thread.
    void EvClientStarted(const CString& rstrLink) override;
    void EvClientStopped(const CString& rstrLink) override;
    void EvClientRestartNeeded(const CString& rstrLink) override;
    void EvAuthenticationResult(const CString& rstrLink, EResult eResult, EReason eReason) override;
    void Post(const CString& rstrLink, std::function<void(S8021XAuthentication&)> handler);

    void EvCertificateChangedA(const CString&, ECertificateType) override { RestartAll8021XClients(); }
    void EvCertificateDeletedA(const CString&, ECertificateType) override { RestartAll8021XClients(); }
    void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) override;

    CEthService& m_rService;
    std::map<CString, S8021XAuthentication> m_mapLinks;
    bool m_bTimeSynchronized = false;
    std::function<void()> m_onStopped; // While the service stops.
};

} // namespace JxTech
