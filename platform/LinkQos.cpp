#include "platform/LinkQos.h"

#include "platform/Root.h"
#include "platform/StandIn.h"

#include <net/if.h>
#include <sys/ioctl.h>

#include <cerrno>
#include <map>
#include <mutex>
#include <optional>

namespace JxTech
{

namespace
{

// The default marks of one IP version, as the rules of the chain OUTPUT in the table mangle.
//
// The chain is written whole, so nothing stays of an earlier process, and only when it changes: the start of the unit
// waits for each run of the program.
class CPlayedMarks
{
public:
    explicit CPlayedMarks(const char* pszProgram) : m_pszProgram(pszProgram) {}

    bool Set(const std::string& rstrLink, uint8_t uMark)
    {
        const std::lock_guard lock(m_mutex);
        std::map<std::string, uint8_t> mapMarks = m_mapMarks.value_or(std::map<std::string, uint8_t>());
        mapMarks[rstrLink] = uMark;
        std::erase_if(mapMarks, [](const auto& rMark) { return rMark.second == 0; });
        if (mapMarks == m_mapMarks)
        {
            return true;
        }

        std::string strRules = "*mangle\n-F OUTPUT\n";
        for (const auto& [rstrName, uValue] : mapMarks)
        {
            strRules += "-A OUTPUT -o " + rstrName + " -m tos --tos 0/0xff -j TOS --set-tos " + std::to_string(uValue) +
                        "/0xff\n";
        }
        if (!RunStandIn({m_pszProgram, "--noflush"}, strRules + "COMMIT\n"))
        {
            return uMark == 0 && !m_mapMarks; // Where no rule can be written, the mark is 0 already.
        }
        m_mapMarks = std::move(mapMarks);
        return true;
    }

private:
    const char* const m_pszProgram;
    std::mutex m_mutex;
    std::optional<std::map<std::string, uint8_t>> m_mapMarks; // By link; not known until they have been written once.
};

} // namespace

int SetDefaultMark(int nSocket, unsigned long uRequest, const std::string& rstrLink, uint8_t uMark)
{
    if (GetRoot().empty())
    {
        ifreq request{};
        rstrLink.copy(request.ifr_name, sizeof request.ifr_name - 1);
        request.ifr_metric = uMark; // The member that is a plain int.
        return ioctl(nSocket, uRequest, &request);
    }
    if (if_nametoindex(rstrLink.c_str()) == 0)
    {
        return Refuse(ENODEV);
    }
    static CPlayedMarks s_ipv4("/usr/sbin/iptables-restore");
    static CPlayedMarks s_ipv6("/usr/sbin/ip6tables-restore");
    return (uRequest == SIOCSDEFTOS ? s_ipv4 : s_ipv6).Set(rstrLink, uMark) ? 0 : Refuse(ENOTTY);
}

bool PlayBandwidthControl(const std::string& rstrLink, uint32_t uRate)
{
    if (GetRoot().empty())
    {
        return false;
    }
    if (uRate == 0)
    {
        RunStandIn({"/sbin/tc", "qdisc", "delete", "dev", rstrLink, "root"}); // There may be none.
        return true;
    }
    return RunStandIn({"/sbin/tc", "qdisc", "replace", "dev", rstrLink, "root", "tbf", "rate",
                       std::to_string(uRate) + "kbit", "burst", "10kb", "latency", "100ms"});
}

} // namespace JxTech
