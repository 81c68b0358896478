#pragma once

#include <array>
#include <cstdint>

// The two companding laws of ITU-T G.711.
namespace JxTech
{

uint8_t linear2alaw(int16_t nSample);
int16_t alaw2linear(uint8_t uCode);
uint8_t linear2ulaw(int16_t nSample);
int16_t ulaw2linear(uint8_t uCode);
uint8_t alaw2ulaw(uint8_t uCode);
uint8_t ulaw2alaw(uint8_t uCode);

// One law as tables, for the mixer. Only a unit that mixes pays for them: they are made when they are first asked for.
class CRtpPayloadConverter
{
public:
    static const CRtpPayloadConverter& Ulaw();
    static const CRtpPayloadConverter& Alaw();

    int16_t Decode(uint8_t uCode) const { return m_anSamples[uCode]; }
    uint8_t Encode(int16_t nSample) const { return m_auCodes[static_cast<uint16_t>(nSample)]; }

private:
    CRtpPayloadConverter(uint8_t (*pfnEncode)(int16_t), int16_t (*pfnDecode)(uint8_t));

    std::array<int16_t, 0x100> m_anSamples;
    std::array<uint8_t, 0x10000> m_auCodes;
};

} // namespace JxTech
