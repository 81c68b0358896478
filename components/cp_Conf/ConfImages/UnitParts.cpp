/*
 * Collects the services and boards whose settings a backup or restore handles, and finds the
 * settings interface of each by its text key.
 */
#include "ConfImages/UnitParts.h"

#include "ConfService/CConfService.h"
#include "DcmCore/IDcmCtrl.h"

namespace JxTech
{

// Appends to the list, so the caller passes an empty one. After false it may hold some of the
// parts and must not be used.
bool ListUnitParts(const CConfService& rConf, std::vector<SUnitPart>& rvecParts)
{
    const auto spScm = QueryCtrl<IScmCtrl>("Scm");
    const auto spDcm = QueryCtrl<IDcmCtrl>("Dcm");
    if (!JX_ASSERT(spScm != nullptr && spDcm != nullptr))
    {
        return false;
    }
    CVector<uint16_t> vecKeys;
    CVector<CString> vecNames;
    spScm->GetRegisteredServices(vecKeys, vecNames);
    for (const CString& rstrName : vecNames)
    {
        const auto spService = QueryCtrl<IVornServiceCtrl>(rstrName);
        if (spService == nullptr)
        {
            JX_ASSERT(rConf.IsShuttingDown());
            return false;
        }
        SUnitPart& rstPart = rvecParts.emplace_back(SUnitPart{rstrName, {}});
        spService->GetComponentNameS(rstPart.m_strComponent);
        spService->GetComponentVersionS(rstPart.m_uVersion);
    }

    CVector<CVornHwComponent*> vecBoards;
    CVornHwComponent::SInstance stMain;
    spDcm->GetHwComponents(vecBoards);
    spDcm->GetMainboardInstance(stMain);
    for (const CVornHwComponent* const pBoard : vecBoards)
    {
        // Boards without settings are left out. The empty component name in the new entry is what
        // IsBoard() goes by.
        if (QueryCtrl<IVornIEConfigCtrl>(pBoard->GetTextKey()) != nullptr)
        {
            rvecParts.push_back(
                {pBoard->GetTextKey(), {}, pBoard->GetVersion(), stMain.m_strName == pBoard->GetTextKey()});
        }
    }
    // Asked last, because a shutdown during the loop can make a board look as if it had no
    // settings.
    return !rConf.IsShuttingDown();
}

std::shared_ptr<IVornIEConfigCtrl> QuerySettings(const CConfService& rConf, const SUnitPart& rstPart)
{
    auto spConfig = QueryCtrl<IVornIEConfigCtrl>(rstPart.m_strTextKey);
    JX_ASSERT(spConfig != nullptr || rConf.IsShuttingDown());
    return spConfig;
}

} // namespace JxTech
