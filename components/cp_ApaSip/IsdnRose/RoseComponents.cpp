/*
 * Writes the four kinds of remote operation component as the content of a Facility element and
 * reads them back. Writing puts the protocol's header first, then one tagged component with its
 * invoke id; reading starts inside that component and takes its parts in the same order. Invokes
 * and results leave their arguments to an operation object chosen by operation value, with the
 * line's protocol deciding which ones can be read, while errors and rejects carry bare numbers.
 * Encoder and decoder remember a failure, so most steps go unchecked and the answer is taken at
 * the end.
 */
#include "IsdnRose/RoseComponents.h"

#include "IsdnRose/CallingName.h"
#include "IsdnRose/EtsiAoc.h"
#include "IsdnRose/EtsiDiversion.h"

namespace JxTech
{

namespace
{

// Goes out as 2a 86 48 ce 15 00 04: the first two numbers share an octet, 1 * 40 + 2 = 42, and 840
// takes two, as 6 * 128 + 72.
constexpr uint32_t auINFO_FOLLOWING_OID[] = {1, 2, 840, 10005, 0, 4};
// A problem is held as kind * 256 + value, so 770 is kind 3, value 2. Encode divides by this,
// Decode multiplies by it, and the keys of astPROBLEMS are built with it.
constexpr int nPROBLEMS_OF_A_KIND = 256;
constexpr char szINVALID_PROBLEM[] = "ROSE: Reject invalid problem choice ...";

// Read for the trace only; Decode also keeps an error number that has no entry here.
constexpr SIsdnText astERRORS[] = {
    {0, "General not subscribed"},        {3, "General not available"},
    {4, "General not implemented"},       {6, "General invalid served user nr"},
    {7, "General invalid call state"},    {8, "General basic service not provided"},
    {9, "General not incoming call"},     {10, "General supplementary service interaction not allowed"},
    {11, "General resource unavailable"}, {26, "Aoc no charging info available"}};

// The index is the context tag number of the problem, so the order belongs to the encoding, and
// the number of entries is the limit that Encode and Decode check a kind against.
constexpr const char* apszPROBLEM_KINDS[] = {"Rose Reject: General problem", "Rose Reject: Invoke problem",
                                             "Rose Reject: Result problem", "Rose Reject: Error problem"};

constexpr SIsdnText astPROBLEMS[] = {
    {0, "General unrecognized component"},      {1, "General mistyped component"},
    {2, "General badly structured component"},  {256, "Invoke duplicate invocation"},
    {257, "Invoke unrecognized operation"},     {258, "Invoke mistyped argument"},
    {259, "Invoke resource limitation"},        {260, "Invoke initiator releasing"},
    {261, "Invoke unrecognized linked ID"},     {262, "Invoke linked response unexpected"},
    {263, "Invoke unexpected child operation"}, {512, "Result unrecognized invocation"},
    {513, "Result response unexpected"},        {514, "Result mistyped result"},
    {768, "Error unrecognized invocation"},     {769, "Error response unexpected"},
    {770, "Error unrecognized error"},          {771, "Error unexpected error"},
    {772, "Error mistyped parameter"}};

// The one among the OPERATIONS that has this value, or null.
template <class... OPERATIONS>
std::unique_ptr<CIsdnRose> CreateAmong(EIsdnRoseOperation eOperation)
{
    // The fold tries the types in turn, and && makes an object only where the value matches.
    std::unique_ptr<CIsdnRose> pOperation;
    ((OPERATIONS::ms_eROSE_OPERATION == eOperation && (pOperation = std::make_unique<OPERATIONS>())), ...);
    return pOperation;
}

std::unique_ptr<CIsdnRose> CreateArgument(ESwitchType eSwitchType, EIsdnRoseOperation eOperation)
{
    // A number known to one protocol may be foreign to another: 0 is a name on QSIG, but gives
    // null on DSS1, and the invoke is refused. An operation has to be listed under each protocol
    // that may receive it; sending does not consult this list.
    switch (eSwitchType)
    {
    case eSWITCH_DSS1_BRI:
    case eSWITCH_DSS1_PRI:
        return CreateAmong<CIsdnEtsiCallRerouteing, CIsdnEtsiDivertingLegInfo1, CIsdnEtsiDivertingLegInfo2,
                           CIsdnEtsiDivertingLegInfo3, CIsdnEtsiAocChargingRequest, CIsdnEtsiAocDCurrency,
                           CIsdnEtsiAocDChargingUnit, CIsdnEtsiAocECurrency, CIsdnEtsiAocEChargingUnit>(eOperation);
    case eSWITCH_NI2:
        return CreateAmong<CIsdnQsigName, CIsdnNi2InfoFollowing>(eOperation);
    case eSWITCH_DMS100:
    case eSWITCH_5ESS:
    case eSWITCH_QSIG:
        return CreateAmong<CIsdnQsigName>(eOperation);
    default:
        return nullptr;
    }
}

// Takes the element in any case, so the caller's next read starts behind it. If it is not an
// INTEGER, rnInvokeId keeps its former value and nothing is marked as failed here.
void DecodeInvokeId(CAsn1Decoder& rComponent, const char* pszLabel, int& rnInvokeId)
{
    if (const CAsn1Decoder id = rComponent.DecodeTagLen(pszLabel); id.Is(stASN1_INTEGER))
    {
        rnInvokeId = id.Asn12Int();
    }
}

} // namespace

// The copy constructor comes here too. Clone runs before the old operation is released, so
// assigning an object to itself also works.
CIsdnRoseOperationComponent& CIsdnRoseOperationComponent::operator=(const CIsdnRoseOperationComponent& rOther)
{
    m_nInvokeId = rOther.m_nInvokeId;
    m_eOperation = rOther.m_eOperation;
    m_pOperation = rOther.m_pOperation ? rOther.m_pOperation->Clone() : nullptr;
    return *this;
}

bool CIsdnRoseInvoke::Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const
{
    if (!m_pOperation || m_eOperation > eROSE_NI2_INFO_FOLLOWING)
    {
        return false;
    }
    CAsn1Encoder out(rContent);
    m_pOperation->EncodeFacilityHeader(eSwitchType, out);
    out.ConstructBegin(ContextTag(eROSE_INVOKE), "InvokeComponent");
    out.Int2Asn1(stASN1_INTEGER, "Rose Invoke: Invoke Id", m_nInvokeId);
    // This operation has no number on the wire; the object identifier takes the place of its enum
    // value.
    if (m_eOperation == eROSE_NI2_INFO_FOLLOWING)
    {
        out.Oid2Asn1(stASN1_OID, "Rose Invoke: Global operation value", COid(auINFO_FOLLOWING_OID));
    }
    else
    {
        out.Int2Asn1(stASN1_INTEGER, "Rose Invoke: Local operation value", m_eOperation);
    }
    RoseTrace("Rose Invoke : Operation value : %s", m_pOperation->GetOperationName());
    m_pOperation->EncodeInvokeArg(out);
    out.ConstructEnd();
    return !out.HasFailed();
}

bool CIsdnRoseInvoke::Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent)
{
    DecodeInvokeId(rComponent, "Rose Invoke: Invoke Id", m_nInvokeId);
    // The second element is either the optional linked id, with context tag 0, or already the
    // operation value. In 02 01 05 80 01 04 02 01 1e the 80 marks linked id 4, so one more element
    // is taken to find operation 30.
    const CAsn1Decoder second = rComponent.DecodeTagLen("Rose Invoke");
    if (second.Is(ContextTag(0)))
    {
        m_nLinkedId = second.Asn12Int("Rose Invoke: Linked Id");
        DecodeOperation(eSwitchType, rComponent.DecodeTagLen("Rose Invoke"), rComponent);
    }
    else
    {
        DecodeOperation(eSwitchType, second, rComponent);
    }
    return !rComponent.HasFailed();
}

// rValue is an element already taken from rComponent, which now stands where the argument begins.
// The operation object must be made before the argument is read, since its type decides the
// format.
void CIsdnRoseInvoke::DecodeOperation(ESwitchType eSwitchType, const CAsn1Decoder& rValue, CAsn1Decoder& rComponent)
{
    if (rValue.Is(stASN1_INTEGER))
    {
        const int32_t nValue = rValue.Asn12Int("Rose Invoke: Local operation Val");
        m_eOperation = rValue.HasFailed() ? eROSE_NONE : EIsdnRoseOperation{nValue};
    }
    else if (rValue.Is(stASN1_OID))
    {
        const bool bKnown = rValue.Asn12Oid("Rose Invoke: Global operation Val") == COid(auINFO_FOLLOWING_OID);
        m_eOperation = bKnown ? eROSE_NI2_INFO_FOLLOWING : eROSE_NONE;
    }
    // A value of another class, such as 81 01 04, ends the reading without a failure: the invoke
    // keeps its id but gets no operation, and so cannot be encoded.
    if (!rValue.HasClass(SDataElementTag::eUNIVERSAL))
    {
        return;
    }

    m_pOperation = CreateArgument(eSwitchType, m_eOperation);
    if (!m_pOperation)
    {
        RoseError("Rose Invoke : Operation value : %d not implemented !", m_eOperation);
        return rComponent.Fail();
    }
    RoseTrace("Rose Invoke : Operation value : %s", m_pOperation->GetOperationName());
    m_pOperation->DecodeInvokeArg(rComponent);
}

bool CIsdnRoseResult::Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const
{
    if (!m_pOperation)
    {
        return false;
    }
    CAsn1Encoder out(rContent);
    m_pOperation->EncodeFacilityHeader(eSwitchType, out);
    out.ConstructBegin(ContextTag(eROSE_RETURN_RESULT), "ResultComponent");
    out.Int2Asn1(stASN1_INTEGER, "Rose Result: Invoke Id", m_nInvokeId);
    // The operation decides whether a value and a result follow; otherwise the component holds the
    // invoke id alone.
    if (m_pOperation->HasResultSequence())
    {
        out.ConstructBegin(stASN1_SEQUENCE, "ResultComponent");
        out.Int2Asn1(stASN1_INTEGER, "Rose Result: Operation value", m_eOperation);
        RoseTrace("Rose Result : Operation value : %s", m_pOperation->GetOperationName());
        m_pOperation->EncodeResultArg(out);
        out.ConstructEnd();
    }
    out.ConstructEnd();
    return !out.HasFailed();
}

bool CIsdnRoseResult::Decode(ESwitchType eSwitchType, CAsn1Decoder& rComponent)
{
    DecodeInvokeId(rComponent, "Rose Result: Invoke Id", m_nInvokeId);
    // The sequence is optional, so a result with nothing but an id is accepted, without setting an
    // operation.
    if (rComponent.HasMore())
    {
        if (CAsn1Decoder sequence = rComponent.DecodeTagLen("Rose Result"); sequence.IsConstructed(stASN1_SEQUENCE))
        {
            DecodeOperation(eSwitchType, sequence);
        }
    }
    return !rComponent.HasFailed();
}

void CIsdnRoseResult::DecodeOperation(ESwitchType eSwitchType, CAsn1Decoder& rSequence)
{
    const CAsn1Decoder value = rSequence.DecodeTagLen("Rose Result: Operation Val");
    if (!value.Is(stASN1_INTEGER))
    {
        return;
    }
    m_eOperation = EIsdnRoseOperation{value.Asn12Int()};
    // The charging request on DSS1 is the one operation whose result is read. Fail is called on
    // the sequence while Decode asks rComponent, so the failure has to pass from the inner decoder
    // to the outer one.
    if (!IsDss1(eSwitchType) || m_eOperation != eROSE_CHARGING_REQUEST)
    {
        RoseError("Rose Result : Operation value : %d not implemented !", m_eOperation);
        return rSequence.Fail();
    }
    CIsdnRose& rResult = SetOperation<CIsdnEtsiAocChargingRequest>();
    RoseTrace("Rose Result : Operation value : %s", rResult.GetOperationName());
    rResult.DecodeResultArg(rSequence);
}

bool CIsdnRoseError::Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const
{
    CAsn1Encoder out(rContent);
    // No operation object is at hand to write the header, so the plain facility extension does it.
    CIsdnFacilityExtension().EncodeHeader(eSwitchType, out);
    out.ConstructBegin(ContextTag(eROSE_RETURN_ERROR), "ErrorComponent");
    out.Int2Asn1(stASN1_INTEGER, "Rose Error: Invoke Id", m_nInvokeId);
    out.Int2Asn1(stASN1_INTEGER, "Rose Error: Error value", m_nError);
    out.ConstructEnd();
    return !out.HasFailed();
}

bool CIsdnRoseError::Decode(ESwitchType, CAsn1Decoder& rComponent)
{
    DecodeInvokeId(rComponent, "Rose Error: Invoke Id", m_nInvokeId);
    if (const CAsn1Decoder error = rComponent.DecodeTagLen("Rose Error: error value"); error.Is(stASN1_INTEGER))
    {
        m_nError = error.Asn12Int();
        RoseTrace("Rose Error: Error value : %s", FindIsdnText(astERRORS, m_nError));
    }
    return !rComponent.HasFailed();
}

bool CIsdnRoseReject::Encode(ESwitchType eSwitchType, CSpanWriter& rContent) const
{
    // The cast turns a negative problem into a huge kind, which the check refuses along with the
    // default: 0xFFFF / 256 is 255. 257 passes as kind 1 and goes out as 81 01 01.
    const unsigned uKind = static_cast<unsigned>(m_nProblem) / nPROBLEMS_OF_A_KIND;
    if (uKind >= std::size(apszPROBLEM_KINDS))
    {
        RoseError(szINVALID_PROBLEM);
        return false;
    }
    CAsn1Encoder out(rContent);
    CIsdnFacilityExtension().EncodeHeader(eSwitchType, out);
    out.ConstructBegin(ContextTag(eROSE_REJECT), "RejectComponent");
    out.Int2Asn1(stASN1_INTEGER, "Rose Reject: Invoke Id", m_nInvokeId);
    out.Int2Asn1(ContextTag(uKind), "Rose Reject: Reject value", m_nProblem % nPROBLEMS_OF_A_KIND);
    out.ConstructEnd();
    return !out.HasFailed();
}

bool CIsdnRoseReject::Decode(ESwitchType, CAsn1Decoder& rComponent)
{
    // A NULL id is accepted and leaves m_nInvokeId as it was. Another type marks the component as
    // failed, but the method still goes on to the problem.
    if (const CAsn1Decoder id = rComponent.DecodeTagLen("Rose Reject: Invoke Id"); id.HasNumber(stASN1_INTEGER))
    {
        m_nInvokeId = id.Asn12Int();
    }
    else if (!id.HasNumber(stASN1_NULL))
    {
        rComponent.Fail("ROSE: Unknown Party Number type skipping...");
    }

    const CAsn1Decoder problem = rComponent.DecodeTagLen("Rose Reject");
    const uint32_t uKind = problem.GetTag().m_uTagCode;
    // The tag number is the kind and indexes apszPROBLEM_KINDS below, so it has to be checked
    // first. Tag 1 with value 1 gives 1 * 256 + 1 = 257.
    if (!problem.HasClass(SDataElementTag::eCONTEXT_SPECIFIC) || uKind >= std::size(apszPROBLEM_KINDS))
    {
        rComponent.Fail(szINVALID_PROBLEM);
        return false;
    }
    m_nProblem = static_cast<int>(uKind * nPROBLEMS_OF_A_KIND +
                                  static_cast<uint32_t>(problem.Asn12Int(apszPROBLEM_KINDS[uKind])));
    RoseTrace("Rose Error: Error value : %s", FindIsdnText(astPROBLEMS, m_nProblem));
    return !rComponent.HasFailed();
}

} // namespace JxTech
