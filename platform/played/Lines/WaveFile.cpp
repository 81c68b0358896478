/*
 * Turns WAV files into linear 16-bit samples, and frames of sound into WAV files. The reader takes
 * the whole file into memory, looks up the chunks "fmt " and "data" and refuses a format other
 * than 8 kHz mono. The writer puts down a header with a data size of 0 when it opens, appends
 * frames, and on closing goes back to the start to write the header again with the true size.
 */
#include "platform/played/Lines/WaveFile.h"

#include <filesystem>
#include <fstream>
#include <spandsp.h>
#include <sstream>
#include <sys/stat.h>

namespace JxTech
{

namespace
{

constexpr uint32_t uRATE = 1000 * uSAMPLES_PER_MS;

enum EFormat : uint16_t
{
    eLINEAR = 1,
    eA_LAW = 6,
    eMU_LAW = 7,
};

// Little-endian; what lies behind the end reads as 0.
uint32_t GetNumber(std::string_view bytes, size_t uAt, size_t uSize)
{
    uint32_t uNumber = 0;
    for (size_t u = 0; u < uSize && uAt + u < bytes.size(); ++u)
    {
        uNumber |= uint32_t{static_cast<uint8_t>(bytes[uAt + u])} << 8 * u;
    }
    return uNumber;
}

void PutNumber(std::FILE* pFile, uint32_t uNumber, size_t uSize)
{
    for (size_t u = 0; u < uSize; ++u)
    {
        // Low byte first. Without the stream's lock, so no other thread may use the file
        // meanwhile.
        putc_unlocked(static_cast<uint8_t>(uNumber >> 8 * u), pFile);
    }
}

std::string_view FindChunk(std::string_view file, std::string_view name)
{
    // The first chunk lies behind the 12 bytes of "RIFF", size and "WAVE". The position has 64
    // bits, so that adding a 32-bit size cannot wrap it.
    for (uint64_t uAt = 12; uAt + 8 <= file.size();)
    {
        const uint64_t uSize = GetNumber(file, uAt + 4, 4);
        if (file.substr(uAt, 4) == name)
        {
            // A size that reaches beyond the end is cut by substr, so a truncated chunk yields
            // what is there.
            return file.substr(uAt + 8, uSize);
        }
        // Chunks are padded to an even length: one of 5 bytes moves on by 8 + 5 + 1 = 14.
        uAt += 8 + uSize + uSize % 2;
    }
    return {};
}

} // namespace

const char* ReadWaveFile(const std::string& rstrPath, std::vector<int16_t>& rvecSamples)
{
    constexpr uintmax_t uLARGEST = 64 << 20;
    std::error_code error;
    const uintmax_t uSize = std::filesystem::file_size(rstrPath, error);
    std::ifstream stream;
    if (error || (stream.open(rstrPath, std::ios::binary), !stream))
    {
        return "it cannot be read";
    }
    if (uSize > uLARGEST)
    {
        return "it is larger than 64 MiB";
    }
    std::ostringstream content;
    content << stream.rdbuf();

    const std::string_view format = FindChunk(content.view(), "fmt ");
    // Without a "fmt " chunk this reads 0, which is refused below.
    const uint32_t uFormat = GetNumber(format, 0, 2);
    const size_t uWidth = uFormat == eLINEAR ? 2 : 1;
    if (!content.view().starts_with("RIFF") || (uFormat != eLINEAR && uFormat != eA_LAW && uFormat != eMU_LAW) ||
        GetNumber(format, 2, 2) != 1 || GetNumber(format, 4, 4) != uRATE || GetNumber(format, 14, 2) != 8 * uWidth)
    {
        return "it is no WAV file of 8 kHz, mono, in 16 bits or G.711";
    }

    const std::string_view data = FindChunk(content.view(), "data");
    // Samples are appended to what the vector holds; an odd last byte of 16-bit data is left out.
    for (size_t uAt = 0; uAt + uWidth <= data.size(); uAt += uWidth)
    {
        const uint32_t uSample = GetNumber(data, uAt, uWidth);
        rvecSamples.push_back(uFormat == eLINEAR  ? static_cast<int16_t>(uSample)
                              : uFormat == eA_LAW ? alaw_to_linear(static_cast<uint8_t>(uSample))
                                                  : ulaw_to_linear(static_cast<uint8_t>(uSample)));
    }
    return nullptr;
}

bool CWaveWriter::Open(const std::string& rstrPath)
{
    // A pipe would hold up the board.
    struct stat status;
    if (stat(rstrPath.c_str(), &status) == 0 && !S_ISREG(status.st_mode))
    {
        return false;
    }
    m_pFile = std::fopen(rstrPath.c_str(), "we");
    if (m_pFile != nullptr)
    {
        m_uBytes = 0;
        WriteHeader();
    }
    return m_pFile != nullptr;
}

void CWaveWriter::Write(const TFrame& rFrame)
{
    // Stopping near 2 GiB keeps 36 + m_uBytes within the 32 bits of the header.
    constexpr uint32_t uMOST_BYTES = INT32_MAX;
    if (m_pFile == nullptr || m_uBytes >= uMOST_BYTES)
    {
        return;
    }
    for (const int16_t nSample : rFrame)
    {
        PutNumber(m_pFile, static_cast<uint16_t>(nSample), 2);
    }
    m_uBytes += sizeof rFrame;
}

void CWaveWriter::Close()
{
    if (m_pFile != nullptr)
    {
        // The header has the same 44 bytes as the first one and covers exactly that. The
        // destructor comes here too, and finds null after an earlier Close.
        std::rewind(m_pFile);
        WriteHeader();
        std::fclose(m_pFile);
        m_pFile = nullptr;
    }
}

void CWaveWriter::WriteHeader()
{
    std::fputs("RIFF", m_pFile);
    // What follows this number: 36 bytes of header and the sound. 100 frames of 160 bytes give
    // 16036.
    PutNumber(m_pFile, 36 + m_uBytes, 4);
    std::fputs("WAVEfmt ", m_pFile);
    // The size of the format; its kind and the channels; samples and bytes a second; bytes and bits of a sample.
    for (const uint32_t uNumber : {16u, eLINEAR | 1u << 16, uRATE, 2 * uRATE, 2u | 16u << 16})
    {
        PutNumber(m_pFile, uNumber, 4);
    }
    std::fputs("data", m_pFile);
    PutNumber(m_pFile, m_uBytes, 4);
}

} // namespace JxTech
