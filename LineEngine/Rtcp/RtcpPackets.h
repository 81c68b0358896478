#pragma once

#include "Cap/ByteCursor.h"
#include "Rtcp/CRtcpPacketFactory.h"

#include <string>
#include <vector>

// The packets of RFC 3550, section 6. Their fields are in the host's byte order.
namespace JxTech
{

// One packet of a compound: a header of one word with a count, and a body of whole words.
class CRtcpPacketSingle
{
public:
    static constexpr unsigned uMAX_COUNT = 31;

    virtual ~CRtcpPacketSingle() = default;

    virtual CRtcpPacketFactory::ERtcpType GetType() const = 0;
    virtual unsigned GetCount() const = 0;
    // Fails unless the body is exactly what the count promises.
    virtual JxResult Parse(unsigned uCount, CByteReader body) = 0;
    // Writes the body; a failure, for fields that have no form on the wire, comes before the first byte.
    virtual JxResult Generate(CSpanWriter& rBody) const = 0;
};

template <CRtcpPacketFactory::ERtcpType eType>
class CRtcpPacketOfType : public CRtcpPacketSingle
{
public:
    static constexpr CRtcpPacketFactory::ERtcpType eTYPE = eType;

    CRtcpPacketFactory::ERtcpType GetType() const final { return eTYPE; }
};

struct SRtcpReportBlock
{
    uint32_t m_uSsrc = 0;
    uint8_t m_uFractionLost = 0;
    uint32_t m_uCumulativeLost = 0; // 24 bits.
    uint32_t m_uExtendedHighestSeq = 0;
    uint32_t m_uJitter = 0; // In timestamp units.
    uint32_t m_uLastSr = 0;
    uint32_t m_uDelaySinceLastSr = 0;

    bool operator==(const SRtcpReportBlock&) const = default;
};

// What sender and receiver reports share.
struct SRtcpReport
{
    uint32_t m_uSsrc = 0;
    std::vector<SRtcpReportBlock> m_vecBlocks;
};

class CRtcpPacketSr final : public CRtcpPacketOfType<CRtcpPacketFactory::eSR>, public SRtcpReport
{
public:
    unsigned GetCount() const override { return static_cast<unsigned>(m_vecBlocks.size()); }
    JxResult Parse(unsigned uCount, CByteReader body) override;
    JxResult Generate(CSpanWriter& rBody) const override;

    uint64_t m_uNtpTimestamp = 0;
    uint32_t m_uRtpTimestamp = 0;
    uint32_t m_uPacketCount = 0;
    uint32_t m_uOctetCount = 0;
};

class CRtcpPacketRr final : public CRtcpPacketOfType<CRtcpPacketFactory::eRR>, public SRtcpReport
{
public:
    unsigned GetCount() const override { return static_cast<unsigned>(m_vecBlocks.size()); }
    JxResult Parse(unsigned uCount, CByteReader body) override;
    JxResult Generate(CSpanWriter& rBody) const override;
};

class CRtcpPacketSdes final : public CRtcpPacketOfType<CRtcpPacketFactory::eSDES>
{
public:
    static constexpr uint8_t uITEM_CNAME = 1;
    static constexpr size_t uMAX_ITEMS = 8; // Of a chunk; those of a peer beyond it are passed over.

    struct SItem
    {
        uint8_t m_uType;
        std::string m_strText; // When writing, an empty one ends its chunk.
    };

    struct SChunk
    {
        uint32_t m_uSsrc;
        std::vector<SItem> m_vecItems;
    };

    unsigned GetCount() const override { return static_cast<unsigned>(m_vecChunks.size()); }
    JxResult Parse(unsigned uCount, CByteReader body) override;
    JxResult Generate(CSpanWriter& rBody) const override;

    std::vector<SChunk> m_vecChunks;
};

class CRtcpPacketBye final : public CRtcpPacketOfType<CRtcpPacketFactory::eBYE>
{
public:
    unsigned GetCount() const override { return static_cast<unsigned>(m_vecSsrcs.size()); }
    JxResult Parse(unsigned uCount, CByteReader body) override;
    JxResult Generate(CSpanWriter& rBody) const override;

    std::vector<uint32_t> m_vecSsrcs;
    std::string m_strReason;
};

class CRtcpPacketApp final : public CRtcpPacketOfType<CRtcpPacketFactory::eAPP>
{
public:
    static constexpr size_t uMAX_DATA_SIZE = 512;

    unsigned GetCount() const override { return m_uSubtype; }
    JxResult Parse(unsigned uCount, CByteReader body) override;
    JxResult Generate(CSpanWriter& rBody) const override;

    unsigned m_uSubtype = 0;
    uint32_t m_uSsrc = 0;
    uint32_t m_uName = 0;           // Four letters, the first one in the highest byte.
    std::vector<uint8_t> m_vecData; // Whole words.
};

} // namespace JxTech
