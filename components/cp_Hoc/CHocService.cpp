#include "cp_Hoc/CHocService.h"

#include "Config/Validators.h"
#include "DcmCore/UnitIdentity.h"
#include "Events/IHostConfigEvents.h"
#include "Services/IFpuCtrl.h"
#include "cp_Hoc/CHocProvisionSupplier.h"
#include "cp_Hoc/HostSystem.h"

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stMANAGEMENT_CHANGED{"ManagementInterfaceChanged", 10, eSEV_INFO};
constexpr SVornMsgInfo ms_stMANAGEMENT_RESET{"PartialResetManagementInterfaceChanged", 12, eSEV_WARNING};
constexpr SVornMsgInfo ms_stHOST_NAME_CHANGED{"HostNameChanged", 20, eSEV_INFO};
constexpr SVornMsgInfo ms_stCANNOT_SET_HOST_NAME{"CannotSetHostName", 30, eSEV_ERROR};

constexpr uint16_t uFPU_KEY = 1300;
constexpr uint16_t uSTART_ORDER = 400;
constexpr unsigned uTIMER_DAEMON = 0;
constexpr unsigned uTIMER_DNS_SERVERS = 1;
constexpr uint64_t uDAEMON_CHECK_PERIOD_MS = 10'000;
constexpr uint64_t uDAEMON_RELOAD_MS = 3000;

CMutex gs_mutexHocService;
CHocService* gs_pHocService = nullptr; // While it runs.

void SetRunningService(CHocService* pService)
{
    CMutexLock lock(gs_mutexHocService);
    gs_pHocService = pService;
}

} // namespace

CHocService::CHocService(CDnsResolver& rResolver) : m_dns(*this, rResolver) {}

CHocService::~CHocService() = default;

void CHocService::Initialize(CVornComponent* pComponent)
{
    CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                              .m_uNumKey = ms_uNUM_KEY,
                              .m_pComponent = pComponent,
                              .m_vecRelatedServices = {uFPU_KEY},
                              .m_uStartOrder = uSTART_ORDER,
                              .m_eClass = IScmCtrl::eCLASS_SYSTEM,
                              .m_uFlags = eFLAG_MANAGED | eFLAG_PARTIAL_RESET});
}

const IHocProvision& CHocService::GetProvision() const
{
    return *m_pSupplier;
}

// Start and stop

void CHocService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CHocProvisionSupplier>(*this);
    m_pSupplier->Initialize(this);
}

bool CHocService::StartServiceS()
{
    m_ctrl.Publish(szTEXT_KEY, this, this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().RegisterListener(this, this);
    GetEventDispatcher<CIfTableEventDispatcher>().RegisterListener(this, this);
    SetRunningService(this);
    m_clock.Start();
    for (CHocSourceStateMachine* const pMachine : GetMachines())
    {
        pMachine->Start();
    }
    m_pITimerService->StartTimer(this, uTIMER_DAEMON, uDAEMON_CHECK_PERIOD_MS, nullptr, ITimerService::eAFTER_SERVICE);
    return true;
}

// Here and not in StopServiceS, which a component that has lost its patience skips.
void CHocService::OnServiceStopped()
{
    StopTimer(uTIMER_DAEMON);
    StopTimer(uTIMER_DNS_SERVERS);
    for (CHocSourceStateMachine* const pMachine : GetMachines())
    {
        pMachine->Stop();
    }
    SetRunningService(nullptr);
    GetEventDispatcher<CIfTableEventDispatcher>().UnregisterListener(this);
    GetEventDispatcher<CAutoConfigEventDispatcher>().UnregisterListener(this);
    m_ctrl.Withdraw();
    m_pSupplier.reset();
}

void CHocService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        uTimer == uTIMER_DAEMON ? m_dns.KeepDaemon() : OnNewWayOut();
    }
}

void CHocService::OnRelatedServiceStart(uint16_t uService)
{
    const auto spFpu = uService == uFPU_KEY ? QueryCtrl<IFpuCtrl>("Fpu") : nullptr;
    if (spFpu == nullptr)
    {
        return; // It may have stopped again meanwhile.
    }
    CVector<SMfpId> vecPacks;
    spFpu->GetInstalledMfpS(vecPacks);
    if (vecPacks.IsEmpty())
    {
        return;
    }
    m_strVersion = vecPacks[0]->m_strVersion;
    if (!vecPacks[0]->m_strProfileName.IsEmpty())
    {
        m_strProfile = vecPacks[0]->m_strProfileName;
    }
}

// Changes

void CHocService::OnHostNameChanged(const CString& rstrName)
{
    if (JxSucceeded(HostSystem::SetSystemHostName(rstrName)))
    {
        m_dns.EvHostNameChanged(rstrName);
    }
    else
    {
        Notify(ms_stCANNOT_SET_HOST_NAME, {rstrName});
    }
    Notify(ms_stHOST_NAME_CHANGED, {HostSystem::GetSystemHostName()});
}

void CHocService::OnManagementInterfaceChanged(const CString& rstrName, bool bPartialReset)
{
    Notify(bPartialReset ? ms_stMANAGEMENT_RESET : ms_stMANAGEMENT_CHANGED, {rstrName});
    GetEventDispatcher<CHostConfigEventDispatcher>().EvManagementInterfaceChangedA(rstrName);
}

void CHocService::OnAutomaticConfigurationInterfaceChanged(const CString& rstrBaseName)
{
    EvDnsServersReceivedA(rstrBaseName);
    EvDefaultRoutersReceivedA(rstrBaseName);
    EvNtpServersReceivedA(rstrBaseName);
    EvDomainNameReceivedA(rstrBaseName);
}

void CHocService::EvDefaultRoutersReceivedA(const CString& rstrNetwork)
{
    m_ipv4Router.EvAutomaticValueChanged(rstrNetwork);
    m_ipv6Router.EvAutomaticValueChanged(rstrNetwork);
}

void CHocService::EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString& rstrNetwork)
{
    m_ipv4Router.RestoreRoute(rstrNetwork);
    m_ipv6Router.RestoreRoute(rstrNetwork);
    OnNewWayOut();
}

void CHocService::OnNewWayOut()
{
    GetEventDispatcher<CHostConfigEventDispatcher>().EvNewWayOutA();
    if (!m_clock.IsSynchronized() && !m_sntp.GetCurrentRemoteServer().IsEmpty())
    {
        m_sntp.RestartSntpSynchronization();
    }
}

void CHocService::OnNewDnsServers()
{
    m_pITimerService->StartTimer(this, uTIMER_DNS_SERVERS, uDAEMON_RELOAD_MS, nullptr, ITimerService::eONCE);
}

void CHocService::TimeUpdated()
{
    CMutexLock lock(gs_mutexHocService);
    if (CHocService* const pService = gs_pHocService)
    {
        pService->PostToThread([pService] { pService->m_clock.OnTimeUpdated(); });
    }
}

// IHocCtrl

void CHocService::GetManagementInterfaceS(CString& rstrName)
{
    rstrName = GetProvision().GetManagementInterface();
}

void CHocService::GetAutomaticConfigurationInterfaceS(CString& rstrName, uint8_t uFamily)
{
    rstrName = GetProvision().GetAutomaticConfigurationInterface(uFamily);
}

void CHocService::GetHostNameS(CString& rstrName)
{
    rstrName = GetProvision().GetHostName();
}

void CHocService::GetDomainNameS(CString& rstrName)
{
    rstrName = HostSystem::GetSystemDomainName();
}

void CHocService::GetHttpUserAgentS(CString& rstrUserAgent)
{
    const SUnitIdentity stUnit = GetUnitIdentity();
    rstrUserAgent = GetProvision().GetHttpUaHeaderFormat();
    ReplaceUserAgentMacros(stUnit.m_strMac, stUnit.m_strProduct, m_strVersion, m_strProfile, rstrUserAgent);
}

} // namespace JxTech
