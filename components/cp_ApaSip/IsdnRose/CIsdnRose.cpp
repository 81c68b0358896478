/*
 * Writes and reads the elements that stand before the component in a facility, and gives
 * operations their default behaviour. The switch type and the elements present decide the profile
 * octet, which encoding writes first and decoding expects to have been consumed. Decoding takes
 * known elements until another one turns up, and leaves that to the caller. The default result
 * methods fail the coder they are given.
 */
#include "IsdnRose/CIsdnRose.h"

namespace JxTech
{

namespace
{

constexpr uint8_t uPROFILE_REMOTE_OPERATIONS = 0x91;
constexpr uint8_t uPROFILE_NETWORKING_EXTENSIONS = 0x9F;

constexpr SDataElementTag stNETWORK_FACILITY_EXTENSION = ContextTag(10);
constexpr SDataElementTag stINTERPRETATION = ContextTag(11);
constexpr SDataElementTag stNETWORK_PROTOCOL_PROFILE = ContextTag(18);

constexpr SIsdnText astPROFILES[] = {{19, "Network Protocole Profile - ACSE"}, {32, "Network Protocole Profile - DSE"}};
constexpr SIsdnText astINTERPRETATIONS[] = {{0, "Interpretation - Discard any unrecognized invoke PDU"},
                                            {1, "Interpreation - Clear if any unrecognized invoke PDU"},
                                            {2, "Interpretation - Reject any unrecognized invoke PDU"}};

} // namespace

void CIsdnFacilityExtension::EncodeHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const
{
    // This and the test for eSWITCH_NI2 rely on the order of ESwitchType.
    if (eSwitchType > eSWITCH_QSIG)
    {
        return rOut.Fail();
    }
    const bool bHasElements = m_stNetworkFacilityExtension || m_nNetworkProtocolProfile || m_nInterpretation;
    // QSIG has the extensions profile even without elements; from eSWITCH_NI2 on it takes at least
    // one.
    const bool bExtensions = eSwitchType == eSWITCH_QSIG || (eSwitchType >= eSWITCH_NI2 && bHasElements);
    const uint8_t uProfile = bExtensions ? uPROFILE_NETWORKING_EXTENSIONS : uPROFILE_REMOTE_OPERATIONS;
    RoseTrace("Facility Header: [%02x]", uProfile);
    rOut.Write(std::array{uProfile});

    // With both ends 0 this writes AA 06 80 01 00 82 01 00.
    if (m_stNetworkFacilityExtension)
    {
        rOut.ConstructBegin(stNETWORK_FACILITY_EXTENSION, "NetworkFacilityExtension : ");
        rOut.Int2Asn1(ContextTag(0), "SourceEntity", m_stNetworkFacilityExtension->m_nSource);
        rOut.Int2Asn1(ContextTag(2), "DestinationEntity", m_stNetworkFacilityExtension->m_nDestination);
        rOut.ConstructEnd();
    }
    if (m_nNetworkProtocolProfile)
    {
        rOut.Int2Asn1(stNETWORK_PROTOCOL_PROFILE, "FacNetworkProtocolProfile", *m_nNetworkProtocolProfile);
    }
    if (m_nInterpretation)
    {
        rOut.Int2Asn1(stINTERPRETATION, "FacInterpretation", *m_nInterpretation);
    }
}

bool CIsdnFacilityExtension::DecodeHeader(CByteReader& rContent)
{
    // The caller's reader moves on only after a known element. With 8B 01 00 before A1, the
    // interpretation becomes 0 and the reader stops at A1, although the inner decoder has already
    // passed that component.
    for (CAsn1Decoder in(rContent.GetRest());; rContent = CByteReader(in.GetRest()))
    {
        const CAsn1Decoder element = in.DecodeTagLen("Facility header");
        if (element.IsConstructed(stNETWORK_FACILITY_EXTENSION))
        {
            // Records only that the element was there; both ends stay 0.
            m_stNetworkFacilityExtension = SEntities();
            RoseTrace("Facility header - Network Facility Extension not supported yet");
        }
        else if (element.Is(stNETWORK_PROTOCOL_PROFILE))
        {
            m_nNetworkProtocolProfile = element.Asn12Enum("FacNetworkProtocolProfile:", astPROFILES);
        }
        else if (element.Is(stINTERPRETATION))
        {
            m_nInterpretation = element.Asn12Enum("FacInterpretation:", astINTERPRETATIONS);
        }
        else
        {
            // Reached by the component, but also by a failed decoder, whose elements match no tag.
            // So a header with nothing behind it is refused.
            return !in.HasFailed();
        }
    }
}

void CIsdnRose::EncodeFacilityHeader(ESwitchType eSwitchType, CAsn1Encoder& rOut) const
{
    // Without elements the header is the profile octet alone: 9F for QSIG, otherwise 91.
    CIsdnFacilityExtension().EncodeHeader(eSwitchType, rOut);
}

bool CIsdnRose::HasResultSequence() const
{
    RoseTrace("ROSE: Assuming Result Operation Sequence presence...");
    return true;
}

void CIsdnRose::DecodeResultArg(CAsn1Decoder& rIn)
{
    IsdnL3MsgTrace(eTRACE_ERROR, "ROSE: Decode Result Arguments missing...");
    // The flag is shared, so this fails the outermost decoder too. No reason is passed, as the
    // error has just been traced.
    rIn.Fail();
}

void CIsdnRose::EncodeResultArg(CAsn1Encoder& rOut) const
{
    IsdnL3MsgTrace(eTRACE_ERROR, "ROSE: Encode Result Arguments missing...");
    rOut.Fail();
}

} // namespace JxTech
