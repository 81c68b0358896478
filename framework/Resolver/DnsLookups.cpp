/*
 * Turns the callbacks of CAsyncResolver into calls that block until the answer is there. Each
 * look-up wraps its request in a lambda, which CAnswerWaiter starts with itself as the user and a
 * local list as the opaque pointer. The callback moves the answer into that list and wakes the
 * caller. Only a successful look-up touches the caller's own list.
 */
#include "Resolver/DnsLookups.h"

#include "Resolver/CAsyncResolver.h"

#include <cstring>

namespace JxTech
{

namespace
{

// Waits for the answer to one request, whose value is the list that the answer goes into.
class CAnswerWaiter final : public IAsyncResolverUser
{
public:
    explicit CAnswerWaiter(bool* pbComplete = nullptr) : m_pbComplete(pbComplete) {}

    // Whether the answer held something.
    template <typename T, typename TRequest>
    bool Ask(CList<T>& rlst, const TRequest& request, uint64_t uTimeoutMs = CSemaphore::uFOREVER)
    {
        CAsyncResolver* const pResolver = CAsyncResolver::GetInstance();
        if (pResolver == nullptr || JxFailed(request(*pResolver, this, &rlst)))
        {
            return false;
        }
        // After a timeout the request is withdrawn, and a successful Cancel ends the loop. If
        // Cancel fails, it waits again, because the waiter and the list belong to the calling
        // thread and must outlive a callback that is still to come.
        while (!m_semAnswered.Wait(uTimeoutMs) && JxFailed(pResolver->Cancel(this, &rlst)))
        {
        }
        return !rlst.IsEmpty();
    }

private:
    // The opaque pointer is cast back without a check, so T must be the element type of the list
    // given to Ask.
    template <typename T>
    void Keep(CList<T>& rlst, void* pOpaque)
    {
        *static_cast<CList<T>*>(pOpaque) = std::move(rlst);
        // Signalled after the move, as the waiting thread reads the list as soon as it wakes.
        m_semAnswered.Signal();
    }
    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlst, void* pOpaque) override { Keep(rlst, pOpaque); }
    void EvGetHostByAddressResponse(CList<CString>& rlst, void* pOpaque) override { Keep(rlst, pOpaque); }
    void EvGetServicesResponse(CList<SSrvRecord>& rlst, void* pOpaque) override { Keep(rlst, pOpaque); }
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>& rlst, void* pOpaque) override
    {
        Keep(rlst, pOpaque);
    }
    void EvComplete(void*) override
    {
        // Written before the answer's signal, so the caller can read the flag once Ask has
        // returned.
        if (m_pbComplete != nullptr)
        {
            *m_pbComplete = true;
        }
    }

    const CBinarySemaphore m_semAnswered{0};
    bool* const m_pbComplete;
};

} // namespace

bool GetHostByName(const char* pszName, CList<CSocketAddr>& rlstAddresses, CSocketAddr::EAddressFamily eFamily,
                   uint64_t uTimeoutMs)
{
    CList<CSocketAddr> lst;
    // The pack takes the two arguments that Ask supplies, the waiter and the list, and places them
    // in the middle of the resolver's call.
    const auto request = [&](CAsyncResolver& rResolver, auto... user) {
        return rResolver.GetHostByNameA(pszName, user..., eFamily);
    };
    if (!CAnswerWaiter().Ask(lst, request, uTimeoutMs))
    {
        return false;
    }
    rlstAddresses = std::move(lst);
    return true;
}

bool GetHostByName(const char* pszName, CSocketAddr& rAddress, CSocketAddr::EAddressFamily eFamily, uint64_t uTimeoutMs)
{
    CList<CSocketAddr> lst;
    if (!GetHostByName(pszName, lst, eFamily, uTimeoutMs))
    {
        return false;
    }
    // The list has a first element here, since success means that it is not empty.
    rAddress = *lst[0];
    return true;
}

bool GetSrvRecord(const char* pszName, CList<SSrvRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily,
                  uint64_t uTimeoutMs, bool* pbComplete)
{
    CList<SSrvRecord> lst;
    const auto request = [&](CAsyncResolver& rResolver, auto... user) {
        return rResolver.GetServicesA(pszName, user..., eFamily);
    };
    // Inserted at the present end, so earlier records keep their places. A failed merge also
    // counts as a failed look-up.
    return CAnswerWaiter(pbComplete).Ask(lst, request, uTimeoutMs) &&
           JxSucceeded(rlstRecords.Merge(rlstRecords.GetSize(), lst));
}

bool GetSrvRecord(const char* pszService, const char* pszProtocol, const char* pszDomain,
                  CList<SSrvRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily)
{
    CString strName;
    for (const char* pszPart : {pszService, pszProtocol, pszDomain})
    {
        // An empty protocol would otherwise lead to a question for "_sip._.example.com".
        if (pszPart == nullptr || *pszPart == '\0')
        {
            return false;
        }
    }
    strName.Format(0, "_%s._%s.%s", pszService, pszProtocol, pszDomain);
    return GetSrvRecord(strName.CStr(), rlstRecords, eFamily);
}

bool GetNaptrRecord(const char* pszDomain, CList<SNaptrRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily,
                    const CVector<CString>* pvecServices, uint64_t uTimeoutMs, bool* pbComplete)
{
    CList<SNaptrRecord> lst;
    const auto request = [&](CAsyncResolver& rResolver, auto... user) {
        return rResolver.GetNamingAuthorityPointersA(pszDomain, user..., eFamily, pvecServices);
    };
    return CAnswerWaiter(pbComplete).Ask(lst, request, uTimeoutMs) &&
           JxSucceeded(rlstRecords.Merge(rlstRecords.GetSize(), lst));
}

bool GetHostNameByAddress(const CSocketAddr& rAddress, unsigned uSize, char* pszName)
{
    CList<CString> lst;
    const auto request = [&](CAsyncResolver& rResolver, auto... user) {
        return rResolver.GetHostByAddressA(rAddress, user...);
    };
    // The strict limit leaves room for the NUL: "four.test" has nine characters and needs a uSize
    // of 10.
    if (!CAnswerWaiter().Ask(lst, request) || lst[0]->GetSize() >= uSize)
    {
        return false;
    }
    std::memcpy(pszName, lst[0]->CStr(), lst[0]->GetSize() + 1);
    return true;
}

} // namespace JxTech
