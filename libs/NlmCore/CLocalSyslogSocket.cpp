#include "NlmCore/CLocalSyslogSocket.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Basic/JxAssert.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"
#include "platform/Root.h"

#include <charconv>
#include <cstring>
#include <filesystem>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szPATH[] = "/dev/log";
constexpr size_t uPRIORITY_LENGTH = 5;    // "<190>"
constexpr size_t uTIME_STAMP_LENGTH = 16; // "Dec 26 08:00:00 "
constexpr size_t uMAX_DATAGRAM = 1023;

// The board may keep the socket elsewhere, behind a link.
std::string FindSocketPath()
{
    std::error_code error;
    const std::filesystem::path target = std::filesystem::read_symlink(RootedPath(szPATH), error);
    const std::filesystem::path folder = std::filesystem::path(szPATH).parent_path();
    return RootedPath(error ? szPATH : (folder / target).lexically_normal().string());
}

// From "<184>" to "<191>".
bool IsLocal7(std::string_view line)
{
    constexpr unsigned uLOCAL7 = 23;
    const char* const pEnd = line.data() + uPRIORITY_LENGTH - 1;
    unsigned uPriority = 0;
    return line[0] == '<' && *pEnd == '>' && std::from_chars(line.data() + 1, pEnd, uPriority).ptr == pEnd &&
           uPriority / 8 == uLOCAL7;
}

} // namespace

void CLocalSyslogSocket::Open(ISocketService* pSocketService)
{
    const std::string strPath = FindSocketPath();
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (!JX_ASSERT(strPath.size() < sizeof address.sun_path))
    {
        return;
    }
    strPath.copy(address.sun_path, strPath.size());
    unlink(strPath.c_str());

    m_nSocket = socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
    m_service = CEComPtr<ISocketService>::Share(pSocketService);
    const char* const pszFault =
        m_nSocket < 0 ? "Could not get file descriptor for socket"
        : bind(m_nSocket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0
            ? "Could not connect to socket"
        : chmod(strPath.c_str(), 0666) != 0                                       ? "Could not set permission on"
        : JxFailed(m_service->RegisterSocket(m_nSocket, this, nullptr))           ? "Cannot register socket"
        : JxFailed(m_service->EnableEventsDetection(m_nSocket, eSOCKET_READABLE)) ? "Cannot enable event for socket"
                                                                                  : nullptr;
    if (pszFault != nullptr)
    {
        JxTrace2(nullptr, g_stAllTracesNode, "InternalActivateA: %s %s.", pszFault, szPATH);
        Close();
    }
}

void CLocalSyslogSocket::Close()
{
    if (m_nSocket >= 0)
    {
        void* pIgnored = nullptr;
        m_service->UnregisterSocket(m_nSocket, &pIgnored);
        close(std::exchange(m_nSocket, -1));
    }
    m_service.Reset();
}

void CLocalSyslogSocket::EvSocketServiceMgrAwaken(int, unsigned, void*)
{
    ReadLine();
    const JxResult res = m_service->EnableEventsDetection(m_nSocket, eSOCKET_READABLE);
    JX_ASSERT(JxSucceeded(res));
}

void CLocalSyslogSocket::ReadLine()
{
    char acDatagram[uMAX_DATAGRAM];
    const ssize_t nLength = recv(m_nSocket, acDatagram, sizeof acDatagram, MSG_TRUNC);
    if (nLength > static_cast<ssize_t>(sizeof acDatagram))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "A local syslog line of %zd characters is too long.", nLength);
        return;
    }
    std::string_view line(acDatagram, std::max<ssize_t>(nLength, 0));
    line = line.substr(0, line.find_last_not_of(std::string_view("\0\r\n", 3)) + 1);
    if (line.size() <= uPRIORITY_LENGTH + uTIME_STAMP_LENGTH || !IsLocal7(line))
    {
        return;
    }
    // The priority takes the place of the time stamp's end.
    memmove(acDatagram + uTIME_STAMP_LENGTH, acDatagram, uPRIORITY_LENGTH);
    CNlmCoreSyslogLogger::Instance()->ForwardLine(line.substr(uTIME_STAMP_LENGTH));
}

} // namespace JxTech
