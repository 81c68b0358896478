/*
 * Imitates a DSP behind its host port for tests, with an array of words as its memory. The kit
 * reads and writes that memory through ms_stHardware, while Step() plays the DSP's side: it first
 * walks through the boot, then empties the two rings that the kit fills, records what it finds and
 * answers some messages. Send() and SendPacket() fill the rings in the other direction. A mutex
 * guards the memory, and since Step() holds it while Put() takes it again, it must be recursive.
 */
#include "Dim/test/CScriptedDsp.h"

#include <bit>

namespace JxTech
{
namespace
{

constexpr uint16_t uSTATUS = 0x87FF;

CScriptedDsp& Of(void* pHandle)
{
    return *static_cast<CScriptedDsp*>(pHandle);
}

// Where the byte at that offset of the host port lies in the words of this machine.
uint8_t& ByteAt(void* pHandle, uint32_t uOffset, bool bWords)
{
    // On a little-endian machine the high byte of a word lies second, so flipping the lowest
    // offset bit makes the port's bytes come high byte first: 0x1234 reads as 12 34. Whole words
    // need no swap.
    const bool bSwap = !bWords && std::endian::native == std::endian::little;
    return reinterpret_cast<uint8_t*>(Of(pHandle).m_memory.data())[(uOffset ^ bSwap) & 0x1FFFF];
}

void Read(void* pHandle, void* pTo, uint32_t uOffset, uint32_t uCount, bool bWords)
{
    const std::lock_guard lock(Of(pHandle).m_mutex);
    Of(pHandle).m_uWordsRead += (uCount + 1) / 2;
    for (uint32_t uIndex = 0; uIndex < uCount; ++uIndex)
    {
        static_cast<uint8_t*>(pTo)[uIndex] = ByteAt(pHandle, uOffset + uIndex, bWords);
    }
}

void Write(void* pHandle, uint32_t uOffset, const void* pFrom, uint32_t uCount, bool bWords)
{
    const std::lock_guard lock(Of(pHandle).m_mutex);
    for (uint32_t uIndex = 0; uIndex < uCount; ++uIndex)
    {
        ByteAt(pHandle, uOffset + uIndex, bWords) = static_cast<const uint8_t*>(pFrom)[uIndex];
    }
}

} // namespace

// The release sets the boot step to 0, which starts the boot. With a negative step, Step() does
// nothing.
const DIM_HW_IF CScriptedDsp::ms_stHardware{
    .hw_open = [](uint16_t uDsp) -> void* { return ms_apDsps[uDsp]; },
    .hw_copy_dsp2mic = Read,
    .hw_copy_mic2dsp = Write,
    .hw_reset = [](void* pHandle) { ++Of(pHandle).m_uResets; },
    .hw_release = [](void* pHandle) { Of(pHandle).m_nBootStep = 0; },
    .hw_power = [](void* pHandle, bool bDown) { Of(pHandle).m_bPoweredDown = bDown; }};

void CScriptedDsp::Boot()
{
    // The status shown at each boot step. Step() goes on only when the kit has set the last one
    // back to 0.
    constexpr uint16_t auSTATUS[] = {4, 2, 2, 5, 0};

    if (m_nBootStep == 3)
    {
        // Seven words at 0x9000, then six for each ring, so the rings are described at 0x9007,
        // 0x900D, 0x9013 and 0x9019. This must be in place before the status 5 of this step is
        // shown.
        auto it = std::ranges::copy(Words(31, 0x100, 2, 2, 0, 0x20, 2), &m_memory[0x9000]).out;
        for (const SRing* pst : {&m_stMessagesOut, &m_stPacketsOut, &m_stMessagesIn, &m_stPacketsIn})
        {
            const bool bPackets = pst == &m_stPacketsOut || pst == &m_stPacketsIn;
            // Ring starts are given relative to 0x9000: a ring at 0x9100 is described as 0x100.
            it = std::ranges::copy(Words(0, bPackets ? 0x8000 : 7, 0, pst->m_uStart - 0x9000, pst->m_uSize, 0), it).out;
        }
        std::ranges::copy(Words(0, 0x9000, 0, 0x100), &m_memory[0x87F9]);
    }
    if (m_nBootStep == 4)
    {
        Send(0, eMSG_RESTART_INDICATION, m_infoPage);
    }
    m_memory[uSTATUS] = auSTATUS[m_nBootStep++];
}

void CScriptedDsp::Step()
{
    const std::lock_guard lock(m_mutex);
    if (!m_bRuns || m_nBootStep < 0)
    {
        return;
    }
    if (m_nBootStep < 5)
    {
        return m_memory[uSTATUS] == 0 ? Boot() : void();
    }
    for (CWords record; !(record = Take(m_stMessagesIn)).empty();)
    {
        // The view points into record, which therefore has to live until the parts are noted. The
        // mask strips the flag bits from the channel field, so 0x801 becomes 1.
        const SMessageView stMessage{Low(record[1] & 0x7FF), record[2], record[3], std::span(record).subspan(4)};
        stMessage.ForEachPart([&](const SMessageView& rstPart) { Note(rstPart); });
    }
    for (CWords record; !(record = Take(m_stPacketsIn)).empty();)
    {
        // The length counts its own word and the channel word, 4 bytes together: 176 means a
        // packet of 172 bytes.
        dimp_unpack_16to8_be(m_vecPackets.emplace_back(record[0] - 4), std::span(record).subspan(2));
    }
}

void CScriptedDsp::Note(const SMessageView& rst)
{
    m_vecMessages.push_back({rst.m_uId, rst.m_uTransId, rst.m_uAddress, {rst.m_words.begin(), rst.m_words.end()}});
    // Answered even when m_bAcknowledges is off, unlike the messages below.
    if (rst.m_uId == eMSG_HW_CONFIG)
    {
        Send(0, eMSG_READY_INDICATION, {});
    }
    if (m_bAcknowledges &&
        (rst.m_uId == eMSG_OPEN_CHANNEL2 || rst.m_uId == eMSG_CLOSE_CHANNEL2 || rst.m_uId == eMSG_COMMIT_TRANSACTION))
    {
        Send(rst.m_uAddress, eMSG_GENERAL_ACK, {1, rst.m_uId}, rst.m_uTransId);
    }
    if (m_bAcknowledges && rst.m_uId == eMSG_STATUS_REQUEST)
    {
        Send(0, eMSG_STATUS_RESPONSE, m_vecMessages.back().m_words);
    }
}

// Answers an empty record when the read index has caught up with the write index. The first word
// holds the length in bytes, so 9 bytes take 5 words.
CWords CScriptedDsp::Take(const SRing& rst)
{
    uint16_t& ruRead = m_memory[rst.m_uIndexes + 1];
    CWords record(ruRead != m_memory[rst.m_uIndexes] ? (m_memory[rst.m_uStart + ruRead] + 1) / 2 : 0);
    for (uint16_t& ruWord : record)
    {
        ruWord = m_memory[rst.m_uStart + ruRead];
        ruRead = (ruRead + 1) % rst.m_uSize;
    }
    return record;
}

bool CScriptedDsp::Put(const SRing& rst, const CWords& rRecord)
{
    const std::lock_guard lock(m_mutex);
    uint16_t& ruWrite = m_memory[rst.m_uIndexes];
    // One word stays free, because equal indexes mean an empty ring. With 16 words, read index 0
    // and write index 10, there is room for 5. A record that does not fit is refused whole.
    if (rRecord.size() > size_t(m_memory[rst.m_uIndexes + 1] + rst.m_uSize - ruWrite - 1) % rst.m_uSize)
    {
        return false;
    }
    for (const uint16_t uWord : rRecord)
    {
        m_memory[rst.m_uStart + ruWrite] = uWord;
        ruWrite = (ruWrite + 1) % rst.m_uSize;
    }
    return true;
}

bool CScriptedDsp::Send(uint16_t uChannelField, uint16_t uId, const CWords& rWords, uint16_t uTransId)
{
    // The length covers the four header words as well: two words of content give 8 + 4 = 12 bytes.
    CWords record{Low(8 + 2 * rWords.size()), Low(0x800 | uChannelField), uId, uTransId};
    record.insert(record.end(), rWords.begin(), rWords.end());
    return Put(m_stMessagesOut, record);
}

bool CScriptedDsp::SendPacket(uint16_t uChannel, const CBytes& rPacket)
{
    CWords record{Low(rPacket.size() + 4), Low(0x7801 + uChannel)};
    // An odd packet is rounded up to whole words, while the length keeps the exact count: 5 bytes
    // give a length of 9 in 2 + 3 words.
    record.resize(2 + (rPacket.size() + 1) / 2);
    dimp_pack_8to16_be(std::span(record).subspan(2), rPacket);
    return Put(m_stPacketsOut, record);
}

} // namespace JxTech
