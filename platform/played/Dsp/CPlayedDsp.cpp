/*
 * Plays a voice DSP to the host that drives it. Through four registers the host reads and writes a
 * memory of 16-bit words, and a write to the start address begins the boot. Each Step moves the
 * boot on by at most one state; once that is done it obeys messages, hands packets to the channels
 * and mixes their sound. Answers gather in m_vecWaiting and leave at the end of a step, as far as
 * the ring has room. Register access and reset take the bus mutex themselves, while Step counts on
 * its caller for it.
 */
#include "platform/played/Dsp/CPlayedDsp.h"

#include <algorithm>
#include <bit>
#include <cstdio>

namespace JxTech
{

using namespace PlayedDsp;

namespace
{

enum ERegister : size_t
{
    eCONTROL = 0,
    eDATA_AND_NEXT = 2,
    eADDRESS = 4,
    eDATA = 6,
};
constexpr uint16_t uHIGH_HALF_OF_ADDRESS = 0x20;

constexpr uint16_t uSTATUS_AT = 0x87FF;
constexpr uint16_t uLAYOUT_POINTER_AT = 0x87F9;
constexpr uint16_t uLAYOUT_AT = 0x9000;
constexpr uint16_t uRAM_TEST_AT = 0xEEE0;
constexpr uint16_t uSTART_AT = 0xF000;

// The DSP posts a nonzero word at uSTATUS_AT and the host writes eSERVED when it has acted on it;
// until then Boot stays where it is.
enum EStatus : uint16_t
{
    eSERVED = 0,
    eNEXT_BLOCK = 2,
    eLOADER_RUNS = 4,
    eIMAGE_RUNS = 5,
};

constexpr uint16_t auLAYOUT_POINTER[] = {0, uLAYOUT_AT, 0, 0x0100};
// Offsets count from uLAYOUT_AT: 0x0040 in the first ring is 0x9040, the address given to
// m_messagesOut. Offsets and sizes must agree with the constructor arguments in the header, or
// host and DSP would use different memory.
constexpr uint16_t auLAYOUT[] = {
    0x001F, 0x0100, 0x0002, 0x0002, 0x0000, 0x0020, 0x0002, // Four plain rings:
    0x0000, 0x0007, 0x0000, 0x0040, 0x0200, 0x0000,         // messages to the host,
    0x0000, 0x8000, 0x0000, 0x0240, 0x2000, 0x0000,         // packets to the host,
    0x0000, 0x0007, 0x0000, 0x2240, 0x0200, 0x0000,         // messages from it,
    0x0000, 0x8000, 0x0000, 0x2440, 0x2000, 0x0000,         // packets from it.
};
constexpr uint16_t auINFORMATION[48] = {
    0xC000, 0x0000, 0x0001, 0x0000, 0x0000, 0x0000, 0x504C, 0x4159, 0x000B, 0x0000, 0x8602,
    0x0000, 0x0010, 0x0080, 0x0000, 0x0000, 0x0047, 0x003F, 0x0090, 0x0008, 0x2000, 0x0000,
    0x0000, 0x0000, 0x0000, 0x006C, 0x0000, 0x0001, 0x6341, 0x0000, 0x0000, 0x0030,
};

// A record's second word is its type and the channel plus one; 0 there is the DSP itself.
constexpr uint16_t uCHANNEL_FIELD = 0x7FF;
constexpr uint16_t uCONTROL_RECORD = 0x0800;
constexpr uint16_t uPACKET_RECORD = 0x7800;
// Adding one wraps it to 0 in 16 bits, which is the field of the DSP itself.
constexpr uint16_t uDSP_ITSELF = UINT16_MAX; // As a channel.
constexpr size_t uMESSAGE_HEAD = 4;
constexpr size_t uPACKET_HEAD = 2;

} // namespace

// Shares ownership of the DSP, so a mapping that is still in use keeps it alive.
class CPlayedDsp::CRegisters final : public IDspRegisters
{
public:
    explicit CRegisters(std::shared_ptr<CPlayedDsp> spDsp) : m_spDsp(std::move(spDsp)) {}

    uint16_t Read(size_t uOffset) override { return m_spDsp->ReadRegister(uOffset); }
    void Write(size_t uOffset, uint16_t uWord) override { m_spDsp->WriteRegister(uOffset, uWord); }

private:
    const std::shared_ptr<CPlayedDsp> m_spDsp;
};

// The device

std::optional<ssize_t> CPlayedDsp::Write(const void* pData, size_t uSize)
{
    if (std::string_view(static_cast<const char*>(pData), uSize).starts_with("reset"))
    {
        const std::lock_guard lock(m_spBus->m_mutex);
        m_eState = eHALTED;
        m_memory = {};
        m_vecWaiting.clear();
        m_aupChannels = {};
        m_auSources = {};
    }
    return uSize;
}

// Its registers lie at the start of the window, and are read where they are written.
std::optional<int> CPlayedDsp::Control(unsigned long uRequest, void*)
{
    return uRequest == 7 || uRequest == 8 ? std::optional(0) : std::nullopt;
}

std::unique_ptr<IDspRegisters> CPlayedDsp::MapDspRegisters()
{
    return std::make_unique<CRegisters>(shared_from_this());
}

uint16_t CPlayedDsp::ReadRegister(size_t uOffset)
{
    const std::lock_guard lock(m_spBus->m_mutex);
    switch (uOffset)
    {
    case eCONTROL:
        return m_uControl;
    case eADDRESS:
        return m_uAddress;
    case eDATA:
        return m_memory[m_uAddress];
    case eDATA_AND_NEXT:
        // The address moves on after the access, so a block needs it set only once; past 0xFFFF it
        // wraps to 0.
        return m_memory[m_uAddress++];
    default:
        return 0;
    }
}

void CPlayedDsp::WriteRegister(size_t uOffset, uint16_t uWord)
{
    const std::lock_guard lock(m_spBus->m_mutex);
    if (uOffset == eCONTROL)
    {
        m_uControl = uWord;
    }
    else if (uOffset == eADDRESS && (m_uControl & uHIGH_HALF_OF_ADDRESS) == 0)
    {
        m_uAddress = uWord;
    }
    else if (uOffset == eDATA || uOffset == eDATA_AND_NEXT)
    {
        m_memory[m_uAddress] = uWord;
        // The write itself is the signal, whatever the word. In any other state this address is
        // plain memory.
        if (m_uAddress == uSTART_AT && m_eState == eHALTED)
        {
            Start();
        }
        m_uAddress += uOffset == eDATA_AND_NEXT;
    }
}

// Boot

void CPlayedDsp::Start()
{
    constexpr uint16_t uRAM_TEST_ASKED = 0x1234;
    constexpr uint16_t uRAM_GOOD = 0xC0C0;
    // A RAM test is answered without booting. The DSP stays halted, and as the word is now
    // uRAM_GOOD, the next write to the start address boots it, unless the host asks for the test
    // again.
    if (m_memory[uRAM_TEST_AT] == uRAM_TEST_ASKED)
    {
        m_memory[uRAM_TEST_AT] = uRAM_GOOD;
        return;
    }
    m_memory[uSTATUS_AT] = eLOADER_RUNS;
    m_eState = eSTARTED;
}

// The image is one block: the second time that the host is asked for one, it has no more.
void CPlayedDsp::Boot()
{
    if (m_memory[uSTATUS_AT] != eSERVED)
    {
        return;
    }
    // Counts on the order of EState. The status goes 4, 2, 2, 5, and each word waits for the host
    // to clear it.
    m_eState = static_cast<EState>(m_eState + 1);
    if (m_eState == eRESTARTED)
    {
        SendMessage(uDSP_ITSELF, eRESTART_INDICATION, 0, auINFORMATION);
    }
    else if (m_eState == eANNOUNCED)
    {
        std::ranges::copy(auLAYOUT, &m_memory[uLAYOUT_AT]);
        std::ranges::copy(auLAYOUT_POINTER, &m_memory[uLAYOUT_POINTER_AT]);
        m_memory[uSTATUS_AT] = eIMAGE_RUNS;
    }
    else
    {
        m_memory[uSTATUS_AT] = eNEXT_BLOCK;
    }
}

// A step

void CPlayedDsp::Step(TTimeSlots& raSlots)
{
    if (m_eState >= eRESTARTED)
    {
        // Messages come first, so that a channel opened in this step already gets its packets and
        // sound.
        TakeMessages();
        TakePackets();
        ExchangeSound(raSlots);
    }
    else if (m_eState != eHALTED)
    {
        Boot();
    }
    FlushMessages();
}

void CPlayedDsp::TakeMessages()
{
    constexpr size_t uPART_HEAD = 3; // Of a compound: id, transaction, length.
    std::array<uint16_t, 256> auBuffer;
    bool bRefused = false;
    for (std::span<const uint16_t> record; !(record = m_messagesIn.Read(auBuffer, bRefused)).empty();)
    {
        if (record.size() < uMESSAGE_HEAD)
        {
            bRefused = true;
            continue;
        }
        const uint16_t uChannelField = record[1] & uCHANNEL_FIELD;
        std::span<const uint16_t> rest = record.subspan(uMESSAGE_HEAD);
        if (record[2] != eCOMPOUND)
        {
            Obey(uChannelField, {record[2], record[3], rest});
            continue;
        }
        // A part's length is in words and includes its head: with 8 words left, a length of 5
        // gives two words of body and leaves 3. A length below 3 or beyond the rest ends the loop;
        // the parts before it have been obeyed by then, and the words left over count as a
        // refusal.
        for (; rest.size() >= uPART_HEAD && rest[2] >= uPART_HEAD && rest[2] <= rest.size();
             rest = rest.subspan(rest[2]))
        {
            Obey(uChannelField, {rest[0], rest[1], rest.subspan(uPART_HEAD, rest[2] - uPART_HEAD)});
        }
        bRefused = bRefused || !rest.empty();
    }
    if (bRefused)
    {
        fputs("The played DSP has refused a message: its length is wrong.\n", stderr);
    }
}

void CPlayedDsp::TakePackets()
{
    std::array<uint16_t, uPACKET_HEAD + uLONGEST_PACKET / 2> auBuffer;
    // libsrtp wants a packet on a 32-bit boundary and works on it in place.
    alignas(4) std::array<uint8_t, uLONGEST_PACKET> auPacket;
    bool bRefused = false; // A peer decides how long a packet is: nothing to tell.
    for (std::span<const uint16_t> record; !(record = m_packetsIn.Read(auBuffer, bRefused)).empty();)
    {
        // Field 0, the DSP itself, wraps to a huge number and fails the range check.
        const size_t uChannel = (record[1] & uCHANNEL_FIELD) - 1u;
        if (uChannel < uCHANNELS && m_aupChannels[uChannel] != nullptr && record[0] > 2 * uPACKET_HEAD)
        {
            const SMessage stBytes{.m_words = record};
            const size_t uSize = record[0] - 2 * uPACKET_HEAD;
            for (size_t u = 0; u < uSize; ++u)
            {
                auPacket[u] = stBytes.GetByte(uPACKET_HEAD, u);
            }
            m_aupChannels[uChannel]->Receive({auPacket.data(), uSize});
        }
    }
}

void CPlayedDsp::Obey(uint16_t uChannelField, const SMessage& rstMessage)
{
    const uint16_t uChannel = uChannelField - 1;
    // Taken only once, since it moves the state on to eREADY. Before that, everything else is
    // dropped unanswered.
    if (rstMessage.m_uId == eHW_CONFIG && m_eState == eRESTARTED)
    {
        m_eState = eREADY;
        SendMessage(uDSP_ITSELF, eREADY_INDICATION, rstMessage.m_uTransaction, {});
    }
    else if (!IsReady())
    {
        return;
    }
    else if (rstMessage.m_uId == eSTATUS_REQUEST)
    {
        SendMessage(uDSP_ITSELF, eSTATUS_RESPONSE, rstMessage.m_uTransaction,
                    std::array{rstMessage[0], rstMessage[1], rstMessage[2], rstMessage[3]});
    }
    else if (rstMessage.m_uId == eCONN_REQ2)
    {
        Connect(rstMessage);
    }
    else if (uChannel < uCHANNELS && (rstMessage.m_uId == eOPEN_CHANNEL2 || rstMessage.m_uId == eCLOSE_CHANNEL2))
    {
        Open(uChannel, rstMessage.m_uId == eOPEN_CHANNEL2);
        // Acknowledged also when there was nothing to close, or when an open channel has been
        // replaced by a new one.
        SendMessage(uChannel, eGENERAL_ACK, rstMessage.m_uTransaction, std::array<uint16_t, 2>{1, rstMessage.m_uId});
    }
    else if (uChannel < uCHANNELS && m_aupChannels[uChannel] != nullptr)
    {
        m_aupChannels[uChannel]->Obey(rstMessage);
    }
}

// Undoes earlier connections of both sides and lets them hear each other. For channel 3, bits 6
// and 7 vanish from the sources of every side, then side 6 hears side 7 and side 7 hears side 6.
// Closing does the same, but ExchangeSound passes over closed sides.
void CPlayedDsp::Open(uint16_t uChannel, bool bOpen)
{
    const size_t uLine = 2 * uChannel;
    const size_t uNetwork = uLine + 1;
    for (uint32_t& ruSources : m_auSources)
    {
        ruSources &= ~(1u << uLine | 1u << uNetwork);
    }
    m_auSources[uLine] = 1u << uNetwork;
    m_auSources[uNetwork] = 1u << uLine;
    m_aupChannels[uChannel] = bOpen ? std::make_unique<CDspChannel>(static_cast<IHost&>(*this), uChannel) : nullptr;
}

// The first word counts triples of kind, source channel and target channel, with channels from 0.
// Bit 0 of the kind picks the network side of the source, bit 2 that of the target. So 0x0001, 2,
// 5 gives source 5 and target 10: the line side of channel 5 hears the network side of channel 2,
// but not the other way round. An incomplete triple at the end is ignored.
void CPlayedDsp::Connect(const SMessage& rstMessage)
{
    constexpr uint16_t uCUT = 0x300;
    for (size_t uAt = 1, uLeft = rstMessage[0]; uLeft != 0 && uAt + 2 < rstMessage.m_words.size(); uAt += 3, --uLeft)
    {
        const uint16_t uKind = rstMessage[uAt];
        const size_t uSource = 2 * rstMessage[uAt + 1] + (uKind & 1);
        const size_t uTarget = 2 * rstMessage[uAt + 2] + (uKind >> 2 & 1);
        if (uSource < m_auSources.size() && uTarget < m_auSources.size())
        {
            m_auSources[uTarget] &= ~(1u << uSource);
            m_auSources[uTarget] |= (uKind & uCUT) == uCUT ? 0 : 1u << uSource;
        }
    }
}

void CPlayedDsp::ExchangeSound(TTimeSlots& raSlots)
{
    // Frames of closed channels are not filled; uOpenSides keeps mixFor away from them.
    std::array<TFrame, 2 * uCHANNELS> aHeard;
    uint32_t uOpenSides = 0;
    for (size_t u = 0; u < uCHANNELS; ++u)
    {
        if (m_aupChannels[u] != nullptr)
        {
            m_aupChannels[u]->Listen(raSlots, aHeard[2 * u], aHeard[2 * u + 1]);
            uOpenSides |= 3u << 2 * u;
        }
    }

    const auto mixFor = [&](size_t uSide) {
        TFrame sum{};
        for (uint32_t uSources = m_auSources[uSide] & uOpenSides; uSources != 0; uSources &= uSources - 1)
        {
            AddSound(sum, aHeard[std::countr_zero(uSources)]);
        }
        return sum;
    };
    // A second pass, since a channel may hear any other and all have to listen before the first
    // speaks.
    for (size_t u = 0; u < uCHANNELS; ++u)
    {
        if (m_aupChannels[u] != nullptr)
        {
            m_aupChannels[u]->Speak(raSlots, mixFor(2 * u), mixFor(2 * u + 1));
        }
    }
}

// To the host

void CPlayedDsp::SendMessage(uint16_t uChannel, EReport eId, uint16_t uTransaction, std::span<const uint16_t> words)
{
    constexpr size_t uMOST_WAITING = 0x10000; // Nobody is listening any more.
    if (m_vecWaiting.size() < uMOST_WAITING)
    {
        const uint16_t uChannelField = uChannel + 1;
        m_vecWaiting.insert(m_vecWaiting.end(),
                            {static_cast<uint16_t>(2 * (uMESSAGE_HEAD + words.size())),
                             static_cast<uint16_t>(uCONTROL_RECORD + uChannelField), eId, uTransaction});
        m_vecWaiting.insert(m_vecWaiting.end(), words.begin(), words.end());
    }
}

void CPlayedDsp::FlushMessages()
{
    auto it = m_vecWaiting.begin();
    // A record that finds no room stops the loop, so the order is kept and the rest is tried again
    // in the next step.
    while (it != m_vecWaiting.end() && m_eState != eHALTED && m_messagesOut.Write({it, CDspRing::GetRecordWords(*it)}))
    {
        it += CDspRing::GetRecordWords(*it);
    }
    m_vecWaiting.erase(m_vecWaiting.begin(), it);
}

void CPlayedDsp::SendPacket(uint16_t uChannel, std::span<const uint8_t> packet)
{
    std::array<uint16_t, uPACKET_HEAD + uLONGEST_PACKET / 2> auRecord;
    auRecord[0] = static_cast<uint16_t>(2 * uPACKET_HEAD + packet.size());
    auRecord[1] = uPACKET_RECORD + uChannel + 1;
    // The result is ignored: unlike a message, a packet without room is lost.
    m_packetsOut.Write({auRecord.data(), uPACKET_HEAD + PackBytes(packet, std::span(auRecord).subspan(uPACKET_HEAD))});
}

// For tests

size_t CPlayedDsp::CountOpenChannels() const
{
    return uCHANNELS - std::count(m_aupChannels.begin(), m_aupChannels.end(), nullptr);
}

void CPlayedDsp::SendAlarm()
{
    constexpr uint16_t auSOFTWARE_FAULT[] = {0x2000, 0};
    SendMessage(uDSP_ITSELF, eALARM_INDICATION, 0, auSOFTWARE_FAULT);
}

void CPlayedDsp::WriteBadIndex()
{
    m_messagesOut.Spoil();
}

std::string CPlayedDsp::Do(std::string_view verb)
{
    if (verb == "halt")
    {
        // Memory, channels and waiting messages stay as they are until a reset clears them.
        FallSilent();
    }
    else if (verb == "alarm")
    {
        SendAlarm();
    }
    else if (verb == "garble")
    {
        WriteBadIndex();
    }
    else
    {
        return "a DSP knows halt, alarm and garble";
    }
    return {};
}

} // namespace JxTech
