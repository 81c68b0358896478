#pragma once

#include "DimHostPort/CBuffer.h"

namespace JxTech
{

// A ring of words with a write and a read index. It is empty when they are equal, so one word always stays free.
// Each side writes only its own index, and the data before it.
class CRing final : public CBuffer
{
public:
    CRing(const SHostPort& rstPort, const SBufferPlace& rstPlace);

    void Reset(uint16_t uChannel) override;
    size_t GetCapacity() const override;
    bool HasSpace(uint16_t uChannel, size_t uBytes) override;
    void PollMessages(uint16_t uClasses) override;
    void PollPackets() override;

private:
    CCursor BeginWrite(uint16_t uChannel) override;
    void EndWrite(uint16_t uChannel, const CCursor& rEnd) override;

    template <class TDeliver>
    void Poll(TDeliver fnDeliver);
    void RepairReadIndex(uint16_t uIndex);

    uint32_t GetReadIndexOffset() const { return m_stPlace.m_uIndexes + m_rstPort.GetIndexSpacing(); }
    uint32_t GetUsed() const { return 2 * ((m_uNextWrite + m_stPlace.m_uWords - m_uNextRead) % m_stPlace.m_uWords); }
    uint32_t GetFree() const { return 2 * (m_stPlace.m_uWords - 1) - GetUsed(); }

    uint16_t m_uPacketsTaken = 0;
};

} // namespace JxTech
