/*
 * Creates the certificate service as one of the system class, with the keys and start order that
 * the service itself defines.
 */
#include "cp_Cert/CCertComponent.h"

#include "cp_Cert/CCertService.h"

namespace JxTech
{

void CCertComponent::CreateServices()
{
    (new CCertService)
        ->Initialize({.m_pszTextKey = CCertService::szTEXT_KEY,
                      .m_uNumKey = CCertService::uNUM_KEY,
                      .m_pComponent = this,
                      .m_uStartOrder = CCertService::uSTART_ORDER,
                      .m_eClass = IScmCtrl::eCLASS_SYSTEM});
}

} // namespace JxTech
