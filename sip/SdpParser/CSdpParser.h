#pragma once

#include "Basic/JxAssert.h"
#include "Cap/CBlob.h"
#include "Cap/CString.h"

#include <concepts>

namespace JxTech
{

// The base of every part of a session description (RFC 4566): the keywords of the format and the validity flag.
//
// Every part is a plain value with public members, of the same form:
//     Parse      reads the part; what it held before is gone. After a failure the content is undefined.
//     Validate   decides whether the part may be written. Editing members does not: validate again.
//     Serialize  appends the part's lines; the part must be valid.
//     Reset      gives back the constructed value.
// Keywords are held as text, so that unknown ones pass through; Get...Type() tells their value. Equality
// compares the content, not the validity.
class CSdpParser
{
public:
    enum EParserType
    {
        eVERSION,
        eORIGIN,
        eSESSION_NAME,
        eINFORMATION,
        eURI,
        eEMAIL,
        ePHONE,
        eCONNECTION,
        eBANDWIDTH,
        eTIME,
        eREPEAT,
        eTIME_ZONES,
        eENCRYPTION_KEY,
        eATTRIBUTE,
        eMEDIA,
        eUNKNOWN_PARSER_TYPE,
        eEND_OF_DESCRIPTION,
        eMALFORMED_LINE
    };

    enum ENetworkType
    {
        eIN,
        eUNKNOWN_NETWORK_TYPE
    };
    static constexpr const char* ms_apszNetworkTypeMap[] = {"IN", ""};

    enum EAddressType
    {
        eIP4,
        eIP6,
        eUNKNOWN_ADDRESS_TYPE
    };
    static constexpr const char* ms_apszAddressTypeMap[] = {"IP4", "IP6", ""};

    enum EMediaType
    {
        eAUDIO,
        eVIDEO,
        eAPPLICATION,
        eDATA,
        eCONTROL,
        eIMAGE,
        eMESSAGE,
        eUNKNOWN_MEDIA_TYPE
    };
    static constexpr const char* ms_apszMediaTypeMap[] = {"audio",   "video", "application", "data",
                                                          "control", "image", "message",     ""};

    enum ETransportProto
    {
        eRTP_AVP,
        eUDP,
        eUDPTL,
        eUDPTL_UPPER_CASE,
        eTCP,
        eTCPTL,
        eRTP_SAVP,
        eSIP_TCP,
        eSIP_UDP,
        eSIP_TLS,
        eUNKNOWN_TRANSPORT_PROTO
    };
    static constexpr const char* ms_apszTransportProtocolMap[] = {
        "RTP/AVP", "udp", "udptl", "UDPTL", "tcp", "tcptl", "RTP/SAVP", "SIP/TCP", "SIP/UDP", "SIP/TLS", ""};

    // The values from eSENDONLY to eINACTIVE are also the directions of a session or a media description.
    enum EAttributeType
    {
        eRTPMAP,
        ePTIME,
        eSENDONLY,
        eRECVONLY,
        eSENDRECV,
        eINACTIVE,
        eT38_FILL_BIT_REMOVAL,
        eT38_MAX_BIT_RATE,
        eT38_MAX_DATAGRAM,
        eT38_ERROR_CONTROL,
        eT38_MAX_BUFFER,
        eT38_RATE_MANAGEMENT,
        eTRANSCODING,
        eT38_TRANSCODING_MMR,
        eT38_TRANSCODING_JBIG,
        eT38_VERSION,
        eFMTP,
        eCRYPTO,
        eKEY_MGMT,
        eRTCP,
        eMID,
        eGROUP,
        ePRE_COND_DES,
        ePRE_COND_CURR,
        ePRE_COND_CONF,
        eRTCP_MUX,
        eUNKNOWN_ATTRIBUTE_TYPE
    };
    static constexpr const char* ms_apszAttributeTypeMap[] = {"rtpmap",
                                                              "ptime",
                                                              "sendonly",
                                                              "recvonly",
                                                              "sendrecv",
                                                              "inactive",
                                                              "T38FaxFillBitRemoval",
                                                              "T38MaxBitRate",
                                                              "T38FaxMaxDatagram",
                                                              "T38FaxUdpEC",
                                                              "T38FaxMaxBuffer",
                                                              "T38FaxRateManagement",
                                                              "transcoding",
                                                              "T38FaxTranscodingMMR",
                                                              "T38FaxTranscodingJBIG",
                                                              "T38FaxVersion",
                                                              "fmtp",
                                                              "crypto",
                                                              "key-mgmt",
                                                              "rtcp",
                                                              "mid",
                                                              "group",
                                                              "des",
                                                              "curr",
                                                              "conf",
                                                              "rtcp-mux",
                                                              ""};

    enum EGroupingMethod
    {
        eANAT
    };
    static constexpr const char* ms_apszGroupingMethodMap[] = {"ANAT"};

    enum EPreCondStrength
    {
        eMANDATORY,
        eOPTIONAL,
        eSTRENGTH_NONE,
        eFAILURE,
        eUNKNOWN,
        ePRE_COND_STRENGTH_INVALID
    };
    static constexpr const char* ms_apszPreCondStrengthTagMap[] = {"mandatory", "optional", "none",
                                                                   "failure",   "unknown",  ""};

    enum EPreCondStatus
    {
        eE2E,
        eLOCAL,
        eREMOTE,
        ePRE_COND_STATUS_INVALID
    };
    static constexpr const char* ms_apszPreCondStatusTagMap[] = {"e2e", "local", "remote", ""};

    enum EPreCondDirection
    {
        eDIRECTION_NONE,
        eSEND,
        eRECV,
        eDIRECTION_SENDRECV,
        ePRE_COND_DIRECTION_INVALID
    };
    static constexpr const char* ms_apszPreCondConditionTagMap[] = {"none", "send", "recv", "sendrecv", ""};

    // Encodings of the RTP payload types 0 and 2 to 18 in order, then others. A name that stands more than
    // once has its first value.
    enum ERtpCompressionAlgorithm
    {
        ePCMU = 0,
        eG726_32 = 1,
        eGSM = 2,
        eG723 = 3,
        ePCMA = 7,
        eG722 = 8,
        eCN = 12,
        eG728 = 14,
        eG729 = 17,
        eRED = 24,
        eCLEARMODE = 27,
        eTELEPHONE_EVENT = 28,
        eUNKNOWN_RTP_COMPRESSION_ALGORITHM = 37
    };

    // Exact: network, address and media types. Without regard to case: all others.
    static ENetworkType GetNetworkTypeIdFromStr(std::string_view text);
    static EAddressType GetAddressTypeIdFromStr(std::string_view text);
    static EMediaType GetMediaTypeIdFromStr(std::string_view text);
    static EAttributeType GetAttributeTypeIdFromStr(std::string_view text); // Exact, too.
    static ETransportProto GetTransportProtoIdFromStr(std::string_view text);
    static EPreCondStrength GetPreCondStrengthIdFromStr(std::string_view text);
    static EPreCondStatus GetPreCondStatusIdFromStr(std::string_view text);
    static EPreCondDirection GetPreCondDirectionIdFromStr(std::string_view text);
    static ERtpCompressionAlgorithm GetRtpCompressionAlgorithmIdFromStr(std::string_view text);

    // None of these holds for an empty text.
    static bool IsNumeric(std::string_view text); // Digits alone.
    static bool IsAlphaNumeric(std::string_view text);
    static bool IsToken(std::string_view text);

    static bool IsDirection(EAttributeType eType) { return eType >= eSENDONLY && eType <= eINACTIVE; }

    // The digits at the start, taken off the text; false when there are none. Too large a number is INT32_MAX.
    static bool TakeNumber(std::string_view& rText, int& rnValue);
    static bool ParseNumber(std::string_view text, int& rnValue) { return TakeNumber(text, rnValue) && text.empty(); }

    bool IsValid() const { return m_bIsValid; } // As of the last Validate().

    bool operator==(const CSdpParser&) const { return true; }

protected:
    // Appends texts and numbers side by side.
    template <typename... TItems>
    static void Write(CBlob& rblob, const TItems&... rItems)
    {
        (WriteItem(rblob, rItems), ...);
    }

    bool m_bIsValid = false;

private:
    static void WriteItem(CBlob& rblob, std::string_view text) { rblob.Append(text); }
    template <std::integral T>
    static void WriteItem(CBlob& rblob, T value)
    {
        static_assert(sizeof(T) > sizeof(char), "A character is written as text");
        WriteNumber(rblob, value < 0, value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value));
    }
    static void WriteNumber(CBlob& rblob, bool bNegative, uint64_t uValue);
};

} // namespace JxTech
