/*
 * Answers the questions that the gateway and the SIP engine put to their configuration, from
 * public fields or with fixed values. Each getter reads its field at the moment of the call and
 * returns a copy, so a test may change a field in between, and the next query sees it. The gateway
 * name is ignored throughout, so all gateways share one configuration. Credentials are handed out
 * one by one through a cursor that the caller keeps, and the list of TLS connections can also be
 * changed through the interface.
 */
#pragma once

#include "SipBase/CStorage.h"
#include "SipCore/ISipCoreConfig.h"

#include <algorithm>
#include <map>

namespace JxTech
{

// The settings of one gateway as plain fields, which a test sets before the gateway reads them.
struct SFakeProvision : ISipGatewayProvision, ISipEngineProvision
{
    virtual ~SFakeProvision() = default;

    SSipSettings m_stSettings;
    // Only these two members depart from the defaults of SGatewayConfig. The transports also
    // answer the engine's GetTransports, so both interfaces agree.
    SGatewayConfig m_stConfig = [] {
        SGatewayConfig st;
        st.m_uTransports = eUDP;
        st.m_uRegistrationExpiration = 3600;
        return st;
    }();
    CSocketAddr m_localAddress{"127.0.0.1"};
    std::vector<CSocketAddr> m_vecMediaAddresses{CSocketAddr("127.0.0.1")};
    bool m_bRegistrationTransport = false;
    // The map is sorted, so the identifiers are listed in key order and not in the order in which
    // a test added them.
    std::map<CString, SRegistrationUser> m_mapUsers; // By their identifiers.
    CString m_strUserAgentDomain;
    // The order counts: AuthGetNextUserPass tries the entries from front to back.
    std::vector<std::pair<CString, SCredentials>> m_vecCredentials; // With their realm; empty: any.
    // In this map and the two below, a code without an entry means that no mapping is configured,
    // which the getters report as an empty optional.
    std::map<unsigned, unsigned> m_mapSipToCause;
    std::map<unsigned, unsigned> m_mapCauseToSip;
    std::map<unsigned, EBehaviorOnT38InviteNotAccepted> m_mapT38NotAccepted;
    bool m_bHookFlashRelayed = false;
    // A bit mask. 7 has the lowest three bits set, so a query for 5 gets 5, and one for 8 gets 0.
    unsigned m_uMachineDetections = 7;
    std::vector<STlsPersistentConnectionInfo> m_vecTlsConnections;
    unsigned m_uTlsRetryIntervalMs = 15000;

    // Also the switch of the signaling log: it is enabled as soon as a host is set.
    CFqdn m_signalingLogHost;
    bool m_bSignalingTraces = false;
    CVector<CCertificate> m_vecTrusted;
    CVector<CCertificate> m_vecHostCertificates;
    CVector<CCertificateChain> m_vecChains;
    CString m_strOcspUrl;
    ETlsCertificateValidation m_eValidation = ETlsCertificateValidation::eHOST_NAME;
    // The empty braces select the enumerator with the value zero.
    ETlsCertificateTrustLevel m_eTrustLevel{};
    unsigned m_uChannels = 2;
    CString m_strUserAgent = "Vorn";
    unsigned m_uTransmissionTimeoutMs = 32000;
    uint16_t m_uRejectCodeForUnsupportedSdpOffer = 415;
    unsigned m_uRegistrationDelayS = 0;

    // Looks the key up without inserting it, as operator[] would, and returns a copy, so the
    // caller holds nothing that points into the map.
    template <typename TValue>
    static std::optional<TValue> Find(const std::map<unsigned, TValue>& rmap, unsigned uKey)
    {
        return rmap.contains(uKey) ? std::optional(rmap.at(uKey)) : std::nullopt;
    }

    SSipSettings GetSettings() const override { return m_stSettings; }
    SGatewayConfig GetGatewayConfig(const CString&) const override { return m_stConfig; }
    CSocketAddr GetLocalAddress(const CString&, bool) const override { return m_localAddress; }
    std::vector<CSocketAddr> GetMediaAddresses(const CString&) const override { return m_vecMediaAddresses; }
    CString GetDomainName() const override { return "example.org"; }
    CString GetHostName() const override { return "unit"; }
    bool IsContactTransportEnable(const CString&) const override { return false; }
    bool IsRegistrationTransportEnable(const CString&) const override { return m_bRegistrationTransport; }
    // Lists all users, including those that GetUnitRegistrations picks out by their prefix.
    std::vector<CString> GetRegistrationUsers(const CString&) const override
    {
        std::vector<CString> vecstrIds;
        for (const auto& [rstrId, rstUser] : m_mapUsers)
        {
            vecstrIds.push_back(rstrId);
        }
        return vecstrIds;
    }
    std::vector<CString> GetUnitRegistrations(const CString& rstrGateway) const override
    {
        std::vector<CString> vecstrIds = GetRegistrationUsers(rstrGateway);
        // Works on the fresh list from GetRegistrationUsers, so m_mapUsers keeps its entries. What
        // remains stays in key order.
        std::erase_if(vecstrIds, [](const CString& rstrId) { return !rstrId.View().starts_with(ms_szUNIT_PREFIX); });
        return vecstrIds;
    }
    SRegistrationUser GetRegistrationUser(const CString& rstrId) const override
    {
        // An unknown identifier yields a default user instead of the exception that at() would
        // throw.
        return m_mapUsers.contains(rstrId) ? m_mapUsers.at(rstrId) : SRegistrationUser();
    }
    CString GetUserAgentDomain(unsigned) const override { return m_strUserAgentDomain; }
    // The caller owns the cursor, starts it at 0 and passes it back unchanged to get the next
    // candidate for the same realm. Nothing is remembered here, so several contexts can walk the
    // list independently.
    std::optional<SCredentials> AuthGetNextUserPass(const CString&, const SAuthEntityId&, const CString& rstrRealm,
                                                    const CString&, unsigned& ruCursor) const override
    {
        while (ruCursor < m_vecCredentials.size())
        {
            // The cursor moves on before the realm is compared, so an entry is used up whether it
            // fits or not. With the realms "other", "home" and empty, a query for "home" from 0
            // skips the first, returns the second and leaves 2; the next returns the third and
            // leaves 3.
            const auto& [rstrItsRealm, rstCredentials] = m_vecCredentials[ruCursor++];
            if (rstrItsRealm.IsEmpty() || rstrItsRealm == rstrRealm)
            {
                return rstCredentials;
            }
        }
        // The cursor now stands at the end of the list, so asking again gives the same result
        // unless entries are added.
        return std::nullopt;
    }
    std::optional<unsigned> GetErrorMappingSipToCause(unsigned uSipCode) const override
    {
        return Find(m_mapSipToCause, uSipCode);
    }
    std::optional<unsigned> GetErrorMappingCauseToSip(unsigned uCause) const override
    {
        return Find(m_mapCauseToSip, uCause);
    }
    std::optional<EBehaviorOnT38InviteNotAccepted> GetBehaviorOnT38InviteNotAccepted(unsigned uSipCode) const override
    {
        return Find(m_mapT38NotAccepted, uSipCode);
    }
    bool IsHookFlashRelayedViaRtp(unsigned) const override { return false; }
    bool IsHookFlashRelayedViaProtocol(unsigned) const override { return m_bHookFlashRelayed; }
    unsigned GetMachineDetectionConfiguration(unsigned, unsigned uWanted) const override
    {
        // Only what is both wanted and configured comes back.
        return m_uMachineDetections & uWanted;
    }
    std::vector<STlsPersistentConnectionInfo> GetTlsPersistentConnections(const CString&) const override
    {
        return m_vecTlsConnections;
    }
    std::optional<STlsPersistentConnectionInfo> GetTlsPersistentConnection(unsigned uId) const override
    {
        // Searches by the identifier alone, through the projection. The result is a copy, so
        // changing it does not alter the list.
        const auto it = std::ranges::find(m_vecTlsConnections, uId, &STlsPersistentConnectionInfo::m_uId);
        return it != m_vecTlsConnections.end() ? std::optional(*it) : std::nullopt;
    }
    bool AddTlsPersistentConnection(const CString&, STlsPersistentConnectionInfo& rstInfo) override
    {
        rstInfo.m_uId = m_vecTlsConnections.back().m_uId + 1;
        m_vecTlsConnections.push_back(rstInfo);
        return true;
    }
    bool RemoveTlsPersistentConnection(const CString&, unsigned uId) override
    {
        // erase_if returns how many entries went, so an unknown identifier gives false and leaves
        // the list as it was.
        return std::erase_if(m_vecTlsConnections, [uId](const auto& rst) { return rst.m_uId == uId; }) != 0;
    }
    unsigned GetTlsPersistentRetryIntervalMs() const override { return m_uTlsRetryIntervalMs; }

    bool IsSignalingLogEnable() const override { return !m_signalingLogHost.IsEmpty(); }
    CFqdn GetSignalingLogHost() const override { return m_signalingLogHost; }
    bool IsSignalingLogTraceEnable() const override { return m_bSignalingTraces; }
    uint8_t GetSignalingDiffServ() const override { return 0; }
    uint8_t GetSignalingTrafficClass() const override { return 0; }
    bool IsSignalingUserPriorityEnable() const override { return false; }
    uint8_t GetSignalingUserPriority() const override { return 255; }
    unsigned GetTransports() const override { return m_stConfig.m_uTransports; }
    CVector<CCertificate> GetTrustedCertificates(bool) const override { return m_vecTrusted; }
    CVector<CCertificate> GetHostCertificates() const override { return m_vecHostCertificates; }
    // The client and the server side present the same chains; a test cannot give them different
    // ones.
    CVector<CCertificateChain> GetClientCertificateChains() const override { return m_vecChains; }
    CVector<CCertificateChain> GetServerCertificateChains() const override { return m_vecChains; }
    CString GetIssuedCertificateOcspUrl(const CCertificate&) const override { return m_strOcspUrl; }
    bool IsTlsClientAuthenticationEnable() const override { return false; }
    ETlsCertificateValidation GetTlsCertificateValidation() const override { return m_eValidation; }
    ETlsCertificateTrustLevel GetTlsCertificateTrustLevel() const override { return m_eTrustLevel; }
    unsigned GetNumberOfChannel() const override { return m_uChannels; }
    CString GetUserAgentHeader() const override { return m_strUserAgent; }
    unsigned GetTransmissionTimeoutMs() const override { return m_uTransmissionTimeoutMs; }
    unsigned GetTcpConnectTimeoutMs() const override { return 189000; }
    unsigned GetMaxForwards() const override { return 70; }
    unsigned GetPenaltyBoxTimeMs() const override { return 300000; }
    unsigned GetContextSnapshotTimeMin() const override { return 0; }
    bool IsEscapePoundInSipUriUsernameEnable() const override { return true; }
    unsigned GetSupportedDnsQueries() const override { return ISipCoreConfig::eDNS_SRV; }
    unsigned GetAckBranchMatching() const override { return 0; }
    uint16_t GetRejectCodeForUnsupportedSdpOffer() const override { return m_uRejectCodeForUnsupportedSdpOffer; }
    unsigned GetRegistrationDelayValueS() const override { return m_uRegistrationDelayS; }
};

} // namespace JxTech
