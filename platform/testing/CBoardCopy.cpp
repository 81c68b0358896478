/*
 * Makes a temporary copy of the board by a script, then turns the process towards it through the
 * root and PATH, and undoes both at the end. Reading and writing go through RootedPath, so they
 * reach the copy only while its root is set.
 */
#include "platform/testing/CBoardCopy.h"

#include "platform/Root.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace JxTech
{

CBoardCopy::CBoardCopy() : m_strFolder("/tmp/board.XXXXXX"), m_strFormerPath(getenv("PATH"))
{
    // mkdtemp writes the final name over the X's in m_strFolder itself. The root and PATH change
    // only after both steps succeed, so a failure leaves them as they were.
    if (mkdtemp(m_strFolder.data()) == nullptr ||
        system((VORN_SOURCE_DIR "/scripts/copy-board " + m_strFolder).c_str()) != 0)
    {
        throw std::runtime_error("no copy of the played board in " + m_strFolder);
    }
    SetRoot(m_strFolder);
    setenv("PATH", (m_strFolder + "/sbin:" + m_strFormerPath).c_str(), 1);
}

CBoardCopy::~CBoardCopy()
{
    SetRoot("");
    setenv("PATH", m_strFormerPath.c_str(), 1);
    std::error_code ignored;
    // The error code keeps remove_all from throwing out of the destructor.
    std::filesystem::remove_all(m_strFolder, ignored);
}

std::string CBoardCopy::Read(std::string_view strPath) const
{
    std::ifstream file(RootedPath(strPath), std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

void CBoardCopy::Write(std::string_view strPath, std::string_view strContent) const
{
    const std::string strFile = RootedPath(strPath);
    if (std::filesystem::is_symlink(strFile))
    {
        std::filesystem::remove(strFile); // Behind it may be the machine's own.
    }
    std::ofstream(strFile, std::ios::binary) << strContent;
}

void CBoardCopy::PlayProgram(std::string_view strPath, std::string_view strScript) const
{
    Write(strPath, "#!/bin/sh\n" + std::string(strScript));
    // A new file is not executable by itself, and the shell could not run it.
    std::filesystem::permissions(RootedPath(strPath), std::filesystem::perms::owner_all);
}

void CBoardCopy::CopyDaemons() const
{
    if (system((VORN_SOURCE_DIR "/scripts/copy-daemons " + m_strFolder + " " VORN_PROGRAM_DIR).c_str()) != 0)
    {
        throw std::runtime_error("no daemons on the played board in " + m_strFolder);
    }
}

} // namespace JxTech
