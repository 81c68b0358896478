#include "cp_Cwmp/CCwmpDimarkClient.h"

#include "Config/ReplaceFile.h"
#include "Csb/VornStorage.h"
#include "Kernel/CTimer.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpRecords.h"
#include "platform/Root.h"

#include <cerrno>
#include <cstdio>
#include <sys/stat.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szTHREAD[] = "CCwmpDimarkClient";
constexpr uint32_t uWATCHDOG_MS = 30'000; // Longer than any one step: ending a daemon takes 25 s at worst.
constexpr unsigned uSTART_CHECKS = 50;
constexpr uint64_t uSTART_CHECK_MS = 100;

CString GetFolder(EVornStorageType eType)
{
    return VornGetRepositoryPath(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, szCWMP_SERVICE);
}

bool MakeFolder(EVornStorageType eType)
{
    return JxSucceeded(VornMakeRepositoryDir(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, szCWMP_SERVICE));
}

void RemoveFile(const CString& rstrPath)
{
    unlink(RootedPath(rstrPath).c_str());
}

bool WriteParameters(const CString& rstrPath, const ICwmpClientCtrl::CParameterMap& rmapParameters)
{
    const std::optional<std::string> text = CwmpRecords::MakeParameterFile(rmapParameters);
    if (text && JxFailed(ReplaceFile(rstrPath, *text)))
    {
        CwmpTrace(eTRACE_ERROR, "CCwmpDimarkClient - Unable to create parameter file.");
        return false;
    }
    return text.has_value();
}

bool WriteAuthorities(const CString& rstrPath, const CVector<CCertificate>& rvecAuthorities)
{
    if (rvecAuthorities.IsEmpty())
    {
        RemoveFile(rstrPath);
        return true;
    }
    std::string strText;
    for (const CCertificate& rAuthority : rvecAuthorities)
    {
        CBlob blobPem;
        rAuthority.StorePem(&blobPem);
        strText += blobPem.View();
    }
    return JxSucceeded(ReplaceFile(rstrPath, strText));
}

CVector<CString> MakeArguments(const ICwmpClientCtrl::SStart& rst)
{
    return {rst.m_bGateway ? "gateway" : "device",
            RootedPath(GetFolder(eSTORAGE_TYPE_VOLATILE)).c_str(),
            RootedPath(GetFolder(eSTORAGE_TYPE_PERSISTENT)).c_str(),
            rst.m_listeningAddress.GetAddress(true),
            std::to_string(rst.m_listeningAddress.GetPort()).c_str(),
            std::to_string(rst.m_nTraceLevel).c_str(),
            rst.m_bStrictTypes ? "1" : "0"};
}

// One step of a start.
bool Did(bool bDone, const char* pszWhat)
{
    if (!bDone)
    {
        CwmpTrace(eTRACE_ERROR, "CCWmpDimarkClient - Fail to %s", pszWhat);
    }
    return bDone;
}

} // namespace

// Birth and end

JxResult CCwmpDimarkClient::Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
{
    // Two would share the FIFOs, and end each other's daemon.
    if (!JX_ASSERT(!ms_bExists.exchange(true)))
    {
        return resFE_FAIL;
    }
    *ppObject = new CCwmpDimarkClient(pOuterIEComUnknown);
    return resS_OK;
}

JxResult CCwmpDimarkClient::NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface)
{
    return OfferIf<ICwmpClientCtrl>(this, riid, ppInterface)
               ? resS_OK
               : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
}

JxResult CCwmpDimarkClient::InitializeInstance()
{
    if (const JxResult res = Activate(nullptr, szTHREAD); JxFailed(res))
    {
        return res;
    }
    return PostToThread([this] {
        m_pWatchdogHandle = CVornWatchdog::Instance()->Register(szTHREAD, uWATCHDOG_MS);
        m_pITimerService->StartTimer(this, eTIMER_SUPERVISION, g_stCwmpTimes.m_uSupervisionMs, nullptr,
                                     ITimerService::eAFTER_SERVICE);
    });
}

void CCwmpDimarkClient::UninitializeInstance(bool* pbDeleteThis)
{
    CEComDelegatingUnknown::UninitializeInstance(pbDeleteThis);
    *pbDeleteThis = false;
    Release();
    ms_bExists = false;
}

void CCwmpDimarkClient::ReleasionFirstStep()
{
    m_pITimerService->StopAllTimers(this);
    EndDaemon();
    CVornWatchdog::Instance()->Unregister(std::exchange(m_pWatchdogHandle, nullptr));
    CCallOnThread::ReleasionFirstStep();
}

void CCwmpDimarkClient::IAmAlive() const
{
    if (m_pWatchdogHandle != nullptr)
    {
        CVornWatchdog::Instance()->IAmAlive(m_pWatchdogHandle);
    }
}

// Start

void CCwmpDimarkClient::StartA(const SStart& rstStart)
{
    if (!JX_ASSERT(rstStart.m_spMgr != nullptr))
    {
        return;
    }
    PostToThread([this, spStart = std::make_shared<const SStart>(rstStart)] {
        m_spMgr = spStart->m_spMgr;
        m_spMgr->EvClientStartedA(Start(*spStart) ? resS_OK : resFE_FAIL);
    });
}

bool CCwmpDimarkClient::Start(const SStart& rstStart)
{
    CwmpTrace(eTRACE_INFO, "CCwmpDimarkClient - Starting daemon.");
    IAmAlive();
    const bool bStarted = PrepareFiles(rstStart) && StartDaemon(rstStart) && WaitForDaemon();
    CwmpTrace(eTRACE_INFO, "CCwmpDimarkClient - Daemon started.");
    return bStarted;
}

bool CCwmpDimarkClient::PrepareFiles(const SStart& rstStart)
{
    const CString strVolatile = GetFolder(eSTORAGE_TYPE_VOLATILE);
    const CString strPersistent = GetFolder(eSTORAGE_TYPE_PERSISTENT);
    if (rstStart.m_bEraseEvents)
    {
        RemoveFile(strPersistent + "EventPersistent.dat");
        RemoveFile(strVolatile + "EventVolatile.dat");
    }
    return Did(MakeFolder(eSTORAGE_TYPE_VOLATILE), "create volatile directory") &&
           Did(MakeFolder(eSTORAGE_TYPE_PERSISTENT), "create persistent directory") &&
           Did(mkdir(RootedPath(strPersistent + "transferlist").c_str(), 0755) == 0 || errno == EEXIST,
               "create sub-directory.") &&
           Did(m_fifos.Open(strVolatile) &&
                   JxSucceeded(m_pISocketService->RegisterSocket(m_fifos.GetRequestDescriptor(), this, nullptr)),
               "initialize the fifo.") &&
           Did(WriteParameters(strVolatile + "dps.param", rstStart.m_mapParameters),
               "generate the DimClient parameters file.") &&
           Did(WriteAuthorities(strVolatile + "cacert.pem", rstStart.m_vecAuthorities),
               "generate the certificate file.");
}

bool CCwmpDimarkClient::StartDaemon(const SStart& rstStart)
{
    m_daemon.emplace("dimclient", VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                        eSTORAGE_ENTITY_COMPONENTS, szCWMP_COMPONENT));
    bool bLeftOver = false;
    if (!Did(JxSucceeded(m_daemon->TryToAttach(bLeftOver, false)), "try to attach to the DimClient daemon."))
    {
        return false;
    }
    IAmAlive();
    if (bLeftOver && !Did(JxSucceeded(m_daemon->Stop()), "try to stop the already running DimClient daemon."))
    {
        return false;
    }
    IAmAlive();
    m_fifos.Empty();
    m_pISocketService->EnableEventsDetection(m_fifos.GetRequestDescriptor(), eSOCKET_READABLE);
    return Did(JxSucceeded(m_daemon->Start(MakeArguments(rstStart))), "try to start the DimClient daemon.");
}

bool CCwmpDimarkClient::WaitForDaemon()
{
    for (unsigned u = 0; u < uSTART_CHECKS; ++u)
    {
        IAmAlive();
        if (IsDaemonAlive())
        {
            return true;
        }
        CTimer::ms_semWait.Wait(uSTART_CHECK_MS);
    }
    return false;
}

// While it runs

void CCwmpDimarkClient::UpdateParameterValueA(const CString& rstrName, const SParameterValue& rstValue)
{
    PostToThread([this, blob = CwmpRecords::MakeValueUpdate(rstrName, rstValue)] { m_fifos.SendControl(blob); });
}

void CCwmpDimarkClient::SetTraceLevelA(int nLevel)
{
    PostToThread([this, nLevel] { m_fifos.SendControl(CwmpRecords::MakeTraceLevel(nLevel)); });
}

void CCwmpDimarkClient::EvSocketServiceMgrAwaken(int nSocket, unsigned, void*)
{
    m_fifos.Receive();
    for (CBlob blobRequest; !(blobRequest = m_fifos.TakeRequest()).IsEmpty();)
    {
        IAmAlive();
        m_fifos.SendResponse(CwmpRecords::Answer(blobRequest, *m_spMgr));
        if (CwmpRecords::GetRequest(blobRequest) == CwmpRecords::eREBOOT)
        {
            m_spMgr->EvRebootRequestedA();
        }
        else if (CwmpRecords::GetRequest(blobRequest) == CwmpRecords::eDAEMON_STOPPING)
        {
            CompleteStop();
        }
    }
    if (m_eState != EState::eSTOPPED)
    {
        m_pISocketService->EnableEventsDetection(nSocket, eSOCKET_READABLE);
    }
}

void CCwmpDimarkClient::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (!bStopped)
    {
        uTimer == eTIMER_SUPERVISION ? Supervise() : CompleteStop();
    }
}

void CCwmpDimarkClient::Supervise()
{
    if (m_eState == EState::eRUNNING && m_daemon && !m_daemon->IsAlive())
    {
        puts("CWMP daemon dead");
        CwmpTrace(eTRACE_ERROR, "CCWmpDimarkClient - The deamon is no more alive. Restarting the client.");
        m_spMgr->EvClientDeadA();
    }
    IAmAlive();
}

// Stop

void CCwmpDimarkClient::StopA()
{
    PostToThread([this] { Stop(); });
}

void CCwmpDimarkClient::Stop()
{
    if (m_eState != EState::eRUNNING)
    {
        return;
    }
    CwmpTrace(eTRACE_INFO, "CCwmpDimarkClient - Stopping daemon.");
    m_eState = EState::eSTOPPING;
    if (!IsDaemonAlive())
    {
        CompleteStop();
        return;
    }
    m_fifos.SendControl(CwmpRecords::MakeQuit());
    m_pITimerService->StartTimer(this, eTIMER_QUIT, g_stCwmpTimes.m_uQuitMs, nullptr, ITimerService::eONCE);
}

// Once: the timer and the FIFOs, which lead here, end with the daemon.
void CCwmpDimarkClient::CompleteStop()
{
    StopTimer(eTIMER_QUIT);
    if (EndDaemon())
    {
        CTimer::ms_semWait.Wait(g_stCwmpTimes.m_uAfterStopMs);
    }
    CwmpTrace(eTRACE_INFO, "CCwmpDimarkClient - Daemon stopped.");
    if (JX_ASSERT(m_spMgr != nullptr))
    {
        m_spMgr->EvClientStoppedA();
    }
}

bool CCwmpDimarkClient::EndDaemon()
{
    m_eState = EState::eSTOPPED;
    const bool bAlive = IsDaemonAlive();
    if (bAlive)
    {
        IAmAlive();
        m_daemon->Stop();
        IAmAlive();
    }
    m_daemon.reset();
    if (m_fifos.GetRequestDescriptor() != -1)
    {
        m_pISocketService->UnregisterSocket(m_fifos.GetRequestDescriptor(), nullptr);
    }
    m_fifos.Close();
    return bAlive;
}

} // namespace JxTech
