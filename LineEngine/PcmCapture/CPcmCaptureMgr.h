#pragma once

#include "DimApi/DimRequests.h"
#include "MediaTransport/CRtpPacket.h"
#include "MediaTransport/EPcmEncoding.h"
#include "MediaTransport/Encodings.h"
#include "Network/CUdpSocket.h"

namespace JxTech
{

// Copies the samples of one DSP channel to a capture host, as two RTP streams: what comes from the line goes to port
// 5001, what goes to the line to port 6001, each plus the endpoint's index.
//
// It has no lock: its endpoint holds one around every call.
class CPcmCaptureMgr
{
public:
    // The index is also the channel's TCID.
    CPcmCaptureMgr(int nEndPointIndex, const DIM_DIAG2_REQ_IF* pDiagIf);

    bool Initialize(const CSocketAddr& rPcmCaptureAddr, EPcmEncoding eEncoding);
    // They switch the DSP's trace on and off.
    void Start();
    void Stop();
    void SetPcmEncoding(EPcmEncoding eEncoding);

    // One block of the DSP's trace, with its number.
    void SendPcmIn(std::span<const uint8_t> block, uint16_t uBlockSeq) { Send(m_stIn, block, uBlockSeq); }
    void SendPcmOut(std::span<const uint8_t> block, uint16_t uBlockSeq) { Send(m_stOut, block, uBlockSeq); }

private:
    enum EState
    {
        eDISABLED,
        eREADY,
        eRUNNING
    };

    struct SStream
    {
        const char* m_pszName;
        const char* m_pszUpperName;
        uint16_t m_uBasePort;
        CUdpSocket m_socket{};
        CSocketAddr m_destination{};
        std::unique_ptr<CRtpPacket> m_pPacket{}; // Being filled.
        uint16_t m_uRtpSeq = 0;
        uint16_t m_uLastBlockSeq = 0; // 0: none yet.
    };

    bool Open(SStream& rstStream, const CSocketAddr& rAddress) const;
    void Send(SStream& rstStream, std::span<const uint8_t> block, uint16_t uBlockSeq) const;
    void BeginPacket(SStream& rstStream, uint16_t uBlockSeq) const;
    void ConfigureTrace(const char* pszOperation, uint16_t uStreams) const;
    void SetState(EState eState);

    const int m_nEndPointIndex;
    const DIM_DIAG2_REQ_IF* const m_pDiagIf;
    EState m_eState = eDISABLED;
    uint8_t m_uPayloadType = uRTP_PAYLOAD_TYPE_PCMA;
    SStream m_stIn{"In", "IN", 5001};
    SStream m_stOut{"Out", "OUT", 6001};
};

} // namespace JxTech
