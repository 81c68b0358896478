#include "Cap/CAATreeBase.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

// It stands from the first static constructor on: trees are used before any module is initialised.
constinit CAATreeBase::SNode CAATreeBase::ms_nullNode = {&ms_nullNode, &ms_nullNode, &ms_nullNode, 0, 0};

void CAATreeBase::SwapTree(CAATreeBase& rOther) noexcept
{
    SwapNodes(rOther);
    std::swap(m_pRoot, rOther.m_pRoot);
}

void CAATreeBase::SetParent(SNode* pNode, SNode* pParent)
{
    if (pNode != Null())
    {
        pNode->m_pParent = pParent;
    }
}

void CAATreeBase::Replace(SNode* pOld, SNode* pNew)
{
    SNode* const pParent = pOld->m_pParent;
    SNode*& rpLink = pParent == Null() ? m_pRoot : pParent->m_pLeft == pOld ? pParent->m_pLeft : pParent->m_pRight;
    rpLink = pNew;
    SetParent(pNew, pParent);
}

// A left child on the node's own level becomes its parent.
CAATreeBase::SNode* CAATreeBase::Skew(SNode* pNode)
{
    SNode* const pLeft = pNode->m_pLeft;
    if (pLeft->m_uLevel != pNode->m_uLevel || pNode == Null())
    {
        return pNode;
    }
    Replace(pNode, pLeft);
    pNode->m_pLeft = pLeft->m_pRight;
    SetParent(pNode->m_pLeft, pNode);
    pLeft->m_pRight = pNode;
    pNode->m_pParent = pLeft;
    Count(pNode);
    Count(pLeft);
    return pLeft;
}

// The middle one of three nodes on one level rises above the others.
CAATreeBase::SNode* CAATreeBase::Split(SNode* pNode)
{
    SNode* const pRight = pNode->m_pRight;
    if (pRight->m_pRight->m_uLevel != pNode->m_uLevel || pNode == Null())
    {
        return pNode;
    }
    Replace(pNode, pRight);
    pNode->m_pRight = pRight->m_pLeft;
    SetParent(pNode->m_pRight, pNode);
    pRight->m_pLeft = pNode;
    pNode->m_pParent = pRight;
    ++pRight->m_uLevel;
    Count(pNode);
    Count(pRight);
    return pRight;
}

bool CAATreeBase::IsTooHigh(const SNode* pNode)
{
    return std::min(pNode->m_pLeft->m_uLevel, pNode->m_pRight->m_uLevel) + 1 < pNode->m_uLevel;
}

CAATreeBase::SNode* CAATreeBase::Lower(SNode* pNode)
{
    --pNode->m_uLevel;
    if (pNode->m_pRight->m_uLevel > pNode->m_uLevel)
    {
        pNode->m_pRight->m_uLevel = pNode->m_uLevel;
    }
    pNode = Skew(pNode);
    Skew(Skew(pNode->m_pRight)->m_pRight);
    pNode = Split(pNode);
    Split(pNode->m_pRight);
    return pNode;
}

void CAATreeBase::Link(SNode* pNode, SPlace place)
{
    *pNode = {Null(), Null(), place.m_pParent, 1, 1};
    SNode*& rpLink = place.m_pParent == Null() ? m_pRoot
                     : place.m_bLeft           ? place.m_pParent->m_pLeft
                                               : place.m_pParent->m_pRight;
    rpLink = pNode;

    // Only a node on the level of its parent can upset the balance above it.
    SNode* pAbove = place.m_pParent;
    while (pAbove->m_uLevel == pNode->m_uLevel)
    {
        Count(pAbove);
        pNode = Split(Skew(pAbove));
        pAbove = pNode->m_pParent;
    }
    for (; pAbove != Null(); pAbove = pAbove->m_pParent)
    {
        ++pAbove->m_uCount;
    }
}

void CAATreeBase::Unlink(SNode* pNode)
{
    // The lowest node that loses one below it.
    SNode* pAbove;
    if (pNode->m_pRight == Null())
    {
        // Then it has no left child either.
        pAbove = pNode->m_pParent;
        Replace(pNode, Null());
    }
    else
    {
        SNode* const pNext = First(pNode->m_pRight);
        pAbove = pNext->m_pParent == pNode ? pNext : pNext->m_pParent;
        Replace(pNext, pNext->m_pRight);
        *pNext = *pNode;
        Replace(pNode, pNext);
        SetParent(pNext->m_pLeft, pNext);
        SetParent(pNext->m_pRight, pNext);
    }

    while (IsTooHigh(pAbove))
    {
        --pAbove->m_uCount;
        pAbove = Lower(pAbove)->m_pParent;
    }
    for (; pAbove != Null(); pAbove = pAbove->m_pParent)
    {
        --pAbove->m_uCount;
    }
}

CAATreeBase::SNode* CAATreeBase::First(SNode* pSubtree)
{
    while (pSubtree->m_pLeft != Null())
    {
        pSubtree = pSubtree->m_pLeft;
    }
    return pSubtree;
}

CAATreeBase::SNode* CAATreeBase::Next(SNode* pNode)
{
    if (pNode->m_pRight != Null())
    {
        return First(pNode->m_pRight);
    }
    SNode* pParent = pNode->m_pParent;
    while (pParent != Null() && pParent->m_pRight == pNode)
    {
        pNode = std::exchange(pParent, pParent->m_pParent);
    }
    return pParent;
}

CAATreeBase::SNode* CAATreeBase::NodeAt(unsigned uIndex) const
{
    SNode* pNode = m_pRoot;
    while (uIndex != pNode->m_pLeft->m_uCount)
    {
        if (uIndex < pNode->m_pLeft->m_uCount)
        {
            pNode = pNode->m_pLeft;
        }
        else
        {
            uIndex -= pNode->m_pLeft->m_uCount + 1;
            pNode = pNode->m_pRight;
        }
    }
    return pNode;
}

} // namespace JxTech
