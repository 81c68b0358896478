/*
 * Keeps the chain of links of a doubly linked list and finds links by index. Swap and Splice look
 * up links with MoveCursor, then rewire them with Unlink and Link. Those two leave the node count
 * and the cursor alone, so their callers put right what has changed. The cursor remembers a link
 * together with its index, which makes lookups of neighbouring places cheap.
 */
#include "Cap/CListBase.h"

#include <algorithm>
#include <utility>

namespace JxTech
{

void CListBase::SwapLinks(CListBase& rOther) noexcept
{
    SwapNodes(rOther);
    std::swap(m_pFirst, rOther.m_pFirst);
    std::swap(m_pLast, rOther.m_pLast);
    std::swap(m_pCursor, rOther.m_pCursor);
    std::swap(m_uCursorIndex, rOther.m_uCursorIndex);
}

CListBase::SLink* CListBase::LinkAt(unsigned uIndex) const
{
    const unsigned uSize = GetSize();
    if (uIndex >= uSize)
    {
        return nullptr;
    }
    SLink* pLink;
    if (uIndex <= uSize / 2)
    {
        pLink = m_pFirst;
        for (unsigned u = 0; u < uIndex; ++u)
        {
            pLink = pLink->m_pNext;
        }
    }
    else
    {
        pLink = m_pLast;
        for (unsigned u = uSize - 1; u > uIndex; --u)
        {
            pLink = pLink->m_pPrevious;
        }
    }
    return pLink;
}

CListBase::SLink* CListBase::MoveCursor(unsigned uIndex)
{
    const unsigned uSize = GetSize();
    if (uIndex >= uSize)
    {
        return nullptr;
    }
    // Ten links, cursor at 6: index 8 is one step from the end but two from the cursor, so LinkAt
    // fetches it; index 5 is one step back from the cursor.
    const unsigned uToEnds = std::min(uIndex, uSize - 1 - uIndex);
    const unsigned uToCursor = uIndex > m_uCursorIndex ? uIndex - m_uCursorIndex : m_uCursorIndex - uIndex;
    if (m_pCursor == nullptr || uToEnds < uToCursor)
    {
        m_pCursor = LinkAt(uIndex);
        m_uCursorIndex = uIndex;
    }
    for (; m_uCursorIndex < uIndex; ++m_uCursorIndex)
    {
        m_pCursor = m_pCursor->m_pNext;
    }
    for (; m_uCursorIndex > uIndex; --m_uCursorIndex)
    {
        m_pCursor = m_pCursor->m_pPrevious;
    }
    return m_pCursor;
}

void CListBase::Link(SLink* pLink, SLink* pBefore)
{
    pLink->m_pNext = pBefore;
    pLink->m_pPrevious = pBefore != nullptr ? pBefore->m_pPrevious : m_pLast;
    (pLink->m_pPrevious != nullptr ? pLink->m_pPrevious->m_pNext : m_pFirst) = pLink;
    (pBefore != nullptr ? pBefore->m_pPrevious : m_pLast) = pLink;
}

void CListBase::Unlink(SLink* pLink)
{
    (pLink->m_pPrevious != nullptr ? pLink->m_pPrevious->m_pNext : m_pFirst) = pLink->m_pNext;
    (pLink->m_pNext != nullptr ? pLink->m_pNext->m_pPrevious : m_pLast) = pLink->m_pPrevious;
}

void CListBase::Relink(SLink* pFirst)
{
    m_pFirst = pFirst;
    m_pLast = nullptr;
    // The chain may have a new order, in which the cursor's index no longer fits its link.
    // m_uTaken stays as it is, so the chain must hold exactly the nodes in use.
    m_pCursor = nullptr;
    for (SLink* pLink = pFirst; pLink != nullptr; pLink = pLink->m_pNext)
    {
        pLink->m_pPrevious = std::exchange(m_pLast, pLink);
    }
}

void CListBase::Swap(unsigned uFirst, unsigned uSecond)
{
    if (uFirst == uSecond || uFirst >= GetSize() || uSecond >= GetSize())
    {
        return;
    }
    SLink* const pFirst = MoveCursor(std::min(uFirst, uSecond));
    SLink* const pSecond = MoveCursor(std::max(uFirst, uSecond));
    // Taken before pSecond moves. Swapping 1 and 2 in A B C D puts C before B, then B before D: A
    // C B D.
    SLink* const pBehind = pSecond->m_pNext;
    Unlink(pSecond);
    Link(pSecond, pFirst);
    Unlink(pFirst);
    Link(pFirst, pBehind);
    // MoveCursor left the index at the larger place, where pFirst now stands.
    m_pCursor = pFirst;
}

void CListBase::Splice(unsigned uIndex, CListBase& rOther, unsigned uFrom)
{
    // Null when uIndex equals the size, which makes Link append.
    SLink* const pBefore = MoveCursor(uIndex);
    SLink* pLink = rOther.MoveCursor(uFrom);
    m_pCursor = nullptr;
    rOther.m_pCursor = nullptr;
    while (pLink != nullptr)
    {
        SLink* const pNext = pLink->m_pNext;
        rOther.Unlink(pLink);
        Link(pLink, pBefore);
        // A free node goes the other way, so that each list keeps its capacity.
        rOther.ReturnNode(m_nodes.Allocate());
        ++m_uTaken;
        pLink = pNext;
    }
}

} // namespace JxTech
