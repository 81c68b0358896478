#include "SipCoreSvc/CLookupThreads.h"

#include "SipCore/CoreThread.h"

#include <algorithm>
#include <memory>

namespace JxTech
{

CLookupThreads::CLookupThreads()
{
    for (SThread& rstThread : m_astThreads)
    {
        CEComPtr<IActivationService> activation;
        if (JxSucceeded(activation.CreateInstance(CLSID_CServicingThread)) &&
            JxSucceeded(activation->Activate("SipLookup", 0, CThread::eNORMAL)))
        {
            rstThread.m_thread.QueryFrom(activation.Get());
        }
    }
    ms_pThreads = this;
}

IEComUnknown* CLookupThreads::Begin(const CString& rstrHost)
{
    if (ms_pThreads == nullptr)
    {
        return g_pResolverThread;
    }
    SThread* const pstIdlest = std::ranges::min_element(ms_pThreads->m_astThreads, {}, &SThread::m_uLookups);
    SHost& rstHost = ms_pThreads->m_mapHosts.try_emplace(rstrHost, SHost{pstIdlest}).first->second;
    ++rstHost.m_uLookups;
    ++rstHost.m_pThread->m_uLookups;
    return rstHost.m_pThread->m_thread ? rstHost.m_pThread->m_thread.Get() : g_pResolverThread;
}

void CLookupThreads::End(const CString& rstrHost)
{
    if (ms_pThreads == nullptr)
    {
        return;
    }
    const auto it = ms_pThreads->m_mapHosts.find(rstrHost);
    --it->second.m_pThread->m_uLookups;
    if (--it->second.m_uLookups == 0)
    {
        ms_pThreads->m_mapHosts.erase(it);
    }
}

void CLookupThreads::CallBehindAll(std::function<void()> call) const
{
    // The thread that comes to it last lets it go.
    const std::shared_ptr<void> last(nullptr, [call = std::move(call)](void*) { PostToCore(call); });
    for (const SThread& rstThread : m_astThreads)
    {
        PostTo(rstThread.m_thread.Get(), [last] {});
    }
    PostTo(g_pResolverThread, [last] {});
}

} // namespace JxTech
