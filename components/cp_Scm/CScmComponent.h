#pragma once

#include "Services/CVornComponent.h"
#include "cp_Scm/CScmManager.h"

namespace JxTech
{

// "CP_Scm": the service control manager, and the services through which operators see the unit and its services.
class CScmComponent final : public CVornComponent
{
public:
    CScmComponent() { Initialize("CP_Scm", 401, 100023041); }

private:
    void CreateServices() override;
    void OnComponentStopped() override;

    CScmManager m_manager;
};

} // namespace JxTech
