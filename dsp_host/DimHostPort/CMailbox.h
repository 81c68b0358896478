#pragma once

#include "DimHostPort/CBuffer.h"

namespace JxTech
{

// Room for one record behind a status word, which is 0 while the record waits. A mailbox for packets has such a slot
// for each channel.
class CMailbox final : public CBuffer
{
public:
    CMailbox(const SHostPort& rstPort, const SBufferPlace& rstPlace);

    void Reset(uint16_t uChannel) override;
    size_t GetCapacity() const override { return GetSlotSize(); }
    bool HasSpace(uint16_t uChannel, size_t uBytes) override;
    void PollMessages(uint16_t uClasses) override;
    void PollPackets() override;

private:
    static constexpr uint16_t uFULL = 0;
    static constexpr uint16_t uFREE = 1;

    CCursor BeginWrite(uint16_t uChannel) override;
    void EndWrite(uint16_t uChannel, const CCursor& rEnd) override;

    bool IsForPackets() const { return m_stPlace.m_uClasses == uCLASS_PACKETS; }
    uint16_t GetSlots() const { return IsForPackets() ? m_rstPort.m_uChannels : 1; }
    uint32_t GetSlotSize() const { return 2u * m_stPlace.m_uWords / GetSlots(); }
    uint32_t GetSlot(uint16_t uChannel) const { return m_stPlace.m_uStart + uChannel % GetSlots() * GetSlotSize(); }

    uint16_t m_uAcknowledged = uFREE; // A message that is taken leaves its id as the status.
    std::array<uint16_t, 64> m_auPacketsTaken{};
};

} // namespace JxTech
