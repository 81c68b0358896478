#pragma once

#include "SipCore/SipCoreResults.h"

namespace JxTech
{

// The context was cleared: no packet finds the dialog.
inline constexpr JxResult resSW_SIPUSERAGENT_DIALOG_NOT_REGISTERED{0x40030400};
// It had left the list already, for the same reason.
inline constexpr JxResult resSW_SIPUSERAGENT_DIALOG_NOT_UNREGISTERED{0x40030401};

inline constexpr JxResult resFE_SIPUSERAGENT_INVALID_CONTACT{0x80030400}; // Not exactly one address.
inline constexpr JxResult resFE_SIPUSERAGENT_NO_USER_AGENT{0x80030401};   // No ISipUserAgentSvc, or no manager.
inline constexpr JxResult resFE_SIPUSERAGENT_NO_DIALOG{0x80030402}; // Also: nothing that the request could refer to.
inline constexpr JxResult resFE_SIPUSERAGENT_REQUEST_PENDING{0x80030403};
inline constexpr JxResult resFE_SIPUSERAGENT_UNKNOWN_SUBSCRIPTION{0x80030404};
inline constexpr JxResult resFE_SIPUSERAGENT_BAD_EVENT{0x80030405};
inline constexpr JxResult resFE_SIPUSERAGENT_SUBSCRIPTION_NOT_ACTIVE{0x80030406}; // It has ended.
inline constexpr JxResult resFE_SIPUSERAGENT_MISSING_HEADER{0x80030407};
inline constexpr JxResult resFE_SIPUSERAGENT_INTERVAL_TOO_BRIEF{0x80030408};
// A body of the wrong type, or none, or unreadable.
inline constexpr JxResult resFE_SIPUSERAGENT_INVALID_CONTENT{0x80030409};
inline constexpr JxResult resFE_SIPUSERAGENT_UNSUPPORTED_URI_SCHEME{0x8003040A};
inline constexpr JxResult resFE_SIPUSERAGENT_INVALID_AUTHENTICATION_INFO{0x8003040B};

} // namespace JxTech
