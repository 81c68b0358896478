/*
 * Opens, closes and talks to one SPI device through the record its caller holds, with a handle of
 * -1 standing for closed. Nothing here takes a lock, so callers that share a record must take
 * turns.
 */
#include "LineChips/Spi.h"

#include "platform/Device.h"

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>
#include <utility>

namespace JxTech
{

EHwSdkResult HWSDK_SpiInit(SSpiInfo& rstSpi)
{
    if (rstSpi.m_nSpiDevice < 0 && (rstSpi.m_nSpiDevice = OpenDevice(rstSpi.m_strPath.c_str(), O_RDWR)) < 0)
    {
        // Kept at once, because the calls that build the message may change errno.
        const int nError = errno;
        std::printf("ERROR: Cannot open SPI device \"%s\", %s (%d)\n", rstSpi.m_strPath.c_str(), std::strerror(nError),
                    nError);
        return HWSDK_FAILURE;
    }
    return HWSDK_SUCCESS;
}

EHwSdkResult HWSDK_SpiClose(SSpiInfo& rstSpi)
{
    // The handle becomes -1 before the result is known, so a second close does nothing and
    // succeeds.
    if (rstSpi.m_nSpiDevice >= 0 && close(std::exchange(rstSpi.m_nSpiDevice, -1)) != 0)
    {
        std::printf("\nERROR: Cannot close SPI device %s \n", rstSpi.m_strPath.c_str());
        return HWSDK_FAILURE;
    }
    return HWSDK_SUCCESS;
}

EHwSdkResult HWSDK_SpiRdWr(const uint8_t* puTransmit, uint8_t* puReceive, unsigned uByteCount, const SSpiInfo& rstSpi)
{
    // The limit is inclusive: 16 bytes pass, 17 are refused before the device is touched.
    if (uByteCount > uSPI_MAX_BYTES || rstSpi.m_nSpiDevice < 0)
    {
        std::printf("spi fail!  uByteCount=%d pstSpiInfo->m_nSpiDevice=%d\n", uByteCount, rstSpi.m_nSpiDevice);
        return HWSDK_FAILURE;
    }
    SSpiExchange stExchange{uByteCount, puTransmit, puReceive};
    if (ControlDevice(rstSpi.m_nSpiDevice, uSPI_REQUEST_EXCHANGE, &stExchange) < 0)
    {
        std::printf("\nERROR: HWSDK_SpiRdWr (errno = %d) \n\n", errno);
        return HWSDK_FAILURE;
    }
    return HWSDK_SUCCESS;
}

} // namespace JxTech
