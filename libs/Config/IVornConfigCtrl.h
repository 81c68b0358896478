#pragma once

#include "Config/CVornConfigId.h"
#include "Config/CVornConfigRequestInfo.h"
#include "Csb/CVornRegistry.h"
#include "Mix/CMixValue.h"

namespace JxTech
{

// A service's configuration as text, by QueryCtrl<IVornConfigCtrl>("Bni") while the service runs. The rights of the
// reply's requester apply.
class IVornConfigCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IVornConfigCtrl";

    // A text is converted to the object's type; enumerations take symbols and numbers.
    virtual JxResult SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                               CVornConfigRequestInfo& rReply) = 0;

    // Reads a scalar or a cell, reads a table (the vector of column names, then one for each row), or runs a command
    // with these arguments: "Name=value Other=\"two words\"".
    virtual JxResult RequestS(const CVornConfigObjectId& rObject, const CString& rstrArguments,
                              CVornConfigRequestInfo& rReply, CMixValue& rResult) = 0;

    // While one user holds the lock, others can only read. The answer comes to the requester's IVornConfigCallbackCtrl.
    virtual void LockConfigA(const CString& rstrRequester, const CString& rstrUser) = 0;
    virtual void UnlockConfigA(const CString& rstrRequester, const CString& rstrUser) = 0;

    virtual bool IsRestartNeededS() = 0;
};

class CVornConfigCtrlSerializer final : public CVornCtrlSerializer<IVornConfigCtrl>
{
public:
    JxResult SetValueS(const CVornConfigObjectId& rObject, const CMixValue& rValue,
                       CVornConfigRequestInfo& rReply) override
    {
        return CallS(&IVornConfigCtrl::SetValueS, rObject, rValue, rReply);
    }
    JxResult RequestS(const CVornConfigObjectId& rObject, const CString& rstrArguments, CVornConfigRequestInfo& rReply,
                      CMixValue& rResult) override
    {
        return CallS(&IVornConfigCtrl::RequestS, rObject, rstrArguments, rReply, rResult);
    }
    void LockConfigA(const CString& rstrRequester, const CString& rstrUser) override
    {
        CallA(&IVornConfigCtrl::LockConfigA, rstrRequester, rstrUser);
    }
    void UnlockConfigA(const CString& rstrRequester, const CString& rstrUser) override
    {
        CallA(&IVornConfigCtrl::UnlockConfigA, rstrRequester, rstrUser);
    }
    bool IsRestartNeededS() override { return CallS(&IVornConfigCtrl::IsRestartNeededS); }
};

// For those who lock a configuration. Every request is answered.
class IVornConfigCallbackCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IVornConfigCallbackCtrl";

    virtual void EvConfigLockResult(uint16_t uService, bool bSuccess) = 0;
    virtual void EvConfigUnlockResult(uint16_t uService, bool bSuccess) = 0;
};

class CVornConfigCallbackCtrlSerializer final : public CVornCtrlSerializer<IVornConfigCallbackCtrl>
{
public:
    void EvConfigLockResult(uint16_t uService, bool bSuccess) override
    {
        CallA(&IVornConfigCallbackCtrl::EvConfigLockResult, uService, bSuccess);
    }
    void EvConfigUnlockResult(uint16_t uService, bool bSuccess) override
    {
        CallA(&IVornConfigCallbackCtrl::EvConfigUnlockResult, uService, bSuccess);
    }
};

} // namespace JxTech
