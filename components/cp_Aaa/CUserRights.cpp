#include "cp_Aaa/CUserRights.h"

namespace JxTech
{

void CUserRights::Set(const CString& rstrUser, ELevel eLevel)
{
    m_mapLevels[rstrUser] = eLevel;
    Broadcast();
}

void CUserRights::Remove(const CString& rstrUser)
{
    m_mapLevels.erase(rstrUser);
    Broadcast();
}

CUserRights::ELevel CUserRights::Get(const CString& rstrUser, ELevel eOfStranger) const
{
    const auto it = m_mapLevels.find(rstrUser);
    return it == m_mapLevels.end() ? eOfStranger : it->second;
}

void CUserRights::Broadcast() const
{
    using CEvents = IUsersConfigEvents;
    CEvents::CRights mapRights;
    for (const auto& [strUser, eLevel] : m_mapLevels)
    {
        // A request without a name is nobody's, whatever a server or a row may say.
        if (!strUser.IsEmpty())
        {
            mapRights.Insert(
                strUser, CEvents::SUserRights{eLevel == eOBSERVER ? CEvents::eRIGHTS_READ : CEvents::eRIGHTS_READ_WRITE,
                                              eLevel == eADMIN ? CEvents::eRIGHTS_READ_WRITE : CEvents::eRIGHTS_NONE});
        }
    }
    auto& rDispatcher = GetEventDispatcher<CUsersConfigEventDispatcher>();
    rDispatcher.SetUserAccessRightsS(mapRights);
    rDispatcher.EvUserAccessRightsChangedA();
}

} // namespace JxTech
