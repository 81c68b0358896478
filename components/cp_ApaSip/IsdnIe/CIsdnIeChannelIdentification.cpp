#include "IsdnIe/CIsdnIeChannelIdentification.h"

#include "Basic/JxAssert.h"
#include "IsdnBase/IsdnTrace.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr char szCHANNEL[] = "Channel ID Identification";

// Octet 3.
constexpr uint8_t uINTERFACE_ID_PRESENT = 0x40;
constexpr uint8_t uPRIMARY = 0x20;
constexpr uint8_t uEXCLUSIVE = 0x08;
constexpr uint8_t uD_CHANNEL = 0x04;
constexpr int nSELECT_NONE = 0;
constexpr int nSELECT_INDICATED = 1; // On basic rate 1 is B1 and 2 is B2.
constexpr int nSELECT_ANY = 3;

// Octet 3.2.
constexpr uint8_t uB_CHANNELS_BY_NUMBER = 0x83;
constexpr uint8_t uSLOT_MAP = 0x10;

} // namespace

bool CIsdnIeChannelIdentification::HasChannel(int nChannel) const
{
    return std::ranges::find(m_vecChannels, nChannel) != m_vecChannels.end();
}

void CIsdnIeChannelIdentification::AddChannelSet(int nChannel)
{
    if (JX_ASSERT(nChannel >= 0) && !HasChannel(nChannel))
    {
        m_vecChannels.push_back(nChannel);
    }
}

bool CIsdnIeChannelIdentification::Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo)
{
    if (!HasSize(szCHANNEL, content, 1))
    {
        return false;
    }
    const uint8_t uOctet3 = content.Read();
    if (!IsLast(szCHANNEL, "3", uOctet3))
    {
        return false;
    }
    if ((uOctet3 & uINTERFACE_ID_PRESENT) != 0)
    {
        m_nInterfaceId = content.Read() & 0x7F;
        if (content.HasFailed())
        {
            return false;
        }
    }
    m_bInterfaceIdPresent = (uOctet3 & uINTERFACE_ID_PRESENT) != 0;
    if ((uOctet3 & uD_CHANNEL) != 0)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: D Channel Indicator (1) unsupported.", szCHANNEL);
        return false;
    }
    m_bExclusive = (uOctet3 & uEXCLUSIVE) != 0;
    m_bDChannel = false;
    m_eInterfaceType = (uOctet3 & uPRIMARY) != 0 ? eCHANNEL_ID_PRIMARY : eCHANNEL_ID_BASIC;

    const int nSelection = uOctet3 & 0x03;
    m_bNoChannel = nSelection == nSELECT_NONE;
    m_bAnyChannel = nSelection == nSELECT_ANY;
    ClearChannelSet();
    return m_eInterfaceType == eCHANNEL_ID_BASIC ? ParseBasic(nSelection) : ParsePrimary(nSelection, content, rInfo);
}

bool CIsdnIeChannelIdentification::ParseBasic(int nSelection)
{
    if (m_bAnyChannel && m_bExclusive)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: Preferred Exclusive (1) unsupported.", szCHANNEL);
        return false;
    }
    if (!m_bAnyChannel && !m_bNoChannel)
    {
        AddChannelSet(nSelection - 1);
    }
    return true;
}

bool CIsdnIeChannelIdentification::ParsePrimary(int nSelection, CByteReader& rContent, const CIsdnInterfaceInfo& rInfo)
{
    const uint8_t uOctet32 = rContent.Read();
    if (const int nCoding = uOctet32 >> 5 & 0x03; nCoding != eCODING_CCITT)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: Coding standard (%d) unsupported. We support only CCITT.", szCHANNEL,
                       nCoding);
        return false;
    }
    if (m_bAnyChannel || m_bNoChannel)
    {
        return true;
    }
    if (nSelection != nSELECT_INDICATED)
    {
        IsdnL3MsgTrace(eTRACE_ERROR, "IE %s: Info Channel Selection (%d) unsupported.", szCHANNEL, nSelection);
        return false;
    }

    if ((uOctet32 & uSLOT_MAP) != 0)
    {
        ParseSlotMap(rContent.GetRest(), rInfo.m_eIfType == eISDN_IF_TYPE_PRI_E1 ? 31 : 24);
        return true;
    }
    for (uint8_t uOctet = 0; (uOctet & uLAST) == 0 && rContent.ReadInto(uOctet);)
    {
        AddChannelSet(uOctet & 0x7F);
    }
    return true;
}

void CIsdnIeChannelIdentification::ParseSlotMap(std::span<const uint8_t> map, int nHighest)
{
    for (int nBit = 0; nBit < nHighest && nBit / 8 < std::ssize(map); ++nBit)
    {
        if ((map[nBit / 8] & 0x80 >> nBit % 8) != 0)
        {
            AddChannelSet(nHighest - nBit);
        }
    }
}

int CIsdnIeChannelIdentification::GetSelection() const
{
    JX_ASSERT(!(m_bNoChannel && m_bAnyChannel));
    if (m_bAnyChannel && !m_bNoChannel)
    {
        return nSELECT_ANY;
    }
    if (m_bNoChannel || m_vecChannels.empty())
    {
        return nSELECT_NONE;
    }
    if (m_eInterfaceType == eCHANNEL_ID_PRIMARY)
    {
        return nSELECT_INDICATED;
    }
    return JX_ASSERT(m_vecChannels.size() == 1 && m_vecChannels[0] <= 1) ? m_vecChannels[0] + 1 : nSELECT_NONE;
}

bool CIsdnIeChannelIdentification::Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const
{
    const bool bPrimary = m_eInterfaceType == eCHANNEL_ID_PRIMARY;
    const int nSelection = GetSelection();
    WriteOctet(rContent, uLAST | (m_bInterfaceIdPresent ? uINTERFACE_ID_PRESENT : 0) | (bPrimary ? uPRIMARY : 0) |
                             (m_bExclusive ? uEXCLUSIVE : 0) | (m_bDChannel ? uD_CHANNEL : 0) | nSelection);
    if (m_bInterfaceIdPresent)
    {
        WriteOctet(rContent, uLAST | (m_nInterfaceId & 0x7F));
    }
    if (!bPrimary)
    {
        return true;
    }

    rContent.Write(uB_CHANNELS_BY_NUMBER);
    if (nSelection == nSELECT_INDICATED)
    {
        for (const int nChannel : m_vecChannels)
        {
            WriteOctet(rContent, (nChannel == m_vecChannels.back() ? uLAST : 0) | (nChannel & 0x7F));
        }
    }
    return true;
}

void CIsdnIeChannelIdentification::Dump(const char* pszPrefix) const
{
    const size_t uLines = m_bAnyChannel ? 2 : 1 + m_vecChannels.size();
    IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Channel Id 1/%zu [IntID: %s %s (%d) %d Preferred DChan: %s Pref: %s]",
                   pszPrefix, uLines, m_bInterfaceIdPresent ? "Explicit" : "Implicit", ToText(m_eInterfaceType),
                   m_eInterfaceType, m_nInterfaceId, m_bDChannel ? "Is D channel" : "Is not D channel",
                   m_bExclusive ? "Exclusive" : "Preferred");
    for (size_t uLine = 2; uLine <= uLines; ++uLine)
    {
        IsdnL3MsgTrace(eTRACE_DEBUG, "%s IE Channel Id %zu/%zu [Chan Sel: %s]", pszPrefix, uLine, uLines,
                       m_bAnyChannel ? "Any channel selected" : std::to_string(m_vecChannels[uLine - 2]).c_str());
    }
}

} // namespace JxTech
