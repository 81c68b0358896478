#include "IsdnIe/CIsdnIeBearerCapability.h"

#include "IsdnBase/IsdnTrace.h"

namespace JxTech
{

namespace
{

constexpr char szBEARER[] = "Bearer Capability";

// Octets 5, 6 and 7 are all optional; each says which layer it is about.
bool IsNextOfLayer(const CByteReader& rContent, int nLayer)
{
    return rContent.GetRemaining() > 0 && (rContent.GetRest()[0] >> 5 & 0x03) == nLayer;
}

} // namespace

bool CIsdnIeBearerCapability::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize(szBEARER, content, 2))
    {
        return false;
    }
    m_eLayer1 = eLAYER1_UNUSED;
    m_eLayer2 = eLAYER2_UNUSED;
    m_eLayer3 = eLAYER3_UNUSED;

    const uint8_t uOctet3 = content.Read();
    if (!IsLast(szBEARER, "3", uOctet3))
    {
        return false;
    }
    m_eCodingStandard = static_cast<EIsdnIeCodingStandard>(uOctet3 >> 5 & 0x03);
    m_eTransferCapability = static_cast<EIsdnIeTransferCapability>(uOctet3 & 0x1F);

    const uint8_t uOctet4 = content.Read();
    if (!IsLast(szBEARER, "4", uOctet4))
    {
        return false;
    }
    m_eTransferMode = static_cast<EIsdnIeTransferMode>(uOctet4 >> 5 & 0x03);
    m_eTransferRate = static_cast<EIsdnIeTransferRate>(uOctet4 & 0x1F);
    if (m_eTransferRate == eTRANSFER_RATE_MULTIRATE && content.GetRemaining() > 0 &&
        !IsLast(szBEARER, "4.1", content.Read()))
    {
        return false;
    }

    if (IsNextOfLayer(content, 1) && !ParseLayer1(content))
    {
        return false;
    }
    if (IsNextOfLayer(content, 2))
    {
        const uint8_t uOctet6 = content.Read();
        m_eLayer2 = static_cast<EIsdnIeLayer2Protocol>(uOctet6 & 0x1F);
        if (!IsLast(szBEARER, "6", uOctet6))
        {
            return false;
        }
    }
    if (IsNextOfLayer(content, 3))
    {
        m_eLayer3 = static_cast<EIsdnIeLayer3Protocol>(content.Read() & 0x1F);
    }
    return true;
}

bool CIsdnIeBearerCapability::ParseLayer1(CByteReader& rContent)
{
    uint8_t uOctet = rContent.Read();
    const auto readNext = [&] { return (uOctet & uLAST) == 0 && rContent.ReadInto(uOctet); };

    m_eLayer1 = static_cast<EIsdnIeLayer1Protocol>(uOctet & 0x1F);
    if (!readNext()) // 5a
    {
        return true;
    }
    m_bInBandNegotiation = (uOctet & 0x20) != 0;
    if (!readNext()) // 5b
    {
        return true;
    }
    if (m_eLayer1 != eLAYER1_V110 && m_eLayer1 != eLAYER1_V120)
    {
        IsdnL3MsgTrace(
            eTRACE_ERROR,
            "IE Bearer Capability: User Information Layer Protocol (%d) unsupported. Support only V110 and V120.",
            m_eLayer1);
        return false;
    }
    const bool bHas5d = readNext() && readNext();
    return !bHas5d || IsLast(szBEARER, "5d", uOctet);
}

bool CIsdnIeBearerCapability::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    WriteOctet(rContent, uLAST | (m_eCodingStandard & 0x03) << 5 | (m_eTransferCapability & 0x1F));
    WriteOctet(rContent, uLAST | (m_eTransferMode & 0x03) << 5 | (m_eTransferRate & 0x1F));

    const bool bDigital = m_eTransferCapability == eTRANSFER_UNRESTRICTED_DIGITAL ||
                          m_eTransferCapability == eTRANSFER_RESTRICTED_DIGITAL;
    if (m_eTransferMode != eTRANSFER_MODE_CIRCUIT || !bDigital || m_eLayer1 != eLAYER1_UNUSED)
    {
        WriteOctet(rContent, 0xA0 | (m_eLayer1 & 0x1F));
    }
    if (m_eTransferMode == eTRANSFER_MODE_PACKET || m_eLayer2 != eLAYER2_UNUSED)
    {
        WriteOctet(rContent, 0xC0 | (m_eLayer2 & 0x1F));
    }
    if (m_eLayer3 != eLAYER3_UNUSED)
    {
        WriteOctet(rContent, 0xE0 | m_eLayer3);
    }
    return true;
}

void CIsdnIeBearerCapability::Dump(const char* pszPrefix) const
{
    IsdnL3MsgTrace(eTRACE_DEBUG,
                   "%s IE Bearer Capability [Coding: %s (%d) Info transfer cap: %s (%d) Trans mode/rate: %s (%d) %s "
                   "(%d) User info Layer 1/2/3: %s (%d) %s (%d) %s (%d) In Band Neg Pos: %d]",
                   pszPrefix, ToText(m_eCodingStandard), m_eCodingStandard, ToText(m_eTransferCapability),
                   m_eTransferCapability, ToText(m_eTransferMode), m_eTransferMode, ToText(m_eTransferRate),
                   m_eTransferRate, ToText(m_eLayer1), m_eLayer1, ToText(m_eLayer2), m_eLayer2, ToText(m_eLayer3),
                   m_eLayer3, m_bInBandNegotiation);
}

} // namespace JxTech
