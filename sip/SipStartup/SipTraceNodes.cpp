#include "SipStartup/SipTraceNodes.h"

#include "SipCore/SipCoreResults.h"
#include "SipParser/SipParserResults.h"
#include "SipTransaction/SipTransactionTraceNodes.h"
#include "SipTransport/SipTransportResults.h"

#include <ranges>

namespace JxTech
{

static SJxTraceNode g_stSipStackSipCore;
static SJxTraceNode g_stSipStackSipCoreSvc;
static SJxTraceNode g_stSipStackSipUserAgent;
static SJxTraceNode g_stSipStackSipProxy;

struct STracePlace
{
    SJxTraceNode* m_pstParent;
    const char* m_pszName;
    SJxTraceNode* m_pstNode;
    SJxTraceNode* m_pstFeatureEComNode; // For the traces of its creation; null: it has none.
};

#define NODE(parent, name)                                                                                             \
    {                                                                                                                  \
        &g_stSipStack##parent, #name, &g_stSipStack##parent##name, nullptr                                             \
    }
#define CLASS(parent, name)                                                                                            \
    {                                                                                                                  \
        &g_stSipStack##parent, #name, &g_stSipNode<class name>, nullptr                                                \
    }
#define CREATED_CLASS(parent, name)                                                                                    \
    {                                                                                                                  \
        &g_stSipStack##parent, #name, &g_stSipNode<class name>, &g_stSipFeatureEComNode<class name>                    \
    }

// In the order in which the tree shows them.
static constexpr STracePlace g_astTRACE_NODES[] = {
    {&g_stTraceRoot, "SipStack", &g_stSipStack, nullptr},
    NODE(, SipCore),
    NODE(, SipCoreSvc),
    NODE(, SipUserAgent),
    NODE(, SipTransaction),
    NODE(, SipTransport),
    NODE(, SipProxy),
    NODE(, SipParser),

    CLASS(SipCore, CSipForkedDialogGrouper),
    CREATED_CLASS(SipCore, CSipContext),
    CLASS(SipCore, CSipDialogMatcherList),
    CLASS(SipCore, CSipReqCtxConnectionSvc),
    CREATED_CLASS(SipCore, CSipCoreConfig),
    CLASS(SipCore, CSipEntity),
    CLASS(SipCore, CSipReqCtxCoreSvc),
    CLASS(SipCore, CSipCoreEventList),
    CLASS(SipCore, CSipNetworkInterfaceList),
    CREATED_CLASS(SipCore, CSipRequestContext),

    CLASS(SipCoreSvc, CSipPersistentConnectionList),
    CREATED_CLASS(SipCoreSvc, CSipPersistentConnectionSvc),
    CREATED_CLASS(SipCoreSvc, CSipPersistentConnectionManagement),
    CREATED_CLASS(SipCoreSvc, CSipConnectionBlacklist),
    CREATED_CLASS(SipCoreSvc, CSipConnectionBlacklistSvc),
    CLASS(SipCoreSvc, CSipDestinationSelectionSvc),
    {&g_stSipStackSipCoreSvc, "CReqCtxSipDestinationSelectionSvc   ",
     &g_stSipNode<class CSipReqCtxDestinationSelectionSvc>, nullptr},
    CLASS(SipCoreSvc, CServerLocator),
    CLASS(SipCoreSvc, CSipReqCtxServerLocationSvc),
    CREATED_CLASS(SipCoreSvc, CSipServerLocationSvc),
    CREATED_CLASS(SipCoreSvc, CSipTargetReuseSvc),
    CLASS(SipCoreSvc, CSipViaManagementSvc),
    CREATED_CLASS(SipCoreSvc, CSipCoreOutputControllingSvc),
    CREATED_CLASS(SipCoreSvc, CSipSymmetricUdpSvc),
    CREATED_CLASS(SipCoreSvc, CSipStatelessDigestServerAuthSvc),

    NODE(SipParser, CDate),
    CLASS(SipParser, CSipHeader),

    CLASS(SipProxy, CSipProxyConfig),
    CREATED_CLASS(SipProxy, CSipSessionStatefulProxySvc),
    CREATED_CLASS(SipProxy, CSipTransactionStatefulProxySvc),
    CLASS(SipProxy, CSipProxyHelper),
    CREATED_CLASS(SipProxy, CSipStatelessProxySvc),

    NODE(SipTransaction, CSipClientInviteTransaction),
    NODE(SipTransaction, CSipServerInviteTransaction),
    NODE(SipTransaction, CSipTransaction),
    NODE(SipTransaction, CSipClientNonInviteTransaction),
    NODE(SipTransaction, CSipServerNonInviteTransaction),
    NODE(SipTransaction, CSipTransactionMgr),

    NODE(SipTransport, CSipClientSocket),
    CLASS(SipTransport, CSipKeepAliveSvc),
    NODE(SipTransport, CSipParserSvc),
    CLASS(SipTransport, CSipSpirallingSvc),
    NODE(SipTransport, CSipTransportSvc),
    NODE(SipTransport, CSipConnectionSvc),
    NODE(SipTransport, CSipServerSocket),
    NODE(SipTransport, CSipTlsContextFactory),
    CLASS(SipTransport, CSipTransportTools),
    NODE(SipTransport, CSipPacket),
    NODE(SipTransport, CSipTransportMgr),
    NODE(SipTransport, CSocketFactory),
    CLASS(SipTransport, CSipDefaultDataLogger),
    CLASS(SipTransport, CSipNetworkReceptionControlSvc),
    CLASS(SipTransport, CSipPacketReceptionControlSvc),

    CREATED_CLASS(SipUserAgent, CSipNotifierSvc),
    CREATED_CLASS(SipUserAgent, CSipClientSvc),
    CREATED_CLASS(SipUserAgent, CSipDigestClientAuthSvc),
    CREATED_CLASS(SipUserAgent, CSipGenericSvc),
    CREATED_CLASS(SipUserAgent, CSipGenericReqCtxCoreSvc),
    CREATED_CLASS(SipUserAgent, CSipRedirectionSvc),
    CREATED_CLASS(SipUserAgent, CSipGlareSvc),
    CREATED_CLASS(SipUserAgent, CSipRefereeSvc),
    CREATED_CLASS(SipUserAgent, CSipSubscriberSvc),
    CREATED_CLASS(SipUserAgent, CSipTransactionTimerSvc),
    CREATED_CLASS(SipUserAgent, CSipReferrerSvc),
    CREATED_CLASS(SipUserAgent, CSipMwiSvc),
    CREATED_CLASS(SipUserAgent, CSipRegistrationSvc),
    CREATED_CLASS(SipUserAgent, CSipTransferSvc07),
    CREATED_CLASS(SipUserAgent, CSipReliableProvisionalResponseSvc),
    CREATED_CLASS(SipUserAgent, CSipReplacesSvc),
    CREATED_CLASS(SipUserAgent, CSipUpdateSvc),
    CREATED_CLASS(SipUserAgent, CSipSessionSvc),
    CLASS(SipUserAgent, CSipSessionTransaction),
    CREATED_CLASS(SipUserAgent, CSipSessionTransactionUacBye),
    CREATED_CLASS(SipUserAgent, CSipSessionTransactionUacInvite),
    CREATED_CLASS(SipUserAgent, CSipSessionTransactionUasBye),
    CREATED_CLASS(SipUserAgent, CSipSessionTransactionUasInvite),
    CLASS(SipUserAgent, CSipAutomaticAnswererReqCtxSvc),
    CREATED_CLASS(SipUserAgent, CSipUserAgentSvc),
    CREATED_CLASS(SipUserAgent, CSipSessionTimerSvc),
    CREATED_CLASS(SipUserAgent, CReqCtxSipDiversionSvc),
};
#undef NODE
#undef CLASS
#undef CREATED_CLASS

void RegisterSipTraceNodes()
{
    for (const STracePlace& rstPlace : g_astTRACE_NODES)
    {
        JxTraceRegisterNode(rstPlace.m_pstParent, rstPlace.m_pstNode, rstPlace.m_pszName);
        if (rstPlace.m_pstFeatureEComNode != nullptr)
        {
            JxTraceRegisterNode(rstPlace.m_pstNode, rstPlace.m_pstFeatureEComNode, "FeatureECOM");
        }
    }
}

void UnregisterSipTraceNodes()
{
    for (const STracePlace& rstPlace : g_astTRACE_NODES | std::views::reverse)
    {
        if (rstPlace.m_pstFeatureEComNode != nullptr)
        {
            JxTraceUnregisterNode(rstPlace.m_pstNode, rstPlace.m_pstFeatureEComNode);
        }
        JxTraceUnregisterNode(rstPlace.m_pstParent, rstPlace.m_pstNode);
    }
}

} // namespace JxTech
