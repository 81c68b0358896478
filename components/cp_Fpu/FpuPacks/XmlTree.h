#pragma once

#include <string>
#include <vector>

namespace JxTech
{

// An element of a small XML file, with all that it holds.
struct SXmlNode
{
    const std::string* Find(std::string_view attribute) const; // Null when it has none of that name.
    std::string Get(std::string_view attribute) const;         // Empty then.
    std::string GetText() const;                               // Without the blanks around it.

    std::string m_strName;
    std::vector<std::pair<std::string, std::string>> m_vecAttributes;
    std::string m_strText;
    std::vector<SXmlNode> m_vecChildren;
};

// After a failure the root holds what came before the fault.
bool ReadXmlTree(std::string_view text, SXmlNode& rstRoot);

// For a text or an attribute's value, in any encoding. What XML cannot hold becomes "?".
std::string ToXmlText(std::string_view text);

} // namespace JxTech
