#pragma once

#include "Cap/CSingleton.h"
#include "Network/CFqdn.h"
#include "Network/CUdpSocket.h"
#include "Resolver/IAsyncResolverUser.h"

namespace JxTech
{

// Sends every trace line to a collector, each as a datagram that ends with the line's NUL.
//
// A line that cannot be sent is lost, and so is one that comes up while another is being sent.
class CUdpTracing final : public CSingleton<CUdpTracing>, public IAsyncResolverUser
{
public:
    // May wait for the collector's IPv4 address, which is asked for again each uRefreshMs. A null local address:
    // any. Calling it again changes the collector.
    static JxResult Enable(const CFqdn& rRemote, const CSocketAddr* pLocalAddress, unsigned uRefreshMs);
    // resFE_FAIL while it is not enabled.
    static JxResult Disable();

private:
    friend class CSingleton<CUdpTracing>;
    CUdpTracing() = default;

    static constexpr unsigned uMAX_ATTEMPTS = 5;

    JxResult InitializeInstance(const CFqdn& rRemote, const CSocketAddr* pLocalAddress, unsigned uRefreshMs);
    JxResult Open(const CSocketAddr& rRemoteAddress);
    void Send(const char* pszLine, size_t uLength);
    static void OutputHandler(uint32_t, const void*, const char* pszLine, size_t uLength)
    {
        Instance()->Send(pszLine, uLength);
    }

    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque) override;
    void EvGetHostByAddressResponse(CList<CString>&, void*) override {}
    void EvGetServicesResponse(CList<SSrvRecord>&, void*) override {}
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>&, void*) override {}

    CMutex m_mutex;
    CUdpSocket m_socket;
    CFqdn m_remote; // Empty while not enabled.
    CSocketAddr m_remoteAddress;
    CSocketAddr m_localAddress;
    uint64_t m_uResolvedMs = 0;
    unsigned m_uRefreshMs = 0;
    bool m_bBusy = false;
};

} // namespace JxTech
