#pragma once

#include "IsdnIe/CIsdnIe.h"

#include <vector>

namespace JxTech
{

// The B channels that a message is about. On basic rate, channel 0 is B1 and channel 1 is B2; on primary rate they
// have the numbers that they have on the line.
class CIsdnIeChannelIdentification final
    : public CIsdnIeOf<CIsdnIeChannelIdentification, eISDN_IE_CHANNEL_IDENTIFICATION>
{
public:
    const std::vector<int>& GetChannelSet() const { return m_vecChannels; }
    bool HasChannel(int nChannel) const;
    void AddChannelSet(int nChannel); // Unless it is there.
    void ClearChannelSet() { m_vecChannels.clear(); }

    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    bool m_bInterfaceIdPresent = false;
    int m_nInterfaceId = 0;
    EIsdnIeChanIdInterfaceType m_eInterfaceType = eCHANNEL_ID_PRIMARY;
    bool m_bExclusive = false; // Else preferred.
    bool m_bDChannel = false;
    bool m_bAnyChannel = false;
    bool m_bNoChannel = false;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
    int GetSelection() const;
    bool ParseBasic(int nSelection);
    bool ParsePrimary(int nSelection, CByteReader& rContent, const CIsdnInterfaceInfo& rInfo);
    void ParseSlotMap(std::span<const uint8_t> map, int nHighest);

    std::vector<int> m_vecChannels;
};

} // namespace JxTech
