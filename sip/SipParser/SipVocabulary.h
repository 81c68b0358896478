#pragma once

#include "Cap/CString.h"

#include <array>

namespace JxTech
{

// The headers that the stack knows, in the order of their names without regard to case.
enum ESipHeaderType : uint8_t
{
    eHDR_ACCEPT = 0,
    eHDR_ACCEPT_CONTACT = 1,
    eHDR_ACCEPT_ENCODING = 2,
    eHDR_ACCEPT_LANGUAGE = 3,
    eHDR_ACCEPT_RESOURCE_PRIORITY = 4,
    eHDR_ALERT_INFO = 5,
    eHDR_ALLOW = 6,
    eHDR_ALLOW_EVENTS = 7,
    eHDR_ANSWER_MODE = 8,
    eHDR_AUTHENTICATION_INFO = 9,
    eHDR_AUTHORIZATION = 10,
    eHDR_CALL_ID = 11,
    eHDR_CALL_INFO = 12,
    eHDR_CONTACT = 13,
    eHDR_CONTENT_DESCRIPTION = 14,
    eHDR_CONTENT_DISPOSITION = 15,
    eHDR_CONTENT_ENCODING = 16,
    eHDR_CONTENT_ID = 17,
    eHDR_CONTENT_LANGUAGE = 18,
    eHDR_CONTENT_LENGTH = 19,
    eHDR_CONTENT_TRANSFER_ENCODING = 20,
    eHDR_CONTENT_TYPE = 21,
    eHDR_CSEQ = 22,
    eHDR_DATE = 23,
    eHDR_DIVERSION = 24,
    eHDR_ERROR_INFO = 25,
    eHDR_EVENT = 26,
    eHDR_EXPIRES = 27,
    eHDR_FLOW_TIMER = 28,
    eHDR_FROM = 29,
    eHDR_HISTORY_INFO = 30,
    eHDR_IDENTITY = 31,
    eHDR_IDENTITY_INFO = 32,
    eHDR_IN_REPLY_TO = 33,
    eHDR_JOIN = 34,
    eHDR_MAX_FORWARDS = 35,
    eHDR_MIME_VERSION = 36,
    eHDR_MIN_EXPIRES = 37,
    eHDR_MIN_SE = 38,
    eHDR_ORGANIZATION = 39,
    eHDR_P_ACCESS_NETWORK_INFO = 40,
    eHDR_P_ASSERTED_IDENTITY = 41,
    eHDR_P_ASSOCIATED_URI = 42,
    eHDR_P_CALLED_PARTY_ID = 43,
    eHDR_P_CHARGING_FUNCTION_ADDRESSES = 44,
    eHDR_P_CHARGING_VECTOR = 45,
    eHDR_P_MEDIA_AUTHORIZATION = 46,
    eHDR_P_PREFERRED_IDENTITY = 47,
    eHDR_P_VISITED_NETWORK_ID = 48,
    eHDR_PATH = 49,
    eHDR_PRIORITY = 50,
    eHDR_PRIV_ANSWER_MODE = 51,
    eHDR_PRIVACY = 52,
    eHDR_PROXY_AUTHENTICATE = 53,
    eHDR_PROXY_AUTHENTICATION_INFO = 54,
    eHDR_PROXY_AUTHORIZATION = 55,
    eHDR_PROXY_REQUIRE = 56,
    eHDR_RACK = 57,
    eHDR_REASON = 58,
    eHDR_RECORD_ROUTE = 59,
    eHDR_REFER_TO = 60,
    eHDR_REFERRED_BY = 61,
    eHDR_REJECT_CONTACT = 62,
    eHDR_REPLACES = 63,
    eHDR_REPLY_TO = 64,
    eHDR_REQUEST_DISPOSITION = 65,
    eHDR_REQUIRE = 66,
    eHDR_RESOURCE_PRIORITY = 67,
    eHDR_RETRY_AFTER = 68,
    eHDR_ROUTE = 69,
    eHDR_RSEQ = 70,
    eHDR_SERVER = 71,
    eHDR_SERVICE_ROUTE = 72,
    eHDR_SESSION_EXPIRES = 73,
    eHDR_SIP_ETAG = 74,
    eHDR_SIP_IF_MATCH = 75,
    eHDR_SUBJECT = 76,
    eHDR_SUBSCRIPTION_STATE = 77,
    eHDR_SUPPORTED = 78,
    eHDR_TARGET_DIALOG = 79,
    eHDR_TIMESTAMP = 80,
    eHDR_TO = 81,
    eHDR_UNSUPPORTED = 82,
    eHDR_USER_AGENT = 83,
    eHDR_VIA = 84,
    eHDR_WARNING = 85,
    eHDR_WWW_AUTHENTICATE = 86,
    eHDR_EXTENSION = 87 // Every other header; it keeps its own name.
};
inline constexpr unsigned uSIP_HEADER_TYPE_COUNT = eHDR_EXTENSION + 1;

// What the value of a header holds.
enum EDataType : uint8_t
{
    eDT_TOKEN = 0,
    eDT_CSEQ = 1,       // Number and method.
    eDT_RACK = 2,       // Response number, CSeq number, method.
    eDT_MEDIA_TYPE = 3, // type/subtype
    eDT_VIA = 4,        // protocol/version/transport host:port
    eDT_NAME_ADDR = 5,
    eDT_CONTACT = 6,     // A name-address or "*".
    eDT_STRING = 7,      // Text up to the first ";" or "," outside quotes and angle brackets.
    eDT_FREE_STRING = 8, // Text up to the end of the line.
    eDT_CREDENTIALS = 9, // A scheme and comma-separated parameters.
    eDT_GENERIC_PARAM = 10,
    eDT_DATE = 11,
    eDT_RETRY_AFTER = 12, // Seconds and a comment.
    eDT_MAILBOX = 13,
    eDT_PARAMS_ONLY = 14 // Comma-separated parameters.
};

enum EHeaderConfig : uint16_t
{
    eCFG_DATA_TYPE_MASK = 0x000F,
    eCFG_MULTIPLE_VALUES = 0x0020, // A message may carry several values.
    eCFG_COMMA_LIST = 0x0040,      // ... also on one line.
    eCFG_EMPTY_ALLOWED = 0x0080,
    eCFG_PARAMETERS = 0x0100,
    eCFG_GEN_COMBINED = 0x0200 // Written on one line, separated by commas.
};

struct SHeaderDescriptor
{
    std::string_view m_longName;
    std::string_view m_compactName; // Empty: none.
    uint16_t m_uConfig;

    EDataType GetDataType() const { return static_cast<EDataType>(m_uConfig & eCFG_DATA_TYPE_MASK); }
    bool Has(EHeaderConfig eConfig) const { return (m_uConfig & eConfig) != 0; }
};

// Written at start-up only, but for eCFG_GEN_COMBINED.
extern std::array<SHeaderDescriptor, uSIP_HEADER_TYPE_COUNT> g_astHeaderDescriptor;
// Headers are sorted by these keys.
extern std::array<uint32_t, uSIP_HEADER_TYPE_COUNT> g_auHeaderOrder;

// The long name or the compact one, in any case.
ESipHeaderType JxConvertSipHeader(std::string_view name);
void JxSetDefaultHeaderOrder();
void JxSetGenCombined(ESipHeaderType eType, bool bCombined);

enum ESipMethod : uint8_t
{
    eSIP_METHOD_ACK,
    eSIP_METHOD_BYE,
    eSIP_METHOD_CANCEL,
    eSIP_METHOD_INFO,
    eSIP_METHOD_INVITE,
    eSIP_METHOD_MESSAGE,
    eSIP_METHOD_NOTIFY,
    eSIP_METHOD_OPTIONS,
    eSIP_METHOD_PING,
    eSIP_METHOD_PRACK,
    eSIP_METHOD_PUBLISH,
    eSIP_METHOD_REFER,
    eSIP_METHOD_REGISTER,
    eSIP_METHOD_SERVICE,
    eSIP_METHOD_SUBSCRIBE,
    eSIP_METHOD_UPDATE,
    eSIP_METHOD_UNKNOWN
};
inline constexpr const char* g_aszMETHOD_NAME[] = {"ACK",      "BYE",     "CANCEL",    "INFO",   "INVITE",  "MESSAGE",
                                                   "NOTIFY",   "OPTIONS", "PING",      "PRACK",  "PUBLISH", "REFER",
                                                   "REGISTER", "SERVICE", "SUBSCRIBE", "UPDATE", ""};

inline const char* JxConvertSipMethod(ESipMethod eMethod)
{
    return g_aszMETHOD_NAME[eMethod];
}
ESipMethod JxConvertSipMethod(std::string_view name); // Case counts.

// Compare by order: above success is a final failure.
enum ESipStatusClass : uint8_t
{
    eSIP_STATUS_CLASS_PROVISIONAL,
    eSIP_STATUS_CLASS_SUCCESS,
    eSIP_STATUS_CLASS_REDIRECTION,
    eSIP_STATUS_CLASS_CLIENT_ERROR,
    eSIP_STATUS_CLASS_SERVER_ERROR,
    eSIP_STATUS_CLASS_GLOBAL_FAILURE,
    eSIP_STATUS_CLASS_UNKNOWN
};
ESipStatusClass JxGetSipStatusClass(uint16_t uCode);
const char* JxGetDefaultReasonPhrase(uint16_t uCode); // Empty for codes without one.

JxResult InitializeCHeaderDefinition();

} // namespace JxTech
