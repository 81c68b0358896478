#pragma once

#include "Mix/IMixOwner.h"

#include <functional>

namespace JxTech
{

// A command of a service: asks the service's check, runs, and tells the service that it has run.
//
// The arguments are a value vector in the order of the command's arguments.
class CMixOwnerCommand
{
public:
    CMixOwnerCommand() = default;
    virtual ~CMixOwnerCommand(); // Unregisters it.
    CMixOwnerCommand(const CMixOwnerCommand&) = delete;
    CMixOwnerCommand& operator=(const CMixOwnerCommand&) = delete;

    // The validator outlives the command.
    JxResult Initialize(SUnalignedUInt16 uCommand, IMixOwnerValidator* pValidator);
    JxResult Uninitialize();

    virtual JxResult Execute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, bool bValidateOnly, void* pInfo);

protected:
    // The command itself; without one of its own the validator's OnExecuteCommand.
    virtual JxResult DoExecute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo);

private:
    SUnalignedUInt16 m_uCommand = 0; // 0: not registered.
    IMixOwnerValidator* m_pValidator = nullptr;
};

// A command that runs a member function of the service's supplier.
class CMixOwnerCommandPtr : public CMixOwnerCommand
{
public:
    // The member function is (rSupplier.*pfnMember)(const CMixValue& arguments, void* pInfo).
    template <class SUPPLIER, class MEMBER>
    JxResult Initialize(SUnalignedUInt16 uCommand, IMixOwnerValidator* pValidator, SUPPLIER& rSupplier, MEMBER pfnMember)
    {
        m_plug = [&rSupplier, pfnMember](const CMixValue& rArguments, void* pInfo) { return (rSupplier.*pfnMember)(rArguments, pInfo); };
        return CMixOwnerCommand::Initialize(uCommand, pValidator);
    }

protected:
    JxResult DoExecute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo) override;

private:
    std::function<JxResult(const CMixValue&, void*)> m_plug;
};

} // namespace JxTech
