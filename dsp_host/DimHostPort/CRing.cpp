/*
 * Sends and receives records through a circular buffer of words in the DSP's memory. To send,
 * HasSpace is asked first, BeginWrite gives the cursor and EndWrite publishes the new write index.
 * To receive, Poll reads the DSP's write index and publishes the read index after each record that
 * is taken. The host keeps its own copies of both indexes in m_uNextWrite and m_uNextRead, and
 * Reset clears these together with the ones in the port.
 */
#include "DimHostPort/CRing.h"

#include "DimOs/Spy.h"

namespace JxTech
{

CRing::CRing(const SHostPort& rstPort, const SBufferPlace& rstPlace) : CBuffer(rstPort, rstPlace)
{
    Reset(uALL_CHANNELS);
    DimSpy(0, "DIM: %d:*, General FIFO is initialized", m_rstPort.m_uDsp);
}

void CRing::Reset(uint16_t uChannel)
{
    // The channels share the ring, so a reset of just one of them changes nothing.
    if (uChannel == uALL_CHANNELS)
    {
        m_uNextWrite = m_uNextRead = m_uPacketsTaken = 0;
        m_rstPort.WriteWord(m_stPlace.m_uIndexes, 0);
        m_rstPort.WriteWord(GetReadIndexOffset(), 0);
    }
}

size_t CRing::GetCapacity() const
{
    // With 0x80 words, 127 are usable, which is 254 bytes. Wide indexes round this down to 126
    // words, or 252 bytes.
    return 2 * ((m_stPlace.m_uWords - 1) & (m_rstPort.HasWideIndexes() ? ~1 : ~0));
}

// The DSP's index is read only when what the host remembers of it is not enough.
bool CRing::HasSpace(uint16_t, size_t uBytes)
{
    constexpr int nMAX_LOOKS = 3;

    // More than an empty ring can hold is refused without a look at the port.
    if (uBytes > 2u * (m_stPlace.m_uWords - 1))
    {
        return false;
    }
    for (int nLook = 0; nLook < nMAX_LOOKS && GetFree() < uBytes; ++nLook)
    {
        const uint16_t uIndex = m_rstPort.dimp_lo_mgr_word_read(GetReadIndexOffset());
        if (uIndex >= m_stPlace.m_uWords)
        {
            // The repair empties the ring, so the last line then finds room and answers true.
            // Records that the DSP had not yet read are lost.
            RepairReadIndex(uIndex);
            break;
        }
        m_uNextRead = uIndex;
    }
    return GetFree() >= uBytes;
}

void CRing::RepairReadIndex(uint16_t uIndex)
{
    const int nDsp = m_rstPort.m_uDsp;
    const int nClasses = m_stPlace.m_uClasses;
    const int nSize = m_stPlace.m_uWords;
    if (uIndex == 0xFFFF)
    {
        DimSpy(4,
               "DIM: %d:*, Err. The mic2dsp read index register value = 0xFFFF in FIFO(PktClasses=%04X, Size=%04X) "
               "==> RESETTING FIFO AS WORKAROUND!",
               nDsp, nClasses, nSize);
        XdbgPrintf("\nERROR: MIC2DSP FIFO BUG DETECTED BY DSP ON DSP #%d IN FIFO(PktClasses=%04X, Size=%04X) "
                   "==> RESETTING FIFO.\n\n",
                   nDsp, nClasses, nSize);
    }
    else
    {
        DimSpy(4,
               "DIM: %d:*, Err. The mic2dsp read index register value (%d) > max (%d) in FIFO(PktClasses=%04X, "
               "Size=%04X) ==> RESETTING FIFO AS WORKAROUND!",
               nDsp, uIndex, nSize - 1, nClasses, nSize);
        XdbgPrintf("\nERROR: MIC2DSP FIFO BUG DETECTED BY HOST ON DSP #%d IN FIFO(PktClasses=%04X, Size=%04X) "
                   "WITH INDEX=%04X ==> RESETTING FIFO.\n\n",
                   nDsp, nClasses, nSize, uIndex);
        dimp_lo_show_hpi();
    }
    Reset(uALL_CHANNELS);
}

CCursor CRing::BeginWrite(uint16_t)
{
    // The cursor may fill the whole capacity, not just what is free. Only an earlier HasSpace
    // keeps it from running over unread records.
    return {m_rstPort, m_stPlace.m_uStart, 2u * m_stPlace.m_uWords, 2u * m_uNextWrite, 2u * (m_stPlace.m_uWords - 1)};
}

void CRing::EndWrite(uint16_t, const CCursor& rEnd)
{
    // A record that ends at byte 6 sets the index to 3, or to 4 when the alignment rounds 6 up to
    // 8. An end at the ring's size wraps to 0.
    m_uNextWrite = static_cast<uint16_t>(m_rstPort.dimp_lo_mgr_alignment(rEnd.GetPosition()) / 2 % m_stPlace.m_uWords);
    m_rstPort.WriteWord(m_stPlace.m_uIndexes, m_uNextWrite);
}

// Only what is there at the start is served, so a DSP that keeps writing cannot keep the poll.
template <class TDeliver>
void CRing::Poll(TDeliver fnDeliver)
{
    const uint16_t uIndex = m_rstPort.dimp_lo_mgr_word_read(m_stPlace.m_uIndexes);
    if (uIndex >= m_stPlace.m_uWords)
    {
        DimSpy(5, "DIM: %d: Err. The dsp2mic write index register value (%d) > max (%d)", m_rstPort.m_uDsp, uIndex,
               m_stPlace.m_uWords - 1);
        Fail();
        return;
    }
    m_uNextWrite = uIndex;

    CCursor data(m_rstPort, m_stPlace.m_uStart, 2u * m_stPlace.m_uWords, 2u * m_uNextRead, GetUsed());
    // A record that is not taken ends the loop before the read index moves, so it is offered
    // again.
    while (data.GetAllowed() != 0 && !m_rstPort.m_bTerminated && fnDeliver(data) == EDelivery::eTAKEN)
    {
        m_uNextRead = static_cast<uint16_t>(data.GetPosition() / 2);
        // Writing the index after each record gives the DSP its room back while the poll still
        // runs.
        m_rstPort.WriteWord(GetReadIndexOffset(), m_uNextRead);
    }
}

void CRing::PollMessages(uint16_t uClasses)
{
    Poll([&](CCursor& rData) { return DeliverMessage(rData, uClasses, "dimp_lo_gen_fifo_poll_msg_dsp"); });
}

void CRing::PollPackets()
{
    // One count is enough for all channels, because only the oldest record can be partly taken.
    Poll([&](CCursor& rData) { return DeliverPackets(rData, m_uPacketsTaken, "dimp_lo_gen_fifo_poll_pkt_dsp"); });
}

} // namespace JxTech
