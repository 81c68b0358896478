/*
 * Creates the components of the gateway and registers them with the core, each with the time that
 * its watchdog allows. A local table holds the pairs, and one loop hands them over from top to
 * bottom. Components without a class of their own are made from a name, a number and a version.
 */
#include "main/Components.h"

#include "Component/CApaSipComponent.h"
#include "PcmCore/CPcmCore.h"
#include "cp_Aaa/CAaaComponent.h"
#include "cp_Bni/CBniComponent.h"
#include "cp_Cdr/CCdrComponent.h"
#include "cp_Cert/CCertComponent.h"
#include "cp_Conf/CConfComponent.h"
#include "cp_Cwmp/CCwmpComponent.h"
#include "cp_Dhcp/CDhcpComponent.h"
#include "cp_Fpu/CFpuComponent.h"
#include "cp_Hoc/CHocComponent.h"
#include "cp_IpRouting/CIpRoutingComponent.h"
#include "cp_IpSync/CIpSyncComponent.h"
#include "cp_LQos/CLQosComponent.h"
#include "cp_NatFw/CNatFwComponent.h"
#include "cp_Nlm/CNlmComponent.h"
#include "cp_Ntc/CNtcComponent.h"
#include "cp_Snmp/CSnmpComponent.h"

namespace JxTech
{

namespace
{

// 300000 ms are five minutes.
constexpr uint32_t uPATIENT_WATCHDOG_MS = 300000; // It writes to flash, or waits for people.

// A component that has no services.
class CPlainComponent final : public CVornComponent
{
public:
    CPlainComponent(const char* pszName, uint16_t uNumKey, uint32_t uVersion)
    {
        Initialize(pszName, uNumKey, uVersion);
    }
};

} // namespace

void RegisterComponents(CPcmCore& rCore)
{
    struct SComponent
    {
        CVornComponent* m_pComponent;
        // A row that names only its component takes this default: CAaaComponent gets uWATCHDOG_MS,
        // CFpuComponent its own 300000.
        uint32_t m_uWatchdogMs = CPcmCore::uWATCHDOG_MS;
    };
    // The order of the rows is the order of registration, so moving a row changes when its
    // component starts. The pointers go to the core, and nothing here deletes them.
    const SComponent astComponents[] = {
        {new CAaaComponent},
        {new CNatFwComponent},
        {new CIpRoutingComponent},
        {new CNlmComponent},
        {new CNtcComponent},
        {new CBniComponent},
        {new CDhcpComponent},
        {new CCertComponent},
        {new CCdrComponent},
        {new CLQosComponent},
        {new CFpuComponent, uPATIENT_WATCHDOG_MS},
        {new CHocComponent},
        {new CPlainComponent("CP_Cli", 2701, 100022033), uPATIENT_WATCHDOG_MS},
        {new CConfComponent},
        {new CSnmpComponent},
        {new CPlainComponent("CP_Web", 1201, 100023051)},
        {new CIpSyncComponent},
        {new CApaSipComponent},
        {new CCwmpComponent},
    };
    for (const SComponent& rst : astComponents)
    {
        JX_ASSERT(rCore.RegisterComponent(rst.m_pComponent, true, rst.m_uWatchdogMs));
    }
}

} // namespace JxTech
