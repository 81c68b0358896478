#include "cp_Fpu/CFpuComponent.h"

#include "cp_Fpu/CFpuService.h"

namespace JxTech
{

void CFpuComponent::CreateServices()
{
    constexpr uint16_t uCERT = 2300;
    (new CFpuService)
        ->Initialize(
            {.m_pszTextKey = CFpuService::ms_szTEXT_KEY,
             .m_uNumKey = 1300,
             .m_pComponent = this,
             .m_vecDependencies = {uCERT},
             .m_uStartOrder = 500,
             .m_eClass = IScmCtrl::eCLASS_SYSTEM,
             .m_uFlags = CVornService::eFLAG_MANAGED | CVornService::eFLAG_ASYNC | CVornService::eFLAG_BUTTON});
}

} // namespace JxTech
