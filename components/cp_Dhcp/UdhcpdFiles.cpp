/*
 * Names the files that a subnet's daemon shares with the unit, and composes the text of its
 * configuration. The text follows from the settings and the given subnet in a fixed order, which
 * matters because the subnet server compares it with the former text to decide on a restart. Paths
 * are kept plain and pass through RootedPath when they are written into the text.
 */
#include "cp_Dhcp/UdhcpdFiles.h"

#include "Csb/VornStorage.h"
#include "cp_Dhcp/CDhcpComponent.h"
#include "platform/Root.h"

#include <netinet/ether.h>

#include <algorithm>
#include <cstdlib>

namespace JxTech
{

namespace
{

struct SOptionLine
{
    EDhcpOption m_eOption;
    const char* m_pszKeyword;
};
// The order here is the order of the lines in the file.
constexpr SOptionLine ms_astOPTION_LINES[] = {
    {eDHCP_OPTION_DOMAIN_NAME, "option domain"}, {eDHCP_OPTION_DEFAULT_ROUTER, "option router"},
    {eDHCP_OPTION_DNS_SERVERS, "option dns"},    {eDHCP_OPTION_NTP_SERVERS, "option ntpsrv"},
    {eDHCP_OPTION_NBNS_SERVERS, "option wins"},  {eDHCP_OPTION_LEASE_TIME, "option lease"},
};

// For the subnet "Lan" and the suffix "conf" the file is called "udhcpd.Lan.conf". The name of the
// subnet goes in unchanged, so it must not hold a slash.
CString GetPath(EVornStorageType eType, const CString& rstrSubnet, const char* pszSuffix)
{
    return VornGetRepositoryPath(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS,
                                 CDhcpComponent::ms_szTEXT_KEY, ("udhcpd." + rstrSubnet + '.' + pszSuffix).CStr());
}

// ether_ntoa_r drops leading zeros: 02 11 22 33 44 AA becomes "2:11:22:33:44:aa". The buffer fits
// the longest form with its final zero.
CString WithColons(const CMac& rMac)
{
    ether_addr address{};
    std::ranges::copy(rMac.GetMac(), address.ether_addr_octet);
    char szText[sizeof "00:00:00:00:00:00"];
    return ether_ntoa_r(&address, szText);
}

CVector<CString> GetValues(const SUdhcpdSubnet& rstSubnet, EDhcpOption eOption, IDhcpProvision& rProvision)
{
    const CVector<CString> vecValues = rProvision.GetOptionValues(rstSubnet.m_strName, eOption);
    if (eOption != eDHCP_OPTION_LEASE_TIME || !rstSubnet.m_bProvisional)
    {
        return vecValues;
    }
    // Caps the lease time and never raises it: 86400 becomes 120, while 60 stays 60. The first
    // value is read unchecked, so an enabled lease time must have one.
    const unsigned long uLease = std::strtoul(vecValues[0]->CStr(), nullptr, 10);
    return {CString(std::to_string(std::min<unsigned long>(uLease, uPROVISIONAL_LEASE_S)))};
}

} // namespace

void SUdhcpdFiles::MakeFolders()
{
    // Both kinds are needed, since the copy of the leases is persistent and the other files are
    // volatile.
    for (const EVornStorageType eType : {eSTORAGE_TYPE_VOLATILE, eSTORAGE_TYPE_PERSISTENT})
    {
        VornMakeRepositoryDir(eType, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_COMPONENTS,
                              CDhcpComponent::ms_szTEXT_KEY);
    }
}

CString SUdhcpdFiles::GetProgramFolder()
{
    return VornGetRepositoryPath(eSTORAGE_TYPE_PERSISTENT, eSTORAGE_CLASS_INSTALL, eSTORAGE_ENTITY_COMPONENTS,
                                 CDhcpComponent::ms_szTEXT_KEY);
}

SUdhcpdFiles::SUdhcpdFiles(const CString& rstrSubnet)
    : m_strPid(GetPath(eSTORAGE_TYPE_VOLATILE, rstrSubnet, "pid")),
      m_strFifo(GetPath(eSTORAGE_TYPE_VOLATILE, rstrSubnet, "fifo")),
      m_strConfig(GetPath(eSTORAGE_TYPE_VOLATILE, rstrSubnet, "conf")),
      m_strLeases(GetPath(eSTORAGE_TYPE_VOLATILE, rstrSubnet, "leases")),
      m_strLeasesCopy(GetPath(eSTORAGE_TYPE_PERSISTENT, rstrSubnet, "leases"))
{
}

std::string BuildConfig(const SUdhcpdFiles& rstFiles, const SUdhcpdSubnet& rstSubnet, IDhcpProvision& rProvision)
{
    std::string strText;
    // A line ends at the line break, so a value that held one would start a directive of its own.
    // GetOptionValues promises values without control characters.
    const auto addLine = [&](std::string_view keyword, std::string_view value) {
        strText.append(keyword).append(" ").append(value).append("\n");
    };
    addLine("start", rstSubnet.m_start.GetAddress(false));
    addLine("end", rstSubnet.m_end.GetAddress(false));
    addLine("option subnet", rstSubnet.m_network.GetMask().GetAddress(false));
    addLine("foreground", "yes");
    // To udhcpd this is the number of seconds between two writes of its lease file.
    addLine("auto_time", "10");
    addLine("lease_file", RootedPath(rstFiles.m_strLeases));
    addLine("pidfile", RootedPath(rstFiles.m_strPid));
    addLine("notify_fifo", RootedPath(rstFiles.m_strFifo));
    addLine("interface", rstSubnet.m_strLink);
    addLine("ifaddr", rstSubnet.m_network.GetOwnAddress().GetAddress(false));
    for (const auto& [eOption, pszKeyword] : ms_astOPTION_LINES)
    {
        if (rProvision.IsOptionEnabled(rstSubnet.m_strName, eOption))
        {
            // Several values repeat the keyword, one line each; an enabled option without values
            // leaves no line.
            for (const CString& rstrValue : GetValues(rstSubnet, eOption, rProvision))
            {
                addLine(pszKeyword, rstrValue);
            }
        }
    }
    for (const SDhcpStaticLease& rstLease : rProvision.GetStaticLeases())
    {
        if (rstSubnet.m_network.IsInPool(rstLease.m_address))
        {
            addLine("static_lease", WithColons(rstLease.m_mac) + ' ' + rstLease.m_address.GetAddress(false));
        }
    }
    return strText;
}

} // namespace JxTech
