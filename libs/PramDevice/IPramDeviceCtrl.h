#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The count of starts that the board keeps over a restart. QueryCtrl<IPramDeviceCtrl>("Dcm").
class IPramDeviceCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IPramDeviceCtrl";

    // What the next start counts as. Any number from 1 on will do.
    enum EBootCount : uint32_t
    {
        eBOOT_COUNT_FIRST = 1,
        eBOOT_COUNT_RECOVERY = 4 // It runs the firmware of the recovery bank.
    };

    virtual void GetBootCountS(uint32_t& ruCount) = 0; // Of this start: above 3 it is one on the recovery bank.
    virtual void GetNextBootCountS(uint32_t& ruCount) = 0;
    virtual void SetNextBootCountS(EBootCount eCount) = 0;
};

class CPramDeviceCtrlSerializer final : public CVornCtrlSerializer<IPramDeviceCtrl>
{
public:
    void GetBootCountS(uint32_t& ruCount) override { CallS(&IPramDeviceCtrl::GetBootCountS, ruCount); }
    void GetNextBootCountS(uint32_t& ruCount) override { CallS(&IPramDeviceCtrl::GetNextBootCountS, ruCount); }
    void SetNextBootCountS(EBootCount eCount) override { CallS(&IPramDeviceCtrl::SetNextBootCountS, eCount); }
};

} // namespace JxTech
