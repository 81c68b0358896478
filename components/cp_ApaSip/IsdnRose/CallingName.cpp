/*
 * Codes two invoke arguments: a calling name with its presentation, and a notice that information
 * follows. Each writes its own facility header, asking that unrecognised invokes be discarded. For
 * the name, the kind doubles as the context tag number in both directions, so the values of EKind
 * are part of the encoding.
 */
#include "IsdnRose/CallingName.h"

namespace JxTech
{

namespace
{

constexpr char szNOT_AVAILABLE[] = "NameData: nameNotAvailable";
constexpr char szRESTRICTED_NULL[] = "NameData: namePresentationRestrictedNull";
constexpr char szINVALID_NAME[] = "ROSE: Invalid NameData skipping...";

} // namespace

void CIsdnQsigName::EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const
{
    CIsdnFacilityExtension header{.m_nInterpretation = CIsdnFacilityExtension::nDISCARD_UNRECOGNISED};
    if (eSwitchType == eSWITCH_QSIG)
    {
        // Both ends are 0. Only QSIG gets this element, which EncodeHeader puts before the
        // interpretation.
        header.m_stNetworkFacilityExtension = CIsdnFacilityExtension::SEntities();
    }
    header.EncodeHeader(eSwitchType, rOut);
}

void CIsdnQsigName::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    const CAsn1Decoder name = rIn.DecodeTagLen("Name");
    // Also false after a failed read; Fail then adds no second trace.
    if (!name.HasClass(SDataElementTag::eCONTEXT_SPECIFIC))
    {
        return rIn.Fail(szINVALID_NAME);
    }
    // The number may match no kind; the default case sorts that out before it is stored.
    const auto eKind = static_cast<EKind>(name.GetTag().m_uTagCode);
    switch (eKind)
    {
    case eALLOWED_SIMPLE:
        m_name.Decode(name, "NameData: namePresentationAllowedSimple");
        break;
    case eRESTRICTED_SIMPLE:
        m_name.Decode(name, "NameData: namePresentationRestrictedSimple");
        break;
    case eALLOWED_EXTENDED:
    case eRESTRICTED_EXTENDED:
        // An extended name does not fail the decoding: its kind is stored, but m_name keeps what
        // it held. EncodeInvokeArg refuses such a kind.
        RoseError("NameSet - %s not supported !",
                  eKind == eALLOWED_EXTENDED ? "QSIG Name Allowed Extented" : "QSIG Name Restricted Extended");
        break;
    case eNOT_AVAILABLE:
    case eRESTRICTED_NULL:
        name.Asn12Null(eKind == eNOT_AVAILABLE ? szNOT_AVAILABLE : szRESTRICTED_NULL);
        // Clears a name left from earlier, so that it cannot appear beside a kind that has none.
        m_name.Set({});
        break;
    default:
        return rIn.Fail(szINVALID_NAME);
    }
    // Set last, so an invalid tag leaves the former kind in place.
    m_eKind = eKind;
}

void CIsdnQsigName::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    switch (m_eKind)
    {
    case eALLOWED_SIMPLE:
    case eRESTRICTED_SIMPLE:
        // Allowed and restricted names differ in the tag alone.
        return rOut.String2Asn1(ContextTag(m_eKind), "NameData", m_name.Get());
    case eNOT_AVAILABLE:
    case eRESTRICTED_NULL:
        return rOut.Null2Asn1(ContextTag(m_eKind), m_eKind == eNOT_AVAILABLE ? szNOT_AVAILABLE : szRESTRICTED_NULL);
    default:
        return rOut.Fail("ROSE: Unknown NameData Presentation type skipping...");
    }
}

void CIsdnNi2InfoFollowing::EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const
{
    // For QSIG this gives 9F 8B 01 00, without the entities that a name would add.
    CIsdnFacilityExtension{.m_nInterpretation = CIsdnFacilityExtension::nDISCARD_UNRECOGNISED}.EncodeHeader(eSwitchType,
                                                                                                            rOut);
}

void CIsdnNi2InfoFollowing::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    constexpr SIsdnText astARGUMENTS[] = {{nNAME_INFORMATION, "Includes name information"}};
    const CAsn1Decoder argument = rIn.DecodeTagLen("InformationFollowing: Argument");
    // Compares the number alone, so a tag 10 of another class is accepted as well.
    if (!argument.HasNumber(stASN1_ENUMERATED))
    {
        return rIn.Fail("ROSE: Invalid InformationFollowing Tag skipping...");
    }
    // Without a label the trace uses that of the element. Values not in the table are kept.
    m_nArgument = argument.Asn12Enum(nullptr, astARGUMENTS);
}

void CIsdnNi2InfoFollowing::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    // An enumerated value has the same contents as an integer, so only the tag differs: 0A 01 and
    // one octet for a small value.
    rOut.Int2Asn1(stASN1_ENUMERATED, "InformationFollowing: Argument", m_nArgument);
}

} // namespace JxTech
