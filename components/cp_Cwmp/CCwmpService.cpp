#include "cp_Cwmp/CCwmpService.h"

#include "DcmCore/CDriverParser.h"
#include "Kernel/CTimer.h"
#include "NetLink/CNetLinkManager.h"
#include "PotsDevice/IPotsDevicesCtrl.h"
#include "Resolver/DnsLookups.h"
#include "Services/ICertCtrl.h"
#include "Services/IDhcpClientCtrl.h"
#include "Services/IHocCtrl.h"
#include "Services/IPcmCtrl.h"
#include "cp_Cwmp/CwmpBase.h"
#include "cp_Cwmp/CwmpRows.h"
#include "cp_Cwmp/CwmpText.h"

namespace JxTech
{

namespace
{

constexpr SVornMsgInfo ms_stREBOOT_REQUESTED{"RebootRequested", 50, eSEV_INFO};
constexpr SVornMsgInfo ms_stACS_CONTACTED{"AcsServerContacted", 55, eSEV_INFO};
constexpr SVornMsgInfo ms_stACS_NOT_CONTACTED{"AcsServerNotContacted", 60, eSEV_ERROR};
constexpr SVornMsgInfo ms_stCLIENT_CANNOT_START{"ClientCannotStart", 70, eSEV_ERROR};
constexpr SVornMsgInfo ms_stDHCP_FALL_BACK{"DhcpFallBack", 90, eSEV_INFO};
constexpr SVornMsgInfo ms_stNO_SUCH_INTERFACE{"ConfiguredNetworkInterfaceDoesntExist", 100, eSEV_WARNING};
constexpr SVornMsgInfo ms_stINTERFACE_NOT_IPV4{"ConfiguredNetworkInterfaceNotIpv4", 110, eSEV_ERROR};

constexpr uint16_t uAAA = 1000, uBNI = 200, uCONF = 800, uFPU = 1300, uHOC = 700, uCERT = 2300, uNLM = 1100;
constexpr uint16_t uDEFAULT_LISTENING_PORT = 7547;
constexpr uint8_t uVENDOR_OPTION_ACS_URL = 1;
constexpr char szALL_NETWORKS[] = "All";

constexpr auto Scalar = &CCwmpVornInterface::Scalar;
constexpr auto Cell = &CCwmpVornInterface::Cell;

std::vector<CString> FindFxsEndpoints()
{
    CVector<IPotsDevicesCtrl::SInfo> vecPorts;
    if (const auto spPots = QueryCtrl<IPotsDevicesCtrl>("Dcm"))
    {
        spPots->GetDevicesInfoS(vecPorts);
    }
    std::vector<CString> vecEndpoints;
    for (const IPotsDevicesCtrl::SInfo& rstPort : vecPorts)
    {
        if (CString strType;
            CDriverParser(rstPort.m_strDevice).GetScalarValue("type", strType, false) && strType == "fxs")
        {
            vecEndpoints.push_back(rstPort.m_strName);
        }
    }
    return vecEndpoints;
}

// The network whose DHCP server counts; empty when there is none.
CString GetDhcpNetwork()
{
    CString strNetwork;
    if (const auto spHoc = QueryCtrl<IHocCtrl>("Hoc"); JX_ASSERT(spHoc != nullptr))
    {
        spHoc->GetAutomaticConfigurationInterfaceS(strNetwork, AF_INET);
    }
    return strNetwork;
}

CString GetLearnedUrl()
{
    CBlob blobOption;
    GetEventDispatcher<CAutoConfigEventDispatcher>().GetLastVendorOptionReceived(GetDhcpNetwork(),
                                                                                 uVENDOR_OPTION_ACS_URL, blobOption);
    const std::string_view url = blobOption.View().substr(0, blobOption.View().find('\0')); // Some servers end it so.
    return CwmpText::IsAcsUrl(url) ? CString(url) : CString();
}

// Also those that are not valid now: the client judges that at each session, while it gets them only when it starts.
CVector<CCertificate> GetAuthorities()
{
    CVector<CCertificate> vecAuthorities;
    if (const auto spCert = QueryCtrl<ICertCtrl>("Cert"); JX_ASSERT(spCert != nullptr))
    {
        spCert->GetHostCertificateFileNamesS(vecAuthorities, false, nullptr);
    }
    return vecAuthorities;
}

bool IsIpv4(const CSocketAddr& rAddress)
{
    return rAddress.IsValidAddress() && rAddress.GetAddressFamily() == CSocketAddr::eINET;
}

// The most talkative severity of syslog that the operator wants; -1 for none.
int GetClientLogLevel()
{
    constexpr std::pair<ESyslogTracesLevel, int> aSEVERITIES[] = {
        {eTRACE_DEBUG, 7}, {eTRACE_INFO, 6}, {eTRACE_WARNING, 4}, {eTRACE_ERROR, 3}, {eTRACE_CRITICAL, 2}};
    for (const auto& [eLevel, nSeverity] : aSEVERITIES)
    {
        if (IsVornDiagnosticTraceOn(ePACKAGE_TR069, eLevel))
        {
            return nSeverity;
        }
    }
    return -1;
}

} // namespace

// The service

CCwmpService::CCwmpService()
    : m_database(VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                       szCWMP_SERVICE, "database.cfg"))
{
}

JxResult CCwmpService::Initialize(CVornComponent* pComponent)
{
    return CVornService::Initialize({.m_pszTextKey = szCWMP_SERVICE,
                                     .m_uNumKey = uCWMP_SERVICE,
                                     .m_pComponent = pComponent,
                                     .m_vecDependencies = {uAAA, uBNI, uCONF, uFPU, uHOC, uCERT},
                                     .m_vecRelatedServices = {IScmCtrl::uALL_SERVICES},
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CCwmpService::OnServiceStarting()
{
    m_pProvision = std::make_unique<CCwmpProvisionSupplier>(*this);
    m_pProvision->Initialize(this);
}

void CCwmpService::StartServiceA()
{
    Listen(true);
    m_downloads.Reconcile();

    uint32_t uDays = 0;
    uint32_t uMilliseconds = 0;
    GetEventDispatcher<CHostEventDispatcher>().GetLastTimeSynchronizationChange(uDays, uMilliseconds,
                                                                                m_bTimeSynchronized);
    m_strManagementInterface = szALL_NETWORKS;
    if (const auto spHoc = QueryCtrl<IHocCtrl>("Hoc"); JX_ASSERT(spHoc != nullptr))
    {
        spHoc->GetManagementInterfaceS(m_strManagementInterface);
    }
    m_parameters.emplace(*this, FindFxsEndpoints());
    ResetDhcpFallBack();
    ResetListeningPortError();

    m_ePhase = EPhase::eUNINTRODUCED;
    NotifyStartCompleted(true);
    m_downloads.ProcessNextDownload();
}

// Only after its start does a service hear which others run, and it cannot ask them before: a client that started now
// would keep an empty serial number. So it starts behind the last of these notices, which come in one run.
void CCwmpService::OnRelatedServiceStart(uint16_t uService)
{
    if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"); spScm != nullptr && m_ePhase == EPhase::eUNINTRODUCED)
    {
        m_ePhase = EPhase::eINTRODUCING;
        IScmCtrl::EClass eClass;
        spScm->GetServiceClass(uService, eClass); // Answered when that run is over.
        PostToThread([this] {
            if (m_ePhase == EPhase::eINTRODUCING)
            {
                m_ePhase = EPhase::eRUNNING;
                UpdateCwmpClient(false);
            }
        });
    }
    if (uService == uNLM)
    {
        UpdateClientLogLevel();
    }
}

void CCwmpService::StopServiceA()
{
    StopTimer(eTIMER_DHCP_RESTART);
    StopTimer(eTIMER_RETRY);
    Listen(false);
    m_ePhase = EPhase::eSTOPPING;
    UpdateCwmpClient(false);
}

// Also when nobody has waited for the client any longer.
void CCwmpService::OnServiceStopped()
{
    m_ePhase = EPhase::eSTOPPED;
    Listen(false);
    ReleaseClient();
    m_parameters.reset();
    m_pProvision.reset();
}

void CCwmpService::Listen(bool bListen)
{
    const auto listen = [&]<class TEvents>(CVornEventDispatcher<TEvents>& rDispatcher,
                                           std::type_identity_t<TEvents>* pListener) {
        bListen ? rDispatcher.RegisterListener(pListener, this) : rDispatcher.UnregisterListener(pListener);
    };
    listen(GetEventDispatcher<CIfTableEventDispatcher>(), this);
    listen(GetEventDispatcher<CAutoConfigEventDispatcher>(), this);
    listen(GetEventDispatcher<CServiceEventDispatcher>(), this);
    listen(GetEventDispatcher<CNotificationEventDispatcher>(), this);
    listen(GetEventDispatcher<CCertificateEventDispatcher>(), this);
    listen(GetEventDispatcher<CHostEventDispatcher>(), this);
    listen(GetEventDispatcher<CHostConfigEventDispatcher>(), this);
    listen(GetEventDispatcher<CConfigScriptsEventDispatcher>(), &m_downloads);
    listen(GetEventDispatcher<CFirmwarePackEventDispatcher>(), &m_downloads);
}

// The client's life

void CCwmpService::UpdateCwmpClient(bool bRestart)
{
    if (m_ePhase == EPhase::eSTOPPING)
    {
        m_eCwmpClientState == eSTATE_STOPPED ? NotifyStopCompleted(true) : StopClient();
        return;
    }
    // A client that is on its way reports, and then it is judged.
    if (m_ePhase != EPhase::eRUNNING || m_eCwmpClientState == eSTATE_STARTING || m_eCwmpClientState == eSTATE_STOPPING)
    {
        return;
    }

    const CString strUrl = GetAcsUrl();
    const std::optional<CSocketAddr> address = GetListeningAddress();
    const bool bHttps = CwmpText::IsHttps(strUrl);
    CVector<CCertificate> vecAuthorities = bHttps ? GetAuthorities() : CVector<CCertificate>();
    const bool bCanRun = address && !strUrl.IsEmpty() && !m_bListeningPortError &&
                         (!bHttps || (m_bTimeSynchronized && !vecAuthorities.IsEmpty()));
    if (m_eCwmpClientState == eSTATE_STOPPED)
    {
        if (bCanRun && GetEventDispatcher<CServiceEventDispatcher>().IsServicesInitialStartCompleted())
        {
            StartClient(strUrl, *address, std::move(vecAuthorities));
        }
    }
    else if (bRestart || !bCanRun || *address != m_listeningAddress || strUrl != m_strAcsUrl ||
             (bHttps && m_bAuthoritiesChanged))
    {
        StopClient();
    }
}

void CCwmpService::StartClient(const CString& rstrUrl, const CSocketAddr& rAddress,
                               CVector<CCertificate> vecAuthorities)
{
    CwmpTrace(eTRACE_INFO, "CCwmpService - Start the CWMP client.");
    if (JxFailed(m_spClient.CreateInstance(CLSID_CCwmpDimarkClient)))
    {
        OnClientCannotStart();
        return;
    }
    m_eCwmpClientState = eSTATE_STARTING;
    m_spClientMgr = std::make_shared<CCwmpClientMgrSerializer>(static_cast<ICwmpClientMgr*>(this), *this);
    m_strAcsUrl = rstrUrl;
    m_listeningAddress = rAddress;
    m_bAuthoritiesChanged = false;

    const bool bOtherServer = rstrUrl != m_database.GetAcsUrl();
    if (bOtherServer)
    {
        m_database.EraseAllParameterAttributeOverride();
        m_database.EraseAllEndpointsUri();
        m_database.SetUserAgentDomain({});
    }
    m_spClient->StartA({.m_spMgr = m_spClientMgr,
                        .m_bGateway = !m_pProvision->IsDeviceRootElement(),
                        .m_listeningAddress = rAddress,
                        .m_mapParameters = m_parameters->BuildParameterInfoMap(),
                        .m_nTraceLevel = GetClientLogLevel(),
                        .m_vecAuthorities = std::move(vecAuthorities),
                        .m_bEraseEvents = bOtherServer,
                        .m_bStrictTypes = m_pProvision->IsParameterTypeValidationStrict()});
}

void CCwmpService::StopClient()
{
    if (m_eCwmpClientState == eSTATE_STARTED)
    {
        CwmpTrace(eTRACE_INFO, "CCwmpService - Stop the CWMP client.");
        StopTimer(eTIMER_DHCP_RESTART);
        m_eCwmpClientState = eSTATE_STOPPING;
        m_spClient->StopA();
    }
}

void CCwmpService::ReleaseClient()
{
    if (m_spClient)
    {
        std::exchange(m_spClientMgr, nullptr)->Detach();
        m_spClient.Reset();
    }
    m_eCwmpClientState = eSTATE_STOPPED;
}

void CCwmpService::EvClientStartedA(JxResult res)
{
    JX_ASSERT(m_eCwmpClientState == eSTATE_STARTING);
    m_eCwmpClientState = eSTATE_STARTED;
    if (JxFailed(res))
    {
        ReleaseClient();
        OnClientCannotStart();
    }
    UpdateCwmpClient(false);
}

// Its daemon may also end without being asked.
void CCwmpService::EvClientStoppedA()
{
    ReleaseClient();
    UpdateCwmpClient(false);
}

void CCwmpService::EvClientErrorA()
{
    OnClientCannotStart();
    UpdateCwmpClient(false);
}

void CCwmpService::OnClientCannotStart()
{
    Notify(ms_stCLIENT_CANNOT_START);
    m_bListeningPortError = true;
    StartTimer(eTIMER_RETRY, g_stCwmpTimes.m_uRetryMs);
}

void CCwmpService::ResetListeningPortError()
{
    m_bListeningPortError = false;
    StopTimer(eTIMER_RETRY);
}

void CCwmpService::UpdateClientLogLevel()
{
    if (m_eCwmpClientState == eSTATE_STARTING || m_eCwmpClientState == eSTATE_STARTED)
    {
        m_spClient->SetTraceLevelA(GetClientLogLevel());
    }
}

void CCwmpService::UpdateParameter(std::string_view row)
{
    if (m_spClient)
    {
        m_parameters->Push(row, *m_spClient);
    }
}

// The server

CString CCwmpService::GetAcsUrl() const
{
    if (!m_bDhcpFallBack)
    {
        return m_pProvision->IsAcsUrlFromDhcp() ? GetLearnedUrl() : m_pProvision->GetAcsStaticUrl();
    }
    const CString strLearned = GetLearnedUrl();
    return strLearned.IsEmpty() ? m_pProvision->GetAcsStaticUrl() : strLearned;
}

void CCwmpService::EvAcsSessionStatusA(bool bFailed, const CString& rstrUrl)
{
    CwmpTrace(eTRACE_INFO, "CCwmpService - Server status %s (%d).", bFailed ? "FAIL" : "OK", bFailed);
    if (m_eCwmpClientState != eSTATE_STARTED)
    {
        return;
    }
    const CString strShownUrl = CwmpText::HideCredentials(rstrUrl);
    Notify(bFailed ? ms_stACS_NOT_CONTACTED : ms_stACS_CONTACTED, {strShownUrl});
    StopTimer(eTIMER_DHCP_RESTART);

    const bool bByDhcp = m_bDhcpFallBack || m_pProvision->IsAcsUrlFromDhcp();
    if (!bFailed)
    {
        m_database.SetAcsContacted(bByDhcp, rstrUrl);
    }
    else if (bByDhcp)
    {
        RestartDhcpClient();
    }
    else if (m_database.IsFirstAcsContactUsingDhcp())
    {
        CwmpTrace(eTRACE_WARNING, "CCwmpService - Server '%s' cannot be contacted. Activate DHCP fallback.",
                  strShownUrl.CStr());
        Notify(ms_stDHCP_FALL_BACK);
        m_bDhcpFallBack = true;
        UpdateCwmpClient(false);
        RestartDhcpClient();
    }
}

// Its server may name another auto-configuration server by now.
void CCwmpService::RestartDhcpClient()
{
    if (m_eCwmpClientState != eSTATE_STARTED)
    {
        return;
    }
    const auto spDhcp = QueryCtrl<IDhcpClientCtrl>("Bni");
    if (const CString strNetwork = GetDhcpNetwork(); JX_ASSERT(spDhcp != nullptr) && !strNetwork.IsEmpty())
    {
        spDhcp->RestartDhcpClientA(strNetwork);
    }
    StartTimer(eTIMER_DHCP_RESTART, g_stCwmpTimes.m_uDhcpRestartMs);
}

// What the server asks for

CCwmpService::ECommandResult CCwmpService::GetParameterValueS(const CString& rstrName, SParameterValue& rstValue)
{
    return m_parameters->GetValue(rstrName, rstValue);
}

CCwmpService::ECommandResult CCwmpService::SetParameterValueS(const CString& rstrName, const SParameterValue& rstValue)
{
    return m_parameters->SetValue(rstrName, rstValue);
}

CCwmpService::ECommandResult CCwmpService::SetParameterAttributesS(const CString& rstrName, uint8_t uNotification)
{
    return m_parameters->SetAttributes(rstrName, uNotification);
}

void CCwmpService::EvDownloadRequestedA(const CString& rstrCommandKey, const SDownloadRequest& rstRequest)
{
    m_downloads.Request(rstrCommandKey, rstRequest);
}

CCwmpService::STransferStatus CCwmpService::GetTransferStatusS(const CString& rstrCommandKey)
{
    return m_downloads.GetTransferStatus(rstrCommandKey);
}

void CCwmpService::EvRebootRequestedA()
{
    if (const auto spPcm = QueryCtrl<IPcmCtrl>("Pcm"); JX_ASSERT(spPcm != nullptr))
    {
        CwmpTrace(eTRACE_INFO, "CCwmpService - Reboot requested.");
        Notify(ms_stREBOOT_REQUESTED);
        spPcm->ShutdownA();
    }
}

// The unit's own addresses

std::optional<CSocketAddr> CCwmpService::GetListeningAddress() const
{
    const CNetLinkManager& rNetworks = *CNetLinkManager::Instance();
    CSocketAddr address;
    if (m_strManagementInterface == szALL_NETWORKS)
    {
        CVList<CNetLinkManager::SNetwork> lstNetworks;
        rNetworks.GetNetworks(lstNetworks, true, AF_INET, false);
        if (std::ranges::none_of(lstNetworks, IsIpv4, &CNetLinkManager::SNetwork::ipAddress))
        {
            return std::nullopt;
        }
    }
    else if (!rNetworks.GetNetworkIpAddr(m_strManagementInterface, address) || !IsIpv4(address))
    {
        return std::nullopt;
    }
    const uint16_t uPort = m_pProvision->GetListeningPort();
    address.SetPort(uPort != 0 ? uPort : uDEFAULT_LISTENING_PORT);
    return address;
}

CCwmpService::SReach CCwmpService::GetAcsReachAddress()
{
    if (!m_listeningAddress.IsValidAddress())
    {
        const CSocketAddr& rServer = LookUp(CwmpText::GetHost(m_strAcsUrl));
        if (SReach st; rServer.IsValidAddress() &&
                       CNetLinkManager::Instance()->IsIpReachable(rServer, st.m_strNetwork, st.m_address, true) &&
                       IsIpv4(st.m_address))
        {
            return st;
        }
    }
    return {m_listeningAddress, {}};
}

// Nine parameters ask for it in a row, and a silent name server takes its time for each.
const CSocketAddr& CCwmpService::LookUp(const CString& rstrHost)
{
    SLookUp& rst = m_stLastLookUp;
    if (rstrHost != rst.m_strHost || CTimer::GetSystemUpTimeMs() >= rst.m_uExpiryMs)
    {
        rst = {rstrHost, {}};
        if (!rstrHost.IsEmpty())
        {
            GetHostByName(rstrHost.CStr(), rst.m_address, CSocketAddr::eINET, g_stCwmpTimes.m_uLookUpMs);
        }
        rst.m_uExpiryMs = CTimer::GetSystemUpTimeMs() + g_stCwmpTimes.m_uKeepLookUpMs;
    }
    return rst.m_address;
}

CString CCwmpService::GetConnectionRequestUrl()
{
    const CSocketAddr address = GetAcsReachAddress().m_address;
    return address.IsValidAddress()
               ? "http://" + CwmpText::JoinHostPort(address.GetAddress(false), m_listeningAddress.GetPort()) + '/'
               : CString();
}

CString CCwmpService::GetLanNetworkInterface()
{
    if (const CString strChosen = m_pProvision->GetTr106LanNetworkInterface(); !strChosen.IsEmpty())
    {
        return VerifyNetworkInterfaceValidity(strChosen, false) ? strChosen : CString();
    }
    const CString strManagement = m_config.GetText(Scalar("Hoc", "ManagementInterface"));
    return strManagement == szALL_NETWORKS ? GetAcsReachAddress().m_strNetwork : strManagement;
}

bool CCwmpService::VerifyNetworkInterfaceValidity(const CString& rstrName, bool bForceNotify)
{
    const auto read = [&](const char* pszTable, const char* pszColumn) {
        return m_config.GetText(Cell("Bni", pszTable, pszColumn, "InterfaceName", rstrName));
    };
    const SVornMsgInfo* pFault = &ms_stNO_SUCH_INTERFACE;
    if (const CString strStatus = read("NetworkInterfacesStatus", "InterfaceStatus");
        !strStatus.IsEmpty() && strStatus != "Disabled")
    {
        const CString strType = read("NetworkInterfaces", "ConnectionType");
        pFault =
            strType == "IpStatic" || strType == "IpDhcp" || strType == "PppIpcp" ? nullptr : &ms_stINTERFACE_NOT_IPV4;
    }

    const bool bNews = std::exchange(m_pLastInterfaceFault, pFault) != pFault;
    if (pFault != nullptr && (bNews || bForceNotify))
    {
        Notify(*pFault);
    }
    else if (bNews)
    {
        CwmpTrace(eTRACE_INFO, "CCwmpService - Configured network is now available.");
    }
    return pFault == nullptr;
}

// Events

void CCwmpService::OnNetworkChanged()
{
    for (const char* pszRow : {"LAN.AddressingType", "LAN.IPAddress", "LAN.SubnetMask", szCWMP_LINE_URI})
    {
        UpdateParameter(pszRow);
    }
    UpdateCwmpClient(false);
}

void CCwmpService::EvAutoConfigCompletedA(const CString&)
{
    UpdateParameter("LAN.IPAddress");
    UpdateParameter("LAN.SubnetMask");
}

void CCwmpService::EvServicesInitialStartCompletedA()
{
    m_downloads.ProcessNextDownload();
    UpdateCwmpClient(false);
}

void CCwmpService::EvCertificateChangedA(const CString&, ECertificateType eType)
{
    if (eType == eOTHER_CERTIFICATE)
    {
        m_bAuthoritiesChanged = true;
        UpdateCwmpClient(false);
    }
}

void CCwmpService::EvCertificateDeletedA(const CString& rstrName, ECertificateType eType)
{
    EvCertificateChangedA(rstrName, eType);
}

void CCwmpService::EvTimeSynchronizationChangedA(uint32_t, uint32_t, bool bSynchronized)
{
    m_bTimeSynchronized = bSynchronized;
    UpdateCwmpClient(false);
}

void CCwmpService::EvManagementInterfaceChangedA(const CString& rstrNetwork)
{
    m_strManagementInterface = rstrNetwork;
    UpdateCwmpClient(false);
}

void CCwmpService::EvSntpServerChangedA(const CFqdn&, const CString&)
{
    for (const char* pszRow : {"Time.NTPServer1", "Time.CurrentLocalTime", "Time.LocalTimeZone"})
    {
        UpdateParameter(pszRow);
    }
}

// Timers

void CCwmpService::RestartServicesSoon()
{
    StartTimer(eTIMER_RESTART_SERVICES, g_stCwmpTimes.m_uSettleMs);
}

void CCwmpService::RefreshRegistrationsSoon()
{
    StartTimer(eTIMER_REFRESH_REGISTRATIONS, g_stCwmpTimes.m_uSettleMs);
}

void CCwmpService::StartTimer(ETimer eTimer, uint64_t uDelayMs)
{
    m_pITimerService->StartTimer(this, eTimer, uDelayMs, nullptr, ITimerService::eONCE);
}

void CCwmpService::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (!bStopped)
    {
        OnTimer(static_cast<ETimer>(uTimer));
    }
}

void CCwmpService::OnTimer(ETimer eTimer)
{
    switch (eTimer)
    {
    case eTIMER_DHCP_RESTART:
        UpdateCwmpClient(false); // DHCP may have answered without a server, which raises no event.
        RestartDhcpClient();
        break;
    case eTIMER_RETRY:
        m_bListeningPortError = false;
        UpdateCwmpClient(false);
        break;
    case eTIMER_RESTART_SERVICES:
        if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"))
        {
            spScm->RestartRequiredServices(szCWMP_SERVICE);
        }
        break;
    case eTIMER_REFRESH_REGISTRATIONS:
        // A restart registers anew anyway.
        if (IsEqualNoCase(m_config.GetText(Scalar("SipEp", "NeedRestartInfo")), "no"))
        {
            m_config.RunCommand(Scalar("SipEp", "RegistrationRefresh"));
        }
        break;
    }
}

} // namespace JxTech
