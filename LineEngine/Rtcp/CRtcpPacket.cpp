#include "Rtcp/CRtcpPacket.h"

#include "Rtcp/RtcpTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr size_t uWORD_SIZE = 4;
constexpr uint8_t uVERSION_MASK = 0xC0;
constexpr uint8_t uVERSION_2 = 0x80;

} // namespace

const CRtcpPacketSingle* CRtcpPacket::GetPacketAt(size_t uIndex) const
{
    if (uIndex >= m_vecPackets.size())
    {
        RefuseRtcp(resFE_INVALID_ARGUMENT, "CRtcpPacket", this, "GetPacketAt-Invalid packet index");
        return nullptr;
    }
    return m_vecPackets[uIndex].get();
}

const CRtcpPacketSingle* CRtcpPacket::FindLast(CRtcpPacketFactory::ERtcpType eType) const
{
    const auto it = std::find_if(m_vecPackets.rbegin(), m_vecPackets.rend(),
                                 [eType](const auto& pPacket) { return pPacket->GetType() == eType; });
    return it == m_vecPackets.rend() ? nullptr : it->get();
}

JxResult CRtcpPacket::GenerateBuffer()
{
    m_uSize = 0;
    if (m_vecPackets.empty())
    {
        return RefuseRtcp(resFE_FAIL, "CRtcpPacket", this, "GenerateBuffer-Invalid (too low) number of RTCP packets");
    }

    size_t uSize = 0;
    for (const auto& pPacket : m_vecPackets)
    {
        // The body comes first, for the header tells its length.
        CSpanWriter header(GetBuffer().subspan(uSize, uWORD_SIZE));
        CSpanWriter body(GetBuffer().subspan(uSize + uWORD_SIZE));
        if (const JxResult res = pPacket->Generate(body); JxFailed(res))
        {
            return res;
        }
        uSize += uWORD_SIZE + body.GetWritten().size();
        if (body.HasFailed() || uSize == uCAPACITY)
        {
            return resFE_OUT_OF_MEMORY;
        }
        header.Write(static_cast<uint8_t>(uVERSION_2 | pPacket->GetCount()));
        header.Write(static_cast<uint8_t>(pPacket->GetType()));
        header.Write(static_cast<uint16_t>(body.GetWritten().size() / uWORD_SIZE));
    }
    m_uSize = uSize;
    return resS_OK;
}

JxResult CRtcpPacket::ParseBuffer()
{
    m_vecPackets.clear();
    CByteReader reader(GetBytes());
    do
    {
        uint8_t uFirst = 0;
        uint8_t uType = 0;
        uint16_t uWords = 0;
        reader.ReadInto(uFirst, uType, uWords);
        const CByteReader body(reader.ReadBytes(uWords * uWORD_SIZE));
        if (reader.HasFailed() || (uFirst & uVERSION_MASK) != uVERSION_2)
        {
            m_vecPackets.clear();
            return RefuseRtcp(resFE_FAIL, "CRtcpPacket", this, "ParseBuffer-ERROR in packet format");
        }

        auto pPacket = CRtcpPacketFactory::BuildPacket(CRtcpPacketFactory::ERtcpType{uType});
        if (pPacket != nullptr && JxSucceeded(pPacket->Parse(uFirst & CRtcpPacketSingle::uMAX_COUNT, body)))
        {
            m_vecPackets.push_back(std::move(pPacket));
        }
    }
    while (reader.GetRemaining() > 0);
    return resS_OK;
}

} // namespace JxTech
