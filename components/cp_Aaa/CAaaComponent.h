#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Aaa": users, their rights and their sessions.
class CAaaComponent final : public CVornComponent
{
public:
    CAaaComponent() { Initialize("CP_Aaa", 1001, 100023029); }

private:
    void CreateServices() override;
};

} // namespace JxTech
