#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

#include <span>
#include <string>

namespace JxTech
{

#define IsdnL1Trace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L1_STATE, level, __VA_ARGS__)
#define IsdnL2RawTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L2_RAW, level, __VA_ARGS__)
#define IsdnL2MsgTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L2_MSG, level, __VA_ARGS__)
#define IsdnL2StateTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L2_STATE, level, __VA_ARGS__)
#define IsdnL3MsgTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L3_MSG, level, __VA_ARGS__)
#define IsdnL3StateTrace(level, ...) VornDiagnosticTrace(ePACKAGE_ISDN_STACK_L3_STATE, level, __VA_ARGS__)

// How a value of an enumeration reads in a trace.
struct SIsdnText
{
    int m_nValue;
    const char* m_pszText;
};

const char* FindIsdnText(std::span<const SIsdnText> texts, int nValue, const char* pszOtherwise = "Invalid");

std::string DumpOctets(std::span<const uint8_t> octets); // "02 01 7f "

} // namespace JxTech
