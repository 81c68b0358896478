#pragma once

#include "Basic/Result.h"

// The results of the configuration model. Services and their checks answer them too.
namespace JxTech
{

inline constexpr uint32_t uMIX_RESULT_PACKAGE = 14;

constexpr JxResult JxMakeMixFailure(uint32_t uCode)
{
    return JxMakeResult(EResultSeverity::eFAILURE, uMIX_RESULT_PACKAGE, uCode);
}

inline constexpr JxResult resFE_MIX_ROW_DELETION_REFUSED = JxMakeMixFailure(0);
// An object of another kind, or none; types that do not convert into each other; an unknown observer.
inline constexpr JxResult resFE_MIX_INVALID_OBJECT = JxMakeMixFailure(1);
inline constexpr JxResult resFE_MIX_ALREADY_INITIALIZED = JxMakeMixFailure(2);
inline constexpr JxResult resFE_MIX_READ_FORBIDDEN = JxMakeMixFailure(3);
inline constexpr JxResult resFE_MIX_ROW_INSERTION_REFUSED = JxMakeMixFailure(4);
inline constexpr JxResult resFE_MIX_DUPLICATE_ROW = JxMakeMixFailure(5);
inline constexpr JxResult resFE_MIX_TABLE_FULL = JxMakeMixFailure(6);
inline constexpr JxResult resFE_MIX_NO_OWNER = JxMakeMixFailure(7);
inline constexpr JxResult resFE_MIX_ENTRY_NOT_FOUND = JxMakeMixFailure(8);
// No such row, or a key that cannot name one.
inline constexpr JxResult resFE_MIX_ROW_NOT_FOUND = JxMakeMixFailure(9);
inline constexpr JxResult resFE_MIX_NO_STORED_VALUE = JxMakeMixFailure(10);
inline constexpr JxResult resFE_MIX_INVALID_PROPERTY = JxMakeMixFailure(11);
// Also what a service's refusal becomes when its code is none of these.
inline constexpr JxResult resFE_MIX_WRITE_FORBIDDEN = JxMakeMixFailure(12);
inline constexpr JxResult resFE_MIX_OID_SUFFIX_INVALID = JxMakeMixFailure(13);
inline constexpr JxResult resFE_MIX_OID_SUFFIX_RANGE = JxMakeMixFailure(14);
inline constexpr JxResult resFE_MIX_LENGTH_OUT_OF_RANGE = JxMakeMixFailure(15);
inline constexpr JxResult resFE_MIX_VALUE_OUT_OF_RANGE = JxMakeMixFailure(16);
inline constexpr JxResult resFE_MIX_SYNTAX = JxMakeMixFailure(17);
inline constexpr JxResult resFE_MIX_NOT_SUPPORTED = JxMakeMixFailure(18);
inline constexpr JxResult resFE_MIX_DELETE_ALL_REFUSED = JxMakeMixFailure(19);

constexpr bool IsMixFailure(JxResult res)
{
    return (res & ~0x3FFu) == JxMakeMixFailure(0);
}

// Whether a value was refused for what it is, and not for who wrote it or where.
constexpr bool IsMixRangeFailure(JxResult res)
{
    return res == resFE_MIX_LENGTH_OUT_OF_RANGE || res == resFE_MIX_VALUE_OUT_OF_RANGE;
}

} // namespace JxTech
