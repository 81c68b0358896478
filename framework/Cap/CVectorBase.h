#pragma once

#include "Basic/Result.h"
#include "Cap/IAllocator.h"

#include <cstdint>

namespace JxTech
{

// The area behind a CVector: all that does not need to know the type of its elements.
class CVectorBase
{
public:
    unsigned GetSize() const { return m_uSize; }
    unsigned GetCapacity() const { return m_uCapacity; }
    bool IsEmpty() const { return m_uSize == 0; }

    // While locked (calls are counted) the area stays where it is: what does not fit is refused.
    void LockCapacity() { ++m_uLockCapacity; }
    void UnlockCapacity();
    bool IsCapacityLocked() const { return m_uLockCapacity != 0; }

protected:
    struct SElementType
    {
        size_t m_uSize;
        // Moves elements to a place that may overlap theirs; null when moving their bytes is enough.
        void (*m_pfnRelocate)(void* pTo, void* pFrom, unsigned uCount);
    };

    explicit CVectorBase(IAllocator* pAllocator) noexcept : m_pAllocator(pAllocator) {}
    CVectorBase(CVectorBase&& rFrom) noexcept { TakeArea(rFrom); }
    CVectorBase(const CVectorBase&) = delete;
    ~CVectorBase() = default;

    void TakeArea(CVectorBase& rFrom) noexcept; // The own one is already free.
    void FreeArea(const SElementType& rType) noexcept;

    JxResult Reserve(const SElementType& rType, uint64_t uCapacity);
    JxResult MakeRoom(const SElementType& rType, unsigned uMore);
    JxResult Reduce(const SElementType& rType, unsigned uCapacity);

    // Makes room for elements that the caller constructs; counts them at once.
    JxResult OpenGap(const SElementType& rType, unsigned uIndex, unsigned uCount);
    // Takes out a run that the caller has destroyed.
    void CloseGap(const SElementType& rType, unsigned uIndex, unsigned uCount);
    // Moves the other vector's elements from uFrom on in before uIndex.
    JxResult MoveRun(const SElementType& rType, unsigned uIndex, CVectorBase& rOther, unsigned uFrom);

    void* m_pElements = nullptr;
    unsigned m_uSize = 0;
    unsigned m_uCapacity = 0;
    unsigned m_uLockCapacity = 0;
    IAllocator* m_pAllocator = nullptr;

private:
    JxResult SetCapacity(const SElementType& rType, unsigned uCapacity);
    static void Relocate(const SElementType& rType, void* pTo, void* pFrom, unsigned uCount);
    void* At(const SElementType& rType, unsigned uIndex)
    {
        return static_cast<char*>(m_pElements) + uIndex * rType.m_uSize;
    }
};

} // namespace JxTech
