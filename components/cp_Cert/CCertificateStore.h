#pragma once

#include "Config/SVornMsgInfo.h"
#include "Pki/CCertificate.h"

#include <set>
#include <vector>

namespace JxTech
{

// One folder of certificate files, and what they hold.
class CCertificateStore
{
public:
    struct SCertificateDescriptor
    {
        CString m_strFileName;
        CCertificate m_certificate;
    };

    // bWithKeys: each file also holds its certificate's private key.
    CCertificateStore(const char* pszName, bool bWithKeys) : m_pszName(pszName), m_bWithKeys(bWithKeys) {}

    static bool IsPlainName(std::string_view name); // It names a file within the folder, and a row of a table.

    const char* GetName() const { return m_pszName; }
    CString GetPath(const CString& rstrFileName) const;
    const std::vector<SCertificateDescriptor>& GetAll() const { return m_vecDescriptors; }
    const CCertificate* Find(const CString& rstrFileName) const;

    void Read(); // Passes over the files that it cannot use.
    const SVornMsgInfo* Add(const CString& rstrFileName, const CBlob& rblobContent); // Answers why not, or null.
    bool Remove(const CString& rstrFileName);

    // These deal with files alone: what they write counts from the next Read on.
    bool CopyFromProfile() const;
    bool RemoveFilesBut(const std::set<CString>& rsetNames) const;
    bool WriteFile(const CString& rstrFileName, std::string_view content) const;

private:
    struct SFault;

    const SFault* Decode(const CBlob& rblobContent, CCertificate& rCertificate) const; // Null when it is sound.

    const char* const m_pszName;
    const bool m_bWithKeys;
    std::vector<SCertificateDescriptor> m_vecDescriptors;
};

} // namespace JxTech
