#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Pcm.h"

namespace JxTech
{

// The only object of the service "Pcm", for the core of the same name.
class CPcmProvisionSupplier final : public CVornProvisionSupplier
{
public:
    static JxResult RestartUnit(); // In order, as operators do with the command and with the reset button.

private:
    void InitializeObjects() override { Add(m_restart); }
    JxResult ExecuteCommand(SUnalignedUInt16 uCommand, const CMixValue& rArguments,
                            CVornConfigRequestInfo& rReply) override;

    CMixOwnerCommand_Pcm_Restart m_restart;
};

} // namespace JxTech
