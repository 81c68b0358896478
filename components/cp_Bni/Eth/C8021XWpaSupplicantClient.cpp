#include "Eth/C8021XWpaSupplicantClient.h"

#include "Daemons/CNetworkDaemon.h"
#include "Daemons/DaemonFiles.h"
#include "Kernel/CTimer.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <cstdio>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>
#include <utility>

#define SupplicantTrace(level, format, ...)                                                                            \
    VornDiagnosticTrace(ePACKAGE_NETWORK, level, "C8021XWpaSupplicantClient - " format __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

using namespace DaemonFiles;

namespace
{

constexpr char szPROGRAM[] = "wpa_supplicant";

enum ETimer : unsigned
{
    eTIMER_CHECK,
    eTIMER_STOP
};
constexpr uint32_t uWATCHDOG_MS = 30000;
constexpr uint64_t uCHECK_PERIOD_MS = 15000;
constexpr uint64_t uSTOP_TIMEOUT_MS = 10000;
constexpr unsigned uCONNECT_TIMEOUT_MS = 5000;
constexpr unsigned uCONNECT_POLL_MS = 20;
constexpr size_t uMAX_EVENT_SIZE = 256;

// Between plain quotes the daemon takes a backslash as it stands; behind a P it is an escape.
CString AsSetting(const CString& rstrValue)
{
    return (rstrValue.View().find_first_of("\"\\") == std::string_view::npos ? "" : "P") + Quote(rstrValue);
}

CString BuildConfiguration(const CString& rstrIdentity, const CString& rstrAuthorities, const CString& rstrCertificate)
{
    const CString strCertificate = AsSetting(Rooted(rstrCertificate));
    CString strText;
    strText.Format(0,
                   "ctrl_interface=%s\n\rctrl_interface_group=root\n\rap_scan=0\n\rnetwork={\n\r"
                   "    key_mgmt=IEEE8021X\n\r    eap=TLS\n\r    identity=%s\n\r    eapol_flags=0\n\r"
                   "    ca_cert=%s\n\r    client_cert=%s\n\r    private_key=%s\n\r}\n\r",
                   Rooted(GetRunPath("")).CStr(), AsSetting(rstrIdentity).CStr(),
                   AsSetting(Rooted(rstrAuthorities)).CStr(), strCertificate.CStr(), strCertificate.CStr());
    return strText;
}

// False when the path is too long.
bool MakeAddress(const CString& rstrPath, sockaddr_un& rAddress)
{
    rAddress = {AF_UNIX, {}};
    return Rooted(rstrPath).View().copy(rAddress.sun_path, sizeof rAddress.sun_path) < sizeof rAddress.sun_path;
}

} // namespace

C8021XWpaSupplicantClient::C8021XWpaSupplicantClient()
{
    if (JX_ASSERT(JxSucceeded(m_thread.Activate("C8021XWpaSupplicantClient", uWATCHDOG_MS))) &&
        JX_ASSERT(JxSucceeded(Activate(CEComPtr<IEComUnknown>::Attach(m_thread.GetIEComUnknown()).Get()))))
    {
        m_pITimerService->StartTimer(this, eTIMER_CHECK, uCHECK_PERIOD_MS, nullptr, ITimerService::eAFTER_SERVICE);
    }
}

C8021XWpaSupplicantClient::~C8021XWpaSupplicantClient()
{
    OnThread([this] {
        if (m_pITimerService != nullptr)
        {
            m_pITimerService->DropAllTimers(this);
        }
        CloseControlSocket();
        if (m_daemon && m_daemon->IsAlive())
        {
            m_daemon->Stop();
            SupplicantTrace(eTRACE_DEBUG, "Daemon stopped.");
        }
    });
    ReleaseInterfaces(); // The thread ends when nobody holds it.
}

void C8021XWpaSupplicantClient::StartA(I8021XClientMgr* pMgr, const CString& rstrLink, const CString& rstrIdentity,
                                       const CString& rstrAuthoritiesPath, const CString& rstrCertificatePath)
{
    if (JX_ASSERT(pMgr != nullptr))
    {
        PostToThread([this, pMgr, strLink = rstrLink,
                      strConfiguration = BuildConfiguration(rstrIdentity, rstrAuthoritiesPath, rstrCertificatePath)] {
            m_p8021XClientMgr = pMgr;
            m_strLink = strLink;
            Start(strConfiguration);
        });
    }
}

void C8021XWpaSupplicantClient::StopA()
{
    PostToThread([this] { Stop(); });
}

// A start that fails leaves a daemon that is not alive, and the next check asks for another.
void C8021XWpaSupplicantClient::Start(const CString& rstrConfiguration)
{
    SupplicantTrace(eTRACE_INFO, "Starting daemon.");
    m_bStopping = m_bEapStarted = m_bCertificateError = false;
    const CString strPath = GetRunPath("wpa_supplicant_" + m_strLink + ".conf");
    const CVector<CString> vecArguments = {"-D", "wired", "-i", m_strLink, "-c", Rooted(strPath)};
    printf("(%s) (%s)\n", m_strLink.CStr(), strPath.CStr());
    EndLeftoverDaemon(szPROGRAM, vecArguments);

    m_daemon.emplace(szPROGRAM, GetProgramPath());
    if (!Write(strPath, rstrConfiguration))
    {
        SupplicantTrace(eTRACE_ERROR, "Unable to create parameter file.");
        SupplicantTrace(eTRACE_ERROR, "Failed to create the config file.");
    }
    else if (JxFailed(m_daemon->Start(vecArguments)))
    {
        SupplicantTrace(eTRACE_ERROR, "Failed to start the wpa_supplicant daemon.");
    }
    else if (!OpenControlSocket() || !ConnectControlSocket())
    {
        SupplicantTrace(eTRACE_ERROR, "Failed to attach to the wpa_supplicant daemon.");
        CloseControlSocket();
        m_daemon->Stop();
    }
    else
    {
        SupplicantTrace(eTRACE_DEBUG, "Daemon started.");
        m_p8021XClientMgr->EvClientStarted(m_strLink);
    }
}

void C8021XWpaSupplicantClient::Stop()
{
    SupplicantTrace(eTRACE_DEBUG, "Stopping daemon.");
    m_bStopping = true;
    if (!m_daemon || !m_daemon->IsAlive())
    {
        CompleteStop();
        return;
    }
    m_daemon->Stop();
    // In case its last words are lost.
    m_pITimerService->StartTimer(this, eTIMER_STOP, uSTOP_TIMEOUT_MS, nullptr, ITimerService::eONCE);
}

void C8021XWpaSupplicantClient::CompleteStop()
{
    StopTimer(eTIMER_STOP);
    CloseControlSocket();
    m_daemon.reset();
    if (m_p8021XClientMgr != nullptr)
    {
        m_p8021XClientMgr->EvClientStopped(m_strLink);
    }
}

void C8021XWpaSupplicantClient::CheckDaemon()
{
    if (!m_bStopping && m_daemon && !m_daemon->IsAlive())
    {
        puts("wpa_supplicant daemon dead");
        SupplicantTrace(eTRACE_ERROR, "The daemon is no more alive. Restarting the client.");
        m_p8021XClientMgr->EvClientRestartNeeded(m_strLink);
    }
}

void C8021XWpaSupplicantClient::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (!bStopped)
    {
        uTimer == eTIMER_CHECK ? CheckDaemon() : CompleteStop();
    }
}

bool C8021XWpaSupplicantClient::OpenControlSocket()
{
    m_strControlPath.Format(0, "/tmp/wpa_ctrl_%d", m_daemon->GetProcessId());
    m_nControlSocket = socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    sockaddr_un own;
    if (!JX_ASSERT(m_nControlSocket >= 0 && MakeAddress(m_strControlPath, own)))
    {
        return false;
    }
    if (JxFailed(m_pISocketService->RegisterSocket(m_nControlSocket, this, nullptr)))
    {
        SupplicantTrace(eTRACE_ERROR, "Unable to register destination socket");
        return false;
    }
    if (Exists(m_strControlPath))
    {
        SupplicantTrace(eTRACE_WARNING, "Socket already exist, trying to replace it.");
        Remove(m_strControlPath);
    }
    return JX_ASSERT(bind(m_nControlSocket, reinterpret_cast<sockaddr*>(&own), sizeof own) == 0);
}

bool C8021XWpaSupplicantClient::ConnectControlSocket()
{
    sockaddr_un daemon;
    if (!MakeAddress(GetRunPath(m_strLink), daemon))
    {
        SupplicantTrace(eTRACE_ERROR, "Unable to setup destination socket");
        return false;
    }
    // The daemon makes its end a moment after its start.
    for (unsigned uWaitedMs = 0; connect(m_nControlSocket, reinterpret_cast<sockaddr*>(&daemon), sizeof daemon) != 0;
         uWaitedMs += uCONNECT_POLL_MS)
    {
        if (uWaitedMs >= uCONNECT_TIMEOUT_MS || !m_daemon->IsAlive())
        {
            SupplicantTrace(eTRACE_ERROR, "Unable to connect destination socket");
            return false;
        }
        CTimer::ms_semWait.Wait(uCONNECT_POLL_MS);
    }
    if (JxFailed(m_pISocketService->EnableEventsDetection(m_nControlSocket, eSOCKET_READABLE)))
    {
        SupplicantTrace(eTRACE_ERROR, "Unable to enable events detection.");
        return false;
    }
    constexpr std::string_view attach = "ATTACH";
    return send(m_nControlSocket, attach.data(), attach.size(), 0) > 0;
}

void C8021XWpaSupplicantClient::CloseControlSocket()
{
    if (m_nControlSocket >= 0)
    {
        m_pISocketService->UnregisterSocket(m_nControlSocket, nullptr);
        close(std::exchange(m_nControlSocket, -1));
        Remove(m_strControlPath);
    }
}

void C8021XWpaSupplicantClient::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    m_pISocketService->EnableEventsDetection(m_nControlSocket, eSOCKET_READABLE); // The event may close it.
    char acText[uMAX_EVENT_SIZE];
    if (const ssize_t nSize = recv(m_nControlSocket, acText, sizeof acText, 0); nSize > 0)
    {
        VornDiagnosticTrace(ePACKAGE_NETWORK, eTRACE_DEBUG, "Message from wpa_supplicant (%.*s)",
                            static_cast<int>(nSize), acText);
        OnDaemonEvent({acText, static_cast<size_t>(nSize)});
    }
}

void C8021XWpaSupplicantClient::OnDaemonEvent(std::string_view text)
{
    const auto has = [&](std::string_view words) { return text.find(words) != text.npos; };
    if (has("CTRL-EVENT-EAP-STARTED "))
    {
        SupplicantTrace(eTRACE_INFO, "The unit is connected to a 802.1X Enabled switch on %s", m_strLink.CStr());
        m_bEapStarted = true;
        m_bCertificateError = false;
    }
    else if (has("CTRL-EVENT-EAP-TLS-CERT-ERROR ") || has("CTRL-REQ-PASSPHRASE"))
    {
        SupplicantTrace(eTRACE_ERROR, "Received certificate error from daemon on %s.", m_strLink.CStr());
        m_bCertificateError = true;
        m_p8021XClientMgr->EvAuthenticationResult(m_strLink, I8021XClientMgr::eRESULT_FAILURE,
                                                  I8021XClientMgr::eEAPTLS_CERTIFICATE_ERROR);
    }
    else if (has("CTRL-EVENT-EAP-SUCCESS "))
    {
        SupplicantTrace(eTRACE_INFO, "Received authentication success from daemon on %s.", m_strLink.CStr());
        m_p8021XClientMgr->EvAuthenticationResult(m_strLink, I8021XClientMgr::eRESULT_SUCCESS,
                                                  I8021XClientMgr::eEAPTLS_NONE);
    }
    else if (has("CTRL-EVENT-EAP-FAILURE "))
    {
        OnEapFailure();
    }
    else if (has("CTRL-EVENT-TERMINATING ") && m_bStopping)
    {
        SupplicantTrace(eTRACE_INFO, "Daemon shutdown successfully completed on %s.", m_strLink.CStr());
        CompleteStop();
    }
}

void C8021XWpaSupplicantClient::OnEapFailure()
{
    if (!m_bEapStarted)
    {
        SupplicantTrace(eTRACE_ERROR, "Unit does not appear to be connected in a 802.1X Enabled switch on %s.",
                        m_strLink.CStr());
        m_p8021XClientMgr->EvAuthenticationResult(m_strLink, I8021XClientMgr::eRESULT_NOT_POSSIBLE,
                                                  I8021XClientMgr::eEAPTLS_NO_AUTHENTICATOR);
    }
    else if (!m_bCertificateError) // That has been told.
    {
        SupplicantTrace(eTRACE_ERROR, "Authentication server appears to be down on %s.", m_strLink.CStr());
        m_p8021XClientMgr->EvAuthenticationResult(m_strLink, I8021XClientMgr::eRESULT_FAILURE,
                                                  I8021XClientMgr::eEAPTLS_SERVER_UNREACHABLE);
    }
}

} // namespace JxTech
