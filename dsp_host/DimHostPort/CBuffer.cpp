/*
 * Carries messages and packets through ring buffers in a DSP's memory. On the way out, SendPacket
 * and SendMessage get a cursor from BeginWrite, write a header and the content through it and hand
 * it to EndWrite. On the way in, DeliverMessage and DeliverPackets look at a record's header, let
 * TakeRecord cut the record out and offer the content to m_pResponse, which may refuse it.
 * IsDescribed picks between two layouts: a described record gives its length in bytes, a built-in
 * one in 16-bit words. m_stRecord keeps what is known of the record at hand for the dump that Fail
 * makes.
 */
#include "DimHostPort/CBuffer.h"

#include "DimOs/Spy.h"

#include <algorithm>
#include <bit>

namespace JxTech
{
namespace
{

// In a described layout the second word of a record is its type, which is the number of its class bit, and a channel.
constexpr unsigned uTYPE_SHIFT = 11;
constexpr uint16_t uCHANNEL_MASK = 0x7FF;
constexpr uint16_t uTYPE_EMPTY = 10;
// One bit for each type that is accepted: 0 to 3, 8, 9 and 15.
constexpr uint16_t uKNOWN_CLASSES = 0x830F;

// The record's header counts toward this limit.
constexpr uint32_t uMAX_PACKET_RECORD_WORDS = 893;

// Type 9 gives 0x0200. A type from 16 to 31 shifts every known bit out and so ends as unknown too.
uint16_t ClassOfType(uint16_t uType)
{
    if ((uKNOWN_CLASSES >> uType & 1) == 0)
    {
        DimSpy(4, "DIM: Err. Packet type (0x%04x) is not supported!", uType);
        return 0xFFFF;
    }
    return static_cast<uint16_t>(1u << uType);
}

// Class 0x0200 with channel field 5 gives 9 << 11 | 5 = 0x4805. A class that is unknown, or not
// exactly one bit, still yields a word, with type 31, which ClassOfType does not accept.
uint16_t TypeWord(uint16_t uClass, uint16_t uChannelField)
{
    unsigned uType = std::countr_zero(uClass);
    if (!std::has_single_bit(uClass) || (uClass & uKNOWN_CLASSES) == 0)
    {
        DimSpy(4, "DIM: Err. Packet class (0x%04x) is not supported!", uClass);
        uType = 31;
    }
    return static_cast<uint16_t>(uType << uTYPE_SHIFT | (uChannelField & uCHANNEL_MASK));
}

} // namespace

void SHostPort::Read(void* pTo, uint32_t uOffset, size_t uBytes, bool bWords) const
{
    m_pHardware->hw_copy_dsp2mic(m_pHandle, pTo, uOffset, static_cast<uint32_t>(uBytes), bWords);
}

void SHostPort::Write(uint32_t uOffset, const void* pFrom, size_t uBytes, bool bWords) const
{
    m_pHardware->hw_copy_mic2dsp(m_pHandle, uOffset, pFrom, static_cast<uint32_t>(uBytes), bWords);
}

// The DSP may change the word while it is being read, so a value counts once two reads in a row
// agree: reads of 5, 6, 6 answer 6. After the last permitted read the latest value is returned as
// it is.
uint16_t SHostPort::dimp_lo_mgr_word_read(uint32_t uOffset) const
{
    // A word that never comes to rest must not stop the poll.
    constexpr int nMAX_READS = 16;

    uint16_t uWord = 0xBEEF;
    for (int nRead = 0; nRead < nMAX_READS; ++nRead)
    {
        const uint16_t uBefore = uWord;
        Read(&uWord, uOffset, 2, true);
        if (uWord == uBefore)
        {
            break;
        }
    }
    return uWord;
}

// Splits a transfer where the ring ends: with a size of 100 and a position of 90, 20 bytes go as
// 10 at 90 and 10 at 0. uBytes must not exceed m_uAllowed, or the subtraction wraps round; Read,
// Write and Take see to that before they call.
template <class TTransfer>
void CCursor::Move(size_t uBytes, TTransfer fnTransfer)
{
    m_uAllowed -= static_cast<uint32_t>(uBytes);
    for (size_t uDone = 0; uDone < uBytes;)
    {
        const size_t uPiece = std::min<size_t>(uBytes - uDone, m_uSize - m_uPosition);
        fnTransfer(m_uStart + m_uPosition, uDone, uPiece);
        m_uPosition = static_cast<uint32_t>((m_uPosition + uPiece) % m_uSize);
        uDone += uPiece;
    }
}

// Reading past the permitted end is no error: the missing bytes come out as zero, so a short
// record gives zeros for the fields it lacks.
void CCursor::Read(std::span<std::byte> data, bool bWords)
{
    const size_t uBytes = std::min<size_t>(data.size(), m_uAllowed);
    Move(uBytes, [&](uint32_t uAt, size_t uDone, size_t uPiece) { m_rstPort.Read(&data[uDone], uAt, uPiece, bWords); });
    std::ranges::fill(data.subspan(uBytes), std::byte{0});
}

void CCursor::Write(std::span<const std::byte> data, bool bWords)
{
    // Here an overlong write is fatal, so a sender whose length comes from outside has to compare
    // it with GetAllowed first, as SendPacket does.
    if (data.size() > m_uAllowed)
    {
        gg_fatal_error(GG_ERR_INTERNAL, "Message length is greater that the size of mailbox");
    }
    Move(data.size(),
         [&](uint32_t uAt, size_t uDone, size_t uPiece) { m_rstPort.Write(uAt, &data[uDone], uPiece, bWords); });
}

// Cuts the next bytes off as a cursor of their own and moves this one behind them. The copy is
// made before the move, so it still stands at the start of the part. A request for more than is
// left gets what is left.
CCursor CCursor::Take(size_t uBytes)
{
    CCursor part = *this;
    part.m_uAllowed = static_cast<uint32_t>(std::min<size_t>(uBytes, m_uAllowed));
    Move(part.m_uAllowed, [](uint32_t, size_t, size_t) {});
    return part;
}

bool CBuffer::SendPacket(uint16_t uChannel, std::span<const uint8_t> packet)
{
    // The length is a peer's choice, so one that a mailbox cannot hold is no reason to end the process.
    CCursor cursor = BeginWrite(uChannel);
    if (m_rstPort.dimp_lo_mgr_alignment(m_rstPort.GetPacketHeaderSize() + packet.size()) > cursor.GetAllowed())
    {
        return false;
    }

    const uint16_t uLength = static_cast<uint16_t>(packet.size());
    // The field counts channels from 1; DeliverPackets takes the 1 off again.
    const uint16_t uChannelField = uChannel + 1;
    if (m_rstPort.IsDescribed())
    {
        // The length is in bytes and includes these two words: a packet of 7 bytes gives 11.
        cursor.WriteWords(std::array<uint16_t, 2>{uint16_t(uLength + 4), TypeWord(uCLASS_PACKETS, uChannelField)});
    }
    else
    {
        // The length is in words, rounded up, and includes these four: 7 bytes give (7 + 9) / 2 =
        // 8, four for the header and four for the padded packet. Then come the channel, the count
        // of packets and the packet's true length in bytes.
        cursor.WriteWords(std::array<uint16_t, 4>{uint16_t((uLength + 9) / 2), uChannelField, 1, uLength});
    }
    // Only whole words are written. Of 7 bytes, 6 go here and the last one follows with a zero
    // beside it.
    cursor.WriteBytes(packet.first(uLength & ~1u));
    if (uLength % 2 != 0)
    {
        cursor.WriteBytes(std::array<uint8_t, 2>{packet.back(), 0});
    }
    EndWrite(uChannel, cursor);
    return true;
}

void CBuffer::SendMessage(uint16_t uClass, SMessageHeader stHeader, std::span<const uint16_t> words,
                          std::span<const uint8_t> bytes)
{
    if (m_rstPort.IsDescribed())
    {
        // From words to bytes, less one word: 6 becomes 10. DeliverMessage turns it back with 10 /
        // 2 + 1 = 6, so the two must change together.
        stHeader.m_uLength = 2 * (stHeader.m_uLength - 1);
        stHeader.m_uAddress = TypeWord(uClass, stHeader.m_uAddress);
    }
    CCursor cursor = BeginWrite(0);
    cursor.WriteWords(std::array{stHeader.m_uLength, stHeader.m_uAddress, stHeader.m_uId, stHeader.m_uTransId});
    cursor.WriteWords(words);
    cursor.WriteBytes(bytes);
    EndWrite(0, cursor);

    // The bell comes after EndWrite, so that the DSP is not roused before the message is there.
    // Hardware without a bell leaves the pointer null.
    if (uClass == uCLASS_SIGNALLING && m_rstPort.m_pHardware->hw_door_bell != nullptr)
    {
        m_rstPort.m_pHardware->hw_door_bell(m_rstPort.m_pHandle);
    }
}

// Answers what follows the record's header.
std::optional<CCursor> CBuffer::TakeRecord(CCursor& rData, uint32_t uMinBytes, uint32_t uBytes, const char* pszPoll)
{
    // Noted before the check, so that the dump after a failure shows this record and not the one
    // before.
    m_stRecord.m_uPosition = rData.GetPosition();
    m_stRecord.m_uWords = (uBytes + 1) / 2;
    // The length is the DSP's word. It must cover the header and, once aligned, fit in what is
    // left; otherwise rData stays where it is.
    if (uBytes < uMinBytes || m_rstPort.dimp_lo_mgr_alignment(uBytes) > rData.GetAllowed())
    {
        DimSpy(5, "DIM: %d: Err. (%s) Data length (0x%x) * 2 > avail len (%d); next_wr = 0x%x; next_rd = 0x%x",
               m_rstPort.m_uDsp, pszPoll, m_stRecord.m_uWords, rData.GetAllowed(), m_uNextWrite, m_uNextRead);
        return std::nullopt;
    }
    // The aligned size is taken, so rData ends up at the next record, behind the padding.
    CCursor record = rData.Take(m_rstPort.dimp_lo_mgr_alignment(uBytes));
    record.Skip(uMinBytes);
    return record;
}

CBuffer::EDelivery CBuffer::DeliverMessage(CCursor& rData, uint16_t uClasses, const char* pszPoll)
{
    std::array<uint16_t, 4> auWords;
    // A copy of the cursor reads the header, because TakeRecord has to start at the record's first
    // byte.
    CCursor(rData).ReadWords(auWords);
    SMessageHeader stHeader{auWords[0], auWords[1], auWords[2], auWords[3]};

    const bool bDescribed = m_rstPort.IsDescribed();
    std::optional<CCursor> parameters = TakeRecord(rData, sizeof(auWords), auWords[0] * (bDescribed ? 1 : 2), pszPoll);
    if (!parameters)
    {
        return Fail();
    }
    m_stRecord.m_uId = stHeader.m_uId;
    m_stRecord.m_uClass = uClasses;
    if (bDescribed)
    {
        const uint16_t uChannelField = auWords[1] & uCHANNEL_MASK;
        stHeader.m_uLength = static_cast<uint16_t>(m_stRecord.m_uWords + 1);
        // A channel field with all 11 bits set means every channel.
        stHeader.m_uAddress = uChannelField == uCHANNEL_MASK ? uADDRESS_ALL_CHANNELS : uChannelField;
        m_stRecord.m_uClass = ClassOfType(auWords[1] >> uTYPE_SHIFT);
        // An empty record only fills space: it counts as taken and nobody is told of it.
        if (auWords[1] >> uTYPE_SHIFT == uTYPE_EMPTY)
        {
            return EDelivery::eTAKEN;
        }
    }
    // When this is refused, rData already stands behind the record, so offering it again takes a
    // cursor set back to its start.
    m_stRecord.m_bRefused =
        !m_rstPort.m_pResponse->lo_resp_recv_msg_dsp(m_rstPort.m_uDsp, m_stRecord.m_uClass, stHeader, *parameters);
    return m_stRecord.m_bRefused ? EDelivery::eREFUSED : EDelivery::eTAKEN;
}

// ruTaken belongs to the caller and must keep its value between two tries at the same record; see
// OfferPackets.
CBuffer::EDelivery CBuffer::DeliverPackets(CCursor& rData, uint16_t& ruTaken, const char* pszPoll)
{
    const bool bDescribed = m_rstPort.IsDescribed();
    const uint32_t uHeaderSize = m_rstPort.GetPacketHeaderSize();
    std::array<uint16_t, 4> auWords{};
    CCursor(rData).ReadWords(std::span(auWords).first(uHeaderSize / 2));

    std::optional<CCursor> packets = TakeRecord(rData, uHeaderSize, auWords[0] * (bDescribed ? 1 : 2), pszPoll);
    if (!packets)
    {
        return Fail();
    }
    m_stRecord.m_uClass = bDescribed ? ClassOfType(auWords[1] >> uTYPE_SHIFT) : uCLASS_PACKETS;
    m_stRecord.m_uChannel = (bDescribed ? auWords[1] & uCHANNEL_MASK : auWords[1]) - 1;
    // A described record holds one packet, or none when its type is the empty one.
    m_stRecord.m_uCount = bDescribed ? auWords[1] >> uTYPE_SHIFT != uTYPE_EMPTY : auWords[2];
    // TakeRecord has made sure that the length is no smaller than the header, so the subtraction
    // cannot go below zero.
    m_stRecord.m_uLength = static_cast<uint16_t>(bDescribed ? auWords[0] - uHeaderSize : auWords[3]);
    if (m_stRecord.m_uWords > uMAX_PACKET_RECORD_WORDS || m_stRecord.m_uLength > packets->GetAllowed())
    {
        DimSpy(5, "DIM: %d: Err. pkt_len (0x%x) invalid with total_len (0x%x)next_wr = 0x%x; next_rd = 0x%x",
               m_rstPort.m_uDsp, m_stRecord.m_uLength, m_stRecord.m_uWords, m_uNextWrite, m_uNextRead);
        return Fail();
    }

    const EDelivery eDelivery = OfferPackets(*packets, ruTaken);
    // The packets' own lengths must use up the built-in record exactly. A rest means that the
    // length words disagree, and the record counts as broken although its packets have been
    // delivered.
    if (eDelivery == EDelivery::eTAKEN && !bDescribed && packets->GetAllowed() != 0)
    {
        DimSpy(5, "DIM: %d: Err. Inconsistent pkt and data length; next_rd = 0x%x, rd_offset_b = 0x%x",
               m_rstPort.m_uDsp, rData.GetPosition() / 2, packets->GetPosition());
        DimSpy(5, "DIM: %d: total_len (in bytes) = 0x%x, pkt_len = 0x%x; next_wr = 0x%x", m_rstPort.m_uDsp,
               2 * m_stRecord.m_uWords, m_stRecord.m_uLength, m_uNextWrite);
        return Fail();
    }
    return eDelivery;
}

// Only a record of the built-in layout has more than one; each further one stands behind its length.
CBuffer::EDelivery CBuffer::OfferPackets(CCursor& rPackets, uint16_t& ruTaken)
{
    // ruTaken tells how many packets an earlier try got rid of. If the second of three is refused,
    // it becomes 1; the next try steps over the first and begins with the second, so none is
    // delivered twice.
    for (uint16_t uIndex = 0; uIndex < m_stRecord.m_uCount; ++uIndex)
    {
        if (uIndex != 0)
        {
            // Measured before the length word is read, hence the 2 added below. With nothing left,
            // the length reads as 0 and the check still fails.
            const uint32_t uRest = rPackets.GetAllowed();
            rPackets.ReadWords({&m_stRecord.m_uLength, 1});
            if (m_stRecord.m_uLength + 2u > uRest)
            {
                DimSpy(5, "DIM: %d: Err. pkt_len (0x%x) invalid; total_len (0x%x); next_wr = 0x%x; next_rd = 0x%x",
                       m_rstPort.m_uDsp, m_stRecord.m_uLength, m_stRecord.m_uWords, m_uNextWrite, m_uNextRead);
                return Fail();
            }
        }
        // Taken even when the packet was delivered before, since this is what moves the cursor on
        // to the next one.
        CCursor packet = rPackets.Take(m_rstPort.dimp_lo_mgr_alignment(m_stRecord.m_uLength));
        m_stRecord.m_bRefused =
            uIndex >= ruTaken && !m_rstPort.m_pResponse->lo_resp_recv_pkt_dsp(m_rstPort.m_uDsp, m_stRecord.m_uChannel,
                                                                              m_stRecord.m_uLength, packet);
        if (m_stRecord.m_bRefused)
        {
            ruTaken = uIndex;
            return EDelivery::eREFUSED;
        }
    }
    ruTaken = 0;
    return EDelivery::eTAKEN;
}

// The dump prints m_stRecord, so callers fill in what they know of the record before they come
// here. The error is reported for all channels, as the buffer as a whole can no longer be
// followed.
CBuffer::EDelivery CBuffer::Fail()
{
    dimp_lo_show_hpi();
    m_rstPort.m_pResponse->lo_resp_dpr_err(m_rstPort.m_uDsp, uALL_CHANNELS, nHPI_INCONSISTENT);
    return EDelivery::eBROKEN;
}

// Takes a byte offset but prints word addresses, hence the halving.
void CBuffer::TraceMemory(uint32_t uOffset, size_t uBytes) const
{
    for (size_t uDone = 0; uDone < uBytes / 2; uDone += uWORDS_PER_LINE)
    {
        std::array<uint16_t, uWORDS_PER_LINE> auWords;
        const auto line = std::span(auWords).first(std::min(uWORDS_PER_LINE, uBytes / 2 - uDone));
        const uint32_t uAt = static_cast<uint32_t>(uOffset + 2 * uDone);
        m_rstPort.Read(line.data(), uAt, line.size_bytes(), true);
        DimSpy(4, "   %8.8X: %s", uAt / 2, FormatWords(line).data());
    }
}

void CBuffer::dimp_lo_show_hpi() const
{
    // Leaves before any of the DSP's memory is read for a trace that nobody sees.
    if (!XspyIsOn(SPY_DIM, 4))
    {
        return;
    }
    const int nDsp = m_rstPort.m_uDsp;
    const SBufferPlace& rst = m_stPlace;
    if (m_rstPort.IsDescribed())
    {
        DimSpy(4, "DIM: %d:*, ACS DUMP --------------", nDsp);
        TraceMemory(m_rstPort.m_uIndexArea, m_rstPort.m_uIndexAreaSize);
    }
    else
    {
        DimSpy(4, "DIM: %d:*, DUMP OF IN/OUT INDICES --------------", nDsp);
        TraceMemory(rst.m_uIndexes, rst.m_eType == EBufferType::eMAILBOX ? 2 : 6);
    }

    // Messages to the DSP carry the keys of secure calls.
    DimSpy(4, "DIM: %d:*, HPI DUMP --------------", nDsp);
    // So only buffers from the DSP, and those toward it that carry no messages, have their
    // contents printed.
    if (!rst.m_bToDsp || (rst.m_uClasses & uCLASS_MESSAGES) == 0)
    {
        TraceMemory(rst.m_uStart, 2 * rst.m_uWords);
    }

    const auto Word = [](const char* pszName, unsigned u) { DimSpy(4, "   FIFO.%s= 0x%04X (%u)", pszName, u, u); };
    const auto Offset = [](const char* pszName, unsigned u) { DimSpy(4, "   FIFO.%s= 0x%08X (%u)", pszName, u, u); };
    const auto Index = [](const char* pszName, unsigned u) {
        DimSpy(4, "   FIFO.%s= 0x%08X (%u) [0x%08X]", pszName, u, u, u / 2);
    };
    // Indexed by the value of EBufferType, so a new type above 4 needs an entry here.
    constexpr const char* apszTYPES[] = {"FIFO_TYPE_GENERAL", "???", "FIFO_TYPE_CHANNELIZED", "???", "FIFO_TYPE_INDEX"};
    const unsigned uType = static_cast<unsigned>(rst.m_eType);

    DimSpy(4, "DIM: %d:*, FIFO INFO DUMP --------------", nDsp);
    DimSpy(4, "   FIFO.dsp_num............= %d", nDsp);
    DimSpy(4, "   FIFO.fifo_type..........= 0x%04X (%s)", uType, apszTYPES[uType]);
    DimSpy(4, "   FIFO.pkt_classes........= 0x%04X", rst.m_uClasses);
    DimSpy(4, "   FIFO.fifo_start.........= 0x%08X [0x%08X]", rst.m_uStart, rst.m_uStart / 2);
    DimSpy(4, "   FIFO.fifo_size..........= 0x%04X (%u) [0x%04X]", rst.m_uWords, rst.m_uWords, rst.m_uWords / 2);
    DimSpy(4, "   FIFO.acs_offset.........= 0x%08X [0x%08X]", rst.m_uIndexes, rst.m_uIndexes / 2);
    DimSpy(4, "   FIFO.fifo_options.......= 0x%04X", rst.m_uOptions);
    DimSpy(4, "   FIFO.chan_num...........= %d", m_stRecord.m_uChannel);
    Offset("rd_offset_b........", m_stRecord.m_uPosition);
    Offset("cback_rd_offset_b..", m_stRecord.m_uPosition + m_rstPort.GetPacketHeaderSize());
    Word("total_len..........", m_stRecord.m_uWords);
    Word("pkt_count..........", m_stRecord.m_uCount);
    Word("pkt_len............", m_stRecord.m_uLength);
    Word("pkt_type...........", m_stRecord.m_uClass);
    DimSpy(4, "   FIFO.pkt_pending........= %d", m_stRecord.m_bRefused);
    Word("next_rd............", m_uNextRead);
    Word("next_wr............", m_uNextWrite);
    Index("in_idx_offset......", rst.m_uIndexes);
    Index("out_idx_offset.....", rst.m_uIndexes + m_rstPort.GetIndexSpacing());
    Word("msg_id.............", m_stRecord.m_uId);
}

} // namespace JxTech
