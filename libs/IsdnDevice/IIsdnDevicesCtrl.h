#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The unit's BRI and PRI ports. QueryCtrl<IIsdnDevicesCtrl>("Dcm").
//
// A port carries either ISDN or CAS signalling and stands in one of the two lists.
class IIsdnDevicesCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IIsdnDevicesCtrl";

    struct SInfo
    {
        CString m_strName;           // As people know it: "Bri1".
        CString m_strDriverName;     // "bri0"; also the clock reference that stands for this port.
        CString m_strDevice;         // Its driver file.
        CString m_strLocation;       // Of the board that has it; empty for the main board.
        uint8_t m_uPortIndex;        // Of that board; 0 is the main board.
        CString m_strInstanceDevice; // That board's driver file.
        CString m_strSignaling;      // "ISDN" or "CAS".
        CString m_strCasSignaling;   // The variant of CAS.
        CString m_strLineType;       // "E1" or "T1"; empty for a BRI port.
    };

    virtual void GetIsdnDevicesInfoS(CVector<SInfo>& rvecPorts) = 0;
    virtual void GetNumberOfIsdnDevicesS(uint32_t& ruCount) = 0;
    virtual void GetCasDevicesInfoS(CVector<SInfo>& rvecPorts) = 0;
    virtual void GetNumberOfCasDevicesS(uint32_t& ruCount) = 0;
    virtual void GetMaxChannelsS(uint32_t& ruCount) = 0; // That one range may span; 0: no limit.

    // The port that gives a board its clock, by driver name, or "none". False, and the text stays, when it cannot be
    // told.
    virtual bool GetClockReferenceS(uint8_t uPortIndex, CString& rstrReference) = 0;
};

class CIsdnDevicesCtrlSerializer final : public CVornCtrlSerializer<IIsdnDevicesCtrl>
{
public:
    void GetIsdnDevicesInfoS(CVector<SInfo>& rvecPorts) override
    {
        CallS(&IIsdnDevicesCtrl::GetIsdnDevicesInfoS, rvecPorts);
    }
    void GetNumberOfIsdnDevicesS(uint32_t& ruCount) override
    {
        CallS(&IIsdnDevicesCtrl::GetNumberOfIsdnDevicesS, ruCount);
    }
    void GetCasDevicesInfoS(CVector<SInfo>& rvecPorts) override
    {
        CallS(&IIsdnDevicesCtrl::GetCasDevicesInfoS, rvecPorts);
    }
    void GetNumberOfCasDevicesS(uint32_t& ruCount) override
    {
        CallS(&IIsdnDevicesCtrl::GetNumberOfCasDevicesS, ruCount);
    }
    void GetMaxChannelsS(uint32_t& ruCount) override { CallS(&IIsdnDevicesCtrl::GetMaxChannelsS, ruCount); }
    bool GetClockReferenceS(uint8_t uPortIndex, CString& rstrReference) override
    {
        return CallS(&IIsdnDevicesCtrl::GetClockReferenceS, uPortIndex, rstrReference);
    }
};

} // namespace JxTech
