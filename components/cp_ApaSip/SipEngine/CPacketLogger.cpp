#include "SipEngine/CPacketLogger.h"

#include "NlmCore/VornDiagnosticTrace.h"
#include "Resolver/CAsyncResolver.h"
#include "SipBase/SipText.h"

namespace JxTech
{

namespace
{

constexpr unsigned uTIMER_LOOK_UP = 0;
constexpr uint64_t uLOOK_UP_INTERVAL_MS = 60000; // Whether the last one has found the collector or not.

} // namespace

void CPacketLogger::SetUdpLoggingA(bool bEnable, const CFqdn& rCollector)
{
    PostToThread([=, this] {
        m_bUdpEnabled = bEnable;
        m_collector = rCollector;
        CancelLookUp();
        m_socket.reset();
        if (HasCollector())
        {
            FindCollector();
        }
        ApplyLoggingSettings();
    });
}

void CPacketLogger::SetTracesA(bool bEnable)
{
    PostToThread([=, this] {
        m_bTracesEnabled = bEnable;
        ApplyLoggingSettings();
    });
}

void CPacketLogger::ReleasionFirstStep()
{
    CancelLookUp();
    CCallOnThread::ReleasionFirstStep();
}

void CPacketLogger::ApplyLoggingSettings()
{
    if (m_bUdpEnabled)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_INFO,
                            HasCollector() ? "Sip signaling logging will be sent to %s:%d."
                                           : "Error setting up Sip signaling logging to %s:%d.",
                            m_collector.GetHost().CStr(), m_collector.GetPort());
    }
    if (m_bTracesEnabled)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_INFO, "Sip signaling logs diagnostic traces enabled.");
    }
    const bool bWanted = m_bTracesEnabled || HasCollector();
    if (!bWanted)
    {
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_INFO, "Sip signaling logging disabled.");
    }
    m_coreConfig->SetDataLogger(bWanted ? static_cast<ISipDataLogger*>(this) : nullptr);
}

// The collector's address

void CPacketLogger::FindCollector()
{
    m_bLookUpDue = false;
    if (const std::optional<CSocketAddr> address = ToSocketAddr(m_collector))
    {
        SetCollectorAddress(address);
        return;
    }
    LookUp(CSocketAddr::eINET6);
}

void CPacketLogger::LookUp(CSocketAddr::EAddressFamily eFamily)
{
    m_eLookUpFamily = eFamily;
    CAsyncResolver* const pResolver = CAsyncResolver::GetInstance();
    if (pResolver == nullptr ||
        JxFailed(pResolver->GetHostByNameA(m_collector.GetHost(), this, reinterpret_cast<void*>(++m_uLookUp), eFamily)))
    {
        SetCollectorAddress(std::nullopt);
    }
}

void CPacketLogger::CancelLookUp()
{
    if (CAsyncResolver* const pResolver = CAsyncResolver::GetInstance())
    {
        pResolver->Cancel(this, reinterpret_cast<void*>(m_uLookUp++));
    }
    StopTimer(uTIMER_LOOK_UP);
}

void CPacketLogger::EvAsyncResolverUserResponseReceived(CList<CSocketAddr>& rlstAddresses, void* pOpaque)
{
    const auto address = rlstAddresses.IsEmpty() ? std::nullopt : std::optional(*rlstAddresses.begin());
    PostToThread([=, this] {
        if (reinterpret_cast<uintptr_t>(pOpaque) != m_uLookUp)
        {
            return;
        }
        if (!address && m_eLookUpFamily == CSocketAddr::eINET6)
        {
            LookUp(CSocketAddr::eINET);
            return;
        }
        SetCollectorAddress(address);
    });
}

void CPacketLogger::SetCollectorAddress(const std::optional<CSocketAddr>& rAddress)
{
    m_pITimerService->StartTimer(this, uTIMER_LOOK_UP, uLOOK_UP_INTERVAL_MS, nullptr, ITimerService::eONCE);
    if (!rAddress || rAddress->GetAddressFamily() != m_collectorAddress.GetAddressFamily())
    {
        m_socket.reset();
    }
    if (!rAddress)
    {
        return;
    }

    m_collectorAddress = *rAddress;
    m_collectorAddress.SetPort(m_collector.GetPort());
    if (m_socket)
    {
        return;
    }
    const CSocketAddr::EAddressFamily eFamily = rAddress->GetAddressFamily();
    const bool bCreated = JxSucceeded(m_socket.emplace().Create(eFamily));
    if (!bCreated || JxFailed(m_socket->Bind(&CSocketAddr::AnyAddress(eFamily), nullptr)))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_ERROR, "CPacketLogger::LogRawData - Cannot %s socket",
                            bCreated ? "bind" : "create");
        m_socket.reset();
        return;
    }
    m_socket->SetBlocking(false);
}

void CPacketLogger::EvTimerServiceMgrAwaken(bool bStopped, unsigned, void*)
{
    m_bLookUpDue = m_bLookUpDue || !bStopped;
}

// Messages

void CPacketLogger::LogRawData(bool bSent, const CSocketAddr& rLocalAddress, const CSocketAddr& rPeerAddress,
                               const CBlob& rblob, unsigned uSize)
{
    if (m_bLookUpDue && HasCollector())
    {
        FindCollector(); // Until the answer comes, the former address serves.
    }
    if (!m_socket && !m_bTracesEnabled)
    {
        return;
    }

    m_blobText.EraseAll();
    m_blobText.Append('[' + ConvertToDisplay(ToFqdn(rLocalAddress)) +
                      (bSent ? "] Sending SIP packet to: " : "] Received SIP packet from: ") +
                      ConvertToDisplay(ToFqdn(rPeerAddress)) + "\r\n");
    m_blobText.Append(rblob.View().substr(0, uSize));
    if (m_socket)
    {
        SendToCollector();
    }
    if (m_bTracesEnabled)
    {
        TraceLines(bSent);
    }
}

void CPacketLogger::SendToCollector()
{
    unsigned uSent = 0;
    if (JxFailed(m_socket->SendTo(m_blobText.GetFirstIndexPtr(), m_blobText.GetSize(), &uSent, &m_collectorAddress)))
    {
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_ERROR, "CPacketLogger::LogRawData - Cannot send");
    }
}

void CPacketLogger::TraceLines(bool bSent) const
{
    std::string_view rest = m_blobText.View();
    for (size_t uEnd = rest.find('\n'); uEnd != rest.npos; uEnd = rest.find('\n'))
    {
        const std::string_view line = rest.substr(0, uEnd);
        VornDiagnosticTrace(ePACKAGE_SIP_SIGNALING, eTRACE_DEBUG, "%c %.*s", bSent ? '>' : '<',
                            static_cast<int>(line.size() - line.ends_with('\r')), line.data());
        rest.remove_prefix(uEnd + 1);
    }
}

} // namespace JxTech
