#include "Config/ReplaceFile.h"

#include "platform/Root.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <fstream>
#include <unistd.h>

namespace JxTech
{

namespace
{

class CDescriptor
{
public:
    CDescriptor(const std::string& rstrPath, int nFlags) : m_n(open(rstrPath.c_str(), nFlags | O_CLOEXEC, 0600)) {}
    ~CDescriptor()
    {
        if (m_n >= 0)
        {
            close(m_n);
        }
    }
    CDescriptor(const CDescriptor&) = delete;
    CDescriptor& operator=(const CDescriptor&) = delete;

    bool Write(std::string_view content) const
    {
        while (!content.empty())
        {
            const ssize_t nWritten = write(m_n, content.data(), content.size());
            if (nWritten < 0 && errno != EINTR)
            {
                return false;
            }
            content.remove_prefix(nWritten < 0 ? 0 : nWritten);
        }
        return true;
    }
    bool Flush() const { return fsync(m_n) == 0; }
    bool IsOpen() const { return m_n >= 0; }

private:
    const int m_n;
};

} // namespace

JxResult ReplaceFile(const CString& rstrPath, std::string_view content, const CString& rstrArrival)
{
    const std::string strPath = RootedPath(rstrPath);
    const std::string strNew = rstrArrival.IsEmpty() ? strPath + ".new" : RootedPath(rstrArrival);
    unlink(strNew.c_str()); // Left behind by a power cut, perhaps with other rights.
    {
        const CDescriptor file(strNew, O_WRONLY | O_CREAT | O_EXCL);
        if (!file.IsOpen() || !file.Write(content) || !file.Flush())
        {
            unlink(strNew.c_str());
            return resFE_FAIL;
        }
    }
    if (rename(strNew.c_str(), strPath.c_str()) != 0)
    {
        unlink(strNew.c_str());
        return resFE_FAIL;
    }
    CDescriptor(strPath.substr(0, strPath.rfind('/') + 1), O_RDONLY | O_DIRECTORY).Flush();
    return resS_OK;
}

bool ReadWholeFile(const CString& rstrPath, std::string& rstrContent, size_t uMaxSize)
{
    rstrContent.clear();
    std::ifstream file(RootedPath(rstrPath), std::ios::binary);
    char acPiece[4096];
    while (file.read(acPiece, sizeof acPiece) || file.gcount() > 0)
    {
        rstrContent.append(acPiece, static_cast<size_t>(file.gcount()));
        if (rstrContent.size() > uMaxSize)
        {
            return false;
        }
    }
    return file.eof();
}

} // namespace JxTech
