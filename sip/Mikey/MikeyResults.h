#pragma once

#include "Basic/JxTrace.h"
#include "Basic/Result.h"

namespace JxTech
{

// The errors that a MIKEY message can tell the other side: the code holds the number of RFC 3830, section 6.12.
inline constexpr uint32_t uMIKEY_PACKAGE = 22;
constexpr JxResult JxMakeMikeyError(uint32_t uNumber)
{
    return JxMakeResult(EResultSeverity::eFAILURE, uMIKEY_PACKAGE, uNumber);
}

inline constexpr JxResult resFE_MIKEY_AUTH_FAILURE = JxMakeMikeyError(0);
inline constexpr JxResult resFE_MIKEY_INVALID_TS = JxMakeMikeyError(1);
inline constexpr JxResult resFE_MIKEY_INVALID_PRF = JxMakeMikeyError(2);
inline constexpr JxResult resFE_MIKEY_INVALID_MAC = JxMakeMikeyError(3);
inline constexpr JxResult resFE_MIKEY_INVALID_EA = JxMakeMikeyError(4);
inline constexpr JxResult resFE_MIKEY_INVALID_HA = JxMakeMikeyError(5);
inline constexpr JxResult resFE_MIKEY_INVALID_DH = JxMakeMikeyError(6);
inline constexpr JxResult resFE_MIKEY_INVALID_ID = JxMakeMikeyError(7);
inline constexpr JxResult resFE_MIKEY_INVALID_CERT = JxMakeMikeyError(8);
inline constexpr JxResult resFE_MIKEY_INVALID_SP = JxMakeMikeyError(9);
inline constexpr JxResult resFE_MIKEY_INVALID_SPPAR = JxMakeMikeyError(10);
inline constexpr JxResult resFE_MIKEY_INVALID_DT = JxMakeMikeyError(11);
inline constexpr JxResult resFE_MIKEY_UNSPECIFIED_ERROR = JxMakeMikeyError(12);
static_assert(resFE_MIKEY_UNSPECIFIED_ERROR == 0x8005840C);

constexpr bool JxIsMikeyError(JxResult res)
{
    return res >= resFE_MIKEY_AUTH_FAILURE && res <= resFE_MIKEY_UNSPECIFIED_ERROR;
}

// What a look-up answers, as a success, when there is nothing.
inline constexpr JxResult resS_NOT_FOUND = resS_FALSE;

inline SJxTraceNode g_stMikey;

} // namespace JxTech
