#pragma once

#include "Basic/CMutex.h"

#include <atomic>
#include <new>

namespace JxTech
{

struct CSingletonBase
{
    // One recursive lock for the making of all singletons: a constructor may ask for another singleton.
    static inline CMutex ms_mutex;
};

// A process-wide T, made on first use and never destroyed: class CThing : public CSingleton<CThing>.
template <typename T>
class CSingleton
{
public:
    static T* Instance()
    {
        T* pInstance = ms_pInstance.load(std::memory_order_acquire);
        if (pInstance == nullptr)
        {
            CMutexLock lock(CSingletonBase::ms_mutex);
            pInstance = ms_pInstance.load(std::memory_order_relaxed);
            if (pInstance == nullptr)
            {
                pInstance = new (std::nothrow) T;
                ms_pInstance.store(pInstance, std::memory_order_release);
            }
        }
        return pInstance;
    }

    CSingleton(const CSingleton&) = delete;
    CSingleton& operator=(const CSingleton&) = delete;

protected:
    CSingleton() = default;
    ~CSingleton() = default;

private:
    static inline std::atomic<T*> ms_pInstance{nullptr};
};

} // namespace JxTech
