#include "cp_Nlm/CNlmProvisionSupplier.h"

#include "Config/Validators.h"
#include "NlmCore/CNlmCoreSyslogLogger.h"
#include "NlmCore/CVornDiagnosticTraces.h"

namespace JxTech
{

namespace
{

void SetSyslogServer(const CString& rstrServer)
{
    CNlmCoreSyslogLogger& rLogger = *CNlmCoreSyslogLogger::Instance();
    CFqdn server;
    ExtractIpHostNamePort(rstrServer, server, true);
    rLogger.StopService();
    rLogger.SetServerFqdn(server);
    if (!server.IsEmpty())
    {
        rLogger.StartService();
    }
}

} // namespace

void CNlmProvisionSupplier::InitializeObjects()
{
    Add(m_syslogRemoteHost);
    Add(m_diagnosticTracesFilter); // Before the switch: no trace that nobody wants gets out.
    Add(m_diagnosticTracesEnable);
}

void CNlmProvisionSupplier::UninitializeObjects()
{
    CVornDiagnosticTraces::Instance()->SetDiagnosticTracesEnable(false);
    CNlmCoreSyslogLogger::Instance()->StopService();
}

JxResult CNlmProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                               CVornConfigRequestInfo&, bool, bool)
{
    const CString strNew(uScalar == MixObject::NlmSyslogRemoteHost ? rNew.GetText() : std::string_view());
    return strNew.IsEmpty() || ValidateServer(strNew) ? resS_OK : resFE_MIX_SYNTAX;
}

void CNlmProvisionSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                        CVornConfigRequestInfo&, bool, bool)
{
    switch (uScalar)
    {
    case MixObject::NlmSyslogRemoteHost:
        SetSyslogServer(CString(rNew.GetText()));
        break;
    case MixObject::NlmDiagnosticTracesEnable:
        CVornDiagnosticTraces::Instance()->SetDiagnosticTracesEnable(rNew.GetBool());
        break;
    case MixObject::NlmDiagnosticTracesFilter:
        CVornDiagnosticTraces::Instance()->SetDiagnosticTracesFilter(CString(rNew.GetText()));
        break;
    default:
        break;
    }
}

} // namespace JxTech
