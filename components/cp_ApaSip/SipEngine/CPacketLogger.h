#pragma once

#include "ECom/CEComPtr.h"
#include "Network/CFqdn.h"
#include "Network/CUdpSocket.h"
#include "Resolver/IAsyncResolverUser.h"
#include "ServicingThread/CallOnThread.h"
#include "SipCore/ISipCoreConfig.h"
#include "SipTransport/SipStackGlobals.h"

#include <optional>

namespace JxTech
{

// Copies every SIP message, as it has left or come, to a collector by UDP and into the traces, line by line.
//
// It lives on the transport thread, which never waits for the collector's name. Any thread may change the settings.
class CPacketLogger final : public CCallOnThread, private ISipDataLogger, private IAsyncResolverUser
{
public:
    explicit CPacketLogger(CEComPtr<ISipCoreConfig> coreConfig) : m_coreConfig(std::move(coreConfig)) {}

    void SetUdpLoggingA(bool bEnable, const CFqdn& rCollector);
    void SetTracesA(bool bEnable);

private:
    void ReleasionFirstStep() override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void LogRawData(bool bSent, const CSocketAddr& rLocalAddress, const CSocketAddr& rPeerAddress, const CBlob& rblob,
                    unsigned uSize) override;
    void LogPacket(bool bSent, const CSipPacket& rPacket) override {}

    void EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque) override;
    void EvGetHostByAddressResponse(CList<CString>&, void*) override {}
    void EvGetServicesResponse(CList<SSrvRecord>&, void*) override {}
    void EvGetNamingAuthorityPointersResponse(CList<SNaptrRecord>&, void*) override {}

    void ApplyLoggingSettings();
    bool HasCollector() const { return m_bUdpEnabled && !m_collector.IsEmpty() && m_collector.GetPort() != 0; }
    void FindCollector();
    void LookUp(CSocketAddr::EAddressFamily eFamily);
    void CancelLookUp();
    void SetCollectorAddress(const std::optional<CSocketAddr>& rAddress);
    void SendToCollector();
    void TraceLines(bool bSent) const;

    const CEComPtr<ISipCoreConfig> m_coreConfig;
    bool m_bUdpEnabled = false;
    bool m_bTracesEnabled = false;
    CFqdn m_collector;

    bool m_bLookUpDue = true;
    uintptr_t m_uLookUp = 0; // The number of the one whose answer counts.
    CSocketAddr::EAddressFamily m_eLookUpFamily = CSocketAddr::eINET6;
    CSocketAddr m_collectorAddress;
    std::optional<CUdpSocket> m_socket; // While the collector has an address.
    CBlob m_blobText;
};

} // namespace JxTech
