#pragma once

#include "Csb/CVornEventDispatcher.h"

namespace JxTech
{

// Board 0 is the main board.
// Heard by CIpSyncService.
class IHwConfigEvents : public IVornEvents
{
public:
    virtual void EvClockReferenceChangedA(uint8_t uBoard, const CString& rstrReference) {} // "none", or a port.
    virtual void EvIsdnPortStatusChangedA(uint8_t uBoard) {}                               // Of one of its ports.
};

class CHwConfigEventsDispatcher final : public CVornEventDispatcher<IHwConfigEvents>
{
public:
    void EvClockReferenceChangedA(uint8_t uBoard, const CString& rstrReference) override
    {
        Raise(&IHwConfigEvents::EvClockReferenceChangedA, uBoard, rstrReference);
    }
    void EvIsdnPortStatusChangedA(uint8_t uBoard) override
    {
        Raise(&IHwConfigEvents::EvIsdnPortStatusChangedA, uBoard);
    }
};

} // namespace JxTech
