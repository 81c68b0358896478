#pragma once

#include "Cap/CSingleton.h"
#include "MediaTransport/IMediaPollThread.h"
#include "ServicingThread/CPollSocket.h"

namespace JxTech
{

// The RTP and T.38 sockets, which the DSP poll thread reads right before it polls the DSPs, and the media lock.
//
// That thread holds the lock for its whole tick, and every change of a connection holds it too: nothing else on a
// packet's way needs one. The set is used under it only.
class CPollMediaSocket : public CSingleton<CPollMediaSocket>, public CPollSocket
{
public:
    // A socket has two turns in a tick, and may pass over so much noise in each.
    static constexpr unsigned uMAX_DATAGRAMS_PER_TURN = 64;

    // Joins the thread's tick, and leaves it; a second call does nothing. Without the media lock, which the thread
    // takes after its own.
    void Initialize(IMediaPollThread& rPollThread);
    void Terminate();

    const CMutex& GetMediaLock() const { return m_mutex; }

    // Registers the socket for reading.
    JxResult Watch(int nSocket, IPolledSocketMgr& rMgr);

private:
    static void cbkPollSocket(void* pThis);
    static void cbkEnterCriticalSection(void* pThis);
    static void cbkExitCriticalSection(void* pThis);

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    std::atomic<IMediaPollThread*> m_pPollThread = nullptr;
};

// Holds the media lock from here to the end of the scope.
class [[nodiscard]] CMediaLock : CMutexLock
{
public:
    CMediaLock() : CMutexLock(CPollMediaSocket::Instance()->GetMediaLock()) {}
};

} // namespace JxTech
