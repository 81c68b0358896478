#include "FpuPacks/Packs.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

CModuleOption::CModuleOption(CModule& rModule, unsigned uIndex) : m_rModule(rModule), m_uIndex(uIndex)
{
    if (uIndex != 0)
    {
        AddProvided(rModule);
    }
}

const std::string& CModuleOption::GetName() const
{
    return m_rModule.m_stId.m_strName;
}

const std::string& CModuleOption::GetVersion() const
{
    return m_rModule.m_stId.m_strVersion;
}

void CModuleOption::AddProvided(CModule& rModule)
{
    if (std::ranges::count(m_vecProvided, &rModule) == 0)
    {
        m_vecProvided.push_back(&rModule);
        rModule.m_vecProviders.push_back(this);
    }
}

const CInstallOp* CModuleOption::FindInstallOp(CInstallOp::EOpType eType) const
{
    const CInstallOp* pFound = nullptr;
    for (const CInstallOp& rOp : m_vecOps)
    {
        if (rOp.m_eType == eType || (rOp.m_eType == CInstallOp::eOP_NONE && pFound == nullptr))
        {
            pFound = &rOp;
        }
    }
    return pFound;
}

void CModuleOption::CheckDependencies()
{
    if (std::exchange(m_bChecked, true))
    {
        return;
    }
    for (const CModule* const pNeeded : m_vecDependencies)
    {
        // A copy: a provider may withdraw.
        std::ranges::for_each(std::vector(pNeeded->m_vecProviders), &CModuleOption::CheckDependencies);
    }
    if (std::ranges::any_of(m_vecDependencies, [](const CModule* p) { return p->m_vecProviders.empty(); }))
    {
        for (CModule* const pProvided : m_vecProvided)
        {
            std::erase(pProvided->m_vecProviders, this);
        }
    }
}

CModuleOption& CModule::GetOption(unsigned uIndex)
{
    return m_mapOptions.try_emplace(uIndex, *this, uIndex).first->second;
}

CModuleOption& CModule::GetConfigOption()
{
    const bool bNew = !m_mapOptions.contains(0);
    CModuleOption& rConfig = GetOption(0);
    if (!bNew || m_vecProviders.empty())
    {
        return rConfig;
    }
    for (const CInstallOp::EOpType eType : CInstallOp::ms_aeOUTLIVING)
    {
        if (const CInstallOp* const pOp = m_vecProviders.front()->FindInstallOp(eType))
        {
            rConfig.m_vecOps.emplace_back(*pOp).m_eType = eType;
        }
    }
    return rConfig;
}

void CModule::PropagateUse(EUse eUse)
{
    m_eUse = m_stId.m_strName == "Fpu" ? eUSE_REQUIRED_FOR_FPU : std::max(m_eUse, eUse);
    if (std::exchange(m_ePropagated, m_eUse) == m_eUse || m_vecProviders.size() != 1)
    {
        return;
    }
    const CModuleOption& rProvider = *m_vecProviders.front();
    if (&rProvider.m_rModule != this)
    {
        rProvider.m_rModule.PropagateUse(m_eUse);
        return;
    }
    for (CModule* const pNeeded : rProvider.m_vecDependencies)
    {
        pNeeded->PropagateUse(m_eUse);
    }
}

} // namespace JxTech
