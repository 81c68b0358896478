#include "platform/LinkQos.h"

#include "platform/Root.h"
#include "platform/StandIn.h"

#include <net/if.h>
#include <sys/ioctl.h>

#include <cerrno>

namespace JxTech
{

namespace
{

// Each link has a chain with one rule, so that a new mark replaces the old one, also that of an earlier process.
bool PlayDefaultMark(const char* pszProgram, const std::string& rstrLink, uint8_t uMark)
{
    const auto run = [&](std::vector<std::string> vecWords) {
        vecWords.insert(vecWords.begin(), {pszProgram, "-t", "mangle"});
        return RunStandIn(vecWords);
    };
    const std::string strChain = "Mark-" + rstrLink;
    const auto putRule = [&](const char* pszHow) {
        return run({pszHow, strChain, "1", "-m", "tos", "--tos", "0/0xff", "-j", "TOS", "--set-tos",
                    std::to_string(uMark) + "/0xff"});
    };
    if (putRule("-R") || uMark == 0) // Without a rule the mark is 0 already.
    {
        return true;
    }
    run({"-N", strChain}); // It may be there, empty.
    return putRule("-I") && run({"-A", "OUTPUT", "-o", rstrLink, "-j", strChain});
}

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
    const char* const pszProgram = uRequest == SIOCSDEFTOS ? "/usr/sbin/iptables" : "/usr/sbin/ip6tables";
    return PlayDefaultMark(pszProgram, rstrLink, uMark) ? 0 : Refuse(ENOTTY);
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
