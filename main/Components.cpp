#include "main/Components.h"

#include "PcmCore/CPcmCore.h"

namespace JxTech
{

namespace
{

struct SComponent
{
    const char* m_pszName;
    uint16_t m_uNumKey;
    uint32_t m_uVersion;
    uint32_t m_uWatchdogMs = CPcmCore::uWATCHDOG_MS;
};

constexpr uint32_t uPATIENT_WATCHDOG_MS = 300000; // It writes to flash, or waits for people.

constexpr SComponent ms_astCOMPONENTS[] = {
    {"CP_Aaa", 1001, 100023029},
    {"CP_NatFw", 2201, 100020019},
    {"CP_IpRouting", 3501, 100022013},
    {"CP_Nlm", 1101, 100020023},
    {"CP_Ntc", 3701, 100020006},
    {"CP_Bni", 201, 100023083},
    {"CP_Dhcp", 1901, 100022020},
    {"CP_Cert", 2301, 100023032},
    {"CP_Cdr", 4201, 100020008},
    {"CP_LQos", 2501, 100020016},
    {"CP_Fpu", 1301, 100023067, uPATIENT_WATCHDOG_MS},
    {"CP_Hoc", 701, 100023052},
    {"CP_Cli", 2701, 100022033, uPATIENT_WATCHDOG_MS},
    {"CP_Conf", 801, 100023076},
    {"CP_Snmp", 901, 100023054},
    {"CP_Web", 1201, 100023051},
    {"CP_IpSync", 3801, 100023012},
    {"CP_ApaSip", 1401, 200023212},
    {"CP_Cwmp", 3901, 100023018},
};

// A component that has no services of its own.
class CPlainComponent final : public CVornComponent
{
public:
    explicit CPlainComponent(const SComponent& rst) { Initialize(rst.m_pszName, rst.m_uNumKey, rst.m_uVersion); }
};

} // namespace

void RegisterComponents(CPcmCore& rCore)
{
    for (const SComponent& rst : ms_astCOMPONENTS)
    {
        rCore.RegisterComponent(new CPlainComponent(rst), true, rst.m_uWatchdogMs);
    }
}

} // namespace JxTech
