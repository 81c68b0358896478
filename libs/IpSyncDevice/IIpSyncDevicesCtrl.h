#pragma once

#include "Cap/CVector.h"
#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The devices that take the clock of the telephone lines from the network. QueryCtrl<IIpSyncDevicesCtrl>("Dcm").
class IIpSyncDevicesCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IIpSyncDevicesCtrl";

    struct SInfo
    {
        CString m_strDevice;         // Its driver file.
        CString m_strLocation;       // Of the board that has it; empty for the main board.
        uint8_t m_uPortIndex;        // Of that board; 0 is the main board.
        CString m_strInstanceDevice; // That board's driver file.
    };

    virtual void GetDevicesInfoS(CVector<SInfo>& rvecDevices) = 0;
    virtual void GetNumberOfDevicesS(uint32_t& ruCount) = 0;
    virtual void GetMaxSlavesS(uint32_t& ruCount) = 0; // Units that may take their clock from this one.
};

class CIpSyncDevicesCtrlSerializer final : public CVornCtrlSerializer<IIpSyncDevicesCtrl>
{
public:
    void GetDevicesInfoS(CVector<SInfo>& rvecDevices) override
    {
        CallS(&IIpSyncDevicesCtrl::GetDevicesInfoS, rvecDevices);
    }
    void GetNumberOfDevicesS(uint32_t& ruCount) override { CallS(&IIpSyncDevicesCtrl::GetNumberOfDevicesS, ruCount); }
    void GetMaxSlavesS(uint32_t& ruCount) override { CallS(&IIpSyncDevicesCtrl::GetMaxSlavesS, ruCount); }
};

} // namespace JxTech
