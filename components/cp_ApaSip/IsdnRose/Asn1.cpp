/*
 * Writes tagged values as BER octets and reads them back. The encoder puts identifier, length and
 * contents straight into the writer; a constructed element gets its length only when it is closed,
 * so begins and ends must pair like brackets. The decoder cuts the next element out of its span
 * and hands out a decoder for the contents, a view of the same octets that shares the failure flag
 * of the outermost decoder. On both sides the first failure sticks, so a caller can check once at
 * the end.
 */
#include "IsdnRose/Asn1.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <optional>

namespace JxTech
{

namespace
{

constexpr uint8_t uCONSTRUCTED = 0x20;
// These five bits all set mean that the tag number follows in base 128.
constexpr uint8_t uHIGH_TAG_NUMBER = 0x1F;
constexpr uint8_t uMORE = 0x80; // In a length: the long form. In a number of base 128: another octet follows.
// Five groups of seven bits are enough for a 32-bit number.
constexpr size_t uMAX_BASE128_OCTETS = 5;
constexpr size_t uMAX_LENGTH_OCTETS = 4;
// The first two components share one number: 1.2 becomes 40 * 1 + 2 = 42.
constexpr uint32_t uARCS_IN_FIRST = 40;
constexpr char szLIMIT_REACHED[] = "ROSE: Buffer limit reached...";

std::string NameClassAndForm(SDataElementTag stTag)
{
    // Indexed by EClass, so the order must match it.
    constexpr const char* apszCLASSES[] = {"Universal", "Application", "Context-specific", "Private"};
    return apszCLASSES[stTag.m_eClass] + std::string(stTag.m_bConstructed ? " Constructor" : " Primitive");
}

std::string NameTag(SDataElementTag stTag)
{
    constexpr SIsdnText astTYPES[] = {{1, "Boolean"},     {2, "Integer"},   {3, "BitString"},
                                      {4, "OctetString"}, {5, "Null"},      {6, "ObjectIdentifier"},
                                      {10, "Enumerated"}, {16, "Sequence"}, {18, "NumericString"}};
    const bool bUniversal = stTag.m_eClass == SDataElementTag::eUNIVERSAL;
    return NameClassAndForm(stTag) + " " +
           (bUniversal ? FindIsdnText(astTYPES, static_cast<int>(stTag.m_uTagCode), "Unknown") : "Specific");
}

std::string ShowOctets(std::span<const uint8_t> octets, bool bAsText)
{
    std::string strShown;
    for (const uint8_t uOctet : octets)
    {
        char szOctet[16];
        // The format without text leaves the character over, which printf ignores. The longest
        // result, such as "41 (A) ", has seven characters and fits.
        std::snprintf(szOctet, sizeof(szOctet), bAsText ? "%02x (%c) " : "0x%X ", uOctet,
                      std::isprint(uOctet) ? uOctet : '.');
        strShown += szOctet;
    }
    return strShown;
}

void TraceValue(const char* pszLabel, SDataElementTag stTag, size_t uLength, int nValue)
{
    RoseTrace("%s : tag : %s : length %zu : value %d", pszLabel, NameTag(stTag).c_str(), uLength, nValue);
}

void TraceLength(const char* pszLabel, SDataElementTag stTag, size_t uLength)
{
    RoseTrace("%s : tag : %s : length %zu", pszLabel, NameTag(stTag).c_str(), uLength);
}

void TraceOid(const char* pszLabel, SDataElementTag stTag, std::span<const uint8_t> octets)
{
    RoseTrace("%s : tag : %s : length %zu : value %s", pszLabel, NameTag(stTag).c_str(), octets.size(),
              ShowOctets(octets, false).c_str());
}

// Class in the top two bits, then the form, then the number: context-specific 10 gives 0x8A, or
// 0xAA when constructed. A number above 30 would run into the form bit or need further octets.
uint8_t EncodeIdentifier(SDataElementTag stTag)
{
    JX_ASSERT(stTag.m_uTagCode < uHIGH_TAG_NUMBER);
    return static_cast<uint8_t>(stTag.m_eClass << 6 | (stTag.m_bConstructed ? uCONSTRUCTED : 0) | stTag.m_uTagCode);
}

// Below 128 the length is its own octet. Otherwise the octets are collected lowest first, the
// count goes last, and the reversal puts both right: 300 gives 2C 01 82, then 82 01 2C.
std::vector<uint8_t> EncodeLength(size_t uLength)
{
    if (uLength < uMORE)
    {
        return {static_cast<uint8_t>(uLength)};
    }
    std::vector<uint8_t> vecOctets;
    for (; uLength != 0; uLength >>= 8)
    {
        vecOctets.push_back(static_cast<uint8_t>(uLength));
    }
    vecOctets.push_back(static_cast<uint8_t>(uMORE | vecOctets.size()));
    std::ranges::reverse(vecOctets);
    return vecOctets;
}

// The recursion writes the higher groups first, each marked as having a successor; the last group
// keeps the caller's mark of 0. So 840 = 6 * 128 + 72 becomes 86 48.
void AppendBase128(std::vector<uint8_t>& rvecOctets, uint32_t uValue, uint8_t uMark = 0)
{
    if (uValue >= uMORE)
    {
        AppendBase128(rvecOctets, uValue >> 7, uMORE);
    }
    rvecOctets.push_back(static_cast<uint8_t>(uMark | uValue % uMORE));
}

// Gives none when the octets run out before one without the mark, or when the fifth still has it.
// 86 48 gives 6 * 128 + 72 = 840.
std::optional<uint32_t> ReadBase128(CByteReader& rIn)
{
    uint32_t uValue = 0;
    for (size_t uCount = 0; uCount < uMAX_BASE128_OCTETS && rIn.GetRemaining() > 0; ++uCount)
    {
        const uint8_t uOctet = rIn.Read();
        uValue = uValue << 7 | uOctet % uMORE;
        if (uOctet < uMORE)
        {
            return uValue;
        }
    }
    return std::nullopt;
}

struct SHeader
{
    SDataElementTag m_stTag;
    std::optional<size_t> m_uLength; // None in the indefinite form.
};

// Reads identifier and length, and leaves the reader at the contents. Failed reads are not checked
// one by one; the test at the end covers them.
std::optional<SHeader> ReadHeader(CByteReader& rIn)
{
    const uint8_t uFirst = rIn.Read();
    SHeader stHeader{{SDataElementTag::EClass(uFirst >> 6), uFirst % 32u, (uFirst & uCONSTRUCTED) != 0}, {}};
    if (stHeader.m_stTag.m_uTagCode == uHIGH_TAG_NUMBER)
    {
        // Peeks through a copy, so the number is still read from its first octet. A leading group
        // of zero is refused as padding.
        const bool bPadded = CByteReader(rIn).Read() % uMORE == 0;
        const std::optional<uint32_t> uNumber = ReadBase128(rIn);
        if (bPadded || !uNumber)
        {
            return std::nullopt;
        }
        stHeader.m_stTag.m_uTagCode = *uNumber;
    }

    const size_t uLength = rIn.Read();
    if (uLength < uMORE)
    {
        // A length octet of exactly 0x80 enters neither branch and leaves the length empty, which
        // marks the indefinite form.
        stHeader.m_uLength = uLength;
    }
    else if (uLength > uMORE)
    {
        stHeader.m_uLength = 0;
        for (const uint8_t uOctet : rIn.ReadBytes(uLength - uMORE))
        {
            // 82 01 2C announces two octets: 0, then 1, then 1 * 256 + 44 = 300.
            stHeader.m_uLength = *stHeader.m_uLength << 8 | uOctet;
        }
    }
    return rIn.HasFailed() || uLength > uMORE + uMAX_LENGTH_OCTETS ? std::nullopt : std::optional(stHeader);
}

// Passes over an element of indefinite length, and answers its contents without the octets that end them.
std::optional<std::span<const uint8_t>> ReadIndefinite(CByteReader& rIn)
{
    const std::span<const uint8_t> all = rIn.GetRest();
    // Counts the open elements of indefinite length, beginning with the one whose header the
    // caller has read. For 02 01 05 00 00 the walk passes three octets, meets the end mark, and
    // answers 02 01 05.
    for (size_t uOpen = 1;;)
    {
        // Taken before the header is read, so that the answer stops short of the end mark.
        const size_t uWalked = all.size() - rIn.GetRemaining();
        const std::optional<SHeader> stHeader = ReadHeader(rIn);
        if (!stHeader)
        {
            return std::nullopt;
        }
        const auto& [stTag, uLength] = *stHeader;
        const bool bUniversal = stTag.m_eClass == SDataElementTag::eUNIVERSAL;
        if (stTag.m_bConstructed || uLength > 0u)
        {
            // A definite length is skipped whole, nested elements included. An indefinite one is
            // entered instead, and its own end mark must then be met first.
            uOpen += uLength ? 0 : 1;
            rIn.ReadBytes(uLength.value_or(0));
        }
        else if (!uLength || !bUniversal || (stTag.m_uTagCode != 0 && stTag.m_uTagCode != stASN1_NULL.m_uTagCode))
        {
            // A primitive element cannot be indefinite, and one without contents passes here only
            // as an end mark or a Null.
            return std::nullopt;
        }
        else if (stTag.m_uTagCode == 0 && --uOpen == 0)
        {
            return all.first(uWalked);
        }
    }
}

} // namespace

void CAsn1Encoder::ConstructBegin(SDataElementTag stTag, const char* pszLabel)
{
    stTag.m_bConstructed = true;
    RoseTrace("%s Construct : tag : %s Code %02x", pszLabel, NameClassAndForm(stTag).c_str(), stTag.m_uTagCode);
    Write(std::array{EncodeIdentifier(stTag)});
    // An offset behind the identifier, where the length will have to go.
    m_vecOpen.push_back(m_rOut.GetWritten().size());
}

void CAsn1Encoder::ConstructEnd()
{
    // Needs an open element: back() of an empty vector is undefined.
    const size_t uBegin = m_vecOpen.back();
    m_vecOpen.pop_back();

    // The length is known only now: it is appended, and then changes places with the contents.
    const size_t uLength = m_rOut.GetWritten().size() - uBegin;
    Write(EncodeLength(uLength));
    const std::span<uint8_t> element = m_rOut.GetWritten().subspan(uBegin);
    // Contents 02 01 05 followed by the length 03 become 03 02 01 05. Outer elements begin
    // earlier, so their offsets stay right, and their lengths will count these octets too. After a
    // failure nothing was appended and the rotation moves nothing.
    std::ranges::rotate(element, element.begin() + uLength);
}

void CAsn1Encoder::Null2Asn1(SDataElementTag stTag, const char* pszLabel)
{
    TraceLength(pszLabel, stTag, 0);
    WriteElement(stTag, {});
}

void CAsn1Encoder::Bool2Asn1(SDataElementTag stTag, const char* pszLabel, bool bValue)
{
    TraceValue(pszLabel, stTag, 1, bValue);
    WriteElement(stTag, ToBigEndian<uint8_t>(bValue ? 0xFF : 0));
}

void CAsn1Encoder::Int2Asn1(SDataElementTag stTag, const char* pszLabel, int32_t nValue)
{
    const auto auOctets = ToBigEndian(static_cast<uint32_t>(nValue));
    std::span<const uint8_t> contents = auOctets;
    // Drops leading octets that only repeat the sign, but keeps one octet at least. 255 stays 00
    // FF, since FF alone would read as -1; -128 shrinks to 80.
    while (contents.size() > 1 && contents[0] == (contents[1] < 0x80 ? 0x00 : 0xFF))
    {
        contents = contents.subspan(1);
    }
    TraceValue(pszLabel, stTag, contents.size(), nValue);
    WriteElement(stTag, contents);
}

void CAsn1Encoder::String2Asn1(SDataElementTag stTag, const char* pszLabel, std::string_view octets)
{
    const std::span contents(reinterpret_cast<const uint8_t*>(octets.data()), octets.size());
    TraceLength(pszLabel, stTag, contents.size());
    RoseTrace("%s : value [ %s ]", pszLabel, ShowOctets(contents, true).c_str());
    WriteElement(stTag, contents);
}

void CAsn1Encoder::Oid2Asn1(SDataElementTag stTag, const char* pszLabel, const COid& rOid)
{
    // The first two components are written as one number, so fewer cannot be encoded.
    if (rOid.GetLength() < 2)
    {
        return Fail("ROSE: Invalid OID, too short...");
    }
    std::vector<uint8_t> vecContents;
    // 1.2.840 gives 42 and 840, thus 2A 86 48.
    AppendBase128(vecContents, uARCS_IN_FIRST * rOid.GetComponent(0) + rOid.GetComponent(1));
    for (size_t uIndex = 2; uIndex < rOid.GetLength(); ++uIndex)
    {
        AppendBase128(vecContents, rOid.GetComponent(uIndex));
    }
    TraceOid(pszLabel, stTag, vecContents);
    WriteElement(stTag, vecContents);
}

void CAsn1Encoder::WriteElement(SDataElementTag stTag, std::span<const uint8_t> contents)
{
    Write(std::array{EncodeIdentifier(stTag)});
    Write(EncodeLength(contents.size()));
    Write(contents);
}

void CAsn1Encoder::Write(std::span<const uint8_t> octets)
{
    if (!m_bFailed)
    {
        m_rOut.WriteBytes(octets);
    }
    // A full writer becomes a failure of the encoder; Fail traces it once, however many writes
    // follow.
    if (m_rOut.HasFailed())
    {
        Fail(szLIMIT_REACHED);
    }
}

void CAsn1Encoder::Fail(const char* pszWhy)
{
    // Only the first failure is traced. One without a reason is silent, and keeps later reasons
    // silent too.
    if (!m_bFailed && pszWhy != nullptr)
    {
        RoseError("%s", pszWhy);
    }
    m_bFailed = true;
}

CAsn1Decoder CAsn1Decoder::DecodeTagLen(const char* pszLabel)
{
    // After a failure the reader is left alone, and the empty header leads to the failure branch
    // below.
    const std::optional<SHeader> stHeader = m_rbFailed ? std::nullopt : ReadHeader(m_contents);
    std::optional<std::span<const uint8_t>> contents;
    if (stHeader && stHeader->m_uLength)
    {
        contents = m_contents.ReadBytes(*stHeader->m_uLength);
    }
    else if (stHeader && stHeader->m_stTag.m_bConstructed)
    {
        // Without a length only a constructed element is accepted, since its end is found by
        // walking the elements in it.
        contents = ReadIndefinite(m_contents);
    }
    // The second test catches a length that reaches beyond the octets at hand.
    if (!contents || m_contents.HasFailed())
    {
        Fail("ROSE: Invalid tag skipping...");
        return {m_rbFailed, pszLabel, {}, {}};
    }

    const SDataElementTag stTag = stHeader->m_stTag;
    RoseTrace("%s : tag : %s Code %02x Length : %zu", pszLabel, NameClassAndForm(stTag).c_str(), stTag.m_uTagCode,
              contents->size());
    // The label is kept as a pointer and the contents as a view, so both must outlive the element.
    return {m_rbFailed, pszLabel, stTag, *contents};
}

void CAsn1Decoder::FixTagLen(const char* pszLabel) const
{
    // Unread octets are reported but are no failure.
    if (HasMore())
    {
        RoseError("%s : Unused constructed component octet - %zu", pszLabel, m_contents.GetRemaining());
    }
}

void CAsn1Decoder::Asn12Null(const char* pszLabel) const
{
    if (Require(GetRest().empty(), pszLabel))
    {
        TraceLength(Label(pszLabel), m_stTag, 0);
    }
}

bool CAsn1Decoder::Asn12Bool(const char* pszLabel) const
{
    // The size is checked first, so a longer value is refused and not read as a number. Both 01
    // and FF are true.
    return Require(GetRest().size() == 1, pszLabel) && Asn12Int(pszLabel) != 0;
}

int32_t CAsn1Decoder::Asn12Int(const char* pszLabel) const
{
    if (!Require(!GetRest().empty(), pszLabel))
    {
        return 0;
    }
    // Starts from the sign: FF gives -1 and 80 gives -128, while 00 FF gives 255.
    uint32_t uValue = GetRest().front() < 0x80 ? 0 : UINT32_MAX;
    for (const uint8_t uOctet : GetRest())
    {
        uValue = uValue << 8 | uOctet;
    }
    TraceValue(Label(pszLabel), m_stTag, GetRest().size(), static_cast<int32_t>(uValue));
    return static_cast<int32_t>(uValue);
}

int32_t CAsn1Decoder::Asn12Enum(const char* pszLabel, std::span<const SIsdnText> names) const
{
    // A value without a name is returned all the same. A failure gives 0, which only HasFailed
    // tells from a real 0.
    const int32_t nValue = Asn12Int();
    RoseTrace("%s value : %s", Label(pszLabel), FindIsdnText(names, nValue));
    return nValue;
}

std::string_view CAsn1Decoder::Asn12String(const char* pszLabel, size_t uCapacity) const
{
    std::span<const uint8_t> contents = GetRest();
    // A value that is too long is cut without failing. The result views the received octets and
    // has no terminator.
    if (contents.size() > uCapacity)
    {
        RoseTrace("%s : Truncating length to : %zu", Label(pszLabel), uCapacity);
        contents = contents.first(uCapacity);
    }
    RoseTrace("%s : tag : %s : length %zu : value [ %s ]", Label(pszLabel), NameTag(m_stTag).c_str(), contents.size(),
              ShowOctets(contents, true).c_str());
    return {reinterpret_cast<const char*>(contents.data()), contents.size()};
}

COid CAsn1Decoder::Asn12Oid(const char* pszLabel) const
{
    COid oid;
    // A copy, because the trace below needs the contents unread.
    CByteReader contents = m_contents;
    const std::optional<uint32_t> uFirst = ReadBase128(contents);
    // Undoes the joining in Oid2Asn1: 42 gives 1 and 2. Empty contents give no first number and
    // fail.
    bool bValid =
        uFirst && oid.AppendComponent(*uFirst / uARCS_IN_FIRST) && oid.AppendComponent(*uFirst % uARCS_IN_FIRST);
    while (bValid && contents.GetRemaining() > 0)
    {
        const std::optional<uint32_t> uNext = ReadBase128(contents);
        // A component for which COid has no room makes the whole identifier invalid; it is not
        // cut.
        bValid = uNext && oid.AppendComponent(*uNext);
    }
    if (!Require(bValid, pszLabel))
    {
        return {};
    }
    TraceOid(Label(pszLabel), m_stTag, GetRest());
    return oid;
}

// Answers the shared state and not just bValid, so a good value is refused too once a related
// decoder has failed.
bool CAsn1Decoder::Require(bool bValid, const char* pszLabel) const
{
    if (!bValid && !m_rbFailed)
    {
        RoseError("ROSE: Invalid  %s skipping...", Label(pszLabel));
        m_rbFailed = true;
    }
    return !m_rbFailed;
}

void CAsn1Decoder::Fail(const char* pszWhy) const
{
    if (!m_rbFailed && pszWhy != nullptr)
    {
        RoseError("%s", pszWhy);
    }
    m_rbFailed = true;
}

void CAsn1Decoder::UnexpectedTag(const char* pszLabel) const
{
    // Traced even after an earlier failure; Fail then needs no reason.
    RoseError("%s : tag : %s ", pszLabel, NameTag(m_stTag).c_str());
    Fail();
}

} // namespace JxTech
