// Plays the board's DHCP server: udhcpd CONFIGURATION. The machine's busybox does the work. That one tells no events
// and has another lease file, so its leases are looked at once a second, and told as the board's daemon would.

#include "platform/tools/PlayedDaemon.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/inotify.h>

#include <array>
#include <map>
#include <sstream>
#include <utility>

using namespace JxTech;

namespace
{

constexpr timespec stLOOK_PERIOD{1, 0};
constexpr int nANSWER_WAIT_MS = 500;

using CMacBytes = std::array<uint8_t, 6>;

// In the board's lease file, and behind an event.
struct SLease
{
    CMacBytes m_auMac;
    uint8_t m_auLongerAddress[10] = {};
    uint32_t m_uAddress;
    uint32_t m_uSeconds;
    uint32_t m_uReserved = 0;
};

// In that of busybox, behind the time of writing. All is big-endian.
struct SBusyboxLease
{
    uint32_t m_uSeconds;
    uint32_t m_uAddress;
    CMacBytes m_auMac;
    char m_szHostName[22] = {};
};
static_assert(sizeof(SLease) == 28 && sizeof(SBusyboxLease) == 36);

enum EEvent : uint8_t
{
    eASSIGNED = 1,
    eRENEWED = 2,
    eEXPIRED = 4,
    eFILE_WRITTEN = 5
};

using CLeases = std::map<std::pair<uint32_t, CMacBytes>, uint32_t>; // The seconds left, by address and client.

std::string ToBytes(const auto& rRecord)
{
    return std::string(reinterpret_cast<const char*>(&rRecord), sizeof rRecord);
}

template <class RECORD>
std::vector<RECORD> ReadRecords(const std::string& rstrPath, size_t uOffset)
{
    std::ifstream file(rstrPath, std::ios::binary);
    file.ignore(uOffset);
    std::vector<RECORD> vecRecords;
    for (RECORD record; file.read(reinterpret_cast<char*>(&record), sizeof record);)
    {
        vecRecords.push_back(record);
    }
    return vecRecords;
}

SLease ToRecord(const CLeases::key_type& rKey, uint32_t uSeconds)
{
    return {.m_auMac = rKey.second, .m_uAddress = rKey.first, .m_uSeconds = uSeconds};
}

class CServer
{
public:
    explicit CServer(const std::string& rstrConfiguration)
    {
        const std::string strText = ReadFile(rstrConfiguration);
        std::istringstream lines(strText);
        for (std::string strKey; lines >> strKey;)
        {
            std::getline(lines >> std::ws, m_mapSettings[strKey]);
        }
        m_strChild = m_mapSettings["lease_file"] + ".busybox";
        // Of two lines the later one counts.
        std::ofstream(m_strChild + ".conf") << strText << "\nauto_time 0\nmax_leases 256\nlease_file " << m_strChild
                                            << "\npidfile " << m_strChild << ".pid\n";
        for (const SLease& rstLease : ReadRecords<SLease>(m_mapSettings["lease_file"], 0))
        {
            m_leases[{rstLease.m_uAddress, rstLease.m_auMac}] = rstLease.m_uSeconds;
        }
        m_nFifo = open(m_mapSettings["notify_fifo"].c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }

    void Run(const sigset_t& rEnd)
    {
        StartBusybox();
        std::ofstream(m_mapSettings["pidfile"]) << getpid() << '\n';
        const int nLooksToWrite = std::max(1, atoi(m_mapSettings["auto_time"].c_str()));
        for (int nLook = 1; sigtimedwait(&rEnd, nullptr, &stLOOK_PERIOD) < 0; ++nLook)
        {
            Look();
            if (nLook % nLooksToWrite == 0)
            {
                WriteLeases();
            }
        }

        // It writes its leases when it ends.
        if (m_nChild > 0 && kill(m_nChild, SIGTERM) == 0 && WaitForChild(m_nChild))
        {
            TellChanges();
        }
        WriteLeases();
        for (const std::string& rstrFile :
             {m_strChild, m_strChild + ".conf", m_strChild + ".pid", m_mapSettings["pidfile"]})
        {
            unlink(rstrFile.c_str());
        }
    }

private:
    void StartBusybox()
    {
        std::string strFile = ToBytes(htobe64(time(nullptr)));
        for (const auto& [rKey, uSeconds] : m_leases)
        {
            strFile += ToBytes(SBusyboxLease{htonl(uSeconds), rKey.first, rKey.second});
        }
        std::ofstream(m_strChild, std::ios::binary) << strFile;
        unlink((m_strChild + ".pid").c_str());

        close(m_nWatch);
        m_nWatch = inotify_init1(IN_CLOEXEC);
        inotify_add_watch(m_nWatch, m_strChild.c_str(), IN_CLOSE_WRITE);
        m_bAsked = false;
        m_nChild = StartChild({"busybox", "udhcpd", "-f", m_strChild + ".conf"});
    }

    // The file is read only between an answer and the next question: meanwhile it may be half written.
    void Look()
    {
        if (m_nChild < 0 || waitpid(m_nChild, nullptr, WNOHANG) == m_nChild)
        {
            StartBusybox();
            return;
        }
        if (!m_bAsked && access((m_strChild + ".pid").c_str(), F_OK) == 0) // Earlier the signal would end it.
        {
            m_bAsked = kill(m_nChild, SIGUSR1) == 0;
        }
        pollfd watch{m_nWatch, POLLIN, 0};
        if (inotify_event event; poll(&watch, 1, nANSWER_WAIT_MS) > 0 && read(m_nWatch, &event, sizeof event) > 0)
        {
            m_bAsked = false;
            TellChanges();
        }
    }

    void TellChanges()
    {
        CLeases former = std::exchange(m_leases, {});
        for (const SBusyboxLease& rstLease : ReadRecords<SBusyboxLease>(m_strChild, sizeof(uint64_t)))
        {
            // An address that it has found in use stands there without a client.
            if (rstLease.m_uSeconds != 0 && rstLease.m_auMac != CMacBytes{})
            {
                m_leases[{rstLease.m_uAddress, rstLease.m_auMac}] = ntohl(rstLease.m_uSeconds);
            }
        }
        for (const auto& [rKey, uSeconds] : former)
        {
            if (!m_leases.contains(rKey))
            {
                Tell(eEXPIRED, ToRecord(rKey, 0));
            }
        }
        for (const auto& [rKey, uSeconds] : m_leases)
        {
            if (const auto it = former.find(rKey); it == former.end() || uSeconds > it->second)
            {
                Tell(it == former.end() ? eASSIGNED : eRENEWED, ToRecord(rKey, uSeconds));
            }
        }
    }

    void WriteLeases()
    {
        std::string strFile;
        for (const auto& [rKey, uSeconds] : m_leases)
        {
            strFile += ToBytes(ToRecord(rKey, uSeconds));
        }
        const std::string& rstrPath = m_mapSettings["lease_file"];
        std::ofstream(rstrPath + ".next", std::ios::binary) << strFile;
        rename((rstrPath + ".next").c_str(), rstrPath.c_str());
        Tell(eFILE_WRITTEN, ToRecord({}, 0));
    }

    bool Tell(EEvent eEvent, const SLease& rstLease) const
    {
        const std::string strMessage = ToBytes(std::array<uint8_t, 4>{eEvent}) + ToBytes(rstLease);
        return write(m_nFifo, strMessage.data(), strMessage.size()) > 0;
    }

    std::map<std::string, std::string> m_mapSettings;
    std::string m_strChild; // Its lease file; its other files begin so.
    CLeases m_leases;
    pid_t m_nChild = -1;
    int m_nFifo = -1;
    int m_nWatch = -1;     // Readable when the child has written its leases.
    bool m_bAsked = false; // It has been asked to.
};

} // namespace

int main(int nCount, char** ppszArguments)
{
    // Busybox says a line at each signal.
    if (nCount != 2 || freopen("/dev/null", "w", stderr) == nullptr)
    {
        return 1;
    }
    const sigset_t end = HoldBack({SIGTERM});
    CServer(ppszArguments[1]).Run(end);
    return 0;
}
