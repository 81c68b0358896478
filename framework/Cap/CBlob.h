#pragma once

#include "Basic/Result.h"

#include <cstddef>
#include <cstring>
#include <span>
#include <string_view>

namespace JxTech
{

class CMarshaler;

// A growable byte buffer with a read position, for bytes and for bit fields (most significant bit first).
//
// Reserving gives exactly the capacity asked for; inserting may take some more.
class CBlob
{
public:
    static constexpr unsigned uTO_END = 0xFFFFFFFF;

    CBlob() = default;
    explicit CBlob(unsigned uCapacity) { ReserveCapacity(uCapacity); }
    CBlob(const void* pData, unsigned uSize, unsigned uMinCapacity = 0);
    CBlob(const CBlob& rblobFrom) { *this = rblobFrom; }
    CBlob(CBlob&& rblobFrom) noexcept;
    ~CBlob();

    CBlob& operator=(const CBlob& rblobFrom); // The positions too.
    CBlob& operator=(CBlob&& rblobFrom) noexcept;

    unsigned GetSize() const { return m_uSize; }
    unsigned GetCapacity() const { return m_uCapacity; }
    bool IsEmpty() const { return m_uSize == 0; }
    uint8_t* GetFirstIndexPtr() { return m_puData; } // Null while nothing was ever stored.
    const uint8_t* GetFirstIndexPtr() const { return m_puData; }
    std::span<const uint8_t> Span() const { return {m_puData, m_uSize}; }
    std::string_view View() const { return {reinterpret_cast<const char*>(m_puData), m_uSize}; }

    JxResult ReserveCapacity(unsigned uCapacity);
    JxResult ReduceCapacity(unsigned uCapacity);
    // Sets the size within the capacity; bytes that join are what the area holds.
    JxResult Resize(unsigned uSize);

    JxResult Insert(unsigned uIndex, const void* pData, unsigned uSize);
    JxResult Insert(unsigned uIndex, const CBlob& rblobOther, unsigned uStart, unsigned uCount);
    JxResult Append(const void* pData, unsigned uSize)
    {
        if (uSize > m_uCapacity - m_uSize || pData == nullptr || m_puData == nullptr) [[unlikely]]
        {
            return Insert(m_uSize, pData, uSize);
        }
        std::memcpy(m_puData + m_uSize, pData, uSize);
        m_uSize += uSize;
        return resS_OK;
    }
    JxResult Append(std::string_view text) { return Append(text.data(), static_cast<unsigned>(text.size())); }
    void Erase(unsigned uIndex, unsigned uCount); // Cut at the end.
    void EraseAll() { Erase(0, m_uSize); }

    // Reading in order. Null, and nothing moves, when fewer whole bytes are left.
    void* Read(void* pDestination, unsigned uSize);
    const uint8_t* ReadNoCopy(unsigned uSize);
    JxResult SetReadIndex(unsigned uIndex);
    unsigned GetReadIndex() const { return m_uReadIndex; }
    uint64_t GetUnreadBits() const;

    // Bit fields. uStartBit (0-7) is the first bit's place in the caller's first byte.
    JxResult AppendBits(const uint8_t* puSource, unsigned uBits, unsigned uStartBit);
    JxResult RealignAppendBits(unsigned uAlignment);
    void ReadBits(uint8_t* puDestination, unsigned uBits, unsigned uStartBit);
    void SkipReadBits(unsigned uBits);
    void RealignReadBits(unsigned uAlignment);

    bool operator==(const CBlob& rblobOther) const { return View() == rblobOther.View(); }

private:
    JxResult SetCapacity(unsigned uCapacity);
    bool Holds(const void* pData) const;
    uint64_t GetReadPosition() const;
    void SetReadPosition(uint64_t uPosition);

    uint8_t* m_puData = nullptr;
    unsigned m_uSize = 0;
    unsigned m_uCapacity = 0;
    unsigned m_uReadIndex = 0;      // The next whole byte to read.
    unsigned m_uAppendIndex = 0;    // The byte that receives appended bits.
    uint8_t m_uReadBitOffset = 0;   // Not 0: this many bits of the byte before the read index are read.
    uint8_t m_uAppendBitOffset = 0; // Bits already used in the append byte.
};

CMarshaler& operator<<(CMarshaler& rMarshaler, const CBlob& rblob);
CMarshaler& operator>>(CMarshaler& rMarshaler, CBlob& rblob);

} // namespace JxTech
