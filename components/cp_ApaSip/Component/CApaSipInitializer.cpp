#include "Component/CApaSipInitializer.h"

#include "CallManager/CCallManager.h"
#include "SipCalls/ISipCallsCtrl.h"
#include "SipGateway/CSipGateway.h"
#include "Startup/SFrameworkModule.h"

namespace JxTech
{

namespace
{

// Each stands on those above it.
constexpr SFrameworkModule ms_astMODULES[] = {
    // SIP: connections, subscriptions, gateways, calls, registrations.
    {&CSipGateway::InitializeCSipGateway, &CSipGateway::FinalizeCSipGateway},
    {&InitializeCSipCalls, &FinalizeCSipCalls},

    // The core.
    {&CCallManager::InitializeCCallManager, &CCallManager::FinalizeCCallManager},
    {&CCall::InitializeCCall, &CCall::FinalizeCCall},

    // Analog lines, message waiting, RTCP.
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
