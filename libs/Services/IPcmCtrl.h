#pragma once

#include "Csb/CVornRegistry.h"

namespace JxTech
{

// The process-control core, which starts and stops the components. QueryCtrl<IPcmCtrl>("Pcm").
class IPcmCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IPcmCtrl";

    // From the components, by their numeric keys.
    virtual void ComponentStartCompletedA(uint16_t uComponent) = 0;
    virtual void ComponentStopCompletedA(uint16_t uComponent) = 0;

    virtual void ShutdownA() = 0; // Ends the process in order; whoever started it starts it again.

    // By name, in its exact case. Obeyed once the first start is complete.
    virtual void StartComponentA(const CString& rstrComponent) = 0;
    virtual void StopComponentA(const CString& rstrComponent) = 0;
};

class CPcmCtrlSerializer final : public CVornCtrlSerializer<IPcmCtrl>
{
public:
    void ComponentStartCompletedA(uint16_t uComponent) override
    {
        CallA(&IPcmCtrl::ComponentStartCompletedA, uComponent);
    }
    void ComponentStopCompletedA(uint16_t uComponent) override
    {
        CallA(&IPcmCtrl::ComponentStopCompletedA, uComponent);
    }
    void ShutdownA() override { CallA(&IPcmCtrl::ShutdownA); }
    void StartComponentA(const CString& rstrComponent) override { CallA(&IPcmCtrl::StartComponentA, rstrComponent); }
    void StopComponentA(const CString& rstrComponent) override { CallA(&IPcmCtrl::StopComponentA, rstrComponent); }
};

} // namespace JxTech
