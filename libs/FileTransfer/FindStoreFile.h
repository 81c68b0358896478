#pragma once

#include "Csb/VornStorage.h"
#include "FileTransfer/CTransferConfiguration.h"

#include <optional>

namespace JxTech
{

struct SStoreFile
{
    EVornStorageType m_eStore;
    CString m_strName; // Within the store, with its folder.
    CString m_strPath;
};

// Which of the users' files a transfer with ePROTOCOL_FILE means. Nothing when it would lie outside their stores.
std::optional<SStoreFile> FindStoreFile(const CTransferConfiguration& rConfig);

} // namespace JxTech
