#pragma once

#include "Cap/CString.h"

#include <charconv>
#include <concepts>
#include <initializer_list>

namespace JxTech
{

// Lower is worse.
enum EVornMessageSeverity : uint32_t
{
    eSEV_CRITICAL = 2,
    eSEV_ERROR = 3,
    eSEV_WARNING = 4,
    eSEV_SUCCESS = 6, // Also plain information.
    eSEV_INFO = 6,
    eSEV_DEBUG = 7,
    eSEV_UNDEFINED = 100
};

// A message to the operator; its words stand in the catalog of its service. One constant for each:
//
//     constexpr SVornMsgInfo ms_stLINK_DOWN{"LinkDown", 200, eSEV_WARNING};
struct SVornMsgInfo
{
    const char* m_pszKey;
    uint16_t m_uId;
    EVornMessageSeverity m_eSeverity;
};

// What stands in a message at a "%s", "%d" or "%u" of its catalog text: a text or a number.
class CVornMsgArgument
{
public:
    CVornMsgArgument(const char* pszText) : m_text(pszText == nullptr ? "" : pszText) {}
    CVornMsgArgument(const CString& rstrText) : m_text(rstrText.View()) {}
    CVornMsgArgument(std::string_view text) : m_text(text) {}
    CVornMsgArgument(std::integral auto number)
        : m_text(m_szNumber, std::to_chars(m_szNumber, m_szNumber + sizeof m_szNumber, number).ptr - m_szNumber)
    {
    }
    CVornMsgArgument(const CVornMsgArgument&) = delete; // The text may lie in the object.
    CVornMsgArgument& operator=(const CVornMsgArgument&) = delete;

    std::string_view View() const { return m_text; }

private:
    char m_szNumber[24];
    std::string_view m_text;
};

using CVornMsgArguments = std::initializer_list<CVornMsgArgument>;

} // namespace JxTech
