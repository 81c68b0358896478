#include "Daemons/CDhcpClient.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Daemons/DaemonFiles.h"
#include "Kernel/CTimer.h"

#include <csignal>

namespace JxTech
{

using namespace DaemonFiles;

namespace
{

constexpr unsigned uRELEASE_WAIT_MS = 2000;
constexpr unsigned uRELEASE_POLL_MS = 100;

CString BuildClientIdentifier(CDhcpClient::EIdentifier eIdentifier, std::string_view mac)
{
    if (eIdentifier == CDhcpClient::eIDENTIFIER_MAC_ASCII)
    {
        return Quote(mac);
    }
    CString strBytes = "01"; // Ethernet.
    for (size_t u = 0; u < mac.size(); u += 2)
    {
        strBytes += ':';
        strBytes += mac.substr(u, 2);
    }
    return strBytes;
}

CString BuildIpv4Statements(const CDhcpClient::SSettings& rst)
{
    CString strText;
    if (rst.m_bClasslessRoutes)
    {
        strText += "option classless-static-routes code 121 = array of unsigned integer 8;\n";
    }
    strText += "request subnet-mask, routers, domain-name-servers, host-name, domain-name, broadcast-address, "
               "nis-domain, nis-servers, ntp-servers, vendor-encapsulated-options, tftp-server-name, bootfile-name";
    strText += rst.m_bClasslessRoutes ? ", classless-static-routes;\n" : ";\n";
    if (rst.m_eIdentifier != CDhcpClient::eIDENTIFIER_DISABLED)
    {
        strText +=
            "send dhcp-client-identifier " + BuildClientIdentifier(rst.m_eIdentifier, rst.m_strMacAddress) + ";\n";
    }
    if (rst.m_bClasslessRoutes)
    {
        strText.Format(strText.GetSize(), "send dhcp-max-message-size %u;\n", rst.m_uMtu);
    }
    strText += "send vendor-class-identifier " + Quote(rst.m_strVendorClass) + ";\n";
    if (const CString strLast = ReadLastIpAddress(rst.m_strLink, false); !strLast.IsEmpty())
    {
        strText += "requested-address " + strLast + ";\n";
    }
    if (!rst.m_strHostName.IsEmpty())
    {
        strText += "send host-name " + Quote(rst.m_strHostName) + ";\n";
    }
    return strText;
}

} // namespace

CString CDhcpClient::BuildConfigFile(const SSettings& rstSettings)
{
    const CString strText = "retry 60;\nreboot 0;\n";
    if (!rstSettings.m_bIpv6)
    {
        return strText + BuildIpv4Statements(rstSettings);
    }
    return strText + (rstSettings.m_bRaOtherConfig
                          ? "request dhcp6.name-servers, dhcp6.domain-search, dhcp6.sntp-servers;\n"
                          : "request;\n");
}

bool CDhcpClient::StartDhcpClient(const SSettings& rstSettings)
{
    m_stSettings = rstSettings;
    Prepare("dhclient", GetPath("daemons_bni_fifo"));
    m_daemon->SetPidFile(GetPidPath().CStr());
    m_daemon->AppendArguments({"-pf", Rooted(GetPidPath())});

    bool bAttached = false;
    m_daemon->TryToAttach(bAttached, true);
    if (bAttached)
    {
        RestartDhcpClient(); // It has told its lease to the former process.
        return true;
    }

    const CString strConfigPath = GetPath("dhclient", ".conf");
    Write(strConfigPath, BuildConfigFile(rstSettings));
    m_daemon->AppendArguments(rstSettings.m_bIpv6 ? CVector<CString>{"-6", rstSettings.m_bRaManaged ? "-N" : "-S"}
                                                  : CVector<CString>{"-4"});
    return Start({"-d", "-sf", Rooted(GetProgramPath("dhclient_event.ash")), "-cf", Rooted(strConfigPath), "-lf",
                  Rooted(GetLeasePath()), rstSettings.m_strLink});
}

void CDhcpClient::StopDhcpClient()
{
    if (!IsStarted())
    {
        return;
    }
    if (!m_daemon->IsAlive())
    {
        JxTrace3(nullptr, g_stAllTracesNode, "CBniService::StopDhcpClient Warning - Dhclient is zombie!");
    }
    Remove(GetPidPath()); // First: the stop would wait for a file that a killed client leaves.
    Stop();
    Remove(GetLeasePath());
    Remove(GetMarkerPath());
}

void CDhcpClient::RestartDhcpClient()
{
    Signal(SIGHUP);
}

void CDhcpClient::DeclineDhcpLease()
{
    Signal(SIGUSR1);
}

void CDhcpClient::ReleaseDhcpLease()
{
    if (!IsStarted() || !m_daemon->IsAlive())
    {
        return;
    }
    Remove(GetMarkerPath()); // That of an earlier release may have come late.
    Signal(SIGUSR2);
    for (unsigned uWaitedMs = 0; !Exists(GetMarkerPath()); uWaitedMs += uRELEASE_POLL_MS)
    {
        if (uWaitedMs == uRELEASE_WAIT_MS)
        {
            JxTrace3(nullptr, g_stAllTracesNode,
                     "CBniService::ReleaseDhcpLease(%s) Did not receive deconfig event after 2000 milliseconds\n",
                     m_stSettings.m_strNetwork.CStr());
            return;
        }
        CTimer::ms_semWait.Wait(uRELEASE_POLL_MS);
    }
    Remove(GetMarkerPath());
}

CString CDhcpClient::GetPath(const CString& rstrName, const char* pszExtension) const
{
    return GetRunPath(rstrName + '_' + m_stSettings.m_strLink + (m_stSettings.m_bIpv6 ? "_ip6" : "_ip4") +
                      pszExtension);
}

} // namespace JxTech
