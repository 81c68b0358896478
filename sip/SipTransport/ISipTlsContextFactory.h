#pragma once

#include "Cap/CString.h"
#include "ECom/IEComUnknown.h"
#include "Network/CSocketAddr.h"

namespace JxTech
{

class CTlsContext;

inline constexpr SEComGuid CLSID_CSipTlsContextFactory{"CSipTlsContextFactory"};

// The TLS parameters of the SIP sockets: one context for each peer host name and one for each local address,
// with a default for all others. A change also reaches the open sockets that it concerns. Any thread.
//
// Host names are compared with regard to case. resFE_INVALID_STATE: the entry exists already, or does not exist.
class ISipTlsContextFactory : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ISipTlsContextFactory"};

    virtual JxResult SetDefaultClientTlsContext(const CTlsContext& rContext) = 0;
    virtual JxResult SetDefaultServerTlsContext(const CTlsContext& rContext) = 0;
    virtual JxResult AddClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext) = 0;
    virtual JxResult AddServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext) = 0;
    virtual JxResult UpdateClientTlsContext(const CString& rstrHostName, const CTlsContext& rContext) = 0;
    virtual JxResult UpdateServerTlsContext(const CSocketAddr& rLocalAddr, const CTlsContext& rContext) = 0;
    virtual JxResult RemoveClientTlsContext(const CString& rstrHostName) = 0;
    virtual JxResult RemoveServerTlsContext(const CSocketAddr& rLocalAddr) = 0;
    virtual JxResult GetDefaultClientTlsContext(CTlsContext& rContext) = 0;
    virtual JxResult GetDefaultServerTlsContext(CTlsContext& rContext) = 0;
    virtual JxResult GetClientTlsContext(const CString& rstrHostName, CTlsContext& rContext) = 0;
    virtual JxResult GetServerTlsContext(const CSocketAddr& rLocalAddr, CTlsContext& rContext) = 0;

protected:
    ~ISipTlsContextFactory() = default;
};

} // namespace JxTech
