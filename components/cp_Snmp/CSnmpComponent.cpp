#include "cp_Snmp/CSnmpComponent.h"

#include "cp_Snmp/CSnmpService.h"

namespace JxTech
{

void CSnmpComponent::CreateServices()
{
    (new CSnmpService)->Initialize({.m_pszTextKey = "Snmp", .m_uNumKey = 900, .m_pComponent = this});
}

} // namespace JxTech
