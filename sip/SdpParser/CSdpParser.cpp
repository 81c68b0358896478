#include "SdpParser/CSdpParser.h"

#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <charconv>

namespace JxTech
{

namespace
{

constexpr const char* apszRTP_ENCODINGS[] = {"PCMU",
                                             "G726-32",
                                             "GSM",
                                             "G723",
                                             "DVI4",
                                             "DVI4",
                                             "LPC",
                                             "PCMA",
                                             "G722",
                                             "L16",
                                             "L16",
                                             "QCELP",
                                             "CN",
                                             "MPA",
                                             "G728",
                                             "DVI4",
                                             "DVI4",
                                             "G729",
                                             "G726-40",
                                             "G726-24",
                                             "G726-16",
                                             "G729D",
                                             "G729E",
                                             "L8",
                                             "red",
                                             "VDVI",
                                             "H263",
                                             "CLEARMODE",
                                             "telephone-event",
                                             "BV16",
                                             "BV32",
                                             "iLBC",
                                             "h224",
                                             "AMR",
                                             "AMR-WB",
                                             "EG711U",
                                             "EG711A",
                                             ""};

bool IsEqual(std::string_view a, std::string_view b)
{
    return a == b;
}

// Every map ends with the entry of the unknown value.
template <typename TId, size_t uSIZE>
TId Find(const char* const (&rapszMap)[uSIZE], std::string_view text,
         bool (*pfnIsEqual)(std::string_view, std::string_view))
{
    const auto pEnd = std::end(rapszMap) - 1;
    return static_cast<TId>(
        std::find_if(std::begin(rapszMap), pEnd, [=](const char* psz) { return pfnIsEqual(psz, text); }) -
        std::begin(rapszMap));
}

bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}
bool IsLetterOrDigit(char c)
{
    return IsDigit(c) || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
}
bool IsTokenCharacter(char c)
{
    return c > ' ' && c < 0x7F && std::string_view("\"(),/:;<=>?@[\\]").find(c) == std::string_view::npos;
}

bool AreAll(std::string_view text, bool (*pfnIsMember)(char))
{
    return !text.empty() && std::all_of(text.begin(), text.end(), pfnIsMember);
}

} // namespace

CSdpParser::ENetworkType CSdpParser::GetNetworkTypeIdFromStr(std::string_view text)
{
    return Find<ENetworkType>(ms_apszNetworkTypeMap, text, IsEqual);
}

CSdpParser::EAddressType CSdpParser::GetAddressTypeIdFromStr(std::string_view text)
{
    return Find<EAddressType>(ms_apszAddressTypeMap, text, IsEqual);
}

CSdpParser::EMediaType CSdpParser::GetMediaTypeIdFromStr(std::string_view text)
{
    return Find<EMediaType>(ms_apszMediaTypeMap, text, IsEqual);
}

CSdpParser::EAttributeType CSdpParser::GetAttributeTypeIdFromStr(std::string_view text)
{
    return Find<EAttributeType>(ms_apszAttributeTypeMap, text, IsEqual);
}

CSdpParser::ETransportProto CSdpParser::GetTransportProtoIdFromStr(std::string_view text)
{
    return Find<ETransportProto>(ms_apszTransportProtocolMap, text, IsEqualNoCase);
}

CSdpParser::EPreCondStrength CSdpParser::GetPreCondStrengthIdFromStr(std::string_view text)
{
    return Find<EPreCondStrength>(ms_apszPreCondStrengthTagMap, text, IsEqualNoCase);
}

CSdpParser::EPreCondStatus CSdpParser::GetPreCondStatusIdFromStr(std::string_view text)
{
    return Find<EPreCondStatus>(ms_apszPreCondStatusTagMap, text, IsEqualNoCase);
}

CSdpParser::EPreCondDirection CSdpParser::GetPreCondDirectionIdFromStr(std::string_view text)
{
    return Find<EPreCondDirection>(ms_apszPreCondConditionTagMap, text, IsEqualNoCase);
}

CSdpParser::ERtpCompressionAlgorithm CSdpParser::GetRtpCompressionAlgorithmIdFromStr(std::string_view text)
{
    return Find<ERtpCompressionAlgorithm>(apszRTP_ENCODINGS, text, IsEqualNoCase);
}

bool CSdpParser::IsNumeric(std::string_view text)
{
    return AreAll(text, IsDigit);
}
bool CSdpParser::IsAlphaNumeric(std::string_view text)
{
    return AreAll(text, IsLetterOrDigit);
}
bool CSdpParser::IsToken(std::string_view text)
{
    return AreAll(text, IsTokenCharacter);
}

bool CSdpParser::TakeNumber(std::string_view& rText, int& rnValue)
{
    const size_t uDigits = std::min(rText.find_first_not_of("0123456789"), rText.size());
    if (uDigits == 0)
    {
        return false;
    }
    if (std::from_chars(rText.data(), rText.data() + uDigits, rnValue).ec != std::errc())
    {
        rnValue = INT32_MAX;
    }
    rText.remove_prefix(uDigits);
    return true;
}

void CSdpParser::WriteNumber(CBlob& rblob, bool bNegative, uint64_t uValue)
{
    char acText[21] = {'-'};
    const char* const pcEnd = std::to_chars(acText + 1, acText + sizeof(acText), uValue).ptr;
    const char* const pcStart = bNegative ? acText : acText + 1;
    rblob.Append(std::string_view(pcStart, static_cast<size_t>(pcEnd - pcStart)));
}

} // namespace JxTech
