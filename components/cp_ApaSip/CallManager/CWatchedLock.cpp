/*
 * Waits for a binary semaphore in periods of nPATIENCE_MS, and reports the holder whenever one
 * runs out before trying again.
 */
#include "CallManager/CWatchedLock.h"

#include "Basic/JxAssert.h"

#include <cstdio>
#include <unistd.h>

namespace JxTech
{

void CWatchedLock::Lock()
{
    while (!m_semaphore.Wait(nPATIENCE_MS))
    {
        std::printf("Lock - The lock of the %s cannot be done in %d ms. Try again.\n", m_pszWhat, nPATIENCE_MS);
        VornDiagnosticTrace(m_ePackage, eTRACE_WARNING, "Lock - The lock of the %s cannot be done in %d ms. Try again.",
                            m_pszWhat, nPATIENCE_MS);
        VornDiagnosticTrace(m_ePackage, eTRACE_WARNING, "Lock - It is held by thread %d.", m_nHolder.load());
        JX_ASSERT(false);
    }
    // Asks the kernel once per thread and keeps the answer.
    static thread_local const int s_nThread = gettid();
    m_nHolder.store(s_nThread, std::memory_order_relaxed);
}

void CWatchedLock::Unlock()
{
    // Cleared before the signal; afterwards it could wipe out the id of the next holder.
    m_nHolder.store(0, std::memory_order_relaxed);
    m_semaphore.Signal();
}

} // namespace JxTech
