#include "LineEngine/CMohStream.h"

#include "EndPoints/CEndPoint.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <unistd.h>

namespace JxTech
{

namespace
{

constexpr unsigned uPERIODS_PER_PACKET = 3;
constexpr unsigned uMAX_PERIODS_DUE = 15; // What is later than that no jitter buffer waits for.
constexpr size_t uSAMPLES_PER_PACKET = 240;
constexpr uint8_t uMU_LAW_SILENCE = 0xFF;
constexpr unsigned uERRORS_PER_TRACE = 120;

} // namespace

void CMohStream::Close()
{
    if (m_nPipe != -1)
    {
        close(std::exchange(m_nPipe, -1));
    }
}

bool CMohStream::Open(const CString& rstrPath)
{
    if (m_nPipe == -1)
    {
        // For writing too, so that it has no end while the player comes and goes.
        m_nPipe = open(RootedPath(rstrPath).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    }
    return m_nPipe != -1;
}

void CMohStream::Add(uint16_t uEndPointNumber)
{
    CMutexLock lock(m_mutex);
    std::erase(m_vecListeners, uEndPointNumber);
    m_vecListeners.push_back(uEndPointNumber);
    m_rPollThread.SetMohStreamReader(this);
}

bool CMohStream::Remove(uint16_t uEndPointNumber)
{
    CMutexLock lock(m_mutex);
    const bool bListened = std::erase(m_vecListeners, uEndPointNumber) != 0;
    if (m_vecListeners.empty())
    {
        m_rPollThread.SetMohStreamReader(nullptr);
    }
    return bListened;
}

void CMohStream::ReadMohStream(unsigned uPeriods)
{
    // The DSP plays on through a tick that was missed: unless that is made up for, its buffer runs dry in the end.
    m_uPeriodsDue = std::min(m_uPeriodsDue + uPeriods, uMAX_PERIODS_DUE);
    if (m_uPeriodsDue < uPERIODS_PER_PACKET)
    {
        return;
    }
    m_uPeriodsDue -= uPERIODS_PER_PACKET;

    std::array<uint8_t, uSAMPLES_PER_PACKET> auSamples;
    auSamples.fill(uMU_LAW_SILENCE);
    if (read(m_nPipe, auSamples.data(), auSamples.size()) > 0)
    {
        m_uReadErrors = 0;
    }
    else if (m_uReadErrors++ % uERRORS_PER_TRACE == 0)
    {
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG,
                            "Cannot read Music on hold pipe or pipe is empty (Error count = %u).", m_uReadErrors - 1);
    }

    CMutexLock lock(m_mutex);
    for (const uint16_t uEndPointNumber : m_vecListeners)
    {
        if (std::unique_ptr<CRtpPacket> pPacket = CRtpPacket::Allocate())
        {
            pPacket->WriteHeader(uRTP_PAYLOAD_TYPE_PCMU, m_uSequence, m_uTimestamp, 0);
            pPacket->Append(auSamples);
            m_rSink.ProcessIncomingPacket(uEndPointNumber, CEndPoint::uMOH_CONNECTION_ID, std::move(pPacket));
        }
    }
    ++m_uSequence;
    m_uTimestamp += uSAMPLES_PER_PACKET;
}

} // namespace JxTech
