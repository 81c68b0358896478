#include "ServicingThread/CSynchronousPost.h"

namespace JxTech
{

CSynchronousPost::EOutcome CSynchronousPost::Begin()
{
    CMutexLock lock(ms_mutex);
    if (LeadsTo(m_ruRunner, m_uCaller))
    {
        return EOutcome::eCLOSES_CIRCLE;
    }
    if (m_uChainLength >= uMAX_CHAIN_LENGTH)
    {
        return EOutcome::eTOO_LONG;
    }

    m_pNext = ms_pFirst;
    if (m_pNext != nullptr)
    {
        m_pNext->m_pPrevious = this;
    }
    ms_pFirst = this;
    return EOutcome::eWAITS;
}

JxResult CSynchronousPost::Wait()
{
    m_semDone.Wait();
    return m_res;
}

void CSynchronousPost::Complete(JxResult res)
{
    m_res = res;
    {
        // Off the record before the poster wakes: from then on nobody may act for it any more.
        CMutexLock lock(ms_mutex);
        (m_pPrevious == nullptr ? ms_pFirst : m_pPrevious->m_pNext) = m_pNext;
        if (m_pNext != nullptr)
        {
            m_pNext->m_pPrevious = m_pPrevious;
        }
    }
    m_semDone.Signal();
}

bool CSynchronousPost::IsRunnerWaitingFor(const std::atomic<unsigned>& ruRunner, unsigned uCaller)
{
    CMutexLock lock(ms_mutex);
    return LeadsTo(ruRunner, uCaller);
}

bool CSynchronousPost::LeadsTo(unsigned uRunner, unsigned uCaller)
{
    // It ends: a post that would close a circle is never recorded.
    while (uRunner != uCaller)
    {
        const CSynchronousPost* pPost = ms_pFirst;
        while (pPost != nullptr && pPost->m_uCaller != uRunner)
        {
            pPost = pPost->m_pNext;
        }
        if (pPost == nullptr)
        {
            return false;
        }
        uRunner = pPost->m_ruRunner;
    }
    return true;
}

} // namespace JxTech
