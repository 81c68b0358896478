#pragma once

#include "Basic/Result.h"

namespace JxTech
{

class CBlob;

// A file of the system, closed at the end of the object.
//
// Absolute paths go through the platform's root prefix.
class CFile
{
public:
    enum EFlags : unsigned
    {
        eWRITE_ONLY = 0x1,
        eREAD_WRITE = 0x2,
        eREAD_ONLY = 0x4,
        eCREATE = 0x100,
        eTRUNCATE = 0x200
    };
    using EMode = unsigned; // POSIX permission bits of a created file; never 0.
    enum ESeekPositions
    {
        eSTART = 0,
        eCURRENT = 1,
        eEND = 2
    };

    struct SStat
    {
        uint64_t m_uDevice;
        uint64_t m_uInode;
        uint32_t m_uMode;
        uint32_t m_uLinks;
        uint32_t m_uUserId;
        uint32_t m_uGroupId;
        uint64_t m_uSize;
        int64_t m_nAccessTime; // Seconds since 1970.
        int64_t m_nModificationTime;
        int64_t m_nStatusChangeTime;
        uint32_t m_uBlockSize;
        uint64_t m_uBlocks;
    };

    CFile() = default;
    ~CFile() { Close(); }
    CFile(const CFile&) = delete;
    CFile& operator=(const CFile&) = delete;

    // A file that exists and may not be created anew is opened without creation.
    JxResult Open(const char* pszPath, unsigned uFlags, EMode uMode);
    JxResult Close();
    bool IsOpen() const { return m_nDescriptor >= 0; }

    // The count of bytes, -1 on an error.
    int Read(void* pBuffer, unsigned uSize);
    int Write(const void* pData, unsigned uSize);
    int Seek(int nOffset, ESeekPositions ePosition); // The new position.

    JxResult Read(CBlob* pblob, unsigned uSize);
    JxResult ReadAll(CBlob* pblob);
    // All of it, or a failure.
    JxResult Write(const CBlob& rblob);
    JxResult Write(const CBlob& rblob, unsigned uMaxSize);
    JxResult SetSize(int nLength);
    JxResult Stat(SStat* pst) const;

private:
    int m_nDescriptor = -1;
};

namespace CFileTools
{
JxResult ChangeMode(const char* pszPath, CFile::EMode uMode);
JxResult Rename(const char* pszFrom, const char* pszTo); // Never replaces a file.
JxResult Remove(const char* pszPath);
JxResult MakeDirectory(const char* pszPath);
} // namespace CFileTools

// The same with a plain answer.
inline bool JxRemove(const char* pszPath)
{
    return JxSucceeded(CFileTools::Remove(pszPath));
}
inline bool JxChangeMode(const char* pszPath, CFile::EMode uMode)
{
    return JxSucceeded(CFileTools::ChangeMode(pszPath, uMode));
}
inline bool JxRename(const char* pszFrom, const char* pszTo)
{
    return JxSucceeded(CFileTools::Rename(pszFrom, pszTo));
}

} // namespace JxTech
