#pragma once

#include "Network/CSocketAddr.h"
#include "SipBase/SipSettings.h"

#include <optional>
#include <vector>

namespace JxTech
{

// The settings as the gateways read them. Any thread may ask; a gateway goes by its name, and one that is not known
// gets neutral answers.
class ISipGatewayProvision
{
public:
    // Who asks for credentials: a line, or else (0) an endpoint by its name.
    struct SAuthEntityId
    {
        unsigned m_uLineId = 0;
        CString m_strEndpoint;
    };

    struct SCredentials
    {
        CString m_strUser;
        CString m_strPassword;
    };

    struct SRegistrationUser
    {
        CString m_strUserName;
        CString m_strFriendlyName;

        bool operator==(const SRegistrationUser&) const = default;
    };

    // A connection that a TLS gateway holds open, with what goes over it.
    struct STlsPersistentConnectionInfo
    {
        unsigned m_uId = 0; // Unique in the process.
        bool m_bRegistrar = false;
        bool m_bProxy = false;
        bool m_bKeepAlive = false;
        uint16_t m_uLocalPort = 0; // The same for all of one gateway.
        CFqdn m_peer;
    };

    // In front of a user name, it makes the identifier of a registration that belongs to no endpoint.
    static constexpr std::string_view ms_szUNIT_PREFIX = "Unit/";

    virtual SSipSettings GetSettings() const = 0;
    virtual SGatewayConfig GetGatewayConfig(const CString& rstrGateway) const = 0;

    // The any address while the gateway's network has none; port 0 when none is configured.
    virtual CSocketAddr GetLocalAddress(const CString& rstrGateway, bool bSecure) const = 0;
    // At most one of each family.
    virtual std::vector<CSocketAddr> GetMediaAddresses(const CString& rstrGateway) const = 0;
    virtual CString GetDomainName() const = 0;
    virtual CString GetHostName() const = 0;
    virtual bool IsContactTransportEnable(const CString& rstrGateway) const = 0;
    virtual bool IsRegistrationTransportEnable(const CString& rstrGateway) const = 0;

    // The identifiers of the registrations: the endpoints, then those of the unit.
    virtual std::vector<CString> GetRegistrationUsers(const CString& rstrGateway) const = 0;
    virtual std::vector<CString> GetUnitRegistrations(const CString& rstrGateway) const = 0;
    virtual SRegistrationUser GetRegistrationUser(const CString& rstrId) const = 0;
    virtual CString GetUserAgentDomain(unsigned uLineId) const = 0;
    // The next row that suits, after the one at the cursor (0: from the first). The cursor moves to it.
    virtual std::optional<SCredentials> AuthGetNextUserPass(const CString& rstrGateway, const SAuthEntityId& rstEntity,
                                                            const CString& rstrRealm, const CString& rstrUserName,
                                                            unsigned& ruCursor) const = 0;

    // None: the operator has no row for it.
    virtual std::optional<unsigned> GetErrorMappingSipToCause(unsigned uSipCode) const = 0;
    virtual std::optional<unsigned> GetErrorMappingCauseToSip(unsigned uCause) const = 0;
    virtual std::optional<EBehaviorOnT38InviteNotAccepted> GetBehaviorOnT38InviteNotAccepted(
        unsigned uSipCode) const = 0;

    virtual bool IsHookFlashRelayedViaRtp(unsigned uLineId) const = 0;
    virtual bool IsHookFlashRelayedViaProtocol(unsigned uLineId) const = 0;
    // Those of the wanted detections that the line has on: 1 CNG, 2 CED, 4 V.21.
    virtual unsigned GetMachineDetectionConfiguration(unsigned uLineId, unsigned uWanted) const = 0;

    virtual std::vector<STlsPersistentConnectionInfo> GetTlsPersistentConnections(const CString& rstrGateway) const = 0;
    // Of whatever gateway.
    virtual std::optional<STlsPersistentConnectionInfo> GetTlsPersistentConnection(unsigned uId) const = 0;
    // Fills in the number and the local port. False for a gateway that has no connection yet.
    virtual bool AddTlsPersistentConnection(const CString& rstrGateway, STlsPersistentConnectionInfo& rstInfo) = 0;
    virtual bool RemoveTlsPersistentConnection(const CString& rstrGateway, unsigned uId) = 0;
    virtual unsigned GetTlsPersistentRetryIntervalMs() const = 0;

protected:
    ~ISipGatewayProvision() = default;
};

} // namespace JxTech
