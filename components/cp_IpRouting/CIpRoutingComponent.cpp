/*
 * Sets up the routing component: the constructor puts the packaged "ip" program in the system's
 * place, switches forwarding off and registers the component under its name. CreateServices then
 * hangs the routing service on it, which does the work on routes. Forwarding stays off until that
 * service, or a change of its setting, turns it on.
 */
#include "cp_IpRouting/CIpRoutingComponent.h"

#include "cp_IpRouting/CIpRoutingService.h"
#include "platform/Root.h"

#include <cstdio>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr char szNAME[] = "CP_IpRouting";
constexpr uint16_t uNFW = 2250;
constexpr uint16_t uNAT = 2275;
constexpr uint16_t uSTART_ORDER = 200; // Before the networks, so that it hears of them all.

// Makes the component's "ip" the system's. Others run it too, so there is one at every moment.
void LinkIpProgram()
{
    const std::string strProgram = RootedPath(VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL,
                                                                    eSTORAGE_ENTITY_COMPONENTS, szNAME, "ip"));
    // Without a program that can be run, /sbin/ip stays as it is.
    if (access(strProgram.c_str(), X_OK) != 0)
    {
        return;
    }
    const std::string strLink = RootedPath("/sbin/ip");
    const std::string strNewLink = strLink + ".new";
    // symlink fails when the name exists, so a leftover from an interrupted run has to go first.
    unlink(strNewLink.c_str());
    if (symlink(strProgram.c_str(), strNewLink.c_str()) == 0)
    {
        // rename replaces the old link in one step; removing it first would leave a gap.
        rename(strNewLink.c_str(), strLink.c_str());
    }
}

} // namespace

CIpRoutingComponent::CIpRoutingComponent()
{
    if (!VornIsRunningInNfs())
    {
        LinkIpProgram();
    }
    CIpRoutingCtrl::DisableIpForwarding();
    Initialize(szNAME, 3501, 100022013);
}

void CIpRoutingComponent::CreateServices()
{
    (new CIpRoutingService)
        ->Initialize({.m_pszTextKey = "IpRouting",
                      .m_uNumKey = 3500,
                      .m_pComponent = this,
                      .m_vecRelatedServices = {uNFW, uNAT},
                      .m_uStartOrder = uSTART_ORDER,
                      .m_uFlags = CVornService::eFLAG_MANAGED | CVornService::eFLAG_PARTIAL_RESET});
}

void CIpRoutingComponent::OnComponentStarting()
{
    const JxResult res =
        VornMakeRepositoryDir(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS, szNAME);
    JX_ASSERT(JxSucceeded(res));
}

} // namespace JxTech
