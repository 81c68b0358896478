#include "ApaSip/CHardwareInfo.h"

#include "DcmCore/CDriverParser.h"
#include "NlmCore/VornDiagnosticTrace.h"

#include <algorithm>
#include <cstdlib>

namespace JxTech
{

namespace
{

using enum CHardwareInfo::ELineType;
using SLine = CHardwareInfo::SLine;

// The driver file of one line, read once. Its Read functions answer what is wrong, and null when nothing is.
class CLineFile
{
public:
    explicit CLineFile(SLine& rstLine) : m_rstLine(rstLine), m_parser(rstLine.m_strDevice) {}

    std::optional<CString> GetText(const char* pszKey)
    {
        CString strValue;
        return m_parser.GetScalarValue(pszKey, strValue, true) ? std::optional(strValue) : std::nullopt;
    }

    std::vector<CString> GetAll(const char* pszKey, const char* pszSubkey)
    {
        CVector<CString> vecValues;
        m_parser.GetVectorValue(pszKey, pszSubkey, vecValues, true);
        return {vecValues.begin(), vecValues.end()};
    }

    bool ReadType(const CString& rstrType)
    {
        m_rstLine.m_uType = rstrType == "fxs"   ? eLINE_FXS
                            : rstrType == "fxo" ? eLINE_FXO
                            : rstrType == "bri" ? eLINE_BRI
                                                : eLINE_NONE;
        if (rstrType != "pri")
        {
            return m_rstLine.m_uType != eLINE_NONE;
        }
        if (const auto strMode = GetText("line_mode"))
        {
            m_rstLine.m_uType = strMode->View().find("CAS") != std::string_view::npos ? eLINE_PRI_CAS : eLINE_PRI_ISDN;
        }
        return true;
    }

    void ReadBypass()
    {
        const auto strDevice = GetOptionalDevice("bypass");
        m_rstLine.m_bBypassPresent = strDevice.has_value();
        m_rstLine.m_strBypassDevice = strDevice.value_or("");
        // A digital line has nobody who would work its relay later.
        if (strDevice && (m_rstLine.m_uType & eMASK_DIGITAL) != 0)
        {
            CDriverParser(*strDevice).SetScalarValue("state", "off");
        }
    }

    const char* ReadDChannel()
    {
        return m_parser.GetScalarValue("D_channel", m_rstLine.m_strSignalingDevice, true)
                   ? nullptr
                   : "Failed to get the signaling device path";
    }

    const char* ReadDigitalLine()
    {
        const auto strFirst = GetText("timeslot_first");
        if (!strFirst)
        {
            return "Failed to get the first timeslot";
        }
        const auto strCount = GetText("timeslot_count");
        if (!strCount)
        {
            return "Failed to get the timeslot count";
        }
        if (const char* pszError = ReadDChannel())
        {
            return pszError;
        }
        const auto strDChannel = (m_rstLine.m_uType & eMASK_PRI) != 0 ? GetText("D_channel_number") : CString();
        if (!strDChannel)
        {
            return "Failed to get the D-channel number";
        }

        for (uint16_t uTimeslot = ToNumber(*strFirst), uLeft = ToNumber(*strCount); uLeft > 0; ++uTimeslot, --uLeft)
        {
            if (strDChannel->IsEmpty() || uTimeslot != ToNumber(*strDChannel))
            {
                m_rstLine.m_vecChannels.push_back({.m_uTimeslot = uTimeslot});
            }
        }
        return nullptr;
    }

    const char* ReadAnalogLine()
    {
        const std::vector<CString> vecTimeslots = GetAll("dsp", "timeslot");
        if (vecTimeslots.size() != 1)
        {
            return "Failed to get the FXX timeslot";
        }
        m_rstLine.m_vecChannels.push_back({.m_uTimeslot = ToNumber(vecTimeslots.front())});
        m_rstLine.m_strSignalingDevice = GetOptionalDevice("sig").value_or("");

        const std::vector<CString> vecSpi = GetAll("spi", "device");
        if (vecSpi.size() != 1)
        {
            return "Failed to get the spi device";
        }
        m_rstLine.m_strSpiDevice = vecSpi.front();

        const auto strSlicChannel = GetText("slic_channel");
        if (!strSlicChannel && (m_rstLine.m_uType != eLINE_FXO || m_rstLine.m_strSignalingDevice.IsEmpty()))
        {
            return "Failed to get the slic channel";
        }
        m_rstLine.m_uSlicChannel = ToNumber(strSlicChannel.value_or(""));

        return m_parser.GetScalarValue("chipset", m_rstLine.m_strChipset, true) ? nullptr : "Failed to get the chipset";
    }

private:
    static uint16_t ToNumber(const CString& rstrText) { return static_cast<uint16_t>(std::atoi(rstrText.CStr())); }

    std::optional<CString> GetOptionalDevice(const char* pszKey)
    {
        const std::vector<CString> vecDevices = GetAll(pszKey, "device");
        return JX_ASSERT(vecDevices.size() <= 1) && !vecDevices.empty() ? std::optional(vecDevices.front())
                                                                        : std::nullopt;
    }

    SLine& m_rstLine;
    CDriverParser m_parser;
};

void TraceError(const SLine& rstLine, const char* pszError)
{
    VornDiagnosticTrace(ePACKAGE_INITIALIZATION, eTRACE_ERROR, "%s Read device config error: %s\n",
                        rstLine.m_strName.CStr(), pszError);
}

} // namespace

void CHardwareInfo::AddLine(const CString& rstrName, const CString& rstrDevice, const CString& rstrCasSignaling,
                            uint8_t uLocationId)
{
    CMutexLock lock(m_mutex);
    SLine stLine;
    stLine.m_uId = GetNumberOfLines() + 1;
    stLine.m_strName = rstrName;
    stLine.m_strDevice = rstrDevice;
    stLine.m_strCasSignaling = rstrCasSignaling;
    stLine.m_uLocationId = uLocationId;

    if (const CString strError = ReadDeviceConfig(stLine); !strError.IsEmpty())
    {
        TraceError(stLine, strError.CStr());
        return;
    }
    m_vecLines.push_back(std::move(stLine));
}

CString CHardwareInfo::ReadDeviceConfig(SLine& rstLine)
{
    CLineFile file(rstLine);
    const auto strType = file.GetText("type");
    if (!strType)
    {
        return "Failed to get the line type";
    }
    if (!file.ReadType(*strType))
    {
        return "Invalid line type (" + *strType + ") from device";
    }

    std::vector<CString> vecDspDevices = file.GetAll("dsp", "device");
    if (vecDspDevices.empty())
    {
        return "Failed to get the list of DSP";
    }
    const uint16_t uDspGroup = JoinDspGroup(std::move(vecDspDevices));
    file.ReadBypass();

    if (rstLine.m_uType == eLINE_NONE)
    {
        return {};
    }
    if (const char* pszError = (rstLine.m_uType & eMASK_ANALOG) != 0 ? file.ReadAnalogLine() : file.ReadDigitalLine())
    {
        return pszError;
    }

    unsigned uChannelId = GetNumberOfChannels();
    for (SChannel& rstChannel : rstLine.m_vecChannels)
    {
        rstChannel.m_uId = ++uChannelId;
        rstChannel.m_uDspGroup = uDspGroup;
    }
    return {};
}

uint16_t CHardwareInfo::JoinDspGroup(std::vector<CString> vecDspDevices)
{
    for (const SDspGroup& rstGroup : m_vecDspGroups)
    {
        if (std::ranges::count(rstGroup.m_vecDspDevices, vecDspDevices.front()) != 0)
        {
            return static_cast<uint16_t>(rstGroup.m_uId);
        }
    }
    const auto uId = static_cast<uint16_t>(m_vecDspGroups.size());
    m_vecDspGroups.push_back({uId, std::move(vecDspDevices)});
    return uId;
}

void CHardwareInfo::Clear()
{
    CMutexLock lock(m_mutex);
    m_vecLines.clear();
    m_vecDspGroups.clear();
}

void CHardwareInfo::Refresh(uint32_t uTypes)
{
    CMutexLock lock(m_mutex);
    for (SLine& rstLine : m_vecLines)
    {
        const char* pszError = (rstLine.m_uType & uTypes) != 0 ? CLineFile(rstLine).ReadDChannel() : nullptr;
        if (!JX_ASSERT(pszError == nullptr))
        {
            TraceError(rstLine, pszError);
        }
    }
}

const CHardwareInfo::SLine* CHardwareInfo::Find(unsigned uLineId) const
{
    return uLineId >= 1 && uLineId <= m_vecLines.size() ? &m_vecLines[uLineId - 1] : nullptr;
}

bool CHardwareInfo::GetLineNameFromLineId(unsigned uLineId, CString& rstrName) const
{
    CMutexLock lock(m_mutex);
    const SLine* pstLine = Find(uLineId);
    rstrName = pstLine != nullptr ? pstLine->m_strName : CString();
    return pstLine != nullptr;
}

bool CHardwareInfo::GetLineIdFromLineName(const CString& rstrName, unsigned& ruLineId) const
{
    CMutexLock lock(m_mutex);
    const auto it = std::ranges::find(m_vecLines, rstrName, &SLine::m_strName);
    ruLineId = it != m_vecLines.end() ? it->m_uId : 0;
    return ruLineId != 0;
}

bool CHardwareInfo::GetCasSignalingFromLineId(unsigned uLineId, CString& rstrName) const
{
    CMutexLock lock(m_mutex);
    const SLine* pstLine = Find(uLineId);
    rstrName = pstLine != nullptr ? pstLine->m_strCasSignaling : CString();
    return pstLine != nullptr;
}

uint8_t CHardwareInfo::GetLocationIdFromLineId(unsigned uLineId) const
{
    CMutexLock lock(m_mutex);
    const SLine* pstLine = Find(uLineId);
    return pstLine != nullptr ? pstLine->m_uLocationId : 0;
}

unsigned CHardwareInfo::GetLineNbChannels(unsigned uLineId) const
{
    CMutexLock lock(m_mutex);
    const SLine* pstLine = Find(uLineId);
    return pstLine != nullptr ? static_cast<unsigned>(pstLine->m_vecChannels.size()) : 0;
}

CHardwareInfo::SLine CHardwareInfo::GetLine(unsigned uLineId) const
{
    CMutexLock lock(m_mutex);
    const SLine* pstLine = Find(uLineId);
    return JX_ASSERT(pstLine != nullptr) ? *pstLine : SLine();
}

std::vector<unsigned> CHardwareInfo::GetLineChannelIds(unsigned uLineId) const
{
    std::vector<unsigned> vecIds;
    for (const SChannel& rstChannel : GetLineChannels(uLineId))
    {
        vecIds.push_back(rstChannel.m_uId);
    }
    return vecIds;
}

unsigned CHardwareInfo::GetNumberOfChannels() const
{
    CMutexLock lock(m_mutex);
    size_t uChannels = 0;
    for (const SLine& rstLine : m_vecLines)
    {
        uChannels += rstLine.m_vecChannels.size();
    }
    return static_cast<unsigned>(uChannels);
}

unsigned CHardwareInfo::GetNumberOfLines() const
{
    CMutexLock lock(m_mutex);
    return static_cast<unsigned>(m_vecLines.size());
}

template <typename TPredicate>
std::vector<SLine> CHardwareInfo::Select(const TPredicate& isWanted) const
{
    CMutexLock lock(m_mutex);
    std::vector<SLine> vecLines;
    std::ranges::copy_if(m_vecLines, std::back_inserter(vecLines), isWanted);
    return vecLines;
}

std::vector<SLine> CHardwareInfo::GetLinesInfo() const
{
    CMutexLock lock(m_mutex);
    return m_vecLines;
}

std::vector<SLine> CHardwareInfo::GetPotsLinesInfo() const
{
    return Select([](const SLine& rstLine) { return (rstLine.m_uType & eMASK_ANALOG) != 0; });
}

std::vector<SLine> CHardwareInfo::GetIsdnLinesInfo() const
{
    return Select([](const SLine& rstLine) { return (rstLine.m_uType & eMASK_ISDN) != 0; });
}

std::vector<SLine> CHardwareInfo::GetCasLinesInfo() const
{
    return Select([](const SLine& rstLine) { return rstLine.m_uType == eLINE_PRI_CAS; });
}

std::vector<SLine> CHardwareInfo::GetEamLinesInfo() const
{
    return Select(&SLine::IsEam);
}

std::vector<SLine> CHardwareInfo::GetR2LinesInfo() const
{
    return Select(&SLine::IsR2);
}

std::vector<CHardwareInfo::SDspGroup> CHardwareInfo::GetDspGroupInfo() const
{
    CMutexLock lock(m_mutex);
    return m_vecDspGroups;
}

} // namespace JxTech
