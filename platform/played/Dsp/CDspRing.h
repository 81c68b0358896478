#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace JxTech::PlayedDsp
{

using TMemory = std::array<uint16_t, 0x10000>;

// One of the rings in a DSP's memory. The host may write anything there, so the indexes are read anew each time and
// trusted for nothing.
class CDspRing
{
public:
    // The read index follows the write index.
    CDspRing(TMemory& rMemory, uint16_t uWriteIndex, uint16_t uData, uint16_t uSize)
        : m_ruWrite(rMemory[uWriteIndex]), m_ruRead(rMemory[uWriteIndex + 1]), m_data(rMemory.data() + uData, uSize)
    {
    }

    // All of the record, or nothing.
    bool Write(std::span<const uint16_t> record)
    {
        if (!IsSound() || record.size() >= m_data.size() - GetFilled())
        {
            return false;
        }
        for (size_t u = 0; u < record.size(); ++u)
        {
            m_data[(m_ruWrite + u) % m_data.size()] = record[u];
        }
        m_ruWrite = static_cast<uint16_t>((m_ruWrite + record.size()) % m_data.size());
        return true;
    }

    // The next record, in the buffer; empty when there is none. One that is too long for the buffer is passed over, and
    // after one that cannot be a record all is.
    std::span<const uint16_t> Read(std::span<uint16_t> buffer, bool& rbRefused)
    {
        while (IsSound() && GetFilled() != 0)
        {
            const size_t uWords = GetRecordWords(m_data[m_ruRead]);
            const bool bWhole = uWords >= 2 && uWords <= GetFilled();
            const size_t uFirst = m_ruRead;
            m_ruRead = bWhole ? static_cast<uint16_t>((uFirst + uWords) % m_data.size()) : m_ruWrite;
            if (bWhole && uWords <= buffer.size())
            {
                for (size_t u = 0; u < uWords; ++u)
                {
                    buffer[u] = m_data[(uFirst + u) % m_data.size()];
                }
                return buffer.first(uWords);
            }
            rbRefused = true;
        }
        return {};
    }

    void Spoil() { m_ruWrite = static_cast<uint16_t>(m_data.size()); }

    // A record's first word counts its bytes.
    static size_t GetRecordWords(uint16_t uFirstWord) { return (uFirstWord + 1u) / 2; }

private:
    bool IsSound() const { return m_ruWrite < m_data.size() && m_ruRead < m_data.size(); }
    size_t GetFilled() const { return (m_ruWrite + m_data.size() - m_ruRead) % m_data.size(); }

    uint16_t& m_ruWrite;
    uint16_t& m_ruRead;
    const std::span<uint16_t> m_data;
};

} // namespace JxTech::PlayedDsp
