#pragma once

#include "Events/IUsersConfigEvents.h"

#include <map>

namespace JxTech
{

// What each user may do with the configuration. Every change goes to all services, which judge each request by it.
class CUserRights
{
public:
    enum ELevel : int32_t // As in the settings.
    {
        eADMIN = 100,
        eUSER = 200,    // Everything but what is kept for administrators.
        eOBSERVER = 300 // Reads what a user reads.
    };

    void Set(const CString& rstrUser, ELevel eLevel);
    void Remove(const CString& rstrUser);
    ELevel Get(const CString& rstrUser, ELevel eOfStranger) const;

private:
    void Broadcast() const;

    std::map<CString, ELevel> m_mapLevels;
};

} // namespace JxTech
