#include "T38/CT38Session.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "T38/CASN1Handler.h"

namespace JxTech
{

JxResult CT38Session::Open(const SSettings& rstSettings, const CSocketAddr& rPeerAddr, EMode eMode,
                           CSocketAddr& rLocalAddr)
{
    CMutexLock lock(m_mutex);
    if (m_bOpen)
    {
        return resFE_FAIL;
    }
    m_stSettings = rstSettings;
    if (const JxResult res = OpenSocket(rPeerAddr.GetAddressFamily(), rLocalAddr); JxFailed(res))
    {
        VornDiagnosticTrace(ePACKAGE_T38, eTRACE_ERROR, "Cannot open connection on T.38 port %d",
                            rstSettings.m_uLocalPort);
        m_socket.Close();
        rLocalAddr.Reset();
        return res;
    }
    m_bOpen = true;
    m_statistics = {};
    Modify(rPeerAddr, eMode);
    return m_t38.StartRedundancySession(rstSettings.m_uProtectionLevel);
}

JxResult CT38Session::OpenSocket(CSocketAddr::EAddressFamily eFamily, CSocketAddr& rLocalAddr)
{
    const CT38Connection::SMarks& rstMarks = m_stSettings.m_stMarks;
    CSocketAddr address = CSocketAddr::AnyAddress(eFamily);
    address.SetPort(m_stSettings.m_uLocalPort);

    JxResult res = m_socket.Create(eFamily);
    res = JxFailed(res) ? res : m_socket.SetBlocking(false);
    res = JxFailed(res) ? res : m_socket.Bind(&address, &rLocalAddr);
    res = JxFailed(res) ? res : m_socket.SetTos(rstMarks.m_uTos);
    res = JxFailed(res) ? res : m_socket.SetTrafficClass(rstMarks.m_uTrafficClass);
    if (JxFailed(res))
    {
        return res;
    }
    // Only the board's kernel knows this mark; a fax goes through without it.
    m_socket.Set8021QUserPriority(rstMarks.m_bUserPriority, rstMarks.m_uUserPriority);
    return CPollMediaSocket::Instance()->Watch(m_socket.GetHandle(), *this);
}

void CT38Session::Modify(const CSocketAddr& rPeerAddr, EMode eMode)
{
    CMutexLock lock(m_mutex);
    m_peerAddr = rPeerAddr;
    m_uPeerSequence.reset();
    m_eMode = eMode;
    if (Sends())
    {
        // A machine that only listens at first would hear nothing through a firewall (RFC 6263, 4.1).
        constexpr uint8_t uNOTHING = 0;
        unsigned uSent = 0;
        m_socket.SendTo(&uNOTHING, 0, &uSent, &m_peerAddr);
    }
}

// All under the mutex: a keep-alive from another thread must not find a descriptor that is another call's by then.
void CT38Session::Close()
{
    CMutexLock lock(m_mutex);
    if (std::exchange(m_bOpen, false))
    {
        CPollMediaSocket::Instance()->UnregisterSocket(m_socket.GetHandle(), nullptr);
        m_socket.Close();
        m_t38.StopSession();
        m_eMode = eINACTIVE;
        m_blobToRetransmit = {};
    }
}

CRtpConnectionStatistics CT38Session::GetStatistics() const
{
    CMutexLock lock(m_mutex);
    return m_statistics;
}

void CT38Session::ProcessOutgoingPacket(std::span<const uint8_t> ifp, unsigned uDuplicates,
                                        IT38OutgoingPacket::ET38FrameType eFrameType)
{
    CMutexLock lock(m_mutex);
    if (!Sends() || (eFrameType == IT38OutgoingPacket::eFRAME_INITIAL && m_t38.HasSent()) ||
        !JX_ASSERT(ifp.size() <= CASN1Handler::uMAX_LENGTH))
    {
        return;
    }

    const CBlob& rblobDatagram = m_t38.CreateOutgoingPacket(ifp);
    for (unsigned u = 0; u <= uDuplicates; ++u)
    {
        Send(rblobDatagram.Span());
    }
    m_blobToRetransmit.EraseAll();
    if (eFrameType != IT38OutgoingPacket::eFRAME_NOT_REPEATED && eFrameType != IT38OutgoingPacket::eFRAME_NONE)
    {
        m_blobToRetransmit.Append(rblobDatagram.View());
    }
}

void CT38Session::RepeatOutgoingPacket()
{
    CMutexLock lock(m_mutex);
    if (m_bOpen && !Sends())
    {
        VornDiagnosticTrace(ePACKAGE_T38, eTRACE_DEBUG, "T38 not Send or SendRecv - T38 Not retransmited");
    }
    else if (!m_blobToRetransmit.IsEmpty())
    {
        Send(m_blobToRetransmit.Span());
        VornDiagnosticTrace(ePACKAGE_T38, eTRACE_DEBUG, "T38 retransmited");
    }
}

void CT38Session::Send(std::span<const uint8_t> datagram)
{
    const auto uSize = static_cast<unsigned>(datagram.size());
    unsigned uSent = 0;
    m_socket.SendTo(datagram.data(), uSize, &uSent, &m_peerAddr);
    ++m_statistics.m_uPacketsSent;
    m_statistics.m_uOctetsSent += uSize;
}

// As with RTP, what is of no use does not take one of the socket's two turns in a tick.
void CT38Session::EvPolledSocketMgrAwaken(int, unsigned, void*)
{
    constexpr unsigned uMAX_DATAGRAM_SIZE = 4096;

    uint8_t auBuffer[uMAX_DATAGRAM_SIZE];
    for (unsigned u = 0; u < CPollMediaSocket::uMAX_DATAGRAMS_PER_TURN; ++u)
    {
        unsigned uSize = 0;
        CSocketAddr sender;
        if (JxFailed(m_socket.RecvFrom(auBuffer, sizeof auBuffer, &uSize, &sender)))
        {
            return;
        }
        if (const std::span<const uint8_t> datagram(auBuffer, uSize); IsHeard(datagram, sender))
        {
            // Without the mutex: the line may answer, and takes its own lock first when it sends.
            if (TakeIncoming(datagram))
            {
                m_stSettings.m_pPacketCtrl->ProcessIncomingPacket(m_stSettings.m_uChannelId, GetSessionId(), datagram,
                                                                  sender == m_peerAddr);
            }
            return;
        }
    }
}

// Anybody may send, as a peer behind NAT must. But one stray packet ends a fax, so from another address than the
// peer's it must be UDPTL, and go on with the numbers that have come from there.
bool CT38Session::IsHeard(std::span<const uint8_t> datagram, const CSocketAddr& rSender)
{
    constexpr int nMAX_GAP = 64;

    const uint16_t uSequence = CByteReader(datagram).Read<uint16_t>();
    const bool bFromPeer = rSender == m_peerAddr;
    const bool bFollows = m_uPeerSequence && std::abs(static_cast<int16_t>(uSequence - *m_uPeerSequence)) <= nMAX_GAP;
    if (datagram.empty() || (!bFromPeer && (!CASN1Handler::IsUDPTL(datagram) || (m_uPeerSequence && !bFollows))))
    {
        return false;
    }
    if (bFromPeer || bFollows)
    {
        m_uPeerSequence = uSequence;
    }
    return true;
}

bool CT38Session::TakeIncoming(std::span<const uint8_t> datagram)
{
    CMutexLock lock(m_mutex);
    if (m_eMode == eLOOPBACK)
    {
        Send(datagram);
        return false;
    }
    if (m_eMode != eRECV_ONLY && m_eMode != eSEND_RECV)
    {
        VornDiagnosticTrace(ePACKAGE_T38, eTRACE_ERROR, "Unsuported T38 Mode");
        return false;
    }
    if (m_statistics.m_uPacketsReceived++ == 0)
    {
        VornDiagnosticTrace(ePACKAGE_T38, eTRACE_DEBUG, "GetPacketReceived was 0. New sequence is starting seq=%d",
                            CByteReader(datagram).Read<uint16_t>());
    }
    m_statistics.m_uOctetsReceived += static_cast<uint32_t>(datagram.size());
    return true;
}

} // namespace JxTech
