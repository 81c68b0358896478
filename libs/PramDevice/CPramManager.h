#pragma once

#include "DcmCore/CVornDeviceManager.h"
#include "PramDevice/IPramDeviceCtrl.h"

namespace JxTech
{

// Owns the boot counter in the board's persistent RAM.
class CPramManager final : public CVornDeviceManager<CPramManager, CPramDeviceCtrlSerializer>
{
public:
    CPramManager();

private:
    void GetBootCountS(uint32_t& ruCount) override { ruCount = m_uBootCount; }
    void GetNextBootCountS(uint32_t& ruCount) override;
    void SetNextBootCountS(EBootCount eCount) override;

    const uint32_t m_uBootCount; // As it was when the process started.
};

} // namespace JxTech
