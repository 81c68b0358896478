#pragma once

#include "Cap/CNodeStock.h"

namespace JxTech
{

// The balanced tree behind CAATree: all that does not need to know the type of its elements.
//
// Balance follows Andersson: a left child lies one level below its parent, a right child at most so, and
// never two right children in a row on one level. No look-up writes to the tree.
class CAATreeBase : public CNodeStock
{
public:
    unsigned GetSize() const { return m_pRoot->m_uCount; }
    bool IsEmpty() const { return GetSize() == 0; }

protected:
    struct SNode
    {
        SNode* m_pLeft;
        SNode* m_pRight;
        SNode* m_pParent;
        uint32_t m_uLevel;
        uint32_t m_uCount; // Of the nodes from here down.
    };

    // A free link: the side of the parent on which the search for a key ended.
    struct SPlace
    {
        SNode* m_pParent;
        bool m_bLeft;
    };

    using CNodeStock::CNodeStock;
    CAATreeBase(CAATreeBase&& rFrom) noexcept : CNodeStock(rFrom.m_nodes.GetBlockSize(), rFrom.m_nodes.GetParent())
    {
        SwapTree(rFrom);
    }

    void SwapTree(CAATreeBase& rOther) noexcept;

    void Link(SNode* pNode, SPlace place);
    void Unlink(SNode* pNode);

    static SNode* First(SNode* pSubtree); // The smallest; null node for the null node.
    static SNode* Next(SNode* pNode);     // The null node behind the last.
    SNode* NodeAt(unsigned uIndex) const; // uIndex < GetSize()

    // Stands for every missing child, parent and root of all trees: never written to.
    static constinit SNode ms_nullNode;
    static SNode* Null() { return &ms_nullNode; }

    SNode* m_pRoot = Null();

private:
    static void Count(SNode* pNode) { pNode->m_uCount = pNode->m_pLeft->m_uCount + 1 + pNode->m_pRight->m_uCount; }
    static void SetParent(SNode* pNode, SNode* pParent);
    void Replace(SNode* pOld, SNode* pNew);

    // Each answers the node that now stands in the place of the given one.
    SNode* Skew(SNode* pNode);
    SNode* Split(SNode* pNode);
    SNode* Lower(SNode* pNode);
    static bool IsTooHigh(const SNode* pNode);
};

} // namespace JxTech
