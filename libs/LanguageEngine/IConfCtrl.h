#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The service that runs scripts and keeps their aliases. QueryCtrl<IConfCtrl>("Conf").
//
// An alias is a short name in a context: a service's in "Global", an object's in its service, a column's in
// "Service.Table". Its entity is the last part of the full name. Case never matters.
class IConfCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IConfCtrl";

    virtual bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext,
                                 CString& rstrEntity) = 0; // False: no such alias.
    virtual bool AddAliasS(const CString& rstrAlias, const CString& rstrEntity,
                           const CString& rstrContext) = 0; // False when the name is taken.
    virtual bool RemoveAliasS(const CString& rstrAlias) = 0;

    // Fetches the scripts that the settings name, and runs them with this user's rights.
    virtual void TransferAndRunConfiguredScriptsA(const CString& rstrUser) = 0;
};

class CConfCtrlSerializer final : public CVornCtrlSerializer<IConfCtrl>
{
public:
    bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext, CString& rstrEntity) override
    {
        return CallS(&IConfCtrl::GetAliasEntityS, rstrAlias, rstrContext, rstrEntity);
    }
    bool AddAliasS(const CString& rstrAlias, const CString& rstrEntity, const CString& rstrContext) override
    {
        return CallS(&IConfCtrl::AddAliasS, rstrAlias, rstrEntity, rstrContext);
    }
    bool RemoveAliasS(const CString& rstrAlias) override { return CallS(&IConfCtrl::RemoveAliasS, rstrAlias); }
    void TransferAndRunConfiguredScriptsA(const CString& rstrUser) override
    {
        CallA(&IConfCtrl::TransferAndRunConfiguredScriptsA, rstrUser);
    }
};

} // namespace JxTech
