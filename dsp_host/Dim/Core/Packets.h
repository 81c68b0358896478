#pragma once

// Voice and fax packets, which pass the control messages by. Each is copied once: between the network's buffer and the
// DSP's memory.

#include "Dim/Core/Instance.h"

namespace JxTech
{

// Takes the protocol's number, and traces one that has no manager.
EProtocolManager dim_query_prot_mgr_if(uint16_t uProtocol);

// For the poll.
void dimp_poll_pkt_queues();
void dimp_recv_tele_pkt(SChannel& rChannel, uint16_t uLength, IRecordReader& rPacket);

// Gives back all that wait for the channel. Any thread, without the kit's lock.
void dimp_dsp_flush_pktq(SChannel& rChannel);

} // namespace JxTech
