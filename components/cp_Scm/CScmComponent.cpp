#include "cp_Scm/CScmComponent.h"

namespace JxTech
{

void CScmComponent::CreateServices()
{
    // The services look for it.
    m_manager.Publish(*GetThread());
}

void CScmComponent::OnComponentStopped()
{
    m_manager.Withdraw();
}

} // namespace JxTech
