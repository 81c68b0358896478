/*
 * Passes one record at a time through a slot whose first word is a status. The sender fills in the
 * record from byte 2 on and then writes uFULL; the receiver writes another value when it is done.
 * Messages share a single slot, while packets have one for each channel. What is refused keeps its
 * uFULL status, and so the next poll meets it again.
 */
#include "DimHostPort/CMailbox.h"

#include "DimOs/Spy.h"

namespace JxTech
{

CMailbox::CMailbox(const SHostPort& rstPort, const SBufferPlace& rstPlace) : CBuffer(rstPort, rstPlace)
{
    constexpr uint32_t uBAD_MAILBOX = 528;

    // The classes are either packets alone or messages alone. A mask of 0x8007 is not equal to
    // uCLASS_PACKETS and keeps 0x8000 after the message bits are removed, so it is fatal.
    if (!IsForPackets() && (m_stPlace.m_uClasses & ~uCLASS_MESSAGES) != 0)
    {
        gg_fatal_error(uBAD_MAILBOX, "DIM: Mailbox does not support this packet class.");
    }
    // The test for zero slots must stand first, since the modulo would divide by it. With 4
    // channels, 0x80 words make slots of 0x20 words.
    if (GetSlots() == 0 || m_stPlace.m_uWords % GetSlots() != 0)
    {
        gg_fatal_error(uBAD_MAILBOX, "DIM: Size of MBX FIFO is not divisible by num_chan.");
    }
    Reset(uALL_CHANNELS);
    DimSpy(0, "DIM: %d:*, Mailbox is initialized", m_rstPort.m_uDsp);
}

void CMailbox::Reset(uint16_t uChannel)
{
    if (uChannel != uALL_CHANNELS && !IsForPackets())
    {
        DimSpy(2, "DIM: %d:*, Mailbox does not support channel-specific reset for messages.", m_rstPort.m_uDsp);
        return;
    }
    for (uint16_t uSlot = 0; uSlot < GetSlots(); ++uSlot)
    {
        if (uChannel == uALL_CHANNELS || uChannel == uSlot)
        {
            m_rstPort.WriteWord(GetSlot(uSlot), uFREE);
            m_auPacketsTaken[uSlot] = 0;
        }
    }
    // This must equal the status just written, or the next poll would take uFREE for a bad status.
    m_uAcknowledged = uFREE;
}

bool CMailbox::HasSpace(uint16_t uChannel, size_t)
{
    // The size is not looked at, so a caller has to keep to GetCapacity itself.
    return m_rstPort.dimp_lo_mgr_word_read(GetSlot(uChannel)) != uFULL;
}

CCursor CMailbox::BeginWrite(uint16_t uChannel)
{
    return {m_rstPort, GetSlot(uChannel), GetSlotSize(), 2, GetSlotSize() - 2};
}

void CMailbox::EndWrite(uint16_t uChannel, const CCursor&)
{
    // The status goes last, because uFULL tells the DSP that the whole record is there.
    m_rstPort.WriteWord(GetSlot(uChannel), uFULL);
}

void CMailbox::PollMessages(uint16_t uClasses)
{
    constexpr int nMAX_BAD_STATUS = 10;

    const int nDsp = m_rstPort.m_uDsp;
    for (int nBad = 0; nBad <= nMAX_BAD_STATUS; ++nBad)
    {
        const uint16_t uStatus = m_rstPort.dimp_lo_mgr_word_read(GetSlot(0));
        // The host left this value itself, so nothing new has come.
        if (uStatus == m_uAcknowledged)
        {
            return;
        }
        if (uStatus != uFULL)
        {
            DimSpy(4, "DIM: %d,*: Err. dimp_lo_mbx_poll_msg_dsp() bad status (0x%x)", nDsp, uStatus);
            continue;
        }

        // The length of a built-in record counts a word that is not there, so it may be that of the whole mailbox.
        CCursor data(m_rstPort, GetSlot(0), GetSlotSize(), 2, GetSlotSize() - (m_rstPort.IsDescribed() ? 2 : 0));
        const EDelivery eDelivery = DeliverMessage(data, uClasses, "dimp_lo_mbx_poll_msg_dsp");
        if (eDelivery == EDelivery::eTAKEN)
        {
            // An id of 0 would read as uFULL and deliver the same message again, so uFREE takes
            // its place.
            m_uAcknowledged = m_stRecord.m_uId != uFULL ? m_stRecord.m_uId : uFREE;
            m_rstPort.WriteWord(GetSlot(0), m_uAcknowledged);
        }
        else if (eDelivery == EDelivery::eREFUSED)
        {
            DimSpy(3, "DIM: %d,*: Err. dim_lo_recv_msg_dsp returned FALSE", nDsp);
        }
        return;
    }
    DimSpy(4, "DIM: %d,*: Err. dimp_lo_mbx_poll_msg_dsp() bad status exceeds 10 times", nDsp);
    m_rstPort.m_pResponse->lo_resp_dpr_err(m_rstPort.m_uDsp, uALL_CHANNELS, nHPI_INCONSISTENT);
}

void CMailbox::PollPackets()
{
    for (uint16_t uSlot = 0; uSlot < GetSlots() && !m_rstPort.m_bTerminated; ++uSlot)
    {
        if (m_rstPort.dimp_lo_mgr_word_read(GetSlot(uSlot)) != uFULL)
        {
            continue;
        }
        CCursor data = BeginWrite(uSlot);
        // The count of packets already taken lets a record that was refused halfway go on behind
        // them.
        const EDelivery eDelivery = DeliverPackets(data, m_auPacketsTaken[uSlot], "dimp_lo_mbx_poll_pkt_dsp");
        if (eDelivery == EDelivery::eBROKEN)
        {
            return;
        }
        if (eDelivery == EDelivery::eTAKEN)
        {
            m_rstPort.WriteWord(GetSlot(uSlot), uFREE);
        }
    }
}

} // namespace JxTech
