#pragma once

#include "Resolver/DnsRecords.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipCore/SipCoreResults.h"

#include <atomic>
#include <functional>
#include <span>
#include <vector>

namespace JxTech
{

class ISipTransactionStatistics;

// Finds the targets of a SIP URI by RFC 3263: NAPTR records, then SRV records, then addresses.
//
// The targets come in the order in which they are to be tried: for each record a transport (GetTransport), in it the
// servers, in each its addresses. None is without address or port.
class CServerLocator
{
public:
    using CTargets = CList<SNaptrRecord>;
    using COnResolved = std::function<void(CTargets lststTargets)>;

    // A numeric host is answered at once: resS_OK, with targets. Otherwise resSW_SIPCORE_WAIT_ASYNC_RESPONSE, and the
    // answer, perhaps an empty one, comes on the core thread; the function holds what it needs by references. A failure
    // has no answer: the URI leads nowhere, or the stack does not run. The core thread never waits for a name server.
    // While nothing is found for a name that the operator has set, what was last found for it serves.
    // bNamedByPeer: the look-up may not take long, and nothing is kept of it.
    // uTransports: bits of ESipTransport; 0: those that the stack supports.
    static JxResult ResolveUri(const CSipUri& rUri, CTargets& rlststTargets, COnResolved onResolved,
                               ISipTransactionStatistics* pStatistics = nullptr, bool bNamedByPeer = false,
                               unsigned uTransports = 0);

    // The single steps: the services of a domain, the servers of "_sip._udp.domain" or of its parts, the addresses of a
    // host. The addresses have no ports. The answer comes as above; what the stack does not support is not asked for.
    using COnSrvRecordsResolved = std::function<void(CList<SSrvRecord> lstServers)>;
    using COnHostResolved = std::function<void(CList<CSocketAddr> lstAddresses)>;
    static JxResult ResolveA(const CString& rstrDomain, COnResolved onNaptrRecordsResolved,
                             ISipTransactionStatistics* pStatistics = nullptr);
    static JxResult ResolveA(const CString& rstrName, COnSrvRecordsResolved onResolved,
                             ISipTransactionStatistics* pStatistics = nullptr);
    static JxResult ResolveA(const CString& rstrService, const CString& rstrProtocol, const CString& rstrDomain,
                             COnSrvRecordsResolved onResolved, ISipTransactionStatistics* pStatistics = nullptr);
    static JxResult ResolveA(const CString& rstrHost, COnHostResolved onResolved,
                             ISipTransactionStatistics* pStatistics = nullptr);

    // Of one record; none for a service that is not SIP.
    static ESipTransport GetTransport(const SNaptrRecord& rstRecord);

    // The targets as one list: who wants no more than to try them one after the other.
    struct STarget
    {
        CSocketAddr m_address; // With its port.
        ESipTransport m_eTransport;

        bool operator==(const STarget& rstOther) const;
        // A host may have a port for each transport.
        bool IsSameServer(const STarget& rstOther) const;
    };
    static std::vector<STarget> Flatten(const CTargets& rlststTargets);
    // For a message that is too large for a datagram.
    static void MoveUdpBack(std::span<STarget> targets);

    // Takes away the targets that are not wanted, with the servers and records that have no other.
    static void NaptrListCleanup(CTargets& rlststTargets,
                                 const std::function<bool(const STarget& rstTarget)>& isWanted);
    // Orders servers of one priority by name and not by chance, so that every packet goes to the same one.
    static void StatelessModeListModifier(CTargets& rlststTargets);

    // Changes the targets of a host that was just resolved, for services.
    using CTargetListModifier = std::function<void(const CHostPort& rHostPort, CTargets& rlststTargets)>;

    // For look-ups that begin from now on. Any thread.
    static void SetSupportedSipTransport(unsigned uTransports) { ms_uSupportedTransports = uTransports; }
    static void SetSupportedDnsQueries(unsigned uQueries) { ms_uSupportedDnsQueries = uQueries; }
    static void SetFailoverMode(ISipCoreConfig::EFailoverMode eMode) { ms_eFailoverMode = eMode; }
    static void SetSupportedIpVersion(ISipCoreConfig::EIpVersionConfig eVersion) { ms_eSupportedIPVersion = eVersion; }
    static ISipCoreConfig::EIpVersionConfig GetSupportedIpVersion() { return ms_eSupportedIPVersion; }

    // A stack that ends does not wait for name servers: what was not asked yet finds nothing.
    static void SetRunning(bool bRunning) { ms_bRunning = bRunning; }
    static bool IsRunning() { return ms_bRunning; }

private:
    class CLookup;

    static inline std::atomic<bool> ms_bRunning{true};
    static inline std::atomic<unsigned> ms_uSupportedTransports{eUDP | eTCP | eTLS};
    static inline std::atomic<unsigned> ms_uSupportedDnsQueries{ISipCoreConfig::eDNS_NAPTR | ISipCoreConfig::eDNS_SRV};
    static inline std::atomic<ISipCoreConfig::EFailoverMode> ms_eFailoverMode{ISipCoreConfig::eFAILOVER_UDP_TCP};
    static inline std::atomic<ISipCoreConfig::EIpVersionConfig> ms_eSupportedIPVersion{ISipCoreConfig::eIPV6_FIRST};
};

JxResult InitializeCServerLocator();

} // namespace JxTech
