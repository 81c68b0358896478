#pragma once

#include "Interfaces/CApaSipComponentBase.h"

namespace JxTech
{

// "CP_ApaSip": the telephony services. A unit without lines has none of them.
class CApaSipComponent final : public CApaSipComponentBase
{
private:
    void CreateServices() override;
    void OnComponentStopped() override;

    // The pointer is set first: the services that follow may ask for this one while they are initialized.
    template <typename TService>
    void Create(TService*& rpService)
    {
        rpService = new TService;
        rpService->Initialize(this);
    }

    // One for which no other service asks.
    template <typename TService>
    void Create()
    {
        (new TService)->Initialize(this);
    }
};

} // namespace JxTech
