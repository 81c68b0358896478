#pragma once

#include <cstdint>
#include <span>

namespace JxTech::PlayedDsp
{

// The played DSP has its own numbers: a wrong one in the host's tables shows.
enum EOrder : uint16_t
{
    eDISABLE_TONE_DET = 1,
    eENABLE_TONE_DET = 4,
    eIDLE_MODE = 5,
    eSTATUS_REQUEST = 8,
    eTONE_OFF = 9,
    eTONE_ON = 10,
    eBIDIR_SIL_DET = 45,
    eCALLER_ID_CTRL = 47,
    ePROFILE_DEFINE = 56,
    ePCMPKT_TRACE = 71,
    eSEND_P2P_PACKET = 76,
    eHW_CONFIG = 80,
    eDIGITSIG_RQST = 90,
    eVOICE_MODE2 = 2050,
    eOPEN_CHANNEL2 = 2051,
    eCLOSE_CHANNEL2 = 2052,
    eVP_CONFIG = 2054,
    eTDM_CONFIG = 2057,
    eCHANNEL_STATE = 2058,
    eENCAP_CONFIG = 2059,
    eENCODE_CONFIG = 2060,
    eP2P_TO_PKT_CONFIG = 2062,
    eDIGIT_ACTIONS_CONFIG = 2063,
    eMULTI_TONE_DETECT_CONFIG = 2064,
    eMFDET_CONFIG = 2065,
    eSTATS_REQ = 2067,
    eFAX_RELAY_MODE2 = 2072,
    eCONN_REQ2 = 2085,
    eSECURITY_CTRL = 2088,
    eSECURITY_KEY_CTRL = 2089,
    eCOMPOUND = 0x6000,
};

enum EReport : uint16_t
{
    eVP_STAT = 65,
    eERROR_STAT = 66,
    eRXTX_STAT = 67,
    eFAX_RELAY_STAT = 70,
    ePCM_SAMPLES = 71,
    eREADY_INDICATION = 80,
    eALARM_INDICATION = 97,
    eDTMF_DIGIT = 99,
    eRESTART_INDICATION = 100,
    eSTATUS_RESPONSE = 101,
    eTONE_DETECT = 102,
    eFAX_CLEARDOWN = 103,
    eSILENCE_DETECTED = 106,
    eCALLER_ID_RESPONSE = 108,
    eRECEIVE_P2P_PACKET = 109,
    eGENERAL_ACK = 117,
    eGEN_DONE = 118,
    eVQM_STAT = 129,
    eSECURITY_STATS = 135,
};

// A message from the host. The words behind its end read as 0.
struct SMessage
{
    uint16_t m_uId = 0;
    uint16_t m_uTransaction = 0;
    std::span<const uint16_t> m_words;

    uint16_t operator[](size_t uWord) const { return uWord < m_words.size() ? m_words[uWord] : 0; }
    bool Has(unsigned uBit) const { return (*this)[0] >> uBit & 1; } // The first word says which others count.
    uint32_t GetLong(size_t uWord) const { return uint32_t{(*this)[uWord]} << 16 | (*this)[uWord + 1]; }
    uint8_t GetByte(size_t uWord, size_t uByte) const
    {
        return static_cast<uint8_t>((*this)[uWord + uByte / 2] >> (uByte % 2 == 0 ? 8 : 0));
    }
};

// Two bytes to a word, the first in the high half. Answers the words that it has filled.
inline size_t PackBytes(std::span<const uint8_t> bytes, std::span<uint16_t> words)
{
    for (size_t u = 0; u < bytes.size(); u += 2)
    {
        words[u / 2] = static_cast<uint16_t>(bytes[u] << 8 | (u + 1 < bytes.size() ? bytes[u + 1] : 0));
    }
    return (bytes.size() + 1) / 2;
}

// Where a channel's messages and packets go.
class IHost
{
public:
    virtual void SendMessage(uint16_t uChannel, EReport eId, uint16_t uTransaction,
                             std::span<const uint16_t> words) = 0;
    virtual void SendPacket(uint16_t uChannel, std::span<const uint8_t> packet) = 0;

protected:
    ~IHost() = default;
};

inline constexpr size_t uLONGEST_PACKET = 1500;

} // namespace JxTech::PlayedDsp
