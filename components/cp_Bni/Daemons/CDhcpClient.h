#pragma once

#include "Daemons/CNetworkDaemon.h"

namespace JxTech
{

// Runs "dhclient" for one network interface.
class CDhcpClient final : public CNetworkDaemon
{
public:
    enum EIdentifier
    {
        eIDENTIFIER_DISABLED,
        eIDENTIFIER_MAC_ASCII,
        eIDENTIFIER_MAC_BINARY
    };

    struct SSettings
    {
        CString m_strNetwork;
        CString m_strLink;
        bool m_bIpv6 = false;

        // IPv6: what the routers have said to ask for.
        bool m_bRaManaged = false;
        bool m_bRaOtherConfig = false;

        // IPv4
        EIdentifier m_eIdentifier = eIDENTIFIER_DISABLED;
        CString m_strMacAddress = {};
        CString m_strVendorClass = {};
        CString m_strHostName = {};
        bool m_bClasslessRoutes = false;
        uint32_t m_uMtu = 0;
    };

    using CNetworkDaemon::CNetworkDaemon;

    // Takes over a client that a killed process has left.
    bool StartDhcpClient(const SSettings& rstSettings);
    void StopDhcpClient();

    // Nothing happens without a client.
    void RestartDhcpClient();
    void DeclineDhcpLease();
    void ReleaseDhcpLease(); // Returns when the lease is given back, after 2 s at the latest.

    static CString BuildConfigFile(const SSettings& rstSettings);

private:
    CString GetPath(const CString& rstrName, const char* pszExtension = "") const; // Of this link and family.
    CString GetPidPath() const { return GetPath("dhclient_" + m_stSettings.m_strNetwork, ".pid"); }
    CString GetLeasePath() const { return GetPath("dhclient", ".leases"); }
    CString GetMarkerPath() const { return GetPath("daemons_bni_ev_deconfig"); }

    SSettings m_stSettings; // Of the last start.
};

} // namespace JxTech
