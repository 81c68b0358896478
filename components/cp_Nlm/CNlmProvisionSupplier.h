#pragma once

#include "Config/CVornProvisionSupplier.h"
#include "GeneratedDefs/Nlm.h"

namespace JxTech
{

// The syslog server, and the switch and filter of the diagnostic traces. They are in force as long as the service runs;
// lines wait while there is no server.
class CNlmProvisionSupplier final : public CVornProvisionSupplier
{
public:
    ~CNlmProvisionSupplier() override { StopObjects(); }

    void InitializeObjects() override;
    void UninitializeObjects() override;

private:
    JxResult ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, CMixValue& rNew,
                            CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;
    void ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue& rOld, const CMixValue& rNew,
                     CVornConfigRequestInfo& rReply, bool bRegistering, bool bInitializing) override;

    CMixOwnerScalar_Nlm_SyslogRemoteHost m_syslogRemoteHost;
    CMixOwnerScalar_Nlm_DiagnosticTracesEnable m_diagnosticTracesEnable;
    CMixOwnerScalar_Nlm_DiagnosticTracesFilter m_diagnosticTracesFilter;
};

} // namespace JxTech
