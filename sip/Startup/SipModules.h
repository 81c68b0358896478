#pragma once

#include "SipCore/CSipContext.h"
#include "SipCore/CSipRequestContext.h"
#include "SipCore/SSipModule.h"
#include "SipTransaction/CSipTransaction.h"
#include "SipTransport/CSipAsyncSocketFactoryConfigurationMgr.h"
#include "SipTransport/CSipClientSocket.h"
#include "SipTransport/CSipConnectionSvc.h"
#include "SipTransport/CSipPacket.h"
#include "SipTransport/CSipParserSvc.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

// In the order in which they begin; they end the other way round. A service joins the table when it is there.
inline constexpr SSipModule g_astSIP_MODULES[] = {
    {"Framework", &CFrameworkInitializer::Initialize, &CFrameworkInitializer::Finalize},
    {"CSipAsyncSocketFactoryConfigurationMgr", &InitializeCSipAsyncSocketFactoryConfigurationMgr, &FinalizeCSipAsyncSocketFactoryConfigurationMgr},
    {"CHeaderDefinition", &InitializeCHeaderDefinition, &FinalizeCHeaderDefinition},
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
    {"CSipCoreConfig"},
    {"CSipEntity"},
    MakeSipEComModule<CSipRequestContext, &CreateEComObject<CSipRequestContext>>("CSipRequestContext"),
    {"CServerLocator"},
    {"CSipConnectionBlacklistSvc"},
    {"CSipCoreOutputControllingSvc"},
    {"CSipPersistentConnectionList"},
    {"CSipPersistentConnectionSvc"},
    {"CSipPersistentConnectionManagement"},
    {"CSipServerLocationSvc"},
    {"CSipTargetReusenSvc"},
    {"CSipStatelessDigestServerAuthSvc"},
    {"CSipSymmetricUdpSvc"},
    {"CSipSessionStatefulProxySvc"},
    {"CSipStatelessProxySvc"},
    {"CSipTransactionStatefulProxySvc"},
    {"CSipDigestClientAuthSvc"},
    {"CSipGenericSvc"},
    {"CSipGenericReqCtxCoreSvc"},
    {"CSipGlareSvc"},
    {"CSipMwiSvc"},
    {"CSipNotifierSvc"},
    {"CSipRedirectionSvc"},
    {"CSipRefereeSvc"},
    {"CSipReferrerSvc"},
    {"CSipRegistrationSvc"},
    {"CSipReliableProvisionalResponseSvc"},
    {"CSipReplacesSvc"},
    {"CSipSessionSvc"},
    {"CSipSessionTransactionUacBye"},
    {"CSipSessionTransactionUacInvite"},
    {"CSipSessionTransactionUasBye"},
    {"CSipSessionTransactionUasInvite"},
    {"CSipSessionTimerSvc"},
    {"CSipSubscriberSvc"},
    {"CSipTransferSvc07"},
    {"CSipUpdateSvc"},
    {"CSipUserAgentSvc"},
    {"CSipTransactionTimerSvc"},
    {"CSipDestinationSelectionSvc"},
    {"CSipViaManagementSvc"},
    {"CSipDiversionSvc"},
};
static_assert(std::size(g_astSIP_MODULES) == 56);

} // namespace JxTech
