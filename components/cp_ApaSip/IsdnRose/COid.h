#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace JxTech
{

// An object identifier.
class COid
{
public:
    static constexpr size_t uMAX_COMPONENTS = 20; // More are cut.

    COid() = default;
    explicit COid(std::string_view text); // "1.2.840". Any other character leaves it empty.
    explicit COid(std::span<const uint32_t> components);

    bool operator==(const COid&) const = default;

    size_t GetLength() const { return m_vecComponents.size(); }
    uint32_t GetComponent(size_t uIndex) const;
    bool AppendComponent(uint32_t uValue); // Never fills the last place.
    void Flush() { m_vecComponents.clear(); }

private:
    std::vector<uint32_t> m_vecComponents;
};

} // namespace JxTech
