#include "cp_Hoc/CDnsResolver.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Csb/VornStorage.h"
#include "cp_Hoc/HostSystem.h"
#include "platform/Root.h"

#include <resolv.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>

namespace JxTech
{

namespace
{

constexpr char szCONFIG_FILE[] = "pdnsd.conf";
constexpr char szPID_FILE[] = "pdnsd.pid";
constexpr char szCACHE_FILE[] = "pdnsd.cache";

constexpr unsigned uSERVER_TIMEOUT_S = 4;
constexpr unsigned uSERVER_TEST_INTERVAL_S = 30; // For each server that there is.

constexpr char szGLOBAL_SECTION[] = "global {\n"
                                    "\tperm_cache=10;\n"
                                    "\tcache_dir=\"%s\";\n"
                                    "\tneg_domain_pol=off;\n"
                                    "\tserver_port=%d;\n"
                                    "\tserver_ip=\"%s\";\n"
                                    "\tproc_limit=1;\n"
                                    "}\n\n";
constexpr char szSERVER_SECTION[] = "server {\n"
                                    "\tip=\"%s\";\n"
                                    "\ttimeout=%u;\n"
                                    "\tuptest=realquery;\n"
                                    "\tinterval=%u;\n"
                                    "}\n\n";
constexpr char szHOST_SECTION[] = "rr {\n"
                                  "\tname=\"%s\";\n"
                                  "\treverse=on;\n"
                                  "\ta=127.0.0.1;\n"
                                  "\ta=::1;\n"
                                  "\towner=\"%s\";\n"
                                  "\tsoa=\"%s\",\"root.%s\",42,86400,900,86400,86400;\n"
                                  "}\n\n";

} // namespace

CDnsResolver::CDnsResolver(const char* pszComponent) : m_pszComponent(pszComponent)
{
    for (const EVornStorageType eType : {eSTORAGE_TYPE_VOLATILE, eSTORAGE_TYPE_PERSISTENT})
    {
        const JxResult res =
            VornMakeRepositoryDir(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, pszComponent);
        JX_ASSERT(JxSucceeded(res));
    }
}

CDnsResolver::~CDnsResolver()
{
    Stop();
}

bool CDnsResolver::IsValidPdnsdHostName(const CString& rstrName)
{
    return !rstrName.IsEmpty() && rstrName.View().find_first_of(",;{}\"") == std::string_view::npos;
}

void CDnsResolver::SetRemoteServers(const CVector<CSocketAddr>& rvecServers)
{
    m_bDirty |= !std::ranges::equal(m_vecRemoteServers, rvecServers);
    m_vecRemoteServers = rvecServers;
}

void CDnsResolver::SetLocalServer(const CString& rstrAddress, uint16_t uPort)
{
    Change(m_strLocalAddress, rstrAddress);
    Change(m_uLocalPort, uPort);
}

// The daemon

CString CDnsResolver::GetRunPath(const char* pszName) const
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS,
                                 m_pszComponent, pszName);
}

void CDnsResolver::Initialize()
{
    m_pPdnsd =
        std::make_unique<CDaemon>("pdnsd", VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                                 eSTORAGE_ENTITY_COMPONENTS, m_pszComponent, ""));
    const CString strPidFile = GetRunPath(szPID_FILE);
    m_pPdnsd->SetPidFile(strPidFile.CStr());
    m_pPdnsd->AppendArguments(
        {"-c", CString(RootedPath(GetRunPath(szCONFIG_FILE))), "-p", CString(RootedPath(strPidFile))});
}

// A controller that has failed once refuses everything.
JxResult CDnsResolver::DropControllerOnFailure(JxResult res)
{
    if (JxFailed(res))
    {
        m_pPdnsd.reset();
    }
    return res;
}

JxResult CDnsResolver::Start()
{
    if (m_pPdnsd == nullptr)
    {
        Initialize();
    }
    bool bAttached = false;
    if (const JxResult res = m_pPdnsd->TryToAttach(bAttached, false); JxFailed(res))
    {
        JxTrace2(nullptr, g_stAllTracesNode,
                 "Error when trying to attach to the DNS resolver daemon. Looks like a setup problem.");
        return DropControllerOnFailure(res);
    }
    if (bAttached)
    {
        return Reload(); // It has the servers of the earlier run.
    }
    const JxResult res = m_pPdnsd->Start();
    if (JxFailed(res))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to start the DNS resolver daemon.");
    }
    return DropControllerOnFailure(res);
}

JxResult CDnsResolver::Stop()
{
    return IsStarted() ? DropControllerOnFailure(m_pPdnsd->Stop()) : resS_OK;
}

JxResult CDnsResolver::Reload()
{
    const int nPid = m_pPdnsd->GetProcessId();
    return nPid > 0 && kill(nPid, SIGHUP) == 0 ? resS_OK : resFE_FAIL;
}

void CDnsResolver::ClearCache()
{
    const bool bRuns = IsStarted();
    Stop();
    unlink(RootedPath(GetRunPath(szCACHE_FILE)).c_str());
    if (bRuns)
    {
        Start();
    }
}

// The files

JxResult CDnsResolver::CommitConfig()
{
    if (!m_bDirty)
    {
        return resS_OK;
    }
    ClearCache();
    const bool bDaemonWritten = WriteDaemonConfig();
    const bool bResolverWritten = WriteResolverConfig(bDaemonWritten ? CountValidServers() : 0);
    const bool bReloaded = !IsStarted() || JxSucceeded(Reload());
    m_bDirty = !(bDaemonWritten && bResolverWritten && bReloaded);
    return m_bDirty ? resFE_FAIL : resS_OK;
}

unsigned CDnsResolver::CountValidServers() const
{
    return std::ranges::count_if(m_vecRemoteServers, &CSocketAddr::IsValidAddress);
}

bool CDnsResolver::WriteDaemonConfig() const
{
    CString strText;
    strText.Format(0, szGLOBAL_SECTION, RootedPath(GetRunPath("")).c_str(), m_uLocalPort, m_strLocalAddress.CStr());
    for (const CSocketAddr& rServer : m_vecRemoteServers)
    {
        if (!rServer.IsValidAddress())
        {
            continue;
        }
        CString strAddress = rServer.GetAddress(false);
        if (rServer.GetScopeId() != 0)
        {
            strAddress.Format(strAddress.GetSize(), "%%%u", rServer.GetScopeId());
        }
        strText.Format(strText.GetSize(), szSERVER_SECTION, strAddress.CStr(), uSERVER_TIMEOUT_S,
                       CountValidServers() * uSERVER_TEST_INTERVAL_S);
    }
    if (!m_strLocalHostName.IsEmpty())
    {
        const char* const pszName = m_strLocalHostName.CStr();
        strText.Format(strText.GetSize(), szHOST_SECTION, pszName, pszName, pszName, pszName);
    }
    if (const char* const pszStep = HostSystem::WriteInPlace(GetRunPath(szCONFIG_FILE), strText))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to %s the DNS resolver's configuration file.", pszStep);
        return false;
    }
    return true;
}

bool CDnsResolver::WriteResolverConfig(unsigned uServers) const
{
    // Long enough for the daemon to try each server.
    CString strText;
    strText.Format(0, "nameserver 127.0.0.1\noptions timeout:%u\noptions attempts:1\n",
                   uServers * uSERVER_TIMEOUT_S + 1);
    if (!m_strDomainName.IsEmpty())
    {
        strText.Format(strText.GetSize(), "domain %s\n", m_strDomainName.CStr());
    }
    if (const char* const pszStep = HostSystem::WriteInPlace("/etc/resolv.conf", strText))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to %s %sresolv configuration file.", pszStep,
                 pszStep == std::string_view("close") ? "" : "the ");
        return false;
    }
    if (res_init() != 0)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "Failed to initialize the system resolver.");
        return false;
    }
    return true;
}

} // namespace JxTech
