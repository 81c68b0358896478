#pragma once

#include "Basic/CMutex.h"
#include "SipBase/ISipGatewayProvision.h"

#include <map>

namespace JxTech
{

class CSipEpObjects;
class CVornMixTableStub;
class IEpServProvision;
class ITelIfProvision;

// Answers the gateways, and the service about them. The gateways and their servers are those of the moment when it is
// made; users, credentials and switches are read as they are.
class CSipGatewayProvision final : public ISipGatewayProvision
{
public:
    struct SMediaNetwork
    {
        CString m_strName;
        CSocketAddr m_address;
    };

    // The table gets a row for each TLS connection that is added later.
    CSipGatewayProvision(const CSipEpObjects& rObjects, CVornMixTableStub& rTlsConnectionRows);

    // From the service.
    void ReadSettings(); // A scalar has changed.
    void UpdateUnitUsageState(bool bUsable);
    // Null: that service is stopping. The former one is not called any more.
    void SetEpServProvision(IEpServProvision* pProvision);
    void SetTelIfProvision(ITelIfProvision* pProvision);

    // For the service.
    std::vector<CString> GetGatewayNames() const; // In the order of their bytes.
    unsigned GetTransports() const;               // Of all gateways but those within the unit.
    // Whether the endpoint is of no use on this gateway unless it is registered.
    bool IsEndpointRegistrationEnable(const CString& rstrGateway, const CString& rstrEndpoint) const;
    std::vector<CString> GetMwiSubscriptionUsers(const CString& rstrGateway) const;
    unsigned GetNbSupportedRegistrations() const;
    // The first with an address of each family.
    std::vector<SMediaNetwork> GetMediaNetworks(const CString& rstrGateway) const;
    std::vector<unsigned> GetAllTlsPersistentConnections() const;
    CString GetTlsPersistentConnectionGateway(unsigned uId) const; // Empty: there is none.
    bool IsTlsListeningPort(uint16_t uPort) const;                 // Of any gateway.

    SSipSettings GetSettings() const override;
    SGatewayConfig GetGatewayConfig(const CString& rstrGateway) const override;
    CSocketAddr GetLocalAddress(const CString& rstrGateway, bool bSecure) const override;
    std::vector<CSocketAddr> GetMediaAddresses(const CString& rstrGateway) const override;
    CString GetDomainName() const override;
    CString GetHostName() const override;
    bool IsContactTransportEnable(const CString& rstrGateway) const override;
    bool IsRegistrationTransportEnable(const CString& rstrGateway) const override;
    std::vector<CString> GetRegistrationUsers(const CString& rstrGateway) const override;
    std::vector<CString> GetUnitRegistrations(const CString& rstrGateway) const override;
    SRegistrationUser GetRegistrationUser(const CString& rstrId) const override;
    CString GetUserAgentDomain(unsigned uLineId) const override;
    std::optional<SCredentials> AuthGetNextUserPass(const CString& rstrGateway, const SAuthEntityId& rstEntity,
                                                    const CString& rstrRealm, const CString& rstrUserName,
                                                    unsigned& ruCursor) const override;
    std::optional<unsigned> GetErrorMappingSipToCause(unsigned uSipCode) const override;
    std::optional<unsigned> GetErrorMappingCauseToSip(unsigned uCause) const override;
    std::optional<EBehaviorOnT38InviteNotAccepted> GetBehaviorOnT38InviteNotAccepted(unsigned uSipCode) const override;
    bool IsHookFlashRelayedViaRtp(unsigned uLineId) const override;
    bool IsHookFlashRelayedViaProtocol(unsigned uLineId) const override;
    unsigned GetMachineDetectionConfiguration(unsigned uLineId, unsigned uWanted) const override;
    std::vector<STlsPersistentConnectionInfo> GetTlsPersistentConnections(const CString& rstrGateway) const override;
    std::optional<STlsPersistentConnectionInfo> GetTlsPersistentConnection(unsigned uId) const override;
    bool AddTlsPersistentConnection(const CString& rstrGateway, STlsPersistentConnectionInfo& rstInfo) override;
    bool RemoveTlsPersistentConnection(const CString& rstrGateway, unsigned uId) override;
    unsigned GetTlsPersistentRetryIntervalMs() const override { return m_uTlsRetryIntervalMs; }

private:
    struct STlsConnection
    {
        CString m_strGateway;
        STlsPersistentConnectionInfo m_stInfo;
    };

    void ShareOutPorts();
    const SGatewayConfig& Find(const CString& rstrGateway) const; // A neutral one for an unknown name.
    // Whether a user of the wanted gateway, or of "all", registers at the servers of this one.
    bool IsOnGateway(const CString& rstrWanted, const CString& rstrGateway) const;
    void AddTlsConnection(const CString& rstrGateway, STlsPersistentConnectionInfo& rstInfo, uint16_t uLocalPort);

    const CSipEpObjects& m_rObjects;
    CVornMixTableStub& m_rTlsConnectionRows;
    const unsigned m_uTlsRetryIntervalMs;
    std::map<CString, SGatewayConfig> m_mapGateways; // It never changes.

    // The mutex of the objects guards these.
    SSipSettings m_stSettings;
    bool m_bUnitUsable = false;
    std::map<unsigned, STlsConnection> m_mapTlsConnections; // By their numbers, which only grow.

    CMutex m_mutexNeighbours; // Held while one of them is asked.
    IEpServProvision* m_pEpServProvision = nullptr;
    ITelIfProvision* m_pTelIfProvision = nullptr;
};

} // namespace JxTech
