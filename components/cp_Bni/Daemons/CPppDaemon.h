#pragma once

#include "Daemons/CNetworkDaemon.h"

namespace JxTech
{

// Runs "pppd" with its PPPoE plug-in for one network interface. All share one set of files: a unit has one connection.
class CPppDaemon final : public CNetworkDaemon
{
public:
    static constexpr char szLINK[] = "ppp0"; // The daemon makes it, and gives it its address.

    enum EAuthentication
    {
        eAUTHENTICATION_PAP,
        eAUTHENTICATION_CHAP
    };

    struct SSettings
    {
        CString m_strNetwork;
        CString m_strLink; // The Ethernet link underneath, and its MTU.
        uint32_t m_uMtu;
        CString m_strServiceName;
        EAuthentication m_eAuthentication;
        CString m_strIdentity;
        CString m_strSecret;
    };

    using CNetworkDaemon::CNetworkDaemon;

    bool StartPppDaemon(const SSettings& rstSettings);
    void StopPppDaemon() { Stop(); } // Nothing happens when there is none.

private:
    static bool WritePppOptionsFile(const SSettings& rstSettings);
    static bool WritePppSecretsFile(const SSettings& rstSettings);
};

} // namespace JxTech
