/*
 * Creates the LQos service and hands it this component as its owner.
 */
#include "cp_LQos/CLQosComponent.h"

#include "cp_LQos/CLQosService.h"

namespace JxTech
{

void CLQosComponent::CreateServices()
{
    (new CLQosService)->Initialize(this);
}

} // namespace JxTech
