// The board's PPP daemon, on a machine that has no PPP:
//
//     pppd file OPTIONS pipe FIFO ...
//
// The other end is played by the board's file "/etc/ppp_peer", and is there as long as the file is:
//
//     identity unit  secret "open sesame"  address 10.64.0.2  routers 10.64.0.1  dns "10.64.0.53 10.64.0.54"

#include "platform/Root.h"
#include "platform/tools/PlayedDaemon.h"

#include <fcntl.h>

#include <iomanip>
#include <sstream>

namespace JxTech
{

namespace
{

enum EExitStatus
{
    eCLOSED_BY_PEER = 0,
    eFATAL_ERROR = 1,
    eUSER_REQUEST = 5,
    eCONNECT_FAILED = 8,
    eAUTHENTICATION_FAILED = 19
};

constexpr timespec stPEER_POLL{0, 100'000'000};

// Between double quotes a word may hold blanks, and anything behind a backslash.
CArguments ReadWords(const std::string& rstrPath)
{
    std::istringstream text(ReadFile(rstrPath));
    CArguments words;
    for (std::string strWord; text >> std::quoted(strWord);)
    {
        words.push_back(strWord);
    }
    return words;
}

void Report(const std::string& rstrFifo, const std::string& rstrMessage)
{
    const int nFifo = open(rstrFifo.c_str(), O_WRONLY | O_NONBLOCK);
    if (nFifo >= 0)
    {
        dprintf(nFifo, "%s\n", rstrMessage.c_str());
        close(nFifo);
    }
}

bool IsAuthenticated(const CArguments& rOptions, const CArguments& rPeer)
{
    const std::string strProtocol = FindOption(rOptions, "chap_secrets").empty() ? "pap" : "chap";
    const std::string strIdentity = FindOption(rPeer, "identity");
    return FindOption(rOptions, strProtocol + "_user") == strIdentity &&
           ReadWords(FindOption(rOptions, strProtocol + "_secrets")) ==
               CArguments{strIdentity, "*", FindOption(rPeer, "secret"), "*"};
}

bool Run(const CArguments& rArguments)
{
    return WaitForChild(StartChild(rArguments));
}

EExitStatus Connect(const std::string& rstrOptions, const std::string& rstrFifo)
{
    const sigset_t signals = HoldBack({SIGTERM});
    const std::string strPeer = RootedPath("/etc/ppp_peer");
    const CArguments peer = ReadWords(strPeer);
    if (peer.empty())
    {
        return eCONNECT_FAILED;
    }
    if (!IsAuthenticated(ReadWords(rstrOptions), peer))
    {
        return eAUTHENTICATION_FAILED;
    }

    // A real link would have gone with a daemon that was killed.
    const CArguments deleteLink = {"sh", "-c", "ip link delete ppp0 2>/dev/null"};
    Run(deleteLink);
    const std::string strAddress = FindOption(peer, "address");
    EExitStatus eStatus = eFATAL_ERROR;
    if (Run({"ip", "link", "add", "ppp0", "type", "bridge"}) &&
        Run({"ip", "link", "set", "ppp0", "addrgenmode", "none"}) && Run({"ip", "link", "set", "ppp0", "up"}) &&
        Run({"ip", "address", "add", strAddress + "/32", "dev", "ppp0"}))
    {
        Report(rstrFifo, "pppBound(\"" + strAddress + "\", \"255.255.255.255\", \"" + FindOption(peer, "routers") +
                             "\", \"" + FindOption(peer, "dns") + "\")");
        eStatus = eCLOSED_BY_PEER;
        while (eStatus == eCLOSED_BY_PEER && access(strPeer.c_str(), F_OK) == 0)
        {
            eStatus = sigtimedwait(&signals, nullptr, &stPEER_POLL) == SIGTERM ? eUSER_REQUEST : eCLOSED_BY_PEER;
        }
    }
    Run(deleteLink);
    return eStatus;
}

} // namespace

} // namespace JxTech

int main(int argc, char** argv)
{
    using namespace JxTech;
    signal(SIGPIPE, SIG_IGN);
    const CArguments arguments(argv, argv + argc);
    const std::string strFifo = FindOption(arguments, "pipe");
    // The board is the one that holds the options.
    const std::string strOptions = FindOption(arguments, "file");
    SetRoot(strOptions.substr(0, strOptions.rfind("/vorn/volatile/")));
    const EExitStatus eStatus = Connect(strOptions, strFifo);
    Report(strFifo, "exit(" + std::to_string(eStatus) + ")");
    return eStatus;
}
