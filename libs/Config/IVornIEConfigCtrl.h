#pragma once

#include "Cap/CBlob.h"
#include "Cap/CVector.h"
#include "Config/CVornConfigId.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// A service's saved configuration, to carry it elsewhere and back. Registered as long as the service is.
class IVornIEConfigCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IVornIEConfigCtrl";

    static constexpr uint32_t uFILES_CERTIFICATES = 1; // In the mask of files.

    struct SExternalFile
    {
        CString m_strDescription;
        CString m_strName;
        CBlob m_blobContent;
    };

    // One JX_Config_File element replaces the saved configuration, which counts from the next start. A text that does
    // not fit is refused, and the old one stays.
    virtual JxResult ImportConfigS(const CBlob& rblobText) = 0;
    virtual JxResult ImportExternalFileS(uint32_t uMask, const CVector<SExternalFile>& rvecFiles) = 0;
    virtual JxResult ExportConfigS(CBlob& rblobText) = 0;
    // What runs now, as far as the user may read it; only what differs from the defaults unless bAll.
    virtual JxResult ExportCurrentConfigS(const CString& rstrUser, bool bAll,
                                          CVector<CVornConfigCommandId>& rvecLines) = 0;
    virtual JxResult ExportExternalFileS(uint32_t uMask, CVector<SExternalFile>& rvecFiles) = 0;
    virtual JxResult ResetConfigS() = 0; // Defaults from the next start on.
};

class CVornIEConfigCtrlSerializer final : public CVornCtrlSerializer<IVornIEConfigCtrl>
{
public:
    JxResult ImportConfigS(const CBlob& rblobText) override
    {
        return CallS(&IVornIEConfigCtrl::ImportConfigS, rblobText);
    }
    JxResult ImportExternalFileS(uint32_t uMask, const CVector<SExternalFile>& rvecFiles) override
    {
        return CallS(&IVornIEConfigCtrl::ImportExternalFileS, uMask, rvecFiles);
    }
    JxResult ExportConfigS(CBlob& rblobText) override { return CallS(&IVornIEConfigCtrl::ExportConfigS, rblobText); }
    JxResult ExportCurrentConfigS(const CString& rstrUser, bool bAll, CVector<CVornConfigCommandId>& rvecLines) override
    {
        return CallS(&IVornIEConfigCtrl::ExportCurrentConfigS, rstrUser, bAll, rvecLines);
    }
    JxResult ExportExternalFileS(uint32_t uMask, CVector<SExternalFile>& rvecFiles) override
    {
        return CallS(&IVornIEConfigCtrl::ExportExternalFileS, uMask, rvecFiles);
    }
    JxResult ResetConfigS() override { return CallS(&IVornIEConfigCtrl::ResetConfigS); }
};

} // namespace JxTech
