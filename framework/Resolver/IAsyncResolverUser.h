#pragma once

#include "Resolver/DnsRecords.h"

namespace JxTech
{

// Receives the answers of CAsyncResolver, on the resolver's thread. An empty list means that there is no
// answer; the lists live only for the call.
class IAsyncResolverUser
{
public:
    virtual void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque) = 0;
    virtual void EvGetHostByAddressResponse(CList<CString>& rlstNames, void* pOpaque) = 0;
    virtual void EvGetServicesResponse(CList<SSrvRecord>& rlstServices, void* pOpaque) = 0;
    virtual void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>& rlstPointers, void* pOpaque) = 0;
    // Before one of these, when the name servers have answered each question, if only that there is nothing.
    virtual void EvComplete(void* pOpaque) {}

protected:
    ~IAsyncResolverUser() = default;
};

} // namespace JxTech
