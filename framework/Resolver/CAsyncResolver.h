#pragma once

#include "Basic/CMutex.h"
#include "Resolver/CDnsSearch.h"
#include "Resolver/IAsyncResolverUser.h"
#include "ServicingThread/CallOnThread.h"

#include <array>
#include <atomic>
#include <deque>

namespace JxTech
{

class CResolverCore;

// Finds addresses, names and services in the DNS, for any thread and without making it wait.
//
// A request asks on until its answer is complete: for the end of an alias, for the addresses of a server. The
// answer to a question serves every request that has the same one.
//
// A question that the name servers have last left unanswered is asked anew, but its requests wait for it only briefly:
// when the line is dead, not each of them finds that out by itself.
class CAsyncResolver final : public CCallOnThread
{
public:
    // At the same time: a domain whose name servers keep silent holds up no other.
    static constexpr unsigned uMAX_QUESTIONS = 8;

    // For the answer to a question that was last left unanswered.
    static constexpr unsigned uPATIENCE_MS = 500;

    // Null before the module is up and once it goes down.
    static CAsyncResolver* GetInstance() { return ms_pInstance.load(std::memory_order_acquire); }

    // The answer comes through the user, who gets pOpaque back. Only what cannot be asked is refused at once.
    JxResult GetHostByNameA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                            CSocketAddr::EAddressFamily eFamily);
    JxResult GetHostByAddressA(const CSocketAddr& rAddress, IAsyncResolverUser* pUser, void* pOpaque);
    // The servers in the order in which they are to be tried, each with its addresses of the family.
    JxResult GetServicesA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                          CSocketAddr::EAddressFamily eFamily);
    // pvecServices names the services wanted; null or empty: all.
    JxResult GetNamingAuthorityPointersA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                                         CSocketAddr::EAddressFamily eFamily, const CVector<CString>* pvecServices);

    // Drops the user's requests that have this value. Once it has returned, they call nobody.
    JxResult Cancel(IAsyncResolverUser* pUser, void* pOpaque);

    // For the core, whose thread it does not hold up.
    void EvResponseReceivedA(const CDnsPacket::SQuestion& rQuestion, CDnsPacket&& rResponse);

private:
    struct SQuery
    {
        CDnsPacket::SQuestion stRequest;
        CSocketAddr::EAddressFamily eFamily;
        IAsyncResolverUser* pUser;
        void* pOpaque;
        CVector<CString> vecServices;

        CDnsPacket::SQuestion stQuestion = stRequest; // The one asked now.
        unsigned uFollowUps = 0;
        CDnsSearch search{};
    };
    using CQueryPtr = CList<SQuery>::SPtr;

    struct SCore
    {
        CResolverCore* pCore = nullptr;
        CDnsPacket::SQuestion stQuestion; // The one that it asks; none: it is free.
        uint64_t uSinceMs = 0;
        bool bInVain = false; // Nobody waits for its answer any more.
    };

    friend JxResult InitializeCAsyncResolver();
    friend void FinalizeCAsyncResolver();
    JxResult Activate();
    void ReleasionFirstStep() override;

    JxResult RequestA(const char* pszOperation, const CString& rstrName, CDnsPacket::EType eType,
                      CSocketAddr::EAddressFamily eFamily, IAsyncResolverUser* pUser, void* pOpaque,
                      const CVector<CString>& rvecServices = {});
    bool RenewCore(SCore& rstCore);
    void StartNext();
    void Start(SQuery query);
    void AskNext();
    void Ask(SCore& rstCore, const CDnsPacket::SQuestion& rQuestion);
    void StartPatience(const SCore& rstCore, unsigned uMs);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    SCore* FindCore(const CDnsPacket::SQuestion& rQuestion);
    SCore* FindFreeCore();
    CQueryPtr FindAsker(const CDnsPacket::SQuestion& rQuestion); // The first in the list; null: nobody asks it.
    void OnResponse(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse);
    void Answer(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse);
    void Notify(CQueryPtr query);
    template <typename T>
    void Notify(CQueryPtr query, CList<T> lstAnswer, void (IAsyncResolverUser::*pfnEv)(CList<T>&, void*));

    static inline std::atomic<CAsyncResolver*> ms_pInstance{nullptr};

    CMutex m_mutexNew;
    std::deque<SQuery> m_deqNew; // On their way to the thread, where Cancel can reach them.

    std::array<SCore, uMAX_QUESTIONS> m_astCores;
    CList<SQuery> m_lstQueries;                        // In the order in which their questions are to be asked.
    std::deque<CDnsPacket::SQuestion> m_deqUnanswered; // The latest first.
};

JxResult InitializeCAsyncResolver();
void FinalizeCAsyncResolver();

} // namespace JxTech
