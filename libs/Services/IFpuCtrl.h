#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// Names a firmware pack, or a module of one.
struct SMfpId
{
    CString m_strName;
    CString m_strVersion;
    CString m_strProfileName; // Empty for a module.

    bool operator==(const SMfpId&) const = default;
};

// The firmware of the unit. QueryCtrl<IFpuCtrl>("Fpu").
class IFpuCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IFpuCtrl";

    virtual void GetInstalledMfpS(CVector<SMfpId>& rvecPacks) = 0; // Those of the bank in use.
    virtual void StartInstallationA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUrl,
                                    bool bForceAutoReboot, bool bAllowRetry) = 0;
    // False while nothing is being installed.
    virtual bool GetCurrentInstallationRequestS(uint16_t& ruRequester, uint32_t& ruRequestId) = 0;
    virtual void GetProductSeriesS(CString& rstrSeries) = 0;
};

class CFpuCtrlSerializer final : public CVornCtrlSerializer<IFpuCtrl>
{
public:
    void GetInstalledMfpS(CVector<SMfpId>& rvecPacks) override { CallS(&IFpuCtrl::GetInstalledMfpS, rvecPacks); }
    void StartInstallationA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUrl, bool bForceAutoReboot,
                            bool bAllowRetry) override
    {
        CallA(&IFpuCtrl::StartInstallationA, uRequester, uRequestId, rstrUrl, bForceAutoReboot, bAllowRetry);
    }
    bool GetCurrentInstallationRequestS(uint16_t& ruRequester, uint32_t& ruRequestId) override
    {
        return CallS(&IFpuCtrl::GetCurrentInstallationRequestS, ruRequester, ruRequestId);
    }
    void GetProductSeriesS(CString& rstrSeries) override { CallS(&IFpuCtrl::GetProductSeriesS, rstrSeries); }
};

} // namespace JxTech
