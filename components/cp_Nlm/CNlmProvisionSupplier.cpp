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
    m_syslogRemoteHost.Initialize(this);
    m_diagnosticTracesFilter.Initialize(this); // Before the switch: no trace that nobody wants gets out.
    m_diagnosticTracesEnable.Initialize(this);
}

void CNlmProvisionSupplier::UninitializeObjects()
{
    if (m_syslogRemoteHost.GetValidator() != nullptr)
    {
        CVornDiagnosticTraces::Instance()->SetDiagnosticTracesEnable(false);
        CNlmCoreSyslogLogger::Instance()->StopService();
    }
    m_syslogRemoteHost.Uninitialize();
    m_diagnosticTracesEnable.Uninitialize();
    m_diagnosticTracesFilter.Uninitialize();
}

JxResult CNlmProvisionSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                               CVornConfigRequestInfo&, bool, bool)
{
    const CString strNew(uScalar == MixObject::NlmSyslogRemoteHost ? rNew.GetText() : std::string_view());
    return strNew.IsEmpty() || ValidateIpHostNamePort(strNew, true, false) ? resS_OK : resFE_MIX_SYNTAX;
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
