#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Cert": the certificate store.
class CCertComponent final : public CVornComponent
{
public:
    CCertComponent() { Initialize("CP_Cert", 2301, 100023032); }

private:
    void CreateServices() override;
};

} // namespace JxTech
