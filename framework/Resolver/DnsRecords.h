#pragma once

#include "Cap/CList.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

// A server of a service.
struct SSrvRecord
{
    uint16_t uPriority = 0; // The lowest is asked first.
    uint16_t uWeight = 0;   // Its share among those of one priority.
    uint16_t uPort = 0;
    CString strTarget;
    CList<CSocketAddr> lstSocketAddr; // What the target resolves to, without a port.
};

// A way to reach a domain: a service, with the servers that offer it.
struct SNaptrRecord
{
    uint16_t uOrder = 0;
    uint16_t uPreference = 0;
    CString strFlags;
    CString strService; // "SIP+D2U", ...
    CString strRegexp;
    CString strReplacement;
    CList<SSrvRecord> lstSrvRecord;
};

} // namespace JxTech
