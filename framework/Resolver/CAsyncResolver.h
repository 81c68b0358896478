#pragma once

#include "Resolver/CDnsSearch.h"
#include "Resolver/IAsyncResolverUser.h"
#include "ServicingThread/CallOnThread.h"

#include <atomic>

namespace JxTech
{

class CResolverCore;

// Finds addresses, names and services in the DNS, for any thread and without making it wait.
//
// Each request asks what a complete answer needs: the end of an alias, the addresses of a server. One question
// is out at a time; requests that have the same question share its answer.
class CAsyncResolver final : public CCallOnThread
{
public:
    // Null before InitializeCAsyncResolver and after FinalizeCAsyncResolver.
    static CAsyncResolver* GetInstance() { return ms_pInstance.load(std::memory_order_acquire); }

    // The answer comes through the user, who gets pOpaque back. Only what cannot be asked is refused at once.
    JxResult GetHostByNameA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque, CSocketAddr::EAddressFamily eFamily);
    JxResult GetHostByAddressA(const CSocketAddr& rAddress, IAsyncResolverUser* pUser, void* pOpaque);
    // In the order in which the servers are to be tried; those without an address of the family are left out.
    JxResult GetServicesA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque, CSocketAddr::EAddressFamily eFamily);
    // pvecServices names the services wanted; null or empty: all.
    JxResult GetNamingAuthorityPointersA(const CString& rstrName, IAsyncResolverUser* pUser, void* pOpaque,
                                         CSocketAddr::EAddressFamily eFamily, const CVector<CString>* pvecServices);

    // Forgets the user's requests with this value. Once it has returned, they call nobody.
    JxResult Cancel(IAsyncResolverUser* pUser, void* pOpaque);

private:
    friend class CResolverCore;
    friend JxResult InitializeCAsyncResolver();
    friend void FinalizeCAsyncResolver();

    struct SQuery
    {
        CDnsPacket::SQuestion stRequest;
        CSocketAddr::EAddressFamily eFamily;
        CVector<CString> vecServices;
        IAsyncResolverUser* pUser;
        void* pOpaque;
        CDnsPacket::SQuestion stQuestion; // Asked now.
        unsigned uFollowUps = 0;
        CDnsSearch search;
    };

    CAsyncResolver() = default;
    ~CAsyncResolver() override = default;

    JxResult Activate();
    void ReleasionFirstStep() override;

    JxResult RequestA(const char* pszOperation, SQuery query);
    void Start(SQuery& rQuery);

    // The core's answer to the question that was out.
    void EvResponseReceivedA(const CDnsPacket::SQuestion& rQuestion, CDnsPacket&& rResponse);
    void OnResponse(const CDnsPacket::SQuestion& rQuestion, const CDnsPacket& rResponse);
    void AskNext();
    void Notify(CList<SQuery>::SPtr query);
    template <typename TList>
    void Conclude(CList<SQuery>::SPtr query, TList lst, void (IAsyncResolverUser::*pfnEv)(TList&, void*));

    static inline std::atomic<CAsyncResolver*> ms_pInstance{nullptr};

    CResolverCore* m_pCore = nullptr;
    bool m_bAsking = false;
    CList<SQuery> m_lstQueries; // In the order in which their questions are asked.
};

JxResult InitializeCAsyncResolver();
void FinalizeCAsyncResolver();

} // namespace JxTech
