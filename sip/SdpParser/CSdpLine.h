#pragma once

#include "SdpParser/CSdpParser.h"

#include <vector>

namespace JxTech
{

// What stands behind the "x=" of a line, read item by item.
//
// Spaces separate items; tabs are text. An item that is missing or too long is answered as the empty text;
// one that is too long also stays on the line.
class CSdpLine
{
public:
    static constexpr size_t uMAX_TEXT = 510;
    static constexpr size_t uMAX_SUB_TOKEN = 511;
    static constexpr size_t uMAX_LONG_TEXT = 65534;

    explicit CSdpLine(std::string_view text) : m_rest(text) {}

    // The kind of line at the cursor, which runs over text that ends with a NUL.
    static CSdpParser::EParserType PeekType(const char* pc);
    // Takes the line at the cursor, with the line breaks behind it.
    static CSdpLine Take(const char*& rpc);

    bool IsAtEnd(); // Nothing but spaces is left.
    char Peek() const { return m_rest.empty() ? '\0' : m_rest.front(); }
    bool Skip(char c); // One character.
    bool SkipRun(char c);

    std::string_view GetToken();                              // The next item, with the spaces around it skipped.
    std::string_view GetSubToken(char cSeparator);            // From here to a separator or a space, which stays.
    std::string_view GetMembers(std::string_view characters); // From here on, while there are only these.
    std::string_view GetText(size_t uMaxLength = uMAX_TEXT);  // All that is left.

private:
    std::string_view GetItem(size_t uLength, size_t uMaxLength);

    std::string_view m_rest;
};

// An "a=" line: the name, and the value behind the colon.
struct SSdpAttribute
{
    std::string_view m_name;
    CSdpParser::EAttributeType m_eType = CSdpParser::eUNKNOWN_ATTRIBUTE_TYPE;
    bool m_bHasValue = false;
    CSdpLine m_value{{}};

    JxResult Parse(CSdpLine line);
};

template <typename T>
JxResult ParseAndAppend(std::vector<T>& rvec, CSdpLine line)
{
    T item;
    const JxResult res = item.Parse(line);
    if (JxSucceeded(res))
    {
        rvec.push_back(std::move(item));
    }
    return res;
}

} // namespace JxTech
