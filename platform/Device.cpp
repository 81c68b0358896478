/*
 * Opens, writes, controls and maps devices, with a played device answering in the system's place
 * where one is registered. OpenDevice finds it by path and notes the identity of the opened file;
 * the other calls find it again by that identity. An empty answer from the played device passes
 * the call on to the system. PlayDevice must therefore come before the open that is to reach the
 * device.
 */
#include "platform/Device.h"

#include "platform/Root.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <map>
#include <shared_mutex>
#include <string>
#include <vector>

namespace JxTech
{

namespace
{

// Knows which played device stands behind a descriptor. The file's identity tells, not the number:
// descriptors are duplicated, closed and given out again without passing here.
class CPlayedDevices
{
public:
    static CPlayedDevices& Instance()
    {
        // Not destroyed at exit, so threads that still use devices by then find it whole.
        static CPlayedDevices& rDevices = *new CPlayedDevices;
        return rDevices;
    }

    void Play(std::string_view strPath, std::shared_ptr<IPlayedDevice> spDevice)
    {
        std::lock_guard lock(m_mutex);
        m_mapPaths[std::string(strPath)] = std::move(spDevice);
        // Set under the lock and after the entry, so whoever sees it and then takes the lock finds
        // the device.
        m_bAny = true;
    }

    std::shared_ptr<IPlayedDevice> Find(std::string_view strPath)
    {
        if (!m_bAny)
        {
            return nullptr;
        }
        std::shared_lock lock(m_mutex);
        const auto it = m_mapPaths.find(strPath);
        // The caller gets a share of its own, so the device lives through the call that follows,
        // which runs without this lock.
        return it == m_mapPaths.end() ? nullptr : it->second;
    }

    std::shared_ptr<IPlayedDevice> Find(int nFd)
    {
        struct stat status;
        if (!m_bAny || fstat(nFd, &status) != 0)
        {
            return nullptr;
        }
        std::shared_lock lock(m_mutex);
        const auto it = std::ranges::find_if(m_vecOpen, [&](const SOpen& rOpen) { return rOpen.IsFile(status); });
        return it == m_vecOpen.end() ? nullptr : it->spDevice;
    }

    void OnOpened(int nFd, std::shared_ptr<IPlayedDevice> spDevice)
    {
        struct stat status;
        if (!m_bAny || fstat(nFd, &status) != 0)
        {
            return;
        }
        std::lock_guard lock(m_mutex);
        // The system gives an inode number out again once its file is gone, so an old entry could
        // name the wrong device. It goes even when no played device comes in its place, or a plain
        // file would be answered by a stranger.
        std::erase_if(m_vecOpen, [&](const SOpen& rOpen) { return rOpen.IsFile(status); });
        if (spDevice != nullptr)
        {
            m_vecOpen.push_back({status.st_dev, status.st_ino, std::move(spDevice)});
        }
    }

private:
    struct SOpen
    {
        dev_t device;
        ino_t inode;
        std::shared_ptr<IPlayedDevice> spDevice;

        bool IsFile(const struct stat& rStatus) const { return device == rStatus.st_dev && inode == rStatus.st_ino; }
    };

    std::atomic<bool> m_bAny = false; // False for ever on the board, which then pays nothing.
    std::shared_mutex m_mutex;
    // std::less<> lets Find search with a string_view without making a string.
    std::map<std::string, std::shared_ptr<IPlayedDevice>, std::less<>> m_mapPaths;
    // Holds one entry for a file, however many descriptors lead to it. Closing does not remove it;
    // the next open of the same file does.
    std::vector<SOpen> m_vecOpen;
};

// Turns a driver's answer into that of a system call.
template <class T>
T Answer(T nResult)
{
    if (nResult >= 0)
    {
        return nResult;
    }
    // Drivers answer with the negated error: -EBUSY, which is -16 on Linux, becomes errno 16 and
    // the result -1.
    errno = static_cast<int>(-nResult);
    return -1;
}

// Owns the mapped window and unmaps it at its end. An odd offset or one outside reads as 0 and
// writes nothing. Through volatile each access really takes place, in the order written.
class CMappedRegisters : public IDspRegisters
{
public:
    static constexpr size_t uSIZE = 256;

    explicit CMappedRegisters(void* pWindow) : m_pWindow(static_cast<volatile uint8_t*>(pWindow)) {}
    ~CMappedRegisters() override { munmap(const_cast<uint8_t*>(m_pWindow), uSIZE); }

    uint16_t Read(size_t uOffset) override { return IsInside(uOffset) ? *At(uOffset) : 0; }
    void Write(size_t uOffset, uint16_t uWord) override
    {
        if (IsInside(uOffset))
        {
            *At(uOffset) = uWord;
        }
    }

private:
    static bool IsInside(size_t uOffset)
    {
        // The last word begins at 254. Subtracting from the size, instead of adding to the offset,
        // keeps a huge offset from wrapping round into the window.
        return uOffset <= uSIZE - sizeof(uint16_t) && uOffset % sizeof(uint16_t) == 0;
    }
    volatile uint16_t* At(size_t uOffset) { return reinterpret_cast<volatile uint16_t*>(m_pWindow + uOffset); }

    volatile uint8_t* const m_pWindow;
};

} // namespace

int OpenDevice(const char* pszPath, int nFlags)
{
    CPlayedDevices& rDevices = CPlayedDevices::Instance();
    const std::shared_ptr<IPlayedDevice> spDevice = rDevices.Find(std::string_view(pszPath));
    // No value means that the file is to be opened in the ordinary way. A negative value is an
    // answer too: it becomes errno and nothing else is tried.
    const std::optional<int> nOwnFd = spDevice != nullptr ? spDevice->Open(nFlags) : std::nullopt;
    const int nFd = nOwnFd ? Answer(*nOwnFd) : open(RootedPath(pszPath).c_str(), nFlags | O_CLOEXEC, 0644);
    if (nFd >= 0)
    {
        // Also called without a played device, to drop what an earlier file of the same identity
        // has left.
        rDevices.OnOpened(nFd, spDevice);
    }
    return nFd;
}

ssize_t WriteDevice(int nFd, const void* pData, size_t uSize)
{
    if (const std::shared_ptr<IPlayedDevice> spDevice = CPlayedDevices::Instance().Find(nFd))
    {
        // A device may take some writes and decline others; the declined ones go into the file
        // behind the descriptor.
        if (const std::optional<ssize_t> nAnswer = spDevice->Write(pData, uSize))
        {
            return Answer(*nAnswer);
        }
    }
    return write(nFd, pData, uSize);
}

int ControlDevice(int nFd, unsigned long uRequest, int nArgument)
{
    // By way of intptr_t a negative number keeps its sign when it is widened: -1 arrives as -1
    // when the receiver casts it back.
    return ControlDevice(nFd, uRequest, reinterpret_cast<void*>(static_cast<intptr_t>(nArgument)));
}

int ControlDevice(int nFd, unsigned long uRequest, void* pArgument)
{
    if (const std::shared_ptr<IPlayedDevice> spDevice = CPlayedDevices::Instance().Find(nFd))
    {
        if (const std::optional<int> nAnswer = spDevice->Control(uRequest, pArgument))
        {
            return Answer(*nAnswer);
        }
    }
    return ioctl(nFd, uRequest, pArgument);
}

std::unique_ptr<IDspRegisters> MapDspRegisters(int nFd)
{
    if (const std::shared_ptr<IPlayedDevice> spDevice = CPlayedDevices::Instance().Find(nFd))
    {
        // A played device without registers gives null, and the file behind the descriptor is then
        // tried like a real one.
        if (std::unique_ptr<IDspRegisters> upRegisters = spDevice->MapDspRegisters())
        {
            return upRegisters;
        }
    }
    struct stat status;
    if (fstat(nFd, &status) != 0)
    {
        return nullptr;
    }
    // Touching memory behind the end of a plain file would end the process.
    if (S_ISREG(status.st_mode))
    {
        errno = ENODEV;
        return nullptr;
    }
    // The mapping outlasts the descriptor, so the caller may close nFd while it uses the
    // registers.
    void* pWindow = mmap(nullptr, CMappedRegisters::uSIZE, PROT_READ | PROT_WRITE, MAP_SHARED, nFd, 0);
    return pWindow == MAP_FAILED ? nullptr : std::make_unique<CMappedRegisters>(pWindow);
}

void PlayDevice(std::string_view strPath, std::shared_ptr<IPlayedDevice> spDevice)
{
    // A second device for the same path serves later opens; files that are already open keep the
    // first.
    CPlayedDevices::Instance().Play(strPath, std::move(spDevice));
}

} // namespace JxTech
