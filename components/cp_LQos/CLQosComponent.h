#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_LQos": the marks on the unit's own traffic.
class CLQosComponent final : public CVornComponent
{
public:
    CLQosComponent() { Initialize("CP_LQos", 2501, 100020016); }

private:
    void CreateServices() override;
};

} // namespace JxTech
