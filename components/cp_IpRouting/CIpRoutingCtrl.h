#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// What routing changes outside the kernel's main table: policy rules with their tables, by the program "ip", and the
// forwarding switch. Each operation waits for its programs.
class CIpRoutingCtrl
{
public:
    // One side of a route.
    struct SRoute
    {
        CString m_strNetwork; // Empty: it is given in numbers.
        CString m_strAddress; // Perhaps with "/" and the prefix length; empty: any.
        CString m_strLink;
    };

    // The priority is the preference of its rule, and the number of its table.
    struct SAdvancedRoute
    {
        int32_t m_eStatus = 0;
        uint32_t m_uPriority = 0;
        CString m_strSourceAddress; // These three as configured.
        CString m_strSourceLink;
        CString m_strForwardToNetwork;
        SRoute m_source;
        SRoute m_destination;
        CString m_strGateway; // The destination's default router, if it has one.
    };

    static constexpr uint32_t uMAX_PRIORITY = 252; // The tables above are the kernel's own.

    static void FlushIpRouteCache();
    static void EnableIpForwarding() { SetIpForwarding('1'); }
    static void DisableIpForwarding() { SetIpForwarding('0'); }

    static JxResult RunIpRuleCommand(const SAdvancedRoute& rstRoute) { return RunRuleCommand("add", rstRoute); }
    static JxResult RunIpRuleFlushCommand(const SAdvancedRoute& rstRoute) { return RunRuleCommand("del", rstRoute); }
    static JxResult RunIpRouteSubnetCommand(uint32_t uTable, const SRoute& rstNetwork);
    static JxResult RunIpRouteGwCommand(const SAdvancedRoute& rstRoute);
    // All of its table, or the routes to the subnet in which the unit has that address.
    static JxResult RunIpRouteFlushCommand(const SAdvancedRoute& rstRoute, const CString& rstrSource = {});

private:
    static void SetIpForwarding(char cValue);
    static JxResult RunRuleCommand(const char* pszOperation, const SAdvancedRoute& rstRoute);
};

} // namespace JxTech
