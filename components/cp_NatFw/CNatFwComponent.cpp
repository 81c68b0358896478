/*
 * Creates the packet filter services and the directory they need. They share one controller,
 * because its chains and kernel modules serve them all and go only when the last feature is
 * disabled.
 */
#include "cp_NatFw/CNatFwComponent.h"

#include "EthDevice/CountEthLinks.h"
#include "cp_NatFw/CFilterService.h"

namespace JxTech
{

namespace
{

constexpr uint16_t uSTART_ORDER = 200; // Before the networks: the first packet meets the rules.

} // namespace

void CNatFwComponent::CreateServices()
{
    const auto create = [this](CVornService* pService, const char* pszTextKey, uint16_t uNumKey) {
        pService->Initialize({.m_pszTextKey = pszTextKey,
                              .m_uNumKey = uNumKey,
                              .m_pComponent = this,
                              .m_uStartOrder = uSTART_ORDER,
                              .m_uFlags = CVornService::eFLAG_MANAGED | CVornService::eFLAG_PARTIAL_RESET});
    };
    create(new CLfwService(m_natFwCtrl), "Lfw", 2200);
    // With a single link there is nothing to forward between, so only the local firewall is
    // created.
    if (CountEthLinks() > 1)
    {
        create(new CNfwService(m_natFwCtrl), "Nfw", 2250);
        create(new CNatService(m_natFwCtrl), "Nat", 2275);
    }
}

void CNatFwComponent::OnComponentStarting()
{
    // The chain listings for the status tables are written here. The storage is volatile, so the
    // directory is made at each start.
    const JxResult res =
        VornMakeRepositoryDir(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, szNAME);
    JX_ASSERT(JxSucceeded(res));
}

} // namespace JxTech
