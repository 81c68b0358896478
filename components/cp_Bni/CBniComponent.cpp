#include "cp_Bni/CBniComponent.h"

#include "Bni/CBniService.h"
#include "Eth/CEthService.h"
#include "Lldp/CLldpService.h"

namespace JxTech
{

void CBniComponent::CreateServices()
{
    m_pEthService = new CEthService;
    m_pEthService->Initialize(this);
    CLldpService* const pLldpService = new CLldpService;
    m_pBniService = new CBniService(*m_pEthService, [pLldpService] {
        const ILldpProvision* const pProvision = pLldpService->GetProvision();
        return pProvision != nullptr && pProvision->IsOverrideNetworkPolicyEnabled();
    });
    m_pBniService->Initialize(this);
    pLldpService->Initialize(this);
    GetEventDispatcher<CButtonEventDispatcher>().RegisterListener(this, this);
}

void CBniComponent::OnComponentStopped()
{
    GetEventDispatcher<CButtonEventDispatcher>().UnregisterListener(this);
}

void CBniComponent::EvButtonStateChangedA(EButtonState eState)
{
    if (eState != eBUTTON_PARTIAL_RESET)
    {
        return;
    }
    m_pEthService->ExecutePartialReset();
    if (m_pBniService->IsStarted())
    {
        return; // It hears the button itself.
    }
    // The reset is there to make the unit reachable, also when somebody has stopped its networks.
    m_pBniService->ExecutePartialResetWhenStarted();
    if (const auto spScm = QueryCtrl<IScmCtrl>("Scm"); JX_ASSERT(spScm != nullptr))
    {
        spScm->StartServices("CBniComponent", CBniService::uNUM_KEY);
    }
}

} // namespace JxTech
