#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

namespace JxTech
{

// The board's devices. Any thread may call these functions; they answer as the system calls do,
// -1 with errno on failure.

// Opens a driver file by its plain path. read, lseek, fstat, dup, poll and close work on the
// descriptor as on any other; it is closed on exec.
int OpenDevice(const char* pszPath, int nFlags);

ssize_t WriteDevice(int nFd, const void* pData, size_t uSize);

// ioctl, with an argument that the driver takes as a value or as an address.
int ControlDevice(int nFd, unsigned long uRequest, int nArgument = 0);
int ControlDevice(int nFd, unsigned long uRequest, void* pArgument);

// The 16-bit registers of a voice DSP, by byte offset into the device's mapped window. An access
// may have an effect of its own: one register counts the DSP's address up.
//
// An offset outside the window reads 0 and writes nothing. Closing the descriptor leaves it usable.
class IDspRegisters
{
public:
    virtual ~IDspRegisters() = default;
    virtual uint16_t Read(size_t uOffset) = 0;
    virtual void Write(size_t uOffset, uint16_t uWord) = 0;
};

// Null with errno when the device has no registers.
std::unique_ptr<IDspRegisters> MapDspRegisters(int nFd);

// Plays what a plain file cannot. Every call comes before the file underneath sees it and is
// answered as by a driver: a result, or a negated errno to refuse. Without an answer the file
// itself does the work. Calls come from any thread, several at once.
class IPlayedDevice
{
public:
    virtual ~IPlayedDevice() = default;

    // May answer a descriptor of its own, a pipe or a socket say, to decide when it can be read.
    virtual std::optional<int> Open(int nFlags) { return std::nullopt; }
    virtual std::optional<ssize_t> Write(const void* pData, size_t uSize) { return std::nullopt; }
    // pArgument holds the value itself where the request takes a value.
    virtual std::optional<int> Control(unsigned long uRequest, void* pArgument) { return std::nullopt; }
    virtual std::unique_ptr<IDspRegisters> MapDspRegisters() { return nullptr; }
};

// The device plays the plain path for every later OpenDevice; null ends that. Descriptors that are
// open keep the device they were opened with.
void PlayDevice(std::string_view strPath, std::shared_ptr<IPlayedDevice> spDevice);

} // namespace JxTech
