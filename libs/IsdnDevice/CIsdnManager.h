#pragma once

#include "DcmCore/CVornDeviceManager.h"
#include "IsdnDevice/IIsdnDevicesCtrl.h"

namespace JxTech
{

// Knows the BRI and PRI ports of all boards, and is where their lines are set up.
//
// The settings live in the drivers alone: each call asks or tells them at once. A call answers false when there is no
// such port or board, or when its driver refuses; texts that it should have read stay as they were. While no board
// comes or goes, any thread may make these calls.
class CIsdnManager final : public CVornDeviceManager<CIsdnManager, CIsdnDevicesCtrlSerializer>
{
public:
    static constexpr char szPOWER_FEEDING_ENABLE[] = "on";
    static constexpr char szPOWER_FEEDING_DISABLE[] = "off";
    static constexpr char szPOWER_FEEDING_UNSUPPORTED[] = "none";
    static constexpr char szCLOCK_REFERENCE_NONE[] = "none";

    // PRI ports without ISDN signalling have CAS.
    void OnComponentAdded(const CVornHwComponent::SInstance& rstBoard, bool bIsdnSignaling);
    void OnComponentRemoved(const CVornHwComponent::SInstance& rstBoard);

    void GetIsdnDevicesInfoS(CVector<SInfo>& rvecPorts) override { GetPorts("ISDN", rvecPorts); }
    void GetNumberOfIsdnDevicesS(uint32_t& ruCount) override { ruCount = CountPorts("ISDN"); }
    void GetCasDevicesInfoS(CVector<SInfo>& rvecPorts) override { GetPorts("CAS", rvecPorts); }
    void GetNumberOfCasDevicesS(uint32_t& ruCount) override { ruCount = CountPorts("CAS"); }
    void GetMaxChannelsS(uint32_t& ruCount) override;
    bool GetClockReferenceS(uint8_t uPortIndex, CString& rstrReference) override;

    // Of a board, by its location: the driver name of one of its ports, "none" or "other".
    bool SetClockReference(const CString& rstrLocation, const CString& rstrReference);
    bool GetClockReference(const CString& rstrLocation, CString& rstrReference) const;

    // Of a port, by the name that people know.
    bool SetPowerFeedingEnable(const CString& rstrPort, bool bEnable);
    bool GetPowerFeedingState(const CString& rstrPort, CString& rstrState) const;

    // Of a port, by its board's location and its name there.
    bool SetActivationState(const CString& rstrLocation, const CString& rstrPort, bool bActivate);
    bool GetActivationState(const CString& rstrLocation, const CString& rstrPort, bool& rbActivated) const;
    bool GetPortSignaling(const CString& rstrLocation, const CString& rstrPort,
                          CString& rstrSignaling) const; // "ISDN", "CAS"
    bool GetPriLineType(const CString& rstrLocation, const CString& rstrPort,
                        CString& rstrLineType) const; // "E1", "T1"
    // Leaves the port deactivated.
    bool SetLineMode(const CString& rstrLocation, const CString& rstrPort, const CString& rstrLineType,
                     const CString& rstrSignaling);
    bool SetDChannelNumber(const CString& rstrLocation, const CString& rstrPort, const CString& rstrNumber);
    bool SetCasInitValue(const CString& rstrLocation, const CString& rstrPort, const CString& rstrValue);

    // Of the first port of a board. No driver knows the variant of CAS.
    bool SetCasSignaling(const CString& rstrLocation, const CString& rstrVariant);
    bool GetCasSignaling(const CString& rstrLocation, CString& rstrVariant) const;

    uint8_t GetPortIndex(const CString& rstrLocation) const; // 0xFF when there is no such board.

private:
    template <typename TValue>
    const SInfo* FindPort(TValue SInfo::*pField, const TValue& rValue) const; // The first one, or null.

    void GetPorts(const char* pszSignaling, CVector<SInfo>& rvecPorts) const;
    uint32_t CountPorts(const char* pszSignaling) const;
    bool Write(const CString& rstrName, const char* pszKey, const char* pszValue) const;
    bool Read(const CString& rstrName, const char* pszKey, CString& rstrValue) const;

    CVector<SInfo> m_vecInfo; // Of each board the PRI ports first.
};

} // namespace JxTech
