#include "cp_Nlm/CNlmService.h"

#include "cp_Nlm/CNlmProvisionSupplier.h"

namespace JxTech
{

CNlmService::CNlmService() = default;

CNlmService::~CNlmService() = default;

void CNlmService::OnServiceStarting()
{
    m_pSupplier = std::make_unique<CNlmProvisionSupplier>();
    m_pSupplier->Initialize(this);
}

void CNlmService::OnServiceStopped()
{
    m_pSupplier.reset();
}

} // namespace JxTech
