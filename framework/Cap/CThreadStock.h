#pragma once

#include <cstddef>
#include <cstdlib>
#include <new>

namespace JxTech
{

// A sanitizer sees a wrong use of memory only when each block comes from the heap.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool bTHREADS_KEEP_BLOCKS = false;
#else
inline constexpr bool bTHREADS_KEEP_BLOCKS = true;
#endif

// Memory blocks of one size that a thread gives back and takes again without asking the heap.
//
// For the small texts and objects that a message is parsed into: they come and go by the dozen. A block may be
// given back by another thread than the one that took it.
template <size_t uSIZE>
class CThreadStock
{
public:
    static void* Allocate() noexcept
    {
        if (SBlock* pBlock = ms_pFirst; pBlock != nullptr)
        {
            ms_pFirst = pBlock->m_pNext;
            --ms_uCount;
            return pBlock;
        }
        return std::malloc(uSIZE);
    }

    static void Free(void* pBlock) noexcept
    {
        if (ms_uCount == ms_uLimit && !OpenStock()) [[unlikely]]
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

    // Whether there is room now that was not: once in a thread's life.
    static bool OpenStock() noexcept
    {
        if (!bTHREADS_KEEP_BLOCKS || ms_uLimit != 0 || ms_bEnded)
        {
            return false;
        }
        static thread_local SEnd end;
        ms_uLimit = uLIMIT;
        return true;
    }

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
