#include "platform/testing/CBoardCopy.h"

#include "platform/Root.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace JxTech
{

CBoardCopy::CBoardCopy()
:   m_strFolder("/tmp/board.XXXXXX")
{
    if (mkdtemp(m_strFolder.data()) == nullptr
        || system((VORN_SOURCE_DIR "/scripts/copy-board " + m_strFolder).c_str()) != 0)
    {
        throw std::runtime_error("no copy of the played board in " + m_strFolder);
    }
    SetRoot(m_strFolder);
}

CBoardCopy::~CBoardCopy()
{
    SetRoot("");
    std::error_code ignored;
    std::filesystem::remove_all(m_strFolder, ignored);
}

std::string CBoardCopy::Read(std::string_view strPath) const
{
    std::ifstream file(RootedPath(strPath), std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
}

void CBoardCopy::Write(std::string_view strPath, std::string_view strContent) const
{
    std::ofstream(RootedPath(strPath), std::ios::binary) << strContent;
}

} // namespace JxTech
