/*
 * Works out which module options an update needs and the ordered list of operations that gets
 * there. The packs, the board's modules and the installed options are put in first;
 * ResolveSelectedOptions then picks the one provider of each module in use, and comparing these
 * with the installed ones decides between a major and a minor update. ComputeInstallOpList plans
 * accordingly, and AddInstallOp surrounds an operation with the installation and removal of the
 * tools it needs. m_vecPresent follows what is installed at that point of the plan, and a failure
 * kept in m_ePlan makes GetInstallOp give out nothing.
 */
#include "FpuPacks/CFpuModuleManager.h"

#include "FpuPacks/PackFiles.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace JxTech
{

namespace
{

using enum CInstallOp::EOpType;
using COptions = std::vector<CModuleOption*>;

// Tools that need tools are installed anew for each use, which doubles the list with every layer.
constexpr size_t uMAX_OPERATIONS = 10000;

bool Holds(const COptions& rvecOptions, const CModuleOption* pOption)
{
    return std::ranges::find(rvecOptions, pOption) != rvecOptions.end();
}

COptions Without(COptions vecOptions, const COptions& rvecOthers)
{
    std::erase_if(vecOptions, [&](const CModuleOption* p) { return Holds(rvecOthers, p); });
    return vecOptions;
}

bool IsForFpu(const CModuleOption* pOption)
{
    return pOption->m_rModule.m_eUse == CModule::eUSE_REQUIRED_FOR_FPU;
}

std::array<int, 4> VersionOf(const CModuleOption* pOption)
{
    std::array<int, 4> an{};
    sscanf(pOption->GetVersion().c_str(), "%9d.%9d.%9d.%9d", &an[0], &an[1], &an[2], &an[3]);
    return an;
}

// The last one of a module with the same name, or null.
CModuleOption* FindNamesake(const CModuleOption* pOption, const COptions& rvecOptions)
{
    const auto it = std::find_if(rvecOptions.rbegin(), rvecOptions.rend(),
                                 [&](const CModuleOption* p) { return p->GetName() == pOption->GetName(); });
    return it == rvecOptions.rend() ? nullptr : *it;
}

bool MustStop(const CModuleOption* pOption, const COptions& rvecRemoved,
              std::map<const CModuleOption*, bool>& rmapKnown)
{
    // The entry is made with false before the dependencies are followed, which ends a circle of
    // modules that need each other. With B removed, A stops if it needs a module whose first
    // provider is B, and so does whatever needs A.
    const auto [it, bNew] = rmapKnown.try_emplace(pOption, false);
    if (bNew)
    {
        it->second =
            Holds(rvecRemoved, pOption) || std::ranges::any_of(pOption->m_vecDependencies, [&](const CModule* p) {
                return !p->m_vecProviders.empty() && MustStop(p->m_vecProviders.front(), rvecRemoved, rmapKnown);
            });
    }
    return it->second;
}

// False when the declared type is none that exists, or another than the kept one.
template <class TYPE>
bool Agree(TYPE& reKept, TYPE eDeclared, TYPE eInvalid)
{
    // The zero value means that nothing is declared. From nothing, a first "double" is kept;
    // "double" or nothing then agrees, "single" does not.
    if (reKept == TYPE())
    {
        reKept = eDeclared;
    }
    return eDeclared != eInvalid && (eDeclared == TYPE() || eDeclared == reKept);
}

std::string ListProviders(const CModule& rModule)
{
    std::string str;
    for (const CModuleOption* const p : rModule.m_vecProviders)
    {
        str += (str.empty() ? "" : ", ") + p->GetName() + '(' + p->GetVersion() + ")/" + std::to_string(p->m_uIndex);
    }
    return str;
}

} // namespace

CMfp& CFpuModuleManager::GetInMfpDictionnary(const CMfp::SId& rstId)
{
    CMfp& rPack = m_mapMfpDictionary[{rstId.m_strName, rstId.m_strVersion, rstId.m_strProfileName}];
    rPack.m_stId = rstId;
    return rPack;
}

CModule& CFpuModuleManager::GetInMimDictionnary(const CModule::SId& rstId)
{
    // The module is built only when the id is new. Options keep pointers to it, so modules must
    // stay where they are once made.
    return m_mapMimDictionary.try_emplace(rstId, rstId).first->second;
}

CVector<CMfp::SId> CFpuModuleManager::GetPacks() const
{
    CVector<CMfp::SId> vecPacks;
    for (const auto& [key, rPack] : m_mapMfpDictionary)
    {
        vecPacks.Append(rPack.m_stId);
    }
    return vecPacks;
}

std::vector<CModule*> CFpuModuleManager::GetModuleList() const
{
    std::vector<CModule*> vecModules;
    for (const auto& [key, rPack] : m_mapMfpDictionary)
    {
        vecModules.insert(vecModules.end(), rPack.m_vecModules.begin(), rPack.m_vecModules.end());
    }
    return vecModules;
}

bool CFpuModuleManager::IsCancelInstallAvailable() const
{
    // One pack that forbids it is enough, and without packs it is available; for
    // IsRollbackSupported one pack that allows it is enough, and without packs it is not.
    return std::ranges::none_of(m_mapMfpDictionary,
                                [](const auto& rPair) { return rPair.second.m_bCancelInstallUnavailable; });
}

bool CFpuModuleManager::IsRollbackSupported() const
{
    return std::ranges::any_of(m_mapMfpDictionary, [](const auto& rPair) { return rPair.second.m_bRollbackSupported; });
}

void CFpuModuleManager::SetHwModules(const std::vector<CModule::SId>& rvecModules)
{
    for (const CModule::SId& rstId : rvecModules)
    {
        m_hwOption.AddProvided(GetInMimDictionnary(rstId));
    }
}

bool CFpuModuleManager::ComputeRequestedPartitionType(EBankingType eBanking, EExecutionType eExecution,
                                                      CString& rstrOffendingMfp)
{
    m_stRequested = {eBanking, eExecution};
    CMfp::SPartition stKept;
    for (const auto& [key, rPack] : m_mapMfpDictionary)
    {
        for (const CModule* const pBoard : m_hwOption.m_vecProvided)
        {
            const auto it = rPack.m_mapHardware.find(pBoard->m_stId);
            if (it != rPack.m_mapHardware.end() && !(Agree(stKept.m_eBanking, it->second.m_eBanking, eBT_INVALID) &&
                                                     Agree(stKept.m_eExecution, it->second.m_eExecution, eET_INVALID)))
            {
                rstrOffendingMfp = rPack.m_stId.m_strName;
                return false;
            }
        }
    }
    m_stRequested = {stKept.m_eBanking == eBT_NONE ? eBanking : stKept.m_eBanking,
                     stKept.m_eExecution == eET_NONE ? eExecution : stKept.m_eExecution};

    // A change of partitions can only come with a flash image: any other update must keep both the
    // banking and the execution type. In this failure rstrOffendingMfp stays as it was.
    const auto [eNewBanking, eNewExecution] = m_stRequested;
    if (eNewBanking == eBT_INVALID || eNewExecution == eET_INVALID ||
        (eNewBanking != eBT_FLASH_IMAGE && (eNewBanking != eBanking || eNewExecution != eExecution)))
    {
        return false;
    }
    // The types become modules of version 1 named by side and type, so that options can depend on
    // them like on the board's modules. Type 0 gives none.
    const auto provide = [this](const std::string& rstrSide, std::span<const char* const> names, size_t uType) {
        if (uType != 0)
        {
            SetHwModules({{rstrSide + (JX_ASSERT(uType < names.size()) ? names[uType] : "ERROR"), "1"}});
        }
    };
    provide("Source", g_apszBANKING_TYPES, eBanking);
    provide("Source", g_apszEXECUTION_TYPES, eExecution);
    provide("Target", g_apszBANKING_TYPES, eNewBanking);
    provide("Target", g_apszEXECUTION_TYPES, eNewExecution);
    return true;
}

bool CFpuModuleManager::SetInstallableModuleOptionList(std::string_view list)
{
    while (!list.empty())
    {
        const std::string_view manifest = list.substr(0, list.find('\f'));
        CModuleOption* const pOption = ReadManifest(*this, manifest);
        if (pOption == nullptr)
        {
            return false;
        }
        m_vecInstalledOptions.push_back(pOption);
        // Takes the form feed along, and the minimum covers the last manifest, which may have
        // none: of "a", form feed, "b", first 2 characters go, then 1.
        list.remove_prefix(std::min(manifest.size() + 1, list.size()));
    }
    return true;
}

std::string CFpuModuleManager::GetInstallableModuleOptionList(bool bForNewBank)
{
    ResolveSelectedOptions();
    std::string strList;
    for (CModuleOption* pOption : m_bMajorUpdate && !bForNewBank ? m_vecInstalledOptions : m_vecSelected)
    {
        // A major update leaves only the settings of the other modules; they are installed after the restart.
        if (m_bMajorUpdate && !IsForFpu(pOption))
        {
            // For the new bank the settings are those of the older of the two versions, as a major
            // update leaves them in that form: installed 2.0 and selected 3.0 give the option of
            // 2.0, and so do installed 3.0 and selected 2.0. A module that was not installed
            // before has no settings to list.
            CModuleOption* const pOld = bForNewBank ? FindNamesake(pOption, m_vecInstalledOptions) : pOption;
            if (pOld == nullptr)
            {
                continue;
            }
            pOption = &(VersionOf(pOption) < VersionOf(pOld) ? pOption : pOld)->m_rModule.GetConfigOption();
        }
        strList += (strList.empty() ? "" : "\f") + WriteManifest(*pOption);
    }
    return strList;
}

CFpuModuleManager::EResolution CFpuModuleManager::Fail(EResolution eError, const CModule& rModule)
{
    m_pFailedModule = &rModule;
    return eError;
}

CFpuModuleManager::EResolution CFpuModuleManager::ResolveSelectedOptions()
{
    const std::vector<CModule*> vecModules = GetModuleList();
    for (CModule* const pModule : vecModules)
    {
        for (auto& [uIndex, rOption] : pModule->m_mapOptions)
        {
            rOption.CheckDependencies();
        }
    }
    for (CModule* const pModule : vecModules)
    {
        pModule->PropagateUse(CModule::eUSE_OPTIONAL);
    }

    m_vecSelected.clear();
    for (const CModule* const pModule : vecModules)
    {
        const char* const pszName = pModule->m_stId.m_strName.c_str();
        if (pModule->m_eUse == CModule::eUSE_OPTIONAL)
        {
            continue;
        }
        if (pModule->m_vecProviders.empty())
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR, "Missing dependency for module %s.", pszName);
            return Fail(eMISSING, *pModule);
        }
        if (pModule->m_vecProviders.size() > 1)
        {
            VornDiagnosticTrace(ePACKAGE_ADMIN, eTRACE_ERROR,
                                "Ambiguous resolution for module %s where %s seem to be adequate.", pszName,
                                ListProviders(*pModule).c_str());
            return Fail(eAMBIGUOUS, *pModule);
        }
        if (!Holds(m_vecSelected, pModule->m_vecProviders.front()))
        {
            m_vecSelected.push_back(pModule->m_vecProviders.front());
        }
    }
    // An option needed by the update itself that comes or goes makes the update major; a new
    // version of one does both. After a failure above, the earlier value stays.
    m_bMajorUpdate = std::ranges::any_of(Without(m_vecSelected, m_vecInstalledOptions), IsForFpu) ||
                     std::ranges::any_of(Without(m_vecInstalledOptions, m_vecSelected), IsForFpu);
    return eRESOLVED;
}

CFpuModuleManager::EResolution CFpuModuleManager::ComputeInstallOpList()
{
    m_vecInstallOps.clear();
    m_vecPresent = m_vecInstalledOptions;
    m_ePlan = ResolveSelectedOptions();
    if (m_ePlan == eRESOLVED)
    {
        m_bMajorUpdate ? PlanMajorUpdate() : PlanMinorUpdate();
    }
    return m_ePlan;
}

const CInstallOp* CFpuModuleManager::GetInstallOp(size_t uIndex) const
{
    // Planning may fail after operations have been added, so their number alone does not mean that
    // they can be used. The pointer holds until the next ComputeInstallOpList.
    return m_ePlan == eRESOLVED && uIndex < m_vecInstallOps.size() ? &m_vecInstallOps[uIndex] : nullptr;
}

void CFpuModuleManager::PlanMajorUpdate()
{
    COptions vecLeaving = m_vecInstalledOptions;
    std::erase_if(vecLeaving, [](const CModuleOption* p) { return p->m_rModule.m_eUse != CModule::eUSE_REQUIRED; });
    for (CModuleOption* const pOld : vecLeaving)
    {
        AddInstallOp(*pOld, eOP_STOP);
    }
    for (CModuleOption* const pOld : vecLeaving)
    {
        AddInstallOp(*pOld, eOP_UNINSTALL, pOld->GetVersion());
        if (const CModuleOption* const pNew = FindNamesake(pOld, m_vecSelected))
        {
            // From 3.0 to 2.0 the old option converts its settings now, as 2.0 does not know the
            // later form; from 2.0 to 3.0 they are copied as 2.0.
            const bool bDowngrade = VersionOf(pNew) < VersionOf(pOld);
            AddInstallOp(*pOld, bDowngrade ? eOP_CONVERT_CONFIG : eOP_COPY_CONFIG, pOld->GetVersion(),
                         (bDowngrade ? pNew : pOld)->GetVersion());
        }
    }

    for (CModuleOption* const pNew : m_vecSelected)
    {
        if (!IsForFpu(pNew))
        {
            continue;
        }
        CModuleOption* const pOld = FindNamesake(pNew, m_vecInstalledOptions);
        const std::string strFrom = pOld == nullptr ? "" : pOld->GetVersion();
        const std::string& rstrTo = pNew->GetVersion();
        if (pOld == nullptr)
        {
            AddInstallOp(*pNew, eOP_DEFAULT_CONFIG, {}, rstrTo);
            AddInstallOp(*pNew, eOP_CONVERT_CONFIG, {}, rstrTo);
        }
        else if (VersionOf(pNew) == VersionOf(pOld))
        {
            // An unchanged version is installed too, so its settings are copied along.
            AddInstallOp(*pNew, eOP_COPY_CONFIG, rstrTo, rstrTo);
        }
        else
        {
            // Only the later of two versions knows both forms of the settings.
            AddInstallOp(VersionOf(pNew) < VersionOf(pOld) ? *pOld : *pNew, eOP_CONVERT_CONFIG, strFrom, rstrTo);
        }
        PlanInstall(*pNew, strFrom);
        AddInstallOp(*pNew, eOP_POST_INSTALL, {}, rstrTo);
    }
}

void CFpuModuleManager::PlanMinorUpdate()
{
    const COptions vecRemoved = Without(m_vecInstalledOptions, m_vecSelected);
    const COptions vecAdded = Without(m_vecSelected, m_vecInstalledOptions);

    // The stops are planned before the first removal and the starts after the last installation,
    // so that a module does not run while what it needs is exchanged.
    std::map<const CModuleOption*, bool> mapStopped;
    for (CModuleOption* const pOld : m_vecInstalledOptions)
    {
        if (MustStop(pOld, vecRemoved, mapStopped))
        {
            AddInstallOp(*pOld, eOP_STOP);
        }
    }
    for (CModuleOption* const pOld : vecRemoved)
    {
        AddInstallOp(*pOld, eOP_UNINSTALL, pOld->GetVersion());
        // Only one of the two loops converts: from 3.0 to 2.0 the old option does it here, from
        // 2.0 to 3.0 the new one does it below. With equal versions the settings stay as they are.
        const CModuleOption* const pNew = FindNamesake(pOld, vecAdded);
        if (pNew == nullptr)
        {
            AddInstallOp(*pOld, eOP_PURGE_CONFIG, pOld->GetVersion());
        }
        else if (VersionOf(pNew) < VersionOf(pOld))
        {
            AddInstallOp(*pOld, eOP_CONVERT_CONFIG, pOld->GetVersion(), pNew->GetVersion());
        }
    }
    for (CModuleOption* const pNew : vecAdded)
    {
        const CModuleOption* const pOld = FindNamesake(pNew, vecRemoved);
        if (pOld == nullptr)
        {
            AddInstallOp(*pNew, eOP_DEFAULT_CONFIG, {}, pNew->GetVersion());
        }
        else if (VersionOf(pOld) < VersionOf(pNew))
        {
            AddInstallOp(*pNew, eOP_CONVERT_CONFIG, pOld->GetVersion(), pNew->GetVersion());
        }
        PlanInstall(*pNew, {});
    }
    for (CModuleOption* const pOption : m_vecSelected)
    {
        // The map also restarts options that were not exchanged but stopped because of one that
        // was. Each installed option is in it from the first loop.
        if (Holds(vecAdded, pOption) || mapStopped[pOption])
        {
            AddInstallOp(*pOption, eOP_START);
        }
    }
}

// Other operations may be left out, but without this one a module would be missing from an update that "succeeded".
void CFpuModuleManager::PlanInstall(CModuleOption& rOption, const std::string& rstrFrom)
{
    // Relies on eRESOLVED being the lowest value, so that a later success does not hide an earlier
    // failure.
    m_ePlan = std::max(m_ePlan, AddInstallOp(rOption, eOP_INSTALL, rstrFrom, rOption.GetVersion()));
}

CFpuModuleManager::EResolution CFpuModuleManager::AddInstallOp(CModuleOption& rOption, CInstallOp::EOpType eType,
                                                               const std::string& rstrFrom, const std::string& rstrTo)
{
    // A module with a component can be stopped and started without an operation of its own; a
    // blank one is used for it below.
    const bool bOfComponent = (eType == eOP_STOP || eType == eOP_START) && !rOption.m_rModule.m_strComponent.empty();
    const CInstallOp* const pOwn = rOption.FindInstallOp(eType);
    if (!bOfComponent && pOwn == nullptr)
    {
        return eRESOLVED;
    }
    if (m_vecInstallOps.size() >= uMAX_OPERATIONS)
    {
        // Written to m_ePlan here as well, because several callers ignore the result.
        return m_ePlan = Fail(eMISSING, rOption.m_rModule);
    }
    if (Holds(m_vecPreparing, &rOption))
    {
        return Fail(eMISSING, rOption.m_rModule); // It needs itself.
    }
    CInstallOp op = bOfComponent ? CInstallOp() : *pOwn;
    op.m_pOption = &rOption;
    op.m_eType = eType;
    op.m_strFrom = rstrFrom;
    op.m_strTo = rstrTo;

    // Marks the option until its tools are gone again, so that a tool that needs this very option
    // is found out by the check above.
    m_vecPreparing.push_back(&rOption);
    COptions vecTemporary;
    EResolution eResult = eRESOLVED;
    for (size_t u = 0; u < op.m_vecDependencies.size() && eResult == eRESOLVED; ++u)
    {
        // Planned before the operation itself is added. With tools A and B the list becomes
        // install A, install B, the operation, uninstall B, uninstall A.
        eResult = InstallForNow(*op.m_vecDependencies[u], vecTemporary);
    }
    if (eResult == eRESOLVED)
    {
        m_vecInstallOps.push_back(std::move(op));
        // Later operations choose their tools from m_vecPresent. In a major update an installed
        // option is not entered there, so one that needs it has it installed again.
        if (eType == eOP_UNINSTALL)
        {
            std::erase(m_vecPresent, &rOption);
        }
        else if (eType == eOP_INSTALL && !m_bMajorUpdate)
        {
            m_vecPresent.push_back(&rOption);
        }
    }
    // Runs after a failure too, so that the tools installed by then do not stay.
    for (auto it = vecTemporary.rbegin(); it != vecTemporary.rend(); ++it)
    {
        AddInstallOp(**it, eOP_UNINSTALL, (*it)->GetVersion());
    }
    m_vecPreparing.pop_back();
    return eResult;
}

CFpuModuleManager::EResolution CFpuModuleManager::InstallForNow(CModule& rModule, COptions& rvecTemporary)
{
    // Started empty each time, as m_vecPresent changes between calls and with it the choice.
    std::map<const CModule*, SChoice> mapKnown;
    const auto [eChoice, pOption] = CheckModuleDependency(rModule, mapKnown);
    if (eChoice != eRESOLVED || Holds(m_vecPresent, pOption))
    {
        return eChoice;
    }
    const EResolution eResult = AddInstallOp(*pOption, eOP_INSTALL, {}, pOption->GetVersion());
    if (eResult == eRESOLVED)
    {
        // Only what was installed here goes on the list; an option that was present before must
        // not be removed afterwards.
        rvecTemporary.push_back(pOption);
    }
    return eResult;
}

// A module that is met again on the way counts as missing.
CFpuModuleManager::SChoice CFpuModuleManager::CheckModuleDependency(CModule& rModule,
                                                                    std::map<const CModule*, SChoice>& rmapKnown)
{
    const auto [it, bNew] = rmapKnown.try_emplace(&rModule, SChoice{eMISSING, nullptr});
    if (!bNew)
    {
        return it->second;
    }
    const auto resolves = [&](CModule* p) { return CheckModuleDependency(*p, rmapKnown).m_eResult == eRESOLVED; };
    SChoice stChoice = it->second;
    for (auto& [uIndex, rOption] : rModule.m_mapOptions)
    {
        if (Holds(m_vecPresent, &rOption) || rOption.m_vecDependencies.empty() ||
            std::ranges::any_of(rOption.m_vecDependencies, resolves))
        {
            // The first option that fits resolves the module, and a further one makes it
            // ambiguous.
            stChoice = {stChoice.m_pOption == nullptr ? eRESOLVED : eAMBIGUOUS, &rOption};
        }
    }
    if (stChoice.m_eResult != eRESOLVED)
    {
        Fail(stChoice.m_eResult, rModule);
    }
    return it->second = stChoice;
}

} // namespace JxTech
