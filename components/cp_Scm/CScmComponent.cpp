/*
 * Sets up the component's own services and ties the manager's presence to the component's life.
 * CreateServices publishes the manager and then initializes the three services, whose suppliers
 * hold their configuration objects; OnComponentStopped withdraws the manager again. The button of
 * "Pcm" and its restart command both end in RestartUnit.
 */
#include "cp_Scm/CScmComponent.h"

#include "Services/CVornService.h"
#include "cp_Scm/CDcmProvisionSupplier.h"
#include "cp_Scm/CPcmProvisionSupplier.h"
#include "cp_Scm/CScmProvisionSupplier.h"

namespace JxTech
{

namespace
{

// A service that consists of its configuration objects.
template <class TSupplier>
class CObjectsService : public CVornService
{
public:
    template <typename... TArguments>
    explicit CObjectsService(TArguments&... rArguments) : m_supplier(rArguments...)
    {
        m_supplier.Initialize(this);
    }

private:
    TSupplier m_supplier;
};

class CPcmService final : public CObjectsService<CPcmProvisionSupplier>
{
    void OnButtonState(EButtonState eState) override
    {
        if (eState == eBUTTON_RESTART)
        {
            CPcmProvisionSupplier::RestartUnit();
        }
    }
};

} // namespace

void CScmComponent::CreateServices()
{
    m_manager.Publish(*GetThread()); // The services look for it.

    const auto add = [this](CVornService* pService, const char* pszTextKey, uint16_t uNumKey, uint16_t uFlags = 0) {
        CVornService::CInitializeParam param{pszTextKey, uNumKey, this};
        // Added to the flags that the parameter already has, not put in their place.
        param.m_uFlags |= uFlags;
        // This class exempts them from the startup types that operators choose and from the
        // restart of changed services.
        param.m_eClass = IScmCtrl::eCLASS_SYSTEM;
        const JxResult res = pService->Initialize(param);
        JX_ASSERT(JxSucceeded(res));
    };
    add(new CObjectsService<CScmProvisionSupplier>(m_manager), "Scm", 400);
    add(new CPcmService, "Pcm", 300, CVornService::eFLAG_BUTTON);
    add(new CObjectsService<CDcmProvisionSupplier>, "Dcm", 2100);
}

void CScmComponent::OnComponentStopped()
{
    m_manager.Withdraw();
}

} // namespace JxTech
