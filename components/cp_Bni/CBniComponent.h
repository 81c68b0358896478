#pragma once

#include "Events/IButtonEvents.h"
#include "Services/CVornComponent.h"

namespace JxTech
{

class CBniService;
class CEthService;

// "CP_Bni": the unit's links and networks. Its services share the thread, and call each other directly.
class CBniComponent final : public CVornComponent, private IButtonEvents
{
public:
    CBniComponent() { Initialize("CP_Bni", 201, 100023083); }

private:
    ~CBniComponent() override { OnComponentStopped(); } // Its stop may have taken too long.

    void CreateServices() override;
    void OnComponentStopped() override;
    void EvButtonStateChangedA(EButtonState eState) override;

    CEthService* m_pEthService = nullptr;
    CBniService* m_pBniService = nullptr;
};

} // namespace JxTech
