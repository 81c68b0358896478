#include "DimOs/Spy.h"

#include "DimOs/KitLock.h"

#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstdarg>
#include <cstdio>
#include <string>

namespace JxTech
{
namespace
{

constexpr int nCHANNELS = 75;
constexpr size_t uMAX_TRACE = 1008;

struct SSpyChannel
{
    std::array<char, 32> m_szName{};
    std::atomic<int> m_nLevel{3};
};

// The last entry stays without a name: it ends the table.
SSpyChannel MXSpyTable[nCHANNELS] = {{{"All Keys"}}, {{"ROOT"}}, {{"DIM"}}, {{"DIM_DNLD"}}};
std::atomic<void (*)(int, const char*)> g_pfnHook;

[[gnu::format(printf, 3, 0)]] void Emit(int nChannel, int nLevel, const char* pszFormat, va_list arguments)
{
    if (!XspyIsOn(nChannel, nLevel))
    {
        return;
    }
    char szText[uMAX_TRACE];
    vsnprintf(szText, sizeof(szText), pszFormat, arguments);
    if (const auto pfnHook = g_pfnHook.load())
    {
        pfnHook(nLevel, szText);
        return;
    }
    puts(szText);
}

[[noreturn]] void EndProcess(int nStatus)
{
    fflush(stdout);
    _exit(nStatus);
}

} // namespace

void SetXspyTracingFunction(void (*pfnHook)(int nLevel, const char* pszText))
{
    g_pfnHook = pfnHook;
}

void XspySetLevel(int nChannel, int nLevel)
{
    for (int nIndex = 0; nIndex < nCHANNELS; ++nIndex)
    {
        if (nChannel == SPY_ALL_KEYS || nChannel == nIndex)
        {
            MXSpyTable[nIndex].m_nLevel = nLevel;
        }
    }
}

bool XspyIsOn(int nChannel, int nLevel)
{
    return nLevel != SPY_OFF && nChannel >= 0 && nChannel < nCHANNELS && nLevel >= MXSpyTable[nChannel].m_nLevel;
}

void Xspy(int nChannel, int nLevel, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    Emit(nChannel, nLevel, pszFormat, arguments);
    va_end(arguments);
}

void DimSpy(int nLevel, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    Emit(SPY_DIM, nLevel, pszFormat, arguments);
    va_end(arguments);
}

int DimRefuse(int nResult, int nLevel, const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    Emit(SPY_DIM, nLevel, pszFormat, arguments);
    va_end(arguments);
    return nResult;
}

int gg_spy_table_add_entry(const char* pszName, int nLevel)
{
    CKitLock lock;
    for (int nIndex = 0; nIndex < nCHANNELS - 1; ++nIndex)
    {
        auto& [rszName, rnLevel] = MXSpyTable[nIndex];
        if (rszName[0] == '\0')
        {
            const std::string_view strName = std::string_view(pszName).substr(0, rszName.size() - 1);
            std::ranges::transform(strName, rszName.begin(), [](unsigned char c) { return std::toupper(c); });
            rnLevel = nLevel;
            return nIndex;
        }
        if (strcasecmp(rszName.data(), pszName) == 0)
        {
            return nIndex;
        }
    }
    return 0;
}

const char* gg_spy_get_name(int nChannel)
{
    return nChannel >= 0 && nChannel < nCHANNELS ? MXSpyTable[nChannel].m_szName.data() : nullptr;
}

void XdbgPrintf(const char* pszFormat, ...)
{
    va_list arguments;
    va_start(arguments, pszFormat);
    vprintf(pszFormat, arguments);
    va_end(arguments);
}

void XdbgPutS(const char* pszText)
{
    fputs(pszText, stdout);
}

std::array<char, 64> FormatWords(std::span<const uint16_t> words, const char* pszPrefix)
{
    std::array<char, 64> szLine{};
    size_t uUsed = 0;
    for (const uint16_t uWord : words.first(std::min(words.size(), uWORDS_PER_LINE)))
    {
        uUsed += snprintf(szLine.data() + uUsed, szLine.size() - uUsed, "%.2s%4.4X ", pszPrefix, uWord);
    }
    return szLine;
}

uint32_t ParseNumber(std::string_view strWord, int nBase)
{
    return static_cast<uint32_t>(strtoul(std::string(strWord).c_str(), nullptr, nBase));
}

void gg_fatal_error(uint32_t uCode, const char* pszDescription, std::source_location where)
{
    char szText[300];
    snprintf(szText, sizeof(szText), "ROOT: Fatal error 0x%4.4X '%.120s' at line %d in file %.80s", uCode,
             pszDescription, static_cast<int>(where.line()), where.file_name());
    Xspy(SPY_ROOT, 5, "%s", szText);
    XdbgPrintf("%s\n\nXtSleep Unsupported", szText);
    EndProcess(1);
}

void XfatalError(int nCode)
{
    XdbgPrintf("FATAL ERROR %d \n", nCode);
    EndProcess(-1);
}

} // namespace JxTech
