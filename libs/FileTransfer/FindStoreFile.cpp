#include "FileTransfer/FindStoreFile.h"

#include "Crypto/COwned.h"

#include <curl/curl.h>

namespace JxTech
{

namespace
{

constexpr char szUSER_FOLDER[] = "admin";

constexpr struct
{
    std::string_view m_prefix;
    EVornStorageType m_eType;
} ms_astSTORES[] = {{"Persistent:", eSTORAGE_TYPE_PERSISTENT},
                    {"Volatile:", eSTORAGE_TYPE_VOLATILE},
                    {"External:", eSTORAGE_TYPE_EXTERNAL}};

// Replaces "%XX" as the library will, for a check of what it will really open.
CString DecodeUrl(const CString& rstrText)
{
    int nSize = 0;
    const COwned<char, curl_free> spText(
        curl_easy_unescape(nullptr, rstrText.CStr(), static_cast<int>(rstrText.GetSize()), &nSize));
    return spText == nullptr ? CString() : CString(std::string_view(spText.get(), nSize));
}

} // namespace

std::optional<SStoreFile> FindStoreFile(const CTransferConfiguration& rConfig)
{
    const CString strFolder = DecodeUrl(rConfig.m_strPath);
    const CString strFile = DecodeUrl(rConfig.m_strFileName);
    CString strName = strFolder.IsEmpty() ? strFile : strFolder + '/' + strFile;
    EVornStorageType eType = eSTORAGE_TYPE_PERSISTENT;
    for (const auto& [prefix, eStore] : ms_astSTORES)
    {
        if (IsEqualNoCase(strName.View().substr(0, prefix.size()), prefix))
        {
            strName.Erase(0, prefix.size());
            eType = eStore;
            break;
        }
    }
    strName.TrimLeftSide('/');

    CString strPath;
    VornMakeRepositoryDir(eType, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, szUSER_FOLDER);
    if (strName.View().find('\0') != std::string_view::npos ||
        !VornGetValidatedRepositoryPath(eType, eSTORAGE_CLASS_USER, eSTORAGE_ENTITY_USER, szUSER_FOLDER, strName.CStr(),
                                        strPath))
    {
        return std::nullopt;
    }
    return SStoreFile{eType, strName, strPath};
}

} // namespace JxTech
