#include "main/CHwWatchdog.h"

#include "Basic/FrameworkTraceNodes.h"
#include "platform/Device.h"

#include <fcntl.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

namespace
{

constexpr char szDEVICE[] = "/dev/watchdog";
constexpr char szTIMEOUT_MS[] = "10000\n";

} // namespace

void CHwWatchdog::Start()
{
    m_strFormerTimeout = "-1\n";
    m_nFd = OpenDevice(szDEVICE, O_RDWR);
    if (m_nFd < 0)
    {
        JxTrace2(nullptr, g_stAllTracesNode,
                 "CVornSystemManager::StartWatchdog: Failed to open watchdog device at \"%s\"", szDEVICE);
        return;
    }
    char acTimeout[10];
    const ssize_t nSize = read(m_nFd, acTimeout, sizeof acTimeout);
    if (nSize > 0)
    {
        m_strFormerTimeout = CString(std::string_view(acTimeout, nSize));
    }
    else
    {
        JxTrace2(
            nullptr, g_stAllTracesNode,
            "CVornSystemManager::StartWatchdog: Error reading current watchdog timeout, cannot read device <%s (%d)>",
            szDEVICE, m_nFd);
    }
    Write(szTIMEOUT_MS, "CVornSystemManager::StartWatchdog: Error starting");
}

void CHwWatchdog::Kick()
{
    if (m_nFd >= 0)
    {
        Write("reset\n", "Error kicking");
    }
}

void CHwWatchdog::Stop()
{
    if (m_nFd >= 0)
    {
        Write(m_strFormerTimeout, "Error stopping");
        close(std::exchange(m_nFd, -1));
    }
}

void CHwWatchdog::Write(std::string_view text, const char* pszWhat)
{
    if (WriteDevice(m_nFd, text.data(), text.size()) != static_cast<ssize_t>(text.size()))
    {
        JxTrace2(nullptr, g_stAllTracesNode, "%s watchdog, cannot write string <%.*s> to device <%s (%d)>", pszWhat,
                 static_cast<int>(text.size()), text.data(), szDEVICE, m_nFd);
    }
}

} // namespace JxTech
