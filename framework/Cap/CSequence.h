#pragma once

#include "Basic/JxAssert.h"
#include "Cap/Ordering.h"

#include <iterator>

namespace JxTech
{

// What vectors, lists and pointer lists have in common: searching, and places in a sorted order.
//
// Searches answer an index; the size when there is none.
template <typename TContainer, typename T>
class CSequence
{
public:
    // The first equal element from uStart on.
    unsigned Find(unsigned uStart, const T& rKey) const { return Find(uStart, rKey, SNaturalOrder()); }
    template <typename TKey, typename TCompare>
    unsigned Find(unsigned uStart, const TKey& rKey, const TCompare& compare) const;

    // The same in a sorted sequence.
    unsigned FindSorted(const T& rKey) const { return FindSorted(rKey, SNaturalOrder()); }
    template <typename TKey, typename TCompare>
    unsigned FindSorted(const TKey& rKey, const TCompare& compare) const
    {
        const unsigned uIndex = Self().LowerBound(rKey, compare);
        return IsAt(uIndex, rKey, compare) ? uIndex : Self().GetSize();
    }

    // The first smallest or greatest element; 0 when there are none.
    template <typename TCompare = SNaturalOrder>
    unsigned FindMinimum(const TCompare& compare = {}) const;
    template <typename TCompare = SNaturalOrder>
    unsigned FindMaximum(const TCompare& compare = {}) const
    {
        return FindMinimum([&](const T& rFirst, const T& rSecond) { return compare(rFirst, rSecond) > 0 ? -1 : 0; });
    }

    // Inserts before the first element that is not less.
    template <typename TCompare = SNaturalOrder>
    JxResult InsertSorted(const T& rElement, const TCompare& compare = {})
    {
        return Self().Insert(Self().LowerBound(rElement, compare), 1, &rElement);
    }

    // Gives an uninitialised element at the place of a key, which the caller constructs at once;
    // resFE_DUPLICATE when an equal one is there.
    template <typename TKey, typename TCompare = SNaturalOrder>
    JxResult AllocateSorted(const TKey& rKey, T** ppAllocatedZone, const TCompare& compare = {});

protected:
    // A locked container takes only what fits.
    void Assign(const TContainer& rFrom)
    {
        TContainer& rSelf = Self();
        if (&rSelf != &rFrom && JX_ASSERT(!rSelf.IsCapacityLocked() || rFrom.GetSize() <= rSelf.GetCapacity()) &&
            JxSucceeded(rSelf.ReserveCapacity(rFrom.GetSize())))
        {
            rSelf.EraseAll();
            rSelf.Insert(0, rFrom);
        }
    }

private:
    TContainer& Self() { return static_cast<TContainer&>(*this); }
    const TContainer& Self() const { return static_cast<const TContainer&>(*this); }

    template <typename TKey, typename TCompare>
    bool IsAt(unsigned uIndex, const TKey& rKey, const TCompare& compare) const
    {
        const T* const pElement = Self()[uIndex];
        return pElement != nullptr && compare(*pElement, rKey) == 0;
    }
};

template <typename TContainer, typename T>
template <typename TKey, typename TCompare>
unsigned CSequence<TContainer, T>::Find(unsigned uStart, const TKey& rKey, const TCompare& compare) const
{
    const unsigned uSize = Self().GetSize();
    if (uStart < uSize)
    {
        auto it = std::next(Self().begin(), uStart);
        for (unsigned uIndex = uStart; uIndex < uSize; ++uIndex, ++it)
        {
            if (compare(*it, rKey) == 0)
            {
                return uIndex;
            }
        }
    }
    return uSize;
}

template <typename TContainer, typename T>
template <typename TCompare>
unsigned CSequence<TContainer, T>::FindMinimum(const TCompare& compare) const
{
    unsigned uIndex = 0;
    unsigned uBest = 0;
    const T* pBest = nullptr;
    for (const T& rElement : Self())
    {
        if (pBest == nullptr || compare(rElement, *pBest) < 0)
        {
            pBest = &rElement;
            uBest = uIndex;
        }
        ++uIndex;
    }
    return uBest;
}

template <typename TContainer, typename T>
template <typename TKey, typename TCompare>
JxResult CSequence<TContainer, T>::AllocateSorted(const TKey& rKey, T** ppAllocatedZone, const TCompare& compare)
{
    if (!JX_ASSERT(ppAllocatedZone != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    const unsigned uIndex = Self().LowerBound(rKey, compare);
    if (IsAt(uIndex, rKey, compare))
    {
        return resFE_DUPLICATE;
    }
    *ppAllocatedZone = Self().Allocate(uIndex);
    return *ppAllocatedZone == nullptr ? resFE_FAIL : resS_OK;
}

} // namespace JxTech
