#pragma once

#include "Cap/CString.h"

#include <memory>
#include <regex.h>
#include <span>

namespace JxTech
{

// A POSIX extended regular expression that ignores case, and matches only from the first character of a text on.
class CRegex
{
public:
    static constexpr size_t uMAX_TEXT =
        512; // What follows is not looked at. The longest dialled number has 255 digits.

    CRegex() = default;
    explicit CRegex(const char* pszPattern);

    bool IsValid() const { return m_pCompiled != nullptr; }
    size_t GetGroupCount() const { return IsValid() ? m_pCompiled->re_nsub : 0; }

    // The parts lie in the text: the whole match, then the groups. One that took no part is empty.
    bool Match(const CString& rstrText, std::span<std::string_view> parts = {}) const;

private:
    static constexpr size_t uMAX_PARTS = 21;

    struct SFree
    {
        void operator()(regex_t* pCompiled) const;
    };

    std::unique_ptr<regex_t, SFree> m_pCompiled;
};

} // namespace JxTech
