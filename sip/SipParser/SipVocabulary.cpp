/*
 * Holds the vocabulary of SIP as tables and turns names and codes into enum values or text. Header
 * names are found through an index built at compile time from the default table, with one path for
 * compact one-letter names and another for long ones. The descriptors and order keys in use are
 * separate, changeable copies, each with its own function that restores the defaults. Methods,
 * status classes and reason phrases have their own lookups, which share no state with the headers.
 */
#include "SipParser/SipVocabulary.h"

#include "SipParser/CStringHelper.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace JxTech
{

namespace
{

// M several values, C in a comma list, E may be empty, P takes parameters, G written on one line.
constexpr uint16_t M = eCFG_MULTIPLE_VALUES;
constexpr uint16_t C = eCFG_COMMA_LIST;
constexpr uint16_t E = eCFG_EMPTY_ALLOWED;
constexpr uint16_t P = eCFG_PARAMETERS;
constexpr uint16_t G = eCFG_GEN_COMBINED;

// A row's position is its ESipHeaderType value: the index stores positions and the lookup returns
// them as types. A new header therefore needs its row and its enumerator at the same place.
// Compact names must be one small letter, since that letter is used as an array position.
constexpr std::array<SHeaderDescriptor, uSIP_HEADER_TYPE_COUNT> astDEFAULT_HEADERS = {{
    {"Accept", "", eDT_MEDIA_TYPE | M | C | E | P | G},
    {"Accept-Contact", "a", eDT_TOKEN | M | C | P | G},
    {"Accept-Encoding", "", eDT_TOKEN | M | C | E | P | G},
    {"Accept-Language", "", eDT_TOKEN | M | C | E | P | G},
    {"Accept-Resource-Priority", "", eDT_TOKEN | M | C | E | G},
    {"Alert-Info", "", eDT_NAME_ADDR | M | C | P | G},
    {"Allow", "", eDT_TOKEN | M | C | E | G},
    {"Allow-Events", "u", eDT_TOKEN | M | C | G},
    {"Answer-Mode", "", eDT_TOKEN | P},
    {"Authentication-Info", "", eDT_PARAMS_ONLY | M | P},
    {"Authorization", "", eDT_CREDENTIALS | M | P},
    {"Call-ID", "i", eDT_STRING},
    {"Call-Info", "", eDT_NAME_ADDR | M | C | P | G},
    {"Contact", "m", eDT_CONTACT | M | C | P | G},
    {"Content-Description", "", eDT_FREE_STRING},
    {"Content-Disposition", "", eDT_TOKEN | P},
    {"Content-Encoding", "e", eDT_TOKEN | M | C | G},
    {"Content-ID", "", eDT_MAILBOX},
    {"Content-Language", "", eDT_TOKEN | M | C | G},
    {"Content-Length", "l", eDT_TOKEN},
    {"Content-Transfer-Encoding", "", eDT_TOKEN | M | C | G},
    {"Content-Type", "c", eDT_MEDIA_TYPE | P},
    {"CSeq", "", eDT_CSEQ},
    {"Date", "", eDT_DATE},
    {"Diversion", "", eDT_NAME_ADDR | M | C | P | G},
    {"Error-Info", "", eDT_NAME_ADDR | M | C | P | G},
    {"Event", "o", eDT_TOKEN | P},
    {"Expires", "", eDT_TOKEN},
    {"Flow-Timer", "", eDT_TOKEN},
    {"From", "f", eDT_NAME_ADDR | P},
    {"History-Info", "", eDT_NAME_ADDR | M | C | P | G},
    {"Identity", "", eDT_STRING},
    {"Identity-Info", "", eDT_NAME_ADDR},
    {"In-Reply-To", "", eDT_STRING | M | C | G},
    {"Join", "", eDT_STRING | P},
    {"Max-Forwards", "", eDT_TOKEN},
    {"MIME-Version", "", eDT_TOKEN},
    {"Min-Expires", "", eDT_TOKEN},
    {"Min-SE", "", eDT_TOKEN | P},
    {"Organization", "", eDT_FREE_STRING | E},
    {"P-Access-Network-Info", "", eDT_TOKEN | P},
    {"P-Asserted-Identity", "", eDT_NAME_ADDR | M | C | G},
    {"P-Associated-URI", "", eDT_NAME_ADDR | M | C | P | G},
    {"P-Called-Party-ID", "", eDT_NAME_ADDR | P},
    {"P-Charging-Function-Addresses", "", eDT_GENERIC_PARAM | P},
    {"P-Charging-Vector", "", eDT_GENERIC_PARAM | P},
    {"P-Media-Authorization", "", eDT_TOKEN | M | C | G},
    {"P-Preferred-Identity", "", eDT_NAME_ADDR | M | C | G},
    {"P-Visited-Network-ID", "", eDT_STRING | M | C | P | G},
    {"Path", "", eDT_NAME_ADDR | M | C | P | G},
    {"Priority", "", eDT_TOKEN},
    {"Priv-Answer-Mode", "", eDT_TOKEN | P},
    {"Privacy", "", eDT_TOKEN | P},
    {"Proxy-Authenticate", "", eDT_CREDENTIALS | M | P},
    {"Proxy-Authentication-Info", "", eDT_PARAMS_ONLY | M | P},
    {"Proxy-Authorization", "", eDT_CREDENTIALS | M | P},
    {"Proxy-Require", "", eDT_TOKEN | M | C | G},
    {"RAck", "", eDT_RACK},
    {"Reason", "", eDT_TOKEN | M | C | P | G},
    {"Record-Route", "", eDT_NAME_ADDR | M | C | P | G},
    {"Refer-To", "r", eDT_NAME_ADDR | P},
    {"Referred-By", "b", eDT_NAME_ADDR | P},
    {"Reject-Contact", "j", eDT_TOKEN | M | C | P | G},
    {"Replaces", "", eDT_STRING | P},
    {"Reply-To", "", eDT_NAME_ADDR | P},
    {"Request-Disposition", "d", eDT_TOKEN | M | C | G},
    {"Require", "", eDT_TOKEN | M | C | G},
    {"Resource-Priority", "", eDT_TOKEN | M | C | G},
    {"Retry-After", "", eDT_RETRY_AFTER | P},
    {"Route", "", eDT_NAME_ADDR | M | C | P | G},
    {"RSeq", "", eDT_TOKEN},
    {"Server", "", eDT_STRING | M | C | G},
    {"Service-Route", "", eDT_NAME_ADDR | M | C | P | G},
    {"Session-Expires", "x", eDT_TOKEN | P},
    {"SIP-ETag", "", eDT_TOKEN},
    {"SIP-If-Match", "", eDT_TOKEN},
    {"Subject", "s", eDT_FREE_STRING | E},
    {"Subscription-State", "", eDT_TOKEN | P},
    {"Supported", "k", eDT_TOKEN | M | C | E | G},
    {"Target-Dialog", "", eDT_STRING | P},
    {"Timestamp", "", eDT_STRING},
    {"To", "t", eDT_NAME_ADDR | P},
    {"Unsupported", "", eDT_TOKEN | M | C | G},
    {"User-Agent", "", eDT_STRING | M | C | G},
    {"Via", "v", eDT_VIA | M | C | P | G},
    {"Warning", "", eDT_STRING | M | C | G},
    {"WWW-Authenticate", "", eDT_CREDENTIALS | M | P},
    {"UNKNOWN", "", eDT_FREE_STRING | M | C | E | P | G},
}};

struct SHeaderOrder
{
    ESipHeaderType eType;
    uint32_t uKey;
};
// Exceptions to the default keys, which are the type times 1000. Those up to 950 lie below the
// 1000 of type 1. The table above has 88 rows, so the defaults end at 87000 and the 88xxx keys lie
// beyond them. Two more header types would bring a default of 89000, past the last key here.
constexpr SHeaderOrder astHEADER_ORDER[] = {
    {eHDR_VIA, 100},
    {eHDR_ROUTE, 200},
    {eHDR_RECORD_ROUTE, 300},
    {eHDR_PROXY_REQUIRE, 400},
    {eHDR_PROXY_AUTHORIZATION, 500},
    {eHDR_MAX_FORWARDS, 600},
    {eHDR_FROM, 700},
    {eHDR_TO, 800},
    {eHDR_CALL_ID, 900},
    {eHDR_CSEQ, 950},
    {eHDR_MIME_VERSION, 88100},
    {eHDR_CONTENT_DISPOSITION, 88200},
    {eHDR_CONTENT_ENCODING, 88300},
    {eHDR_CONTENT_LANGUAGE, 88400},
    {eHDR_CONTENT_TYPE, 88500},
    {eHDR_CONTENT_DESCRIPTION, 88600},
    {eHDR_CONTENT_ID, 88700},
    {eHDR_CONTENT_TRANSFER_ENCODING, 88800},
    {eHDR_CONTENT_LENGTH, 88900},
};

constexpr std::array<uint32_t, uSIP_HEADER_TYPE_COUNT> MakeHeaderOrder()
{
    std::array<uint32_t, uSIP_HEADER_TYPE_COUNT> auOrder{};
    for (unsigned u = 0; u < uSIP_HEADER_TYPE_COUNT; ++u)
    {
        auOrder[u] = u * 1000;
    }
    // Must run after the defaults are filled in, because it overwrites them: eHDR_VIA ends with
    // 100, whatever its place in the enum.
    for (const SHeaderOrder& rstOrder : astHEADER_ORDER)
    {
        auOrder[rstOrder.eType] = rstOrder.uKey;
    }
    return auOrder;
}

struct SReasonPhrase
{
    uint16_t uCode;
    const char* pszPhrase;
};
// Must stay in ascending order of code, since JxGetDefaultReasonPhrase searches it by halves. A
// row out of place could hide itself or others.
constexpr SReasonPhrase astREASON_PHRASES[] = {
    {100, "Trying"},
    {180, "Ringing"},
    {181, "Call Is Being Forwarded"},
    {182, "Queued"},
    {183, "Session Progress"},
    {200, "OK"},
    {202, "Accepted"},
    {300, "Multiple Choices"},
    {301, "Moved Permanently"},
    {302, "Moved Temporarily"},
    {305, "Use Proxy"},
    {380, "Alternative Service"},
    {400, "Bad Request"},
    {401, "Unauthorized"},
    {402, "Payment Required"},
    {403, "Forbidden"},
    {404, "Not Found"},
    {405, "Method Not Allowed"},
    {406, "Not Acceptable"},
    {407, "Proxy Authentication Required"},
    {408, "Request Timeout"},
    {410, "Gone"},
    {412, "Conditional Request Failed"},
    {413, "Request Entity Too Large"},
    {414, "Request-URI Too Large"},
    {415, "Unsupported Media Type"},
    {416, "Unsupported URI Scheme"},
    {417, "Unknown Resource-Priority"},
    {420, "Bad Extension"},
    {421, "Extension Required"},
    {422, "Session Interval Too Small"},
    {423, "Interval Too Brief"},
    {429, "Provide Referrer Identity"},
    {480, "Temporarily not available"},
    {481, "Call Leg/Transaction Does Not Exist"},
    {482, "Loop Detected"},
    {483, "Too Many Hops"},
    {484, "Address Incomplete"},
    {485, "Ambiguous"},
    {486, "Busy Here"},
    {487, "Request Terminated"},
    {488, "Not Acceptable Here"},
    {489, "Bad Event"},
    {491, "Request Pending"},
    {493, "Undecipherable"},
    {500, "Internal Server Error"},
    {501, "Not Implemented"},
    {502, "Bad Gateway"},
    {503, "Service Unavailable"},
    {504, "Server Time-out"},
    {505, "SIP Version not supported"},
    {513, "Message Too Large"},
    {600, "Busy Everywhere"},
    {603, "Decline"},
    {604, "Does not exist anywhere"},
    {606, "Not Acceptable"},
};

// Setting this bit turns capitals into small letters and leaves small ones alone. Other characters
// may be changed too, so the result serves to choose a place in a table, not to prove that two
// names are equal.
constexpr uint8_t FoldCase(char c)
{
    return static_cast<uint8_t>(c | 0x20);
}

// Names are found by their length and two of their letters; what shares a bucket is chained.
constexpr unsigned uBUCKET_COUNT = 256;
// Needs a name that is not empty, as it reads the first and the middle letter. "To" gives 116 * 7
// + 111 * 31 + 2 * 13 = 4279, which is bucket 183; "TO" and "to" land there too, so one chain
// serves every spelling.
constexpr unsigned GetBucket(std::string_view name)
{
    return (FoldCase(name.front()) * 7u + FoldCase(name[name.size() / 2]) * 31u +
            static_cast<unsigned>(name.size()) * 13u) %
           uBUCKET_COUNT;
}

// Chains without pointers: m_auFirst gives the first type of a bucket, m_auNext the type that
// follows a given type, and m_auCompact the type of a letter. eHDR_EXTENSION marks both the end of
// a chain and an unused letter. Types are stored in one byte, so they must not go above 255.
struct SNameIndex
{
    std::array<uint8_t, uBUCKET_COUNT> m_auFirst{};
    std::array<uint8_t, uSIP_HEADER_TYPE_COUNT> m_auNext{};
    std::array<uint8_t, 26> m_auCompact{};
};

constexpr SNameIndex MakeNameIndex()
{
    SNameIndex index;
    // Zero cannot mean "nothing" here because it is a real header type, so the empty places have
    // to be filled with the end mark.
    index.m_auFirst.fill(eHDR_EXTENSION);
    index.m_auCompact.fill(eHDR_EXTENSION);
    for (unsigned u = 0; u < eHDR_EXTENSION; ++u)
    {
        // Puts each type at the front of its bucket's chain: the old first becomes its successor.
        // The first type to enter a bucket thus inherits the end mark, and later types are met
        // earlier in a search.
        uint8_t& ruFirst = index.m_auFirst[GetBucket(astDEFAULT_HEADERS[u].m_longName)];
        index.m_auNext[u] = ruFirst;
        ruFirst = static_cast<uint8_t>(u);
        if (!astDEFAULT_HEADERS[u].m_compactName.empty())
        {
            // "v" goes to place 21. Two headers with the same compact letter would leave only the
            // later one reachable by it. A capital would give a position outside the array, which
            // stops the build because the index is a compile-time constant.
            index.m_auCompact[static_cast<size_t>(astDEFAULT_HEADERS[u].m_compactName[0] - 'a')] =
                static_cast<uint8_t>(u);
        }
    }
    return index;
}

// Built from the defaults, so changes to g_astHeaderDescriptor never affect which names are
// recognized.
constexpr SNameIndex stNAME_INDEX = MakeNameIndex();

} // namespace

std::array<SHeaderDescriptor, uSIP_HEADER_TYPE_COUNT> g_astHeaderDescriptor = astDEFAULT_HEADERS;
std::array<uint32_t, uSIP_HEADER_TYPE_COUNT> g_auHeaderOrder = MakeHeaderOrder();

// Undoes what JxSetGenCombined changed. The order keys are left alone; JxSetDefaultHeaderOrder
// restores those.
JxResult InitializeCHeaderDefinition()
{
    g_astHeaderDescriptor = astDEFAULT_HEADERS;
    return resS_OK;
}

ESipHeaderType JxConvertSipHeader(std::string_view name)
{
    // A single character is looked up only as a compact name. "V" folds to "v" and finds place 21;
    // a letter no header uses gives eHDR_EXTENSION. Folding brings no character but a letter into
    // the range a to z, so digits and signs fail the test below.
    if (name.size() == 1)
    {
        const uint8_t c = FoldCase(name[0]);
        return c >= 'a' && c <= 'z'
                   ? static_cast<ESipHeaderType>(stNAME_INDEX.m_auCompact[static_cast<size_t>(c - 'a')])
                   : eHDR_EXTENSION;
    }
    // Must come before GetBucket, which reads the first letter.
    if (name.empty())
    {
        return eHDR_EXTENSION;
    }
    unsigned uType = stNAME_INDEX.m_auFirst[GetBucket(name)];
    // Sharing a bucket does not make names equal, so each candidate is compared in full. The exact
    // comparison comes first and settles names in their usual spelling; only then is case ignored.
    // An unknown name runs to the end mark, which is itself the answer.
    while (uType != eHDR_EXTENSION && name != astDEFAULT_HEADERS[uType].m_longName &&
           !IsEqualNoCase(name, astDEFAULT_HEADERS[uType].m_longName))
    {
        uType = stNAME_INDEX.m_auNext[uType];
    }
    return static_cast<ESipHeaderType>(uType);
}

void JxSetDefaultHeaderOrder()
{
    g_auHeaderOrder = MakeHeaderOrder();
}

void JxSetGenCombined(ESipHeaderType eType, bool bCombined)
{
    // The type is used as an array position without a test, so it must be a real header type. The
    // other flags of the header keep their values.
    uint16_t& ruConfig = g_astHeaderDescriptor[eType].m_uConfig;
    ruConfig = static_cast<uint16_t>(bCombined ? ruConfig | eCFG_GEN_COMBINED : ruConfig & ~eCFG_GEN_COMBINED);
}

ESipMethod JxConvertSipMethod(std::string_view name)
{
    // Every service asks this of every request: the lengths are known beforehand, and tell most names apart.
    static constexpr auto aNAMES = [] {
        // Sized by eSIP_METHOD_UNKNOWN, so g_aszMETHOD_NAME needs at least that many names, in the
        // order of ESipMethod.
        std::array<std::string_view, eSIP_METHOD_UNKNOWN> aNames;
        std::copy_n(g_aszMETHOD_NAME, aNames.size(), aNames.begin());
        return aNames;
    }();
    // The position found is the enum value. When nothing matches, find returns the end, whose
    // distance is exactly eSIP_METHOD_UNKNOWN. Case counts, as it does for SIP methods: "invite"
    // is not INVITE.
    return static_cast<ESipMethod>(std::find(aNAMES.begin(), aNAMES.end(), name) - aNAMES.begin());
}

ESipStatusClass JxGetSipStatusClass(uint16_t uCode)
{
    // The classes count from 0 for 1xx, so 486 gives 4 - 1 = 3 and 699 gives 5. The range test
    // keeps codes below 100 from giving -1.
    return uCode >= 100 && uCode < 700 ? static_cast<ESipStatusClass>(uCode / 100 - 1) : eSIP_STATUS_CLASS_UNKNOWN;
}

const char* JxGetDefaultReasonPhrase(uint16_t uCode)
{
    // Finds the first row whose code is not below the wanted one. That may be a neighbour: 499
    // stops at the row of 500, so the code is compared again before its phrase is used. Above 606
    // there is no row, hence the test for the end before the access. Both cases answer
    // g_szEMPTY_STRING, not null.
    const auto it =
        std::lower_bound(std::begin(astREASON_PHRASES), std::end(astREASON_PHRASES), uCode,
                         [](const SReasonPhrase& rstPhrase, uint16_t uWanted) { return rstPhrase.uCode < uWanted; });
    return it != std::end(astREASON_PHRASES) && it->uCode == uCode ? it->pszPhrase : g_szEMPTY_STRING;
}

} // namespace JxTech
