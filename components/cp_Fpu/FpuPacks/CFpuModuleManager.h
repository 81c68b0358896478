#pragma once

#include "FpuPacks/Packs.h"

namespace JxTech
{

// What one update knows of packs and modules, and what follows from it: the option to take of each module, and the
// operations that lead from the installed firmware to the new one.
//
// It is given the hardware, the packs, their manifests and last the installed options.
class CFpuModuleManager
{
public:
    enum EResolution : uint32_t
    {
        eRESOLVED = 0,
        eAMBIGUOUS = 1,
        eMISSING = 2
    };

    CFpuModuleManager() = default;
    CFpuModuleManager(const CFpuModuleManager&) = delete;
    CFpuModuleManager& operator=(const CFpuModuleManager&) = delete;

    // Both make what is not there.
    CMfp& GetInMfpDictionnary(const CMfp::SId& rstId);
    CModule& GetInMimDictionnary(const CModule::SId& rstId);

    CVector<CMfp::SId> GetPacks() const;
    std::vector<CModule*> GetModuleList() const; // Those that the packs list.
    bool IsCancelInstallAvailable() const;
    bool IsRollbackSupported() const;

    void SetHwModules(const std::vector<CModule::SId>& rvecModules);
    // False when the packs cannot be had on this flash; the name is that of a pack that contradicts the others.
    bool ComputeRequestedPartitionType(EBankingType eBanking, EExecutionType eExecution, CString& rstrOffendingMfp);
    EBankingType GetRequestedBankingType() const { return m_stRequested.m_eBanking; }

    // The installed options, as manifests between form feeds. False when the list is damaged.
    bool SetInstallableModuleOptionList(std::string_view list);
    std::string GetInstallableModuleOptionList(bool bForNewBank); // As it is after this update.

    EResolution ComputeInstallOpList();
    const CInstallOp* GetInstallOp(size_t uIndex) const; // Null behind the last.
    bool IsMajorUpdate() const { return m_bMajorUpdate; }
    const CModule* GetFailedModule() const { return m_pFailedModule; }

private:
    using COptions = std::vector<CModuleOption*>;

    struct SChoice
    {
        EResolution m_eResult;
        CModuleOption* m_pOption;
    };

    EResolution Fail(EResolution eError, const CModule& rModule);
    EResolution ResolveSelectedOptions();
    void PlanMajorUpdate();
    void PlanMinorUpdate();
    void PlanInstall(CModuleOption& rOption, const std::string& rstrFrom);
    EResolution AddInstallOp(CModuleOption& rOption, CInstallOp::EOpType eType, const std::string& rstrFrom = {},
                             const std::string& rstrTo = {});
    EResolution InstallForNow(CModule& rModule, COptions& rvecTemporary);
    SChoice CheckModuleDependency(CModule& rModule, std::map<const CModule*, SChoice>& rmapKnown);

    std::map<std::tuple<CString, CString, CString>, CMfp> m_mapMfpDictionary;
    std::map<CModule::SId, CModule> m_mapMimDictionary;
    CModule m_hwModule{{}};
    CModuleOption& m_hwOption = m_hwModule.GetOption(0); // Provides what the unit is.
    CMfp::SPartition m_stRequested;

    COptions m_vecInstalledOptions;
    COptions m_vecSelected;
    bool m_bMajorUpdate = false;
    const CModule* m_pFailedModule = nullptr;

    std::vector<CInstallOp> m_vecInstallOps;
    COptions m_vecPresent;   // Installed, once the operations so far have run.
    COptions m_vecPreparing; // Their operations wait for what they depend on.
    EResolution m_ePlan = eRESOLVED;
};

} // namespace JxTech
