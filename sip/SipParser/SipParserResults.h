#pragma once

#include "Basic/JxTrace.h"
#include "Basic/Result.h"

namespace JxTech
{

// What every Parse(cursor) of the SIP grammar answers. On success the cursor stands behind what was read.
inline constexpr JxResult resS_SIPPARSER_DATA_FOLLOWS{0x0001C400}; // Parsed, and text follows; resS_OK: it ends here.
inline constexpr JxResult resS_SIPPARSER_START_LINE_INCOMPLETE{0x0001C401};
inline constexpr JxResult resS_SIPPARSER_HEADERS_COMPLETE{0x0001C402}; // The cursor stands at the body.
inline constexpr JxResult resSW_SIPPARSER_FEWER_VALUES{0x4001C402};
inline constexpr JxResult resSW_SIPPARSER_NOT_PRESENT{0x4001C403};
inline constexpr JxResult resSW_SIPPARSER_NEED_MORE_DATA{0x4001C404};
inline constexpr JxResult resSW_SIPPARSER_HEADERS_REFUSED{0x4001C406};
inline constexpr JxResult resSW_SIPPARSER_NO_PHONE_CONTEXT{0x4001C407}; // A local number in a tel URI.
inline constexpr JxResult resFE_SIPPARSER_CHARACTER_NOT_FOUND{0x8001C400};
inline constexpr JxResult resFE_SIPPARSER_EMPTY_TOKEN{0x8001C401};
inline constexpr JxResult resFE_SIPPARSER_HEADER_NOT_FOUND{0x8001C402};
inline constexpr JxResult resFE_SIPPARSER_VERSION_NOT_SUPPORTED{0x8001C403};
inline constexpr JxResult resFE_SIPPARSER_INVALID_REQUEST_LINE{0x8001C404};
inline constexpr JxResult resFE_SIPPARSER_INCOMPLETE_PACKET{0x8001C405};

// What one message may make us build: header lines, values of a header, parameters of a list.
inline constexpr unsigned uMAX_HEADER_LINES = 1000;
inline constexpr unsigned uMAX_HEADER_VALUES = 1000;
inline constexpr unsigned uMAX_PARAMETERS = 1000;
inline constexpr unsigned uMAX_MULTIPART_DEPTH = 8;

inline SJxTraceNode g_stSipStackSipParser;
inline SJxTraceNode g_stSipStackSipParserCDate;

} // namespace JxTech
