#pragma once

#include "Basic/JxAssert.h"
#include "Cap/CBlockAllocator.h"
#include "Kernel/CMutex.h"

#include <new>
#include <optional>

namespace JxTech
{

// Objects of one type that are made and given back all the time, from any thread, without the heap once
// the pool has grown to what is needed.
template <typename T>
class CPool
{
public:
    static constexpr unsigned uUNLOCKED = 0;

    // A second call while the pool stands changes nothing. With a locked capacity the pool never grows.
    static void Initialize(unsigned uCapacity, unsigned uLockCapacity = uUNLOCKED)
    {
        CMutexLock lock(ms_mutex);
        if (!ms_allocator)
        {
            ms_allocator.emplace(sizeof(T), nullptr);
            ms_uAllocatedCount = 0;
            ms_uCapacity = uCapacity;
            ms_uLockCapacity = uLockCapacity;
            ms_allocator->Reserve(uCapacity);
        }
    }

    static void Uninitialize()
    {
        CMutexLock lock(ms_mutex);
        JX_ASSERT(ms_uAllocatedCount == 0);
        ms_allocator.reset();
    }

    // Null when there is no memory, or when the capacity is locked and used up.
    static T* New()
    {
        void* pBlock = Allocate();
        return pBlock == nullptr ? nullptr : new (pBlock) T;
    }

    static void Delete(T* pObject)
    {
        if (pObject != nullptr)
        {
            pObject->~T();
            Deallocate(pObject);
        }
    }

    // Raw storage for one T.
    static void* Allocate()
    {
        CMutexLock lock(ms_mutex);
        if (!JX_ASSERT(ms_allocator.has_value()))
        {
            return nullptr;
        }
        if (ms_uAllocatedCount >= ms_uCapacity && ms_uLockCapacity != uUNLOCKED)
        {
            return nullptr;
        }
        void* pBlock = ms_allocator->Allocate();
        if (pBlock == nullptr && ms_allocator->Reserve(1))
        {
            pBlock = ms_allocator->Allocate();
        }
        if (pBlock != nullptr && ++ms_uAllocatedCount > ms_uCapacity)
        {
            ms_uCapacity = ms_uAllocatedCount;
        }
        return pBlock;
    }

    static void Deallocate(void* pBlock)
    {
        CMutexLock lock(ms_mutex);
        if (JX_ASSERT(ms_allocator.has_value()) && JX_ASSERT(ms_uAllocatedCount != 0))
        {
            ms_allocator->Free(pBlock);
            --ms_uAllocatedCount;
        }
    }

private:
    static inline CMutex ms_mutex;
    static inline std::optional<CBlockAllocator> ms_allocator;
    static inline unsigned ms_uAllocatedCount = 0;
    static inline unsigned ms_uCapacity = 0;
    static inline unsigned ms_uLockCapacity = uUNLOCKED;
};

} // namespace JxTech
