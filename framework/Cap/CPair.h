#pragma once

#include "Cap/Ordering.h"

namespace JxTech
{

template <typename A, typename B>
struct CPair
{
    A first;
    B second;

    bool operator==(const CPair&) const = default;
    bool operator<(const CPair& rOther) const
    {
        const int nFirst = SNaturalOrder()(first, rOther.first);
        return nFirst != 0 ? nFirst < 0 : second < rOther.second;
    }
};

// An entry of a map: its key stands as long as it is in there.
template <typename K, typename V>
using CMapPair = CPair<const K, V>;

} // namespace JxTech
