/*
 * Plays a driver for the files in /dev/eth/ that name a link. A control request looks up the
 * carrier of the network interface that the link's own file names, and a write replaces the port's
 * file with the new settings. The paths are kept without the root, which is put before them at
 * each access.
 */
#include "platform/played/PlayedPorts.h"

#include "platform/Device.h"
#include "platform/Root.h"

#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

namespace JxTech
{

namespace
{

constexpr char szFOLDER[] = "/dev/eth/";
constexpr char szLINK_KEY[] = "link[0].device=";
constexpr unsigned long uREQUEST_CARRIER = 1;

// Empty when the driver file has no such line.
std::string ReadValue(const std::string& rstrPath, std::string_view key)
{
    std::ifstream file(RootedPath(rstrPath));
    for (std::string strLine; std::getline(file, strLine);)
    {
        if (strLine.starts_with(key))
        {
            return strLine.substr(key.size());
        }
    }
    return {};
}

class CPlayedPort final : public IPlayedDevice
{
public:
    CPlayedPort(const std::string& rstrPath, const std::string& rstrLinkPath)
        : m_strPath(rstrPath), m_strLinkPath(rstrLinkPath)
    {
    }
    ~CPlayedPort() override { close(m_nSocket); }

private:
    std::optional<int> Control(unsigned long uRequest, void*) override
    {
        if (uRequest != uREQUEST_CARRIER)
        {
            // Errors are answered as a negative errno.
            return -ENOTTY;
        }
        ifreq request{};
        // copy() adds no final zero; the cleared request and the byte left free provide it.
        m_strLink.copy(request.ifr_name, sizeof request.ifr_name - 1);
        // The socket serves only to reach the interface's flags. An interface that cannot be asked
        // counts as one without carrier.
        return ioctl(m_nSocket, SIOCGIFFLAGS, &request) == 0 && (request.ifr_flags & IFF_RUNNING) != 0;
    }

    std::optional<ssize_t> Write(const void* pData, size_t uSize) override
    {
        const std::string_view order(static_cast<const char*>(pData), uSize);
        // Opening empties the file, so the link's line has to be written again, or
        // PlayEthernetPorts would no longer find the port.
        std::ofstream(RootedPath(m_strPath)) << szLINK_KEY << m_strLinkPath << '\n'
                                             << (order == "autoneg=on" ? "speed=100\nduplex=full" : order) << '\n';
        return uSize;
    }

    const std::string m_strPath;
    const std::string m_strLinkPath;
    // Needs m_strLinkPath, which must therefore stay declared above it.
    const std::string m_strLink = ReadValue(m_strLinkPath, "interface=");
    const int m_nSocket = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

} // namespace

void PlayEthernetPorts()
{
    std::error_code ignored;
    // Without the folder the iterator is at its end at once, and no port is played.
    for (const auto& rFile : std::filesystem::directory_iterator(RootedPath(szFOLDER), ignored))
    {
        const std::string strPath = szFOLDER + rFile.path().filename().string();
        if (const std::string strLinkPath = ReadValue(strPath, szLINK_KEY); !strLinkPath.empty())
        {
            PlayDevice(strPath, std::make_shared<CPlayedPort>(strPath, strLinkPath));
        }
    }
}

} // namespace JxTech
