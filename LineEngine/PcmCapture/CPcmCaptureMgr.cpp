#include "PcmCapture/CPcmCaptureMgr.h"

#include "Basic/JxAssert.h"
#include "NlmCore/VornDiagnosticTrace.h"

namespace JxTech
{

namespace
{

// A packet begins with a block whose number is a multiple of this.
constexpr unsigned uBLOCKS_PER_PACKET = 6;
constexpr unsigned uPAYLOAD_SIZE = 240;
constexpr uint16_t uBOTH_STREAMS = 3;

} // namespace

CPcmCaptureMgr::CPcmCaptureMgr(int nEndPointIndex, const DIM_DIAG2_REQ_IF* pDiagIf)
    : m_nEndPointIndex(nEndPointIndex), m_pDiagIf(pDiagIf)
{
}

bool CPcmCaptureMgr::Initialize(const CSocketAddr& rPcmCaptureAddr, EPcmEncoding eEncoding)
{
    if (!JX_ASSERT(rPcmCaptureAddr.IsValidAddress()) || !JX_ASSERT(m_eState == eDISABLED) ||
        !Open(m_stIn, rPcmCaptureAddr) || !Open(m_stOut, rPcmCaptureAddr))
    {
        return false;
    }
    SetPcmEncoding(eEncoding);
    SetState(eREADY);
    return true;
}

bool CPcmCaptureMgr::Open(SStream& rstStream, const CSocketAddr& rAddress) const
{
    CUdpSocket& rSocket = rstStream.m_socket;
    rstStream.m_destination = rAddress;
    rstStream.m_destination.SetPort(static_cast<uint16_t>(rstStream.m_uBasePort + m_nEndPointIndex));
    rSocket.Close();
    // The tick of all calls must not wait for a capture.
    if (JxFailed(rSocket.Create(rAddress.GetAddressFamily())) || JxFailed(rSocket.SetBlocking(false)) ||
        JxFailed(rSocket.Bind(nullptr)))
    {
        return false;
    }
    const JxResult res = rSocket.SetUdpChecksum(false);
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG, "CUdpSocket::SetUdpChecksum() - %s",
                        JxSucceeded(res) ? "Success" : "Fail");
    return true;
}

void CPcmCaptureMgr::Start()
{
    if (m_eState == eREADY)
    {
        ConfigureTrace("Start", uBOTH_STREAMS);
        SetState(eRUNNING);
    }
}

void CPcmCaptureMgr::Stop()
{
    if (m_eState == eRUNNING)
    {
        ConfigureTrace("Stop", 0);
        SetState(eREADY);
    }
}

void CPcmCaptureMgr::ConfigureTrace(const char* pszOperation, uint16_t uStreams) const
{
    const DIM_DIAG_TRACE_CONFIG stConfig{.valid_params = 1, .mask = uBOTH_STREAMS, .stream_type = uStreams};
    if (const int nError = m_pDiagIf->dim_api_diag_trace_config2(static_cast<uint16_t>(m_nEndPointIndex), 0, &stConfig))
    {
        VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_ERROR, "EP%d: %s diag_trace_config2 error = %d",
                            m_nEndPointIndex + 1, pszOperation, nError);
    }
}

void CPcmCaptureMgr::SetPcmEncoding(EPcmEncoding eEncoding)
{
    m_uPayloadType = eEncoding == ePCM_ENCODING_ULAW ? uRTP_PAYLOAD_TYPE_PCMU : uRTP_PAYLOAD_TYPE_PCMA;
}

void CPcmCaptureMgr::SetState(EState eState)
{
    static constexpr const char* s_apszNAMES[] = {"DISABLE", "READY", "RUNNING"};
    VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_DEBUG, "EP%d PCM capture state changed from %s to %s.",
                        m_nEndPointIndex + 1, s_apszNAMES[m_eState], s_apszNAMES[eState]);
    m_eState = eState;
}

void CPcmCaptureMgr::Send(SStream& rstStream, std::span<const uint8_t> block, uint16_t uBlockSeq) const
{
    if (m_eState != eRUNNING)
    {
        return;
    }
    std::unique_ptr<CRtpPacket>& rpPacket = rstStream.m_pPacket;
    const bool bFirstOfPacket = uBlockSeq % uBLOCKS_PER_PACKET == 0;
    if (rstStream.m_uLastBlockSeq != 0 && uBlockSeq != rstStream.m_uLastBlockSeq + 1 && !bFirstOfPacket)
    {
        VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_WARNING,
                            "SendPcm%s: Internal PCM%s packet loss. Resync in progress (unSeqNum=%d).",
                            rstStream.m_pszName, rstStream.m_pszUpperName, uBlockSeq);
        rpPacket.reset();
        return;
    }

    if (rpPacket == nullptr || bFirstOfPacket)
    {
        BeginPacket(rstStream, uBlockSeq);
    }
    rstStream.m_uLastBlockSeq = uBlockSeq;
    if (rpPacket != nullptr && rpPacket->Append(block) && rpPacket->GetPayloadSize() >= uPAYLOAD_SIZE)
    {
        unsigned uSent = 0;
        rstStream.m_socket.SendTo(rpPacket->BeginHeader(), rpPacket->GetSize(), &uSent, &rstStream.m_destination);
        rpPacket.reset();
    }
}

// The numbers of the stream have a gap where blocks were lost.
void CPcmCaptureMgr::BeginPacket(SStream& rstStream, uint16_t uBlockSeq) const
{
    const unsigned uLast = rstStream.m_uLastBlockSeq;
    rstStream.m_uRtpSeq += uLast <= uBlockSeq ? uBlockSeq / uBLOCKS_PER_PACKET - uLast / uBLOCKS_PER_PACKET
                                              : (uBlockSeq + 0x10000 - uLast) / uBLOCKS_PER_PACKET;

    rstStream.m_pPacket.reset();
    rstStream.m_pPacket = CRtpPacket::Allocate();
    if (rstStream.m_pPacket == nullptr)
    {
        VornDiagnosticTrace(ePACKAGE_END_POINT, eTRACE_ERROR, "Failed to instantiate PCM_%s CRtpPacket",
                            rstStream.m_pszUpperName);
        return;
    }
    rstStream.m_pPacket->WriteHeader(m_uPayloadType, rstStream.m_uRtpSeq, 0, 0);
}

} // namespace JxTech
