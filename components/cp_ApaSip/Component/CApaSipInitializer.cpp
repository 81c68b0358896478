#include "Component/CApaSipInitializer.h"

#include "CallManager/CCallManager.h"
#include "FxoInterface/CFxoInterface.h"
#include "FxsInterface/CFxsInterface.h"
#include "Pots/CFxsBypass.h"
#include "SipCalls/ISipCallsCtrl.h"
#include "SipGateway/CSipGateway.h"
#include "SipRegistration/CRegistrand.h"
#include "SipSubscription/CBlindNotifyCx.h"
#include "SipSubscription/CMwiSubscriptionList.h"
#include "SipSubscription/CSubscriptionList.h"
#include "Startup/SFrameworkModule.h"
#include "TelIf/CMwiCtrl.h"

namespace JxTech
{

namespace
{

// Each stands on those above it.
constexpr SFrameworkModule ms_astMODULES[] = {
    // SIP: connections, subscriptions, gateways, calls, registrations.
    {&CBlindNotifyCx::InitializeCBlindNotifyCx, &CBlindNotifyCx::FinalizeCBlindNotifyCx},
    {&CSubscriptionList::InitializeCSubscriptionList, &CSubscriptionList::FinalizeCSubscriptionList},
    {&CMwiSubscriptionList::InitializeCMwiSubscriptionList, &CMwiSubscriptionList::FinalizeCMwiSubscriptionList},
    {&CSipGateway::InitializeCSipGateway, &CSipGateway::FinalizeCSipGateway},
    {&InitializeCSipCalls, &FinalizeCSipCalls},
    {&CRegistrand::InitializeCRegistrand, &CRegistrand::FinalizeCRegistrand},

    // The core.
    {&CCallManager::InitializeCCallManager, &CCallManager::FinalizeCCallManager},

    // Analog lines, message waiting.
    {&CFxsInterface::InitializeCFxsInterface, &CFxsInterface::FinalizeCFxsInterface},
    {&CFxoInterface::InitializeCFxoInterface, &CFxoInterface::FinalizeCFxoInterface},
    {&CFxsBypass::InitializeCFxsBypass, &CFxsBypass::FinalizeCFxsBypass},
    {&CMwiCtrl::InitializeCMwiCtrl, &CMwiCtrl::FinalizeCMwiCtrl},
};

} // namespace

JxResult CApaSipInitializer::Initialize()
{
    JxResult res = resS_OK;
    for (const SFrameworkModule& rstModule : ms_astMODULES)
    {
        res = rstModule.m_pfnInitialize();
        JX_ASSERT(JxSucceeded(res));
    }
    return res;
}

void CApaSipInitializer::Finalize()
{
    FinalizeModules(ms_astMODULES);
}

} // namespace JxTech
