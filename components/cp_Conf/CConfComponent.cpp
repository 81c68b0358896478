#include "cp_Conf/CConfComponent.h"

#include "ConfScripts/CScriptJob.h"

namespace JxTech
{

void CConfComponent::CreateServices()
{
    auto* const pConf = new CConfService(m_uFeatures);
    pConf->AddJob<CScriptJob>();
    pConf->Initialize(this);
}

} // namespace JxTech
