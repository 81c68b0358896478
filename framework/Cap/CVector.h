#pragma once

#include "Cap/CSequence.h"
#include "Cap/CVectorBase.h"

#include <initializer_list>
#include <memory>
#include <span>

namespace JxTech
{

class CString;

// Types that may be moved by moving their bytes: nothing points into them, themselves included.
template <typename T>
inline constexpr bool bMOVES_AS_BYTES = std::is_trivially_copyable_v<T>;
template <>
inline constexpr bool bMOVES_AS_BYTES<CString> = true;

// Elements side by side in one area.
//
// Appending and inserting grow the capacity by half, reserving to exactly what is asked. Sources may lie in the
// vector itself. A failed operation changes nothing.
template <typename T>
class CVector : public CVectorBase, public CSequence<CVector<T>, T>
{
public:
    CVector() noexcept : CVectorBase(nullptr) {}
    explicit CVector(IAllocator* pAllocator) noexcept : CVectorBase(pAllocator) {} // Null: the heap.
    CVector(std::initializer_list<T> elements) : CVector() { Insert(0, std::span(elements)); }
    // Takes over the capacity and its lock too.
    CVector(const CVector& rFrom) : CVector(rFrom.m_pAllocator)
    {
        ReserveCapacity(rFrom.GetCapacity());
        m_uLockCapacity = rFrom.m_uLockCapacity;
        Insert(0, rFrom);
    }
    CVector(CVector&& rFrom) noexcept : CVectorBase(std::move(rFrom)) {}
    ~CVector()
    {
        static_assert(alignof(T) <= alignof(std::max_align_t));
        EraseAll();
        FreeArea(ms_stTYPE);
    }

    // A locked vector takes only what fits.
    CVector& operator=(const CVector& rFrom)
    {
        this->Assign(rFrom);
        return *this;
    }
    CVector& operator=(CVector&& rFrom) noexcept;

    // The address of an element; null past the end.
    T* operator[](unsigned uIndex) { return uIndex < m_uSize ? begin() + uIndex : nullptr; }
    const T* operator[](unsigned uIndex) const { return uIndex < m_uSize ? begin() + uIndex : nullptr; }

    T* begin() { return static_cast<T*>(m_pElements); }
    T* end() { return begin() + m_uSize; }
    const T* begin() const { return static_cast<const T*>(m_pElements); }
    const T* end() const { return begin() + m_uSize; }

    JxResult ReserveCapacity(unsigned uCapacity) { return Reserve(ms_stTYPE, uCapacity); }
    // Never below the size.
    JxResult ReduceCapacity(unsigned uCapacity) { return Reduce(ms_stTYPE, uCapacity); }

    JxResult Append(const T& rElement)
    {
        if (m_uSize < m_uCapacity) [[likely]]
        {
            new (end()) T(rElement);
            ++m_uSize;
            return resS_OK;
        }
        return Append(T(rElement));
    }
    JxResult Append(T&& rElement);

    // Inserts an element uCount times; a null source gives value-initialised ones.
    JxResult Insert(unsigned uIndex, unsigned uCount, const T* pSource);
    // Inserts copies of other elements: a vector, an array, a part of one.
    JxResult Insert(unsigned uIndex, std::span<const T> source);

    // Opens an uninitialised slot, in which the caller constructs the element at once. Null when refused.
    T* Allocate(unsigned uIndex) { return JxSucceeded(OpenGap(ms_stTYPE, uIndex, 1)) ? begin() + uIndex : nullptr; }

    // Runs are cut at the end.
    void Erase(unsigned uIndex, unsigned uCount = 1);
    void EraseAll() { Erase(0, m_uSize); }
    void Swap(unsigned uFirst, unsigned uSecond);

    // Moves all elements of the other vector in before uIndex.
    JxResult Merge(unsigned uIndex, CVector& rOther);
    // Moves the elements from uIndex on to the other vector, in place of what it held.
    JxResult Split(unsigned uIndex, CVector& rOther);

    template <typename TCompare = SNaturalOrder>
    void Sort(const TCompare& compare = {})
    {
        ShellSort(begin(), m_uSize, compare);
    }

    // The first element of a sorted vector that is not less than the key; the size when there is none.
    template <typename TKey, typename TCompare>
    unsigned LowerBound(const TKey& rKey, const TCompare& compare) const
    {
        return static_cast<unsigned>(
            std::lower_bound(begin(), end(), rKey,
                             [&](const T& rElement, const TKey& rOther) { return compare(rElement, rOther) < 0; }) -
            begin());
    }

    bool operator==(const CVector& rOther) const { return std::equal(begin(), end(), rOther.begin(), rOther.end()); }
    // Not an order to sort by: any smaller element in the common part decides, then the length.
    bool operator<(const CVector& rOther) const;

private:
    static void Relocate(void* pTo, void* pFrom, unsigned uCount);

    static constexpr SElementType ms_stTYPE = {sizeof(T), bMOVES_AS_BYTES<T> ? nullptr : &Relocate};

    bool Holds(const T* pElement) const
    {
        return std::less_equal<>()(begin(), pElement) && std::less<>()(pElement, end());
    }
};

template <typename T>
CVector<T>& CVector<T>::operator=(CVector&& rFrom) noexcept
{
    if (this != &rFrom)
    {
        EraseAll();
        FreeArea(ms_stTYPE);
        TakeArea(rFrom);
    }
    return *this;
}

template <typename T>
JxResult CVector<T>::Append(T&& rElement)
{
    T* pSource = &rElement;
    if (m_uSize == m_uCapacity)
    {
        // Growing moves the elements, and this may be one of them.
        const bool bOwn = Holds(pSource);
        const size_t uOwn = bOwn ? pSource - begin() : 0;
        const JxResult res = MakeRoom(ms_stTYPE, 1);
        if (JxFailed(res))
        {
            return res;
        }
        if (bOwn)
        {
            pSource = begin() + uOwn;
        }
    }
    new (end()) T(std::move(*pSource));
    ++m_uSize;
    return resS_OK;
}

template <typename T>
JxResult CVector<T>::Insert(unsigned uIndex, unsigned uCount, const T* pSource)
{
    if (pSource != nullptr && Holds(pSource))
    {
        const T element(*pSource);
        return Insert(uIndex, uCount, &element);
    }
    const JxResult res = OpenGap(ms_stTYPE, uIndex, uCount);
    if (JxSucceeded(res))
    {
        T* const pGap = begin() + uIndex;
        if (pSource != nullptr)
        {
            std::uninitialized_fill_n(pGap, uCount, *pSource);
        }
        else
        {
            std::uninitialized_value_construct_n(pGap, uCount);
        }
    }
    return res;
}

template <typename T>
JxResult CVector<T>::Insert(unsigned uIndex, std::span<const T> source)
{
    if (source.size() > UINT32_MAX)
    {
        return resFE_OUT_OF_MEMORY;
    }
    if (!source.empty() && Holds(source.data()))
    {
        CVector copy;
        const JxResult res = copy.Insert(0, source);
        return JxFailed(res) ? res : Merge(uIndex, copy);
    }
    const JxResult res = OpenGap(ms_stTYPE, uIndex, static_cast<unsigned>(source.size()));
    if (JxSucceeded(res))
    {
        std::uninitialized_copy_n(source.data(), source.size(), begin() + uIndex);
    }
    return res;
}

template <typename T>
void CVector<T>::Erase(unsigned uIndex, unsigned uCount)
{
    if (uIndex < m_uSize)
    {
        uCount = std::min(uCount, m_uSize - uIndex);
        std::destroy_n(begin() + uIndex, uCount);
        CloseGap(ms_stTYPE, uIndex, uCount);
    }
}

template <typename T>
void CVector<T>::Swap(unsigned uFirst, unsigned uSecond)
{
    if (uFirst != uSecond && uFirst < m_uSize && uSecond < m_uSize)
    {
        std::swap(begin()[uFirst], begin()[uSecond]);
    }
}

template <typename T>
JxResult CVector<T>::Merge(unsigned uIndex, CVector& rOther)
{
    return this == &rOther ? resFE_INVALID_ARGUMENT : MoveRun(ms_stTYPE, uIndex, rOther, 0);
}

template <typename T>
JxResult CVector<T>::Split(unsigned uIndex, CVector& rOther)
{
    if (this == &rOther || uIndex >= m_uSize)
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = rOther.ReserveCapacity(m_uSize - uIndex);
    if (JxFailed(res))
    {
        return res;
    }
    rOther.EraseAll();
    return rOther.MoveRun(ms_stTYPE, 0, *this, uIndex);
}

template <typename T>
bool CVector<T>::operator<(const CVector& rOther) const
{
    const unsigned uCommon = std::min(m_uSize, rOther.m_uSize);
    for (unsigned u = 0; u < uCommon; ++u)
    {
        if (begin()[u] < rOther.begin()[u])
        {
            return true;
        }
    }
    return m_uSize < rOther.m_uSize;
}

template <typename T>
void CVector<T>::Relocate(void* pTo, void* pFrom, unsigned uCount)
{
    T* const pTarget = static_cast<T*>(pTo);
    T* const pSource = static_cast<T*>(pFrom);
    // The runs may overlap: the end that is free goes first.
    const bool bBackwards = std::less<>()(pSource, pTarget);
    for (unsigned u = 0; u < uCount; ++u)
    {
        const unsigned uElement = bBackwards ? uCount - 1 - u : u;
        new (pTarget + uElement) T(std::move(pSource[uElement]));
        pSource[uElement].~T();
    }
}

template <typename T>
inline constexpr bool bMOVES_AS_BYTES<CVector<T>> = true;

class CMarshaler;

// The count in 32 bits, then the elements.
template <typename T>
CMarshaler& operator<<(CMarshaler& rMarshaler, const CVector<T>& rvec)
{
    rMarshaler << rvec.GetSize();
    for (const T& rElement : rvec)
    {
        rMarshaler << rElement;
    }
    return rMarshaler;
}

template <typename T>
CMarshaler& operator>>(CMarshaler& rMarshaler, CVector<T>& rvec)
{
    decltype(rvec.GetSize()) uCount = 0;
    rMarshaler >> uCount;
    rvec.EraseAll();
    rvec.ReserveCapacity(uCount);
    for (; uCount > 0; --uCount)
    {
        T element{};
        rMarshaler >> element;
        rvec.Append(std::move(element));
    }
    return rMarshaler;
}

} // namespace JxTech
