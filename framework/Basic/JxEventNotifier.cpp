#include "Basic/JxEventNotifier.h"

#include "Basic/CMutex.h"

#include <algorithm>
#include <vector>

namespace JxTech
{

namespace
{

struct SHandler
{
    JxEventHandler m_pfn;
    void* m_pOpaque;

    bool operator==(const SHandler&) const = default;
};

CMutex ms_mutex;
std::vector<SHandler> ms_vecHandlers;

} // namespace

void JxEventNotifierAddHandler(JxEventHandler pfn, void* pOpaque)
{
    CMutexLock lock(ms_mutex);
    const SHandler stHandler = {pfn, pOpaque};
    if (std::ranges::find(ms_vecHandlers, stHandler) == ms_vecHandlers.end())
    {
        ms_vecHandlers.push_back(stHandler);
    }
}

void JxEventNotifierRemoveHandler(JxEventHandler pfn, void* pOpaque)
{
    CMutexLock lock(ms_mutex);
    std::erase(ms_vecHandlers, SHandler{pfn, pOpaque});
}

void JxEventNotify(unsigned uEvent, ...)
{
    CMutexLock lock(ms_mutex);
    // By copy: a handler may add or remove handlers.
    for (const SHandler& rstHandler : std::vector(ms_vecHandlers))
    {
        va_list arguments;
        va_start(arguments, uEvent);
        rstHandler.m_pfn(rstHandler.m_pOpaque, uEvent, arguments);
        va_end(arguments);
    }
}

JxResult InitializeJxEventNotifier()
{
    return resS_OK;
}

void FinalizeJxEventNotifier()
{
    CMutexLock lock(ms_mutex);
    ms_vecHandlers = {};
}

} // namespace JxTech
