#pragma once

#include "Cap/CList.h"

namespace JxTech
{

// First in, first out. The heap is left alone once the queue has been as long as it gets.
template <typename T, typename C = CList<T>>
class CQueue
{
public:
    JxResult Push(const T& rElement) { return m_elements.Append(rElement); }
    JxResult Push(T&& rElement) { return m_elements.Append(std::move(rElement)); }
    T* Front() { return m_elements[0]; } // Null when empty.
    void Pop() { m_elements.Erase(0); }  // Nothing when empty.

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
