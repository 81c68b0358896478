/*
 * Ties a command number to the service that checks it. While registered with CMixManager, Execute
 * asks the validator, runs DoExecute and then reports back. m_pValidator doubles as the registered
 * flag, so it is set only after RegisterCommand has succeeded, and Uninitialize clears it before
 * calling Unregister.
 */
#include "Mix/Owners/CMixOwnerCommand.h"

#include "Mix/CMixManager.h"

namespace JxTech
{

JxResult CMixOwnerCommand::Initialize(SUnalignedUInt16 uCommand, IMixOwnerValidator* pValidator)
{
    const CMixOwnerLock lock(pValidator);
    if (!JX_ASSERT(m_pValidator == nullptr))
    {
        return resFE_INVALID_STATE;
    }
    const JxResult res = CMixManager::Instance()->RegisterCommand(uCommand, pValidator, this);
    if (JxSucceeded(res))
    {
        m_uCommand = uCommand;
        m_pValidator = pValidator;
    }
    return res;
}

JxResult CMixOwnerCommand::Uninitialize()
{
    const CMixOwnerLock lock(m_pValidator);
    return std::exchange(m_pValidator, nullptr) == nullptr ? resS_OK : CMixManager::Instance()->Unregister(m_uCommand);
}

JxResult CMixOwnerCommand::Execute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, bool bValidateOnly,
                                   void* pInfo)
{
    JX_ASSERT(uCommand == m_uCommand);
    IMixOwnerValidator* const pValidator = m_pValidator;
    if (pValidator == nullptr)
    {
        return resFE_MIX_NO_OWNER;
    }
    JxResult res = pValidator->OnValidateCommand(uCommand, rArguments, pInfo);
    if (JxSucceeded(res) && !bValidateOnly)
    {
        // OnCommandValidated follows even when DoExecute fails, and the caller still gets the
        // result of DoExecute. With bValidateOnly neither is called.
        res = DoExecute(uCommand, rArguments, pInfo);
        pValidator->OnCommandValidated(uCommand, rArguments, pInfo);
    }
    return res;
}

JxResult CMixOwnerCommand::DoExecute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo)
{
    return m_pValidator->OnExecuteCommand(uCommand, rArguments, pInfo);
}

} // namespace JxTech
