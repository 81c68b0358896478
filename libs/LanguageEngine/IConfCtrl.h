#pragma once

#include "Config/CVornConfigRequestInfo.h"
#include "Csb/CVornRegistry.h"
#include "FileTransfer/CTransferConfiguration.h"

namespace JxTech
{

// The service that runs and exports scripts, backs up and restores images, and keeps the aliases.
// QueryCtrl<IConfCtrl>("Conf"). Jobs run one at a time, in the order in which they were asked for.
//
// An alias is a short name in a context: a service's in "Global", an object's in its service, a column's in
// "Service.Table". Its entity is the last part of the full name. Case never matters.
class IConfCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IConfCtrl";

    enum ERequestState : uint32_t
    {
        eREQUEST_NONE,
        eREQUEST_RUNNING,
        eREQUEST_QUEUED
    };

    virtual bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext,
                                 CString& rstrEntity) = 0; // False: no such alias.
    // False when the name is taken, or the user may change no settings.
    virtual bool AddAliasS(const CString& rstrUser, const CString& rstrAlias, const CString& rstrEntity,
                           const CString& rstrContext) = 0;
    virtual bool RemoveAliasS(const CString& rstrUser, const CString& rstrAlias) = 0;

    // Fetches the scripts that the settings name, and runs them with this user's rights.
    virtual void TransferAndRunConfiguredScriptsA(const CString& rstrUser) = 0;
    // The outcome comes as an event of IConfigScriptsEvents.
    virtual void TransferAndRunScriptA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUser,
                                       const CString& rstrUrl) = 0;
    virtual ERequestState GetRequestStateS(uint16_t uRequester, uint32_t uRequestId) = 0;
    // Runs it at once, if a trial has found no fault. Refused while a job runs.
    virtual void RunScriptForRequestS(const CString& rstrScript, CVornConfigRequestInfo& rReply) = 0;
    virtual bool GetScriptDescriptionS(const CBlob& rblobScript, CString& rstrDescription) = 0;

    virtual void BackupConfiguredImageA(const CString& rstrUser) = 0;
    virtual void BackupImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) = 0;
    virtual void RestoreConfiguredImageA(const CString& rstrUser) = 0;
    virtual void RestoreImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) = 0;
    virtual void ExportConfiguredScriptA(const CString& rstrUser) = 0;
    // Of one service, or of "All".
    virtual void ExportScriptA(const CString& rstrUser, const CTransferConfiguration& rTransfer, bool bModifiedOnly,
                               const CString& rstrService) = 0;

    // True when a setting waits for a restart of the unit, which then begins.
    virtual bool RebootIfNeededS() = 0;
    virtual bool IsMacroS(const CString& rstrName) = 0;
};

class CConfCtrlSerializer : public CVornCtrlSerializer<IConfCtrl>
{
public:
    bool GetAliasEntityS(const CString& rstrAlias, const CString& rstrContext, CString& rstrEntity) override
    {
        return CallS(&IConfCtrl::GetAliasEntityS, rstrAlias, rstrContext, rstrEntity);
    }
    bool AddAliasS(const CString& rstrUser, const CString& rstrAlias, const CString& rstrEntity,
                   const CString& rstrContext) override
    {
        return CallS(&IConfCtrl::AddAliasS, rstrUser, rstrAlias, rstrEntity, rstrContext);
    }
    bool RemoveAliasS(const CString& rstrUser, const CString& rstrAlias) override
    {
        return CallS(&IConfCtrl::RemoveAliasS, rstrUser, rstrAlias);
    }
    void TransferAndRunConfiguredScriptsA(const CString& rstrUser) override
    {
        CallA(&IConfCtrl::TransferAndRunConfiguredScriptsA, rstrUser);
    }
    void TransferAndRunScriptA(uint16_t uRequester, uint32_t uRequestId, const CString& rstrUser,
                               const CString& rstrUrl) override
    {
        CallA(&IConfCtrl::TransferAndRunScriptA, uRequester, uRequestId, rstrUser, rstrUrl);
    }
    ERequestState GetRequestStateS(uint16_t uRequester, uint32_t uRequestId) override
    {
        return CallS(&IConfCtrl::GetRequestStateS, uRequester, uRequestId);
    }
    void RunScriptForRequestS(const CString& rstrScript, CVornConfigRequestInfo& rReply) override
    {
        CallS(&IConfCtrl::RunScriptForRequestS, rstrScript, rReply);
    }
    bool GetScriptDescriptionS(const CBlob& rblobScript, CString& rstrDescription) override
    {
        return CallS(&IConfCtrl::GetScriptDescriptionS, rblobScript, rstrDescription);
    }
    void BackupConfiguredImageA(const CString& rstrUser) override
    {
        CallA(&IConfCtrl::BackupConfiguredImageA, rstrUser);
    }
    void BackupImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) override
    {
        CallA(&IConfCtrl::BackupImageA, rstrUser, rTransfer);
    }
    void RestoreConfiguredImageA(const CString& rstrUser) override
    {
        CallA(&IConfCtrl::RestoreConfiguredImageA, rstrUser);
    }
    void RestoreImageA(const CString& rstrUser, const CTransferConfiguration& rTransfer) override
    {
        CallA(&IConfCtrl::RestoreImageA, rstrUser, rTransfer);
    }
    void ExportConfiguredScriptA(const CString& rstrUser) override
    {
        CallA(&IConfCtrl::ExportConfiguredScriptA, rstrUser);
    }
    void ExportScriptA(const CString& rstrUser, const CTransferConfiguration& rTransfer, bool bModifiedOnly,
                       const CString& rstrService) override
    {
        CallA(&IConfCtrl::ExportScriptA, rstrUser, rTransfer, bModifiedOnly, rstrService);
    }
    bool RebootIfNeededS() override { return CallS(&IConfCtrl::RebootIfNeededS); }
    bool IsMacroS(const CString& rstrName) override { return CallS(&IConfCtrl::IsMacroS, rstrName); }
};

} // namespace JxTech
