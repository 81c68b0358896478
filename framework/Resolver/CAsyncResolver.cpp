/*
 * Takes requests from other threads, turns them into DNS questions and hands the answers to the
 * users. RequestA queues a request, Start answers it at once or puts it in the list, and AskNext
 * gives questions to free cores. A core's response goes through OnResponse to Answer, which adds
 * it to the search of each request with that question; Notify then sets a further question or
 * calls the user. The list, the cores and the unanswered questions are worked on without a lock,
 * by calls posted to the resolver's thread; m_mutexNew guards the queue of new requests.
 */
#include "Resolver/CAsyncResolver.h"

#include "Basic/FrameworkTraceNodes.h"
#include "Kernel/CTimer.h"
#include "Resolver/CResolverCore.h"

#include <algorithm>
#include <optional>

namespace JxTech
{

namespace
{

// A request thus asks at most 11 questions: its own and 10 more. After that the user gets what has
// been found so far.
constexpr unsigned uMAX_FOLLOW_UPS = 10;
constexpr size_t uMAX_UNANSWERED = 100;

// The name under which the DNS keeps the name of an address.
CString ReverseName(const CSocketAddr& rAddress)
{
    // The bytes go from last to first, each appended to the text: 1, 2, 3 and 4 become "4.3.2.1."
    // before the suffix. An IPv6 byte gives two digits, the low one first, so 0xb8 becomes "8.b.".
    const std::span<const uint8_t> bytes = rAddress.GetBytes();
    const bool bInet6 = rAddress.GetAddressFamily() == CSocketAddr::eINET6;
    CString strName;
    for (size_t u = bytes.size(); u-- > 0;)
    {
        if (bInet6)
        {
            strName.Format(strName.GetSize(), "%x.%x.", bytes[u] & 0xF, bytes[u] >> 4);
        }
        else
        {
            strName.Format(strName.GetSize(), "%u.", bytes[u]);
        }
    }
    return strName + (bInet6 ? "ip6.arpa" : "in-addr.arpa");
}

} // namespace

JxResult CAsyncResolver::Activate()
{
    if (JxFailed(CCallOnThread::Activate(nullptr, "CAsyncResolver", 0, CThread::eREAL_TIME_NORMAL)))
    {
        JxTrace2(nullptr, g_stFrameworkResolver,
                 "CAsyncResolver(%p)::CAsyncResolvercould not activate the async resolver.", this);
        return resFE_FAIL;
    }
    return std::ranges::all_of(m_astCores, [this](SCore& rstCore) { return RenewCore(rstCore); }) ? resS_OK
                                                                                                  : resFE_FAIL;
}

// What the former core asks is given up: it goes as soon as its name server lets it.
bool CAsyncResolver::RenewCore(SCore& rstCore)
{
    // The new core is up before the former one is given up, so after a failure rstCore still has
    // its old core and question.
    auto* const pCore = new CResolverCore(*this);
    if (JxFailed(pCore->Activate(nullptr, "CResolverCore", 0, CThread::eNORMAL)))
    {
        JxTrace2(nullptr, g_stFrameworkResolver,
                 "CAsyncResolver(%p)::CAsyncResolvercould not activate the resolver core.", this);
        pCore->Release();
        return false;
    }
    if (CResolverCore* const pFormer = std::exchange(rstCore, {pCore, {}}).pCore)
    {
        pFormer->AbandonA();
    }
    return true;
}

void CAsyncResolver::ReleasionFirstStep()
{
    m_lstQueries.EraseAll();
    for (SCore& rstCore : m_astCores)
    {
        if (CResolverCore* const pCore = std::exchange(rstCore, {}).pCore)
        {
            pCore->AbandonA();
        }
    }
    CCallOnThread::ReleasionFirstStep();
}

JxResult CAsyncResolver::GetHostByNameA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                                        CSocketAddr::EAddressFamily eFamily)
{
    const CDnsPacket::EType eType = eFamily == CSocketAddr::eINET ? CDnsPacket::eA : CDnsPacket::eAAAA;
    return RequestA("GetHostByNameA", rstrName, eType, eFamily, pUser, pOpaque);
}

JxResult CAsyncResolver::GetHostByAddressA(const CSocketAddr& rAddress, IAsyncResolverUser* pUser, void* pOpaque)
{
    // An address that is not valid leaves the name empty, which RequestA refuses.
    const CString strName = rAddress.IsValidAddress() ? ReverseName(rAddress) : CString();
    return RequestA("GetHostByAddressA", strName, CDnsPacket::ePTR, CSocketAddr::eINET, pUser, pOpaque);
}

JxResult CAsyncResolver::GetServicesA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                                      CSocketAddr::EAddressFamily eFamily)
{
    return RequestA("GetServicesA", rstrName, CDnsPacket::eSRV, eFamily, pUser, pOpaque);
}

JxResult CAsyncResolver::GetNamingAuthorityPointersA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                                                     CSocketAddr::EAddressFamily eFamily,
                                                     const CVector<CString>* pvecServices)
{
    return RequestA("GetNamingAuthorityPointersA", rstrName, CDnsPacket::eNAPTR, eFamily, pUser, pOpaque,
                    pvecServices == nullptr ? CVector<CString>() : *pvecServices);
}

JxResult CAsyncResolver::RequestA(const char* pszOperation, const CString& rstrName, CDnsPacket::EType eType,
                                  CSocketAddr::EAddressFamily eFamily, IAsyncResolverUser* pUser, void* pOpaque,
                                  const CVector<CString>& rvecServices)
{
    if (pUser == nullptr || rstrName.IsEmpty())
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CAsyncResolver(%p)::%s-%s", this, pszOperation,
                 JxResultGetMsgStr(resFE_INVALID_ARGUMENT));
        return resFE_INVALID_ARGUMENT;
    }
    // The names of records come without their final dot.
    const bool bDot = rstrName.GetSize() > 1 && rstrName.View().ends_with('.');
    const CDnsPacket::SQuestion stRequest{bDot ? CString(rstrName.CStr(), rstrName.GetSize() - 1) : rstrName, eType};
    // Held over both steps: StartNext may run at once on the other thread, but then waits until
    // the request is in the queue. The request is queued only when the call was posted, so none
    // stays behind without a call to fetch it.
    const CMutexLock lock(m_mutexNew);
    const JxResult res = PostToThread([this] { StartNext(); });
    if (JxSucceeded(res))
    {
        m_deqNew.push_back({stRequest, eFamily, pUser, pOpaque, rvecServices});
    }
    return res;
}

JxResult CAsyncResolver::Cancel(IAsyncResolverUser* pUser, void* pOpaque)
{
    const auto isIt = [&](const SQuery& rQuery) { return rQuery.pUser == pUser && rQuery.pOpaque == pOpaque; };
    return OnThread([&] {
        // A request may still be in the queue or already in the list, so both are searched. A
        // StartNext whose request is erased here finds the queue empty or takes the next request
        // early.
        const CMutexLock lock(m_mutexNew);
        std::erase_if(m_deqNew, isIt);
        for (CQueryPtr it = m_lstQueries.begin(); it;)
        {
            const CQueryPtr query = it++;
            if (isIt(*query))
            {
                m_lstQueries.Erase(query);
            }
        }
        // Who comes next need not find out again what this user has waited for in vain.
        for (SCore& rstCore : m_astCores)
        {
            // With 500 ms of patience, a core that began at 10000 and has lost its last request at
            // 10600 is marked; at 10300 it is not. AskNext lets a new request for a marked
            // question have an empty answer without the wait.
            rstCore.bInVain |=
                !FindAsker(rstCore.stQuestion) && CTimer::GetSystemUpTimeMs() - rstCore.uSinceMs >= uPATIENCE_MS;
        }
        PostToThread([this] { AskNext(); }); // Later: an answer may be on its way to several users.
        return resS_OK;
    });
}

void CAsyncResolver::StartNext()
{
    std::optional<SQuery> query;
    // The lock ends with this statement: Start may call the user, who may make a new request, and
    // RequestA takes the same lock.
    if (const CMutexLock lock(m_mutexNew); !m_deqNew.empty())
    {
        query = std::move(m_deqNew.front());
        m_deqNew.pop_front();
    }
    if (query)
    {
        Start(std::move(*query));
    }
}

void CAsyncResolver::Start(SQuery query)
{
    if (IsReleasing())
    {
        return;
    }
    const CDnsPacket::SQuestion& rRequest = query.stRequest;
    CSocketAddr address;
    // A name that is itself an address needs no DNS. When it is of the other family, the user gets
    // an empty list.
    if ((rRequest.uType == CDnsPacket::eA || rRequest.uType == CDnsPacket::eAAAA) &&
        JxSucceeded(address.SetAddress(rRequest.strName.CStr())))
    {
        CList<CSocketAddr> lstAddresses;
        if (address.GetAddressFamily() == query.eFamily)
        {
            lstAddresses.Append(address);
        }
        query.pUser->EvAsyncResolverUserResponseReceived(lstAddresses, query.pOpaque);
        return;
    }
    m_lstQueries.Append(std::move(query));
    AskNext();
}

// Goes through the requests in order. A question that a core already asks is not asked again, and
// one for which no core is free stays in the list: with eight cores busy, a ninth question waits
// until a response, a timer or a Cancel brings the next call.
void CAsyncResolver::AskNext()
{
    for (const SQuery& rQuery : m_lstQueries)
    {
        if (const SCore* const pstCore = FindCore(rQuery.stQuestion))
        {
            if (pstCore->bInVain)
            {
                StartPatience(*pstCore, 0);
            }
        }
        else if (SCore* const pstFree = FindFreeCore())
        {
            Ask(*pstFree, rQuery.stQuestion);
        }
    }
}

void CAsyncResolver::Ask(SCore& rstCore, const CDnsPacket::SQuestion& rQuestion)
{
    // After a failure the core stays free and the request stays in the list, so the next AskNext
    // tries again.
    if (JxFailed(rstCore.pCore->QueryA(rQuestion)))
    {
        return;
    }
    // Also clears bInVain, which Cancel and a late timer can set on a free core.
    rstCore = {rstCore.pCore, rQuestion, CTimer::GetSystemUpTimeMs()};
    if (std::ranges::find(m_deqUnanswered, rQuestion) != m_deqUnanswered.end())
    {
        StartPatience(rstCore, uPATIENCE_MS);
    }
    else
    {
        StopTimer(&rstCore - m_astCores.data()); // It may run for the question before.
    }
}

// Each core has the timer of its number.
void CAsyncResolver::StartPatience(const SCore& rstCore, unsigned uMs)
{
    m_pITimerService->StartTimer(this, &rstCore - m_astCores.data(), uMs, nullptr, ITimerService::eONCE);
}

// The core asks on: its answer tells that the name servers are back.
void CAsyncResolver::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void*)
{
    if (!bStopped)
    {
        // The core keeps its question, so a later request for it meets bInVain in AskNext. The
        // empty packet is no answer, hence a request served with it ends without EvComplete. If
        // the core has become free meanwhile, its question is empty and no request has it.
        m_astCores[uTimer].bInVain = true;
        Answer(m_astCores[uTimer].stQuestion, {});
        AskNext();
    }
}

CAsyncResolver::SCore* CAsyncResolver::FindCore(const CDnsPacket::SQuestion& rQuestion)
{
    const auto it = std::ranges::find(m_astCores, rQuestion, &SCore::stQuestion);
    return it != m_astCores.end() ? &*it : nullptr;
}

// If need be one whose question nobody has any more: names whose servers keep silent would otherwise hold all cores.
CAsyncResolver::SCore* CAsyncResolver::FindFreeCore()
{
    if (SCore* const pstFree = FindCore({}))
    {
        return pstFree;
    }
    const auto it = std::ranges::find_if(m_astCores, [this](const SCore& rst) { return !FindAsker(rst.stQuestion); });
    // When the renewal fails, the core keeps its unwanted question and the new one has to wait.
    return it != m_astCores.end() && RenewCore(*it) ? &*it : nullptr;
}

void CAsyncResolver::EvResponseReceivedA(const CDnsPacket::SQuestion& rQuestion, CDnsPacket&& rResponse)
{
    PostToThread([this, stQuestion = rQuestion, response = std::move(rResponse)] { OnResponse(stQuestion, response); });
}

CAsyncResolver::CQueryPtr CAsyncResolver::FindAsker(const CDnsPacket::SQuestion& rQuestion)
{
    CQueryPtr query = m_lstQueries.begin();
    while (query && !(query->stQuestion == rQuestion))
    {
        ++query;
    }
    return query;
}

void CAsyncResolver::OnResponse(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse)
{
    if (SCore* const pstCore = FindCore(rQuestion)) // None when its core has just been given up.
    {
        std::erase(m_deqUnanswered, rQuestion);
        // An empty response counts as silence only when it took 500 ms or more: one after 40 ms is
        // not remembered, one after 5000 ms is.
        if (rResponse.lstAnswers.IsEmpty() && CTimer::GetSystemUpTimeMs() - pstCore->uSinceMs >= uPATIENCE_MS)
        {
            m_deqUnanswered.push_front(rQuestion);
            m_deqUnanswered.resize(std::min(m_deqUnanswered.size(), uMAX_UNANSWERED));
        }
        *pstCore = {pstCore->pCore, {}};
    }
    Answer(rQuestion, rResponse);
    AskNext();
}

// Ends because Notify either erases the request or gives it a question that it has not asked yet.
// The search starts from the front each time, since a user may have erased requests further on.
// rQuestion must not belong to a request, which changes here; it may be the core's own, as Cancel
// only posts AskNext and so leaves the cores' questions alone.
void CAsyncResolver::Answer(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse)
{
    // A user who is called may cancel any other request.
    while (const CQueryPtr query = FindAsker(rQuestion))
    {
        query->search.Add(rQuestion, rResponse);
        Notify(query);
    }
}

// Searches all that the request has gathered, from its first name on. The Find call also sets the
// question that is missing next, so it has to run before the other Notify looks at it.
void CAsyncResolver::Notify(CQueryPtr query)
{
    CDnsSearch& rSearch = query->search;
    const CString& rstrName = query->stRequest.strName;
    switch (query->stRequest.uType)
    {
    case CDnsPacket::ePTR:
        Notify(query, rSearch.FindHostNames(rstrName), &IAsyncResolverUser::EvGetHostByAddressResponse);
        break;
    case CDnsPacket::eSRV:
        Notify(query, rSearch.FindServices(rstrName, query->eFamily), &IAsyncResolverUser::EvGetServicesResponse);
        break;
    case CDnsPacket::eNAPTR:
        Notify(query, rSearch.FindPointers(rstrName, query->eFamily, query->vecServices),
               &IAsyncResolverUser::EvGetNamingAuthorityPointersResponse);
        break;
    default:
        Notify(query, rSearch.FindAddresses(rstrName, query->eFamily),
               &IAsyncResolverUser::EvAsyncResolverUserResponseReceived);
    }
}

// Asks on while the answer is not complete, and then hands it over.
template <typename T>
void CAsyncResolver::Notify(CQueryPtr query, CList<T> lstAnswer, void (IAsyncResolverUser::*pfnEv)(CList<T>&, void*))
{
    const CDnsPacket::SQuestion& rNext = query->search.GetNextQuestion();
    if (!rNext.strName.IsEmpty() && query->uFollowUps < uMAX_FOLLOW_UPS)
    {
        JxTrace2(nullptr, g_stFrameworkResolver, "CAsyncResolver(%p)::%s-recursively querying for %s", this,
                 rNext.uType == CDnsPacket::eNAPTR ? "RetrievePointers"
                 : rNext.uType == CDnsPacket::eSRV ? "RetrieveServices"
                                                   : "RetrieveAddresses",
                 rNext.strName.CStr());
        ++query->uFollowUps;
        query->stQuestion = rNext;
        // It goes behind those that wait already. The callers of Answer run AskNext afterwards,
        // which asks the new question.
        m_lstQueries.MoveToLast(query);
        return;
    }
    // Copied out because the request goes before the user is called: the user may then cancel or
    // ask anew without meeting it.
    IAsyncResolverUser* const pUser = query->pUser;
    void* const pOpaque = query->pOpaque;
    const bool bComplete = query->search.IsAnswered();
    m_lstQueries.Erase(query);
    if (bComplete)
    {
        pUser->EvComplete(pOpaque);
    }
    (pUser->*pfnEv)(lstAnswer, pOpaque);
}

JxResult InitializeCAsyncResolver()
{
    CAsyncResolver* const pResolver = new CAsyncResolver;
    const JxResult res = pResolver->Activate();
    if (JxFailed(res))
    {
        pResolver->Release();
        return res;
    }
    // Published only when it is ready: the release here and the acquire in GetInstance let other
    // threads see a complete resolver.
    CAsyncResolver::ms_pInstance.store(pResolver, std::memory_order_release);
    return resS_OK;
}

void FinalizeCAsyncResolver()
{
    if (CAsyncResolver* const pResolver = CAsyncResolver::ms_pInstance.exchange(nullptr))
    {
        pResolver->Release();
    }
}

} // namespace JxTech
