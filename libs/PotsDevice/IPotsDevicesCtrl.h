#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The unit's analog ports. QueryCtrl<IPotsDevicesCtrl>("Dcm").
class IPotsDevicesCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IPotsDevicesCtrl";

    struct SInfo
    {
        CString m_strName;    // As people know it: "Port1".
        CString m_strDevice;  // Its driver file.
        uint8_t m_uPortIndex; // Of the board that has it; 0 is the main board.
    };

    virtual void GetDevicesInfoS(CVector<SInfo>& rvecPorts) = 0;
    virtual void GetNumberOfDevicesS(uint32_t& ruCount) = 0;
};

class CPotsDevicesCtrlSerializer final : public CVornCtrlSerializer<IPotsDevicesCtrl>
{
public:
    void GetDevicesInfoS(CVector<SInfo>& rvecPorts) override { CallS(&IPotsDevicesCtrl::GetDevicesInfoS, rvecPorts); }
    void GetNumberOfDevicesS(uint32_t& ruCount) override { CallS(&IPotsDevicesCtrl::GetNumberOfDevicesS, ruCount); }
};

} // namespace JxTech
