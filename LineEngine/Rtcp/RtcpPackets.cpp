/*
 * Turns the bodies of RTCP packets into fields and back. Parse gets the count from the header and
 * a reader over the body. For reports, SDES and goodbyes it reads to the end and then judges
 * whether the body was used up exactly; application data may have any length up to a limit.
 * Generate checks its fields before it writes, so that a refusal leaves nothing half written. The
 * helpers move the caller's cursor, so the order of the calls is the order on the wire.
 */
#include "Rtcp/RtcpPackets.h"

#include "Rtcp/RtcpTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

// The length of a text travels in one byte; 256 would be written as 0.
constexpr size_t uMAX_TEXT_SIZE = 255;
constexpr uint32_t uCUMULATIVE_LOST_MASK = 0xFFFFFF;

bool IsAtEnd(const CByteReader& rBody)
{
    // A failure means a body too short for its count, a remainder one too long.
    return !rBody.HasFailed() && rBody.GetRemaining() == 0;
}

std::string ReadText(CByteReader& rBody)
{
    // The inner read takes the length byte. A length that reaches past the end surfaces later, as
    // the failure IsAtEnd looks for.
    const auto text = rBody.ReadBytes(rBody.Read());
    return {text.begin(), text.end()};
}

void WriteText(CSpanWriter& rBody, const std::string& rstrText)
{
    rBody.Write(static_cast<uint8_t>(rstrText.size()));
    rBody.WriteBytes({reinterpret_cast<const uint8_t*>(rstrText.data()), rstrText.size()});
}

// A body is whole words, so what is left tells where the next one begins.
std::span<const uint8_t> ReadPadding(CByteReader& rBody)
{
    return rBody.ReadBytes(rBody.GetRemaining() % 4);
}

void WritePadding(CSpanWriter& rBody)
{
    // A writer that has failed may not grow any more, and without the second test the loop could
    // go on for ever.
    while (rBody.GetWritten().size() % 4 != 0 && !rBody.HasFailed())
    {
        rBody.Write(uint8_t{0});
    }
}

bool ReadBlocks(CByteReader& rBody, unsigned uCount, std::vector<SRtcpReportBlock>& rvecBlocks)
{
    rvecBlocks.resize(uCount);
    for (SRtcpReportBlock& rstBlock : rvecBlocks)
    {
        uint32_t uLost = 0;
        rBody.ReadInto(rstBlock.m_uSsrc, uLost, rstBlock.m_uExtendedHighestSeq, rstBlock.m_uJitter, rstBlock.m_uLastSr,
                       rstBlock.m_uDelaySinceLastSr);
        // One word holds both: 0x08FFFFFE is a fraction of 8 and a loss of 0xFFFFFE, which is -2
        // in 24 bits and is not sign-extended here.
        rstBlock.m_uFractionLost = static_cast<uint8_t>(uLost >> 24);
        rstBlock.m_uCumulativeLost = uLost & uCUMULATIVE_LOST_MASK;
    }
    return IsAtEnd(rBody);
}

void WriteBlocks(CSpanWriter& rBody, const std::vector<SRtcpReportBlock>& rvecBlocks)
{
    for (const SRtcpReportBlock& rstBlock : rvecBlocks)
    {
        rBody.Write(rstBlock.m_uSsrc);
        // The mask keeps a negative loss out of the fraction's byte: -2 is 0xFFFFFFFE before it
        // and 0xFFFFFE after.
        rBody.Write(uint32_t{rstBlock.m_uFractionLost} << 24 | (rstBlock.m_uCumulativeLost & uCUMULATIVE_LOST_MASK));
        rBody.Write(rstBlock.m_uExtendedHighestSeq);
        rBody.Write(rstBlock.m_uJitter);
        rBody.Write(rstBlock.m_uLastSr);
        rBody.Write(rstBlock.m_uDelaySinceLastSr);
    }
}

} // namespace

JxResult CRtcpPacketSr::Parse(unsigned uCount, CByteReader body)
{
    body.ReadInto(m_uSsrc, m_uNtpTimestamp, m_uRtpTimestamp, m_uPacketCount, m_uOctetCount);
    return ReadBlocks(body, uCount, m_vecBlocks) ? resS_OK : resFE_FAIL;
}

JxResult CRtcpPacketSr::Generate(CSpanWriter& rBody) const
{
    // The count has five bits in the header.
    if (GetCount() > uMAX_COUNT)
    {
        return RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketSr", this, "Generate-Error in number of SR reports");
    }
    rBody.Write(m_uSsrc);
    rBody.Write(m_uNtpTimestamp);
    rBody.Write(m_uRtpTimestamp);
    rBody.Write(m_uPacketCount);
    rBody.Write(m_uOctetCount);
    WriteBlocks(rBody, m_vecBlocks);
    return resS_OK;
}

JxResult CRtcpPacketRr::Parse(unsigned uCount, CByteReader body)
{
    body.ReadInto(m_uSsrc);
    return ReadBlocks(body, uCount, m_vecBlocks)
               ? resS_OK
               : RefuseRtcp(resFE_FAIL, "CRtcpPacketRr", nullptr, "GetRrStructureInfo-Invalid packet structure");
}

JxResult CRtcpPacketRr::Generate(CSpanWriter& rBody) const
{
    if (GetCount() > uMAX_COUNT)
    {
        return RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketRr", this, "Generate-Error in number of RR reports");
    }
    rBody.Write(m_uSsrc);
    WriteBlocks(rBody, m_vecBlocks);
    return resS_OK;
}

JxResult CRtcpPacketSdes::Parse(unsigned uCount, CByteReader body)
{
    m_vecChunks.assign(uCount, {});
    for (SChunk& rstChunk : m_vecChunks)
    {
        body.ReadInto(rstChunk.m_uSsrc);
        // A type of 0 ends the items. A body that stops short of it is refused at the end of
        // Parse.
        while (const uint8_t uType = body.Read())
        {
            // Read even if it is then dropped, or the next item would start in the wrong place.
            SItem stItem{uType, ReadText(body)};
            if (rstChunk.m_vecItems.size() < uMAX_ITEMS)
            {
                rstChunk.m_vecItems.push_back(std::move(stItem));
            }
        }
        // What the padding holds does not matter here, unlike in a goodbye.
        ReadPadding(body);
    }
    return IsAtEnd(body) ? resS_OK
                         : RefuseRtcp(resFE_FAIL, "CRtcpPacketSdes", nullptr,
                                      "GetSdesStructureInfo-Error getting Sdes packet info");
}

JxResult CRtcpPacketSdes::Generate(CSpanWriter& rBody) const
{
    const auto refuse = [this](const char* pszText) {
        return RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketSdes", this, pszText);
    };
    if (GetCount() > uMAX_COUNT)
    {
        return refuse("Generate-Error in number of SDES chunks number");
    }
    // All chunks are checked before the first is written: a later refusal would leave a part of
    // the body behind.
    for (const SChunk& rstChunk : m_vecChunks)
    {
        if (rstChunk.m_vecItems.size() > uMAX_ITEMS)
        {
            return refuse("Generate-Error verifying Sdes item");
        }
        if (std::ranges::any_of(rstChunk.m_vecItems,
                                [](const SItem& r) { return r.m_strText.size() > uMAX_TEXT_SIZE; }))
        {
            return refuse("Generate-Invalid SDES chunck");
        }
    }

    for (const SChunk& rstChunk : m_vecChunks)
    {
        rBody.Write(rstChunk.m_uSsrc);
        for (const SItem& rstItem : rstChunk.m_vecItems)
        {
            // Items behind an empty one are not written, though they have been checked above.
            if (rstItem.m_strText.empty())
            {
                break;
            }
            rBody.Write(rstItem.m_uType);
            WriteText(rBody, rstItem.m_strText);
        }
        // The closing zero is written even on a word boundary, where padding makes it a whole
        // word: an SSRC and the item "ab" take 4 + 4 bytes, and the chunk 12.
        rBody.Write(uint8_t{0});
        WritePadding(rBody);
    }
    return resS_OK;
}

JxResult CRtcpPacketBye::Parse(unsigned uCount, CByteReader body)
{
    m_vecSsrcs.resize(uCount);
    for (uint32_t& ruSsrc : m_vecSsrcs)
    {
        body.ReadInto(ruSsrc);
    }
    // The reason is optional, and any byte behind the SSRCs counts as its length.
    m_strReason = body.GetRemaining() > 0 ? ReadText(body) : "";
    // Taken before IsAtEnd is asked, which would count the padding as a remainder.
    const bool bPaddedWithZeros = std::ranges::all_of(ReadPadding(body), [](uint8_t uByte) { return uByte == 0; });
    return bPaddedWithZeros && IsAtEnd(body)
               ? resS_OK
               : RefuseRtcp(resFE_FAIL, "CRtcpPacketBye", nullptr, "GetByeStructureInfo-Error getting Bye packet info");
}

JxResult CRtcpPacketBye::Generate(CSpanWriter& rBody) const
{
    if (GetCount() > uMAX_COUNT || m_strReason.size() > uMAX_TEXT_SIZE)
    {
        return RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketBye", this, "Generate-Invalid parameter");
    }
    for (const uint32_t uSsrc : m_vecSsrcs)
    {
        rBody.Write(uSsrc);
    }
    if (!m_strReason.empty())
    {
        WriteText(rBody, m_strReason);
        WritePadding(rBody);
    }
    return resS_OK;
}

JxResult CRtcpPacketApp::Parse(unsigned uCount, CByteReader body)
{
    if (!body.ReadInto(m_uSsrc, m_uName) || body.GetRemaining() > uMAX_DATA_SIZE)
    {
        return RefuseRtcp(resFE_FAIL, "CRtcpPacketApp", nullptr, "GetAppStructureInfo-Invalid packet structure");
    }
    m_uSubtype = uCount;
    m_vecData.assign(body.GetRest().begin(), body.GetRest().end());
    return resS_OK;
}

JxResult CRtcpPacketApp::Generate(CSpanWriter& rBody) const
{
    // The subtype travels in the header's count field, and the data has to be whole words because
    // the body is.
    if (m_uSubtype > uMAX_COUNT || m_vecData.size() % 4 != 0 || m_vecData.size() > uMAX_DATA_SIZE)
    {
        return RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacketApp", this, "Generate-Invalid App Rtcp packet");
    }
    rBody.Write(m_uSsrc);
    rBody.Write(m_uName);
    rBody.WriteBytes(m_vecData);
    return resS_OK;
}

} // namespace JxTech
