#pragma once

#include "Cap/CListBase.h"
#include "Cap/CSequence.h"

#include <initializer_list>
#include <iterator>
#include <new>

namespace JxTech
{

// Elements in nodes of their own, which stay where they are until they are erased.
//
// Nodes of erased elements are kept for new ones. The place last asked for by index is remembered, so
// walking a list by index is cheap; a const list is walked with its iterators.
template <typename T>
class CList : public CListBase, public CSequence<CList<T>, T>
{
    struct SNode : SLink
    {
        T m_element;
    };

    template <typename TElement>
    class CIterator
    {
    public:
        using iterator_category = std::bidirectional_iterator_tag;
        using value_type = T;
        using difference_type = std::ptrdiff_t;
        using pointer = TElement*;
        using reference = TElement&;

        CIterator() = default;
        explicit CIterator(SLink* pLink) : m_pLink(pLink) {}

        TElement& operator*() const { return static_cast<SNode*>(m_pLink)->m_element; }
        TElement* operator->() const { return &**this; }
        CIterator& operator++()
        {
            m_pLink = m_pLink->m_pNext;
            return *this;
        }
        CIterator operator++(int)
        {
            CIterator old = *this;
            ++*this;
            return old;
        }
        CIterator& operator--()
        {
            m_pLink = m_pLink->m_pPrevious;
            return *this;
        } // Not from the end.
        CIterator operator--(int)
        {
            CIterator old = *this;
            --*this;
            return old;
        }
        bool operator==(const CIterator&) const = default;

        // False behind the last element.
        explicit operator bool() const { return m_pLink != nullptr; }

    private:
        friend class CList;
        SLink* m_pLink = nullptr;
    };

public:
    // The handle of an element, good until the element is erased; false stands for none.
    using SPtr = CIterator<T>;

    CList() : CList(nullptr) {}
    explicit CList(IAllocator* pAllocator) : CListBase(sizeof(SNode), pAllocator) {} // Null: the heap.
    CList(std::initializer_list<T> elements) : CList()
    {
        for (const T& rElement : elements)
        {
            Append(rElement);
        }
    }
    CList(const CList& rFrom) : CList(rFrom.m_nodes.GetParent()) { Insert(0, rFrom); }
    CList(CList&& rFrom) noexcept : CListBase(std::move(rFrom)) {}
    ~CList() { EraseAll(); }

    // A locked list takes only what fits.
    CList& operator=(const CList& rFrom)
    {
        this->Assign(rFrom);
        return *this;
    }
    CList& operator=(CList&& rFrom) noexcept;

    // The address of an element; null past the end.
    T* operator[](unsigned uIndex) { return ElementOf(MoveCursor(uIndex)); }
    const T* operator[](unsigned uIndex) const { return ElementOf(LinkAt(uIndex)); }
    SPtr Find(unsigned uIndex) { return SPtr(MoveCursor(uIndex)); }
    using CSequence<CList<T>, T>::Find;

    SPtr begin() { return SPtr(m_pFirst); }
    SPtr end() { return SPtr(); }
    CIterator<const T> begin() const { return CIterator<const T>(m_pFirst); }
    CIterator<const T> end() const { return CIterator<const T>(); }

    JxResult Append(const T& rElement) { return Build(rElement); }
    JxResult Append(T&& rElement) { return Build(std::move(rElement)); }

    // Inserts an element uCount times; a null source gives value-initialised ones.
    JxResult Insert(unsigned uIndex, unsigned uCount, const T* pSource);
    JxResult Insert(unsigned uIndex, const CList& rOther);

    // Links an uninitialised element, which the caller constructs at once. Null when refused.
    T* Allocate(unsigned uIndex);

    // Runs are cut at the end.
    void Erase(unsigned uIndex, unsigned uCount = 1);
    void Erase(SPtr element);
    void EraseAll() { Erase(0, GetSize()); }

    void MoveToFirst(SPtr element) { Move(element, m_pFirst); }
    void MoveToLast(SPtr element) { Move(element, nullptr); }

    // Moves all elements of the other list in before uIndex.
    JxResult Merge(unsigned uIndex, CList& rOther)
    {
        return this == &rOther ? resFE_INVALID_ARGUMENT : MoveRun(uIndex, rOther, 0);
    }
    // Moves the elements from uIndex on to the front of the other list.
    JxResult Split(unsigned uIndex, CList& rOther)
    {
        return this == &rOther || uIndex >= GetSize() ? resFE_INVALID_ARGUMENT : rOther.MoveRun(0, *this, uIndex);
    }

    // Equal elements keep their order; no element is copied.
    template <typename TCompare = SNaturalOrder>
    void Sort(const TCompare& compare = {})
    {
        if (GetSize() > 1)
        {
            SLink* pRest = m_pFirst;
            Relink(SortRun(pRest, GetSize(), compare));
        }
    }

    // The first element of a sorted list that is not less than the key; the size when there is none.
    template <typename TKey, typename TCompare>
    unsigned LowerBound(const TKey& rKey, const TCompare& compare) const
    {
        unsigned uIndex = 0;
        for (auto it = begin(); it && compare(*it, rKey) < 0; ++it)
        {
            ++uIndex;
        }
        return uIndex;
    }

    bool operator==(const CList& rOther) const { return std::equal(begin(), end(), rOther.begin(), rOther.end()); }

private:
    static T* ElementOf(SLink* pLink) { return pLink == nullptr ? nullptr : &static_cast<SNode*>(pLink)->m_element; }

    template <typename TSource>
    JxResult Build(TSource&& source)
    {
        void* const pNode = TakeNode();
        if (pNode == nullptr)
        {
            return GetRefusal();
        }
        Link(new (pNode) SNode{{}, T(std::forward<TSource>(source))}, nullptr);
        return resS_OK;
    }

    void Move(SPtr element, SLink* pBefore)
    {
        if (element && element.m_pLink != pBefore)
        {
            Unlink(element.m_pLink);
            Link(element.m_pLink, pBefore);
            m_pCursor = nullptr;
        }
    }

    JxResult MoveRun(unsigned uIndex, CList& rOther, unsigned uFrom);

    // Sorts the first uCount nodes of a chain into one of their own and leaves the rest.
    template <typename TCompare>
    static SLink* SortRun(SLink*& rpRest, unsigned uCount, const TCompare& compare);
};

template <typename T>
CList<T>& CList<T>::operator=(CList&& rFrom) noexcept
{
    if (this != &rFrom)
    {
        CList old(std::move(*this));
        SwapLinks(rFrom);
    }
    return *this;
}

template <typename T>
JxResult CList<T>::Insert(unsigned uIndex, unsigned uCount, const T* pSource)
{
    if (uIndex > GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = Reserve(uint64_t{GetSize()} + uCount);
    if (JxSucceeded(res))
    {
        for (; uCount > 0; --uCount)
        {
            T* const pElement = Allocate(uIndex++);
            pSource != nullptr ? new (pElement) T(*pSource) : new (pElement) T();
        }
    }
    return res;
}

template <typename T>
JxResult CList<T>::Insert(unsigned uIndex, const CList& rOther)
{
    if (uIndex > GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    if (this == &rOther)
    {
        CList copy(rOther);
        return Merge(uIndex, copy);
    }
    const JxResult res = Reserve(uint64_t{GetSize()} + rOther.GetSize());
    if (JxSucceeded(res))
    {
        for (const T& rElement : rOther)
        {
            new (Allocate(uIndex++)) T(rElement);
        }
    }
    return res;
}

template <typename T>
T* CList<T>::Allocate(unsigned uIndex)
{
    if (uIndex > GetSize())
    {
        return nullptr;
    }
    SLink* const pBefore = MoveCursor(uIndex);
    SNode* const pNode = static_cast<SNode*>(TakeNode());
    if (pNode == nullptr)
    {
        return nullptr;
    }
    Link(pNode, pBefore);
    m_pCursor = pNode;
    m_uCursorIndex = uIndex;
    return &pNode->m_element;
}

template <typename T>
void CList<T>::Erase(unsigned uIndex, unsigned uCount)
{
    SLink* pLink = MoveCursor(uIndex);
    for (; pLink != nullptr && uCount > 0; --uCount)
    {
        SLink* const pNext = pLink->m_pNext;
        Unlink(pLink);
        ElementOf(pLink)->~T();
        ReturnNode(pLink);
        pLink = pNext;
    }
    m_pCursor = pLink;
}

template <typename T>
void CList<T>::Erase(SPtr element)
{
    if (element)
    {
        m_pCursor = nullptr;
        Unlink(element.m_pLink);
        element->~T();
        ReturnNode(element.m_pLink);
    }
}

template <typename T>
JxResult CList<T>::MoveRun(unsigned uIndex, CList& rOther, unsigned uFrom)
{
    if (uIndex > GetSize())
    {
        return resFE_INVALID_ARGUMENT;
    }
    const JxResult res = Reserve(uint64_t{GetSize()} + rOther.GetSize() - uFrom);
    if (JxFailed(res))
    {
        return res;
    }
    if (m_nodes.GetParent() == rOther.m_nodes.GetParent())
    {
        Splice(uIndex, rOther, uFrom);
        return res;
    }
    while (uFrom < rOther.GetSize())
    {
        new (Allocate(uIndex++)) T(std::move(*rOther[uFrom]));
        rOther.Erase(uFrom);
    }
    return res;
}

template <typename T>
template <typename TCompare>
auto CList<T>::SortRun(SLink*& rpRest, unsigned uCount, const TCompare& compare) -> SLink*
{
    if (uCount == 1)
    {
        SLink* const pOnly = rpRest;
        rpRest = pOnly->m_pNext;
        pOnly->m_pNext = nullptr;
        return pOnly;
    }
    SLink* pLeft = SortRun(rpRest, uCount / 2, compare);
    SLink* pRight = SortRun(rpRest, uCount - uCount / 2, compare);
    SLink* pFirst = nullptr;
    SLink** ppEnd = &pFirst;
    while (pLeft != nullptr && pRight != nullptr)
    {
        SLink*& rpNext = compare(*ElementOf(pRight), *ElementOf(pLeft)) < 0 ? pRight : pLeft;
        *ppEnd = rpNext;
        ppEnd = &rpNext->m_pNext;
        rpNext = rpNext->m_pNext;
    }
    *ppEnd = pLeft != nullptr ? pLeft : pRight;
    return pFirst;
}

} // namespace JxTech
