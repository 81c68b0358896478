#pragma once

#include "Basic/CMutex.h"
#include "Kernel/CAliveObj.h"
#include "MediaTransport/IMediaPollThread.h"

#include <vector>

namespace JxTech
{

class IMohStreamReader
{
public:
    // Once in each tick, which is more than one period after the last when the thread was late.
    virtual void ReadMohStream(unsigned uPeriods) = 0;

protected:
    ~IMohStreamReader() = default;
};

// The thread of the voice path. Every 10 ms it lets the media transport read its sockets, polls the DSPs, runs the
// lines that have no signalling driver, and feeds the music on hold.
class CDimThread final : public CAliveObj, public IMediaPollThread
{
public:
    ~CDimThread() override { Stop(); }

    // Returns when the last tick is over. It does not start again.
    void Stop();

    // Held for a whole tick, before every other lock of the voice path. Who holds it is between two ticks.
    const CMutex& GetMutex() const { return m_mutex; }

    void SetDimPollFunction(void (*pfnPoll)(unsigned uElapsedMs));
    void SetOptimizationCallbacks(Callback pfnPollSockets, Callback pfnEnter, Callback pfnLeave,
                                  void* pContext) override;
    void ResetOptimizationCallbacks() override;
    void RegisterCallBack(Callback pfnCallback, void* pData); // For good.

    // These two never wait for a tick: their callers hold locks that a tick takes.
    void SetDimPollPeriod(unsigned uMs) { m_uDimPollPeriodMs = uMs; } // What the poll is told; the tick stays.
    void SetMohStreamReader(IMohStreamReader* pReader) { m_pMohStreamReader = pReader; }

private:
    struct SCallBack
    {
        void operator()() const
        {
            if (m_pfn != nullptr)
            {
                m_pfn(m_pData);
            }
        }

        Callback m_pfn = nullptr;
        void* m_pData = nullptr;
    };

    void Behavior() override;

    CMutex m_mutex{CMutex::EProtocol::ePRIORITY_INHERITANCE};
    SCallBack m_enterMedia;
    SCallBack m_pollSockets;
    void (*m_pfnDimPoll)(unsigned) = nullptr;
    SCallBack m_leaveMedia;
    std::vector<SCallBack> m_vecCallBacks;

    std::atomic<bool> m_bRunning = true;
    std::atomic<unsigned> m_uDimPollPeriodMs = 10;
    std::atomic<IMohStreamReader*> m_pMohStreamReader = nullptr;
};

} // namespace JxTech
