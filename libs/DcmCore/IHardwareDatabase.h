#pragma once

#include "Cap/CString.h"

namespace JxTech
{

// Facts about a kind of board and its flavours. What is unknown answers false, with an empty text or 0.
class IHardwareDatabase
{
public:
    virtual bool GetProductName(uint32_t uFlavor, CString& rstrName) = 0;
    virtual bool GetLedLabel(const CString& rstrLed, CString& rstrLabel) = 0;
    virtual bool GetLedType(const CString& rstrLed, uint32_t& ruType) = 0;
    virtual bool GetLedControl(const CString& rstrLed, uint16_t& ruControl) = 0;
    virtual bool GetPortLabel(const CString& rstrPort, CString& rstrLabel) = 0;
    virtual ~IHardwareDatabase() = default;
};

// Facts about the main board and where other boards are plugged into it. Port 0 is the main board itself.
class IMainboardDatabase
{
public:
    virtual bool GetPortLocation(uint32_t uPort, CString& rstrLocation) = 0;
    virtual bool GetLedPortIndex(const CString& rstrLed, uint8_t& ruPort) = 0;
    virtual bool GetLedOffset(uint32_t uPort, uint16_t& ruOffset) = 0;
    virtual uint32_t GetLedStaggerCount() = 0; // So many LEDs in a row blink in turn.
    virtual uint32_t GetIsdnControlValue() = 0;
    virtual uint32_t GetMaxSyncSlaves() = 0;
    virtual uint32_t GetNbFileSystems() = 0;
    virtual uint32_t GetMaxStorageAllowedKb() = 0;
    virtual ~IMainboardDatabase() = default;
};

} // namespace JxTech
