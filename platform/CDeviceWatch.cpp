/*
 * Provides a descriptor that turns readable when a device changes. Open keeps the device's own
 * descriptor, or for a plain file puts an inotify watch on its folder in its place. Forget empties
 * that watch, so that the next poll waits for a new change; for other devices it does nothing.
 */
#include "platform/CDeviceWatch.h"

#include "platform/Device.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include <climits>
#include <filesystem>

namespace JxTech
{

namespace
{

// Watches the folder, for an editor may put a new file in the place of the old one.
int WatchFolderOf(const char* pszPath)
{
    const int nFd = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    const std::string strFolder = std::filesystem::path(RootedPath(pszPath)).parent_path();
    // Other files in the folder wake the watcher too, so an event is a reason to look and no proof
    // of a change.
    if (nFd >= 0 && inotify_add_watch(nFd, strFolder.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO) < 0)
    {
        close(nFd);
        return -1;
    }
    return nFd;
}

} // namespace

bool CDeviceWatch::Open(const char* pszPath)
{
    Close();
    m_nFd = OpenDevice(pszPath, O_RDONLY);
    struct stat status;
    m_bPlainFile = m_nFd >= 0 && fstat(m_nFd, &status) == 0 && S_ISREG(status.st_mode);
    if (m_bPlainFile)
    {
        close(m_nFd);
        m_nFd = WatchFolderOf(pszPath);
    }
    return m_nFd >= 0;
}

void CDeviceWatch::Close()
{
    if (m_nFd >= 0)
    {
        close(m_nFd);
        m_nFd = -1;
    }
}

void CDeviceWatch::Forget()
{
    // Room for one event with the longest name; read fails if the next event does not fit.
    alignas(inotify_event) char acEvents[sizeof(inotify_event) + NAME_MAX + 1];
    // The watch does not block, so read fails once it is empty and the loop ends.
    while (m_bPlainFile && read(m_nFd, acEvents, sizeof acEvents) > 0)
    {
    }
}

} // namespace JxTech
