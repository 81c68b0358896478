// Messages through a servicing thread, against the least that any hand-over between two threads needs: a
// mutex, a condition variable and a ring of structures. Prints both rates, their ratio and the count of heap
// allocations that the messages made.

#include "Cap/CMarshaler.h"
#include "ECom/CEComPtr.h"
#include "Kernel/CThread.h"
#include "ServicingThread/CServicingThread.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <thread>
#include <vector>

// Counts calls of malloc from any thread of the process, so Run takes the difference across a
// stretch of time and not the total. calloc and realloc are not counted, as malloc is the one
// replaced here.
static std::atomic<unsigned> ms_uAllocations{0};

extern "C" void* __libc_malloc(size_t uSize);
// A malloc defined in the program takes the place of glibc's, and the default operator new ends up
// here as well. It has to forward to __libc_malloc: calling malloc would recurse.
extern "C" void* malloc(size_t uSize)
{
    ms_uAllocations.fetch_add(1, std::memory_order_relaxed);
    return __libc_malloc(uSize);
}

namespace JxTech
{

namespace
{

constexpr unsigned uMESSAGES = 100'000;
// Odd, so the median is one measured value: index 31 / 2 = 15 has 15 rates on either side.
constexpr unsigned uROUNDS = 31;

struct SArguments
{
    unsigned auWords[15]; // 60 bytes.
};

unsigned Sum(const SArguments& rArguments)
{
    unsigned uSum = 0;
    for (const unsigned uWord : rArguments.auWords)
    {
        uSum += uWord;
    }
    return uSum;
}

// The bare hand-over.
class CRing
{
public:
    void Push(const SArguments& rArguments)
    {
        std::unique_lock lock(m_mutex);
        m_condition.wait(lock, [this] { return m_uCount < m_vecRing.size(); });
        // The old count gives the first free slot: with m_uFirst = 99,999 and two entries it is
        // 100,001 % 100,000 = 1.
        m_vecRing[(m_uFirst + m_uCount++) % m_vecRing.size()] = rArguments;
        lock.unlock();
        m_condition.notify_one();
    }
    SArguments Pop()
    {
        std::unique_lock lock(m_mutex);
        m_condition.wait(lock, [this] { return m_uCount != 0; });
        const SArguments arguments = m_vecRing[m_uFirst];
        m_uFirst = (m_uFirst + 1) % m_vecRing.size();
        --m_uCount;
        return arguments;
    }

private:
    std::mutex m_mutex;
    std::condition_variable m_condition;
    // A whole round fits, and runRing waits until the consumer has taken everything, so Push finds
    // room in each round.
    std::vector<SArguments> m_vecRing = std::vector<SArguments>(uMESSAGES);
    size_t m_uFirst = 0;
    size_t m_uCount = 0;
};

class CReceiver : public IMessageServiceMgr
{
public:
    void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler* pParams) override
    {
        SArguments arguments;
        *pParams >> arguments;
        m_uSum = m_uSum + Sum(arguments);
        // Expect has to come before the first post: counting down from 0 would wrap round, and the
        // signal would not come at the last message.
        if (--m_uLeft == 0)
        {
            m_semDone.Signal();
        }
    }
    void Expect(unsigned uMessages) { m_uLeft = uMessages; }
    void Wait() { m_semDone.Wait(); }

private:
    // Volatile keeps the additions, and with them the reading of the words, from being optimised
    // away.
    volatile unsigned m_uSum = 0;
    unsigned m_uLeft = 0;
    CBinarySemaphore m_semDone{0};
};

template <typename TRun>
double GetRate(TRun run)
{
    const auto start = std::chrono::steady_clock::now();
    // run has to return after the last message was consumed, not just posted, or the rate would be
    // too high.
    run();
    return uMESSAGES / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

double GetMedian(std::vector<double> vecRates)
{
    std::ranges::nth_element(vecRates, vecRates.begin() + vecRates.size() / 2);
    return vecRates[vecRates.size() / 2];
}

int Run()
{
    CRing ring;
    CReceiver receiver;
    CEComPtr<IActivationService> activation;
    CEComPtr<IMessageService> messages;
    if (JxFailed(activation.CreateInstance(CLSID_CServicingThread)) || JxFailed(messages.QueryFrom(activation.Get())) ||
        JxFailed(activation->Activate("bench", 0, CThread::eNORMAL)))
    {
        return EXIT_FAILURE;
    }

    // Like the servicing thread it is there before the clock starts: on a busy machine a new one would only begin
    // once the ring is full, and nothing would be handed over.
    CBinarySemaphore semRingDone{0};
    std::jthread ringConsumer([&] {
        volatile unsigned uSum = 0;
        // Ends after exactly uROUNDS rounds, so runRing must be called as often: the jthread joins
        // on leaving Run and would otherwise wait for more entries.
        for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
        {
            for (unsigned u = 0; u < uMESSAGES; ++u)
            {
                uSum = uSum + Sum(ring.Pop());
            }
            semRingDone.Signal();
        }
    });
    const auto runRing = [&] {
        for (unsigned u = 0; u < uMESSAGES; ++u)
        {
            ring.Push({{u}});
        }
        semRingDone.Wait();
    };
    const auto post = [&](unsigned uCount) {
        for (unsigned u = 0; u < uCount; ++u)
        {
            // Neither post nor the receiver gives it back: it goes along with the message.
            CMarshaler* pParams = CPool<CMarshaler>::New();
            *pParams << SArguments{{u}};
            messages->PostMessage(&receiver, false, 0, pParams);
        }
    };
    const auto runMessages = [&] {
        receiver.Expect(uMESSAGES);
        post(uMESSAGES);
        receiver.Wait();
    };

    // Warm-up: the thread is held up until more is queued than there will ever be.
    class CGate : public IMessageServiceMgr
    {
    public:
        void EvMessageServiceMgrAwaken(bool, unsigned, CMarshaler*) override { m_sem.Wait(); }
        CBinarySemaphore m_sem{0};
    } gate;
    // A measured round has at most 100,000 messages under way, half of the 200,000 that pile up
    // behind this one.
    messages->PostMessage(&gate, false, 0, nullptr);
    receiver.Expect(2 * uMESSAGES);
    post(2 * uMESSAGES);
    gate.m_sem.Signal();
    receiver.Wait();

    std::vector<double> vecRing;
    std::vector<double> vecMessages;
    std::vector<double> vecRatios; // Of neighbours in time: other load on the machine hits both.
    // The push_back lies inside the counted stretch below, so growing this vector would show up as
    // allocations of the messages.
    vecMessages.reserve(uROUNDS);
    unsigned uAllocations = 0;
    for (unsigned uRound = 0; uRound < uROUNDS; ++uRound)
    {
        vecRing.push_back(GetRate(runRing));
        const unsigned uBefore = ms_uAllocations;
        vecMessages.push_back(GetRate(runMessages));
        uAllocations += ms_uAllocations - uBefore;
        vecRatios.push_back(vecMessages.back() / vecRing.back());
    }
    std::printf(
        "ring of structures  %10.0f messages/s\nservicing thread    %10.0f messages/s\nratio               %10.2f\n"
        "heap allocations    %10u in %u messages\n",
        GetMedian(vecRing), GetMedian(vecMessages), GetMedian(vecRatios), uAllocations, uROUNDS * uMESSAGES);
    return EXIT_SUCCESS;
}

} // namespace

} // namespace JxTech

int main()
{
    using namespace JxTech;
    InitializeCThread();
    InitializeECom();
    InitializeCMarshaler();
    InitializeCServicingThread();
    const int nResult = Run();
    // Everything that Run created is local to it, so its interfaces and the ring's thread are gone
    // before the first Finalize call.
    FinalizeCServicingThread();
    FinalizeCThread();
    FinalizeCMarshaler();
    FinalizeECom();
    return nResult;
}
