/*
 * Runs the component on a thread of its own against the kernel's links in a network namespace, and
 * lets a test drive it through configuration paths. Set, Get and Execute go through Ask, which
 * finds the service by the first part of the path; Configure, Status and Order build on them.
 * Syslog lines and dispatcher events are gathered in m_strLog under m_mutex, where Count searches
 * them. Effects come later than the calls that cause them, so waits poll with Eventually.
 */
#include "cp_Bni/test/CNetworkTest.h"

#include "Config/CVornProfile.h"
#include "Csb/SpawnProcess.h"
#include "Events/IUsersConfigEvents.h"
#include "LanguageEngine/CLanguageEngineCommands.h"
#include "NlmCore/NlmCoreSyslog.h"
#include "PcmCore/CPcmCore.h"
#include "cp_Bni/CBniComponent.h"
#include "cp_Scm/CScmComponent.h"
#include "platform/Root.h"
#include "platform/played/PlayedPorts.h"

#include <algorithm>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <net/if.h>
#include <netinet/icmp6.h>
#include <regex>
#include <sys/wait.h>

namespace JxTech
{

namespace
{

constexpr char szUSER[] = "admin";

// The services that those of the component wait for.
class CNeighbours final : public CVornComponent
{
public:
    explicit CNeighbours(std::function<void(CVornComponent*)> createMore) : m_createMore(std::move(createMore))
    {
        Initialize("CP_Hoc", 701, 1);
    }

private:
    void CreateServices() override
    {
        (new CVornService)->Initialize({"Hoc", 700, this});
        (new CVornService)->Initialize({"Cert", 2300, this});
        m_createMore(this);
    }

    const std::function<void(CVornComponent*)> m_createMore;
};

// Answers the key of the reply.
std::string Ask(
    const std::string& rstrPath,
    const std::function<void(IVornConfigCtrl&, const CVornConfigObjectId&, CVornConfigRequestInfo&)>& request)
{
    // "Eth.Links[Name=lan0].Mtu" gives Eth, Links, Name=lan0 and Mtu; "Bni.PppSecret" leaves
    // groups 3 and 4 empty. The object below takes the column (4) before the row (3).
    static const std::regex s_path(R"((\w+)\.(\w+)(?:\[(.*)\])?(?:\.(\w+))?)");
    std::smatch match;
    std::regex_match(rstrPath, match, s_path);
    const auto part = [&](int n) { return CString(match.str(n)); };
    // The service may be absent while the core starts or stops. A text as the answer lets callers
    // such as Start poll through that time.
    const auto spService = QueryCtrl<IVornConfigCtrl>(part(1));
    if (spService == nullptr)
    {
        return "not running";
    }
    CVornConfigRequestInfo reply;
    reply.m_strRequester = szUSER;
    request(*spService, {part(1), part(2), part(4), part(3)}, reply);
    return reply.m_strKey.CStr();
}

std::string Join(bool (CAutoConfigEventDispatcher::*pfnGet)(const CString&, CVector<CSocketAddr>&) const,
                 const char* pszInterface)
{
    CVector<CSocketAddr> vecAddresses;
    (GetEventDispatcher<CAutoConfigEventDispatcher>().*pfnGet)(pszInterface, vecAddresses);
    std::string strText;
    for (const CSocketAddr& rAddress : vecAddresses)
    {
        strText += std::string(strText.empty() ? "" : " ") + rAddress.GetAddress(true).CStr();
    }
    return strText;
}

} // namespace

const COwnNetwork CNetworkTest::ms_network;

bool Eventually(const std::function<bool()>& condition)
{
    // The time is looked at only after a failed try, so a condition that comes true during the
    // last pause still counts. It must bear being repeated every 20 ms.
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(2 * uPATIENCE_MS);
    while (!condition())
    {
        if (std::chrono::steady_clock::now() > end)
        {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

std::string GetRouters(const char* pszInterface)
{
    return Join(&CAutoConfigEventDispatcher::GetLastDefaultRoutersChange, pszInterface);
}

std::string GetDnsServers(const char* pszInterface)
{
    return Join(&CAutoConfigEventDispatcher::GetLastDnsServersChange, pszInterface);
}

// The order matters: the profile and the daemons must be in place, and the log and the listeners
// connected, before the core starts. Otherwise the wait for "added Lan1" could miss its event.
void CNetworkTest::SetUp()
{
    if (!ms_network.IsEntered())
    {
        GTEST_SKIP() << "This machine refuses a network namespace.";
    }
    // The kernel's search for duplicates would take two seconds for each IPv6 address.
    ASSERT_TRUE(COwnNetwork::Run("cd /proc/sys/net/ipv6; for i in lan0 lan1; do echo 100 >neigh/$i/retrans_time_ms; "
                                 "echo 0 >conf/$i/router_solicitation_delay; done"));
    CVornProfile::Instance()->Load(); // The model is a new one, and knows none of its defaults.
    m_board.CopyDaemons();
    PlayEthernetPorts();
    m_unit.Start();
    for (const bool bAdmin : {false, true})
    {
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight(szUSER, bAdmin,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
    }
    NlmCoreRegisterSyslogHanlder(
        [](void* pThis, std::string_view line) { static_cast<CNetworkTest*>(pThis)->Log(std::string(line)); }, this);
    m_runner.Run([&] {
        GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, m_runner.GetThread());
        GetEventDispatcher<CAutoConfigEventDispatcher>().RegisterListener(this, m_runner.GetThread());
    });
    Start();
    ASSERT_BECOMES(Count("added Lan1"), 1);
    Set("Bni.MinSeverity", "Debug");
    Set("Eth.MinSeverity", "Debug");
}

void CNetworkTest::TearDown()
{
    // GoogleTest calls TearDown even after SetUp has skipped the test, when nothing was started.
    if (!ms_network.IsEntered())
    {
        return;
    }
    // Joins the core's thread first, so that the checks below see what is really left behind, not
    // what is about to be removed.
    Stop();
    EXPECT_EQ(Addresses("lan0") + Addresses("lan1"), "");
    for (const char* pszDaemon : {"dhclient", "pppd", "wpa_supplicant"})
    {
        EXPECT_EQ(FindDaemon(pszDaemon), 0) << pszDaemon;
    }
    NlmCoreRegisterSyslogHanlder(nullptr, nullptr);
    m_runner.Run([&] {
        GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
        GetEventDispatcher<CAutoConfigEventDispatcher>().UnregisterListener(this);
    });
    for (const pid_t nPeer : m_vecPeers)
    {
        kill(nPeer, SIGKILL);
        waitpid(nPeer, nullptr, 0);
    }
    Far("sh -c 'for i in sw0 sw1; do ip link set $i up; ip address flush dev $i scope global; done'");
}

void CNetworkTest::Start()
{
    // The core is built, run and destroyed on this thread; Run holds it until Stop asks for the
    // shutdown. The neighbours are registered ahead of the component under test.
    m_core = std::thread([this] {
        CPcmCore core;
        core.RegisterComponent(new CNeighbours([this](CVornComponent* pComponent) { CreateNeighbours(pComponent); }),
                               true, 0);
        core.RegisterComponent(new CBniComponent, true, 0);
        core.Start(new CScmComponent);
        core.Run();
    });
    ASSERT_BECOMES(Get("Scm.ServicesInfo[Name=Bni].ExecState"), "Started");
}

// A joined thread is no longer joinable, so a second call does nothing, and Start may follow
// again.
void CNetworkTest::Stop()
{
    if (m_core.joinable())
    {
        QueryCtrl<IPcmCtrl>("Pcm")->ShutdownA();
        m_core.join();
    }
}

// Order("Bni", "Stop") sets Scm.ServiceCommands[Name=Bni].Stop to Stop, then polls
// Scm.ServicesInfo[Name=Bni].ExecState until it reads Stopped. Any other order waits for Started.
void CNetworkTest::Order(const char* pszService, const char* pszOrder)
{
    const std::string strRow = std::string("[Name=") + pszService + "].";
    Set("Scm.ServiceCommands" + strRow + pszOrder, pszOrder);
    ASSERT_BECOMES(Get("Scm.ServicesInfo" + strRow + "ExecState"),
                   pszOrder == std::string("Stop") ? "Stopped" : "Started");
}

std::string CNetworkTest::Set(const std::string& rstrPath, const std::string& rstrValue)
{
    CMixValue value;
    value.SetText(rstrValue);
    return Ask(rstrPath,
               [&](auto& rService, auto& rObject, auto& rReply) { rService.SetValueS(rObject, value, rReply); });
}

std::string CNetworkTest::Execute(const std::string& rstrPath, const std::string& rstrArguments)
{
    CMixValue ignored;
    return Ask(rstrPath, [&](auto& rService, auto& rObject, auto& rReply) {
        rService.RequestS(rObject, rstrArguments.c_str(), rReply, ignored);
    });
}

std::string CNetworkTest::Get(const std::string& rstrPath)
{
    CMixValue value;
    const std::string strKey = Ask(
        rstrPath, [&](auto& rService, auto& rObject, auto& rReply) { rService.RequestS(rObject, "", rReply, value); });
    CString strValue;
    value.ConvertToString(&strValue);
    // A failed read answers its key in place of the value, so a comparison that fails shows the
    // reason instead of an empty text.
    return strKey == "CsbOkExecuted" ? strValue.CStr() : strKey;
}

std::string CNetworkTest::Export(const char* pszService)
{
    CVector<CVornConfigCommandId> vecLines;
    QueryCtrl<IVornIEConfigCtrl>(pszService)->ExportCurrentConfigS(szUSER, false, vecLines);
    std::string strText;
    for (const CVornConfigCommandId& rLine : vecLines)
    {
        CString strLine;
        CLanguageEngineCommands::BuildAssignationLine(rLine, strLine);
        strText += strLine.View();
    }
    return strText;
}

std::string CNetworkTest::Configure(const std::string& rstrInterface, const std::string& rstrSettings)
{
    std::istringstream settings(rstrSettings);
    std::string strReply;
    for (std::string strSetting; settings >> strSetting;)
    {
        const size_t uEquals = strSetting.find('=');
        strReply = Set("Bni.NetworkInterfaces[InterfaceName=" + rstrInterface + "]." + strSetting.substr(0, uEquals),
                       strSetting.substr(uEquals + 1));
    }
    return strReply;
}

std::string CNetworkTest::AddInterface(const std::string& rstrInterface, const std::string& rstrSettings)
{
    EXPECT_EQ(Execute("Bni.AddNetwork", "Name=" + rstrInterface), "CsbOkExecuted");
    // Activation goes last, so the interface is enabled with its settings already made.
    return Configure(rstrInterface, rstrSettings + " Activation=Enable");
}

std::string CNetworkTest::Status(const std::string& rstrNetwork, const char* pszColumn)
{
    return Get("Bni.NetworkInterfacesStatus[InterfaceName=" + rstrNetwork + "]." + pszColumn);
}

std::string CNetworkTest::Addresses(const std::string& rstrLink)
{
    return COwnNetwork::Read("printf %s \"$(ip -o address show dev " + rstrLink +
                             " scope global 2>/dev/null | awk '{ print $4 }' | LC_ALL=C sort | xargs)\"");
}

void CNetworkTest::Far(const std::string& rstrCommand)
{
    ASSERT_TRUE(COwnNetwork::Run(ms_network.Far(rstrCommand))) << rstrCommand;
}

bool CNetworkTest::HasPeer(const char* pszProgram)
{
    const bool bThere = COwnNetwork::Run(std::string(VORN_PEER " which >/dev/null ") + pszProgram);
    // Where CI is set, a missing program is a failure, so that tests are not skipped there
    // unnoticed.
    EXPECT_TRUE(bThere || getenv("CI") == nullptr) << "no " << pszProgram;
    return bThere;
}

void CNetworkTest::StartPeer(const std::string& rstrCommand)
{
    // The exec keeps no shell waiting in between, so that the stored process id is the one to
    // kill. Relative file names are found in the board's tmp, and appending lets a test empty the
    // output and read just what follows.
    const std::string strLine =
        "cd " + GetRoot() + "/tmp; exec " + ms_network.Far(VORN_PEER " " + rstrCommand) + " >>peer 2>&1";
    m_vecPeers.push_back(SpawnProcess({"/bin/sh", {"sh", "-c", strLine.c_str()}, {}, {}, {}}));
}

// The packet has 16 bytes of header and 32 for each prefix, thus 48 with one. A router lifetime of
// 0 announces prefixes without a default router. The checksum stays 0, as the kernel fills it in
// for ICMPv6 raw sockets.
void CNetworkTest::Advertise(const char* pszRouter, const std::vector<SRouterPrefix>& rvecPrefixes, uint8_t uFlags,
                             uint16_t uRouterLifetime)
{
    nd_router_advert head{};
    head.nd_ra_type = ND_ROUTER_ADVERT;
    head.nd_ra_flags_reserved = uFlags;
    head.nd_ra_router_lifetime = htons(uRouterLifetime);
    std::string strPacket(reinterpret_cast<char*>(&head), sizeof head);
    for (const SRouterPrefix& rst : rvecPrefixes)
    {
        // The length counts units of 8 bytes, so 4 means 32. One lifetime serves as both the valid
        // and the preferred one.
        nd_opt_prefix_info option{ND_OPT_PREFIX_INFORMATION,
                                  4,
                                  rst.m_uLength,
                                  ND_OPT_PI_FLAG_AUTO,
                                  htonl(rst.m_uLifetime),
                                  htonl(rst.m_uLifetime),
                                  0,
                                  {}};
        std::ranges::copy(CSocketAddr(rst.m_strPrefix.c_str()).GetBytes(), option.nd_opt_pi_prefix.s6_addr);
        strPacket.append(reinterpret_cast<char*>(&option), sizeof option);
    }
    // A socket belongs to the namespace in which it is created, and sw0 has its index there, so
    // all of this must run at the far end.
    ms_network.AtFarEnd([&] {
        CSocketAddr from(pszRouter);
        CSocketAddr to("ff02::1");
        from.SetScopeId(if_nametoindex("sw0"));
        to.SetScopeId(from.GetScopeId());
        // Receivers drop router advertisements with any other hop limit, since 255 proves that no
        // router has forwarded them.
        const int nHops = 255;
        const int nSocket = socket(AF_INET6, SOCK_RAW | SOCK_CLOEXEC, IPPROTO_ICMPV6);
        setsockopt(nSocket, IPPROTO_IPV6, IPV6_MULTICAST_HOPS, &nHops, sizeof nHops);
        EXPECT_EQ(bind(nSocket, from.GetSockAddr(), from.GetSockAddrLength()), 0);
        EXPECT_GT(sendto(nSocket, strPacket.data(), strPacket.size(), 0, to.GetSockAddr(), to.GetSockAddrLength()), 0);
        close(nSocket);
    });
}

// Opening fails while the FIFO does not exist, which is tried again, and blocks while nobody reads
// it. Message and line break go out in one write, which a FIFO keeps whole up to PIPE_BUF bytes,
// so a daemon's own output cannot get in between.
void CNetworkTest::Tell(const std::string& rstrFifo, const std::string& rstrMessage) const
{
    int nFifo = -1;
    ASSERT_TRUE(Eventually([&] {
        nFifo = open(RootedPath(szRUN + ("daemons_bni_fifo_" + rstrFifo)).c_str(), O_WRONLY | O_CLOEXEC);
        return nFifo >= 0;
    }));
    const std::string strLine = rstrMessage + '\n';
    EXPECT_EQ(write(nFifo, strLine.data(), strLine.size()), std::ssize(strLine));
    close(nFifo);
}

// Goes by the executable behind each /proc entry, so a program of the same name elsewhere does not
// count. Entries without a readable link, such as a process that has just ended, yield an empty
// path and match nothing. The first match stores its id; a second turns it into -1, which further
// ones keep.
int CNetworkTest::FindDaemon(const std::string& rstrProgram) const
{
    const std::string strProgram = RootedPath("/vorn/persistent/Components/CP_Bni/bin/" + rstrProgram);
    int nFound = 0;
    std::error_code error;
    for (std::filesystem::directory_iterator it("/proc", error), end; it != end; it.increment(error))
    {
        if (std::filesystem::read_symlink(it->path() / "exe", error) == strProgram)
        {
            nFound = nFound == 0 ? std::stoi(it->path().filename()) : -1;
        }
    }
    return nFound;
}

void CNetworkTest::Log(const std::string& rstrLine)
{
    const std::lock_guard lock(m_mutex);
    m_strLog += rstrLine + '\n';
}

void CNetworkTest::Log(const char* pszEvent, const CString& rstrName, const CString& rstrDetail)
{
    Log((pszEvent + (' ' + rstrName) + ' ' + rstrDetail).CStr());
}

std::string CNetworkTest::GetLog() const
{
    const std::lock_guard lock(m_mutex);
    return m_strLog;
}

// Searches a copy, so the lock is not held meanwhile. Parts of a line match as well: "learned
// Uplink" counts routers, DNS, NTP, domain and routes together.
int CNetworkTest::Count(const std::string& rstrText) const
{
    const std::string strLog = GetLog();
    int nCount = 0;
    for (size_t u = 0; (u = strLog.find(rstrText, u)) != strLog.npos; ++u)
    {
        ++nCount;
    }
    return nCount;
}

void CNetworkTest::Forget()
{
    // Clears on the thread for which the listeners are registered, so it takes its turn with their
    // handlers. The lock is still needed, as the syslog handler and the readers are not tied to
    // that thread.
    m_runner.Run([this] {
        const std::lock_guard lock(m_mutex);
        m_strLog.clear();
    });
}

} // namespace JxTech
