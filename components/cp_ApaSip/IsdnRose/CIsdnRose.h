#pragma once

#include "IsdnBase/CIsdnInterfaceInfo.h"
#include "IsdnRose/Asn1.h"

#include <memory>
#include <optional>

namespace JxTech
{

// A received invoke may have any other value.
enum EIsdnRoseOperation : int32_t
{
    eROSE_QSIG_CALLING_NAME = 0,
    eROSE_CALL_REROUTEING = 14,
    eROSE_DIVERTING_LEG_INFO2 = 15,
    eROSE_DIVERTING_LEG_INFO1 = 18,
    eROSE_DIVERTING_LEG_INFO3 = 19,
    eROSE_CHARGING_REQUEST = 30,
    eROSE_AOC_D_CURRENCY = 33,
    eROSE_AOC_D_CHARGING_UNIT = 34,
    eROSE_AOC_E_CURRENCY = 35,
    eROSE_AOC_E_CHARGING_UNIT = 36,
    eROSE_NI2_INFO_FOLLOWING = 0x7000, // Stands for an object identifier.
    eROSE_NONE = 0xFFFF
};

// What precedes the component in a Facility element (ISO/IEC 11582).
class CIsdnFacilityExtension
{
public:
    static constexpr int nDISCARD_UNRECOGNISED = 0; // An interpretation.

    // The two ends, each an end PINX (0) or any PINX (1). Those of a received header are not read.
    struct SEntities
    {
        int m_nSource = 0;
        int m_nDestination = 0;
    };

    void EncodeHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const; // With the protocol profile octet.

    // Reads from behind that octet, and leaves the reader at the component.
    bool DecodeHeader(CByteReader& rContent);

    std::optional<SEntities> m_stNetworkFacilityExtension{};
    std::optional<int> m_nNetworkProtocolProfile{};
    std::optional<int> m_nInterpretation{};
};

// A remote operation: the argument of an invoke, or the result of a return result.
class CIsdnRose
{
public:
    virtual ~CIsdnRose() = default;

    virtual EIsdnRoseOperation GetOperationValue() const = 0;
    virtual std::unique_ptr<CIsdnRose> Clone() const = 0;
    virtual const char* GetOperationName() const = 0;

    virtual void EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const; // One without elements.
    virtual void DecodeInvokeArg(CAsn1Decoder& rIn) = 0;
    virtual void EncodeInvokeArg(CAsn1Encoder& rOut) const = 0;

    // An operation without a result fails in the last two.
    virtual bool HasResultSequence() const;
    virtual void DecodeResultArg(CAsn1Decoder& rIn);
    virtual void EncodeResultArg(CAsn1Encoder& rOut) const;
};

// What each class of operation has by its value alone.
template <class OPERATION, EIsdnRoseOperation eVALUE>
class CIsdnRoseOf : public CIsdnRose
{
public:
    static constexpr EIsdnRoseOperation ms_eROSE_OPERATION = eVALUE;

    EIsdnRoseOperation GetOperationValue() const final { return eVALUE; }
    std::unique_ptr<CIsdnRose> Clone() const final
    {
        return std::make_unique<OPERATION>(static_cast<const OPERATION&>(*this));
    }
};

} // namespace JxTech
