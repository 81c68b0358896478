#include "cp_Nlm/CNlmComponent.h"

#include "cp_Nlm/CNlmService.h"

namespace JxTech
{

void CNlmComponent::CreateServices()
{
    (new CNlmService)
        ->Initialize({.m_pszTextKey = CNlmService::szTEXT_KEY,
                      .m_uNumKey = CNlmService::uNUM_KEY,
                      .m_pComponent = this,
                      .m_uStartOrder = CNlmService::uSTART_ORDER});
}

} // namespace JxTech
