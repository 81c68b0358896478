#include "hwc_MbPlk/CMbPlk.h"

#include "Config/Validators.h"

#include <algorithm>

namespace JxTech
{

namespace
{

struct SFlavors
{
    uint32_t m_uFirst;
    uint32_t m_uLast;
    bool m_bBriPorts; // Otherwise it has analog lines.
    bool m_bPortsConfiguration;
};
constexpr SFlavors ms_astFLAVORS[] = {
    {1, 8, true, false},
    {9, 9, false, false},
    {10, 10, false, true},
    {11, 16, true, true},
};

struct SLed
{
    std::string_view m_name;
    const char* m_pszLabel;
    uint32_t m_uType;
    uint16_t m_uControl;
};
constexpr SLed ms_astLEDS[] = {
    {"power", "POWER", 3, 124},
    {"inuse", "IN USE", 1, 109},
    {"eth1", "ETH1", 5, 116},
    {"ready", "READY", 7, 101},
    {"eth2", "ETH2", 5, 94},
    {"link1", "BRI 1", 2, 567},
    {"link2", "BRI 2", 2, 545},
    {"link3", "BRI 3", 2, 523},
    {"link4", "BRI 4", 2, 500},
};

struct SPort
{
    std::string_view m_name;
    const char* m_pszLabel;
};
constexpr SPort ms_astPORTS[] = {
    {"bri0", "Bri1"},
    {"bri1", "Bri2"},
    {"bri2", "Bri3"},
    {"bri3", "Bri4"},
    {"fxx0", "Port1"},
    {"fxx1", "Port2"},
    {"fxx2", "Port3"},
    {"fxx3", "Port4"},
    {"network", "ETH1"},
    {"computer", "ETH2"},
};

// Hands out one fact of the row with this name, or an empty one.
template <class TRow, size_t uROWS, typename TField, typename TValue>
bool Find(const TRow (&rastRows)[uROWS], std::string_view name, TField TRow::* pField, TValue& rValue)
{
    const TRow* const pRow = std::ranges::find(rastRows, name, &TRow::m_name);
    const bool bFound = pRow != std::end(rastRows);
    rValue = bFound ? TValue(pRow->*pField) : TValue();
    return bFound;
}

} // namespace

IHardwareDatabase* CMbPlk::SelectFlavor(uint32_t uFlavor)
{
    if (m_pProvision == nullptr)
    {
        const SFlavors* const pFlavors = std::ranges::find_if(
            ms_astFLAVORS, [uFlavor](const SFlavors& rst) { return rst.m_uFirst <= uFlavor && uFlavor <= rst.m_uLast; });
        const bool bKnown = JX_ASSERT(pFlavors != std::end(ms_astFLAVORS));
        IMbPlkBriPorts* const pBriPorts = bKnown && pFlavors->m_bBriPorts ? this : nullptr;

        m_pProvision = std::make_unique<CMbPlkProvisionSupplier>(pBriPorts, bKnown && pFlavors->m_bPortsConfiguration);
        m_pProvision->Initialize(this);
        JX_ASSERT(JxSucceeded(RegisterConfig()));
        JX_ASSERT(StartConfig());
    }
    return this;
}

void CMbPlk::ReleaseFlavor()
{
    if (m_pProvision != nullptr)
    {
        StopConfig();
        UnregisterConfig();
        m_pProvision.reset();
    }
}

bool CMbPlk::GetProductName(uint32_t uFlavor, CString& rstrName)
{
    rstrName.EraseAll();
    return m_pProvision != nullptr
           && ExtractKeyValueFromString(m_pProvision->GetProductNames(), CString(std::to_string(uFlavor)), rstrName);
}

bool CMbPlk::GetLedLabel(const CString& rstrLed, CString& rstrLabel)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_pszLabel, rstrLabel);
}

bool CMbPlk::GetLedType(const CString& rstrLed, uint32_t& ruType)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_uType, ruType);
}

bool CMbPlk::GetLedControl(const CString& rstrLed, uint16_t& ruControl)
{
    return Find(ms_astLEDS, rstrLed, &SLed::m_uControl, ruControl);
}

bool CMbPlk::GetPortLabel(const CString& rstrPort, CString& rstrLabel)
{
    return Find(ms_astPORTS, rstrPort, &SPort::m_pszLabel, rstrLabel);
}

// The board has no ports for other boards: it is its own port 0, and the place of that has no name.
bool CMbPlk::GetPortLocation(uint32_t uPort, CString& rstrLocation)
{
    rstrLocation.EraseAll();
    return uPort == 0;
}

bool CMbPlk::GetLedPortIndex(const CString&, uint8_t& ruPort)
{
    ruPort = 0;
    return true;
}

bool CMbPlk::GetLedOffset(uint32_t uPort, uint16_t& ruOffset)
{
    ruOffset = 0;
    return uPort == 0;
}

// Nothing drives the BRI ports yet: they refuse every setting.
bool CMbPlk::SetClockReference(const CString&)
{
    return false;
}

CString CMbPlk::GetClockReference()
{
    return "none";
}

bool CMbPlk::SetPowerFeedingEnable(const CString&, bool)
{
    return false;
}

CString CMbPlk::GetPowerFeedingState(const CString&)
{
    return "none";
}

} // namespace JxTech
