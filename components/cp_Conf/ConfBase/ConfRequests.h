#pragma once

#include "ConfBase/CConfScriptsConfiguration.h"

#include <variant>

namespace JxTech
{

// The credentials of a request are the name of the user with whose rights its job runs.
struct SBackupRequest
{
    CString m_strCredentials;
    CTransferConfiguration m_transfer;
};

struct SRestoreRequest
{
    CString m_strCredentials;
    CTransferConfiguration m_transfer;
};

struct SExportRequest
{
    CString m_strCredentials;
    CTransferConfiguration m_transfer;
    bool m_bModifiedOnly = true;
    CString m_strServiceName = "All";
};

using CConfRequest = std::variant<CConfScriptsConfiguration, SBackupRequest, SRestoreRequest, SExportRequest>;

} // namespace JxTech
