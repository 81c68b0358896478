#pragma once

#include "Cap/CVector.h"
#include "SipCore/ISipCoreUser.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/ISipTlsContextFactory.h"
#include "SipTransport/ISipTransportObserver.h"
#include "SipTransport/SipStackGlobals.h"

namespace JxTech
{

class CSipConnectionBlacklist;
class CSipDialogMatcherList;
class CSipNetworkInterfaceList;
class CSipPersistentConnectionList;
class ISipSwitchbackPersistentConnection;

inline constexpr SEComGuid CLSID_CSipCoreConfig{"CSipCoreConfig"};

// Configures, starts and stops the SIP stack of the process. Every object of the class works on the one stack.
//
// The order: the three threads, the core user, the settings, Startup, then local addresses and listening sockets.
// ShutdownA ends with EvShutdownCompleted, and everything is as before the threads were set. Any thread may call it,
// and waits for the thread that a setting belongs to. A refusal leaves the former setting in force;
// resFE_INVALID_STATE: the stack must be started first.
class ISipCoreConfig : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipCoreConfig"};

    // The threads, once each; a reference is kept. resFE_UNEXPECTED: there is one already. The core thread also runs
    // the transactions. The getters add a reference.
    virtual JxResult SetCoreThread(IEComUnknown* pThread) = 0;
    virtual JxResult GetCoreThread(IEComUnknown** ppThread) = 0;
    virtual JxResult SetTransportThread(IEComUnknown* pThread) = 0;
    virtual JxResult GetTransportThread(IEComUnknown** ppThread) = 0;
    virtual JxResult SetDnsResolverThread(IEComUnknown* pThread) = 0;
    virtual JxResult GetDnsResolverThread(IEComUnknown** ppThread) = 0;

    // How messages are written.
    enum EHeaderForm : int
    {
        eSHORT_HEADER_NAMES = 0,
        eLONG_HEADER_NAMES = 1
    };

    virtual JxResult SetCommaSeparatedHeader(ESipHeaderType eHeader,
                                             bool bSeparate) = 0; // True: a line for each value.
    virtual JxResult SetHeaderFormPreference(EHeaderForm eForm) = 0;
    virtual JxResult SetUserAgentAndServerNames(const CString& rstrUserAgent,
                                                const CString* pstrServer) = 0; // Null: the same.
    virtual JxResult AppendStackVersion(bool bAppend) = 0;
    virtual JxResult AddUserAgentToRequests(bool bAdd) = 0;
    virtual JxResult AddServerToResponses(bool bAdd) = 0;
    virtual JxResult SetMaxForwards(unsigned uMaxForwards) = 0;
    virtual JxResult SetAddRport(bool bAdd) = 0;

    // What is accepted.
    virtual JxResult SetUaResponseMultipleViasCheck(bool bEnable,
                                                    std::unique_ptr<CVector<CString>> pvecstrServerKeys) = 0;
    virtual JxResult IgnoreTopViaSentByInReceivedResponses(bool bIgnore) = 0;
    virtual JxResult SetParserGrammar(unsigned uCharacter, bool bMember, CToken::ECharSet eCharSet) = 0;
    virtual JxResult Set64bitsSequenceNumberSupport(bool bSupported) = 0;
    virtual JxResult EnableServerInviteSameBranchAck(bool bEnable) = 0;

    // Sizes in bytes, and connections.
    virtual JxResult SetPrincipalBufferSize(unsigned uSize) = 0;
    virtual JxResult SetMaxSendBufferSize(unsigned uSize) = 0;
    virtual JxResult SetMaxPayloadSize(unsigned uSize) = 0;
    virtual JxResult SetMaxReceivePacketSize(unsigned uSize) = 0;
    virtual JxResult SetUdpMaxSizeThreshold(
        unsigned uSize) = 0; // Larger requests go over another transport; 0: none do.
    virtual JxResult SetConnectionParameters(unsigned uTargetCount, unsigned uMaxCount,
                                             unsigned uInactivityTimeoutS) = 0;
    virtual JxResult SetMaxSilence(unsigned uMs) = 0; // See CSipClientSocket::ms_uMaxSilenceMs.
    virtual JxResult SetPacketInspectorCallback(void (*pfn)(CSipPacket&)) = 0;
    virtual JxResult SetPacketModifierCallback(void (*pfn)(CSipPacket&)) = 0;
    virtual JxResult SetDataLogger(ISipDataLogger* pLogger) = 0;

    // Server location.
    enum EDnsQueries : unsigned
    {
        eDNS_NAPTR = 1,
        eDNS_SRV = 2
    }; // Bits. Addresses are always queried.
    enum EFailoverMode
    {
        eFAILOVER_UDP_TCP = 0,
        eFAILOVER_UDP_OR_TCP = 1,
        eFAILOVER_ALL = 2
    }; // Without NAPTR and SRV records.
    enum EIpVersionConfig
    {
        eIPV4_ONLY = 0,
        eIPV6_ONLY = 1,
        eIPV4_FIRST = 2,
        eIPV6_FIRST = 3
    };

    virtual JxResult SetSupportedSipTransport(unsigned uTransports) = 0; // Bits: ESipTransport.
    virtual JxResult SetSupportedDnsQueries(unsigned uQueries) = 0;
    virtual JxResult SetFailoverMode(EFailoverMode eMode) = 0;
    virtual EIpVersionConfig GetSupportedIpVersion() = 0;
    virtual JxResult SetSupportedIpVersion(EIpVersionConfig eVersion) = 0;

    // TLS.
    virtual JxResult GetTlsContextFactory(ISipTlsContextFactory** ppFactory) = 0;
    virtual JxResult SetHandshakeValidatorCallback(CSipClientSocket::HandshakeValidator pfn,
                                                   bool bOverrideDefaultBehaviour) = 0;
    virtual JxResult SetTlsSessionCacheMaxSize(unsigned uMax) = 0;

    // Timers of transactions, in milliseconds. 0 for those with letters: from the others.
    virtual JxResult SetT1(unsigned uMs) = 0;
    virtual JxResult SetT2(unsigned uMs) = 0;
    virtual JxResult SetT4(unsigned uMs) = 0;
    virtual JxResult SetTimeoutTimer(unsigned uMs) = 0;
    virtual JxResult SetTimerB(unsigned uMs) = 0;
    virtual JxResult SetTimerD(unsigned uMs) = 0;
    virtual JxResult SetTimerF(unsigned uMs) = 0;
    virtual JxResult SetTimerH(unsigned uMs) = 0;
    virtual JxResult SetTimerJ(unsigned uMs) = 0;

    // The services.
    enum EServiceUnavailableHandlingMode
    {
        eTRY_NEXT_TARGET = 0,
        eFINAL = 1
    }; // After a 503 from the network.
    enum EUnknownQopBehavior
    {
        eUNKNOWN_QOP_REJECT = 0,
        eUNKNOWN_QOP_IGNORE = 1
    };

    virtual JxResult SetServiceUnavailableHandlingMode(EServiceUnavailableHandlingMode eMode) = 0;
    virtual EServiceUnavailableHandlingMode GetServiceUnavailableHandlingMode() = 0;
    virtual JxResult SetDefaultRegistrationContactMatchingType(unsigned uType) = 0;
    virtual JxResult SetDefaultCallIdLength(unsigned uLength) = 0;
    virtual unsigned GetDefaultCallIdLength() = 0;
    virtual JxResult SetClientAuthUnknownQopBehavior(EUnknownQopBehavior eBehavior) = 0;

    // The user, the observers and the list are not owned.
    virtual JxResult SetCoreUser(ISipCoreUser* pUser) = 0;
    virtual JxResult AddTransportObserverA(ISipTransportObserver* pObserver, unsigned uPosition) = 0;
    virtual JxResult RemoveTransportObserverA(ISipTransportObserver* pObserver) = 0;
    virtual JxResult SetDefaultDialogMatcherList(CSipDialogMatcherList* pList) = 0;

    // Parts of the running stack, for use on the core thread; null while it does not run.
    virtual CSipPersistentConnectionList* GetPersistentConnectionList() = 0;
    virtual CSipNetworkInterfaceList* GetNetworkInterfaceListInstance() = 0;
    virtual CSipConnectionBlacklist* GetConnectionBlacklist() = 0;
    virtual JxResult SetConnectionBlacklist(std::unique_ptr<CSipConnectionBlacklist> pBlacklist) = 0;
    virtual JxResult AddSwitchbackPersistentConnection(
        ISipSwitchbackPersistentConnection** ppConnection) = 0; // With a reference.
    virtual JxResult RemoveSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pConnection) = 0;

    virtual const char* GetVersion() = 0;
    virtual JxResult Startup() = 0;
    virtual JxResult ShutdownA() = 0;

    // Where the stack is reached. The opaque values name local addresses and listening sockets.
    struct SAccessibleNetwork
    {
        CSocketAddr m_address;
        CSocketAddr m_mask;
    };
    struct SNetworkIf
    {
        CSocketAddr m_address;
        uint16_t m_uPort; // The first listening port for UDP or TCP; 0: none.
        uint16_t m_uTlsPort;
    };
    enum EAddressTypePreference
    {
        ePREFER_FQDN = 0,
        ePREFER_ADDRESS = 1
    }; // In Via and Contact.

    // Its host names and the networks reached from it; without networks it reaches every peer of its family.
    virtual JxResult AddLocalAddress(const CSocketAddr& rAddress, CVector<CString> vecstrFqdn,
                                     CVector<SAccessibleNetwork> vecstNetworks, void*& rpAddress) = 0;
    virtual JxResult RemoveLocalAddress(void* pAddress) = 0;
    // The user, which may be null, hears the outcome.
    virtual JxResult ListenA(void* pAddress, uint16_t uPort, ESipTransport eTransport, ISipCoreUser* pUser,
                             void* pOpaque, void*& rpListen) = 0;
    virtual JxResult StopListeningA(void* pListen, ISipCoreUser* pUser, void* pOpaque) = 0;
    // The contexts with this number as their opaque value use the socket.
    virtual JxResult SetEntityId(void* pListen, unsigned uEntityId) = 0;
    // Writes this host and port into Via and Contact. Null: the address itself again.
    virtual JxResult ForceVisibleLocalAddress(void* pAddress, std::unique_ptr<CHostPort> pVisible) = 0;
    virtual JxResult GetNetworkInterfaceList(CVector<SNetworkIf>& rvecstInterfaces) = 0;
    virtual JxResult SetAddressTypePreference(EAddressTypePreference ePreference) = 0;
    virtual JxResult SetSocketClosureType(ISocket::ECloseMode eMode) = 0;
    // Those to one peer, or all (null). Listening sockets stay open.
    virtual JxResult CloseAllConnections(const CSocketAddr* pPeer) = 0;

protected:
    ~ISipCoreConfig() = default;
};

} // namespace JxTech
