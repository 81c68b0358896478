#pragma once

#include "Cap/CBlob.h"

#include <concepts>
#include <limits>

namespace JxTech
{

// Reads the big-endian fields of a message in order. Once something does not fit, all that follows reads as nothing.
class CMikeyReader
{
public:
    explicit CMikeyReader(std::span<const uint8_t> bytes) : m_rest(bytes) {}

    template <std::unsigned_integral T = uint8_t>
    T Read()
    {
        T value = 0;
        for (const uint8_t uByte : ReadBytes(sizeof(T)))
        {
            value = static_cast<T>(value << 8 | uByte);
        }
        return value;
    }

    std::span<const uint8_t> ReadBytes(size_t uSize)
    {
        if (uSize > m_rest.size())
        {
            m_bFailed = true;
            m_rest = {};
            return {};
        }
        const std::span<const uint8_t> bytes = m_rest.first(uSize);
        m_rest = m_rest.subspan(uSize);
        return bytes;
    }

    // A length of the type TLength and as many bytes.
    template <std::unsigned_integral TLength>
    CBlob ReadBlob()
    {
        const std::span<const uint8_t> bytes = ReadBytes(Read<TLength>());
        return CBlob(bytes.data(), static_cast<unsigned>(bytes.size()));
    }

    bool HasFailed() const { return m_bFailed; }
    size_t GetRemaining() const { return m_rest.size(); }

private:
    std::span<const uint8_t> m_rest;
    bool m_bFailed = false;
};

// Appends big-endian fields to a blob.
class CMikeyWriter
{
public:
    explicit CMikeyWriter(CBlob& rblob) : m_rblob(rblob) {}

    template <std::unsigned_integral T>
    void Write(T value)
    {
        uint8_t auBytes[sizeof(T)];
        for (size_t uIndex = sizeof(T); uIndex-- != 0; value = static_cast<T>(value >> 7 >> 1))
        {
            auBytes[uIndex] = static_cast<uint8_t>(value);
        }
        WriteBytes(auBytes);
    }

    void WriteBytes(std::span<const uint8_t> bytes)
    {
        m_rblob.Append(bytes.data(), static_cast<unsigned>(bytes.size()));
    }

    // A length of the type TLength and the bytes.
    template <std::unsigned_integral TLength>
    void WriteBlob(const CBlob& rblob)
    {
        m_bFailed = m_bFailed || rblob.GetSize() > std::numeric_limits<TLength>::max();
        Write(static_cast<TLength>(rblob.GetSize()));
        WriteBytes(rblob.Span());
    }

    bool HasFailed() const { return m_bFailed; } // Something did not fit its length.

protected:
    CBlob& m_rblob;

private:
    bool m_bFailed = false;
};

} // namespace JxTech
