// Plays the board's caching DNS daemon: pdnsd -c CONFIGURATION -p PIDFILE. The machine's dnsmasq does the work.

#include "platform/tools/PlayedDaemon.h"

#include <net/if.h>

#include <sstream>

using namespace JxTech;

namespace
{

// The wait before main starts a dead resolver again, so that one that ends at once is not
// restarted without a break.
constexpr timespec stPAUSE_AFTER_DEATH{1, 0};

// The file numbers the link of a link-local address; dnsmasq wants its name.
std::string NameScope(const std::string& rstrAddress)
{
    // With link 3 named eth0, "fe80::1%3" becomes "fe80::1%eth0". An address without a mark passes
    // unchanged; one whose number belongs to no link loses its scope.
    const size_t uMark = rstrAddress.find('%');
    char szLink[IF_NAMESIZE];
    const bool bNamed = uMark != std::string::npos && if_indextoname(atoi(&rstrAddress[uMark + 1]), szLink) != nullptr;
    return rstrAddress.substr(0, uMark) + (bNamed ? std::string("%") + szLink : "");
}

// The option -k keeps dnsmasq in the foreground, so the child started here stays the resolver
// itself, which main can wait for and end.
pid_t StartResolver(const std::string& rstrConfiguration, bool bWithHostName)
{
    // All servers at once: a program asks only once, and the first server may be dead.
    CArguments arguments = {"/usr/sbin/dnsmasq",
                            "-k",
                            "--user=",
                            "--group=",
                            "--conf-file=/dev/null",
                            "--no-resolv",
                            "--no-hosts",
                            "--bind-interfaces",
                            "--pid-file=",
                            "--all-servers",
                            "--no-negcache", // The file's neg_domain_pol=off.
                            "--log-facility=/dev/null"};
    std::istringstream file(ReadFile(rstrConfiguration));
    for (std::string strLine; std::getline(file >> std::ws, strLine);)
    {
        // Turns name="box"; into name=box. A blank before the equals sign would stay in the key,
        // which then matches nothing below.
        std::erase_if(strLine, [](char c) { return c == '"' || c == ';'; });
        const std::string strKey = strLine.substr(0, strLine.find('='));
        const std::string strValue = strLine.substr(strLine.find('=') + 1);
        if (strKey == "server_ip")
        {
            arguments.push_back("--listen-address=" + strValue);
        }
        else if (strKey == "server_port")
        {
            arguments.push_back("--port=" + strValue);
        }
        else if (strKey == "ip")
        {
            arguments.push_back("--server=" + NameScope(strValue));
        }
        else if (strKey == "name" && bWithHostName)
        {
            arguments.push_back("--host-record=" + strValue + ",127.0.0.1,::1");
        }
    }
    return StartChild(arguments);
}

} // namespace

int main(int nCount, char** ppszArguments)
{
    const CArguments arguments(ppszArguments, ppszArguments + nCount);
    const std::string strConfiguration = FindOption(arguments, "-c");
    const std::string strPidFile = FindOption(arguments, "-p");
    // Comes before the first child, so that the SIGCHLD of one that dies at once stays pending for
    // sigtimedwait.
    const sigset_t signals = HoldBack({SIGHUP, SIGTERM, SIGCHLD});

    pid_t nResolver = StartResolver(strConfiguration, true);
    // The number of this process, not of dnsmasq: signals must reach the loop below, while the
    // child changes.
    std::ofstream(strPidFile) << getpid() << '\n';
    for (int nSignal = 0; nSignal != SIGTERM;)
    {
        // While a resolver runs, only a signal ends the wait. Without one, the wait fails after a
        // second and the next start follows.
        nSignal = sigtimedwait(&signals, nullptr, nResolver < 0 ? &stPAUSE_AFTER_DEATH : nullptr);
        if (nSignal == SIGHUP)
        {
            EndChild(nResolver);
            // A changed configuration gets a new try with the host name, even if the last start
            // went without it.
            nResolver = StartResolver(strConfiguration, true);
        }
        else if (nSignal < 0 && nResolver < 0)
        {
            nResolver = StartResolver(strConfiguration, false); // It refuses some names that a host may have.
        }
        else if (nResolver > 0 && waitpid(nResolver, nullptr, WNOHANG) == nResolver)
        {
            // A SIGCHLD left over from a child ended at SIGHUP changes nothing, as waitpid gives 0
            // for the running one.
            nResolver = -1;
        }
    }
    EndChild(nResolver);
    unlink(strPidFile.c_str());
    return 0;
}
