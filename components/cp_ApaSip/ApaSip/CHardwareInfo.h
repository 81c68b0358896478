#pragma once

#include "Cap/CSingleton.h"
#include "Cap/CString.h"

#include <vector>

namespace JxTech
{

// The unit's telephony lines with their channels and DSPs, as their driver files tell them:
// CHardwareInfo::Instance()->GetPotsLinesInfo().
//
// Any thread may ask, and gets copies. Lists are in the order in which the lines were added.
class CHardwareInfo : public CSingleton<CHardwareInfo>
{
public:
    enum ELineType : uint32_t
    {
        eLINE_NONE = 0, // A PRI port whose driver does not tell its mode.
        eLINE_FXO = 1,
        eLINE_FXS = 2,
        eLINE_BRI = 4,
        eLINE_PRI_ISDN = 8,
        eLINE_PRI_CAS = 16,

        eMASK_ANALOG = eLINE_FXO | eLINE_FXS,
        eMASK_ISDN = eLINE_BRI | eLINE_PRI_ISDN,
        eMASK_PRI = eLINE_PRI_ISDN | eLINE_PRI_CAS,
        eMASK_DIGITAL = eLINE_BRI | eMASK_PRI
    };

    struct SChannel
    {
        uint32_t m_uId = 0; // From 1, over all lines.
        uint16_t m_uDspGroup = 0;
        uint16_t m_uTimeslot = 0;
    };

    struct SLine
    {
        uint32_t m_uId = 0;  // From 1.
        CString m_strName;   // "Port1"
        CString m_strDevice; // Its driver file.
        uint32_t m_uType = eLINE_NONE;
        CString m_strSpiDevice; // These three of an analog line.
        uint16_t m_uSlicChannel = 0;
        CString m_strChipset;
        bool m_bBypassPresent = false;
        CString m_strBypassDevice;
        std::vector<SChannel> m_vecChannels; // In the order of their timeslots.
        CString m_strSignalingDevice;        // The D channel; an analog line may have none.
        CString m_strCasSignaling;
        uint8_t m_uLocationId = 0;

        bool IsR2() const { return IsCas("R2"); }
        bool IsEam() const { return IsCas("EAM"); }
        bool IsCas(std::string_view variant) const
        {
            return m_uType == eLINE_PRI_CAS && m_strCasSignaling.View().find(variant) != variant.npos;
        }
    };

    struct SDspGroup
    {
        uint32_t m_uId = 0; // From 0.
        std::vector<CString> m_vecDspDevices;
    };

    // A line whose driver file is incomplete is traced and left out.
    void AddLine(const CString& rstrName, const CString& rstrDevice, const CString& rstrCasSignaling,
                 uint8_t uLocationId);
    void Clear(); // All numbers begin anew.
    // Read the signalling devices again, after the ports have been set up differently.
    void RefreshIsdnLineInfo() { Refresh(eMASK_ISDN); }
    void RefreshCasLineInfo() { Refresh(eLINE_PRI_CAS); }

    // For an unknown line: false, and empty or 0.
    bool GetLineNameFromLineId(unsigned uLineId, CString& rstrName) const;
    bool GetLineIdFromLineName(const CString& rstrName, unsigned& ruLineId) const;
    bool GetCasSignalingFromLineId(unsigned uLineId, CString& rstrName) const;
    uint8_t GetLocationIdFromLineId(unsigned uLineId) const;
    unsigned GetLineNbChannels(unsigned uLineId) const;

    // Here an unknown line also fails an assertion.
    SLine GetLine(unsigned uLineId) const;
    uint32_t GetLineType(unsigned uLineId) const { return GetLine(uLineId).m_uType; }
    CString GetLineDevice(unsigned uLineId) const { return GetLine(uLineId).m_strDevice; }
    std::vector<SChannel> GetLineChannels(unsigned uLineId) const { return GetLine(uLineId).m_vecChannels; }
    std::vector<unsigned> GetLineChannelIds(unsigned uLineId) const;

    unsigned GetNumberOfChannels() const;
    unsigned GetNumberOfLines() const;
    std::vector<SLine> GetLinesInfo() const;
    std::vector<SLine> GetPotsLinesInfo() const;
    std::vector<SLine> GetIsdnLinesInfo() const;
    std::vector<SLine> GetCasLinesInfo() const;
    std::vector<SLine> GetEamLinesInfo() const;
    std::vector<SLine> GetR2LinesInfo() const;
    std::vector<SDspGroup> GetDspGroupInfo() const;

private:
    friend CSingleton<CHardwareInfo>;

    CHardwareInfo() = default;

    void Refresh(uint32_t uTypes);
    template <typename TPredicate>
    std::vector<SLine> Select(const TPredicate& isWanted) const;

    // The caller holds m_mutex.
    const SLine* Find(unsigned uLineId) const;
    CString ReadDeviceConfig(SLine& rstLine); // What is wrong; empty when nothing is.
    uint16_t JoinDspGroup(std::vector<CString> vecDspDevices);

    CMutex m_mutex;
    std::vector<SLine> m_vecLines;
    std::vector<SDspGroup> m_vecDspGroups;
};

} // namespace JxTech
