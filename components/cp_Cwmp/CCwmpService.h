#pragma once

#include "Events/IAutoConfigEvents.h"
#include "Events/ICertificateEvents.h"
#include "Events/IHostConfigEvents.h"
#include "Events/IHostEvents.h"
#include "Events/IIfTableEvents.h"
#include "Events/INotificationEvents.h"
#include "Events/IServiceEvents.h"
#include "Services/CVornService.h"
#include "cp_Cwmp/CCwmpDownloads.h"
#include "cp_Cwmp/CCwmpParameters.h"
#include "cp_Cwmp/CCwmpProvisionSupplier.h"
#include "cp_Cwmp/CCwmpVornInterface.h"

namespace JxTech
{

// "Cwmp": keeps a TR-069 client running while there is a server to talk to, and answers it. Whatever changes the
// server, the own address or the trusted authorities ends the client, and a new one starts.
//
//     eSTATE_STOPPED    there is no client
//     eSTATE_STARTING   one has been made, and has not yet reported its start
//     eSTATE_STARTED    it runs
//     eSTATE_STOPPING   it has been asked to stop, and has not yet reported that
class CCwmpService final : public CVornService,
                           private ICwmpClientMgr,
                           private IIfTableEvents,
                           private IAutoConfigEvents,
                           private IServiceEvents,
                           private INotificationEvents,
                           private ICertificateEvents,
                           private IHostEvents,
                           private IHostConfigEvents
{
public:
    CCwmpService();
    JxResult Initialize(CVornComponent* pComponent);

    // All that follows is for its supplier and its parameters, while it runs.
    CCwmpProvisionSupplier& GetProvision() const { return *m_pProvision; }
    const CCwmpParameters& GetParameters() const { return *m_parameters; }
    CCwmpDatabase& GetDatabase() { return m_database; }
    CCwmpVornInterface& GetConfig() { return m_config; }

    void UpdateCwmpClient(bool bRestart);       // Starts or stops it, as things stand now.
    void UpdateParameter(std::string_view row); // See CCwmpParameters::Push.
    void ResetDhcpFallBack() { m_bDhcpFallBack = false; }
    void ResetListeningPortError();

    CString GetAcsUrl() const; // Empty when none is known.
    CString GetAcsUrlInUse() const { return m_strAcsUrl; }
    CString GetConnectionRequestUrl();
    CString GetLanNetworkInterface();
    bool VerifyNetworkInterfaceValidity(const CString& rstrName, bool bForceNotify);
    bool IsNatDetected() const { return m_bNatDetected; }
    void SetNatDetected(bool bDetected) { m_bNatDetected = bDetected; }

    // Once the server has written all that it has to write.
    void RestartServicesSoon();
    void RefreshRegistrationsSoon();

private:
    enum ECwmpClientState
    {
        eSTATE_STARTING,
        eSTATE_STARTED,
        eSTATE_STOPPING,
        eSTATE_STOPPED
    };
    enum class EPhase
    {
        eSTOPPED,
        eUNINTRODUCED, // It does not know yet which other services run.
        eINTRODUCING,
        eRUNNING,
        eSTOPPING // It waits for its client.
    };
    enum ETimer : unsigned
    {
        eTIMER_DHCP_RESTART,
        eTIMER_RETRY,
        eTIMER_RESTART_SERVICES,
        eTIMER_REFRESH_REGISTRATIONS
    };
    struct SReach
    {
        CSocketAddr m_address; // The unit's own, on the way to the server.
        CString m_strNetwork;
    };
    struct SLookUp
    {
        CString m_strHost;
        CSocketAddr m_address; // Not valid when there was no answer.
        uint64_t m_uExpiryMs = 0;
    };

    ~CCwmpService() override = default;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;
    void OnRelatedServiceStart(uint16_t uService) override;
    bool OnRelatedServiceStop(uint16_t uService) override { return m_config.OnRelatedServiceAboutToStop(uService); }
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void EvClientStartedA(JxResult res) override;
    void EvClientStoppedA() override;
    void EvClientDeadA() override { UpdateCwmpClient(true); }
    void EvClientErrorA() override;
    void EvAcsSessionStatusA(bool bFailed, const CString& rstrUrl) override;
    ECommandResult GetParameterValueS(const CString& rstrName, SParameterValue& rstValue) override;
    ECommandResult SetParameterValueS(const CString& rstrName, const SParameterValue& rstValue) override;
    ECommandResult SetParameterAttributesS(const CString& rstrName, uint8_t uNotification) override;
    CString GetConnectionRequestAddressS() override { return GetAcsReachAddress().m_address.GetAddress(false); }
    void EvRebootRequestedA() override;
    void EvDownloadRequestedA(const CString& rstrCommandKey, const SDownloadRequest& rstRequest) override;
    STransferStatus GetTransferStatusS(const CString& rstrCommandKey) override;

    void EvNetworkAddedA(uint32_t, const CSocketAddr&, const CString&) override { OnNetworkChanged(); }
    void EvNetworkRemovedA(uint32_t, const CSocketAddr&, const CString&) override { OnNetworkChanged(); }
    void EvAutoConfigCompletedA(const CString& rstrNetwork) override;
    void EvVendorOptionsReceivedA(const CString&) override { UpdateCwmpClient(false); }
    void EvServicesInitialStartCompletedA() override;
    void EvDiagnosticTracesEnableChangedA(bool) override { UpdateClientLogLevel(); }
    void EvDiagnosticTracesFilterChangedA(const CString&) override { UpdateClientLogLevel(); }
    void EvCertificateChangedA(const CString& rstrName, ECertificateType eType) override;
    void EvCertificateDeletedA(const CString& rstrName, ECertificateType eType) override;
    void EvTimeSynchronizationChangedA(uint32_t uDays, uint32_t uMilliseconds, bool bSynchronized) override;
    void EvManagementInterfaceChangedA(const CString& rstrNetwork) override;
    void EvSntpServerChangedA(const CFqdn& rServer, const CString& rstrTimeZone) override;
    void EvDnsServersChangedA(const CVector<CSocketAddr>&) override { UpdateParameter("LAN.DNSServers"); }

    void Listen(bool bListen);
    void OnNetworkChanged();
    void StartClient(const CString& rstrUrl, const CSocketAddr& rAddress, CVector<CCertificate> vecAuthorities);
    void StopClient();
    void ReleaseClient();
    void OnClientCannotStart();
    void UpdateClientLogLevel();
    void RestartDhcpClient();
    void StartTimer(ETimer eTimer, uint64_t uDelayMs);
    void OnTimer(ETimer eTimer);

    std::optional<CSocketAddr> GetListeningAddress() const; // None while the unit has no address to be managed at.
    SReach GetAcsReachAddress();
    const CSocketAddr& LookUp(const CString& rstrHost);

    CCwmpDatabase m_database;
    CCwmpVornInterface m_config{*this};
    CCwmpDownloads m_downloads{m_database, *this};
    std::unique_ptr<CCwmpProvisionSupplier> m_pProvision;
    std::optional<CCwmpParameters> m_parameters;
    EPhase m_ePhase = EPhase::eSTOPPED;

    ECwmpClientState m_eCwmpClientState = eSTATE_STOPPED;
    CEComPtr<ICwmpClientCtrl> m_spClient;
    std::shared_ptr<CCwmpClientMgrSerializer> m_spClientMgr;
    CString m_strAcsUrl; // These two as the client got them.
    CSocketAddr m_listeningAddress;
    bool m_bAuthoritiesChanged = false; // Since then.

    CString m_strManagementInterface;
    bool m_bTimeSynchronized = false;
    bool m_bDhcpFallBack = false;       // The static server is silent: one that DHCP names takes its place.
    bool m_bListeningPortError = false; // Or any other reason why no client is tried for a while.
    bool m_bNatDetected = false;
    const SVornMsgInfo* m_pLastInterfaceFault = nullptr;
    SLookUp m_stLastLookUp;
};

} // namespace JxTech
