#pragma once

namespace JxTech
{

// What a call property tells. The numbers without a name here are unused.
enum ECallPropertyType : unsigned
{
    // Who it is.
    uCP_NONE = 0,
    uCP_E164 = 1,
    uCP_NAME = 2,
    uCP_HOST = 3,
    uCP_URI = 4,
    uCP_NPI = 5, // Numbering plan.
    uCP_TON = 6, // Type of number.
    uCP_ITC = 7, // Information transfer capability.
    uCP_PI = 8,  // Presentation indicator.
    uCP_SI = 9,  // Screening indicator.
    uCP_EARLY_CONNECT = 10,
    uCP_EARLY_DISCONNECT = 11,
    uCP_DATE = 12, // Of the call's creation. Dates are Julian days,
    uCP_TIME = 13, // and times the milliseconds of that day, in UTC.

    // SIP options and parts of headers.
    uCP_ALLOW_180_SDP = 14,
    uCP_ALLOW_183_NO_SDP = 15,
    uCP_DOMAIN = 16,
    uCP_LOCAL_IP = 17,
    uCP_HOSTNAME = 18,
    uCP_SIP_PRIVACY = 19,
    uCP_SIP_FROM = 20,
    uCP_SIP_FROM_NAME = 21,
    uCP_SIP_FROM_HOST = 22,
    uCP_SIP_FROM_USER = 23,
    uCP_SIP_ID = 24,
    uCP_SIP_ID_HOST = 25,
    uCP_SIP_ID_USER = 26,
    uCP_SIP_ID_TEL = 27,
    uCP_SIP_ID_NAME = 28,
    uCP_SIP_REQUEST = 29,
    uCP_SIP_REQUEST_HOST = 30,
    uCP_SIP_REQUEST_USER = 31,
    uCP_SIP_TO = 32,
    uCP_SIP_TO_NAME = 33,
    uCP_SIP_TO_HOST = 34,
    uCP_SIP_TO_USER = 35,

    // Line, channel and marks.
    uCP_FIX = 36,
    uCP_LINE_ID = 37,
    uCP_CHANNEL_ID = 38,
    uCP_CCC = 39,
    uCP_HAIRPINNED = 40,
    uCP_EF = 41,
    uCP_DR = 42,
    uCP_PHONE_CONTEXT = 43,
    uCP_USER = 44,

    // The last diversion, the original one, and where the call is diverted to.
    uCP_LAST_DIV_REASON = 45,
    uCP_LAST_DIV_E164 = 46,
    uCP_LAST_DIV_PNT = 47, // Party number type.
    uCP_LAST_DIV_PRIVATE_TON = 48,
    uCP_LAST_DIV_PUBLIC_TON = 49,
    uCP_LAST_DIV_PRESENTATION = 50,
    uCP_ORIG_DIV_REASON = 51,
    uCP_ORIG_DIV_E164 = 52,
    uCP_ORIG_DIV_PNT = 53,
    uCP_ORIG_DIV_PRIVATE_TON = 54,
    uCP_ORIG_DIV_PUBLIC_TON = 55,
    uCP_ORIG_DIV_PRESENTATION = 56,
    uCP_DIV_COUNTER = 57,
    uCP_DIV_TO_REASON = 58,
    uCP_DIV_TO_E164 = 59,
    uCP_DIV_TO_PNT = 60,
    uCP_DIV_TO_PRIVATE_TON = 61,
    uCP_DIV_TO_PUBLIC_TON = 62,
    uCP_DIV_TO_PRESENTATION = 63,
    uCP_DIV_TO_PRESENTATION_ALLOWED = 64,

    // Advice of charge.
    uCP_AOC = 65,
    uCP_AOC_TYPE = 66,
    uCP_AOC_INFO = 67,
    uCP_AOC_CURRENCY = 68,
    uCP_AOC_AMOUNT = 69,
    uCP_AOC_MULTIPLIER = 70,
    uCP_AOC_RECORDED_UNITS = 71,

    // For the call's record, on its source peer. CCallProperties knows them by their numbers, from this one to
    // uCP_PROGRESS_DATE.
    uCP_ORIG_CALLED_E164 = 72,
    uCP_ORIG_CALLING_E164 = 73,
    uCP_SETUP_TIME = 74,
    uCP_SETUP_DATE = 75,
    uCP_CONNECT_TIME = 76,
    uCP_CONNECT_DATE = 77,
    uCP_DISCONNECT_TIME = 78,
    uCP_DISCONNECT_DATE = 79,
    uCP_DISCONNECT_REASON = 80,
    uCP_SIP_REMOTE_IP = 81,
    uCP_SIP_SRC_PORT = 82,
    uCP_MEDIA_REMOTE_IP = 83,
    uCP_MEDIA_SRC_PORT = 84, // Where the media come from,
    uCP_MEDIA_DST_PORT = 85, // and where the peer's SDP wants them.
    uCP_USED_CODEC = 86,
    uCP_USED_PTIME = 87,
    uCP_TRANSMITTED_RTPS = 88,
    uCP_RECEIVED_RTPS = 89,
    uCP_LOST_RTPS = 90,
    uCP_PLAYOUT_DELAY = 91,
    uCP_AVG_JITTER = 92,
    uCP_EXT_CONF_FLAG = 93,
    uCP_EXT_CONF_SERVER_URI = 94,
    uCP_SIP_LOCAL_IP = 95,
    uCP_SIP_CALL_ID = 96,
    uCP_SIP_DISCONNECT_REASON = 97,
    uCP_SIP_ENDPOINT_USERNAME = 98,
    uCP_PROGRESS_TIME = 99,
    uCP_PROGRESS_DATE = 100,

    // ISDN: the channel, and rerouteing with its called, last rerouteing and calling party.
    uCP_B_CHANNEL = 101,
    uCP_REROUTE_REASON = 102,
    uCP_REROUTE_CALLED_E164 = 103,
    uCP_REROUTE_CALLED_PNT = 104,
    uCP_REROUTE_CALLED_PRIVATE_TON = 105,
    uCP_REROUTE_CALLED_PUBLIC_TON = 106,
    uCP_REROUTE_CALLED_SUB_TYPE = 107,
    uCP_REROUTE_CALLED_SUB_NSAP = 108,
    uCP_REROUTE_CALLED_SUB_USER = 109,
    uCP_REROUTE_CALLED_SUB_INDICATOR = 110,
    uCP_REROUTE_COUNTER = 111,
    uCP_REROUTE_IE = 112,
    uCP_REROUTE_LAST_E164 = 113,
    uCP_REROUTE_LAST_PNT = 114,
    uCP_REROUTE_LAST_PRIVATE_TON = 115,
    uCP_REROUTE_LAST_PUBLIC_TON = 116,
    uCP_REROUTE_LAST_PRESENTATION = 117,
    uCP_REROUTE_SUBSCRIPTION_OPTION = 118,
    uCP_REROUTE_CALLING_SUB_TYPE = 119,
    uCP_REROUTE_CALLING_SUB_NSAP = 120,
    uCP_REROUTE_CALLING_SUB_USER = 121,
    uCP_REROUTE_CALLING_SUB_INDICATOR = 122,
    uCP_DEBUG = 123,
    uCP_INFORMATION_FOLLOWING = 124,

    // On the source: the unit calls itself because a peer has told it to. Such a call gets no line to an exchange.
    uCP_LED_BY_PEER = 125,
    // On the source: its line is in a conversation, and is sent on from there.
    uCP_TRANSFERRED = 126,

    // Integers that an interface of that type keeps on a call for its own use.
    uCP_ISDN_INT1 = 160,
    uCP_ISDN_INT2,
    uCP_ISDN_INT3,
    uCP_ISDN_INT4,
    uCP_ISDN_INT5,
    uCP_FXS_INT1 = 176,
    uCP_FXS_INT2,
    uCP_FXS_INT3,
    uCP_FXS_INT4,
    uCP_FXS_INT5,
    uCP_FXO_INT1 = 192,
    uCP_FXO_INT2,
    uCP_FXO_INT3,
    uCP_FXO_INT4,
    uCP_FXO_INT5,
    uCP_SIP_INT1 = 208,
    uCP_SIP_INT2,
    uCP_SIP_INT3,
    uCP_SIP_INT4,
    uCP_SIP_INT5
};

// The sides of a call at which a rule looks, or which it changes: one bit for each.
enum ECallDirection : unsigned
{
    eDIRECTION_NONE = 0,
    eDIRECTION_CALLED = 1,  // The current destination.
    eDIRECTION_CALLING = 2, // The source.
    eDIRECTION_BOTH = 3
};

} // namespace JxTech
