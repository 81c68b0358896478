#include "SipStartup/CSipCoreConfig.h"

#include "SipCore/CSipRequestContext.h"
#include "SipCore/SSipModule.h"
#include "SipCore/SipStackObjects.h"
#include "SipCoreSvc/CServerLocator.h"
#include "SipCoreSvc/CSipConnectionBlacklist.h"
#include "SipCoreSvc/CSipPersistentConnectionList.h"
#include "SipCoreSvc/CSipReqCtxServerLocationSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipStartup/CSipStack.h"
#include "SipTransaction/CSipClientInviteTransaction.h"
#include "SipTransaction/CSipClientNonInviteTransaction.h"
#include "SipTransaction/CSipServerInviteTransaction.h"
#include "SipTransaction/CSipServerNonInviteTransaction.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipUserAgent/SipUserAgentSettings.h"

#include <optional>

namespace JxTech
{

namespace
{

using PacketCallback = void (*)(CSipPacket&);

constexpr char szSTACK_VERSION[] = "4.1.10.16";
constexpr char szSTACK_TOKEN[] = " K4W SIP Stack/";

// Who reads a setting, and therefore writes it.
struct SOwner
{
    IEComUnknown*& m_rpThread;
    const char* m_pszName;
};
const SOwner g_stTRANSPORT{g_pTransportThread, "transport"};
const SOwner g_stTRANSACTION{g_pTransactionThread, "transaction"};
const SOwner g_stCORE{g_pCoreThread, "core"};

// How the application calls itself in User-Agent and Server.
struct SProduct
{
    CString m_strUserAgent;
    CString m_strServer;
};
std::optional<SProduct> g_product;
bool g_bAppendStackVersion = true;

void ApplyProduct()
{
    if (g_product)
    {
        const CString strSuffix = g_bAppendStackVersion ? CString(szSTACK_TOKEN) + szSTACK_VERSION : CString();
        CSipPacket::SetEntityId(g_product->m_strUserAgent + strSuffix, g_product->m_strServer + strSuffix);
    }
}

} // namespace

// It has no state of its own: each setting stands where it is used.
class CSipCoreConfig final : public CEComDelegatingUnknown, public ISipCoreConfig
{
public:
    static constexpr SEComGuid ms_clsid = CLSID_CSipCoreConfig;

    static JxResult CreateInstance(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject)
    {
        *ppObject = nullptr;
        if (pOuterIEComUnknown != nullptr)
        {
            JxTrace2(nullptr, g_stSipFeatureEComNode<CSipCoreConfig>,
                     "CSipCoreConfig(static)::CreateInstance-Forbidden delegation of CSipCoreConfig to "
                     "pOuterIEComUnknown (%p)",
                     pOuterIEComUnknown);
            return resFE_INVALID_ARGUMENT;
        }
        *ppObject = new CSipCoreConfig;
        return resS_OK;
    }

    JX_ECOM_UNKNOWN
    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override
    {
        return OfferIf<ISipCoreConfig>(this, riid, ppInterface)
                   ? resS_OK
                   : CEComDelegatingUnknown::NonDelegatingQueryIf(riid, ppInterface);
    }

    // Threads

    JxResult SetCoreThread(IEComUnknown* pThread) override
    {
        if (g_pCoreThread != nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                     "CSipCoreConfig(%p)::SetCoreThread-Core thread already set to %p, (g_pTransactionThread = %p)",
                     this, g_pCoreThread, g_pTransactionThread);
            return resFE_UNEXPECTED;
        }
        return KeepThread(g_pCoreThread, pThread, "SetCoreThread", "Core");
    }
    JxResult SetTransportThread(IEComUnknown* pThread) override
    {
        return KeepThread(g_pTransportThread, pThread, "SetTransportThread", "Transport");
    }
    JxResult SetDnsResolverThread(IEComUnknown* pThread) override
    {
        return KeepThread(g_pResolverThread, pThread, "SetDnsResolverThread", "DNS resolver");
    }
    JxResult GetCoreThread(IEComUnknown** ppThread) override
    {
        return GetThread(g_pCoreThread, "GetCoreThread", ppThread);
    }
    JxResult GetTransportThread(IEComUnknown** ppThread) override
    {
        return GetThread(g_pTransportThread, "GetTransportThread", ppThread);
    }
    JxResult GetDnsResolverThread(IEComUnknown** ppThread) override
    {
        return GetThread(g_pResolverThread, "GetDnsResolverThread", ppThread);
    }

    // Settings that are one value

#define SETTING(operation, message, owner, type, setting)                                                              \
    JxResult operation(type value) override                                                                            \
    {                                                                                                                  \
        return Set(owner, #operation, message, [value] {                                                               \
            setting = value;                                                                                           \
            return resS_OK;                                                                                            \
        });                                                                                                            \
    }

    SETTING(Set64bitsSequenceNumberSupport, "eSET_64BITS_SEQUENCE_NUMBER_SUPPORT", g_stTRANSPORT, bool,
            CSipParserSvc::ms_b64bitsSequenceNumberSupported)
    SETTING(EnableServerInviteSameBranchAck, "eENABLE_SERVER_INVITE_SAME_BRANCH_ACK,", g_stTRANSPORT, bool,
            CSipTransaction::ms_bEnableServerInviteSameBranchAck)
    SETTING(SetMaxSendBufferSize, "eSET_MAX_SEND_BUFFER_SIZE", g_stTRANSPORT, unsigned,
            CSipClientSocket::ms_uMaxBufferSize)
    SETTING(SetMaxPayloadSize, "eSET_MAX_PAYLOAD_SIZE", g_stTRANSPORT, unsigned, CSipParserSvc::ms_uMaxPayloadSize)
    SETTING(SetMaxReceivePacketSize, "eSET_MAX_RECEIVE_PACKET_SIZE", g_stTRANSPORT, unsigned,
            CSipParserSvc::ms_uMaxReceivePacketSize)
    SETTING(SetMaxSilence, "eSET_MAX_SILENCE", g_stTRANSPORT, unsigned, CSipClientSocket::ms_uMaxSilenceMs)
    SETTING(SetPacketInspectorCallback, "eSET_PACKET_INSPECTOR_CALLBACK", g_stTRANSPORT, PacketCallback,
            CSipParserSvc::ms_pfnTransportPacketInspector)
    SETTING(SetPacketModifierCallback, "eSET_PACKET_MODIFIER_CALLBACK", g_stTRANSPORT, PacketCallback,
            CSipParserSvc::ms_pfnTransportPacketModifier)
    SETTING(SetDataLogger, "eSET_DATA_LOGGER", g_stTRANSPORT, ISipDataLogger*, g_pSipDataLogger)
    SETTING(SetCoreUser, "eSET_CORE_USER", g_stCORE, ISipCoreUser*, CSipEntity::ms_pCoreUser)

    SETTING(SetT1, "eSET_T1", g_stTRANSACTION, unsigned, CSipTransaction::ms_uGlobalT1Ms)
    SETTING(SetT2, "eSET_T2", g_stTRANSACTION, unsigned, CSipTransaction::ms_uGlobalT2Ms)
    SETTING(SetT4, "eSET_T4", g_stTRANSACTION, unsigned, CSipTransaction::ms_uGlobalT4Ms)
    SETTING(SetTimeoutTimer, "eSET_TIMEOUT_TIMER", g_stTRANSACTION, unsigned, CSipTransaction::ms_uTimeoutTimerMs)
    SETTING(SetTimerB, "eSET_TIMER_B", g_stTRANSACTION, unsigned, CSipClientInviteTransaction::ms_uGlobalTBMs)
    SETTING(SetTimerD, "eSET_TIMER_D", g_stTRANSACTION, unsigned, CSipClientInviteTransaction::ms_uGlobalTDMs)
    SETTING(SetTimerF, "eSET_TIMER_F", g_stTRANSACTION, unsigned, CSipClientNonInviteTransaction::ms_uTimerFMs)
    SETTING(SetTimerH, "eSET_TIMER_H", g_stTRANSACTION, unsigned, CSipServerInviteTransaction::ms_uTimerHMs)
    SETTING(SetTimerJ, "eSET_TIMER_J", g_stTRANSACTION, unsigned, CSipServerNonInviteTransaction::ms_uTimerJMs)
#undef SETTING

    // Those that any thread may write, or that are written before there is any traffic

#define DIRECT_SETTING(operation, type, statement)                                                                     \
    JxResult operation(type value) override                                                                            \
    {                                                                                                                  \
        statement;                                                                                                     \
        return resS_OK;                                                                                                \
    }

    DIRECT_SETTING(AddUserAgentToRequests, bool, CSipPacket::AddUserAgentToRequests(value))
    DIRECT_SETTING(AddServerToResponses, bool, CSipPacket::AddServerToResponses(value))
    DIRECT_SETTING(SetMaxForwards, unsigned, CSipPacket::SetMaxForwards(value))
    DIRECT_SETTING(SetAddRport, bool, CSipViaManagementSvc::ms_bAddRport = value)
    DIRECT_SETTING(SetSupportedSipTransport, unsigned, CServerLocator::SetSupportedSipTransport(value))
    DIRECT_SETTING(SetSupportedDnsQueries, unsigned, CServerLocator::SetSupportedDnsQueries(value))
    DIRECT_SETTING(SetFailoverMode, EFailoverMode, CServerLocator::SetFailoverMode(value))
    DIRECT_SETTING(SetSupportedIpVersion, EIpVersionConfig, CServerLocator::SetSupportedIpVersion(value))
    DIRECT_SETTING(SetServiceUnavailableHandlingMode, EServiceUnavailableHandlingMode,
                   CSipRequestContext::ms_eServiceUnavailableHandlingMode = value)
    DIRECT_SETTING(SetClientAuthUnknownQopBehavior, EUnknownQopBehavior,
                   g_stSipUserAgentSettings.m_eUnknownQopBehavior = value)
    DIRECT_SETTING(SetDefaultDialogMatcherList, CSipDialogMatcherList*, g_pSipDefaultDialogMatcherList = value)
    DIRECT_SETTING(SetAddressTypePreference, EAddressTypePreference,
                   CSipNetworkInterfaceList::ms_eAddressTypePreference = value)
#undef DIRECT_SETTING

    EIpVersionConfig GetSupportedIpVersion() override
    {
        return CServerLocator::GetSupportedIpVersion();
    }
    EServiceUnavailableHandlingMode GetServiceUnavailableHandlingMode() override
    {
        return CSipRequestContext::ms_eServiceUnavailableHandlingMode;
    }
    JxResult SetParserGrammar(unsigned uCharacter, bool bMember, CToken::ECharSet eCharSet) override
    {
        return CToken::SetParserGrammar(uCharacter, bMember, eCharSet);
    }

    // The others

    JxResult SetCommaSeparatedHeader(ESipHeaderType eHeader, bool bSeparate) override
    {
        return Set(g_stTRANSPORT, "SetCommaSeparatedHeader", "eSET_COMMA_SEPARATED_HEADER", [=, this] {
            if (!g_astHeaderDescriptor[eHeader].Has(eCFG_COMMA_LIST))
            {
                JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                         "CSipCoreConfig(%p)::InternalSetCommaSeparatedHeader-Header '%s' cannot be combined", this,
                         g_astHeaderDescriptor[eHeader].m_longName.data());
                return resFE_FAIL;
            }
            JxSetGenCombined(eHeader, !bSeparate);
            return resS_OK;
        });
    }

    JxResult SetHeaderFormPreference(EHeaderForm eForm) override
    {
        return Set(g_stTRANSPORT, "SetHeaderFormPreference", "eSET_HEADER_FORM_PREFERENCE", [eForm] {
            CSipHeader::ms_bUseShortName = eForm == eSHORT_HEADER_NAMES;
            return resS_OK;
        });
    }

    JxResult SetUserAgentAndServerNames(const CString& rstrUserAgent, const CString* pstrServer) override
    {
        g_product = SProduct{rstrUserAgent, pstrServer != nullptr ? *pstrServer : rstrUserAgent};
        ApplyProduct();
        return resS_OK;
    }

    JxResult AppendStackVersion(bool bAppend) override
    {
        g_bAppendStackVersion = bAppend;
        ApplyProduct();
        return resS_OK;
    }

    JxResult SetUaResponseMultipleViasCheck(bool bEnable, std::unique_ptr<CVector<CString>> pvecstrServerKeys) override
    {
        return Set(g_stTRANSPORT, "SetUaResponseMultipleViasCheck", "eSET_UA_RESPONSE_MULTIPLE_VIAS_CHECK", [&] {
            return CSipParserSvc::SetUaResponseMultipleViasCheck(bEnable, std::move(pvecstrServerKeys));
        });
    }

    JxResult IgnoreTopViaSentByInReceivedResponses(bool bIgnore) override
    {
        return Set(g_stTRANSPORT, "IgnoreTopViaSentByInReceivedResponses",
                   "eIGNORE_TOP_VIA_SENT_BY_IN_RECEIVED_RESPONSES", [bIgnore] {
                       CSipParserSvc::IgnoreTopViaSentByInReceivedResponses(bIgnore);
                       return resS_OK;
                   });
    }

    JxResult SetPrincipalBufferSize(unsigned uSize) override
    {
        return Set(g_stTRANSPORT, "SetPrincipalBufferSize", "eSET_PRINCIPAL_BUFFER_SIZE", [=, this] {
            if (uSize == 0 || JxFailed(CSipStack::ReservePrincipalBuffer(uSize)))
            {
                JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                         "CSipCoreConfig(%p)::InternalSetPrincipalBufferSize-Unable to reserve %u bytes for the "
                         "principal buffer",
                         this, uSize);
                return resFE_FAIL;
            }
            return resS_OK;
        });
    }

    JxResult SetUdpMaxSizeThreshold(unsigned uSize) override
    {
        return Set(g_stCORE, "SetUdpMaxSizeThreshold", "eSET_UDP_MAX_SIZE_THRESHOLD", [uSize] {
            CSipReqCtxServerLocationSvc::SetUdpMaxSizeThreshold(uSize != 0 ? uSize : CSipPacket::uNO_SIZE_LIMIT);
            return resS_OK;
        });
    }

    JxResult SetConnectionParameters(unsigned uTargetCount, unsigned uMaxCount, unsigned uInactivityTimeoutS) override
    {
        return Set(g_stTRANSPORT, "SetConnectionParameters", "eSET_CONNECTION_PARAMETERS", [=, this] {
            const JxResult res =
                CSipConnectionSvc::SetConnectionParameters(uTargetCount, uMaxCount, uInactivityTimeoutS);
            if (JxFailed(res))
            {
                JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                         "CSipCoreConfig(%p)::InternalSetConnectionParameters-Unable to set the connection parameters "
                         "with these values: "
                         "uNumConnectionTarget (%u) uMaxNumberOfConnections (%u) uInactivityTimeoutSec (%u)",
                         this, uTargetCount, uMaxCount, uInactivityTimeoutS);
            }
            return res;
        });
    }

    JxResult GetTlsContextFactory(ISipTlsContextFactory** ppFactory) override
    {
        *ppFactory = nullptr;
        return g_pTransportThread != nullptr ? CSipTlsContextFactory::GetInstance(ppFactory) : resFE_INVALID_STATE;
    }

    JxResult SetHandshakeValidatorCallback(CSipClientSocket::HandshakeValidator pfn,
                                           bool bOverrideDefaultBehaviour) override
    {
        return Set(g_stTRANSPORT, "SetHandshakeValidatorCallback", "eSET_HANDSHAKE_VALIDATOR_CALLBACK", [=] {
            CSipClientSocket::ms_pfnHandshakeValidator = pfn;
            CSipClientSocket::ms_bOverrideDefaultBehaviour = bOverrideDefaultBehaviour;
            return resS_OK;
        });
    }

    JxResult SetTlsSessionCacheMaxSize(unsigned uMax) override
    {
        return uMax == 0 ? resFE_INVALID_ARGUMENT
                         : Set(g_stTRANSPORT, "SetTlsSessionCacheMaxSize", "eSET_CACHED_TLS_SESSION_LIST_MAX_SIZE",
                               [uMax] { return CSipClientSocket::SetTlsSessionCacheMaxSize(uMax); });
    }

    JxResult SetDefaultRegistrationContactMatchingType(unsigned uType) override
    {
        constexpr unsigned uKINDS = SSipUserAgentSettings::eMATCH_URI | SSipUserAgentSettings::eMATCH_HOST_PORT |
                                    SSipUserAgentSettings::eMATCH_USER;
        return OnCore("SetDefaultRegistrationContactMatchingType", [uType] {
            if ((uType & uKINDS) == 0)
            {
                return resFE_INVALID_ARGUMENT;
            }
            g_stSipUserAgentSettings.m_uContactMatchingType = uType;
            return resS_OK;
        });
    }

    JxResult SetDefaultCallIdLength(unsigned uLength) override
    {
        return OnCore("SetDefaultCallIdLength", [uLength] {
            g_stSipUserAgentSettings.m_uCallIdLength =
                uLength != 0 ? std::min(uLength, SSipUserAgentSettings::uMAX_CALL_ID_LENGTH)
                             : SSipUserAgentSettings::uDEFAULT_CALL_ID_LENGTH;
            return resS_OK;
        });
    }

    unsigned GetDefaultCallIdLength() override
    {
        unsigned uLength = 0;
        OnCore("GetDefaultCallIdLength", [&uLength] {
            uLength = g_stSipUserAgentSettings.m_uCallIdLength;
            return resS_OK;
        });
        return uLength;
    }

    JxResult SetConnectionBlacklist(std::unique_ptr<CSipConnectionBlacklist> pBlacklist) override
    {
        return OnCore("SetConnectionBlacklist", [&] {
            delete std::exchange(g_pSipConnectionBlacklist, pBlacklist.release());
            return resS_OK;
        });
    }

    // The running stack

    const char* GetVersion() override
    {
        return szSTACK_VERSION;
    }
    CSipPersistentConnectionList* GetPersistentConnectionList() override
    {
        return g_pSipPersistentConnectionList;
    }
    CSipNetworkInterfaceList* GetNetworkInterfaceListInstance() override
    {
        return g_pSipNetworkInterfaceList;
    }
    CSipConnectionBlacklist* GetConnectionBlacklist() override
    {
        return g_pSipConnectionBlacklist;
    }

    JxResult Startup() override
    {
        if (g_pTransportThread == nullptr || g_pResolverThread == nullptr)
        {
            return resFE_INVALID_STATE;
        }
        return OnCore("Startup", [this] {
            if (CSipStack::Get() != nullptr)
            {
                JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                         "CSipCoreConfig(%p)::Startup-Cannot Startup: Stack is already running", this);
                return resFE_FAIL;
            }
            JxResult res = resS_OK;
            CallOn(g_pTransportThread, [&res] {
                res =
                    g_pPrincipalBuffer != nullptr ? resS_OK : CSipStack::ReservePrincipalBuffer(uPRINCIPAL_BUFFER_SIZE);
            });
            if (JxFailed(res))
            {
                JxTrace2(
                    nullptr, g_stSipNode<CSipCoreConfig>,
                    "CSipCoreConfig(%p)::Startup-Unable to reserve the default capacity (%u) for the principal buffer",
                    this, uPRINCIPAL_BUFFER_SIZE);
                return resFE_FAIL;
            }
            return CSipStack::Start();
        });
    }

    JxResult ShutdownA() override
    {
        return OnStack("ShutdownA", [this](CSipStack& rStack) {
            return rStack.ShutdownA([config = CEComPtr<CSipCoreConfig>::Share(this)] { config->OnStackEnded(); });
        });
    }

    JxResult AddTransportObserverA(ISipTransportObserver* pObserver, unsigned uPosition) override
    {
        return OnStack("AddTransportObserverA", [=](CSipStack& rStack) {
            rStack.GetTransportMgr().AddObserverA(pObserver, uPosition);
            return resS_OK;
        });
    }
    JxResult RemoveTransportObserverA(ISipTransportObserver* pObserver) override
    {
        return OnStack("RemoveTransportObserverA", [=](CSipStack& rStack) {
            rStack.GetTransportMgr().RemoveObserverA(pObserver);
            return resS_OK;
        });
    }

    JxResult AddSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection** ppConnection) override
    {
        *ppConnection = nullptr;
        return OnStack("AddSwitchbackPersistentConnection",
                       [=](CSipStack& rStack) { return rStack.AddSwitchbackPersistentConnection(ppConnection); });
    }
    JxResult RemoveSwitchbackPersistentConnection(ISipSwitchbackPersistentConnection* pConnection) override
    {
        if (pConnection == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                     "CSipCoreConfig(%p)::RemoveSwitchbackPersistentConnection(): Pointer (%p) is NULL", this,
                     pConnection);
            return resFE_INVALID_ARGUMENT;
        }
        return OnStack("RemoveSwitchbackPersistentConnection", [=](CSipStack& rStack) {
            rStack.RemoveSwitchbackPersistentConnection(*pConnection);
            return resS_OK;
        });
    }

    // Where it is reached

    JxResult AddLocalAddress(const CSocketAddr& rAddress, CVector<CString> vecstrFqdn,
                             CVector<SAccessibleNetwork> vecstNetworks, void*& rpAddress) override
    {
        rpAddress = nullptr;
        return OnStack("AddLocalAddress", [&](CSipStack& rStack) {
            return rStack.GetNetworkInterfaceList().AddLocalAddress(rAddress, std::move(vecstrFqdn),
                                                                    std::move(vecstNetworks), rpAddress);
        });
    }
    JxResult RemoveLocalAddress(void* pAddress) override
    {
        return OnStack("RemoveLocalAddress", [=](CSipStack& rStack) {
            if (const CSocketAddr* pLocalAddr = rStack.GetNetworkInterfaceList().FindNetworkInterface(pAddress);
                pLocalAddr != nullptr)
            {
                g_pSipPersistentConnectionList->RemoveLocalAddress(CSocketAddr(*pLocalAddr));
            }
            return rStack.GetNetworkInterfaceList().RemoveLocalAddress(pAddress);
        });
    }
    JxResult ListenA(void* pAddress, uint16_t uPort, ESipTransport eTransport, ISipCoreUser* pUser, void* pOpaque,
                     void*& rpListen) override
    {
        rpListen = nullptr;
        if (uPort == 0)
        {
            JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>, "CSipCoreConfig(%p)::ListenA-Invalid argument.", this);
            return resFE_INVALID_ARGUMENT;
        }
        return OnStack("ListenA", [&](CSipStack& rStack) {
            return rStack.GetNetworkInterfaceList().ListenA(pAddress, uPort, eTransport, pUser, pOpaque, rpListen);
        });
    }
    JxResult StopListeningA(void* pListen, ISipCoreUser* pUser, void* pOpaque) override
    {
        return OnStack("StopListeningA", [=](CSipStack& rStack) {
            return rStack.GetNetworkInterfaceList().StopListeningA(pListen, pUser, pOpaque);
        });
    }
    JxResult SetEntityId(void* pListen, unsigned uEntityId) override
    {
        return OnStack("SetEntityId", [=](CSipStack& rStack) {
            return rStack.GetNetworkInterfaceList().SetEntityId(pListen, uEntityId);
        });
    }
    JxResult ForceVisibleLocalAddress(void* pAddress, std::unique_ptr<CHostPort> pVisible) override
    {
        if (pAddress == nullptr)
        {
            JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                     "CSipCoreConfig(%p)::ForceVisibleLocalAddress-opqAddress (%p) parameter is invalid.", this,
                     pAddress);
            return resFE_INVALID_ARGUMENT;
        }
        return OnStack("ForceVisibleLocalAddress", [&](CSipStack& rStack) {
            return rStack.GetNetworkInterfaceList().ForceVisibleLocalAddress(pAddress, std::move(pVisible));
        });
    }
    JxResult GetNetworkInterfaceList(CVector<SNetworkIf>& rvecstInterfaces) override
    {
        return OnStack("GetNetworkInterfaceList", [&](CSipStack& rStack) {
            rStack.GetNetworkInterfaceList().GetNetworkInterfaceList(rvecstInterfaces);
            return resS_OK;
        });
    }
    JxResult SetSocketClosureType(ISocket::ECloseMode eMode) override
    {
        return OnStack("SetSocketClosureType", [=](CSipStack& rStack) {
            rStack.GetNetworkInterfaceList().SetSocketClosureType(eMode);
            return resS_OK;
        });
    }
    JxResult CloseAllConnections(const CSocketAddr* pPeer) override
    {
        return OnStack("CloseAllConnections", [=](CSipStack& rStack) {
            rStack.GetNetworkInterfaceList().CloseAllConnections(pPeer);
            return resS_OK;
        });
    }

private:
    CSipCoreConfig() : CEComDelegatingUnknown(nullptr) {}

    JxResult KeepThread(IEComUnknown*& rpKept, IEComUnknown* pThread, const char* pszOperation, const char* pszThread);
    JxResult CheckThreadInterfaces(IEComUnknown* pThread);
    JxResult GetThread(IEComUnknown* pThread, const char* pszOperation, IEComUnknown** ppThread);

    // Has the owner write a setting, and answers how that went.
    template <typename TCall>
    JxResult Set(const SOwner& rstOwner, const char* pszOperation, const char* pszMessage, TCall set)
    {
        JxResult res = resS_OK;
        if (JxFailed(CallOn(rstOwner.m_rpThread, [&] { res = set(); })))
        {
            JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                     "CSipCoreConfig(%p)::%s-Unable to post %s message to %s thread (%p)", this, pszOperation,
                     pszMessage, rstOwner.m_pszName, rstOwner.m_rpThread);
            return resFE_FAIL;
        }
        return res;
    }

    template <typename TCall>
    JxResult OnCore(const char* pszOperation, TCall call)
    {
        JxResult res = resFE_INVALID_STATE;
        return JxSucceeded(CallOnCore([&] { res = call(); })) ? res : RefuseBeforeStart(pszOperation);
    }
    template <typename TCall>
    JxResult OnStack(const char* pszOperation, TCall call)
    {
        return OnCore(pszOperation, [&] {
            return CSipStack::Get() != nullptr ? call(*CSipStack::Get()) : RefuseBeforeStart(pszOperation);
        });
    }
    JxResult RefuseBeforeStart(const char* pszOperation)
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>, "CSipCoreConfig(%p)::%s-The stack must be started first.", this,
                 pszOperation);
        return resFE_INVALID_STATE;
    }

    void OnStackEnded();
};

JxResult CSipCoreConfig::KeepThread(IEComUnknown*& rpKept, IEComUnknown* pThread, const char* pszOperation,
                                    const char* pszThread)
{
    if (rpKept != nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>, "CSipCoreConfig(%p)::%s-%s thread already set to %p", this,
                 pszOperation, pszThread, rpKept);
        return resFE_UNEXPECTED;
    }
    if (JxFailed(CheckThreadInterfaces(pThread)))
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>, "CSipCoreConfig(%p)::%s-%s thread (%p) is missing interfaces",
                 this, pszOperation, pszThread, pThread);
        return resFE_INVALID_ARGUMENT;
    }
    pThread->AddIfRef();
    rpKept = pThread;
    return resS_OK;
}

JxResult CSipCoreConfig::CheckThreadInterfaces(IEComUnknown* pThread)
{
    if (pThread == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                 "CSipCoreConfig(%p)::CheckThreadInterfaces-thread interface must not be NULL", this);
        return resFE_INVALID_ARGUMENT;
    }
    JxResult res = resS_OK;
    for (const SEComGuid& riid : {IActivationService::ms_iid, ITimerService::ms_iid, IMessageService::ms_iid})
    {
        void* pInterface = nullptr;
        if (JxSucceeded(pThread->QueryIf(riid, &pInterface)))
        {
            pThread->ReleaseIfRef();
            continue;
        }
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>,
                 "CSipCoreConfig(%p)::CheckThreadInterfaces-thread (%p) must support IID_%s interface", this, pThread,
                 riid.m_pszName);
        res = resFE_INVALID_ARGUMENT;
    }
    return res;
}

JxResult CSipCoreConfig::GetThread(IEComUnknown* pThread, const char* pszOperation, IEComUnknown** ppThread)
{
    if (ppThread == nullptr)
    {
        JxTrace2(nullptr, g_stSipNode<CSipCoreConfig>, "CSipCoreConfig(%p)::%s- ppThread parameter is NULL", this,
                 pszOperation);
        return resFE_INVALID_ARGUMENT;
    }
    *ppThread = CEComPtr<IEComUnknown>::Share(pThread).Detach();
    return pThread != nullptr ? resS_OK : resFE_FAIL;
}

// Everything is as before the threads were set.
void CSipCoreConfig::OnStackEnded()
{
    SetDataLogger(nullptr);
    ReleaseIf(g_pResolverThread);
    ReleaseIf(g_pTransportThread);
    ReleaseIf(g_pCoreThread);
    g_product.reset();
    CSipPacket::SetEntityId(CString(), CString());
    if (ISipCoreUser* pUser = std::exchange(CSipEntity::ms_pCoreUser, nullptr); pUser != nullptr)
    {
        pUser->EvShutdownCompleted();
    }
}

static constexpr SSipModule g_stMODULE =
    MakeSipEComModule<CSipCoreConfig, &CSipCoreConfig::CreateInstance>("CSipCoreConfig");

JxResult InitializeCSipCoreConfig()
{
    return g_stMODULE.m_pfnInitialize();
}
void FinalizeCSipCoreConfig()
{
    g_stMODULE.m_pfnFinalize();
}

} // namespace JxTech
