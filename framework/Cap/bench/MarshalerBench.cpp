// What a message's arguments cost: taken from the pool, filled, read and given back, on one thread and
// handed from one thread to another.

#include "Cap/CMarshaler.h"
#include "Cap/CString.h"

#include <atomic>
#include <chrono>
#include <cstdio>
#include <thread>

using namespace JxTech;

namespace
{

// Each body handles this many messages once; Measure divides by it.
constexpr unsigned uMESSAGES = 2'000'000;

// The body runs a single time, so whatever the first messages cost extra is spread over the
// average.
template <typename TBody>
void Measure(const char* pszName, TBody body)
{
    const auto start = std::chrono::steady_clock::now();
    body();
    const std::chrono::duration<double, std::nano> elapsed = std::chrono::steady_clock::now() - start;
    std::printf("%-28s %6.1f ns a message\n", pszName, elapsed.count() / uMESSAGES);
}

// The caller owns the result and passes it to Empty, which returns it to the pool.
CMarshaler* Fill(unsigned uValue)
{
    CMarshaler* pMarshaler = CPool<CMarshaler>::New();
    *pMarshaler << uValue << uint64_t{uValue} << static_cast<void*>(pMarshaler);
    return pMarshaler;
}

unsigned Empty(CMarshaler* pMarshaler)
{
    // The values must be taken out with the types and in the order that Fill put them in.
    unsigned uValue = 0;
    uint64_t uLong = 0;
    void* p = nullptr;
    *pMarshaler >> uValue >> uLong >> p;
    CPool<CMarshaler>::Delete(pMarshaler);
    return uValue;
}

} // namespace

int main()
{
    InitializeCMarshaler();
    unsigned uSum = 0;
    Measure("one thread", [&] {
        for (unsigned u = 0; u < uMESSAGES; ++u)
        {
            uSum += Empty(Fill(u));
        }
    });
    Measure("from thread to thread", [&] {
        // A null slot is free and any other holds a message on its way. Message 256 uses slot 0
        // again, so the sender waits there until message 0 was taken.
        std::atomic<CMarshaler*> apRing[256] = {};
        std::thread receiver([&] {
            for (unsigned u = 0; u < uMESSAGES; ++u)
            {
                CMarshaler* pMarshaler = nullptr;
                // Acquire pairs with the release of the sender's store, so what Fill wrote is
                // visible before Empty reads it.
                while ((pMarshaler = apRing[u % 256].exchange(nullptr, std::memory_order_acquire)) == nullptr)
                {
                    std::this_thread::yield();
                }
                uSum += Empty(pMarshaler);
            }
        });
        for (unsigned u = 0; u < uMESSAGES; ++u)
        {
            // Relaxed is enough, as the old pointer is compared with null and never followed.
            while (apRing[u % 256].load(std::memory_order_relaxed) != nullptr)
            {
                std::this_thread::yield();
            }
            apRing[u % 256].store(Fill(u), std::memory_order_release);
        }
        // The receiver adds to uSum without a lock, so this thread must not touch uSum before the
        // join.
        receiver.join();
    });
    Measure("text copied, appended to", [&] {
        const CString strText("sip:alice@example.com");
        for (unsigned u = 0; u < uMESSAGES; ++u)
        {
            // Every round starts from the 21 characters of strText and ends with 24, leaving
            // strText as it was.
            CString strCopy(strText);
            strCopy += ";lr";
            uSum += strCopy.GetSize();
        }
    });
    FinalizeCMarshaler();
    // Using the sum keeps the work from being optimized away; the exit code is 0 unless the sum is
    // 0.
    return uSum == 0;
}
