#pragma once

#include "Cap/CBlockAllocator.h"
#include "Cap/CVector.h"

namespace JxTech
{

// Elements in blocks of their own behind a vector of pointers: reached by index as fast as in a vector,
// and never moved while they are in the list.
//
// The capacity grows to exactly what is needed: who fills a list reserves first.
template <typename T>
class CVList : public CSequence<CVList<T>, T>
{
    template <typename TElement>
    class CIterator
    {
    public:
        using iterator_category = std::forward_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = TElement*;
        using reference = TElement&;

        CIterator() = default;
        explicit CIterator(T* const* ppElement) : m_ppElement(ppElement) {}

        TElement& operator*() const { return **m_ppElement; }
        TElement* operator->() const { return *m_ppElement; }
        CIterator& operator++()
        {
            ++m_ppElement;
            return *this;
        }
        CIterator operator++(int) { return CIterator(m_ppElement++); }
        bool operator==(const CIterator&) const = default;

    private:
        T* const* m_ppElement = nullptr;
    };

public:
    CVList() : CVList(nullptr) {}
    explicit CVList(IAllocator* pAllocator) : m_blocks(sizeof(T), pAllocator) {} // For the elements; null: the heap.
    CVList(const CVList& rFrom) : CVList(rFrom.m_blocks.GetParent()) { Insert(0, rFrom); }
    CVList(CVList&& rFrom) noexcept = default;
    ~CVList() { EraseAll(); }

    // A locked list takes only what fits.
    CVList& operator=(const CVList& rFrom)
    {
        this->Assign(rFrom);
        return *this;
    }
    CVList& operator=(CVList&& rFrom) noexcept;

    unsigned GetSize() const { return m_vecpElements.GetSize(); }
    unsigned GetCapacity() const { return m_vecpElements.GetCapacity(); }
    bool IsEmpty() const { return m_vecpElements.IsEmpty(); }

    // The address of an element; null past the end.
    T* operator[](unsigned uIndex) { return uIndex < GetSize() ? *m_vecpElements[uIndex] : nullptr; }
    const T* operator[](unsigned uIndex) const { return uIndex < GetSize() ? *m_vecpElements[uIndex] : nullptr; }

    CIterator<T> begin() { return CIterator<T>(m_vecpElements.begin()); }
    CIterator<T> end() { return CIterator<T>(m_vecpElements.end()); }
    CIterator<const T> begin() const { return CIterator<const T>(m_vecpElements.begin()); }
    CIterator<const T> end() const { return CIterator<const T>(m_vecpElements.end()); }

    JxResult ReserveCapacity(unsigned uCapacity);
    // Never below the size.
    JxResult ReduceCapacity(unsigned uCapacity);
    void LockCapacity() { m_vecpElements.LockCapacity(); }
    void UnlockCapacity() { m_vecpElements.UnlockCapacity(); }
    bool IsCapacityLocked() const { return m_vecpElements.IsCapacityLocked(); }

    JxResult Append(const T& rElement) { return Insert(GetSize(), 1, &rElement); }
    JxResult Append(T&& rElement);

    // Inserts an element uCount times; a null source gives value-initialised ones.
    JxResult Insert(unsigned uIndex, unsigned uCount, const T* pSource);
    JxResult Insert(unsigned uIndex, const CVList& rOther);

    // Adds an uninitialised element, which the caller constructs at once. Null when refused.
    T* Allocate(unsigned uIndex);

    // Runs are cut at the end.
    void Erase(unsigned uIndex, unsigned uCount = 1);
    void EraseAll() { Erase(0, GetSize()); }
    void Swap(unsigned uFirst, unsigned uSecond) { m_vecpElements.Swap(uFirst, uSecond); }

    // Moves all elements of the other list in before uIndex.
    JxResult Merge(unsigned uIndex, CVList& rOther)
    {
        return this == &rOther ? resFE_INVALID_ARGUMENT : MoveRun(uIndex, rOther, 0);
    }
    // Moves the elements from uIndex on to the other list, in place of what it held.
    JxResult Split(unsigned uIndex, CVList& rOther);

    template <typename TCompare = SNaturalOrder>
    void Sort(const TCompare& compare = {})
    {
        ShellSort(m_vecpElements.begin(), GetSize(),
                  [&](const T* pFirst, const T* pSecond) { return compare(*pFirst, *pSecond); });
    }

    // The first element of a sorted list that is not less than the key; the size when there is none.
    template <typename TKey, typename TCompare>
    unsigned LowerBound(const TKey& rKey, const TCompare& compare) const
    {
        return m_vecpElements.LowerBound(
            rKey, [&](const T* pElement, const TKey& rOther) { return compare(*pElement, rOther); });
    }

private:
    void Destroy(T* pElement)
    {
        pElement->~T();
        m_blocks.Free(pElement);
    }

    JxResult MoveRun(unsigned uIndex, CVList& rOther, unsigned uFrom);

    CVector<T*> m_vecpElements;
    CBlockAllocator m_blocks;
};

template <typename T>
CVList<T>& CVList<T>::operator=(CVList&& rFrom) noexcept
{
    if (this != &rFrom)
    {
        EraseAll();
        m_vecpElements = std::move(rFrom.m_vecpElements);
        m_blocks.Swap(rFrom.m_blocks);
    }
    return *this;
}

template <typename T>
JxResult CVList<T>::ReserveCapacity(unsigned uCapacity)
{
    const JxResult res = m_vecpElements.ReserveCapacity(uCapacity);
    return JxFailed(res) || m_blocks.Reserve(GetCapacity() - GetSize()) ? res : resFE_OUT_OF_MEMORY;
}

template <typename T>
JxResult CVList<T>::ReduceCapacity(unsigned uCapacity)
{
    const JxResult res = m_vecpElements.ReduceCapacity(uCapacity);
    if (JxSucceeded(res))
    {
        m_blocks.Reduce(GetCapacity() - GetSize());
    }
    return res;
}

template <typename T>
JxResult CVList<T>::Append(T&& rElement)
{
    T* const pElement = Allocate(GetSize());
    if (pElement == nullptr)
    {
        return IsCapacityLocked() ? resFE_INVALID_STATE : resFE_OUT_OF_MEMORY;
    }
    new (pElement) T(std::move(rElement));
    return resS_OK;
}

template <typename T>
JxResult CVList<T>::Insert(unsigned uIndex, unsigned uCount, const T* pSource)
{
    const JxResult res = m_vecpElements.Insert(uIndex, uCount, nullptr);
    if (JxFailed(res))
    {
        return res;
    }
    if (!m_blocks.Reserve(uCount))
    {
        m_vecpElements.Erase(uIndex, uCount);
        return resFE_OUT_OF_MEMORY;
    }
    for (T*& rpElement : std::span(m_vecpElements.begin() + uIndex, uCount))
    {
        void* const pBlock = m_blocks.Allocate();
        rpElement = pSource != nullptr ? new (pBlock) T(*pSource) : new (pBlock) T();
    }
    return res;
}

template <typename T>
JxResult CVList<T>::Insert(unsigned uIndex, const CVList& rOther)
{
    if (uIndex > GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    // The pointers go in first and are then replaced by pointers to copies, so the other list may be this one.
    const unsigned uCount = rOther.GetSize();
    if (!m_blocks.Reserve(uCount))
    {
        return resFE_OUT_OF_MEMORY;
    }
    const JxResult res = m_vecpElements.Insert(uIndex, rOther.m_vecpElements);
    if (JxSucceeded(res))
    {
        for (T*& rpElement : std::span(m_vecpElements.begin() + uIndex, uCount))
        {
            rpElement = new (m_blocks.Allocate()) T(*rpElement);
        }
    }
    return res;
}

template <typename T>
T* CVList<T>::Allocate(unsigned uIndex)
{
    if (uIndex > GetSize() || !m_blocks.Reserve(1) || JxFailed(m_vecpElements.Insert(uIndex, 1, nullptr)))
    {
        return nullptr;
    }
    return *m_vecpElements[uIndex] = static_cast<T*>(m_blocks.Allocate());
}

template <typename T>
void CVList<T>::Erase(unsigned uIndex, unsigned uCount)
{
    if (uIndex < GetSize())
    {
        uCount = std::min(uCount, GetSize() - uIndex);
        for (T* pElement : std::span(m_vecpElements.begin() + uIndex, uCount))
        {
            Destroy(pElement);
        }
        m_vecpElements.Erase(uIndex, uCount);
    }
}

template <typename T>
JxResult CVList<T>::Split(unsigned uIndex, CVList& rOther)
{
    if (this == &rOther || uIndex >= GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = rOther.m_vecpElements.ReserveCapacity(GetSize() - uIndex);
    if (JxFailed(res))
    {
        return res;
    }
    rOther.EraseAll();
    return rOther.MoveRun(0, *this, uIndex);
}

template <typename T>
JxResult CVList<T>::MoveRun(unsigned uIndex, CVList& rOther, unsigned uFrom)
{
    // Blocks change hands when they come from the same place; else the elements move to blocks of this list.
    const bool bSameBlocks = m_blocks.GetParent() == rOther.m_blocks.GetParent();
    const std::span<T* const> run(rOther.m_vecpElements.begin() + uFrom, rOther.m_vecpElements.end());
    if (!bSameBlocks && !m_blocks.Reserve(run.size()))
    {
        return resFE_OUT_OF_MEMORY;
    }
    const JxResult res = m_vecpElements.Insert(uIndex, run);
    if (JxFailed(res))
    {
        return res;
    }
    if (!bSameBlocks)
    {
        for (T*& rpElement : std::span(m_vecpElements.begin() + uIndex, run.size()))
        {
            T* const pFrom = std::exchange(rpElement, new (m_blocks.Allocate()) T(std::move(*rpElement)));
            rOther.Destroy(pFrom);
        }
    }
    rOther.m_vecpElements.Erase(uFrom, static_cast<unsigned>(run.size()));
    return res;
}

} // namespace JxTech
