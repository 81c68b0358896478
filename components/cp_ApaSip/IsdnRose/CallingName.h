#pragma once

#include "IsdnRose/CIsdnRose.h"
#include "IsdnRose/RoseAddress.h"

namespace JxTech
{

// The caller's name (ISO/IEC 13868), which the North American protocols send as QSIG does.
class CIsdnQsigName final : public CIsdnRoseOf<CIsdnQsigName, eROSE_QSIG_CALLING_NAME>
{
public:
    // The extended ones are neither sent nor read.
    enum EKind : int
    {
        eALLOWED_SIMPLE = 0,
        eALLOWED_EXTENDED = 1,
        eRESTRICTED_SIMPLE = 2,
        eRESTRICTED_EXTENDED = 3,
        eNOT_AVAILABLE = 4,
        eRESTRICTED_NULL = 7
    };

    const char* GetOperationName() const override { return "QSIG - CallingName"; }
    void EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const override;
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    EKind m_eKind = eNOT_AVAILABLE;
    CIsdnRoseText<50> m_name;
};

// Announces in a SETUP what a FACILITY will bring.
class CIsdnNi2InfoFollowing final : public CIsdnRoseOf<CIsdnNi2InfoFollowing, eROSE_NI2_INFO_FOLLOWING>
{
public:
    static constexpr int nNAME_INFORMATION = 0;

    const char* GetOperationName() const override { return "NI2 - InformationFollowing"; }
    void EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const override;
    void DecodeInvokeArg(CAsn1Decoder& rIn) override;
    void EncodeInvokeArg(CAsn1Encoder& rOut) const override;

    int m_nArgument = nNAME_INFORMATION;
};

} // namespace JxTech
