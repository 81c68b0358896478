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
    virtual ~CMixOwnerCommand() = default;
    CMixOwnerCommand(const CMixOwnerCommand&) = delete;
    CMixOwnerCommand& operator=(const CMixOwnerCommand&) = delete;

    JxResult Uninitialize(); // Nothing happens when it is not registered.

    virtual JxResult Execute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, bool bValidateOnly, void* pInfo);

protected:
    // Registers it. The validator outlives the command.
    JxResult Initialize(SUnalignedUInt16 uCommand, IMixOwnerValidator* pValidator);

    // The command itself; without one of its own the validator's OnExecuteCommand.
    virtual JxResult DoExecute(SUnalignedUInt16 uCommand, const CMixValue& rArguments, void* pInfo);

private:
    SUnalignedUInt16 m_uCommand = 0;
    IMixOwnerValidator* m_pValidator = nullptr; // Null while not registered.
};

// A command that runs a member function of the service's supplier.
class CMixOwnerCommandPtr : public CMixOwnerCommand
{
protected:
    // The member function is (rSupplier.*pfnMember)(const CMixValue& arguments, void* pInfo).
    template <class SUPPLIER, class MEMBER>
    JxResult Initialize(SUnalignedUInt16 uCommand, IMixOwnerValidator* pValidator, SUPPLIER& rSupplier,
                        MEMBER pfnMember)
    {
        m_plug = [&rSupplier, pfnMember](const CMixValue& rArguments, void* pInfo) {
            return (rSupplier.*pfnMember)(rArguments, pInfo);
        };
        return CMixOwnerCommand::Initialize(uCommand, pValidator);
    }

    JxResult DoExecute(SUnalignedUInt16, const CMixValue& rArguments, void* pInfo) override
    {
        return m_plug(rArguments, pInfo);
    }

private:
    std::function<JxResult(const CMixValue&, void*)> m_plug;
};

} // namespace JxTech
