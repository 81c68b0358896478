/*
 * Finds the transports, addresses and ports for a SIP URI, or the DNS records for a single name.
 * ResolveUri answers a numeric address at once; for a name, a CLookup copies the settings on the
 * caller's thread, and AskElsewhere runs it on a look-up thread and brings the answer back to the
 * core thread. There it is weighed against what was last found for the same key. That memory and
 * the bookkeeping of the look-up threads have no lock, so callers must be on the core thread. The
 * other entry points ask one kind of question and pass on the records as they are.
 */
#include "SipCoreSvc/CServerLocator.h"

#include "Kernel/CTimer.h"
#include "Resolver/DnsLookups.h"
#include "SipCore/CoreThread.h"
#include "SipCoreSvc/CLookupThreads.h"
#include "SipParser/CSipUri.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipTransaction/ISipTransactionStatistics.h"

#include <algorithm>
#include <map>
#include <optional>
#include <tuple>

namespace JxTech
{

namespace
{

// A name from a peer may occupy its thread no longer than this, even when the transaction timer
// would allow more.
constexpr uint64_t uMAX_LOOKUP_OF_PEER_MS = 10'000;
// For one question. The DNS daemon passes over a dead server after four seconds.
constexpr uint64_t uPATIENCE_MS = 5'000;
// This holds for the rest of a look-up once one question has used up its patience without a
// result.
constexpr uint64_t uPATIENCE_AFTER_SILENCE_MS = 750;
// When what was found before can serve.
constexpr uint64_t uMAX_LOOKUP_AGAIN_MS = 2'000;

// How the DNS names the transports, in the order in which they are tried.
struct SService
{
    ESipTransport m_eTransport;
    const char* m_pszName;
    const char* m_pszSrvPrefix;
};
// GoTo and AskForServers build their lists in this order, so for them it is also the order of
// preference in the result.
constexpr SService g_astSERVICES[] = {
    {eUDP, "SIP+D2U", "_sip._udp."},
    {eTCP, "SIP+D2T", "_sip._tcp."},
    {eTLS, "SIPS+D2T", "_sips._tcp."},
};

SNaptrRecord MakeRecord(const SService& rstService, const CString& rstrHost, CList<SSrvRecord> lstServers = {})
{
    SNaptrRecord stRecord;
    stRecord.strService = rstService.m_pszName;
    stRecord.strReplacement = rstService.m_pszSrvPrefix + rstrHost;
    stRecord.lstSrvRecord = std::move(lstServers);
    return stRecord;
}

std::optional<CSocketAddr> ParseAddress(CString strHost)
{
    // An IPv6 address stands in brackets in a URI, and they have to go before it can be parsed.
    if (CHostPort::IsIpv6Reference(strHost))
    {
        CHostPort::Ipv6ReferenceToIpv6Address(strHost);
    }
    CSocketAddr address;
    return JxSucceeded(address.SetAddress(strHost.CStr())) ? std::optional(address) : std::nullopt;
}

// The address that a URI gives by itself, perhaps an unusable one.
std::optional<CSocketAddr> GetNumericAddress(const CSipUri& rUri)
{
    const CToken* const ptokMaddr = rUri.GetParam("maddr");
    const std::optional<CSocketAddr> maddr = ptokMaddr != nullptr ? ParseAddress(*ptokMaddr) : std::nullopt;
    const std::optional<CSocketAddr> host = ParseAddress(rUri.GetHostPort().GetHost());
    // A usable maddr goes before the host. An unusable one still counts when the host is a name,
    // so that ResolveUri fails at once instead of asking the DNS; a maddr that is itself a name is
    // ignored.
    return maddr && (maddr->IsValidAddress() || !host) ? maddr : host;
}

// What the DNS is asked for: for the host's own addresses only when it has no services.
enum EQuestion : unsigned
{
    // Being zero, it leaves no trace in m_uUnanswered: a missing address answer says nothing about
    // services.
    eADDRESSES = 0,
    ePOINTERS = 1,
    eSERVERS = 2
};

struct SFound
{
    CServerLocator::CTargets m_lststTargets;
    // The question that gave the targets. It is eADDRESSES too when nothing was found at all,
    // since that question comes last.
    EQuestion m_eBy;
    unsigned m_uUnanswered; // Bits of EQuestion: there may be services all the same.
};

// The order matters: AskForEachFamily asks in it and appends the answers in it, so the first
// family's results are tried first.
std::vector<CSocketAddr::EAddressFamily> GetFamilies(ISipCoreConfig::EIpVersionConfig eVersion)
{
    switch (eVersion)
    {
    case ISipCoreConfig::eIPV4_ONLY:
        return {CSocketAddr::eINET};
    case ISipCoreConfig::eIPV6_ONLY:
        return {CSocketAddr::eINET6};
    case ISipCoreConfig::eIPV4_FIRST:
        return {CSocketAddr::eINET, CSocketAddr::eINET6};
    case ISipCoreConfig::eIPV6_FIRST:
        return {CSocketAddr::eINET6, CSocketAddr::eINET};
    }
    return {};
}

} // namespace

// One look-up, with the settings of its beginning. The caller's thread makes it, that of the resolver asks the DNS.
class CServerLocator::CLookup
{
public:
    // The settings are copied here, on the caller's thread, so that a change during the look-up
    // cannot mix old and new ones. Zero for uTransports means all that are supported at this
    // moment.
    CLookup(const CSipUri& rUri, ISipTransactionStatistics* pStatistics, unsigned uTransports = 0)
        : m_strHost(rUri.GetHostPort().GetHost()), m_uPort(rUri.GetHostPort().GetPort()), m_bSecure(rUri.IsSecure()),
          m_uTransports(uTransports != 0 ? uTransports : ms_uSupportedTransports.load()),
          m_uDnsQueries(ms_uSupportedDnsQueries), m_eIpVersion(ms_eSupportedIPVersion),
          m_statistics(CEComPtr<ISipTransactionStatistics>::Share(pStatistics))
    {
        const CToken* const ptokTransport = rUri.GetParam("transport");
        m_bTransportGiven = ptokTransport != nullptr;
        m_uCandidates = m_bTransportGiven
                            ? GetGivenTransport(CSipTransportTools::ConvertTransportId(ptokTransport->View()))
                            : GetFailoverTransports(ms_eFailoverMode);
    }

    // False when the URI asks for something the settings rule out, such as transport=tls while
    // only UDP and TCP are supported.
    bool HasTransport() const { return m_uCandidates != 0; }

    // All that decides what it finds.
    CString GetKey() const
    {
        // Because the settings are part of the key, a result found under other settings is not
        // taken for this look-up. The statistics are left out, as they do not affect the result.
        CString strKey;
        strKey.Format(0, "%s:%u %d %d %u %u %u %d", m_strHost.CStr(), m_uPort, m_bSecure, m_bTransportGiven,
                      m_uTransports, m_uCandidates, m_uDnsQueries, m_eIpVersion);
        return strKey;
    }

    // Offers the same addresses once for each candidate transport, in records like those of the
    // DNS, so that callers handle one shape only. No addresses give an empty list rather than
    // records without servers.
    CTargets GoTo(const CList<CSocketAddr>& rlstAddresses) const
    {
        CTargets lststTargets;
        for (const SService& rstService : g_astSERVICES)
        {
            if ((m_uCandidates & rstService.m_eTransport) != 0 && !rlstAddresses.IsEmpty())
            {
                SNaptrRecord stRecord = MakeRecord(rstService, m_strHost);
                SSrvRecord stServer;
                // Port 0 means that the URI has none. The default then depends on the transport,
                // so it is chosen anew for each record.
                stServer.uPort = OrDefaultSipPort(m_uPort, rstService.m_eTransport == eTLS);
                stServer.strTarget = stRecord.strReplacement;
                stServer.lstSocketAddr = rlstAddresses;
                stRecord.lstSrvRecord.Append(std::move(stServer));
                lststTargets.Append(std::move(stRecord));
            }
        }
        return lststTargets;
    }

    // Waits for the name servers. When the time is over, it answers what it has.
    SFound Ask(uint64_t uTimeoutMs)
    {
        m_uEndMs = CTimer::GetSystemUpTimeMs() + uTimeoutMs;
        // At most half the time goes to the first question, so that a silent server leaves some
        // for the next. With 2000 ms and two IP versions, silence costs 1000 ms for the first
        // NAPTR question and 750 ms for the second; the first SRV question gets the remaining 250
        // ms, and later ones are only marked as unanswered.
        m_uPatienceMs = std::min(uPATIENCE_MS, uTimeoutMs / 2);
        CTargets lststTargets;
        EQuestion eBy = ePOINTERS;
        // A port in the URI rules out services: only the addresses of the host itself are asked
        // for then.
        if (m_uPort == 0)
        {
            // With a given transport there is nothing for NAPTR to choose, so the look-up goes
            // straight to the SRV records of that transport.
            lststTargets = m_bTransportGiven ? CTargets() : AskForPointers();
            if (lststTargets.IsEmpty())
            {
                eBy = eSERVERS;
                // Without a given transport every supported one is asked for. The failover mode
                // narrows m_uCandidates only, which then serve for plain addresses.
                lststTargets = AskForServers(m_bTransportGiven ? m_uCandidates : m_uTransports);
            }
        }
        if (lststTargets.IsEmpty())
        {
            eBy = eADDRESSES;
            lststTargets = GoTo(AskForAddresses());
        }
        return {std::move(lststTargets), eBy, m_uUnanswered};
    }

    CTargets AskForPointers()
    {
        if ((m_uDnsQueries & ISipCoreConfig::eDNS_NAPTR) == 0)
        {
            return {};
        }
        CVector<CString> vecstrServices;
        for (const SService& rstService : g_astSERVICES)
        {
            // A secure URI must not be led to an unencrypted transport, so only the TLS service is
            // asked for.
            if ((m_uTransports & rstService.m_eTransport) != 0 && (!m_bSecure || rstService.m_eTransport == eTLS))
            {
                vecstrServices.Append(rstService.m_pszName);
            }
        }
        return AskForEachFamily<SNaptrRecord>(ePOINTERS, [&](auto& rlst, auto eFamily, auto... limits) {
            return GetNaptrRecord(m_strHost.CStr(), rlst, eFamily, &vecstrServices, limits...);
        });
    }

    CList<SSrvRecord> AskForServers(const CString& rstrName)
    {
        // A name that does not begin with the prefix of a supported transport gives an empty list
        // without any question: "_sips._tcp.example.com" is not asked for while TLS is off.
        const bool bSupported = std::ranges::any_of(g_astSERVICES, [&](const SService& rstService) {
            return (m_uTransports & rstService.m_eTransport) != 0 &&
                   rstrName.View().starts_with(rstService.m_pszSrvPrefix);
        });
        // One enabled kind of DNS query is enough here, NAPTR too; only zero turns SRV questions
        // off.
        if (m_uDnsQueries == 0 || !bSupported)
        {
            return {};
        }
        return AskForEachFamily<SSrvRecord>(eSERVERS, [&](auto& rlst, auto eFamily, auto... limits) {
            return GetSrvRecord(rstrName.CStr(), rlst, eFamily, limits...);
        });
    }

    CList<CSocketAddr> AskForAddresses()
    {
        // GetHostByName reports no completeness, so the flag goes unused. The question then counts
        // as unanswered, which changes nothing because eADDRESSES is zero.
        return AskForEachFamily<CSocketAddr>(eADDRESSES, [&](auto& rlst, auto eFamily, uint64_t uLeftMs, bool*) {
            return GetHostByName(m_strHost.CStr(), rlst, eFamily, uLeftMs);
        });
    }

private:
    bool IsTlsOnly() const { return m_bSecure || m_uTransports == eTLS; }

    // TCP means TLS where that is required.
    unsigned GetGivenTransport(ESipTransport eTransport) const
    {
        const bool bUsable = eTransport != eINVALID_TRANSPORT && (eTransport != eUDP || (m_uTransports & eUDP) != 0);
        // The mask with m_uTransports may leave nothing: TCP in a secure URI becomes TLS, and
        // gives 0 when TLS is not supported.
        return bUsable ? m_uTransports & (IsTlsOnly() ? eTLS : eTransport) : 0;
    }

    unsigned GetFailoverTransports(ISipCoreConfig::EFailoverMode eMode) const
    {
        if (IsTlsOnly())
        {
            return m_uTransports & eTLS;
        }
        if (eMode == ISipCoreConfig::eFAILOVER_ALL)
        {
            return m_uTransports;
        }
        // With UDP, TCP and TLS supported, eFAILOVER_UDP_OR_TCP gives UDP alone; without UDP it
        // falls back to TCP. TLS is a candidate for a plain URI only with eFAILOVER_ALL or when
        // nothing else is supported.
        const bool bUdpOnly = eMode == ISipCoreConfig::eFAILOVER_UDP_OR_TCP && (m_uTransports & eUDP) != 0;
        return m_uTransports & (bUdpOnly ? eUDP : eUDP | eTCP);
    }

    // What is found for one IP version follows what is found for the one before it.
    template <typename T, typename TQuery>
    CList<T> AskForEachFamily(EQuestion eQuestion, const TQuery& query)
    {
        CList<T> lstAll;
        for (const CSocketAddr::EAddressFamily eFamily : GetFamilies(m_eIpVersion))
        {
            const uint64_t uBeginMs = CTimer::GetSystemUpTimeMs();
            // This check also keeps the subtraction from m_uEndMs below from wrapping round.
            if (!IsRunning() || uBeginMs >= m_uEndMs)
            {
                // A question that was never put counts as unanswered, not as a "no":
                // CompleteWithLastFound relies on the difference.
                m_uUnanswered |= eQuestion;
                break;
            }
            CList<T> lst;
            bool bComplete = false;
            const bool bFound = query(lst, eFamily, std::min(m_uPatienceMs, m_uEndMs - uBeginMs), &bComplete);
            if (!bComplete)
            {
                m_uUnanswered |= eQuestion;
            }
            if (m_statistics)
            {
                m_statistics->UpdateDnsQueryStats(bFound);
            }
            lstAll.Merge(lstAll.GetSize(), lst);

            // A caller hears nothing meanwhile. Some name servers are silent about services only, so the next question
            // still has its chance; and once each has been asked in vain, the resolver waits for none of them any more.
            if (!bFound && CTimer::GetSystemUpTimeMs() - uBeginMs >= m_uPatienceMs)
            {
                // The shorter patience stays for all later questions of this look-up. The minimum
                // keeps a patience that was below 750 ms from growing.
                m_uPatienceMs = std::min(m_uPatienceMs, uPATIENCE_AFTER_SILENCE_MS);
            }
        }
        return lstAll;
    }

    // Puts one SRV question for each wanted transport, through the public overload. Transports
    // without servers get no record, so an empty result sends Ask on to the host's addresses.
    CTargets AskForServers(unsigned uTransports)
    {
        CTargets lststTargets;
        for (const SService& rstService : g_astSERVICES)
        {
            if ((uTransports & rstService.m_eTransport) == 0 || (m_bSecure && rstService.m_eTransport != eTLS))
            {
                continue;
            }
            CList<SSrvRecord> lstServers = AskForServers(rstService.m_pszSrvPrefix + m_strHost);
            if (!lstServers.IsEmpty())
            {
                lststTargets.Append(MakeRecord(rstService, m_strHost, std::move(lstServers)));
            }
        }
        return lststTargets;
    }

    CString m_strHost;
    uint16_t m_uPort;
    bool m_bSecure;
    bool m_bTransportGiven;
    unsigned m_uTransports; // All that are supported.
    unsigned m_uCandidates; // For addresses of the host itself.
    unsigned m_uDnsQueries;
    ISipCoreConfig::EIpVersionConfig m_eIpVersion;
    CEComPtr<ISipTransactionStatistics> m_statistics;
    // Only Ask sets an end. The ResolveA functions call the single questions directly and so run
    // without a total limit, just with the patience for each question.
    uint64_t m_uEndMs = CSemaphore::uFOREVER;
    uint64_t m_uPatienceMs = uPATIENCE_MS;
    // Bits of EQuestion, gathered over all the questions and IP versions of the look-up.
    unsigned m_uUnanswered = 0;
};

namespace
{

// Gives each address its port, and takes away those to which nothing can be sent.
void CompleteAddresses(CServerLocator::CTargets& rlststTargets)
{
    // The ports have to be set before the clean-up, which drops every address whose port is 0.
    for (SNaptrRecord& rstRecord : rlststTargets)
    {
        for (SSrvRecord& rstServer : rstRecord.lstSrvRecord)
        {
            for (CSocketAddr& rAddress : rstServer.lstSocketAddr)
            {
                rAddress.SetPort(rstServer.uPort);
            }
        }
    }
    CServerLocator::NaptrListCleanup(rlststTargets, [](const CServerLocator::STarget& rstTarget) {
        return rstTarget.m_address.IsValidAddress() && rstTarget.m_address.GetPort() != 0;
    });
}

// What was last found for the names that the operator has set, by the keys of their look-ups. On the core thread.
std::map<CString, SFound> g_mapLastFound;
// Bounds the memory: a new name that finds 100 entries empties the map before it goes in.
constexpr size_t uMAX_LAST_FOUND = 100;

// While the name servers are away, the servers are mostly as well as ever. When they still know the domain's own
// address but say nothing of its services, that may be its web site.
CServerLocator::CTargets CompleteWithLastFound(const CString& rstrKey, SFound stFound, bool bNamedByPeer)
{
    CServerLocator::CTargets& rlststFound = stFound.m_lststTargets;
    const auto it = g_mapLastFound.find(rstrKey);
    // Old targets come back in two cases: nothing was found now, or only plain addresses were,
    // while the question that gave the old ones went unanswered. If SRV gave them and SRV now
    // answers that there are none, the new addresses count. Old targets that were plain addresses
    // return only when nothing is found.
    if (it != g_mapLastFound.end() &&
        (rlststFound.IsEmpty() || (stFound.m_eBy == eADDRESSES && (stFound.m_uUnanswered & it->second.m_eBy) != 0)))
    {
        CServerLocator::CTargets lststTargets = it->second.m_lststTargets;
        // The new addresses follow the old targets as a last resort. The mixture is not stored, so
        // the entry keeps what the services once gave.
        lststTargets.Merge(lststTargets.GetSize(), rlststFound);
        return lststTargets;
    }
    // A name given by a peer may use an entry but not make or change one, so peers cannot push out
    // the operator's servers.
    if (!rlststFound.IsEmpty() && !bNamedByPeer)
    {
        if (g_mapLastFound.size() == uMAX_LAST_FOUND)
        {
            g_mapLastFound.clear(); // Most are of settings from long ago. The others come back.
        }
        g_mapLastFound.insert_or_assign(rstrKey, stFound);
    }
    return rlststFound;
}

// Gives the ResolveA functions a CLookup without port or transport parameter, for its host and the
// current settings.
CSipUri MakeUri(const CString& rstrHost)
{
    CSipUri uri;
    uri.Set(rstrHost, 0, CString());
    return uri;
}

// Asks where waiting holds up nobody else, and answers on the core thread.
template <typename TAsk, typename TAnswered>
JxResult AskElsewhere(const CLookupThreads::SHost& rstHost, TAsk ask, TAnswered onAnswered)
{
    // Begin counts the look-up before the task is posted, so that another one for the same host
    // meanwhile goes to the same thread and stays behind it.
    const JxResult res = PostTo(CLookupThreads::Begin(rstHost),
                                [rstHost, ask = std::move(ask), onAnswered = std::move(onAnswered)]() mutable {
                                    // The capture calls ask() while still on the look-up thread;
                                    // only the finished answer travels to the core thread.
                                    PostToCore([rstHost, answer = ask(), onAnswered = std::move(onAnswered)]() mutable {
                                        // End comes first, so that the counts are already right if
                                        // onAnswered starts another look-up.
                                        CLookupThreads::End(rstHost);
                                        onAnswered(std::move(answer));
                                    });
                                });
    if (JxFailed(res))
    {
        // The task will not run, so the count is taken back here. The caller learns of the failure
        // from the result alone, as onAnswered is not called.
        CLookupThreads::End(rstHost);
        return res;
    }
    return resSW_SIPCORE_WAIT_ASYNC_RESPONSE;
}

} // namespace

// There are three outcomes. A failure returns at once; a numeric address fills rlststTargets and
// returns resS_OK, both without calling onResolved. Otherwise the result says to wait,
// rlststTargets stays as it was, and onResolved gets the targets later on the core thread, perhaps
// an empty list.
JxResult CServerLocator::ResolveUri(const CSipUri& rUri, CTargets& rlststTargets, COnResolved onResolved,
                                    ISipTransactionStatistics* pStatistics, bool bNamedByPeer, unsigned uTransports)
{
    CLookup lookup(rUri, pStatistics, uTransports);
    if (!lookup.HasTransport())
    {
        return resFE_FAIL;
    }
    if (const std::optional<CSocketAddr> address = GetNumericAddress(rUri); address)
    {
        // The port comes from the URI or the transport's default. An address that cannot be used
        // is removed again by CompleteAddresses, and the empty list becomes a failure.
        rlststTargets = lookup.GoTo({*address});
        CompleteAddresses(rlststTargets);
        return rlststTargets.IsEmpty() ? resFE_FAIL : resS_OK;
    }

    const CLookupThreads::SHost stHost = CLookupThreads::Identify(rUri.GetHostPort().GetHost(), bNamedByPeer);
    const CString strKey = lookup.GetKey();
    // An earlier result allows a short wait, since it can stand in. With a transaction timer of
    // 32000 ms, a known key gets 2000 ms, a peer's new name 10000 ms and an operator's new name
    // the full 32000 ms.
    const uint64_t uMaxMs = g_mapLastFound.contains(strKey) ? uMAX_LOOKUP_AGAIN_MS
                            : stHost.m_bOfPeer              ? uMAX_LOOKUP_OF_PEER_MS
                                                            : CSemaphore::uFOREVER;
    return AskElsewhere(
        stHost,
        [lookup = std::move(lookup),
         uTimeoutMs = std::min<uint64_t>(CSipTransaction::ms_uTimeoutTimerMs, uMaxMs)]() mutable {
            SFound stFound = lookup.Ask(uTimeoutMs);
            // Unusable addresses have to go before the comparison with the last result: a list of
            // nothing else then counts as empty and lets the old targets return.
            CompleteAddresses(stFound.m_lststTargets);
            return stFound;
        },
        [strKey, bNamedByPeer, onResolved = std::move(onResolved)](SFound stFound) {
            onResolved(CompleteWithLastFound(strKey, std::move(stFound), bNamedByPeer));
        });
}

// Asks for NAPTR records only. The type of the callback tells this overload from those for SRV
// records and addresses.
JxResult CServerLocator::ResolveA(const CString& rstrDomain, COnResolved onNaptrRecordsResolved,
                                  ISipTransactionStatistics* pStatistics)
{
    return AskElsewhere(
        CLookupThreads::Identify(rstrDomain, false),
        [lookup = CLookup(MakeUri(rstrDomain), pStatistics)]() mutable { return lookup.AskForPointers(); },
        std::move(onNaptrRecordsResolved));
}

JxResult CServerLocator::ResolveA(const CString& rstrName, COnSrvRecordsResolved onResolved,
                                  ISipTransactionStatistics* pStatistics)
{
    // The SRV name is asked for exactly as given, so the caller supplies the prefix. The CLookup
    // contributes the settings, and the name also serves as the host that picks the thread.
    return AskElsewhere(
        CLookupThreads::Identify(rstrName, false),
        [strName = rstrName, lookup = CLookup(MakeUri(rstrName), pStatistics)]() mutable {
            return lookup.AskForServers(strName);
        },
        std::move(onResolved));
}

JxResult CServerLocator::ResolveA(const CString& rstrService, const CString& rstrProtocol, const CString& rstrDomain,
                                  COnSrvRecordsResolved onResolved, ISipTransactionStatistics* pStatistics)
{
    // The service "sip", the protocol "udp" and the domain "example.com" make
    // "_sip._udp.example.com".
    return ResolveA('_' + rstrService + "._" + rstrProtocol + '.' + rstrDomain, std::move(onResolved), pStatistics);
}

JxResult CServerLocator::ResolveA(const CString& rstrHost, COnHostResolved onResolved,
                                  ISipTransactionStatistics* pStatistics)
{
    return AskElsewhere(
        CLookupThreads::Identify(rstrHost, false),
        [lookup = CLookup(MakeUri(rstrHost), pStatistics)]() mutable { return lookup.AskForAddresses(); },
        std::move(onResolved));
}

// Reads back what MakeRecord or the DNS has put into strService, in upper or lower case. An
// unknown service gives eINVALID_TRANSPORT.
ESipTransport CServerLocator::GetTransport(const SNaptrRecord& rstRecord)
{
    for (const SService& rstService : g_astSERVICES)
    {
        if (rstRecord.strService.CaseInsCmp(rstService.m_pszName) == 0)
        {
            return rstService.m_eTransport;
        }
    }
    return eINVALID_TRANSPORT;
}

bool CServerLocator::STarget::operator==(const STarget& rstOther) const
{
    return m_eTransport == rstOther.m_eTransport && m_address == rstOther.m_address;
}

bool CServerLocator::STarget::IsSameServer(const STarget& rstOther) const
{
    // One server mostly has different ports for different transports, such as 5060 for TCP and
    // 5061 for TLS, so across transports only the addresses are compared.
    return m_eTransport == rstOther.m_eTransport ? m_address == rstOther.m_address
                                                 : m_address.IsEqualAddress(rstOther.m_address);
}

// Keeps the order of records, then servers, then addresses, so the first element is the first to
// try.
std::vector<CServerLocator::STarget> CServerLocator::Flatten(const CTargets& rlststTargets)
{
    std::vector<STarget> vecstTargets;
    for (const SNaptrRecord& rstRecord : rlststTargets)
    {
        for (const SSrvRecord& rstServer : rstRecord.lstSrvRecord)
        {
            for (const CSocketAddr& rAddress : rstServer.lstSocketAddr)
            {
                vecstTargets.push_back({rAddress, GetTransport(rstRecord)});
            }
        }
    }
    return vecstTargets;
}

void CServerLocator::MoveUdpBack(std::span<STarget> targets)
{
    // The partition must be stable, as the order within each group is the order of preference: UDP
    // a, TCP b, UDP c, TLS d become b, d, a, c.
    std::stable_partition(targets.begin(), targets.end(),
                          [](const STarget& rstTarget) { return rstTarget.m_eTransport != eUDP; });
}

void CServerLocator::NaptrListCleanup(CTargets& rlststTargets, const std::function<bool(const STarget&)>& isWanted)
{
    // A list keeps its elements where they are, whatever becomes of the others.
    const auto eraseIf = [](auto& rlst, const auto& isUnwanted) {
        for (auto it = rlst.begin(); it;)
        {
            // The iterator moves on before the element is erased, since it could not step from an
            // element that is gone.
            const auto present = it++;
            if (isUnwanted(*present))
            {
                rlst.Erase(present);
            }
        }
    };
    // Works from the inside out: unwanted addresses go first, then servers left without addresses,
    // then records left without servers. A server that had no addresses from the start goes too.
    eraseIf(rlststTargets, [&](SNaptrRecord& rstRecord) {
        const ESipTransport eTransport = GetTransport(rstRecord);
        eraseIf(rstRecord.lstSrvRecord, [&](SSrvRecord& rstServer) {
            eraseIf(rstServer.lstSocketAddr, [&](const CSocketAddr& rAddress) {
                return !isWanted({rAddress, eTransport});
            });
            return rstServer.lstSocketAddr.IsEmpty();
        });
        return rstRecord.lstSrvRecord.IsEmpty();
    });
}

void CServerLocator::StatelessModeListModifier(CTargets& rlststTargets)
{
    for (SNaptrRecord& rstRecord : rlststTargets)
    {
        // The servers of the preferred IP version come first, whatever their priorities.
        const auto getFamily = [](const SSrvRecord& rstServer) {
            return rstServer.lstSocketAddr.IsEmpty() ? CSocketAddr::eINET
                                                     : rstServer.lstSocketAddr.begin()->GetAddressFamily();
        };
        // The first server's first address sets the preferred version. It has to be read before
        // the sort moves the servers.
        const CSocketAddr::EAddressFamily ePreferred =
            rstRecord.lstSrvRecord.IsEmpty() ? CSocketAddr::eINET : getFamily(*rstRecord.lstSrvRecord[0]);
        // The smaller rank comes first, and false sorts before true. If IPv6 is preferred, an IPv6
        // server of priority 20 stands before an IPv4 server of priority 10. Name and port settle
        // equal priorities, so the order in which the DNS listed such servers does not matter.
        const auto getRank = [&](const SSrvRecord& rstServer) {
            return std::make_tuple(getFamily(rstServer) != ePreferred, rstServer.uPriority, rstServer.strTarget.View(),
                                   rstServer.uPort);
        };
        rstRecord.lstSrvRecord.Sort(
            [&](const SSrvRecord& rstA, const SSrvRecord& rstB) { return getRank(rstA) < getRank(rstB) ? -1 : 1; });
    }
}

JxResult InitializeCServerLocator()
{
    // Nothing found before the start may stand in for a fresh answer. The defaults that follow
    // allow every transport and both kinds of service query, with IPv6 asked first.
    g_mapLastFound.clear();
    CServerLocator::SetSupportedSipTransport(eUDP | eTCP | eTLS);
    CServerLocator::SetSupportedDnsQueries(ISipCoreConfig::eDNS_NAPTR | ISipCoreConfig::eDNS_SRV);
    CServerLocator::SetSupportedIpVersion(ISipCoreConfig::eIPV6_FIRST);
    return resS_OK;
}

} // namespace JxTech
