/*
 * Builds command lines for the program "ip" and runs them, and writes the kernel's forwarding
 * switch through /proc. The rule and route operations go through ExecuteRoute, which repeats a
 * failing command. A policy route's priority goes into its rule as well as its route commands, so
 * that all of them meet in the same table.
 */
#include "cp_IpRouting/CIpRoutingCtrl.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Config/Validators.h"
#include "Csb/CSynchronousCommand.h"
#include "Kernel/CFile.h"
#include "NetLink/CNetworkUtils.h"

#include <string>

namespace JxTech
{

namespace
{

constexpr char szIP[] = "ip";
constexpr unsigned uMAX_RUNS = 4;

CString ToText(uint32_t uNumber)
{
    return CString(std::to_string(uNumber));
}

// Behind the arguments stand the pairs of a keyword and its value, but those whose value is empty.
JxResult ExecuteRoute(CVector<CString> vecArguments, std::initializer_list<std::pair<const char*, CString>> options)
{
    // An empty value takes its keyword with it, since "ip" would reject a keyword with nothing
    // behind it. Flushing table 5 without a source thus becomes "ip route flush table 5".
    for (const auto& [pszKeyword, rstrValue] : options)
    {
        if (!rstrValue.IsEmpty())
        {
            vecArguments.Append(pszKeyword);
            vecArguments.Append(rstrValue);
        }
    }
    // The runs follow each other without a pause. A success ends the loop; the fourth failure is
    // traced and returned.
    for (unsigned uRun = 1;; ++uRun)
    {
        CSynchronousCommand command(szIP, vecArguments);
        if (command.Succeeds())
        {
            return resS_OK;
        }
        if (uRun == uMAX_RUNS)
        {
            JxTrace2(nullptr, g_stAllTracesNode, "CIpRoutingCtrl::ExecuteRoute Failed to execute : %s",
                     command.GetCommandLine().CStr());
            return resFE_FAIL;
        }
    }
}

} // namespace

void CIpRoutingCtrl::FlushIpRouteCache()
{
    CSynchronousCommand(szIP, {"route", "flush", "cache"}).Execute();
}

void CIpRoutingCtrl::SetIpForwarding(char cValue)
{
    CFile file;
    if (JxSucceeded(file.Open("/proc/sys/net/ipv4/ip_forward", CFile::eWRITE_ONLY, 0644)))
    {
        file.Write(&cValue, 1);
    }
}

JxResult CIpRoutingCtrl::RunRuleCommand(const char* pszOperation, const SAdvancedRoute& rstRoute)
{
    return ExecuteRoute({"rule", pszOperation}, {{"dev", rstRoute.m_strSourceLink},
                                                 {"from", rstRoute.m_source.m_strAddress},
                                                 {"pref", ToText(rstRoute.m_uPriority)},
                                                 {"table", ToText(rstRoute.m_uPriority)}});
}

JxResult CIpRoutingCtrl::RunIpRouteSubnetCommand(uint32_t uTable, const SRoute& rstNetwork)
{
    CSocketAddr address;
    CSocketAddr subnet;
    uint8_t uPrefixLength = 0;
    ExtractIpAddrMask(rstNetwork.m_strAddress, address, uPrefixLength);
    CNetworkUtils::GetNetworkAddress(address, uPrefixLength, subnet);
    return ExecuteRoute({"route", "replace", subnet.GetAddress(false) + '/' + ToText(uPrefixLength)},
                        {{"src", address.IsValidAddress() ? address.GetAddress(false) : CString()},
                         {"dev", rstNetwork.m_strLink},
                         {"table", ToText(uTable)}});
}

JxResult CIpRoutingCtrl::RunIpRouteGwCommand(const SAdvancedRoute& rstRoute)
{
    return ExecuteRoute({"route", "add", "default"},
                        {{"via", rstRoute.m_strGateway}, {"table", ToText(rstRoute.m_uPriority)}});
}

JxResult CIpRoutingCtrl::RunIpRouteFlushCommand(const SAdvancedRoute& rstRoute, const CString& rstrSource)
{
    return ExecuteRoute({"route", "flush"}, {{"table", ToText(rstRoute.m_uPriority)}, {"src", rstrSource}});
}

} // namespace JxTech
