#pragma once

#include "CallManager/ICallManager.h"
#include "CallRouter/CCallRouter.h"
#include "Services/CVornService.h"

namespace JxTech
{

class CApaSipComponentBase;
class CCRoutProvisionSupplier;

// "CRout": gives the call manager its router for as long as it runs, and tells the operator of rules that go round in
// a circle.
class CCRoutService final : public CVornService, private ICallRouterEvent
{
public:
    static constexpr char ms_szTEXT_KEY[] = "CRout";
    static constexpr uint16_t uNUM_KEY = 1750;

    CCRoutService();

    JxResult Initialize(CApaSipComponentBase* pComponent);

private:
    ~CCRoutService() override;

    void OnServiceStarting() override;
    void StartServiceA() override;
    void StopServiceA() override;
    void OnServiceStopped() override;

    void OnRouterEvent(EEvent eEvent, const CString& rstrCall) override;

    void UnregisterRouter();

    std::unique_ptr<CCallRouter> m_pRouter;
    std::unique_ptr<CCRoutProvisionSupplier> m_pSupplier;
    CEComPtr<ICallManager> m_spCallManager; // While the router is registered with it.
};

} // namespace JxTech
