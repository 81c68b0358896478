#pragma once

#include "Basic/JxStringFormat.h"

#include <algorithm>
#include <string_view>

namespace JxTech
{

// Without regard to case; of names that begin alike, the shorter comes first. Negative, 0 or positive.
inline int CompareNames(std::string_view first, std::string_view second)
{
    const size_t uCommon = std::min(first.size(), second.size());
    const int nOrder =
        uCommon == 0 ? 0 : JxStringCaseCompareLength(first.data(), second.data(), uCommon); // No name may be null.
    return nOrder != 0 ? nOrder : first.size() < second.size() ? -1 : first.size() > second.size();
}

} // namespace JxTech
