#include "IsdnDevice/CIsdnManager.h"

#include "DcmCore/BoardDevices.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr char szLINE_MODE[] = "line_mode"; // "E1 HDB3 CRC4 CAS"
constexpr char szACTIVATION[] = "activation";

const char* OnOff(bool bOn)
{
    return bOn ? "on" : "off";
}

bool Contains(const CString& rstrText, std::string_view part)
{
    return rstrText.View().find(part) != std::string_view::npos;
}

const char* LineTypeOf(const CString& rstrLineMode)
{
    return Contains(rstrLineMode, "E1") ? "E1" : "T1";
}

bool ReadClockReference(const IIsdnDevicesCtrl::SInfo* pstPort, CString& rstrReference)
{
    if (pstPort == nullptr)
    {
        return false;
    }
    CDriverParser board(pstPort->m_strInstanceDevice);
    return board.GetScalarValue("clock_reference_used", rstrReference, false) ||
           board.GetScalarValue("clock_reference", rstrReference, true);
}

} // namespace

void CIsdnManager::OnComponentAdded(const CVornHwComponent::SInstance& rstBoard, bool bIsdnSignaling)
{
    CDriverParser board(rstBoard.m_strDeviceFile);
    const auto addPort = [&](const SBoardDevice& rstPort, const char* pszSignaling, const char* pszLineType) {
        m_vecInfo.Append({GetPortDisplayName(GetCore(), rstBoard, rstPort.m_strName),
                          rstPort.m_strName,
                          rstPort.m_strDevice,
                          rstBoard.m_strLocation,
                          rstBoard.m_uPortIndex,
                          rstBoard.m_strDeviceFile,
                          pszSignaling,
                          {},
                          pszLineType});
    };
    for (const SBoardDevice& rstPort : ReadBoardDevices(board, "pri"))
    {
        CString strLineMode;
        const bool bKnown = CDriverParser(rstPort.m_strDevice).GetScalarValue(szLINE_MODE, strLineMode, false);
        addPort(rstPort, bIsdnSignaling ? "ISDN" : "CAS", bKnown ? LineTypeOf(strLineMode) : "");
    }
    for (const SBoardDevice& rstPort : ReadBoardDevices(board, "bri"))
    {
        addPort(rstPort, "ISDN", "");
    }
}

void CIsdnManager::OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard)
{
    EraseDevicesOf(rstBoard, m_vecInfo);
}

void CIsdnManager::GetPorts(const char* pszSignaling, CVector<SInfo>& rvecPorts) const
{
    rvecPorts.EraseAll();
    for (const SInfo& rstPort : m_vecInfo)
    {
        if (rstPort.m_strSignaling == pszSignaling)
        {
            rvecPorts.Append(rstPort);
        }
    }
}

uint32_t CIsdnManager::CountPorts(const char* pszSignaling) const
{
    return std::ranges::count(m_vecInfo, pszSignaling, &SInfo::m_strSignaling);
}

void CIsdnManager::GetMaxChannelsS(uint32_t& ruCount)
{
    IMainboardDatabase* const pMainboardHwDb = GetCore().GetMainboardHwDb();
    ruCount = JX_ASSERT(pMainboardHwDb != nullptr) ? pMainboardHwDb->GetIsdnControlValue() : 0;
}

bool CIsdnManager::GetClockReferenceS(uint8_t uPortIndex, CString& rstrReference)
{
    return ReadClockReference(FindPort(&SInfo::m_uPortIndex, uPortIndex), rstrReference);
}

bool CIsdnManager::GetClockReference(const CString& rstrLocation, CString& rstrReference) const
{
    return ReadClockReference(FindPort(&SInfo::m_strLocation, rstrLocation), rstrReference);
}

bool CIsdnManager::SetClockReference(const CString& rstrLocation, const CString& rstrReference)
{
    const SInfo* const pstPort = FindPort(&SInfo::m_strLocation, rstrLocation);
    const bool bIsPort = std::ranges::any_of(m_vecInfo, [&](const SInfo& rst) {
        return rst.m_strLocation == rstrLocation && rst.m_strDriverName == rstrReference;
    });
    return pstPort != nullptr && (bIsPort || rstrReference == szCLOCK_REFERENCE_NONE || rstrReference == "other") &&
           CDriverParser(pstPort->m_strInstanceDevice).SetScalarValue("clock_reference", rstrReference.CStr());
}

bool CIsdnManager::SetPowerFeedingEnable(const CString& rstrPort, bool bEnable)
{
    return Write(rstrPort, "power_feeding", bEnable ? szPOWER_FEEDING_ENABLE : szPOWER_FEEDING_DISABLE);
}

bool CIsdnManager::GetPowerFeedingState(const CString& rstrPort, CString& rstrState) const
{
    return Read(rstrPort, "power_feeding_state", rstrState);
}

bool CIsdnManager::SetActivationState(const CString& rstrLocation, const CString& rstrPort, bool bActivate)
{
    return Write(GetDisplayName(rstrLocation, rstrPort), szACTIVATION, OnOff(bActivate));
}

bool CIsdnManager::GetActivationState(const CString& rstrLocation, const CString& rstrPort, bool& rbActivated) const
{
    CString strState;
    const bool bKnown = Read(GetDisplayName(rstrLocation, rstrPort), szACTIVATION, strState);
    rbActivated = strState == OnOff(true);
    return bKnown;
}

bool CIsdnManager::GetPortSignaling(const CString& rstrLocation, const CString& rstrPort, CString& rstrSignaling) const
{
    CString strLineMode;
    const bool bKnown = Read(GetDisplayName(rstrLocation, rstrPort), szLINE_MODE, strLineMode);
    if (bKnown)
    {
        rstrSignaling = Contains(strLineMode, "CAS") ? "CAS" : "ISDN";
    }
    return bKnown;
}

bool CIsdnManager::GetPriLineType(const CString& rstrLocation, const CString& rstrPort, CString& rstrLineType) const
{
    CString strLineMode;
    const bool bKnown = Read(GetDisplayName(rstrLocation, rstrPort), szLINE_MODE, strLineMode);
    if (bKnown)
    {
        rstrLineType = LineTypeOf(strLineMode);
    }
    return bKnown;
}

bool CIsdnManager::SetLineMode(const CString& rstrLocation, const CString& rstrPort, const CString& rstrLineType,
                               const CString& rstrSignaling)
{
    const CString strLineMode = rstrLineType + " HDB3 CRC4" + (rstrSignaling == "CAS" ? " CAS" : "");
    return SetActivationState(rstrLocation, rstrPort, false) &&
           Write(GetDisplayName(rstrLocation, rstrPort), szLINE_MODE, strLineMode.CStr());
}

bool CIsdnManager::SetDChannelNumber(const CString& rstrLocation, const CString& rstrPort, const CString& rstrNumber)
{
    return Write(GetDisplayName(rstrLocation, rstrPort), "D_channel_number", rstrNumber.CStr());
}

bool CIsdnManager::SetCasInitValue(const CString& rstrLocation, const CString& rstrPort, const CString& rstrValue)
{
    return Write(GetDisplayName(rstrLocation, rstrPort), "cas_init_value", rstrValue.CStr());
}

bool CIsdnManager::SetCasSignaling(const CString& rstrLocation, const CString& rstrVariant)
{
    SInfo* const pstPort = std::ranges::find(m_vecInfo, rstrLocation, &SInfo::m_strLocation);
    if (pstPort == m_vecInfo.end())
    {
        return false;
    }
    pstPort->m_strCasSignaling = rstrVariant;
    return true;
}

bool CIsdnManager::GetCasSignaling(const CString& rstrLocation, CString& rstrVariant) const
{
    const SInfo* const pstPort = FindPort(&SInfo::m_strLocation, rstrLocation);
    if (!JX_ASSERT(pstPort != nullptr))
    {
        return false;
    }
    rstrVariant = pstPort->m_strCasSignaling;
    return true;
}

uint8_t CIsdnManager::GetPortIndex(const CString& rstrLocation) const
{
    const SInfo* const pstPort = FindPort(&SInfo::m_strLocation, rstrLocation);
    return JX_ASSERT(pstPort != nullptr) ? pstPort->m_uPortIndex : UINT8_MAX;
}

template <typename TValue>
const IIsdnDevicesCtrl::SInfo* CIsdnManager::FindPort(TValue SInfo::*pField, const TValue& rValue) const
{
    const SInfo* const pstPort = std::ranges::find(m_vecInfo, rValue, pField);
    return pstPort == m_vecInfo.end() ? nullptr : pstPort;
}

bool CIsdnManager::Write(const CString& rstrName, const char* pszKey, const char* pszValue) const
{
    const SInfo* const pstPort = FindPort(&SInfo::m_strName, rstrName);
    return pstPort != nullptr && CDriverParser(pstPort->m_strDevice).SetScalarValue(pszKey, pszValue);
}

bool CIsdnManager::Read(const CString& rstrName, const char* pszKey, CString& rstrValue) const
{
    const SInfo* const pstPort = FindPort(&SInfo::m_strName, rstrName);
    return pstPort != nullptr && CDriverParser(pstPort->m_strDevice).GetScalarValue(pszKey, rstrValue, false);
}

} // namespace JxTech
