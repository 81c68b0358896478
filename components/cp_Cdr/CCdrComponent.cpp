/*
 * Creates the component's one service, managed and asynchronous, and relates it to service 1400,
 * whose start then reaches OnRelatedServiceStart().
 */
#include "cp_Cdr/CCdrComponent.h"

#include "cp_Cdr/CCdrService.h"

namespace JxTech
{

void CCdrComponent::CreateServices()
{
    constexpr uint16_t uSIP_EP = 1400;
    (new CCdrService)
        ->Initialize({.m_pszTextKey = "Cdr",
                      .m_uNumKey = 4200,
                      .m_pComponent = this,
                      .m_vecRelatedServices = {uSIP_EP},
                      .m_uFlags = CVornService::eFLAG_MANAGED | CVornService::eFLAG_ASYNC});
}

} // namespace JxTech
