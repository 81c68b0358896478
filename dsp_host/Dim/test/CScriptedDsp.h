#pragma once

#include "Dim/Core/Message.h"
#include "DimApi/DimHost.h"

#include <mutex>
#include <vector>

namespace JxTech
{

using CWords = std::vector<uint16_t>;
using CBytes = std::vector<uint8_t>;

struct SSeenMessage
{
    uint16_t m_uId;
    uint16_t m_uTransId;
    uint16_t m_uChannelField;
    CWords m_words;
};

// A DSP that boots, acknowledges, and otherwise only notes what it gets and sends what a test tells it to.
class CScriptedDsp
{
public:
    struct SRing
    {
        uint16_t m_uIndexes, m_uStart, m_uSize;
    };

    static const DIM_HW_IF ms_stHardware;
    static inline CScriptedDsp* ms_apDsps[2];

    void Step();
    bool Send(uint16_t uChannelField, uint16_t uId, const CWords& rWords, uint16_t uTransId = 0);
    bool SendPacket(uint16_t uChannel, const CBytes& rPacket);
    bool Put(const SRing& rstRing, const CWords& rRecord); // False when it has no room.

    std::recursive_mutex m_mutex;
    CWords m_memory = CWords(0x10000);
    SRing m_stMessagesOut{0x9021, 0x9040, 0x200};
    SRing m_stPacketsOut{0x9023, 0x9240, 0x2000};
    SRing m_stMessagesIn{0x9025, 0xB240, 0x200};
    SRing m_stPacketsIn{0x9027, 0xB440, 0x2000};
    CWords m_infoPage{0xC000, 0,    1,    0, 0,      0, 0x504C, 0x4159, 11, 0,   0x8602, 0, 16,     128, 0, 0,
                      0x47,   0x3F, 0x90, 8, 0x2000, 0, 0,      0,      0,  108, 0,      1, 0x6341, 0,   0, 0x30};
    bool m_bRuns = true;
    bool m_bAcknowledges = true;

    std::vector<SSeenMessage> m_vecMessages; // The parts of a compound each on their own.
    std::vector<CBytes> m_vecPackets;
    size_t m_uWordsRead = 0;
    size_t m_uResets = 0;
    bool m_bPoweredDown = false;

private:
    void Boot();
    void Note(const SMessageView& rstMessage);
    CWords Take(const SRing& rstRing);

    int m_nBootStep = -1;
};

} // namespace JxTech
