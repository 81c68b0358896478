/*
 * Holds the components of an object identifier and keeps their number within bounds.
 */
#include "IsdnRose/COid.h"

#include "Basic/JxAssert.h"

#include <algorithm>
#include <charconv>
#include <ranges>

namespace JxTech
{

COid::COid(std::string_view text)
{
    if (!JX_ASSERT(text.find_first_not_of("0123456789.") == std::string_view::npos))
    {
        return;
    }
    std::vector<uint32_t> vecComponents;
    for (const auto field : std::views::split(text, '.'))
    {
        // The new component starts at 0 and stays so if the field is empty or exceeds 32 bits:
        // "1..2" gives 1, 0, 2.
        std::from_chars(field.begin(), field.end(), vecComponents.emplace_back());
    }
    *this = COid(vecComponents);
}

COid::COid(std::span<const uint32_t> components)
{
    JX_ASSERT(components.size() <= uMAX_COMPONENTS);
    m_vecComponents.assign(components.begin(), components.begin() + std::min(components.size(), uMAX_COMPONENTS));
}

uint32_t COid::GetComponent(size_t uIndex) const
{
    return JX_ASSERT(uIndex < GetLength()) ? m_vecComponents[uIndex] : 0;
}

bool COid::AppendComponent(uint32_t uValue)
{
    // Refuses the twentieth component, which the constructors accept, and leaves the identifier as
    // it was.
    if (GetLength() >= uMAX_COMPONENTS - 1)
    {
        return false;
    }
    m_vecComponents.push_back(uValue);
    return true;
}

} // namespace JxTech
