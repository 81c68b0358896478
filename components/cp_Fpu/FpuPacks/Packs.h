#pragma once

#include "Cap/CVector.h"
#include "FpuPacks/PartitionType.h"
#include "Services/IFpuCtrl.h"

#include <map>
#include <optional>
#include <string>
#include <vector>

namespace JxTech
{

// A firmware is made of packs, a pack of modules. A module can be installed in one of several ways, its options; an
// option provides modules, depends on others, and brings the operations that install and remove it.

class CModule;
class CModuleOption;

// One step of an installation: mostly a script, with the files that it needs.
struct CInstallOp
{
    enum EOpType : uint32_t
    {
        eOP_NONE = 0, // It serves every type.
        eOP_STOP,
        eOP_UNINSTALL,
        eOP_PURGE_CONFIG,
        eOP_COPY_CONFIG,
        eOP_CONVERT_CONFIG,
        eOP_DEFAULT_CONFIG,
        eOP_INSTALL,
        eOP_START,
        eOP_POST_INSTALL,
        eOP_INVALID
    };
    static constexpr const char* ms_apszTYPES[] = {
        "",        "stop",  "uninstall",   "purge-config", "copy-config", "convert-config", "default-config",
        "install", "start", "post-install"};
    static constexpr EOpType ms_aeOUTLIVING[] = {eOP_UNINSTALL, eOP_CONVERT_CONFIG,
                                                 eOP_PURGE_CONFIG}; // A later update needs them.

    const char* GetOpTypeStr() const { return ms_apszTYPES[m_eType]; }

    CModuleOption* m_pOption = nullptr;
    EOpType m_eType = eOP_NONE;
    std::string m_strRun = {}; // Empty where the module's component is stopped or started.
    std::string m_strFrom = {};
    std::string m_strTo = {};
    uint32_t m_uMaxRunTimeSec = 60;
    std::vector<CModule*> m_vecDependencies = {};
    std::vector<std::string> m_vecFilenames = {};
};

class CModuleOption
{
public:
    CModuleOption(CModule& rModule, unsigned uIndex); // From index 1 on it provides its module.
    CModuleOption(const CModuleOption&) = delete;
    CModuleOption& operator=(const CModuleOption&) = delete;

    const std::string& GetName() const;
    const std::string& GetVersion() const;

    void AddProvided(CModule& rModule);
    const CInstallOp* FindInstallOp(CInstallOp::EOpType eType) const; // The last of the type, else the first for all.
    void CheckDependencies(); // It provides nothing any more when something that it needs is not provided.

    CModule& m_rModule;
    const unsigned m_uIndex;
    std::vector<CModule*> m_vecProvided;
    std::vector<CModule*> m_vecDependencies;
    std::vector<CInstallOp> m_vecOps;

private:
    bool m_bChecked = false;
};

class CModule
{
public:
    struct SId
    {
        std::string m_strName;
        std::string m_strVersion;

        auto operator<=>(const SId&) const = default;
    };
    enum EUse : uint32_t
    {
        eUSE_OPTIONAL = 0,
        eUSE_REQUIRED = 1,
        eUSE_REQUIRED_FOR_FPU = 2, // A change of it takes a new bank and a restart.
        eUSE_INVALID = 3
    };
    static constexpr const char* ms_apszUSES[] = {"optional", "required", "required-for-fpu"};

    explicit CModule(SId stId) : m_stId(std::move(stId)) {}

    CModuleOption& GetOption(unsigned uIndex); // Made when it is not there.
    CModuleOption& GetConfigOption();          // Option 0: what is left of a module whose settings alone are kept.
    void PropagateUse(EUse eUse);              // Whatever it needs is needed as much as itself.

    const SId m_stId;
    std::string m_strComponent;
    SMfpId m_stPack; // The one that brought it.
    EUse m_eUse = eUSE_OPTIONAL;
    std::map<unsigned, CModuleOption> m_mapOptions;
    std::vector<CModuleOption*> m_vecProviders;

private:
    std::optional<EUse> m_ePropagated;
};

struct CMfp
{
    using SId = SMfpId;

    struct SPartition
    {
        EBankingType m_eBanking = eBT_NONE;
        EExecutionType m_eExecution = eET_NONE;
    };

    SId m_stId;
    std::vector<CModule*> m_vecModules;
    std::map<CModule::SId, SPartition> m_mapHardware; // By a board's name and flavour.
    bool m_bRollbackSupported = false;
    bool m_bCancelInstallUnavailable = false;
};

} // namespace JxTech
