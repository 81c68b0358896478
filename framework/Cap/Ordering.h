#pragma once

#include "Basic/JxAssert.h"

#include <algorithm>
#include <concepts>
#include <string_view>
#include <utility>

namespace JxTech
{

// What the containers share to compare and to sort.
//
// A comparison takes two values and answers a negative number, 0 or a positive one when the first is less
// than, equal to or greater than the second. Containers pass their element first and the key second.

template <typename T>
concept TextClass = std::is_class_v<T> && std::convertible_to<const T&, std::string_view>;

// The order that the type itself has.
struct SNaturalOrder
{
    template <typename A, typename B>
    int operator()(const A& rFirst, const B& rSecond) const
    {
        if constexpr (TextClass<A> && TextClass<B>)
        {
            return std::string_view(rFirst).compare(std::string_view(rSecond));
        }
        else
        {
            return rFirst < rSecond ? -1 : rFirst == rSecond ? 0 : 1;
        }
    }
};

// An order that is chosen at run time; the natural one when no function is set.
template <typename T>
struct SCompare
{
    int (*m_pfnCompare)(const T& rFirst, const T& rSecond, void* pContext) = nullptr;
    void* m_pContext = nullptr;

    int operator()(const T& rFirst, const T& rSecond) const
    {
        return m_pfnCompare != nullptr ? m_pfnCompare(rFirst, rSecond, m_pContext) : SNaturalOrder()(rFirst, rSecond);
    }
};

// A text to look for, in whatever form the caller has it; null is the empty text.
class CTextKey : public std::string_view
{
public:
    CTextKey(const char* pszText) : std::string_view(pszText == nullptr ? "" : pszText) {}
    template <typename T>
    requires(std::convertible_to<const T&, std::string_view> && !std::convertible_to<const T&, const char*>)
        CTextKey(const T& rText)
        : std::string_view(rText)
    {
    }
};

// Sorts in place, whatever the comparison answers: a contradictory one gives some order, never a stray access.
template <typename T, typename TCompare>
void ShellSort(T* pElements, unsigned uSize, const TCompare& compare)
{
    static constexpr unsigned auGAPS[] = {1391376, 463792, 198768, 86961, 33936, 13776, 4592, 1968,
                                          861,     336,    112,    48,    21,    7,     3,    1};
    for (unsigned uGap : auGAPS)
    {
        for (unsigned i = uGap; i < uSize; ++i)
        {
            if (compare(pElements[i - uGap], pElements[i]) <= 0)
            {
                continue;
            }
            T element(std::move(pElements[i]));
            unsigned j = i;
            do
            {
                pElements[j] = std::move(pElements[j - uGap]);
                j -= uGap;
            }
            while (j >= uGap && compare(pElements[j - uGap], element) > 0);
            pElements[j] = std::move(element);
        }
    }
}

} // namespace JxTech
