#pragma once

#include "SipCore/CoreThread.h"

#include <memory>

namespace JxTech
{

// The later calls of a plain object of the core thread: as its member, it drops those that the object does not live to
// see.
class CCorePoster
{
public:
    CCorePoster() = default;
    CCorePoster(const CCorePoster&) = delete;
    CCorePoster& operator=(const CCorePoster&) = delete;

    // For who calls back on the core thread and cannot be told not to.
    template <typename TCall>
    auto Guard(TCall call) const
    {
        return [alive = std::weak_ptr(m_pAlive), call = std::move(call)](auto&&... arguments) {
            if (!alive.expired())
            {
                call(std::forward<decltype(arguments)>(arguments)...);
            }
        };
    }

    template <typename TCall>
    void Post(TCall call) const
    {
        PostToCore(Guard(std::move(call)));
    }

    // Nothing runs any more, not even what is posted later.
    void Close() { m_pAlive.reset(); }

private:
    std::shared_ptr<bool> m_pAlive = std::make_shared<bool>();
};

} // namespace JxTech
