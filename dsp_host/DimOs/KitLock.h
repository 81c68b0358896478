#pragma once

#include "Basic/CMutex.h"

namespace JxTech
{

// Holds the kit's one recursive lock to the end of the scope. It guards memory, queues and the records that the polling
// thread shares with those that make requests. No callback of the host or of a channel's user runs under it.
class [[nodiscard]] CKitLock
{
private:
    static inline const CMutex ms_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};

    CMutexLock m_lock{ms_mutex};
};

} // namespace JxTech
