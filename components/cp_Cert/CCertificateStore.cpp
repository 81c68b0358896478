#include "cp_Cert/CCertificateStore.h"

#include "Config/ReplaceFile.h"
#include "Csb/PlainFileName.h"
#include "Csb/VornStorage.h"
#include "Kernel/CFile.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "platform/Root.h"

#include <algorithm>
#include <filesystem>

namespace JxTech
{

// What may be wrong with the content of a file, and how the traces of Read and of Add say it.
struct CCertificateStore::SFault
{
    SVornMsgInfo m_stMessage;
    const char* m_pszInRead;
    const char* m_pszInAdd;
};

namespace
{

constexpr SVornMsgInfo ms_stNOT_WRITTEN{"UnableToTransferInternalError", 70, eSEV_ERROR};
constexpr SVornMsgInfo ms_stINVALID_CERTIFICATE{"InvalidCertificate", 110, eSEV_ERROR};
constexpr SVornMsgInfo ms_stEXISTS{"UnableToStoreCertificateExists", 120, eSEV_ERROR};
constexpr SVornMsgInfo ms_stFILE_EXISTS{"UnableToStoreCertificateExists", 120, eSEV_WARNING};
constexpr SVornMsgInfo ms_stKEY_MISSING{"PrivateKeyMissing", 130, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNAME_TOO_LONG{"UnableToStoreFileNameTooLong", 140, eSEV_ERROR};
constexpr SVornMsgInfo ms_stNAME_INVALID{"UnableToStoreFileNameInvalid", 145, eSEV_ERROR};

constexpr unsigned uMAX_NAME_SIZE = 50;

void Trace(const char* pszText)
{
    VornDiagnosticTrace(ePACKAGE_INITIALIZATION, eTRACE_ERROR, "%s", pszText);
}

// In the order of the names.
std::vector<CString> ListFolder(const CString& rstrFolder)
{
    std::vector<CString> vecNames;
    std::error_code error;
    for (std::filesystem::directory_iterator it(RootedPath(rstrFolder), error), end; it != end; it.increment(error))
    {
        vecNames.emplace_back(it->path().filename().c_str());
    }
    std::sort(vecNames.begin(), vecNames.end());
    return vecNames;
}

// The library compares the public half, which a private key has too.
bool IsKeyOf(const CPrivateKey& rKey, const CCertificate& rCertificate)
{
    CPublicKey ofCertificate;
    CPublicKey ofKey;
    EVP_PKEY* pKey = nullptr;
    return JxSucceeded(rCertificate.GetPublicKey(&ofCertificate)) && JxSucceeded(rKey.GetKey(&pKey)) &&
           JxSucceeded(ofKey.SetKey(pKey)) && ofKey == ofCertificate;
}

} // namespace

bool CCertificateStore::IsPlainName(std::string_view name)
{
    return IsPlainFileName(name) && std::ranges::all_of(name, [](char c) { return ' ' <= c && c <= '~'; });
}

CString CCertificateStore::GetPath(const CString& rstrFileName) const
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, "Cert",
                                 m_pszName) +
           '/' + rstrFileName;
}

const CCertificate* CCertificateStore::Find(const CString& rstrFileName) const
{
    const auto it = std::ranges::find(m_vecDescriptors, rstrFileName, &SCertificateDescriptor::m_strFileName);
    return it == m_vecDescriptors.end() ? nullptr : &it->m_certificate;
}

void CCertificateStore::Read()
{
    m_vecDescriptors.clear();
    for (const CString& rstrName : ListFolder(GetPath({})))
    {
        std::string strContent;
        CCertificate certificate;
        if (!IsPlainName(rstrName) || !ReadWholeFile(GetPath(rstrName), strContent))
        {
            VornDiagnosticTrace(ePACKAGE_INITIALIZATION, eTRACE_ERROR,
                                "CCertService::InitializeCertificateDescriptors Certificate file read failed: %s.",
                                GetPath(rstrName).CStr());
        }
        else if (const SFault* const pstFault =
                     Decode(CBlob(strContent.data(), static_cast<unsigned>(strContent.size())), certificate))
        {
            Trace(pstFault->m_pszInRead);
        }
        else
        {
            m_vecDescriptors.push_back({rstrName, certificate});
        }
    }
}

const SVornMsgInfo* CCertificateStore::Add(const CString& rstrFileName, const CBlob& rblobContent)
{
    if (rstrFileName.GetSize() > uMAX_NAME_SIZE)
    {
        return &ms_stNAME_TOO_LONG;
    }
    if (!IsPlainName(rstrFileName))
    {
        return &ms_stNAME_INVALID;
    }
    if (Find(rstrFileName) != nullptr)
    {
        // A script brings it each time that it runs.
        if (std::string strPresent;
            ReadWholeFile(GetPath(rstrFileName), strPresent) && strPresent == rblobContent.View())
        {
            return &ms_stFILE_EXISTS;
        }
        Trace("CCertService::StoreCertificateS Certificate file already exists.");
        return &ms_stEXISTS;
    }
    CCertificate certificate;
    if (const SFault* const pstFault = Decode(rblobContent, certificate))
    {
        Trace(pstFault->m_pszInAdd);
        return &pstFault->m_stMessage;
    }
    if (!WriteFile(rstrFileName, rblobContent.View()))
    {
        Trace("CCertService::StoreCertificateS certificate file could not be written.");
        return &ms_stNOT_WRITTEN;
    }
    m_vecDescriptors.push_back({rstrFileName, certificate});
    return nullptr;
}

bool CCertificateStore::Remove(const CString& rstrFileName)
{
    if (Find(rstrFileName) == nullptr || !JxRemove(GetPath(rstrFileName).CStr()))
    {
        Trace("CCertService::DeleteCertificate Certificate file deletion failed.");
        return false;
    }
    std::erase_if(m_vecDescriptors,
                  [&](const SCertificateDescriptor& rst) { return rst.m_strFileName == rstrFileName; });
    return true;
}

bool CCertificateStore::CopyFromProfile() const
{
    const CString strFolder = VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                    eSTORAGE_ENTITY_PROFILE, "", "Certificates/") +
                              m_pszName;
    bool bAll = true;
    for (const CString& rstrName : ListFolder(strFolder))
    {
        if (std::string strContent; ReadWholeFile(strFolder + '/' + rstrName, strContent))
        {
            bAll &= WriteFile(rstrName, strContent);
        }
    }
    return bAll;
}

bool CCertificateStore::RemoveFilesBut(const std::set<CString>& rsetNames) const
{
    bool bAll = true;
    for (const CString& rstrName : ListFolder(GetPath({})))
    {
        bAll &= rsetNames.contains(rstrName) || JxRemove(GetPath(rstrName).CStr());
    }
    return bAll;
}

bool CCertificateStore::WriteFile(const CString& rstrFileName, std::string_view content) const
{
    std::error_code error;
    std::filesystem::create_directories(RootedPath(GetPath({})), error);
    return JxSucceeded(ReplaceFile(GetPath(rstrFileName), content));
}

const CCertificateStore::SFault* CCertificateStore::Decode(const CBlob& rblobContent, CCertificate& rCertificate) const
{
    static constexpr SFault stNO_KEY{
        ms_stKEY_MISSING, "CCertService::InitializeCertificateDescriptors Private key restore from blob failed.",
        "CCertService::StoreCertificateS Private key could not be restored from blob."};
    static constexpr SFault stNO_CERTIFICATE{
        ms_stINVALID_CERTIFICATE,
        "CCertService::InitializeCertificateDescriptors Certificate restore from blob failed.",
        "CCertService::StoreCertificateS Certificate could not be restored from blob."};

    CPrivateKey key;
    if (m_bWithKeys && JxFailed(key.RestorePem(&rblobContent, "")))
    {
        return &stNO_KEY;
    }
    if (JxFailed(rCertificate.Restore(&rblobContent)))
    {
        return &stNO_CERTIFICATE;
    }
    // With the key of another one it proves nothing, and would be presented before those that do.
    if (m_bWithKeys && (!IsKeyOf(key, rCertificate) || JxFailed(rCertificate.SetPrivateKey(&key))))
    {
        return &stNO_KEY;
    }
    return nullptr;
}

} // namespace JxTech
