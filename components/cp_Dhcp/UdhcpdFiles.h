#pragma once

#include "cp_Dhcp/CDhcpNetwork.h"
#include "cp_Dhcp/IDhcpProvision.h"

namespace JxTech
{

// What the daemon of one subnet and the unit share. The paths are plain, as the system names them.
struct SUdhcpdFiles
{
    static void MakeFolders();
    static CString GetProgramFolder();

    explicit SUdhcpdFiles(const CString& rstrSubnet);

    const CString m_strPid;
    const CString m_strFifo;
    const CString m_strConfig;
    const CString m_strLeases;
    const CString m_strLeasesCopy; // The only one that outlasts the power.
};

// Whoever is leased an address before the unit has learned the servers that it passes on asks again soon.
inline constexpr uint32_t uPROVISIONAL_LEASE_S = 120;

// What the daemon serves, beside the options and static leases of the settings.
struct SUdhcpdSubnet
{
    CString m_strName;
    CString m_strLink;
    CDhcpNetwork m_network;
    CSocketAddr m_start;
    CSocketAddr m_end;
    bool m_bProvisional; // Its leases are.
};

// Of the daemon's file.
std::string BuildConfig(const SUdhcpdFiles& rstFiles, const SUdhcpdSubnet& rstSubnet, IDhcpProvision& rProvision);

} // namespace JxTech
