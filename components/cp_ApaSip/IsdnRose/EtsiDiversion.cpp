/*
 * Writes and reads the arguments of call rerouteing and of the three diverting leg messages. Each
 * decoder opens its sequence and takes the elements in the order in which the matching encoder
 * writes them; the third leg message is a single BOOLEAN without a sequence. Fixed elements go
 * through small helpers that leave a member alone when the type does not match. Optional ones are
 * told apart by their context tags, and the loops that read them stop at the first tag they do not
 * know.
 */
#include "IsdnRose/EtsiDiversion.h"

namespace JxTech
{

namespace
{

// The values have a gap, 4 being followed by 7, so an entry's place in the table is not its value.
constexpr SIsdnText astREASONS[] = {{0, "Unknown"}, {1, "cfu"},          {2, "cfb"},
                                    {3, "cfnr"},    {4, "CD Immediate"}, {7, "CD Alerting"}};
constexpr SIsdnText astOPTIONS[] = {{0, "No Notification"},
                                    {1, "Notification without diverted-to number"},
                                    {2, "Notification with diverted-to number"}};
constexpr SDataElementTag stQ931_INFO_ELEMENT{SDataElementTag::eAPPLICATION, 0};

// These two take the next element, and pass over one of another type.
template <class VALUE>
void DecodeEnum(CAsn1Decoder& rIn, const char* pszLabel, std::span<const SIsdnText> names, VALUE& rValue)
{
    if (const CAsn1Decoder element = rIn.DecodeTagLen(pszLabel); element.HasNumber(stASN1_ENUMERATED))
    {
        // VALUE is int for a reason and an enumeration for a subscription option. The braces serve
        // both, since the enumeration has int as its underlying type. An element of another type
        // leaves rValue as it was.
        rValue = VALUE{element.Asn12Enum(nullptr, names)};
    }
}

// With an element of another type the counter keeps its former value, which is 0 in a new object.
void DecodeCounter(CAsn1Decoder& rIn, const char* pszLabel, int& rnCounter)
{
    if (const CAsn1Decoder element = rIn.DecodeTagLen(pszLabel); element.HasNumber(stASN1_INTEGER))
    {
        rnCounter = element.Asn12Int();
    }
}

// A presented number is itself a choice marked by context tags that tell its presentation, not its
// role. The outer tag says which number is meant: [1] and [2] separate the diverting from the
// original called number.
void EncodeTaggedNumber(CAsn1Encoder& rOut, uint32_t uTag, const char* pszTag,
                        const SIsdnRosePresentedNumberUnscreened& rstNumber, const char* pszNumber)
{
    rOut.ConstructBegin(ContextTag(uTag), pszTag);
    rstNumber.Encode(rOut, pszNumber);
    rOut.ConstructEnd();
}

} // namespace

// The order of the calls is the order of the elements. Each call takes one from the sequence, so
// leaving one out or swapping two would shift everything after it. The five fixed elements come
// first, then the optional ones.
void CIsdnEtsiCallRerouteing::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    CAsn1Decoder sequence = rIn.DecodeTagLen("CallRerouteing");
    DecodeEnum(sequence, "CallRerouteing: rerouteingReason", astREASONS, m_nReason);
    m_stCalledAddress.Decode(sequence, "CallRerouteing: calledAddress");
    DecodeCounter(sequence, "CallRerouteing: rerouteingCounter", m_nCounter);
    // Only the class is compared here, not the tag number, whereas the encoder writes number 0.
    if (const CAsn1Decoder element = sequence.DecodeTagLen("q931InfoElement");
        element.HasClass(stQ931_INFO_ELEMENT.m_eClass))
    {
        m_q931InfoElement.Decode(element, nullptr);
    }
    // [1] is a frame round the number, so the number is decoded from inside it and not from the
    // sequence.
    if (CAsn1Decoder last = sequence.DecodeTagLen("CallRerouteing : lastRerouteingNr");
        last.IsConstructed(ContextTag(1)))
    {
        m_stLastRerouteingNumber.Decode(last, "CallRerouteing: lastRerouteingNr");
    }
    DecodeOptions(sequence);
}

// Takes what is left of the sequence, in either order. Both members are reset first, because the
// loop condition uses them to tell what has been found and values from an earlier message would
// end it too soon.
void CIsdnEtsiCallRerouteing::DecodeOptions(CAsn1Decoder& rSequence)
{
    m_eSubscriptionOption = eSUBSCRIPTION_NOT_GIVEN;
    m_stCallingSubAddress.reset();
    // Ends when nothing is left or when both have been found; elements after that are not read.
    while (rSequence.HasMore() && (m_eSubscriptionOption == eSUBSCRIPTION_NOT_GIVEN || !m_stCallingSubAddress))
    {
        CAsn1Decoder option = rSequence.DecodeTagLen("CallRerouteing");
        if (option.IsConstructed(ContextTag(2)))
        {
            // The tag frames an ENUMERATED. If something else is inside, the option remains "not
            // given" and the loop goes on looking.
            DecodeEnum(option, "CallRerouteing: subscriptionOption", astOPTIONS, m_eSubscriptionOption);
        }
        else if (option.IsConstructed(ContextTag(3)))
        {
            // Created before its content is looked at, so the member tells that the element was
            // there even when no SEQUENCE is inside.
            m_stCallingSubAddress.emplace();
            if (CAsn1Decoder subAddress = option.DecodeTagLen("CallRerouteing: callingPartySubaddress");
                subAddress.Is(stASN1_SEQUENCE))
            {
                m_stCallingSubAddress->DecodeElement(subAddress);
            }
        }
        else
        {
            // An unknown element ends the reading without a failure, and what was found before is
            // kept.
            return;
        }
    }
}

// Writes the elements in the order in which DecodeInvokeArg takes them. All but the sub-address
// are written in every case.
void CIsdnEtsiCallRerouteing::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    rOut.ConstructBegin(stASN1_SEQUENCE, "CallRerouteing");
    rOut.Int2Asn1(stASN1_ENUMERATED, "CallRerouteing: rerouteingReason", m_nReason);
    m_stCalledAddress.Encode(rOut);
    rOut.Int2Asn1(stASN1_INTEGER, "CallRerouteing: DiversionCounter", m_nCounter);
    rOut.String2Asn1(stQ931_INFO_ELEMENT, "CallRerouteing: q931InfoElement", m_q931InfoElement.Get());
    EncodeTaggedNumber(rOut, 1, "CallRerouteing : lastRerouteingNr", m_stLastRerouteingNumber,
                       "CallRerouteing: lastRerouteingNr");

    // 255 marks a missing option in memory only, so 0 goes out in its place. A receiver therefore
    // reads "no notification" and cannot tell that none was given.
    const bool bGiven = m_eSubscriptionOption != eSUBSCRIPTION_NOT_GIVEN;
    rOut.ConstructBegin(ContextTag(2), "CallRerouteing: subscriptionOption");
    rOut.Int2Asn1(stASN1_ENUMERATED, "CallRerouteing: subscriptionOption",
                  bGiven ? m_eSubscriptionOption : eSUBSCRIPTION_NO_NOTIFICATION);
    rOut.ConstructEnd();

    if (m_stCallingSubAddress)
    {
        rOut.ConstructBegin(ContextTag(3), "CallRerouteing: callingPartySubaddress");
        m_stCallingSubAddress->Encode(rOut);
        rOut.ConstructEnd();
    }
    rOut.ConstructEnd();
}

// The number has no tag of its own round it, unlike those in the second leg message: it is the
// only optional element, so its place is enough.
void CIsdnEtsiDivertingLegInfo1::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    CAsn1Decoder sequence = rIn.DecodeTagLen("DivertingLegInformation1");
    DecodeEnum(sequence, "DivertingLegInformation1: DiversionReason", astREASONS, m_nReason);
    DecodeEnum(sequence, "DivertingLegInformation1: SubscriptionOption", astOPTIONS, m_eSubscriptionOption);
    // emplace starts from a fresh number, so nothing of an earlier one is left. Without the
    // element the member is not touched.
    if (sequence.HasMore())
    {
        m_stDivertedToNumber.emplace().Decode(sequence, "DivertedToNumber: PresentedNumberUnscreened");
    }
}

void CIsdnEtsiDivertingLegInfo1::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    rOut.ConstructBegin(stASN1_SEQUENCE, "DivertingLegInformation1");
    rOut.Int2Asn1(stASN1_ENUMERATED, "DivertingLegInformation1: DiversionReason", m_nReason);
    rOut.Int2Asn1(stASN1_ENUMERATED, "DivertingLegInformation1: SubscriptionOption", m_eSubscriptionOption);
    if (m_stDivertedToNumber)
    {
        m_stDivertedToNumber->Encode(rOut, "DivertedToNumber: PresentedNumberUnscreened");
    }
    rOut.ConstructEnd();
}

// Counter and reason have fixed places. The two numbers after them are optional and told apart by
// tag, so one may come without the other and in either order.
void CIsdnEtsiDivertingLegInfo2::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    CAsn1Decoder sequence = rIn.DecodeTagLen("DivertingLegInformation2");
    DecodeCounter(sequence, "DivertingLegInformation2: DiversionCounter", m_nCounter);
    DecodeEnum(sequence, "DivertingLegInformation2: DiversionReason", astREASONS, m_nReason);
    // Goes on until both numbers are held. If [1] is followed by [2], two rounds are enough and
    // further elements are not read.
    while (sequence.HasMore() && !(m_stDivertingNumber && m_stOriginalCalledNumber))
    {
        CAsn1Decoder number = sequence.DecodeTagLen("DivertingLegInformation2");
        if (number.IsConstructed(ContextTag(1)))
        {
            m_stDivertingNumber.emplace().Decode(number, "DivertingNr: PresentedNumberUnscreened");
        }
        else if (number.IsConstructed(ContextTag(2)))
        {
            m_stOriginalCalledNumber.emplace().Decode(number, "OriginalCalledNr: PresentedNumberUnscreened");
        }
        else
        {
            // An unknown tag ends the reading quietly; a number found before it stays.
            return;
        }
    }
}

// An empty number leaves out its whole tagged element, which the loop in the decoder allows for.
void CIsdnEtsiDivertingLegInfo2::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    rOut.ConstructBegin(stASN1_SEQUENCE, "DivertingLegInformation2");
    rOut.Int2Asn1(stASN1_INTEGER, "DivertingLegInformation2: DiversionCounter", m_nCounter);
    rOut.Int2Asn1(stASN1_ENUMERATED, "DivertingLegInformation2: DiversionReason", m_nReason);
    if (m_stDivertingNumber)
    {
        EncodeTaggedNumber(rOut, 1, "DivertingLegInformation2 : DivertingNr", *m_stDivertingNumber,
                           "DivertingNr: PresentedNumberUnscreened");
    }
    if (m_stOriginalCalledNumber)
    {
        EncodeTaggedNumber(rOut, 2, "DivertingLegInformation2 : OriginalCalledNr", *m_stOriginalCalledNumber,
                           "OriginalCalledNr: PresentedNumberUnscreened");
    }
    rOut.ConstructEnd();
}

// The argument is the bare BOOLEAN. With another tag the decoding fails and the member keeps its
// value.
void CIsdnEtsiDivertingLegInfo3::DecodeInvokeArg(CAsn1Decoder& rIn)
{
    const CAsn1Decoder allowed = rIn.DecodeTagLen("DivertingLegInformation3: PresentationAllowedIndicator");
    if (!allowed.HasNumber(stASN1_BOOLEAN))
    {
        return rIn.Fail("ROSE: Invalid PresentationAllowedIndicator Tag skipping...");
    }
    m_bPresentationAllowed = allowed.Asn12Bool();
    RoseTrace("DivertingLegInformation3: PresentationAllowedIndicator value : %d", m_bPresentationAllowed);
}

void CIsdnEtsiDivertingLegInfo3::EncodeInvokeArg(CAsn1Encoder& rOut) const
{
    rOut.Bool2Asn1(stASN1_BOOLEAN, "DivertingLegInformation3: PresentationAllowedIndicator", m_bPresentationAllowed);
}

} // namespace JxTech
