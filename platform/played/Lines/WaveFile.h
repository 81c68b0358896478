#pragma once

#include "platform/played/Sound.h"

#include <cstdio>
#include <vector>

namespace JxTech
{

// Reads a file of 8 kHz, mono, in 16 bits or G.711. Answers what is wrong with it, or null.
const char* ReadWaveFile(const std::string& rstrPath, std::vector<int16_t>& rvecSamples);

// Writes one of 16 bits.
class CWaveWriter
{
public:
    CWaveWriter() = default;
    ~CWaveWriter() { Close(); }
    CWaveWriter(const CWaveWriter&) = delete;
    CWaveWriter& operator=(const CWaveWriter&) = delete;

    bool Open(const std::string& rstrPath);
    void Write(const TFrame& rFrame); // Nothing while it is not open.
    void Close();

private:
    void WriteHeader();

    std::FILE* m_pFile = nullptr;
    uint32_t m_uBytes = 0;
};

} // namespace JxTech
