#pragma once

#include "Basic/CMutex.h"
#include "LineChips/HwSdk.h"

#include <string>

namespace JxTech
{

inline constexpr unsigned long uSPI_REQUEST_EXCHANGE = 1;
inline constexpr unsigned uSPI_MAX_BYTES = 16;

// The argument of that request.
struct SSpiExchange
{
    uint32_t m_uByteCount;
    const uint8_t* m_puTransmit;
    uint8_t* m_puReceive; // Null for a write.
};

// One SPI device, which the ports of its chips share.
struct SSpiInfo
{
    std::string m_strPath;
    int m_nSpiDevice = -1;
    bool m_bWasReset = false;
};

// Over the table of the devices, and their reset.
inline CMutex g_mutexSpiInfo;

// Opens the device unless it is open.
EHwSdkResult HWSDK_SpiInit(SSpiInfo& rstSpi);
EHwSdkResult HWSDK_SpiClose(SSpiInfo& rstSpi);
EHwSdkResult HWSDK_SpiRdWr(const uint8_t* puTransmit, uint8_t* puReceive, unsigned uByteCount, const SSpiInfo& rstSpi);

} // namespace JxTech
