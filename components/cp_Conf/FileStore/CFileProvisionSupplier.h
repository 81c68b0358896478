#pragma once

#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"
#include "GeneratedDefs/File.h"

#include <map>
#include <optional>

namespace JxTech
{

class CFileService;

// The list of the store's files, as the operator sees it, and his commands. Names are paths below the store's root.
class CFileProvisionSupplier final : public CVornProvisionSupplier,
                                     private IVornMixScalarImplementer,
                                     private IVornMixTableImplementer
{
public:
    static constexpr uint32_t uMAX_FILES = 1024;

    explicit CFileProvisionSupplier(CFileService& rService) : m_rService(rService) {}

    JxResult AddFile(const CString& rstrName); // One that is listed gets a new row.
    void RemoveFile(const CString& rstrName);
    void AddDirectory(const CString& rstrFolder); // Empty, or with a "/" at its end. Links are not followed.

    size_t GetNumberOfFiles() const { return m_mapFiles.size(); }
    uint64_t GetUsedSize() const;

private:
    struct CFileStats
    {
        CString m_strName;
        CString m_strDescription = "Unknown";
        std::optional<int64_t> m_nChangeTime{}; // In place of a description; seconds since 1970.
        uint64_t m_uSize = 0;
    };

    void InitializeObjects() override;
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;
    JxResult GetScalarValue(SUnalignedUInt16 uScalar, CMixValue& rValue) override;
    JxResult SetScalarValue(SUnalignedUInt16 uScalar, const CMixValue& rValue, bool bRegistering, bool bValidateOnly,
                            CVornConfigRequestInfo* pReply) override;
    JxResult GetColumnarValue(SUnalignedUInt16 uTable, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override;
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue&, SUnalignedUInt16, const CMixValue&, bool, bool,
                              CVornConfigRequestInfo*) override
    {
        return resS_OK;
    }

    static CFileStats Examine(const CString& rstrName);
    uint32_t FindIndex(const CString& rstrName) const; // Both answer 0 for none.
    uint32_t AllocateIndex();
    JxResult Delete(const CString& rstrName, CVornConfigRequestInfo& rReply);

    CFileService& m_rService;
    std::map<uint32_t, CFileStats> m_mapFiles;
    uint32_t m_uNextIndex = 1;
    CVornMixTableStub m_files;
    CVornMixScalarStub m_quota;
    CMixOwnerCommand_File_Delete m_delete;
    CMixOwnerCommand_File_DownloadFile m_download;
};

} // namespace JxTech
