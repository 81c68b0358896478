#pragma once

#include "CallManager/CCall.h"

// What the rules of the router do alike.

namespace JxTech
{

// One property, on the sides of a call that a rule looks at or changes.
struct SSidedProperty
{
    unsigned m_uType = uCP_NONE;
    unsigned m_uDirection = eDIRECTION_NONE;

    bool operator==(const SSidedProperty&) const = default;
};

// eDIRECTION_CALLED is the current destination, anything else the source.
inline CCallProperties& GetSideProperties(CCall& rCall, unsigned uSide)
{
    return (uSide == eDIRECTION_CALLED ? rCall.GetDstCallPeer() : rCall.GetSrcCallPeer())->GetProperties();
}

// "called-e164"
inline CString DescribeProperty(unsigned uDirection, unsigned uType)
{
    return CString(CCallProperties::ConvertDirectionToStr(uDirection)) + '-' + CCallProperties::ConvertTypeToStr(uType);
}

inline const char* GetDirectionTitle(unsigned uDirection)
{
    static constexpr const char* apszTITLES[] = {"None", "Called", "Calling", "Both"};
    return uDirection <= eDIRECTION_BOTH ? apszTITLES[uDirection] : "Error";
}

// For signalling properties and translations.
inline void SetSideProperty(CCall& rCall, unsigned uSide, unsigned uType, const CString& rstrValue)
{
    VornDiagnosticTrace(ePACKAGE_CALL_SIG_PROPS_TABLE, eTRACE_DEBUG, "Set property %s to '%s'.",
                        DescribeProperty(uSide, uType).CStr(), rstrValue.CStr());
    GetSideProperties(rCall, uSide).SetPropertyStr(uType, rstrValue);
}

} // namespace JxTech
