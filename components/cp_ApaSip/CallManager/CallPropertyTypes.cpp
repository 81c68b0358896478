/*
 * Gives call property types their short names, tells which hold integers, and turns such integers
 * into readable text and known words back into integers. The rows are written by hand in
 * ms_astROWS; at compile time they are spread over ms_astTYPES, which is indexed by type number,
 * and the lookups of CCallProperties go through Describe. A number without a row, or beyond the
 * table, is answered with a default row: null name, text kind, no words. The tables are constant,
 * so the methods may be called in any order.
 */
#include "Basic/JxAssert.h"
#include "CallManager/CCallProperties.h"
#include "Time/CTime.h"

#include <array>
#include <span>

namespace JxTech
{

namespace
{

// A number and its word. Both Convert methods search from the front and take the first match, so a
// number or word that stood twice in one table would be found only at its first place. The numbers
// have gaps, as from 1 to 3 in ms_astNPI, so they cannot serve as an index.
struct SConvertion
{
    int m_nValue;
    const char* m_pszText;
};

// clang-format off
constexpr SConvertion ms_astNPI[] = {
    {0, "unknown"}, {1, "isdn"}, {3, "data"}, {4, "telex"}, {8, "national"}, {9, "private"}};
constexpr SConvertion ms_astTON[] = {
    {0, "unknown"}, {1, "international"}, {2, "national"}, {3, "network"}, {4, "subscriber"}, {6, "abbreviated"}};
constexpr SConvertion ms_astITC[] = {
    {0, "speech"}, {8, "unrestricted"}, {9, "restricted"}, {16, "3.1Khz"}, {17, "udi-ta"}, {24, "video"}};
constexpr SConvertion ms_astPI[] = {{0, "allowed"}, {1, "restricted"}, {2, "interworking"}};
constexpr SConvertion ms_astSI[] = {{0, "not-screened"}, {1, "passed"}, {2, "failed"}, {3, "network"}};
constexpr SConvertion ms_astPRIVACY[] = {{0, "disabled"}, {1, "none"}, {2, "id"}};
constexpr SConvertion ms_astREASON[] = {{0, "unknown"}, {1, "cfu"}, {2, "cfb"}, {3, "cfnr"}};
constexpr SConvertion ms_astPNT[] = {{0, "unknown"}, {1, "public"}, {5, "private"}};
// Kept apart from ms_astPUBLIC_TON because the same number has another word there: 1 is "lev2-reg"
// here and "international" there.
constexpr SConvertion ms_astPRIVATE_TON[] = {
    {0, "unknown"}, {1, "lev2-reg"}, {2, "lev1-reg"}, {3, "pisn-specific"}, {4, "local"}, {6, "abbreviated"}};
constexpr SConvertion ms_astPUBLIC_TON[] = {
    {0, "unknown"}, {1, "international"}, {2, "national"}, {3, "network-specific"}, {4, "subscriber"},
    {6, "abbreviated"}};
// Like ms_astPI for 0 to 2, but with one more value, 3.
constexpr SConvertion ms_astPRESENTATION[] = {
    {0, "allowed"}, {1, "restricted"}, {2, "interworking"}, {3, "restricted-address"}};
// clang-format on

enum EKind
{
    eTEXT,
    eINTEGER
};
enum EForm
{
    // The number is looked up in the row's words; a row without words therefore gives no text.
    eNAMED,
    eDATE,
    eTIME
};

// What is known of one type. The rows fill it by position, so the order of the members must not
// change, and a new one belongs at the end with a default. The defaults also describe an unknown
// type.
struct SType
{
    unsigned m_uType = 0;
    // Null marks a number that has no row; FindTypeName hands this on to its caller.
    const char* m_pszName = nullptr;
    EKind m_eKind = eTEXT;
    // Only a view of one of the tables above, which live as long as the program. Empty when the
    // values have no words.
    std::span<const SConvertion> m_names = {};
    EForm m_eForm = eNAMED;
};

// The order of the rows is free, as each carries its own number; if a type stood here twice, the
// later row would win without notice. uCP_SIP_PRIVACY is text and yet has words: its numbers can
// be turned into words, but its words not into numbers.
constexpr SType ms_astROWS[] = {
    {uCP_NONE, "none"},
    {uCP_E164, "e164"},
    {uCP_NAME, "name"},
    {uCP_HOST, "host"},
    {uCP_URI, "uri"},
    {uCP_NPI, "npi", eINTEGER, ms_astNPI},
    {uCP_TON, "ton", eINTEGER, ms_astTON},
    {uCP_ITC, "itc", eINTEGER, ms_astITC},
    {uCP_PI, "pi", eINTEGER, ms_astPI},
    {uCP_SI, "si", eINTEGER, ms_astSI},
    {uCP_EARLY_CONNECT, "ec"},
    {uCP_EARLY_DISCONNECT, "ed"},
    {uCP_DATE, "date", eINTEGER, {}, eDATE},
    {uCP_TIME, "time", eINTEGER, {}, eTIME},
    {uCP_ALLOW_180_SDP, "allow180sdp"},
    {uCP_ALLOW_183_NO_SDP, "allow183nosdp"},
    {uCP_DOMAIN, "domain"},
    {uCP_LOCAL_IP, "localip"},
    {uCP_HOSTNAME, "hostname"},
    {uCP_SIP_PRIVACY, "sippriv", eTEXT, ms_astPRIVACY},
    {uCP_SIP_FROM, "sipfrom"},
    {uCP_SIP_FROM_NAME, "sipfromfn"},
    {uCP_SIP_FROM_HOST, "sipfromhst"},
    {uCP_SIP_FROM_USER, "sipfromusr"},
    {uCP_SIP_ID, "sipid"},
    {uCP_SIP_ID_HOST, "sipidhst"},
    {uCP_SIP_ID_USER, "sipidusr"},
    {uCP_SIP_ID_TEL, "sipidtel"},
    {uCP_SIP_ID_NAME, "sipidfrname"},
    {uCP_SIP_REQUEST, "siprqt"},
    {uCP_SIP_REQUEST_HOST, "siprqthst"},
    {uCP_SIP_REQUEST_USER, "siprqtusr"},
    {uCP_SIP_TO, "sipto"},
    {uCP_SIP_TO_NAME, "siptofn"},
    {uCP_SIP_TO_HOST, "siptohst"},
    {uCP_SIP_TO_USER, "siptousr"},
    {uCP_FIX, "fix"},
    {uCP_LINE_ID, "LID"},
    {uCP_CHANNEL_ID, "CID"},
    {uCP_CCC, "ccc"},
    {uCP_HAIRPINNED, "hairpinned"},
    {uCP_EF, "ef"},
    {uCP_DR, "dr"},
    {uCP_PHONE_CONTEXT, "phnctx"},
    {uCP_USER, "usr"},
    {uCP_LAST_DIV_REASON, "ldivr", eINTEGER, ms_astREASON},
    {uCP_LAST_DIV_E164, "ldive"},
    {uCP_LAST_DIV_PNT, "ldivpnt", eINTEGER, ms_astPNT},
    {uCP_LAST_DIV_PRIVATE_TON, "ldivpriton", eINTEGER, ms_astPRIVATE_TON},
    {uCP_LAST_DIV_PUBLIC_TON, "ldivpubton", eINTEGER, ms_astPUBLIC_TON},
    {uCP_LAST_DIV_PRESENTATION, "ldivpre", eINTEGER, ms_astPRESENTATION},
    {uCP_ORIG_DIV_REASON, "odivr", eINTEGER, ms_astREASON},
    {uCP_ORIG_DIV_E164, "odive"},
    {uCP_ORIG_DIV_PNT, "odivpnt", eINTEGER, ms_astPNT},
    {uCP_ORIG_DIV_PRIVATE_TON, "odivpriton", eINTEGER, ms_astPRIVATE_TON},
    {uCP_ORIG_DIV_PUBLIC_TON, "odivpubton", eINTEGER, ms_astPUBLIC_TON},
    {uCP_ORIG_DIV_PRESENTATION, "odivpre", eINTEGER, ms_astPRESENTATION},
    {uCP_DIV_COUNTER, "divc", eINTEGER},
    {uCP_DIV_TO_REASON, "divtor", eINTEGER, ms_astREASON},
    {uCP_DIV_TO_E164, "divtoe164"},
    {uCP_DIV_TO_PNT, "divtopnt", eINTEGER, ms_astPNT},
    {uCP_DIV_TO_PRIVATE_TON, "divtoprivateton", eINTEGER, ms_astPRIVATE_TON},
    {uCP_DIV_TO_PUBLIC_TON, "divtopublicton", eINTEGER, ms_astPUBLIC_TON},
    {uCP_DIV_TO_PRESENTATION, "divtopres", eINTEGER, ms_astPRESENTATION},
    {uCP_DIV_TO_PRESENTATION_ALLOWED, "divtopresalw", eINTEGER},
    {uCP_AOC, "aoc"},
    {uCP_AOC_TYPE, "aoct"},
    {uCP_AOC_INFO, "aocinfo"},
    {uCP_AOC_CURRENCY, "aoccur"},
    {uCP_AOC_AMOUNT, "aocamt"},
    {uCP_AOC_MULTIPLIER, "aocmx"},
    {uCP_AOC_RECORDED_UNITS, "aocru"},
    {uCP_ORIG_CALLED_E164, "ocde164"},
    {uCP_ORIG_CALLING_E164, "ocge164"},
    {uCP_SETUP_TIME, "cstime", eINTEGER},
    {uCP_SETUP_DATE, "csdate", eINTEGER},
    {uCP_CONNECT_TIME, "cctime", eINTEGER},
    {uCP_CONNECT_DATE, "ccdate", eINTEGER},
    {uCP_DISCONNECT_TIME, "cdtime", eINTEGER},
    {uCP_DISCONNECT_DATE, "cddate", eINTEGER},
    {uCP_DISCONNECT_REASON, "cdreason", eINTEGER},
    {uCP_SIP_REMOTE_IP, "sipremoteip"},
    {uCP_SIP_SRC_PORT, "sipsrcport", eINTEGER},
    {uCP_MEDIA_REMOTE_IP, "mediaremoteip"},
    {uCP_MEDIA_SRC_PORT, "mediasrcport", eINTEGER},
    {uCP_MEDIA_DST_PORT, "mediadstport", eINTEGER},
    {uCP_USED_CODEC, "usedcodec"},
    {uCP_USED_PTIME, "usedptime", eINTEGER},
    {uCP_TRANSMITTED_RTPS, "transmetedrtps", eINTEGER},
    {uCP_RECEIVED_RTPS, "receivedrtps", eINTEGER},
    {uCP_LOST_RTPS, "lostrtps", eINTEGER},
    {uCP_PLAYOUT_DELAY, "playoutdelay", eINTEGER},
    {uCP_AVG_JITTER, "avgjitter", eINTEGER},
    {uCP_EXT_CONF_FLAG, "extconfflag"},
    {uCP_EXT_CONF_SERVER_URI, "extconfsrvuri"},
    {uCP_SIP_LOCAL_IP, "siplocalip"},
    {uCP_SIP_CALL_ID, "sipcallid"},
    {uCP_SIP_DISCONNECT_REASON, "sipcdreason", eINTEGER},
    {uCP_SIP_ENDPOINT_USERNAME, "sipendpointusername"},
    {uCP_PROGRESS_TIME, "cptime"},
    {uCP_PROGRESS_DATE, "cpdate"},
    {uCP_B_CHANNEL, "bchan"},
    {uCP_REROUTE_REASON, "reroutr", eINTEGER, ms_astREASON},
    {uCP_REROUTE_CALLED_E164, "reroutcde164"},
    {uCP_REROUTE_CALLED_PNT, "reroutcdpnt", eINTEGER, ms_astPNT},
    {uCP_REROUTE_CALLED_PRIVATE_TON, "reroutcdprivton", eINTEGER, ms_astPRIVATE_TON},
    {uCP_REROUTE_CALLED_PUBLIC_TON, "reroutcdpubton", eINTEGER, ms_astPUBLIC_TON},
    {uCP_REROUTE_CALLED_SUB_TYPE, "reroutcdsubtype", eINTEGER},
    {uCP_REROUTE_CALLED_SUB_NSAP, "reroutcdsubnsape164"},
    {uCP_REROUTE_CALLED_SUB_USER, "reroutcdsubusere164"},
    {uCP_REROUTE_CALLED_SUB_INDICATOR, "reroutcdsubuserc", eINTEGER},
    {uCP_REROUTE_COUNTER, "reroutc", eINTEGER},
    {uCP_REROUTE_IE, "reroutie"},
    {uCP_REROUTE_LAST_E164, "reroutlnre164"},
    {uCP_REROUTE_LAST_PNT, "reroutlnrpnt", eINTEGER, ms_astPNT},
    {uCP_REROUTE_LAST_PRIVATE_TON, "reroutlnrprivton", eINTEGER, ms_astPRIVATE_TON},
    {uCP_REROUTE_LAST_PUBLIC_TON, "reroutlnrpubton", eINTEGER, ms_astPUBLIC_TON},
    {uCP_REROUTE_LAST_PRESENTATION, "reroutlnrpres", eINTEGER, ms_astPRESENTATION},
    {uCP_REROUTE_SUBSCRIPTION_OPTION, "reroutsubopt", eINTEGER},
    {uCP_REROUTE_CALLING_SUB_TYPE, "reroutcngsubatype", eINTEGER},
    {uCP_REROUTE_CALLING_SUB_NSAP, "reroutcngsubansape164"},
    {uCP_REROUTE_CALLING_SUB_USER, "reroutcngsubausere164"},
    {uCP_REROUTE_CALLING_SUB_INDICATOR, "reroutcngsubauserc", eINTEGER},
    {uCP_DEBUG, "debug"},
    {uCP_INFORMATION_FOLLOWING, "informationfollowing", eINTEGER},
    {uCP_LED_BY_PEER, "ledbypeer", eINTEGER},
    {uCP_TRANSFERRED, "transferred", eINTEGER},
    {uCP_ISDN_INT1, "isdnint1"},
    {uCP_ISDN_INT2, "isdnint2"},
    {uCP_ISDN_INT3, "isdnint3"},
    {uCP_ISDN_INT4, "isdnint4"},
    {uCP_ISDN_INT5, "isdnint5"},
    {uCP_FXS_INT1, "fxsint1"},
    {uCP_FXS_INT2, "fxsint2"},
    {uCP_FXS_INT3, "fxsint3"},
    {uCP_FXS_INT4, "fxsint4"},
    {uCP_FXS_INT5, "fxsint5"},
    {uCP_FXO_INT1, "fxoint1"},
    {uCP_FXO_INT2, "fxoint2"},
    {uCP_FXO_INT3, "fxoint3"},
    {uCP_FXO_INT4, "fxoint4"},
    {uCP_FXO_INT5, "fxoint5"},
    {uCP_SIP_INT1, "sipint1"},
    {uCP_SIP_INT2, "sipint2"},
    {uCP_SIP_INT3, "sipint3"},
    {uCP_SIP_INT4, "sipint4"},
    {uCP_SIP_INT5, "sipint5"},
};

// Has 213 places, 0 to 212, because uCP_SIP_INT5 is 212. A row with a higher number would not
// compile, so the size must follow whichever type is the highest.
constexpr auto ms_astTYPES = [] {
    // Needs no initialiser: the defaults of SType fill the places that get no row, such as 127 to
    // 159.
    std::array<SType, uCP_SIP_INT5 + 1> astTypes;
    for (const SType& rstRow : ms_astROWS)
    {
        astTypes[rstRow.m_uType] = rstRow;
    }
    return astTypes;
}();

// Never fails: 213 and above get stUNKNOWN. The reference stays valid for the whole run.
const SType& Describe(unsigned uType)
{
    // Static, because a reference to it is returned.
    static constexpr SType stUNKNOWN;
    return uType < ms_astTYPES.size() ? ms_astTYPES[uType] : stUNKNOWN;
}

} // namespace

// Answers null for an unknown number without an assertion, so a caller can use it to ask whether a
// type exists.
const char* CCallProperties::FindTypeName(unsigned uType)
{
    return Describe(uType).m_pszName;
}

// For callers that are sure of their type: an unknown one trips the assertion, and the text is
// then still printable, never null.
const char* CCallProperties::ConvertTypeToStr(unsigned uType)
{
    const char* pszName = FindTypeName(uType);
    return JX_ASSERT(pszName != nullptr) ? pszName : "UNKNOWN";
}

const char* CCallProperties::ConvertDirectionToStr(unsigned uDirection)
{
    // Indexed by the bits of ECallDirection, called being 1 and calling 2, so the order must
    // follow that enumeration.
    static constexpr const char* apszNAMES[] = {"none", "called", "calling", "both"};
    return JX_ASSERT(uDirection <= eDIRECTION_BOTH) ? apszNAMES[uDirection] : "UNKNOWN";
}

bool CCallProperties::IsIntProperties(unsigned uType)
{
    return Describe(uType).m_eKind == eINTEGER;
}

// Leaves rstrText untouched when it returns false, as for uCP_NPI with 2, which has no word. The
// kind is not asked, so uCP_SIP_PRIVACY with 2 gives "id".
bool CCallProperties::Convert(unsigned uType, int nValue, CString& rstrText)
{
    const SType& rstType = Describe(uType);
    if (rstType.m_eForm == eDATE)
    {
        uint16_t uYear = 0, uMonth = 0, uDay = 0;
        // The value is a Julian day: 2451545 becomes "01.01.2000 UTC".
        CTime::GetGregorianDate(nValue, &uYear, &uMonth, &uDay);
        rstrText.Format(0, "%02d.%02d.%04d UTC", uDay, uMonth, uYear);
        return true;
    }
    if (rstType.m_eForm == eTIME)
    {
        // Milliseconds of the day, with the fraction of a second dropped: 45296789 gives 45296
        // seconds and so "12:34:56 UTC".
        const int nSeconds = nValue / 1000;
        rstrText.Format(0, "%02d:%02d:%02d UTC", nSeconds / 3600, nSeconds / 60 % 60, nSeconds % 60);
        return true;
    }
    for (const SConvertion& rstName : rstType.m_names)
    {
        if (rstName.m_nValue == nValue)
        {
            rstrText = rstName.m_pszText;
            return true;
        }
    }
    return false;
}

// Understands only the words of the tables, neither digits nor the date and time texts that the
// other Convert writes. When it returns false, rnValue keeps its value.
bool CCallProperties::Convert(unsigned uType, const char* pszText, int& rnValue)
{
    // The null test must come before the comparison below. Text types end here, even
    // uCP_SIP_PRIVACY with its words.
    if (pszText == nullptr || !IsIntProperties(uType))
    {
        return false;
    }
    for (const SConvertion& rstName : Describe(uType).m_names)
    {
        // Upper and lower case count as equal, so "ISDN" gives 1 for uCP_NPI.
        if (IsEqualNoCase(rstName.m_pszText, pszText))
        {
            rnValue = rstName.m_nValue;
            return true;
        }
    }
    return false;
}

} // namespace JxTech
