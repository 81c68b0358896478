#pragma once

#include "Basic/CMutex.h"
#include "Basic/Result.h"
#include "Kernel/CSemaphore.h"

#include <atomic>

namespace JxTech
{

// One thread that waits until another has handled its message, and the record of all that wait.
//
// The record tells which threads are held up by whom. A thread that is held up by the caller may be acted
// for by the caller: nothing else can run the objects of that thread until the caller has gone on.
class CSynchronousPost
{
public:
    enum class EOutcome
    {
        eWAITS,         // Recorded: post the message, then wait.
        eCLOSES_CIRCLE, // The target waits for the caller: it has to handle the message itself.
        eTOO_LONG       // Too many threads wait in a row already.
    };

    // ruRunner: the id of the thread that will handle the message; 0 while nobody does.
    CSynchronousPost(const std::atomic<unsigned>& ruRunner, unsigned uCaller) : m_ruRunner(ruRunner), m_uCaller(uCaller)
    {
    }
    CSynchronousPost(const CSynchronousPost&) = delete;
    CSynchronousPost& operator=(const CSynchronousPost&) = delete;

    // Decides and records in one step, so that of two threads that post to each other one sees the other.
    EOutcome Begin();
    JxResult Wait(); // What Complete was given.

    // From the thread that handled the message. The object is gone afterwards.
    void Complete(JxResult res);

    unsigned GetChainLength() const { return m_uChainLength; }

    // Whether the runner waits for the caller, directly or through others.
    static bool IsRunnerWaitingFor(const std::atomic<unsigned>& ruRunner, unsigned uCaller);

    // The servicing threads up to the calling one that wait in a row, itself included; 0 outside a loop.
    static inline constinit thread_local unsigned ms_uChainLength = 0;

private:
    static constexpr unsigned uMAX_CHAIN_LENGTH = 5;

    static bool LeadsTo(unsigned uRunner, unsigned uCaller); // The caller holds ms_mutex.

    static inline constinit CMutex ms_mutex;
    static inline constinit CSynchronousPost* ms_pFirst = nullptr;

    const std::atomic<unsigned>& m_ruRunner;
    const unsigned m_uCaller;
    const unsigned m_uChainLength = ms_uChainLength;
    CSynchronousPost* m_pPrevious = nullptr;
    CSynchronousPost* m_pNext = nullptr;
    JxResult m_res = resS_OK;
    CBinarySemaphore m_semDone{0};
};

} // namespace JxTech
