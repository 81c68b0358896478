/*
 * Sends a line to a syslog server when a call is released, and asks for DSP statistics while the
 * template uses them. Settings arrive through the supplier, which hands the server to SetServer();
 * that creates or drops the client, and whether there is a client decides what the other methods
 * do. A stop can be put off by a timer, so that the last calls still get their records.
 */
#include "cp_Cdr/CCdrService.h"

#include "Config/Validators.h"
#include "Events/IComponentEvents.h"
#include "Events/IDspStatsEvents.h"
#include "Services/CVornComponent.h"
#include "cp_Cdr/CallRecord.h"

namespace JxTech
{

void CCdrService::CSupplier::InitializeObjects()
{
    Add(m_format);
    Add(m_server);
}

// An empty server is valid and switches the records off. The template is taken as it is.
JxResult CCdrService::CSupplier::ValidateScalar(SUnalignedUInt16 uScalar, const CMixValue&, CMixValue& rNew,
                                                CVornConfigRequestInfo&, bool, bool)
{
    const bool bServer = uScalar == MixObject::CdrSyslogRemoteHost && !rNew.GetText().empty();
    return !bServer || ValidateServer(CString(rNew.GetText())) ? resS_OK : resFE_MIX_SYNTAX;
}

void CCdrService::CSupplier::ApplyScalar(SUnalignedUInt16 uScalar, const CMixValue&, const CMixValue& rNew,
                                         CVornConfigRequestInfo&, bool, bool)
{
    if (uScalar == MixObject::CdrSyslogRemoteHost)
    {
        m_rService.SetServer(CString(rNew.GetText()));
    }
    // The need depends on both settings, so it is worked out after either has changed, and after
    // SetServer() has settled whether there is a client.
    m_rService.TellStatisticsNeed();
}

void CCdrService::OnServiceStarting()
{
    // Assigned before Initialize(), since applying a value leads to TellStatisticsNeed(), which
    // reads the template through this pointer.
    m_pSupplier = std::make_unique<CSupplier>(*this);
    m_pSupplier->Initialize(this);
}

void CCdrService::StartServiceA()
{
    GetEventDispatcher<CCallManagementEventDispatcher>().RegisterListener(this, this);
    NotifyStartCompleted(true);
}

// When the whole unit ends, its calls end after most services would, and their records are due too.
void CCdrService::StopServiceA()
{
    constexpr uint64_t uLOOK_AGAIN_MS = 50;
    const bool bUnitEnds = !GetEventDispatcher<CComponentEventDispatcher>().IsComponentsRestartCompleted();
    // Without a client there is nothing to wait for. Otherwise each timer event comes back here
    // and tests again, until CP_ApaSip is gone.
    if (bUnitEnds && m_pClient != nullptr && QueryCtrl<IVornComponentCtrl>("CP_ApaSip") != nullptr)
    {
        m_pITimerService->StartTimer(this, uTIMER_LAST_CALLS, uLOOK_AGAIN_MS, nullptr, ITimerService::eONCE);
        return;
    }
    PostToThread([this] { NotifyStopCompleted(true); }); // After the last record.
}

void CCdrService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        StopServiceA();
    }
}

void CCdrService::OnServiceStopped()
{
    GetEventDispatcher<CCallManagementEventDispatcher>().UnregisterListener(this);
    m_pClient.reset();
    m_pSupplier.reset();
    // With the client gone this announces false, and does not touch the supplier, which is gone
    // too.
    TellStatisticsNeed();
}

// Records that wait for the former server go to the new one.
void CCdrService::SetServer(const CString& rstrServer)
{
    CFqdn server;
    ExtractIpHostNamePort(rstrServer, server, true);
    if (server.IsEmpty())
    {
        m_pClient.reset();
        return;
    }
    if (m_pClient == nullptr)
    {
        m_pClient = std::make_unique<CNlmCoreSyslogClient>();
        JX_ASSERT(JxSucceeded(m_pClient->Activate(CThread::eNORMAL)));
    }
    // The server is exchanged while the client is stopped; the client object itself stays, and
    // with it what it has queued.
    m_pClient->StopService();
    m_pClient->SetServerFqdn(server);
    m_pClient->StartService();
}

// The event keeps no last value, so whoever starts later is told anew.
void CCdrService::TellStatisticsNeed()
{
    // The test of the client comes first and keeps the supplier from being read after the stop.
    const bool bWanted = m_pClient != nullptr && NeedsDspStatistics(m_pSupplier->m_format.Get());
    GetEventDispatcher<CDspStatsEventDispatcher>().EvDspStatsEnableChangedA(bWanted);
}

void CCdrService::EvCallReleasedA(const SCallReleaseInfo& rstInfo)
{
    // Syslog's facility 16 above the three bits of the severity: 16 * 8 = 128.
    constexpr uint8_t uLOCAL0 = 128;
    if (m_pClient != nullptr)
    {
        m_pClient->SendMessage(GetTextKey(), eTRACE_INFO, eLOG_CALLERS_FACILITY, uLOCAL0,
                               FormatCallRecord(m_pSupplier->m_format.Get(), rstInfo).c_str(), nullptr);
    }
}

} // namespace JxTech
