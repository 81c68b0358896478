#pragma once

#include "Cap/CBlob.h"

#include <array>
#include <concepts>
#include <limits>

namespace JxTech
{

template <std::unsigned_integral T>
constexpr std::array<uint8_t, sizeof(T)> ToBigEndian(T value)
{
    std::array<uint8_t, sizeof(T)> auBytes{};
    for (size_t uIndex = 0; uIndex < sizeof(T); ++uIndex)
    {
        auBytes[uIndex] = static_cast<uint8_t>(value >> 8 * (sizeof(T) - 1 - uIndex));
    }
    return auBytes;
}

// Reads the big-endian fields of a message in order. Once something does not fit, all that follows reads as nothing.
class CByteReader
{
public:
    explicit CByteReader(std::span<const uint8_t> bytes) : m_rest(bytes) {}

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

    // Reads each number by its type. False, and none is set, when they are not all there.
    template <std::unsigned_integral... T>
    bool ReadInto(T&... rNumbers)
    {
        CByteReader numbers(ReadBytes((sizeof(T) + ...)));
        if (!m_bFailed)
        {
            ((rNumbers = numbers.Read<T>()), ...);
        }
        return !m_bFailed;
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
    std::span<const uint8_t> GetRest() const { return m_rest; } // Without reading it.

private:
    std::span<const uint8_t> m_rest;
    bool m_bFailed = false;
};

// Writes big-endian fields into a buffer that is there already, as the voice path must. Once something does not fit,
// nothing more is written.
class CSpanWriter
{
public:
    explicit CSpanWriter(std::span<uint8_t> buffer) : m_buffer(buffer) {}

    template <std::unsigned_integral T>
    void Write(T value)
    {
        WriteBytes(ToBigEndian(value));
    }

    void WriteBytes(std::span<const uint8_t> bytes)
    {
        m_bFailed = m_bFailed || bytes.size() > m_buffer.size() - m_uSize;
        if (!m_bFailed)
        {
            std::copy(bytes.begin(), bytes.end(), m_buffer.begin() + m_uSize);
            m_uSize += bytes.size();
        }
    }

    bool HasFailed() const { return m_bFailed; }
    std::span<uint8_t> GetWritten() const { return m_buffer.first(m_uSize); }

private:
    std::span<uint8_t> m_buffer;
    size_t m_uSize = 0;
    bool m_bFailed = false;
};

// Appends big-endian fields to a blob.
class CByteWriter
{
public:
    explicit CByteWriter(CBlob& rblob) : m_rblob(rblob) {}

    template <std::unsigned_integral T>
    void Write(T value)
    {
        WriteBytes(ToBigEndian(value));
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
