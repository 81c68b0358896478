#pragma once

#include "ECom/CEComPtr.h"
#include "Resolver/CAsyncResolver.h"

#include <functional>
#include <map>
#include <set>

namespace JxTech
{

// Where look-ups wait for their name servers, several at a time: a domain whose servers keep silent holds up no other.
//
// Names that peers have given, in a Contact say, have threads of their own: however many of them keep silent, a name
// that the operator has set does not wait for them.
//
// A stack has one, on its core thread.
class CLookupThreads
{
public:
    struct SHost
    {
        std::strong_ordering operator<=>(const SHost&) const = default;

        bool m_bOfPeer;
        CString m_strName;
    };

    CLookupThreads();
    ~CLookupThreads() { ms_pThreads = nullptr; }
    CLookupThreads(const CLookupThreads&) = delete;
    CLookupThreads& operator=(const CLookupThreads&) = delete;

    // What the unit has once looked up for itself stays the operator's, whoever names it later.
    static SHost Identify(const CString& rstrName, bool bNamedByPeer);

    // The thread for one more look-up of the host, and its end. Those of one host share a thread: requests to it keep
    // their order.
    static IEComUnknown* Begin(const SHost& rstHost);
    static void End(const SHost& rstHost);

    // Makes the call on the core thread, once all that was begun has been answered.
    void CallBehindAll(std::function<void()> call) const;

private:
    struct SThread
    {
        CEComPtr<IEComUnknown> m_thread;
        unsigned m_uLookups = 0;
    };
    struct SWork
    {
        SThread* m_pThread;
        unsigned m_uLookups = 0;
    };

    static constexpr size_t uTHREADS_OF_PEERS = CAsyncResolver::uMAX_QUESTIONS / 2; // The first ones.
    static constexpr size_t uMAX_OWN_NAMES = 1000;

    static inline CLookupThreads* ms_pThreads = nullptr;

    std::array<SThread, CAsyncResolver::uMAX_QUESTIONS> m_astThreads;
    std::map<SHost, SWork> m_mapWork; // What is being looked up.
    std::set<CString> m_setOwnNames;
};

} // namespace JxTech
