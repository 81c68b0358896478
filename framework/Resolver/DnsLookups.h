#pragma once

#include "Cap/CVector.h"
#include "Kernel/CSemaphore.h"
#include "Resolver/DnsRecords.h"

// Look-ups for threads that may wait. Never to be called from a callback of the asynchronous resolver.
//
// They answer whether something was found; otherwise the list is left as it was. Name servers that keep silent take
// half a minute: who cannot wait for that says how long. *pbComplete becomes true when they have answered each
// question, if only that there is nothing.
namespace JxTech
{

// The addresses take the place of what was in the list. A numeric name is answered without a look-up.
bool GetHostByName(const char* pszName, CList<CSocketAddr>& rlstAddresses, CSocketAddr::EAddressFamily eFamily,
                   uint64_t uTimeoutMs = CSemaphore::uFOREVER);
// The first of them.
bool GetHostByName(const char* pszName, CSocketAddr& rAddress, CSocketAddr::EAddressFamily eFamily,
                   uint64_t uTimeoutMs = CSemaphore::uFOREVER);

// Appends the servers in the order in which they are to be tried, each with its addresses of the family.
bool GetSrvRecord(const char* pszName, CList<SSrvRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily,
                  uint64_t uTimeoutMs = CSemaphore::uFOREVER, bool* pbComplete = nullptr);
// Of "_service._protocol.domain".
bool GetSrvRecord(const char* pszService, const char* pszProtocol, const char* pszDomain,
                  CList<SSrvRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily);

// Appends the services of the domain, the preferred ones first, each with its servers. pvecServices names the
// services wanted; null or empty: all.
bool GetNaptrRecord(const char* pszDomain, CList<SNaptrRecord>& rlstRecords, CSocketAddr::EAddressFamily eFamily,
                    const CVector<CString>* pvecServices, uint64_t uTimeoutMs = CSemaphore::uFOREVER,
                    bool* pbComplete = nullptr);

// The name with its NUL must fit uSize.
bool GetHostNameByAddress(const CSocketAddr& rAddress, unsigned uSize, char* pszName);

} // namespace JxTech
