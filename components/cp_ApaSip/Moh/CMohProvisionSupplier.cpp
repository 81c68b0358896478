#include "Moh/CMohProvisionSupplier.h"

#include "Config/ReplaceFile.h"
#include "Moh/CMohService.h"

namespace JxTech
{

namespace
{

constexpr char szSTATUS_KEY[] = "LastTransferDateTime";
constexpr size_t uMAX_STATUS_SIZE = 255;

CString GetStatusPath()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                 CMohService::szTEXT_KEY, "mohPersistentStatus.cfg");
}

} // namespace

CMohProvisionSupplier::CMohProvisionSupplier(CMohService& rService) : m_rService(rService)
{
    Initialize(&rService);
}

void CMohProvisionSupplier::InitializeObjects()
{
    Add(m_fileUrl);
    Add(m_username);
    Add(m_password);
    Add(m_reloadInterval);
    Add(m_fileStatus);
    Add(m_lastTransferStatus);
    Add(m_lastTransferDateTime);
    Add(m_transfer);
    Add(m_cancelTransfer);
    Add(m_maxFileSizeKb);
    LoadStatus();
}

void CMohProvisionSupplier::LoadStatus()
{
    constexpr std::string_view BLANKS = " \t\r\n";
    std::string strContent;
    if (!ReadWholeFile(GetStatusPath(), strContent, uMAX_STATUS_SIZE))
    {
        return;
    }
    const std::string_view content = strContent;
    if (const size_t uEquals = content.find('=');
        uEquals != content.npos && Trim(content.substr(0, uEquals), BLANKS) == szSTATUS_KEY)
    {
        SetLastTransferDateTime(CString(Trim(content.substr(uEquals + 1), BLANKS)));
    }
}

void CMohProvisionSupplier::UninitializeObjects()
{
    const JxResult res = ReplaceFile(GetStatusPath(), CString(szSTATUS_KEY) + '=' + m_lastTransferDateTime.Get());
    JX_ASSERT(JxSucceeded(res));
}

void CMohProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                        CVornConfigRequestInfo&, bool, bool)
{
    if (uScalar == MixObject::MohReloadInterval)
    {
        m_rService.OnReloadIntervalChanged(rNew.GetUInt32());
    }
}

JxResult CMohProvisionSupplier::ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue&,
                                               CVornConfigRequestInfo& rReply)
{
    return uCommand == MixObject::MohTransfer ? m_rService.StartDownload(rReply) : m_rService.CancelDownload(rReply);
}

} // namespace JxTech
