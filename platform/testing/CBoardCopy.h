#pragma once

#include <string>
#include <string_view>

namespace JxTech
{

// Gives a test a played board of its own: a fresh copy in a temporary folder, which is the root while the object lives,
// and whose programs come before the machine's. One at a time in a process. For tests only: link platform_testing.
class CBoardCopy
{
public:
    CBoardCopy();
    ~CBoardCopy();
    CBoardCopy(const CBoardCopy&) = delete;
    CBoardCopy& operator=(const CBoardCopy&) = delete;

    // Both take the plain path, "/dev/watchdog". A missing file reads as an empty text.
    std::string Read(std::string_view strPath) const;
    void Write(std::string_view strPath, std::string_view strContent) const;

    // Puts a shell script in the place of one of the board's programs, "/sbin/modprobe".
    void PlayProgram(std::string_view strPath, std::string_view strScript) const;

    // Gives it its daemons. The test's program needs add_dependencies(NAME_test played_daemons).
    void CopyDaemons() const;

private:
    std::string m_strFolder;
    const std::string m_strFormerPath;
};

} // namespace JxTech
