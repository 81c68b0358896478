#pragma once

#include "Cap/CVector.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

namespace JxTech
{

// Gives an object back to the memory that it came from.
struct SXmlFree
{
    IAllocator* m_pAllocator = nullptr; // Null: the heap.

    template <typename T>
    void operator()(T* p) const
    {
        std::destroy_at(p);
        void* const pArea = const_cast<std::remove_const_t<T>*>(p);
        m_pAllocator == nullptr ? ::operator delete(pArea) : m_pAllocator->Free(pArea, 1);
    }
};

// An object in the memory of an XML document.
template <typename T>
using CXmlPtr = std::unique_ptr<T, SXmlFree>;
using CXmlText = CXmlPtr<const char>;

inline void* XmlAllocate(IAllocator* pAllocator, size_t uSize)
{
    // An allocator may keep a pointer in a block while it is on its way.
    return pAllocator == nullptr ? ::operator new(uSize, std::nothrow)
                                 : pAllocator->Allocate(1, std::max(uSize, sizeof(void*)), nullptr);
}

// Null when there is no memory.
template <typename T, typename... TArguments>
CXmlPtr<T> XmlNew(IAllocator* pAllocator, TArguments&&... arguments)
{
    void* const pArea = XmlAllocate(pAllocator, sizeof(T));
    return {pArea == nullptr ? nullptr : new (pArea) T{std::forward<TArguments>(arguments)...}, SXmlFree{pAllocator}};
}

inline CXmlText XmlDuplicate(IAllocator* pAllocator, const char* pszText)
{
    const size_t uSize = std::strlen(pszText) + 1;
    void* const pArea = XmlAllocate(pAllocator, uSize);
    return {pArea == nullptr ? nullptr : static_cast<const char*>(std::memcpy(pArea, pszText, uSize)),
            SXmlFree{pAllocator}};
}

// Holds a text that belongs to somebody else and outlives the holder.
inline CXmlText XmlShare(const char* pszText)
{
    static constinit class : public IAllocator
    {
        void* Allocate(size_t, size_t, void**) override { return nullptr; }
        void Free(void*, size_t) override {}
    } s_nobody;
    return {pszText, SXmlFree{&s_nobody}};
}

// Appends with room for more to come: a long list of attributes is not moved for each one.
template <typename T>
JxResult AppendRoomy(CVector<T>& rvec, T element)
{
    if (rvec.GetSize() == rvec.GetCapacity())
    {
        rvec.ReserveCapacity(rvec.GetSize() * 2 + 1);
    }
    return rvec.Append(std::move(element));
}

} // namespace JxTech
