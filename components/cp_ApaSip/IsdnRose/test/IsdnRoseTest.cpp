/*
 * Checks the remote operation components and the ASN.1 coder beneath them against octets written
 * out in hex. Two helpers carry most of it: one encodes a component to hex or to the word
 * "refused", the other strips the Facility header and decodes what follows. A shared table of
 * invokes with their exact octets serves both the round trip test and the test with damaged input.
 * The remaining tests cover unusual but readable input, answers, size limits, number and length
 * forms, and malformed headers.
 */
#include "IsdnBase/testing/CIsdnBench.h"
#include "IsdnRose/CallingName.h"
#include "IsdnRose/EtsiAoc.h"
#include "IsdnRose/EtsiDiversion.h"
#include "IsdnRose/RoseComponents.h"

#include <gtest/gtest.h>
#include <random>

namespace JxTech
{

namespace
{

// Failure becomes the text "refused", so one string comparison covers both outcomes. uRoom is the
// size of the buffer, which lets a test take away the room that the encoder needs.
template <class COMPONENT>
std::string Encode(const COMPONENT& rComponent, ESwitchType eSwitchType = eSWITCH_DSS1_BRI, size_t uRoom = 255)
{
    std::vector<uint8_t> vecRoom(uRoom);
    CSpanWriter content(vecRoom);
    return rComponent.Encode(eSwitchType, content) ? ToHex(content.GetWritten()) : "refused";
}

// The first octet, 91 or 9f in these tests, is skipped because DecodeHeader expects to start
// behind it, so octets must not be empty. The component then gets its own element, as its Decode
// requires.
template <class COMPONENT>
bool Decode(std::span<const uint8_t> octets, COMPONENT& rComponent, ESwitchType eSwitchType = eSWITCH_DSS1_BRI)
{
    CByteReader content(octets.subspan(1));
    CIsdnFacilityExtension().DecodeHeader(content);
    CAsn1Decoder in(content.GetRest());
    CAsn1Decoder element = in.DecodeTagLen("Component");
    return rComponent.Decode(eSwitchType, element);
}

// pfnFill gets the operation that the invoke holds, not a copy, so what it sets is what gets
// encoded. Callers that pass a generic lambda must name OPERATION, since it cannot be deduced from
// one; a plain function such as FillName needs no name.
template <class OPERATION>
CIsdnRoseInvoke Invoke(int nId, void (*pfnFill)(OPERATION&))
{
    CIsdnRoseInvoke invoke;
    invoke.m_nInvokeId = nId;
    pfnFill(invoke.SetOperation<OPERATION>());
    return invoke;
}

// Expected as 81 03 45 55 52 for the text, then 81 01 7d for 125 and 82 01 01 for the 1.
void FillEuros(SIsdnRoseRecordedCurrency& rstCharge)
{
    rstCharge.m_currency.Set("EUR");
    rstCharge.m_stAmount = {125, 1};
}

void FillRerouteing(CIsdnEtsiCallRerouteing& rRequest)
{
    rRequest.m_nReason = 2;
    rRequest.m_stCalledAddress.m_stNumber = {SIsdnRosePartyNumber::ePUBLIC, 2, {}};
    rRequest.m_stCalledAddress.m_stNumber.m_digits.Set("12");
    // The two kinds of subaddress differ on the wire: this one is a bare octet string, 04 01 50,
    // while the user-specified one below becomes a sequence, 30 06 04 01 37 01 01 ff, whose last
    // three octets are the odd count.
    rRequest.m_stCalledAddress.m_stSubAddress = {SIsdnRosePartySubAddress::eNSAP, {}, {}};
    rRequest.m_stCalledAddress.m_stSubAddress->m_octets.Set("P");
    rRequest.m_nCounter = 1;
    // The length is given because the octets contain a zero, at which a plain C string would end
    // after one octet. All three must come out, as 40 03 04 00 05.
    rRequest.m_q931InfoElement.Set({"\4\0\5", 3});
    rRequest.m_stLastRerouteingNumber.m_eKind = SIsdnRosePresentedNumberUnscreened::eRESTRICTED;
    rRequest.m_stCallingSubAddress = {SIsdnRosePartySubAddress::eUSER_SPECIFIED, {}, true};
    rRequest.m_stCallingSubAddress->m_octets.Set("7");
}

void FillName(CIsdnQsigName& rName)
{
    rName.m_eKind = CIsdnQsigName::eALLOWED_SIMPLE;
    rName.m_name.Set("Bob");
}

// The octets are used both as the expected output and as input, so they must be in the exact form
// that Encode chooses.
struct SInvokeCase
{
    CIsdnRoseInvoke m_invoke;
    const char* m_pszOctets;
    ESwitchType m_eSwitchType = eSWITCH_DSS1_BRI;
};

std::vector<SInvokeCase> MakeInvokes()
{
    // In the first case 91 is the header and a1 19 an invoke of 25 octets: id 3, operation 0x23,
    // and a sequence of 2 + 17 octets. Cases that fill little or nothing pin the defaults, such as
    // 0a 01 02 for an untouched charging request. The name appears on two protocols, since the
    // QSIG octets have a longer header than those of 5ESS.
    return {
        {Invoke<CIsdnEtsiAocECurrency>(3, [](auto& r) { FillEuros(r.m_stInfo.m_charge); }),
         "91 a1 19 02 01 03 02 01 23 30 11 30 0f a1 0d 81 03 45 55 52 a2 06 81 01 7d 82 01 01"},
        {Invoke<CIsdnEtsiAocEChargingUnit>(4,
                                           [](auto& r) {
                                               // Becomes the entry 30 03 02 01 0c; the identifier
                                               // on the next line follows the list as 02 01 07.
                                               r.m_stInfo.m_charge.Add({12});
                                               r.m_stInfo.m_stAssociation.emplace().m_nChargeIdentifier = 7;
                                           }),
         "91 a1 14 02 01 04 02 01 24 30 0c 30 07 a1 05 30 03 02 01 0c 02 01 07"},
        {Invoke<CIsdnEtsiAocDCurrency>(6, [](auto& r) { FillEuros(r.m_stInfo.m_charge); }),
         "91 a1 1a 02 01 06 02 01 21 30 12 a1 0d 81 03 45 55 52 a2 06 81 01 7d 82 01 01 82 01 00"},
        {Invoke<CIsdnEtsiAocDCurrency>(6, [](auto& r) { r.m_stInfo.m_nBillingId = 2; }),
         "91 a1 1e 02 01 06 02 01 21 30 16 a1 0e 81 04 45 55 52 00 a2 06 81 01 00 82 01 00 82 01 00 83 01 02"},
        {Invoke<CIsdnEtsiAocDChargingUnit>(1,
                                           [](auto& r) {
                                               // With true, the NULL 05 00 is expected where a
                                               // number would stand, and the 9 follows as 02 01 09.
                                               r.m_stInfo.m_charge.Add({0, true, 9});
                                           }),
         "91 a1 14 02 01 01 02 01 22 30 0c a1 07 30 05 05 00 02 01 09 82 01 00"},
        {Invoke<CIsdnEtsiAocDChargingUnit>(1, [](auto& r) { r.m_stInfo.m_bFreeOfCharge = true; }),
         "91 a1 08 02 01 01 02 01 22 81 00"},
        {Invoke<CIsdnEtsiAocECurrency>(1, [](auto& r) { r.m_stInfo.m_bFreeOfCharge = true; }),
         "91 a1 0a 02 01 01 02 01 23 30 02 81 00"},
        {Invoke<CIsdnEtsiAocEChargingUnit>(1, [](auto& r) { r.m_bChargeNotAvailable = true; }),
         "91 a1 08 02 01 01 02 01 24 05 00"},
        {Invoke<CIsdnEtsiAocChargingRequest>(5, [](auto&) {}), "91 a1 09 02 01 05 02 01 1e 0a 01 02"},
        {Invoke(1, FillRerouteing),
         "91 a1 34 02 01 01 02 01 0e 30 2c 0a 01 02 30 0c a1 07 0a 01 02 12 02 31 32 04 01 50 02 01 01 "
         "40 03 04 00 05 a1 02 81 00 a2 03 0a 01 00 a3 08 30 06 04 01 37 01 01 ff"},
        {Invoke<CIsdnEtsiDivertingLegInfo1>(
             1, [](auto& r) { r.m_stDivertedToNumber.emplace().m_stNumber.m_digits.Set("5"); }),
         "91 a1 14 02 01 01 02 01 12 30 0c 0a 01 00 0a 02 00 ff a0 03 80 01 35"},
        {Invoke<CIsdnEtsiDivertingLegInfo2>(1,
                                            [](auto& r) {
                                                r.m_nCounter = 2;
                                                r.m_stOriginalCalledNumber.emplace().m_stNumber.m_digits.Set("5");
                                            }),
         "91 a1 15 02 01 01 02 01 0f 30 0d 02 01 02 0a 01 00 a2 05 a0 03 80 01 35"},
        {Invoke<CIsdnEtsiDivertingLegInfo3>(1, [](auto& r) { r.m_bPresentationAllowed = true; }),
         "91 a1 09 02 01 01 02 01 13 01 01 ff"},
        {Invoke(1, FillName), "9f aa 06 80 01 00 82 01 00 8b 01 00 a1 0b 02 01 01 02 01 00 80 03 42 6f 62",
         eSWITCH_QSIG},
        {Invoke<CIsdnQsigName>(1, [](auto&) {}), "9f 8b 01 00 a1 08 02 01 01 02 01 00 84 00", eSWITCH_5ESS},
        {Invoke<CIsdnNi2InfoFollowing>(1, [](auto&) {}),
         "9f 8b 01 00 a1 0f 02 01 01 06 07 2a 86 48 ce 15 00 04 0a 01 00", eSWITCH_NI2},
    };
}

} // namespace

TEST(IsdnRose, WritesAndReadsEachOperation)
{
    for (const auto& [rInvoke, pszOctets, eSwitchType] : MakeInvokes())
    {
        EXPECT_EQ(Encode(rInvoke, eSwitchType), pszOctets);
        CIsdnRoseInvoke read;
        EXPECT_TRUE(Decode(FromHex(pszOctets), read, eSwitchType)) << pszOctets;
        // Encoding a copy of what was read shows that the cloned operation is complete too.
        EXPECT_EQ(Encode(CIsdnRoseInvoke(read), eSwitchType), pszOctets);
        // Each buffer shorter than the full content must be refused, wherever the end falls, in
        // the header, a length or a value.
        for (size_t uRoom = 0; uRoom < FromHex(pszOctets).size(); ++uRoom)
        {
            EXPECT_EQ(Encode(rInvoke, eSwitchType, uRoom), "refused") << uRoom;
        }
    }
}

TEST(IsdnRose, ReadsWhatOthersMaySend)
{
    struct SCase
    {
        const char* m_pszReceived;
        bool m_bAccepted;
        const char* m_pszMeant;
    };
    // The last member is what Encode makes of the invoke after reading, so it shows what is
    // normalised or lost: indefinite lengths become definite, and linked id 4 disappears, which
    // shortens 0c to 09. Where no operation was set it is "refused", even if the reading itself
    // was accepted.
    constexpr SCase astCASES[] = {
        // Indefinite lengths; a long form that is not needed; a linked id; the other form of "not available".
        {"91 a1 80 02 01 01 02 01 24 30 80 30 80 a1 80 30 03 02 01 0c 00 00 00 00 00 00 00 00", true,
         "91 a1 11 02 01 01 02 01 24 30 09 30 07 a1 05 30 03 02 01 0c"},
        {"91 a1 82 00 09 02 01 05 02 01 1e 0a 01 02", true, "91 a1 09 02 01 05 02 01 1e 0a 01 02"},
        {"91 a1 0c 02 01 05 80 01 04 02 01 1e 0a 01 01", true, "91 a1 09 02 01 05 02 01 1e 0a 01 01"},
        {"91 a1 08 02 01 01 02 01 24 85 00", true, "91 a1 08 02 01 01 02 01 24 05 00"},
        // No operation; one that is unknown; one of another protocol; a length past the end.
        {"91 a1 06 02 01 01 81 01 04", true, "refused"},
        {"91 a1 06 02 01 01 02 01 05", false, "refused"},
        {"91 a1 08 02 01 01 02 01 00 84 00", false, "refused"},
        {"91 a1 09 02 01 05 02 01 1e 0a 01", false, "refused"},
    };
    for (const SCase& rstCase : astCASES)
    {
        // A new object for each case, because a failed Decode leaves behind what it had read.
        CIsdnRoseInvoke invoke;
        EXPECT_EQ(Decode(FromHex(rstCase.m_pszReceived), invoke), rstCase.m_bAccepted) << rstCase.m_pszReceived;
        EXPECT_EQ(Encode(invoke), rstCase.m_pszMeant);
    }
}

TEST(IsdnRose, WritesAndReadsTheAnswers)
{
    // The component comes by value, so each call starts from defaults and whatever is written must
    // stem from the octets.
    const auto again = [](auto component, const char* pszOctets) {
        EXPECT_TRUE(Decode(FromHex(pszOctets), component));
        EXPECT_EQ(Encode(component), pszOctets);
    };
    again(CIsdnRoseResult(), "91 a2 0a 02 01 05 30 05 02 01 1e 05 00");
    again(CIsdnRoseError(), "91 a3 06 02 01 05 02 01 18");
    again(CIsdnRoseReject(), "91 a4 06 02 01 05 81 01 01");
    EXPECT_EQ(Encode(CIsdnRoseReject{5, 257}, eSWITCH_QSIG), "9f a4 06 02 01 05 81 01 01");
    // The default problem 0xFFFF belongs to no kind, so a reject that was never filled in cannot
    // be sent.
    EXPECT_EQ(Encode(CIsdnRoseReject()), "refused");

    CIsdnRoseResult result;
    // The same octets pass on DSS1 above; here the protocol alone makes operation 30 unknown.
    EXPECT_FALSE(Decode(FromHex("9f a2 0a 02 01 05 30 05 02 01 1e 05 00"), result, eSWITCH_QSIG));
}

TEST(IsdnRose, KeepsTextsAndListsWithinTheirRoom)
{
    CIsdnEtsiDivertingLegInfo1 leg;
    leg.m_stDivertedToNumber.emplace().m_stNumber.m_digits.Set(std::string(200, '1'));
    EXPECT_EQ(leg.m_stDivertedToNumber->m_stNumber.m_digits.Get().size(), 20u);

    // Each entry is a sequence holding a NULL. At 32 the list is exactly full; the 33rd entry is
    // dropped and marks the decoder as failed.
    for (const size_t uEntries : {32, 33})
    {
        std::string strEntries;
        for (size_t uEntry = 0; uEntry < uEntries; ++uEntry)
        {
            strEntries += "30 02 05 00 ";
        }
        const std::vector<uint8_t> vecOctets = FromHex(strEntries);
        CAsn1Decoder in(vecOctets);
        CIsdnRoseRecordedUnitsList list;
        list.DecodeElement(in);
        EXPECT_EQ(list.Get().size(), 32u);
        EXPECT_EQ(in.HasFailed(), uEntries == 33);
    }
}

TEST(Asn1, WritesNumbersAndLengthsInTheFewestOctets)
{
    // The top bit of the first octet is the sign, so 128 needs a leading 00, as 80 alone means
    // -128. In the same way -129 no longer fits one octet and becomes ff 7f.
    for (const auto& [nValue, pszOctets] : {std::pair(0, "02 01 00"),
                                            {127, "02 01 7f"},
                                            {128, "02 02 00 80"},
                                            {-1, "02 01 ff"},
                                            {-128, "02 01 80"},
                                            {-129, "02 02 ff 7f"},
                                            {INT32_MAX, "02 04 7f ff ff ff"}})
    {
        uint8_t auRoom[8];
        CSpanWriter written(auRoom);
        CAsn1Encoder(written).Int2Asn1(stASN1_INTEGER, "", nValue);
        EXPECT_EQ(ToHex(written.GetWritten()), pszOctets);
        EXPECT_EQ(CAsn1Decoder(written.GetWritten()).DecodeTagLen("").Asn12Int(), nValue);
    }
    // The sizes sit on either side of a longer length form. 125 octets and their 2 of header make
    // 127, the last one-octet length; 126 make 128, which needs 81 80; 296 with 4 of header make
    // 300, or 82 01 2c.
    for (const auto& [uSize, pszBegin] :
         {std::pair(125, "30 7f 04 7d 78 78 78"), {126, "30 81 80 04 7e 78 78"}, {296, "30 82 01 2c 04 82 01"}})
    {
        // Exactly enough for the largest case, 4 + 4 + 296, so the encoder may not need spare room
        // while the outer length is still unknown.
        uint8_t auRoom[304];
        CSpanWriter written(auRoom);
        CAsn1Encoder out(written);
        out.ConstructBegin(stASN1_SEQUENCE, "");
        out.String2Asn1(stASN1_OCTET_STRING, "", std::string(uSize, 'x'));
        out.ConstructEnd();
        EXPECT_FALSE(out.HasFailed());
        EXPECT_EQ(ToHex(written.GetWritten().first(7)), pszBegin);
    }
}

TEST(Asn1, RefusesMalformedHeaders)
{
    // Among these are an absent tag or length, contents cut short, a length of five octets even
    // though its value is 0, a tag number with a leading zero group or too many groups, an
    // indefinite length on a primitive element, and one whose end marker is missing.
    for (const char* pszOctets : {"", "02", "02 02 00", "02 85 00 00 00 00 00", "02 84 ff ff ff ff", "1f 80 01 00",
                                  "1f 81 81 81 81 81 01 00", "04 80 00 00", "a0 80 02 01 05", "a0 80 81 00 00 00"})
    {
        const std::vector<uint8_t> vecOctets = FromHex(pszOctets);
        EXPECT_TRUE(CAsn1Decoder(vecOctets).DecodeTagLen("").HasFailed()) << pszOctets;
    }
    // Each tag octet after 1f gives seven bits, and its top bit says that another follows: 81 00
    // is 1 * 128 + 0.
    EXPECT_EQ(CAsn1Decoder(FromHex("1f 81 00 00")).DecodeTagLen("").GetTag().m_uTagCode, 128u);
    EXPECT_EQ(CAsn1Decoder(FromHex("06 07 2a 86 48 ce 15 00 04")).DecodeTagLen("").Asn12Oid(""),
              COid("1.2.840.10005.0.4"));
}

// What has been read from damaged octets, as far as it goes, can be written and is then read alike.
TEST(IsdnRose, SurvivesDamagedComponents)
{
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const SInvokeCase& rstCase : MakeInvokes())
    {
        for (int nRound = 0; nRound < 500; ++nRound)
        {
            std::vector<uint8_t> vecOctets = FromHex(rstCase.m_pszOctets);
            // About half of the changes write 0x80, which as a length octet means an indefinite
            // length, a case that random values would seldom reach.
            vecOctets[random() % vecOctets.size()] = static_cast<uint8_t>(random() % 2 ? random() : 0x80);
            CIsdnRoseInvoke first, second;
            // The answer is ignored, since damaged octets may be refused or accepted; the checks
            // below apply to whatever can still be written.
            Decode(vecOctets, first, rstCase.m_eSwitchType);
            if (const std::string strFirst = Encode(first, rstCase.m_eSwitchType); strFirst != "refused")
            {
                ASSERT_TRUE(Decode(FromHex(strFirst), second, rstCase.m_eSwitchType)) << ToHex(vecOctets);
                // Compared with the first writing, not with the damaged octets, because a linked
                // id or an unusual length form does not come back.
                ASSERT_EQ(Encode(second, rstCase.m_eSwitchType), strFirst);
            }
        }
    }
}

} // namespace JxTech
