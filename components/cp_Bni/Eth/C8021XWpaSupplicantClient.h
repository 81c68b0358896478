#pragma once

#include "Csb/CDaemon.h"
#include "Csb/CVornThread.h"
#include "Eth/I8021XClient.h"

#include <optional>

namespace JxTech
{

// The 802.1X client that "wpa_supplicant" is. It has a thread of its own, for starting and stopping take their time.
class C8021XWpaSupplicantClient final : public I8021XClientCtrl, private CCallOnThread
{
public:
    C8021XWpaSupplicantClient();
    ~C8021XWpaSupplicantClient() override; // Ends the daemon.

    void StartA(I8021XClientMgr* pMgr, const CString& rstrLink, const CString& rstrIdentity,
                const CString& rstrAuthoritiesPath, const CString& rstrCertificatePath) override;
    void StopA() override;

private:
    void Start(const CString& rstrConfiguration);
    void Stop();
    void CompleteStop();
    void CheckDaemon();

    bool OpenControlSocket();
    bool ConnectControlSocket();
    void CloseControlSocket();
    void OnDaemonEvent(std::string_view text);
    void OnEapFailure();

    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    CVornThread m_thread;
    I8021XClientMgr* m_p8021XClientMgr = nullptr; // Null before the first start.
    CString m_strLink;
    std::optional<CDaemon> m_daemon; // From a start, also one that has failed, to the end of the stop.
    int m_nControlSocket = -1;
    CString m_strControlPath; // The name of this end.
    bool m_bStopping = false;
    bool m_bEapStarted = false;
    bool m_bCertificateError = false;
};

} // namespace JxTech
