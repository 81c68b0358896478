#pragma once

#include "Services/CVornComponent.h"

namespace JxTech
{

// "CP_Nlm": notifications and logging.
class CNlmComponent final : public CVornComponent
{
public:
    CNlmComponent() { Initialize("CP_Nlm", 1101, 100020023); }

private:
    void CreateServices() override;
};

} // namespace JxTech
