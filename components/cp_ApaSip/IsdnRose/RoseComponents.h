#pragma once

#include "IsdnRose/CIsdnRose.h"

#include <utility>

namespace JxTech
{

// The four components of remote operations (X.229). Encode writes the whole content of a Facility element and answers
// whether it could. Decode is given the component's own element; what it has read until a failure stays.

// The number of the component's tag.
enum EIsdnRoseComponentType
{
    eROSE_INVOKE = 1,
    eROSE_RETURN_RESULT,
    eROSE_RETURN_ERROR,
    eROSE_REJECT
};

// An invoke or a result. It is a value: a copy has an operation of its own.
class CIsdnRoseOperationComponent
{
public:
    CIsdnRoseOperationComponent() = default;
    CIsdnRoseOperationComponent(const CIsdnRoseOperationComponent& rOther) { *this = rOther; }
    CIsdnRoseOperationComponent& operator=(const CIsdnRoseOperationComponent& rOther);

    // Sets m_eOperation too, and answers the operation as it is held.
    template <std::derived_from<CIsdnRose> OPERATION>
    OPERATION& SetOperation(OPERATION operation = OPERATION())
    {
        m_eOperation = OPERATION::ms_eROSE_OPERATION;
        m_pOperation = std::make_unique<OPERATION>(std::move(operation));
        return static_cast<OPERATION&>(*m_pOperation);
    }

    // Null for another operation, and for one that the line's protocol does not know, whatever m_eOperation says.
    template <class OPERATION>
    const OPERATION* GetOperation() const
    {
        return dynamic_cast<const OPERATION*>(m_pOperation.get());
    }
    template <class OPERATION>
    OPERATION* GetOperation()
    {
        return dynamic_cast<OPERATION*>(m_pOperation.get());
    }

    int m_nInvokeId = 0;
    EIsdnRoseOperation m_eOperation = eROSE_NONE;

protected:
    std::unique_ptr<CIsdnRose> m_pOperation;
};

class CIsdnRoseInvoke : public CIsdnRoseOperationComponent
{
public:
    bool Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const;
    bool Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent);

    std::optional<int> m_nLinkedId; // Never sent.

private:
    void DecodeOperation(ESwitchType eSwitchType, const CAsn1Decoder& rValue, CAsn1Decoder& rComponent);
};

class CIsdnRoseResult : public CIsdnRoseOperationComponent
{
public:
    bool Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const;
    bool Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent);

private:
    void DecodeOperation(ESwitchType eSwitchType, CAsn1Decoder& rSequence);
};

class CIsdnRoseError
{
public:
    static constexpr int nNOT_AVAILABLE = 3;
    static constexpr int nINVALID_CALL_STATE = 7;
    static constexpr int nTOO_MANY_DIVERSIONS = 24;

    bool Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const;
    bool Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent);

    int m_nInvokeId = 0;
    int m_nError = 0xFFFF;
};

class CIsdnRoseReject
{
public:
    bool Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const;
    bool Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent);

    int m_nInvokeId = 0;
    int m_nProblem = 0xFFFF; // 256 times its kind (general, invoke, return result, return error), and its value.
};

} // namespace JxTech
