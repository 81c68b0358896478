#pragma once

#include <cstdint>

namespace JxTech
{

// The outcome of nearly every operation.
//
// Bits 31-30 are the severity (0 success, 1 success with a warning, 2 failure), bits 29-14 the package
// that defines the code, bit 10 is set in every code that belongs to a package, bits 9-0 are the code.
enum JxResult : uint32_t
{
};

enum class EResultSeverity : uint32_t
{
    eSUCCESS = 0,
    eWARNING = 1,
    eFAILURE = 2
};

constexpr JxResult JxMakeResult(EResultSeverity eSeverity, uint32_t uPackage, uint32_t uCode)
{
    return JxResult{(static_cast<uint32_t>(eSeverity) << 30) | (uPackage << 14) | 0x400u | uCode};
}

constexpr bool JxSucceeded(JxResult res)
{
    return (res & 0x80000000u) == 0;
}
constexpr bool JxFailed(JxResult res)
{
    return !JxSucceeded(res);
}

inline constexpr JxResult resS_OK{0x00000000};
inline constexpr JxResult resS_TRUE{0x00000001};
inline constexpr JxResult resS_FALSE{0x00000002};
inline constexpr JxResult resSW_WARNING{0x40000001};
inline constexpr JxResult resFE_FAIL{0x80000001};
inline constexpr JxResult resFE_INVALID_STATE{0x80000002};
inline constexpr JxResult resFE_INVALID_ARGUMENT{0x80000003};
inline constexpr JxResult resFE_NOT_IMPLEMENTED{0x80000004};
inline constexpr JxResult resFE_UNEXPECTED{0x80000006};
inline constexpr JxResult resFE_OUT_OF_MEMORY{0x80000007};
inline constexpr JxResult resFE_NOT_PERMITTED{0x80000008};
inline constexpr JxResult resFE_DUPLICATE{0x80000009};
inline constexpr JxResult resFE_TIMEOUT{0x8000000A};

// The empty text that stands wherever a text is wanted and there is none.
inline constexpr char g_szEMPTY_STRING[] = "";

// Answers b when its severity is worse than that of a, else a.
constexpr JxResult JxRGetWorstOf(JxResult resA, JxResult resB)
{
    return (resA >> 30) < (resB >> 30) ? resB : resA;
}

// The message text of a result; always empty.
constexpr const char* JxResultGetMsgStr(JxResult)
{
    return g_szEMPTY_STRING;
}

} // namespace JxTech
