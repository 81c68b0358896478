#include "Kernel/CFile.h"

#include "Cap/CBlob.h"
#include "platform/Root.h"

#include <algorithm>
#include <climits>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

namespace
{

// Two flags of the system's own that exclude each other; neither changes how a file is opened here.
constexpr unsigned uEXCLUSIVE_FLAGS = 0x40000 | 0x80000;

// Answers false for a combination that makes no sense.
bool TranslateFlags(unsigned uFlags, int& rnSystemFlags)
{
    constexpr unsigned uACCESS = CFile::eWRITE_ONLY | CFile::eREAD_WRITE | CFile::eREAD_ONLY;
    constexpr unsigned uCHANGES = CFile::eCREATE | CFile::eTRUNCATE;

    if (uFlags == 0 || (uFlags & uEXCLUSIVE_FLAGS) == uEXCLUSIVE_FLAGS)
    {
        return false;
    }
    rnSystemFlags =
        O_CLOEXEC | ((uFlags & CFile::eCREATE) != 0 ? O_CREAT : 0) | ((uFlags & CFile::eTRUNCATE) != 0 ? O_TRUNC : 0);
    switch (uFlags & uACCESS)
    {
    case 0:
    case CFile::eREAD_WRITE:
        rnSystemFlags |= O_RDWR;
        return true;
    case CFile::eWRITE_ONLY:
        rnSystemFlags |= O_WRONLY;
        return true;
    case CFile::eREAD_ONLY:
        rnSystemFlags |= O_RDONLY;
        return (uFlags & uCHANGES) == 0;
    default:
        return false;
    }
}

JxResult FromSystem(int nResult)
{
    return nResult == 0 ? resS_OK : resFE_FAIL;
}

} // namespace

JxResult CFile::Open(const char* pszPath, unsigned uFlags, EMode uMode)
{
    if (IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    int nSystemFlags;
    if (pszPath == nullptr || uMode == 0 || !TranslateFlags(uFlags, nSystemFlags))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const std::string strPath = RootedPath(pszPath);
    m_nDescriptor = open(strPath.c_str(), nSystemFlags, uMode);
    if (m_nDescriptor < 0 && (nSystemFlags & O_CREAT) != 0)
    {
        m_nDescriptor = open(strPath.c_str(), nSystemFlags & ~O_CREAT);
    }
    return IsOpen() ? resS_OK : resFE_FAIL;
}

JxResult CFile::Close()
{
    // The system gives the descriptor back even when it reports an error.
    const int nDescriptor = std::exchange(m_nDescriptor, -1);
    return nDescriptor < 0 ? resS_OK : FromSystem(close(nDescriptor));
}

int CFile::Read(void* pBuffer, unsigned uSize)
{
    return pBuffer == nullptr
               ? -1
               : static_cast<int>(TEMP_FAILURE_RETRY(read(m_nDescriptor, pBuffer, std::min<unsigned>(uSize, INT_MAX))));
}

int CFile::Write(const void* pData, unsigned uSize)
{
    return pData == nullptr
               ? -1
               : static_cast<int>(TEMP_FAILURE_RETRY(write(m_nDescriptor, pData, std::min<unsigned>(uSize, INT_MAX))));
}

int CFile::Seek(int nOffset, ESeekPositions ePosition)
{
    static_assert(eSTART == SEEK_SET && eCURRENT == SEEK_CUR && eEND == SEEK_END);
    const off_t nPosition = lseek(m_nDescriptor, nOffset, ePosition);
    return nPosition <= INT_MAX ? static_cast<int>(nPosition) : -1;
}

JxResult CFile::Read(CBlob* pblob, unsigned uSize)
{
    if (!IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    if (pblob == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (JxFailed(pblob->ReserveCapacity(uSize)))
    {
        return resFE_FAIL;
    }
    const int nRead = uSize == 0 ? 0 : Read(pblob->GetFirstIndexPtr(), uSize);
    return nRead < 0 ? resFE_FAIL : pblob->Resize(nRead);
}

JxResult CFile::ReadAll(CBlob* pblob)
{
    if (!IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    if (pblob == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const int nSize = Seek(0, eEND);
    return nSize < 0 || Seek(0, eSTART) != 0 ? resFE_FAIL : Read(pblob, nSize);
}

JxResult CFile::Write(const CBlob& rblob)
{
    return Write(rblob, rblob.GetSize());
}

JxResult CFile::Write(const CBlob& rblob, unsigned uMaxSize)
{
    if (!IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    if (rblob.GetFirstIndexPtr() == nullptr)
    {
        return resFE_FAIL;
    }
    std::span<const uint8_t> rest = rblob.Span().first(std::min(uMaxSize, rblob.GetSize()));
    while (!rest.empty())
    {
        const int nWritten = Write(rest.data(), rest.size());
        if (nWritten <= 0)
        {
            return resFE_FAIL;
        }
        rest = rest.subspan(nWritten);
    }
    return resS_OK;
}

JxResult CFile::SetSize(int nLength)
{
    if (!IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    if (nLength < 0)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const off_t nPosition = lseek(m_nDescriptor, 0, SEEK_CUR);
    if (ftruncate(m_nDescriptor, nLength) != 0)
    {
        return resFE_FAIL;
    }
    lseek(m_nDescriptor, std::min<off_t>(nPosition, nLength), SEEK_SET);
    return resS_OK;
}

JxResult CFile::Stat(SStat* pst) const
{
    if (!IsOpen())
    {
        return resFE_INVALID_STATE;
    }
    if (pst == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    struct stat st;
    if (fstat(m_nDescriptor, &st) != 0)
    {
        return resFE_FAIL;
    }
    *pst = {
        .m_uDevice = st.st_dev,
        .m_uInode = st.st_ino,
        .m_uMode = st.st_mode,
        .m_uLinks = static_cast<uint32_t>(st.st_nlink),
        .m_uUserId = st.st_uid,
        .m_uGroupId = st.st_gid,
        .m_uSize = static_cast<uint64_t>(st.st_size),
        .m_nAccessTime = st.st_atime,
        .m_nModificationTime = st.st_mtime,
        .m_nStatusChangeTime = st.st_ctime,
        .m_uBlockSize = static_cast<uint32_t>(st.st_blksize),
        .m_uBlocks = static_cast<uint64_t>(st.st_blocks),
    };
    return resS_OK;
}

namespace CFileTools
{

JxResult ChangeMode(const char* pszPath, CFile::EMode uMode)
{
    return pszPath == nullptr ? resFE_INVALID_ARGUMENT : FromSystem(chmod(RootedPath(pszPath).c_str(), uMode));
}

JxResult Rename(const char* pszFrom, const char* pszTo)
{
    if (pszFrom == nullptr || pszTo == nullptr)
    {
        return resFE_INVALID_ARGUMENT;
    }
    return FromSystem(
        renameat2(AT_FDCWD, RootedPath(pszFrom).c_str(), AT_FDCWD, RootedPath(pszTo).c_str(), RENAME_NOREPLACE));
}

JxResult Remove(const char* pszPath)
{
    return pszPath == nullptr ? resFE_INVALID_ARGUMENT : FromSystem(unlink(RootedPath(pszPath).c_str()));
}

JxResult MakeDirectory(const char* pszPath)
{
    return pszPath == nullptr ? resFE_INVALID_ARGUMENT : FromSystem(mkdir(RootedPath(pszPath).c_str(), 0775));
}

} // namespace CFileTools

} // namespace JxTech
