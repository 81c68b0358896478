#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Cdr": call detail records.
class CCdrComponent final : public CVornComponent
{
public:
    CCdrComponent() { Initialize("CP_Cdr", 4201, 100020008); }

private:
    void CreateServices() override;
};

} // namespace JxTech
