#pragma once

#include "Basic/JxAssert.h"
#include "Cap/CAATreeBase.h"
#include "Cap/Ordering.h"

#include <iterator>
#include <new>

namespace JxTech
{

// Elements that are kept sorted, no two of them equal, in nodes of their own, which stay where they are
// until they are erased.
//
// An element is found by its key: itself, or its member `first` when K is another type than T. Keys that
// are texts are looked up by any kind of text. Threads may read one tree at the same time.
template <typename T, typename K = T>
class CAATree : public CAATreeBase
{
    struct SElementNode : SNode
    {
        T m_element;
    };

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
        explicit CIterator(SNode* pNode) : m_pNode(pNode) {}

        TElement& operator*() const { return static_cast<SElementNode*>(m_pNode)->m_element; }
        TElement* operator->() const { return &**this; }
        CIterator& operator++()
        {
            m_pNode = Next(m_pNode);
            return *this;
        }
        CIterator operator++(int)
        {
            CIterator old = *this;
            ++*this;
            return old;
        }
        bool operator==(const CIterator&) const = default;

    private:
        SNode* m_pNode = nullptr;
    };

public:
    using TKey = std::conditional_t<TextClass<K>, CTextKey, const K&>;
    // What a comparison that is set at run time compares.
    using TOrdered = std::conditional_t<TextClass<K>, std::string_view, K>;

    CAATree() : CAATree(SCompare<TOrdered>()) {}
    explicit CAATree(SCompare<TOrdered> compare, IAllocator* pAllocator = nullptr)
        : CAATreeBase(sizeof(SElementNode), pAllocator), m_compare(compare)
    {
    }
    CAATree(const CAATree& rFrom) : CAATree(rFrom.m_compare, rFrom.m_nodes.GetParent()) { *this = rFrom; }
    CAATree(CAATree&& rFrom) noexcept : CAATreeBase(std::move(rFrom)), m_compare(rFrom.m_compare) {}
    ~CAATree() { EraseAll(); }

    // Takes the elements, sorted by the own comparison. A locked tree takes only what fits.
    CAATree& operator=(const CAATree& rFrom);
    // Takes the comparison too.
    CAATree& operator=(CAATree&& rFrom) noexcept;

    // Refused while the tree holds elements.
    JxResult SetCompare(SCompare<TOrdered> compare);

    // Null when there is none.
    T* FindNode(TKey key) { return ElementOf(FindEqual(key)); }
    const T* FindNode(TKey key) const { return ElementOf(FindEqual(key)); }

    // By place in the order; past the end is an assertion, and null.
    T* FindNodeByIndex(unsigned uIndex) { return JX_ASSERT(uIndex < GetSize()) ? ElementOf(NodeAt(uIndex)) : nullptr; }
    const T* FindNodeByIndex(unsigned uIndex) const { return const_cast<CAATree*>(this)->FindNodeByIndex(uIndex); }

    CIterator<T> begin() { return CIterator<T>(First(m_pRoot)); }
    CIterator<T> end() { return CIterator<T>(Null()); }
    CIterator<const T> begin() const { return CIterator<const T>(First(m_pRoot)); }
    CIterator<const T> end() const { return CIterator<const T>(Null()); }

    // resFE_DUPLICATE when an equal element is there.
    JxResult Insert(const T& rElement)
    {
        return Build(KeyOf(rElement), [&](void* p) { new (p) T(rElement); });
    }
    JxResult Insert(T&& rElement)
    {
        return Build(KeyOf(rElement), [&](void* p) { new (p) T(std::move(rElement)); });
    }
    // Links an uninitialised element; the caller constructs there at once one that equals the key.
    JxResult AllocateSorted(TKey key, T** ppAllocatedZone);

    // An uninitialised element outside the order, which the caller constructs and then inserts, or destroys
    // and frees. Null when refused.
    T* Allocate();
    // When refused, the element stays the caller's.
    JxResult InsertAllocated(T* pElement);
    void FreeAllocated(T* pElement);

    // Answers whether there was one.
    bool EraseElement(TKey key) { return EraseNode(FindEqual(key)); }
    void Erase(unsigned uIndex) { EraseNode(uIndex < GetSize() ? NodeAt(uIndex) : Null()); }
    void EraseAll() { FreeTree(std::exchange(m_pRoot, Null())); }

protected:
    // Has the element built in a new node, unless its key is there already.
    template <typename TBuild>
    JxResult Build(TKey key, const TBuild& build)
    {
        SPlace place;
        if (FindPlace(key, place) != Null())
        {
            return resFE_DUPLICATE;
        }
        SElementNode* const pNode = static_cast<SElementNode*>(TakeNode());
        if (pNode == nullptr)
        {
            return GetRefusal();
        }
        build(&pNode->m_element);
        Link(pNode, place);
        return resS_OK;
    }

private:
    static const K& KeyOf(const T& rElement)
    {
        if constexpr (std::is_same_v<T, K>)
        {
            return rElement;
        }
        else
        {
            return rElement.first;
        }
    }
    static T* ElementOf(SNode* pNode)
    {
        return pNode == Null() ? nullptr : &static_cast<SElementNode*>(pNode)->m_element;
    }
    static SElementNode* NodeOf(T* pElement)
    {
        // The element stands behind the links, at the first place that is aligned for it.
        constexpr size_t uOFFSET = (sizeof(SNode) + alignof(T) - 1) / alignof(T) * alignof(T);
        return reinterpret_cast<SElementNode*>(reinterpret_cast<char*>(pElement) - uOFFSET);
    }

    SNode* FindEqual(const TKey& key) const
    {
        SPlace place;
        return FindPlace(key, place);
    }

    // The equal node, or the null node and the place where one belongs.
    SNode* FindPlace(const TKey& key, SPlace& rPlace) const
    {
        rPlace = {Null(), false};
        SNode* pNode = m_pRoot;
        while (pNode != Null())
        {
            const int nOrder = m_compare(KeyOf(*ElementOf(pNode)), key);
            if (nOrder == 0)
            {
                break;
            }
            rPlace = {pNode, nOrder > 0};
            pNode = nOrder > 0 ? pNode->m_pLeft : pNode->m_pRight;
        }
        return pNode;
    }

    bool EraseNode(SNode* pNode)
    {
        if (pNode == Null())
        {
            return false;
        }
        Unlink(pNode);
        ElementOf(pNode)->~T();
        ReturnNode(pNode);
        return true;
    }

    void FreeTree(SNode* pNode)
    {
        if (pNode != Null())
        {
            FreeTree(pNode->m_pLeft);
            FreeTree(pNode->m_pRight);
            ElementOf(pNode)->~T();
            ReturnNode(pNode);
        }
    }

    SCompare<TOrdered> m_compare;
};

template <typename T, typename K>
CAATree<T, K>& CAATree<T, K>::operator=(const CAATree& rFrom)
{
    // Nodes that the caller has allocated stay allocated.
    const unsigned uNotInserted = m_uTaken - GetSize();
    if (this != &rFrom && JX_ASSERT(!IsCapacityLocked() || rFrom.GetSize() <= GetCapacity() - uNotInserted) &&
        JxSucceeded(Reserve(uint64_t{rFrom.GetSize()} + uNotInserted)))
    {
        EraseAll();
        for (const T& rElement : rFrom)
        {
            Insert(rElement);
        }
    }
    return *this;
}

template <typename T, typename K>
CAATree<T, K>& CAATree<T, K>::operator=(CAATree&& rFrom) noexcept
{
    if (this != &rFrom)
    {
        CAATree old(std::move(*this));
        SwapTree(rFrom);
        m_compare = rFrom.m_compare;
    }
    return *this;
}

template <typename T, typename K>
JxResult CAATree<T, K>::SetCompare(SCompare<TOrdered> compare)
{
    if (!IsEmpty())
    {
        return resFE_INVALID_STATE;
    }
    m_compare = compare;
    return resS_OK;
}

template <typename T, typename K>
JxResult CAATree<T, K>::AllocateSorted(TKey key, T** ppAllocatedZone)
{
    if (!JX_ASSERT(ppAllocatedZone != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    return Build(key, [&](void* p) { *ppAllocatedZone = static_cast<T*>(p); });
}

template <typename T, typename K>
T* CAATree<T, K>::Allocate()
{
    void* const pNode = TakeNode();
    return pNode == nullptr ? nullptr : &static_cast<SElementNode*>(pNode)->m_element;
}

template <typename T, typename K>
JxResult CAATree<T, K>::InsertAllocated(T* pElement)
{
    if (!JX_ASSERT(pElement != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    SPlace place;
    if (FindPlace(KeyOf(*pElement), place) != Null())
    {
        return resFE_DUPLICATE;
    }
    Link(NodeOf(pElement), place);
    return resS_OK;
}

template <typename T, typename K>
void CAATree<T, K>::FreeAllocated(T* pElement)
{
    if (JX_ASSERT(pElement != nullptr))
    {
        ReturnNode(NodeOf(pElement));
    }
}

} // namespace JxTech
