#pragma once

#include "IsdnIe/CIsdnIe.h"

namespace JxTech
{

// The kind of connection that a call asks for.
class CIsdnIeBearerCapability final : public CIsdnIeOf<CIsdnIeBearerCapability, eISDN_IE_BEARER_CAPABILITY>
{
public:
    bool Parse(CByteReader content, const CIsdnInterfaceInfo& rInfo) override;
    void Dump(const char* pszPrefix) const override;

    EIsdnIeCodingStandard m_eCodingStandard = eCODING_CCITT;
    EIsdnIeTransferCapability m_eTransferCapability = eTRANSFER_SPEECH;
    EIsdnIeTransferMode m_eTransferMode = eTRANSFER_MODE_CIRCUIT;
    EIsdnIeTransferRate m_eTransferRate = eTRANSFER_RATE_64;
    EIsdnIeLayer1Protocol m_eLayer1 = eLAYER1_UNUSED;
    EIsdnIeLayer2Protocol m_eLayer2 = eLAYER2_UNUSED;
    EIsdnIeLayer3Protocol m_eLayer3 = eLAYER3_UNUSED;
    bool m_bInBandNegotiation = false;

private:
    bool Encode(CSpanWriter& rContent, const CIsdnInterfaceInfo& rInfo) const override;
    bool ParseLayer1(CByteReader& rContent);
};

} // namespace JxTech
