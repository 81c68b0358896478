#pragma once

#include "Basic/JxAssert.h"

#include <utility>

namespace JxTech
{

// Wraps a type that has no order of its own, for trees that are given their comparison.
template <typename T>
class CUncmp
{
public:
    CUncmp() = default;
    CUncmp(T value) : m_value(std::move(value)) {}

    T& Get() { return m_value; }
    const T& Get() const { return m_value; }

    // Asked only when the comparison was forgotten.
    bool operator<(const CUncmp&) const { return JX_ASSERT(false); }
    bool operator==(const CUncmp&) const { return JX_ASSERT(false); }

private:
    T m_value{};
};

} // namespace JxTech
