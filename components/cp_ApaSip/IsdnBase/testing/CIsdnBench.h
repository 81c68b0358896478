#pragma once

#include "IsdnBase/CIsdnInterfaceInfo.h"
#include "IsdnBase/CIsdnTimerMux.h"
#include "IsdnBase/IsdnTrace.h"

#include <sstream>
#include <utility>

namespace JxTech
{

// "02 01 7f"
inline std::vector<uint8_t> FromHex(std::string_view hex)
{
    std::vector<uint8_t> vecOctets;
    std::istringstream text{std::string(hex)};
    for (unsigned uOctet = 0; text >> std::hex >> uOctet;)
    {
        vecOctets.push_back(static_cast<uint8_t>(uOctet));
    }
    return vecOctets;
}

inline std::string ToHex(std::span<const uint8_t> octets)
{
    const std::string strDump = DumpOctets(octets);
    return strDump.substr(0, strDump.size() - 1);
}

inline CIsdnInterfaceInfo MakeLine(bool bNetwork, bool bBus, ESwitchType eSwitchType = eSWITCH_DSS1_BRI)
{
    CIsdnInterfaceInfo info;
    info.m_eIfType = eSwitchType == eSWITCH_DSS1_BRI ? eISDN_IF_TYPE_BRI : eISDN_IF_TYPE_PRI_E1;
    info.m_eEndpointType = bNetwork ? CIsdnInterfaceInfo::eNETWORK_SIDE : CIsdnInterfaceInfo::eUSER_SIDE;
    info.m_eConnectionType = bBus ? CIsdnInterfaceInfo::ePOINT_TO_MULTIPOINT : CIsdnInterfaceInfo::ePOINT_TO_POINT;
    info.m_eLocation = eLOCATION_PUBLIC_LOCAL;
    info.m_eSwitchType = eSwitchType;
    return info;
}

// For the test of one layer: a clock that is moved by hand, and a log of what the layer puts out.
class CIsdnBench
{
public:
    // Both answer what has been logged since they were last called, joined by "; ".
    std::string TakeLog() { return std::exchange(m_strLog, {}); }
    std::string Wait(uint64_t uMs)
    {
        const uint64_t uEndMs = m_uNowMs + uMs;
        for (std::optional<int> nMs; (nMs = m_mux.GetNextTimerEvent()) && m_uNowMs + *nMs <= uEndMs;)
        {
            m_uNowMs += *nMs;
            m_mux.ServeTimerEvent();
        }
        m_uNowMs = uEndMs;
        return TakeLog();
    }

    void Log(const std::string& rstrEntry) { m_strLog += m_strLog.empty() ? rstrEntry : "; " + rstrEntry; }

    CIsdnTimerMux m_mux{[this] { return m_uNowMs; }};

private:
    uint64_t m_uNowMs = 0;
    std::string m_strLog;
};

} // namespace JxTech
