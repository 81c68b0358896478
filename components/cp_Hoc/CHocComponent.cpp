#include "cp_Hoc/CHocComponent.h"

#include "cp_Hoc/CHocService.h"

namespace JxTech
{

void CHocComponent::CreateServices()
{
    (new CHocService(m_resolver))->Initialize(this);
}

} // namespace JxTech
