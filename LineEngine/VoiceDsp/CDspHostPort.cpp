/*
 * Copies between host buffers and DSP memory through an address register and a data register that
 * advances by itself. Read and Write take the bus lock, set the address once and stream 16-bit
 * words, treating a lone byte at either end apart. SetAddress and SetLowAddress take no lock
 * themselves and belong inside that of their callers.
 */
#include "VoiceDsp/CDspHostPort.h"

#include <algorithm>
#include <cstring>

namespace JxTech
{

namespace
{

constexpr uint16_t uCONTROL_HIGH_ADDRESS = 0x20;

} // namespace

void CDspHostPort::Attach(std::unique_ptr<IDspRegisters> pRegisters, size_t uBase, size_t uReadOffset)
{
    m_pRegisters = std::move(pRegisters);
    m_uBase = uBase;
    m_uReadBase = uBase + uReadOffset;
}

// The control bit chooses which half of the address the register takes. For 0x10001 it gets 1 with
// the bit set, then 0x0001 with the bit clear.
void CDspHostPort::SetAddress(uint32_t uAddress)
{
    Put(eCONTROL, Get(eCONTROL) | uCONTROL_HIGH_ADDRESS);
    Put(eADDRESS, static_cast<uint16_t>(uAddress >> 16));
    SetLowAddress(uAddress);
}

void CDspHostPort::SetLowAddress(uint32_t uAddress)
{
    Put(eCONTROL, Get(eCONTROL) & ~uCONTROL_HIGH_ADDRESS);
    Put(eADDRESS, static_cast<uint16_t>(uAddress));
}

void CDspHostPort::Read(uint32_t uOffset, std::span<uint8_t> to, bool bWords)
{
    if (!IsAttached() || to.empty())
    {
        std::ranges::fill(to, 0);
        return;
    }
    CMutexLock lock(ms_mutexReadWriteDsp);
    SetAddress(uOffset / 2);

    uint8_t* puNext = to.data();
    const uint8_t* const puEnd = puNext + to.size();
    // An odd offset begins in the low half of a word; reading it moves the port on to the next
    // whole word.
    if (!bWords && uOffset % 2 != 0)
    {
        *puNext++ = static_cast<uint8_t>(Get(eDATA_AND_ADVANCE));
    }
    for (; puEnd - puNext >= 2; puNext += 2)
    {
        const uint16_t uWord = Get(eDATA_AND_ADVANCE);
        // The word 0x0203 becomes the bytes 2, 3 on any host, while bWords keeps the host's own
        // order.
        const uint8_t auBytes[] = {static_cast<uint8_t>(uWord >> 8), static_cast<uint8_t>(uWord)};
        std::memcpy(puNext, bWords ? static_cast<const void*>(&uWord) : auBytes, 2);
    }
    if (puNext != puEnd)
    {
        *puNext = static_cast<uint8_t>(Get(eDATA_AND_ADVANCE) >> 8);
    }
}

void CDspHostPort::Write(uint32_t uOffset, std::span<const uint8_t> from, bool bWords)
{
    if (!IsAttached() || from.empty())
    {
        return;
    }
    CMutexLock lock(ms_mutexReadWriteDsp);
    uint32_t uAddress = uOffset / 2;
    SetAddress(uAddress);

    const uint8_t* puNext = from.data();
    const uint8_t* const puEnd = puNext + from.size();
    if (!bWords && uOffset % 2 != 0)
    {
        // eDATA reads without advancing, so the write hits the same word: 0xAAAA with the byte 1
        // becomes 0xAA01.
        Put(eDATA_AND_ADVANCE, (Get(eDATA) & 0xFF00) | *puNext++);
        ++uAddress;
    }
    // uAddress keeps step with the port's own advance, for the last byte below.
    for (; puEnd - puNext >= 2; puNext += 2, ++uAddress)
    {
        uint16_t uWord = static_cast<uint16_t>(puNext[0] << 8 | puNext[1]);
        if (bWords)
        {
            std::memcpy(&uWord, puNext, 2);
        }
        Put(eDATA_AND_ADVANCE, uWord);
    }
    if (puNext != puEnd)
    {
        // The port has fetched ahead; only a new address makes it read this word.
        SetLowAddress(uAddress);
        Put(eDATA_AND_ADVANCE, static_cast<uint16_t>(*puNext << 8 | (Get(eDATA) & 0x00FF)));
    }
}

uint16_t CDspHostPort::ReadWord(uint32_t uAddress)
{
    uint16_t uWord = 0;
    Read(uAddress * 2, {reinterpret_cast<uint8_t*>(&uWord), sizeof uWord}, true);
    return uWord;
}

void CDspHostPort::WriteWord(uint32_t uAddress, uint16_t uWord)
{
    Write(uAddress * 2, {reinterpret_cast<const uint8_t*>(&uWord), sizeof uWord}, true);
}

} // namespace JxTech
