#pragma once

#include "SipCore/CSipContext.h"
#include "SipCore/CSipRequestContext.h"
#include "SipCore/SSipModule.h"
#include "SipCoreSvc/CServerLocator.h"
#include "SipCoreSvc/CSipConnectionBlacklistSvc.h"
#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"
#include "SipCoreSvc/CSipDestinationSelectionSvc.h"
#include "SipCoreSvc/CSipPersistentConnectionSvc.h"
#include "SipCoreSvc/CSipServerLocationSvc.h"
#include "SipCoreSvc/CSipStatelessDigestServerAuthSvc.h"
#include "SipCoreSvc/CSipSymmetricUdpSvc.h"
#include "SipCoreSvc/CSipTargetReuseSvc.h"
#include "SipCoreSvc/CSipTransactionTimerSvc.h"
#include "SipCoreSvc/CSipViaManagementSvc.h"
#include "SipProxy/CSipSessionStatefulProxySvc.h"
#include "SipProxy/CSipStatelessProxySvc.h"
#include "SipProxy/CSipTransactionStatefulProxySvc.h"
#include "SipStartup/CSipCoreConfig.h"
#include "SipStartup/SipTraceNodes.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipTransport/CSipAsyncSocketFactoryConfigurationMgr.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipPacket.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipUserAgent/CSipDigestClientAuthSvc.h"
#include "SipUserAgent/CSipDiversionSvc.h"
#include "SipUserAgent/CSipGenericSvc.h"
#include "SipUserAgent/CSipRedirectionSvc.h"
#include "SipUserAgent/CSipRegistrationSvc.h"
#include "SipUserAgent/CSipUserAgentSvc.h"
#include "SipUserAgent/Sessions/CSipGlareSvc.h"
#include "SipUserAgent/Sessions/CSipReliableProvisionalResponseSvc.h"
#include "SipUserAgent/Sessions/CSipReplacesSvc.h"
#include "SipUserAgent/Sessions/CSipSessionSvc.h"
#include "SipUserAgent/Sessions/CSipSessionTimerSvc.h"
#include "SipUserAgent/Sessions/CSipUpdateSvc.h"
#include "SipUserAgent/Subscriptions/CSipMwiSvc.h"
#include "SipUserAgent/Subscriptions/CSipNotifierSvc.h"
#include "SipUserAgent/Subscriptions/CSipRefereeSvc.h"
#include "SipUserAgent/Subscriptions/CSipReferrerSvc.h"
#include "SipUserAgent/Subscriptions/CSipSubscriberSvc.h"
#include "SipUserAgent/Subscriptions/CSipTransferSvc07.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

// In the order in which they begin; they end the other way round. A service joins the table when it is there.
inline constexpr SSipModule g_astSIP_MODULES[] = {
    {"Framework",
     [] {
         const JxResult res = CFrameworkInitializer::Initialize();
         if (JxSucceeded(res))
         {
             RegisterSipTraceNodes();
         }
         return res;
     },
     [] {
         UnregisterSipTraceNodes();
         CFrameworkInitializer::Finalize();
     }},
    {"CSipAsyncSocketFactoryConfigurationMgr", &InitializeCSipAsyncSocketFactoryConfigurationMgr,
     &FinalizeCSipAsyncSocketFactoryConfigurationMgr},
    {"CHeaderDefinition", &InitializeCHeaderDefinition},
    {"CSipHeader"},
    {"CSipClientSocket", &InitializeCSipClientSocket, &FinalizeCSipClientSocket},
    {"CSipConnectionSvc", &InitializeCSipConnectionSvc},
    {"CSipPacket", &InitializeCSipPacket, &FinalizeCSipPacket},
    {"CSipParserSvc", &InitializeCSipParserSvc, &FinalizeCSipParserSvc},
    {"CSipServerSocket"},
    {"CSipTlsContextFactory", &InitializeCSipTlsContextFactory, &FinalizeCSipTlsContextFactory},
    {"CSipTransportMgr"},
    {"CSipServerInviteTransaction"},
    {"CSipTransaction", &InitializeCSipTransaction},
    MakeSipEComModule<CSipContext, &CSipContext::CreateInstance>("CSipContext"),
    {"CSipCoreConfig", &InitializeCSipCoreConfig, &FinalizeCSipCoreConfig},
    {"CSipEntity"},
    MakeSipEComModule<CSipRequestContext, &CreateEComObject<CSipRequestContext>>("CSipRequestContext"),
    {"CServerLocator", &InitializeCServerLocator},
    MakeSipServiceModule<CSipConnectionBlacklistSvc>(),
    MakeSipServiceModule<CSipCoreOutputControllingSvc>(),
    {"CSipPersistentConnectionList"},
    MakeSipServiceModule<CSipPersistentConnectionSvc>(),
    MakeSipEComModule<CSipPersistentConnectionManagement, &CSipPersistentConnectionManagement::CreateInstance>(
        "CSipPersistentConnectionManagement"),
    MakeSipServiceModule<CSipServerLocationSvc>(),
    MakeSipServiceModule<CSipTargetReuseSvc>("CSipTargetReusenSvc"),
    MakeSipServiceModule<CSipStatelessDigestServerAuthSvc>(),
    MakeSipServiceModule<CSipSymmetricUdpSvc>(),
    MakeSipServiceModule<CSipSessionStatefulProxySvc>(),
    MakeSipServiceModule<CSipStatelessProxySvc>(),
    MakeSipServiceModule<CSipTransactionStatefulProxySvc>(),
    MakeSipServiceModule<CSipDigestClientAuthSvc>(),
    MakeSipServiceModule<CSipGenericSvc>(),
    {"CSipGenericReqCtxCoreSvc"},
    MakeSipServiceModule<CSipGlareSvc>(),
    MakeSipServiceModule<CSipMwiSvc>(),
    MakeSipServiceModule<CSipNotifierSvc>(),
    MakeSipServiceModule<CSipRedirectionSvc>(),
    MakeSipServiceModule<CSipRefereeSvc>(),
    MakeSipServiceModule<CSipReferrerSvc>(),
    MakeSipServiceModule<CSipRegistrationSvc>(),
    MakeSipServiceModule<CSipReliableProvisionalResponseSvc>(),
    MakeSipServiceModule<CSipReplacesSvc>(),
    MakeSipServiceModule<CSipSessionSvc>(),
    {"CSipSessionTransactionUacBye"},
    {"CSipSessionTransactionUacInvite"},
    {"CSipSessionTransactionUasBye"},
    {"CSipSessionTransactionUasInvite"},
    MakeSipServiceModule<CSipSessionTimerSvc>(),
    MakeSipServiceModule<CSipSubscriberSvc>(),
    MakeSipServiceModule<CSipTransferSvc07>(),
    MakeSipServiceModule<CSipUpdateSvc>(),
    MakeSipServiceModule<CSipUserAgentSvc>(),
    MakeSipServiceModule<CSipTransactionTimerSvc>(),
    MakeSipServiceModule<CSipDestinationSelectionSvc>(),
    MakeSipServiceModule<CSipViaManagementSvc>(),
    MakeSipServiceModule<CSipDiversionSvc>(),
};
static_assert(std::size(g_astSIP_MODULES) == 56);

} // namespace JxTech
