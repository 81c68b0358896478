#pragma once

#include "Cap/CNodeStock.h"

namespace JxTech
{

// The links of a CList: all that does not need to know the type of its elements.
class CListBase : public CNodeStock
{
public:
    unsigned GetSize() const { return m_uTaken; }
    bool IsEmpty() const { return m_uTaken == 0; }

    // Exchanges two places; the elements stay where they are in memory.
    void Swap(unsigned uFirst, unsigned uSecond);

protected:
    struct SLink
    {
        SLink* m_pPrevious;
        SLink* m_pNext;
    };

    using CNodeStock::CNodeStock;
    CListBase(CListBase&& rFrom) noexcept : CNodeStock(rFrom.m_nodes.GetBlockSize(), rFrom.m_nodes.GetParent())
    {
        SwapLinks(rFrom);
    }

    void SwapLinks(CListBase& rOther) noexcept;

    SLink* LinkAt(unsigned uIndex) const; // Walks from the nearer end.
    SLink* MoveCursor(unsigned uIndex);   // Walks from the nearest of the ends and the last place asked for.

    // Null as the place is the end.
    void Link(SLink* pLink, SLink* pBefore);
    void Unlink(SLink* pLink);
    void Relink(SLink* pFirst); // Makes the chain from pFirst on the list, whatever its back links say.

    // Takes over the nodes of another list from uFrom on. The lists have the same allocator, and this one
    // free nodes to give in return.
    void Splice(unsigned uIndex, CListBase& rOther, unsigned uFrom);

    SLink* m_pFirst = nullptr;
    SLink* m_pLast = nullptr;
    SLink* m_pCursor = nullptr; // Null: none.
    unsigned m_uCursorIndex = 0;
};

} // namespace JxTech
