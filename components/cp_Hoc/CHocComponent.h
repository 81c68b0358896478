#pragma once

#include "Services/CVornComponent.h"
#include "cp_Hoc/CDnsResolver.h"

namespace JxTech
{

// "CP_Hoc": the unit's names, its time, and its ways out of the local networks.
class CHocComponent final : public CVornComponent
{
public:
    static constexpr char ms_szTEXT_KEY[] = "CP_Hoc";

    CHocComponent() { Initialize(ms_szTEXT_KEY, 701, 100023052); }

private:
    void CreateServices() override;

    CDnsResolver m_resolver{ms_szTEXT_KEY};
};

} // namespace JxTech
