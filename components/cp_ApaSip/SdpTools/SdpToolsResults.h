/*
 * Builds the failure codes of the SDP package from small identifiers and gives its traces their
 * package.
 */
#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

// Traces name these results by their identifier, which begins at 1.
constexpr JxResult MakeSdpToolsFailure(uint32_t uId)
{
    // Identifier 1 becomes code 0. An identifier of 0 would wrap around, so it must not be passed.
    return JxMakeResult(EResultSeverity::eFAILURE, ePACKAGE_SDP_TOOLS, uId - 1);
}

// The identifiers are written out and have gaps, so adding or removing one shifts no other.
inline constexpr JxResult resFE_SDPTOOLS_LOCAL_OFFER_PENDING = MakeSdpToolsFailure(1);
inline constexpr JxResult resFE_SDPTOOLS_REMOTE_OFFER_PENDING = MakeSdpToolsFailure(2);
inline constexpr JxResult resFE_SDPTOOLS_NO_OFFER_TO_ANSWER = MakeSdpToolsFailure(3);
inline constexpr JxResult resFE_SDPTOOLS_NO_COMMON_PARAMETER = MakeSdpToolsFailure(4);
inline constexpr JxResult resFE_SDPTOOLS_NO_OFFER_PENDING = MakeSdpToolsFailure(5);
inline constexpr JxResult resFE_SDPTOOLS_NOTHING_SENT = MakeSdpToolsFailure(6);
inline constexpr JxResult resFE_SDPTOOLS_INVALID_RESULT = MakeSdpToolsFailure(7);
inline constexpr JxResult resFE_SDPTOOLS_MEDIA_COUNT = MakeSdpToolsFailure(9);
inline constexpr JxResult resFE_SDPTOOLS_MEDIA_MISMATCH = MakeSdpToolsFailure(10);
inline constexpr JxResult resFE_SDPTOOLS_MEDIA_REACTIVATED = MakeSdpToolsFailure(11);
inline constexpr JxResult resFE_SDPTOOLS_NO_COMMON_CODEC = MakeSdpToolsFailure(15);
inline constexpr JxResult resFE_SDPTOOLS_T38_RATE_MANAGEMENT = MakeSdpToolsFailure(19);
inline constexpr JxResult resFE_SDPTOOLS_INVALID_SDP = MakeSdpToolsFailure(20);
inline constexpr JxResult resFE_SDPTOOLS_T38_ERROR_CONTROL = MakeSdpToolsFailure(21);
inline constexpr JxResult resFE_SDPTOOLS_CONNECTION_DATA = MakeSdpToolsFailure(22);
// Pins the numeric layout: identifier 4 is code 3, the last digit here. The build stops if the
// package number or the formula changes.
static_assert(resFE_SDPTOOLS_NO_COMMON_PARAMETER == 0x80134403);

} // namespace JxTech

// A macro ignores the namespace, so ePACKAGE_SDP_TOOLS must be visible where it is used.
#define SdpToolsTrace(level, ...) VornDiagnosticTrace(ePACKAGE_SDP_TOOLS, level, __VA_ARGS__)
