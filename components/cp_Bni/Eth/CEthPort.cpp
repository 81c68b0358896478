#include "Eth/CEthPort.h"

#include "DcmCore/CDriverParser.h"
#include "platform/Device.h"

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr unsigned long uREQUEST_CARRIER = 1;

struct SSpeed
{
    IEthCtrl::ESpeed m_eSpeed;
    const char* m_pszSpeed;
    bool m_bFullDuplex;
    std::string_view m_order; // Forces it.
};
constexpr SSpeed ms_astSPEEDS[] = {
    {IEthCtrl::eSPEED_10_HALF, "10", false, "speed=10\nduplex=half"},
    {IEthCtrl::eSPEED_10_FULL, "10", true, "speed=10\nduplex=full"},
    {IEthCtrl::eSPEED_100_HALF, "100", false, "speed=100\nduplex=half"},
    {IEthCtrl::eSPEED_100_FULL, "100", true, "speed=100\nduplex=full"},
    {IEthCtrl::eSPEED_1000_HALF, "1000", false, "speed=100\nduplex=half"},
    {IEthCtrl::eSPEED_1000_FULL, "1000", true, "speed=100\nduplex=full"},
};

} // namespace

std::optional<bool> CEthPort::HasCarrier() const
{
    const int nDevice = OpenDevice(m_strDevice.CStr(), O_RDONLY);
    if (nDevice < 0)
    {
        return std::nullopt;
    }
    const int nCarrier = ControlDevice(nDevice, uREQUEST_CARRIER);
    close(nDevice);
    return nCarrier < 0 ? std::nullopt : std::optional(nCarrier == 1);
}

IEthCtrl::ESpeed CEthPort::GetState() const
{
    if (!HasCarrier().value_or(false))
    {
        return IEthCtrl::eSPEED_NO_LINK;
    }
    CDriverParser driver(m_strDevice);
    CString strSpeed;
    CString strDuplex;
    driver.GetScalarValue("speed", strSpeed, false);
    driver.GetScalarValue("duplex", strDuplex, true);
    const SSpeed* const pst = std::ranges::find_if(ms_astSPEEDS, [&](const SSpeed& rst) {
        return strSpeed == rst.m_pszSpeed && (strDuplex == "full") == rst.m_bFullDuplex;
    });
    return JX_ASSERT(pst != std::end(ms_astSPEEDS)) ? pst->m_eSpeed : IEthCtrl::eSPEED_UNKNOWN;
}

bool CEthPort::SetSpeed(IEthCtrl::ESpeed eSpeed) const
{
    const int nDevice = OpenDevice(m_strDevice.CStr(), O_WRONLY);
    if (nDevice < 0)
    {
        return false;
    }
    const SSpeed* const pst = std::ranges::find(ms_astSPEEDS, eSpeed, &SSpeed::m_eSpeed);
    const std::string_view order = pst != std::end(ms_astSPEEDS) ? pst->m_order : "autoneg=on";
    const bool bWritten = WriteDevice(nDevice, order.data(), order.size()) >= 0;
    close(nDevice);
    return bWritten;
}

} // namespace JxTech
