#pragma once

#include "Basic/CMutex.h"
#include "platform/Device.h"

#include <span>

namespace JxTech
{

// The memory of one DSP, through the four registers of its host port. Any thread may call it.
//
// The memory is made of 16-bit words; the byte at an even offset is a word's high half. Without registers it reads
// as zeros and takes nothing.
class CDspHostPort
{
public:
    void Attach(std::unique_ptr<IDspRegisters> pRegisters, size_t uBase, size_t uReadOffset);
    bool IsAttached() const { return m_pRegisters != nullptr; }

    // With bWords the data are words in the host's order, and an odd offset is the even one below it.
    void Read(uint32_t uOffset, std::span<uint8_t> to, bool bWords);
    void Write(uint32_t uOffset, std::span<const uint8_t> from, bool bWords);

    uint16_t ReadWord(uint32_t uAddress);
    void WriteWord(uint32_t uAddress, uint16_t uWord);

private:
    enum ERegister : size_t
    {
        eCONTROL = 0,
        eDATA_AND_ADVANCE = 2,
        eADDRESS = 4,
        eDATA = 6
    };

    uint16_t Get(ERegister eRegister) { return m_pRegisters->Read(m_uReadBase + eRegister); }
    void Put(ERegister eRegister, uint16_t uWord) { m_pRegisters->Write(m_uBase + eRegister, uWord); }
    void SetAddress(uint32_t uAddress);
    void SetLowAddress(uint32_t uAddress);

    // One for all DSPs, which share a bus.
    static inline CMutex ms_mutexReadWriteDsp{CMutex::EProtocol::ePRIORITY_INHERITANCE};

    std::unique_ptr<IDspRegisters> m_pRegisters;
    size_t m_uBase = 0;
    size_t m_uReadBase = 0;
};

} // namespace JxTech
