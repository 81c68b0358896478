/*
 * Spreads DNS look-ups over a fixed set of threads and counts those in progress for each host.
 * Identify makes the key that Begin and End share; each Begin needs one End with the same key, or
 * the host stays tied to its thread. The maps and counts have no lock, so these calls belong on
 * the core thread.
 */
#include "SipCoreSvc/CLookupThreads.h"

#include "SipCore/CoreThread.h"

#include <algorithm>
#include <memory>
#include <span>

namespace JxTech
{

CLookupThreads::CLookupThreads()
{
    // A thread that cannot be created or activated stays null here, and Begin then hands out
    // g_pResolverThread in its place.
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

CLookupThreads::SHost CLookupThreads::Identify(const CString& rstrName, bool bNamedByPeer)
{
    if (ms_pThreads == nullptr)
    {
        return {bNamedByPeer, rstrName};
    }
    std::set<CString>& rsetOwnNames = ms_pThreads->m_setOwnNames;
    if (!bNamedByPeer && rsetOwnNames.size() < uMAX_OWN_NAMES)
    {
        rsetOwnNames.insert(rstrName);
    }
    return {bNamedByPeer && !rsetOwnNames.contains(rstrName), rstrName};
}

IEComUnknown* CLookupThreads::Begin(const SHost& rstHost)
{
    if (ms_pThreads == nullptr)
    {
        return g_pResolverThread;
    }
    const std::span threads(ms_pThreads->m_astThreads);
    SThread& rstIdlest = *std::ranges::min_element(rstHost.m_bOfPeer ? threads.first(uTHREADS_OF_PEERS)
                                                                     : threads.subspan(uTHREADS_OF_PEERS),
                                                   {}, &SThread::m_uLookups);
    // The idlest thread is taken only for a host with no work in hand: try_emplace leaves an
    // existing entry alone, so a second look-up joins the first.
    SWork& rstWork = ms_pThreads->m_mapWork.try_emplace(rstHost, SWork{&rstIdlest}).first->second;
    ++rstWork.m_uLookups;
    ++rstWork.m_pThread->m_uLookups;
    return rstWork.m_pThread->m_thread ? rstWork.m_pThread->m_thread.Get() : g_pResolverThread;
}

void CLookupThreads::End(const SHost& rstHost)
{
    if (ms_pThreads == nullptr)
    {
        return;
    }
    const auto it = ms_pThreads->m_mapWork.find(rstHost);
    --it->second.m_pThread->m_uLookups;
    if (--it->second.m_uLookups == 0)
    {
        ms_pThreads->m_mapWork.erase(it);
    }
}

void CLookupThreads::CallBehindAll(std::function<void()> call) const
{
    // The thread that comes to it last lets it go.
    const std::shared_ptr<void> last(nullptr, [call = std::move(call)](void*) { PostToCore(call); });
    // Each posted task holds a share of last, so the call waits for the slowest thread.
    for (const SThread& rstThread : m_astThreads)
    {
        PostTo(rstThread.m_thread.Get(), [last] {});
    }
    PostTo(g_pResolverThread, [last] {});
}

} // namespace JxTech
