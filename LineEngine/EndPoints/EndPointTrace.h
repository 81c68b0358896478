#pragma once

#include "NlmCore/VornDiagnosticTrace.h"

// For classes with a GetNumber(): the endpoint's number is the format's first argument.
#define NumberedTrace(package, level, format, ...)                                                                     \
    VornDiagnosticTrace(package, level, format, GetNumber() __VA_OPT__(, ) __VA_ARGS__)

#define EndPointTrace(level, ...) NumberedTrace(ePACKAGE_END_POINT, level, __VA_ARGS__)
#define PotsTrace(level, ...) NumberedTrace(ePACKAGE_POTS_END_POINT, level, __VA_ARGS__)
#define PstnTrace(level, ...) NumberedTrace(ePACKAGE_PSTN_END_POINT, level, __VA_ARGS__)
#define IsdnTrace(level, ...) NumberedTrace(ePACKAGE_ISDN_END_POINT, level, __VA_ARGS__)

#include <algorithm>
#include <span>

namespace JxTech
{

// The first bytes of a message in hexadecimal, without the heap.
struct SHexText
{
    static constexpr size_t MAX_BYTE_TO_PRINT = 280;

    explicit SHexText(std::span<const uint8_t> bytes)
    {
        char* pcNext = m_szText;
        for (const uint8_t uByte : bytes.first(std::min(bytes.size(), MAX_BYTE_TO_PRINT)))
        {
            *pcNext++ = "0123456789ABCDEF"[uByte >> 4];
            *pcNext++ = "0123456789ABCDEF"[uByte & 0xF];
        }
    }

    char m_szText[2 * MAX_BYTE_TO_PRINT + 1] = {};
};

} // namespace JxTech
