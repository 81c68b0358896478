#pragma once

#include "Basic/CMutex.h"
#include "Basic/JxAssert.h"
#include "Cap/CBlockAllocator.h"

#include <algorithm>
#include <new>
#include <utility>

namespace JxTech
{

// Objects of one type that go from thread to thread all the time, without the heap once the pool has grown to what is
// needed. It keeps that for good; what comes and goes on one thread is better a CStocked.
//
// Each thread keeps a few free blocks of its own, so that most calls take no lock. Between threads that only
// take and those that only give back, free blocks travel in whole bundles: nobody walks through memory that
// another processor has just written.
template <typename T>
class CPool
{
public:
    static constexpr unsigned uUNLOCKED = 0;

    // A second call while the pool stands changes nothing. With a lock capacity the pool never grows beyond
    // uCapacity.
    static void Initialize(unsigned uCapacity, unsigned uLockCapacity = uUNLOCKED)
    {
        CMutexLock lock(ms_mutex);
        if (ms_pBlockAllocator == nullptr)
        {
            ms_pBlockAllocator = new CBlockAllocator(std::max(sizeof(T), sizeof(SFreeBlock)), nullptr);
            ms_uAllocatedCount = 0;
            ms_uCapacity = uCapacity;
            ms_uLockCapacity = uLockCapacity;
            ms_pBlockAllocator->Reserve(uCapacity);
        }
    }

    // No other thread uses the pool any more.
    static void Uninitialize()
    {
        CMutexLock lock(ms_mutex);
        for (SStock* pStock = ms_pFirstStock; pStock != nullptr; pStock = pStock->m_pNext)
        {
            GiveBack(*pStock);
        }
        while (SFreeBlock* pBundle = ms_pFirstBundle)
        {
            ms_pFirstBundle = pBundle->m_pNextBundle;
            GiveBack(pBundle);
        }
        JX_ASSERT(ms_uAllocatedCount == 0);
        delete ms_pBlockAllocator;
        ms_pBlockAllocator = nullptr;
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
        if (ms_stock.m_pFirst == nullptr && !Refill()) [[unlikely]]
        {
            return nullptr;
        }
        return ms_stock.Pop();
    }

    static void Deallocate(void* pBlock)
    {
        ms_stock.Push(pBlock);
        if (ms_stock.m_uCount >= ms_stock.m_uMaxCount) [[unlikely]]
        {
            Drain();
        }
    }

private:
    struct SFreeBlock
    {
        SFreeBlock* m_pNext;
        SFreeBlock* m_pNextBundle; // Of the first block of a bundle.
    };

    // The free blocks of one thread. It needs no construction, so that reaching it costs next to nothing.
    struct SStock
    {
        void Push(void* pBlock)
        {
            m_pFirst = new (pBlock) SFreeBlock{m_pFirst, nullptr};
            ++m_uCount;
        }
        void* Pop()
        {
            SFreeBlock* pBlock = m_pFirst;
            m_pFirst = pBlock->m_pNext;
            __builtin_prefetch(m_pFirst, 1); // Another processor may have used it last.
            --m_uCount;
            return pBlock;
        }

        SFreeBlock* m_pFirst;
        unsigned m_uCount;
        unsigned m_uMaxCount;  // 0 before the thread's first use, and once it ends.
        SFreeBlock* m_pBundle; // A full one in reserve, or null.
        SStock* m_pNext;
    };

    // Enters the thread's stock in the list of all, and empties it at the thread's end.
    struct CStockKeeper
    {
        CStockKeeper()
        {
            ms_stock.m_uMaxCount = uBUNDLE;
            ms_stock.m_pNext = ms_pFirstStock;
            ms_pFirstStock = &ms_stock;
        }
        ~CStockKeeper()
        {
            CMutexLock lock(ms_mutex);
            ms_stock.m_uMaxCount = 0;
            GiveBack(ms_stock);
            SStock** ppStock = &ms_pFirstStock;
            while (*ppStock != &ms_stock)
            {
                ppStock = &(*ppStock)->m_pNext;
            }
            *ppStock = ms_stock.m_pNext;
        }
    };

    static void EnlistStock() { static thread_local CStockKeeper keeper; }

    // Large objects are not hoarded.
    static constexpr unsigned uBUNDLE = std::clamp<size_t>(4096 / sizeof(T), 2, 32);

    static bool Refill()
    {
        if (ms_stock.m_pBundle != nullptr)
        {
            TakeBundle(ms_stock.m_pBundle);
            ms_stock.m_pBundle = nullptr;
            return true;
        }

        CMutexLock lock(ms_mutex);
        if (!JX_ASSERT(ms_pBlockAllocator != nullptr))
        {
            return false;
        }

        unsigned uWanted = 1;
        if (ms_uLockCapacity == uUNLOCKED)
        {
            EnlistStock();
            if (SFreeBlock* pBundle = ms_pFirstBundle)
            {
                ms_pFirstBundle = pBundle->m_pNextBundle;
                ms_uAllocatedCount += uBUNDLE;
                TakeBundle(pBundle);
                return true;
            }
            uWanted = std::max(ms_stock.m_uMaxCount, 1u);
        }
        else if (ms_uAllocatedCount >= ms_uCapacity)
        {
            return false;
        }

        if (!ms_pBlockAllocator->Reserve(uWanted))
        {
            uWanted = 1;
        }
        for (void* pBlock; uWanted != 0 && (pBlock = ms_pBlockAllocator->Allocate()) != nullptr; --uWanted)
        {
            ms_stock.Push(pBlock);
            ++ms_uAllocatedCount;
        }
        return ms_stock.m_pFirst != nullptr;
    }

    static void TakeBundle(SFreeBlock* pBundle)
    {
        ms_stock.m_pFirst = pBundle;
        ms_stock.m_uCount = uBUNDLE;
    }

    static void Drain()
    {
        if (ms_stock.m_uMaxCount == 0 || ms_stock.m_pBundle != nullptr)
        {
            CMutexLock lock(ms_mutex);
            if (ms_uLockCapacity == uUNLOCKED)
            {
                EnlistStock();
            }
            if (ms_stock.m_uMaxCount == 0)
            {
                GiveBack(ms_stock);
            }
            if (ms_stock.m_uCount < uBUNDLE)
            {
                return;
            }
            ms_stock.m_pBundle->m_pNextBundle = ms_pFirstBundle;
            ms_pFirstBundle = ms_stock.m_pBundle;
            ms_uAllocatedCount -= uBUNDLE;
        }
        ms_stock.m_pBundle = std::exchange(ms_stock.m_pFirst, nullptr);
        ms_stock.m_uCount = 0;
    }

    // The caller holds ms_mutex.
    static void GiveBack(SStock& rStock)
    {
        ms_uAllocatedCount -=
            GiveBack(std::exchange(rStock.m_pFirst, nullptr)) + GiveBack(std::exchange(rStock.m_pBundle, nullptr));
        rStock.m_uCount = 0;
    }
    static unsigned GiveBack(SFreeBlock* pBlock)
    {
        unsigned uCount = 0;
        for (; pBlock != nullptr && JX_ASSERT(ms_pBlockAllocator != nullptr); ++uCount)
        {
            ms_pBlockAllocator->Free(std::exchange(pBlock, pBlock->m_pNext));
        }
        return uCount;
    }

    static inline constinit CMutex ms_mutex;
    static inline constinit CBlockAllocator* ms_pBlockAllocator = nullptr;
    static inline constinit unsigned ms_uAllocatedCount = 0; // In use, or in the stock of a thread.
    static inline constinit unsigned ms_uCapacity = 0;       // What a locked pool may hand out.
    static inline constinit unsigned ms_uLockCapacity = uUNLOCKED;
    static inline constinit SFreeBlock* ms_pFirstBundle = nullptr;
    static inline constinit SStock* ms_pFirstStock = nullptr;
    static inline constinit thread_local SStock ms_stock{};
};

} // namespace JxTech
