/*
 * Keeps downloaded content in a file and shows it as memory. InitializeForDownload opens a named
 * or a temporary file, Append adds to its end, and DownloadComplete maps it for reading. WriteFile
 * then gives the content a lasting name, by a hard link where that works and by a copy where it
 * does not. Release undoes everything and leaves the object ready for another download.
 */
#include "FileTransfer/CFileBlob.h"

#include "Basic/JxAssert.h"
#include "platform/Root.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr mode_t uOWNER_ONLY = 0600; // The content may hold passwords.

bool WriteAll(int nFile, const void* pData, size_t uSize)
{
    const char* pcRest = static_cast<const char*>(pData);
    while (uSize > 0)
    {
        // A write may take only part of the data, and a signal may interrupt it before it takes
        // any. The loop goes on with the rest; a result of 0 counts as a failure, or it might
        // never end.
        const ssize_t nWritten = TEMP_FAILURE_RETRY(write(nFile, pcRest, uSize));
        if (nWritten <= 0)
        {
            return false;
        }
        pcRest += nWritten;
        uSize -= nWritten;
    }
    return true;
}

} // namespace

JxResult CFileBlob::InitializeForDownload(const char* pszPath)
{
    if (!JX_ASSERT(m_nFile < 0))
    {
        return resFE_INVALID_STATE;
    }
    if (pszPath != nullptr)
    {
        m_nFile = open(RootedPath(pszPath).c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, uOWNER_ONLY);
    }
    else
    {
        m_strTempPath = RootedPath("/tmp/CFileBlobXXXXXX");
        // Replaces the six X in m_strTempPath by the name that it has chosen, which WriteFile and
        // Release need later. The file is created for its owner only.
        m_nFile = mkostemp(m_strTempPath.data(), O_CLOEXEC);
    }
    return JX_ASSERT_ERRNO(m_nFile >= 0, errno) ? resS_OK : resFE_FAIL;
}

JxResult CFileBlob::Append(const void* pData, size_t uSize)
{
    // The size is kept in 32 bits. The check subtracts instead of adding, so that it cannot
    // overflow itself.
    if (!JX_ASSERT(m_nFile >= 0) || uSize > UINT32_MAX - m_uSize || !WriteAll(m_nFile, pData, uSize))
    {
        return resFE_FAIL;
    }
    m_uSize += uSize;
    return resS_OK;
}

JxResult CFileBlob::DownloadComplete()
{
    if (!JX_ASSERT(m_nFile >= 0 && m_puContent == nullptr))
    {
        return resFE_INVALID_STATE;
    }
    // mmap refuses a length of 0. An empty download therefore succeeds without a mapping, and
    // GetFirstIndexPtr falls back to a constant.
    if (m_uSize > 0)
    {
        void* const pContent = mmap(nullptr, m_uSize, PROT_READ, MAP_PRIVATE, m_nFile, 0);
        if (!JX_ASSERT_ERRNO(pContent != MAP_FAILED, errno))
        {
            return resFE_FAIL;
        }
        m_puContent = static_cast<const uint8_t*>(pContent);
    }
    return resS_OK;
}

const uint8_t* CFileBlob::GetFirstIndexPtr() const
{
    return m_puContent != nullptr ? m_puContent : reinterpret_cast<const uint8_t*>(g_szEMPTY_STRING);
}

JxResult CFileBlob::WriteFile(const CString& rstrPath)
{
    const std::string strPath = RootedPath(rstrPath);
    JxResult res = resFE_FAIL;
    if (JX_ASSERT(m_puContent != nullptr))
    {
        // Most modules of a firmware pack go to the same file system: nothing needs to be copied.
        res = link(m_strTempPath.c_str(), strPath.c_str()) == 0 ? resS_OK : StoreContent(strPath);
    }
    // After a link the content has two names, and only the temporary one is removed here. A named
    // download has no temporary path, so its link fails and the content is copied.
    Release();
    return res;
}

JxResult CFileBlob::StoreContent(const std::string& strPath) const
{
    const int nFile = open(strPath.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, uOWNER_ONLY);
    if (nFile < 0)
    {
        return resFE_FAIL;
    }
    const bool bWritten = WriteAll(nFile, m_puContent, m_uSize);
    // Some file systems report a failed write only on closing, so both results count. A file that
    // is not complete is removed.
    if (close(nFile) != 0 || !bWritten)
    {
        unlink(strPath.c_str());
        return resFE_FAIL;
    }
    return resS_OK;
}

void CFileBlob::Release()
{
    if (m_puContent != nullptr)
    {
        // Needs m_uSize as it was when the file was mapped, which is why the size is cleared last.
        munmap(const_cast<uint8_t*>(m_puContent), m_uSize);
        m_puContent = nullptr;
    }
    if (m_nFile >= 0)
    {
        close(m_nFile);
        m_nFile = -1;
        // Only a file that was opened is removed: after a failed mkostemp the path is no file of
        // this object. A named download has an empty path here and stays.
        if (!m_strTempPath.empty())
        {
            unlink(m_strTempPath.c_str());
        }
    }
    m_strTempPath.clear();
    m_uSize = 0;
}

} // namespace JxTech
