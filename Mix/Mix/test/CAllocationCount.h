#pragma once

namespace JxTech
{

// How often the calling thread has taken memory from the heap since this was made.
//
// Always 0 under a sanitizer, which brings its own heap.
class CAllocationCount
{
public:
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    static constexpr bool bCOUNTS = false;
#else
    static constexpr bool bCOUNTS = true;
#endif

    CAllocationCount() : m_uBefore(ms_uTotal) {}
    unsigned Get() const
    {
        return ms_uTotal - m_uBefore;
    }

    static inline constinit thread_local unsigned ms_uTotal = 0;

private:
    const unsigned m_uBefore;
};

} // namespace JxTech
