#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The count of starts that the board keeps over a restart. QueryCtrl<IPramDeviceCtrl>("Dcm").
class IPramDeviceCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IPramDeviceCtrl";

    // Counts from 1 on. From the fourth start in a row that did not succeed, the board takes its recovery firmware.
    enum EBootCount : uint32_t
    {
        eBOOT_COUNT_FIRST = 1,
        eBOOT_COUNT_RECOVERY = 4
    };

    virtual void GetBootCountS(uint32_t& ruCount) = 0; // Of this start.
    virtual void GetNextBootCountS(uint32_t& ruCount) = 0;
    virtual void SetNextBootCountS(uint32_t uCount) = 0;
};

class CPramDeviceCtrlSerializer final : public CVornCtrlSerializer<IPramDeviceCtrl>
{
public:
    void GetBootCountS(uint32_t& ruCount) override { CallS(&IPramDeviceCtrl::GetBootCountS, ruCount); }
    void GetNextBootCountS(uint32_t& ruCount) override { CallS(&IPramDeviceCtrl::GetNextBootCountS, ruCount); }
    void SetNextBootCountS(uint32_t uCount) override { CallS(&IPramDeviceCtrl::SetNextBootCountS, uCount); }
};

} // namespace JxTech
