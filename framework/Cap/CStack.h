/*
 * Keeps a stack at the end of an indexed container C: Push appends, and Top and Pop work on the
 * element at size - 1.
 */
#pragma once

#include "Cap/CVector.h"

namespace JxTech
{

// Last in, first out.
template <typename T, typename C = CVector<T>>
class CStack
{
public:
    JxResult Push(const T& rElement) { return m_elements.Append(rElement); }
    JxResult Push(T&& rElement) { return m_elements.Append(std::move(rElement)); }
    T* Top() { return IsEmpty() ? nullptr : m_elements[GetSize() - 1]; } // Null when empty.
    // Unlike Top, this does not test for empty: the index then wraps to 4294967295, so a container
    // given as C must ignore an Erase past its end.
    void Pop() { m_elements.Erase(GetSize() - 1); }                      // Nothing when empty.

    unsigned GetSize() const { return m_elements.GetSize(); }
    bool IsEmpty() const { return m_elements.IsEmpty(); }
    void EraseAll() { m_elements.EraseAll(); }

    unsigned GetCapacity() const { return m_elements.GetCapacity(); }
    JxResult ReserveCapacity(unsigned uCapacity) { return m_elements.ReserveCapacity(uCapacity); }
    void LockCapacity() { m_elements.LockCapacity(); }
    void UnlockCapacity() { m_elements.UnlockCapacity(); }

private:
    C m_elements;
};

} // namespace JxTech
