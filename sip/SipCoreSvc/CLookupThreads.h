#pragma once

#include "Cap/CString.h"
#include "ECom/CEComPtr.h"

#include <array>
#include <functional>
#include <map>

namespace JxTech
{

// Where look-ups wait for their name servers, several at a time: a domain whose servers keep silent holds up no other.
//
// A stack has one, on its core thread.
class CLookupThreads
{
public:
    CLookupThreads();
    ~CLookupThreads() { ms_pThreads = nullptr; }
    CLookupThreads(const CLookupThreads&) = delete;
    CLookupThreads& operator=(const CLookupThreads&) = delete;

    // The thread for one more look-up of the host, and its end. Those of one host share a thread: requests to it keep
    // their order.
    static IEComUnknown* Begin(const CString& rstrHost);
    static void End(const CString& rstrHost);

    // Makes the call on the core thread, once all that was begun has been answered.
    void CallBehindAll(std::function<void()> call) const;

private:
    struct SThread
    {
        CEComPtr<IEComUnknown> m_thread;
        unsigned m_uLookups = 0;
    };
    struct SHost
    {
        SThread* m_pThread;
        unsigned m_uLookups = 0;
    };

    static inline CLookupThreads* ms_pThreads = nullptr;

    std::array<SThread, 4> m_astThreads; // As many as the resolver can ask at once.
    std::map<CString, SHost> m_mapHosts; // Those that are looked up.
};

} // namespace JxTech
