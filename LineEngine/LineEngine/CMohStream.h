#pragma once

#include "Cap/CString.h"
#include "MediaTransport/PacketSinks.h"
#include "VoiceDsp/CDimThread.h"

namespace JxTech
{

// Reads the music on hold from its pipe, as mu-law samples, and gives the same packet to every endpoint that listens,
// as if it came from the network.
//
// One thread calls it, beside the poll thread.
class CMohStream final : private IMohStreamReader
{
public:
    CMohStream(CDimThread& rPollThread, IRtpIncomingPacket& rSink) : m_rPollThread(rPollThread), m_rSink(rSink) {}
    ~CMohStream() { Close(); }

    // Once it has succeeded the pipe stays open, and the path is not looked at again.
    bool Open(const CString& rstrPath);
    void Close(); // When the poll thread has ended.

    // An endpoint is added once, however often it asks. False for one that does not listen.
    void Add(uint16_t uEndPointNumber);
    bool Remove(uint16_t uEndPointNumber);

    void ReadMohStream(unsigned uPeriods) override;

private:
    CDimThread& m_rPollThread;
    IRtpIncomingPacket& m_rSink;
    int m_nPipe = -1;

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::vector<uint16_t> m_vecListeners;

    // The poll thread's.
    unsigned m_uPeriodsDue = 0;
    unsigned m_uReadErrors = 0;
    uint16_t m_uSequence = 0;
    uint32_t m_uTimestamp = 0;
};

} // namespace JxTech
