#pragma once

#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <new>
#include <utility>

namespace JxTech
{

// Who watches the heap sees a wrong use of memory only when each block comes from there: a sanitizer, or another tool
// that sets $VORN_PLAIN_HEAP.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool bTHREADS_KEEP_BLOCKS = false;
#else
inline const bool bTHREADS_KEEP_BLOCKS = std::getenv("VORN_PLAIN_HEAP") == nullptr;
#endif

// Memory blocks of one size that a thread gives back and takes again without asking the heap.
//
// For the small texts and objects that a message is parsed into: they come and go by the dozen. A block may be
// given back by another thread than the one that took it: as one thread parses what another frees, a stock that is full
// goes to a shelf, from where a thread that has run out takes it whole.
template <size_t uSIZE>
class CThreadStock
{
public:
    static void* Allocate() noexcept
    {
        if (ms_pFirst == nullptr && !TakeFromShelf()) [[unlikely]]
        {
            return std::malloc(uSIZE);
        }
        --ms_uCount;
        return std::exchange(ms_pFirst, ms_pFirst->m_pNext);
    }

    static void Free(void* pBlock) noexcept
    {
        if (ms_uCount == ms_uLimit && !MakeRoom()) [[unlikely]]
        {
            std::free(pBlock);
            return;
        }
        ms_pFirst = new (pBlock) SBlock{ms_pFirst};
        ++ms_uCount;
    }

private:
    static_assert(uSIZE >= sizeof(void*));
    static constexpr unsigned uLIMIT = 64;
    static constexpr unsigned uSHELVES = 4;

    struct SBlock
    {
        SBlock* m_pNext;
    };

    // Empties the stock at the thread's end; what is given back after that goes to the heap.
    struct SEnd
    {
        ~SEnd()
        {
            ms_uLimit = 0;
            ms_bEnded = true;
            while (ms_pFirst != nullptr)
            {
                SBlock* pBlock = ms_pFirst;
                ms_pFirst = pBlock->m_pNext;
                std::free(pBlock);
            }
            ms_uCount = 0;
        }
    };

    // False: this thread keeps no blocks.
    static bool OpenStock() noexcept
    {
        if (!bTHREADS_KEEP_BLOCKS || ms_bEnded)
        {
            return false;
        }
        static thread_local SEnd end;
        ms_uLimit = uLIMIT;
        return true;
    }

    [[gnu::noinline]] static bool MakeRoom() noexcept
    {
        if (ms_uLimit == 0)
        {
            return OpenStock();
        }
        for (std::atomic<SBlock*>& rShelf : ms_aShelves)
        {
            if (SBlock* pNone = nullptr; rShelf == nullptr && rShelf.compare_exchange_strong(pNone, ms_pFirst))
            {
                ms_pFirst = nullptr;
                ms_uCount = 0;
                return true;
            }
        }
        return false;
    }

    [[gnu::noinline]] static bool TakeFromShelf() noexcept
    {
        for (std::atomic<SBlock*>& rShelf : ms_aShelves)
        {
            if (rShelf != nullptr && OpenStock() && (ms_pFirst = rShelf.exchange(nullptr)) != nullptr)
            {
                ms_uCount = uLIMIT;
                return true;
            }
        }
        return false;
    }

    static inline constinit std::atomic<SBlock*> ms_aShelves[uSHELVES] = {}; // Each holds uLIMIT blocks or none.
    static inline constinit thread_local SBlock* ms_pFirst = nullptr;
    static inline constinit thread_local unsigned ms_uCount = 0;
    static inline constinit thread_local unsigned ms_uLimit = 0;
    static inline constinit thread_local bool ms_bEnded = false;
};

// Base of small classes that are made and deleted all the time.
template <typename TClass>
class CStocked
{
public:
    static void* operator new(size_t)
    {
        void* p = CThreadStock<sizeof(TClass)>::Allocate();
        return p != nullptr ? p : throw std::bad_alloc();
    }
    static void operator delete(void* p) { CThreadStock<sizeof(TClass)>::Free(p); }
};

} // namespace JxTech
