#include "cp_Aaa/CAaaComponent.h"

#include "cp_Aaa/CAaaService.h"

namespace JxTech
{

void CAaaComponent::CreateServices()
{
    (new CAaaService)
        ->Initialize({.m_pszTextKey = CAaaService::szTEXT_KEY,
                      .m_uNumKey = CAaaService::uNUM_KEY,
                      .m_pComponent = this,
                      .m_eClass = IScmCtrl::eCLASS_SYSTEM,
                      .m_uFlags = CVornService::eFLAG_MANAGED | CVornService::eFLAG_PARTIAL_RESET});
}

} // namespace JxTech
