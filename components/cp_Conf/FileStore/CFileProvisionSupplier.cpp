#include "FileStore/CFileProvisionSupplier.h"

#include "FileStore/CFileService.h"
#include "LanguageEngine/IConfCtrl.h"
#include "Time/FormatLocalTime.h"
#include "platform/Root.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

using namespace MixObject;

constexpr SVornMsgInfo ms_stDELETED{"FileDeleted", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stNOT_FOUND{"FileNotFound", 1000, eSEV_ERROR};

constexpr uint32_t uKILOBYTE = 1024;

CMixValue Row(uint32_t uIndex)
{
    CMixValue row;
    row.SetUInt32(uIndex);
    return row;
}

CString ShowTime(int64_t nSeconds)
{
    CTime time(false);
    time.SetDateAndTime(1970, 1, 1, 0, 0, 0, 0, true);
    time.SetMoment(time.GetMoment(true) + nSeconds * 1000, true);
    return FormatLocalTime(time, "%a %b %e %H:%M:%S %Y");
}

} // namespace

void CFileProvisionSupplier::InitializeObjects()
{
    Add(m_files, FileFiles, this);
    Add(m_quota, FileFileSystemQuotaSize, this);
    Add(m_delete);
    Add(m_download);
}

CFileProvisionSupplier::CFileStats CFileProvisionSupplier::Examine(const CString& rstrName)
{
    CFileStats stats{rstrName};
    const std::string strPath = CFileService::GetRootedPath(rstrName);
    std::ifstream file(strPath, std::ios::binary);
    struct stat stStatus;
    if (!file || stat(strPath.c_str(), &stStatus) != 0)
    {
        return stats;
    }
    stats.m_uSize = stStatus.st_size;

    char acHead[uKILOBYTE];
    file.read(acHead, sizeof acHead);
    const auto spConf = QueryCtrl<IConfCtrl>("Conf");
    if (spConf != nullptr && !spConf->GetScriptDescriptionS(CBlob(acHead, file.gcount()), stats.m_strDescription))
    {
        stats.m_nChangeTime = stStatus.st_mtime;
    }
    return stats;
}

uint32_t CFileProvisionSupplier::FindIndex(const CString& rstrName) const
{
    const auto it =
        std::ranges::find_if(m_mapFiles, [&](const auto& rPair) { return rPair.second.m_strName == rstrName; });
    return it == m_mapFiles.end() ? 0 : it->first;
}

uint32_t CFileProvisionSupplier::AllocateIndex()
{
    if (m_mapFiles.empty() || m_uNextIndex <= uMAX_FILES)
    {
        return m_uNextIndex++;
    }
    for (uint32_t uIndex = 1; uIndex <= uMAX_FILES; ++uIndex)
    {
        if (!m_mapFiles.contains(uIndex))
        {
            return uIndex;
        }
    }
    return 0;
}

JxResult CFileProvisionSupplier::AddFile(const CString& rstrName)
{
    const CFileStats stats = Examine(rstrName);
    const CMixOwnerLock lock(this);
    RemoveFile(rstrName);
    const uint32_t uIndex = AllocateIndex();
    if (uIndex == 0)
    {
        return resFE_FAIL;
    }
    m_mapFiles[uIndex] = stats;
    return m_files.AddRow(Row(uIndex));
}

void CFileProvisionSupplier::RemoveFile(const CString& rstrName)
{
    const CMixOwnerLock lock(this);
    if (const uint32_t uIndex = FindIndex(rstrName); uIndex != 0)
    {
        m_files.DeleteRow(Row(uIndex));
        m_mapFiles.erase(uIndex);
    }
}

void CFileProvisionSupplier::AddDirectory(const CString& rstrFolder)
{
    using namespace std::filesystem;
    std::error_code error;
    for (directory_iterator it(CFileService::GetRootedPath(rstrFolder), error), end; it != end; it.increment(error))
    {
        const CString strName = rstrFolder + it->path().filename().c_str();
        const file_type eType = it->symlink_status(error).type();
        if (eType == file_type::directory)
        {
            AddDirectory(strName + '/');
        }
        else if (eType == file_type::regular && !JX_ASSERT(JxSucceeded(AddFile(strName))))
        {
            return;
        }
    }
}

uint64_t CFileProvisionSupplier::GetUsedSize() const
{
    uint64_t uSize = 0;
    for (const auto& [uIndex, rStats] : m_mapFiles)
    {
        uSize += rStats.m_uSize;
    }
    return uSize;
}

JxResult CFileProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                                                CVornConfigRequestInfo& rReply)
{
    const auto text = [&](unsigned uPosition) { return CString(rArguments.GetValueVector()[uPosition]->GetText()); };
    return uCommand == FileDelete ? Delete(text(m_delete.eFileName), rReply)
                                  : m_rService.StartDownload(text(m_download.eFileUrl), text(m_download.eUserName),
                                                             text(m_download.ePassword), rReply);
}

JxResult CFileProvisionSupplier::Delete(const CString& rstrName, CVornConfigRequestInfo& rReply)
{
    if (FindIndex(rstrName) == 0)
    {
        BuildReply(rReply, ms_stNOT_FOUND, {rstrName});
        return resS_OK;
    }
    if (unlink(CFileService::GetRootedPath(rstrName).c_str()) != 0 && errno != ENOENT)
    {
        return resFE_FAIL;
    }
    RemoveFile(rstrName);
    m_rService.Notify(ms_stDELETED, {rstrName});
    return resS_OK;
}

JxResult CFileProvisionSupplier::GetScalarValue(SUnalignedUInt16, CMixValue& rValue)
{
    rValue.SetUInt32(m_rService.GetQuota() / uKILOBYTE);
    return resS_OK;
}

JxResult CFileProvisionSupplier::SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering,
                                                bool bValidateOnly, CVornConfigRequestInfo*)
{
    return bRegistering || bValidateOnly ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
}

JxResult CFileProvisionSupplier::GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                                                  CMixValue& rValue)
{
    const auto it = m_mapFiles.find(rRow.GetUInt32());
    if (it == m_mapFiles.end())
    {
        return resFE_MIX_ROW_NOT_FOUND;
    }
    switch (uColumnar)
    {
    case FileFilesFileName:
        rValue.SetString(it->second.m_strName);
        break;
    case FileFilesFileDescription:
        rValue.SetString(it->second.m_nChangeTime ? ShowTime(*it->second.m_nChangeTime) : it->second.m_strDescription);
        break;
    case FileFilesFileSize:
        rValue.SetUInt32(std::max<uint64_t>(1, it->second.m_uSize / uKILOBYTE));
        break;
    default:
        rValue = rRow;
        break;
    }
    return resS_OK;
}

} // namespace JxTech
