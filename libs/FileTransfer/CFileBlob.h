#pragma once

#include "Cap/CString.h"

#include <string>

namespace JxTech
{

// The content of a download. It lies in a file, so that a large one takes no memory, and is read like an array.
//
// Used by one thread at a time. The file goes with the object.
class CFileBlob
{
public:
    CFileBlob() = default;
    ~CFileBlob() { Release(); }
    CFileBlob(const CFileBlob&) = delete;
    CFileBlob& operator=(const CFileBlob&) = delete;

    // Without a path the file is a temporary one; a named file stays when the object goes.
    JxResult InitializeForDownload(const char* pszPath = nullptr);
    // All of it, or a failure.
    JxResult Append(const void* pData, size_t uSize);
    // From now on the content can be read.
    JxResult DownloadComplete();

    const uint8_t* GetFirstIndexPtr() const; // Never null.
    unsigned GetSize() const { return m_uSize; }

    // Stores the content in a file of that name, which may exist. The blob is empty afterwards, whatever the result.
    // An empty content is refused.
    JxResult WriteFile(const CString& rstrPath);
    void Release();

private:
    JxResult StoreContent(const std::string& strPath) const;

    int m_nFile = -1;
    std::string m_strTempPath;            // As it is opened.
    const uint8_t* m_puContent = nullptr; // The mapped file.
    unsigned m_uSize = 0;
};

} // namespace JxTech
