// The board's DHCP client, played by Debian's, which lies beside it as "isc_dhclient":
//
//     dhclient -pf PID-FILE (-4 | -6 -N | -6 -S) -d -sf SCRIPT -cf CONFIGURATION -lf LEASES LINK
//
// The board's client declines its lease on SIGUSR1, releases it on SIGUSR2 and begins anew on SIGHUP. Debian's dies of
// each of them, so this program takes the signals and runs it as a child.

#include "platform/tools/PlayedDaemon.h"

#include <algorithm>
#include <filesystem>

namespace JxTech
{

namespace
{

namespace fs = std::filesystem;

constexpr timespec stRELEASE_TIME{1, 0}; // DHCPv6 would go on asking a server that does not answer.

class CPlayedDhclient
{
public:
    explicit CPlayedDhclient(CArguments arguments) : m_arguments(std::move(arguments)) {}

    int Run()
    {
        const sigset_t signals = HoldBack({SIGTERM, SIGHUP, SIGUSR1, SIGUSR2, SIGCHLD});
        if (m_strPidFile.empty() || m_strConfiguration.empty() || m_strLeases.empty())
        {
            return 2;
        }
        std::ofstream(m_strPidFile) << getpid() << '\n';
        unlink(m_strDeclined.c_str());
        StartClient();
        for (int nSignal; (nSignal = sigwaitinfo(&signals, nullptr)) != SIGTERM;)
        {
            OnSignal(nSignal);
        }
        EndChild(m_nClient);
        for (const std::string& rstrPath : {m_strOwnConfiguration, m_strBound, m_strDeclined, m_strPidFile})
        {
            unlink(rstrPath.c_str());
        }
        return 0;
    }

private:
    void OnSignal(int nSignal)
    {
        std::error_code ignored;
        switch (nSignal)
        {
        case SIGUSR1: // The script refuses the address when it comes again, and the client then declines it.
            EndChild(m_nClient);
            fs::rename(m_strBound, m_strDeclined, ignored);
            StartClient();
            break;
        case SIGHUP:
            EndChild(m_nClient);
            StartClient();
            break;
        case SIGUSR2:
            EndChild(m_nClient);
            Release();
            break;
        default:
            OnChildEnded();
        }
    }

    // A client that only asks for information ends after the answer. Otherwise the gateway must see that it is gone.
    void OnChildEnded()
    {
        if (m_nClient > 0 && waitpid(m_nClient, nullptr, WNOHANG) == m_nClient)
        {
            m_nClient = -1;
            if (!Has("-S"))
            {
                raise(SIGTERM);
            }
        }
    }

    void StartClient()
    {
        std::ofstream(m_strLeases, std::ios::app);
        // The one statement that Debian's client knows by another name. It is a wish for the search alone: once a
        // server has offered another address, the client must ask for that one.
        std::string strText = ReadFile(m_strConfiguration);
        if (const size_t uLine = strText.find("\nrequested-address "); uLine != strText.npos)
        {
            strText.insert(strText.find(';', uLine) + 1, " } }");
            strText.insert(uLine + 1, "on transmission { if not exists dhcp-server-identifier { send dhcp-");
        }
        std::ofstream(m_strOwnConfiguration) << strText;
        m_nClient = StartChild(GetClientArguments());
    }

    void Release()
    {
        if (Has("-S"))
        {
            std::ofstream(m_strMarker, std::ios::app); // There is no lease.
            return;
        }
        CArguments arguments = GetClientArguments();
        arguments.insert(arguments.begin() + 1, "-r");
        const sigset_t ended = HoldBack({SIGCHLD});
        pid_t nReleaser = StartChild(arguments);
        while (waitpid(nReleaser, nullptr, WNOHANG) == 0)
        {
            if (sigtimedwait(&ended, nullptr, &stRELEASE_TIME) < 0)
            {
                EndChild(nReleaser);
                return;
            }
        }
    }

    CArguments GetClientArguments() const
    {
        CArguments arguments = m_arguments;
        arguments[0] = fs::read_symlink("/proc/self/exe").replace_filename("isc_dhclient");
        std::ranges::replace(arguments, m_strConfiguration, m_strOwnConfiguration);
        std::ranges::replace(arguments, m_strPidFile, m_strPidFile + ".isc"); // Never there, so "-r" kills nobody.
        // Before the link. Only behind "-d" does "-q" keep it off the terminal.
        arguments.insert(arguments.end() - 1,
                         {"--no-pid", "-q", "-e", "FIFO=" + GetFile("daemons_bni_fifo"), "-e", "MARKER=" + m_strMarker,
                          "-e", "BOUND=" + m_strBound, "-e", "DECLINED=" + m_strDeclined});
        if (Has("-6"))
        {
            arguments.insert(arguments.end() - 1, {"-D", "LL"}); // The same identity after the lease file has gone.
        }
        return arguments;
    }

    bool Has(const char* pszOption) const { return std::ranges::count(m_arguments, pszOption) != 0; }

    // A file of this link and family, beside the leases.
    std::string GetFile(const std::string& rstrName) const
    {
        return fs::path(m_strLeases)
            .replace_filename(rstrName + '_' + m_arguments.back() + (Has("-6") ? "_ip6" : "_ip4"));
    }

    const CArguments m_arguments;
    const std::string m_strPidFile = FindOption(m_arguments, "-pf");
    const std::string m_strConfiguration = FindOption(m_arguments, "-cf");
    const std::string m_strLeases = FindOption(m_arguments, "-lf");
    const std::string m_strOwnConfiguration = m_strConfiguration + ".isc";
    const std::string m_strMarker = GetFile("daemons_bni_ev_deconfig");
    const std::string m_strBound = GetFile("dhclient_bound"); // The address that the script has reported last.
    const std::string m_strDeclined = GetFile("dhclient_declined");
    pid_t m_nClient = -1;
};

} // namespace

} // namespace JxTech

int main(int argc, char** argv)
{
    return JxTech::CPlayedDhclient({argv, argv + argc}).Run();
}
