#pragma once

#include "Basic/JxTrace.h"

#include <string>
#include <vector>

namespace JxTech
{

// Catches the trace lines of a test in place of standard output.
class CTraceLines
{
public:
    CTraceLines()
    {
        ms_vecLines.clear();
        InitializeJxTrace();
        JxTraceSetOutputHandler([](uint32_t, const void*, const char* pszLine, size_t uLength) {
            ms_vecLines.emplace_back(pszLine, uLength - 1);
        });
    }
    ~CTraceLines() { InitializeJxTrace(); }

    const std::vector<std::string>& Get() const { return ms_vecLines; }

    // What stands behind the last separator of the fields, without the line feed.
    static std::string GetMessage(const std::string& rstrLine)
    {
        size_t uStart = 0;
        for (int nSeparator = 0; nSeparator < 7; ++nSeparator)
        {
            uStart = rstrLine.find('|', uStart) + 1;
        }
        return rstrLine.substr(uStart, rstrLine.size() - uStart - 1);
    }

private:
    static inline std::vector<std::string> ms_vecLines;
};

} // namespace JxTech
