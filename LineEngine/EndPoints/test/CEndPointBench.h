#pragma once

#include "EndPoints/CIsdnEndPoint.h"
#include "EndPoints/CPotsEndPoint.h"
#include "EndPoints/CPstnEndPoint.h"
#include "LineControl/LineControls.h"
#include "LineProvision/testing/CPortsOnly.h"
#include "MediaTransport/testing/MediaBench.h"
#include "RtpEngine/CRtpEngine.h"
#include "VoiceDsp/CDsp.h"
#include "platform/testing/CBoardCopy.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>

namespace JxTech
{

using Log = std::vector<std::string>;

// Timers on a clock that the test moves, and a socket service that the test wakes.
class CManualThread final : public ITimerService, public ISocketService
{
public:
    void Advance(uint64_t uMs)
    {
        for (const uint64_t uEndMs = m_uNowMs + uMs; m_uNowMs < uEndMs;)
        {
            ++m_uNowMs;
            for (const auto& [key, stTimer] : std::map(m_mapTimers))
            {
                if (stTimer.m_uDueMs <= m_uNowMs && m_mapTimers.erase(key) != 0)
                {
                    if (stTimer.m_uPeriodMs != 0)
                    {
                        StartTimer(key.first, key.second, stTimer.m_uPeriodMs, nullptr, eAFTER_DEADLINE);
                    }
                    key.first->EvTimerServiceMgrAwaken(false, key.second, nullptr);
                }
            }
        }
    }

    // False when nobody waits for it.
    bool WakeSocket()
    {
        const bool bEnabled = std::exchange(m_bSocketEnabled, false);
        if (bEnabled)
        {
            m_pSocketMgr->EvSocketServiceMgrAwaken(0, eSOCKET_READABLE, nullptr);
        }
        return bEnabled;
    }

private:
    JxResult StartTimer(ITimerServiceMgr* pMgr, unsigned uTimer, uint64_t uMs, void*, unsigned uPeriodicity) override
    {
        m_mapTimers[{pMgr, uTimer}] = {m_uNowMs + uMs, uPeriodicity == eONCE ? 0 : uMs};
        return resS_OK;
    }
    JxResult StopTimer(ITimerServiceMgr* pMgr, unsigned uTimer) override
    {
        return m_mapTimers.erase({pMgr, uTimer}) != 0 ? resS_OK : resFE_FAIL;
    }
    JxResult DropAllTimers(ITimerServiceMgr* pMgr) override
    {
        std::erase_if(m_mapTimers, [=](const auto& rTimer) { return rTimer.first.first == pMgr; });
        return resS_OK;
    }
    JxResult RegisterSocket(int, ISocketServiceMgr* pMgr, void*) override { return m_pSocketMgr = pMgr, resS_OK; }
    JxResult EnableEventsDetection(int, unsigned) override { return m_bSocketEnabled = true, resS_OK; }
    JxResult UnregisterSocket(int, void**) override { return m_bSocketEnabled = false, resS_OK; }

    JxResult StartTimer(ITimerServiceMgr*, unsigned, uint64_t, uint64_t, unsigned, unsigned, bool, void*,
                        unsigned) override
    {
        return resFE_FAIL;
    }
    JxResult StopAllTimers(ITimerServiceMgr*) override { return resFE_FAIL; }
    JxResult DisableEventsDetection(int, unsigned) override { return resFE_FAIL; }
    JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
    unsigned AddIfRef() override { return 1; }
    unsigned ReleaseIfRef() override { return 1; }

    struct STimer
    {
        uint64_t m_uDueMs;
        uint64_t m_uPeriodMs;
    };

    uint64_t m_uNowMs = 0;
    std::map<std::pair<ITimerServiceMgr*, unsigned>, STimer> m_mapTimers;
    ISocketServiceMgr* m_pSocketMgr = nullptr;
    bool m_bSocketEnabled = false;
};

// One endpoint among stand-ins for all that it talks to. They write what they are told into one log, in its order:
// "dsp ...", "line ..." for the signalling driver, "text ..." for the line's device, "tell ..." for the managers and
// "net ..." for the packets that leave.
class CEndPointBench : public testing::Test,
                       private IT38OutgoingPacket,
                       private IRtpOutgoingPacket,
                       private IRtpIncomingPacket
{
protected:
    CEndPointBench();
    ~CEndPointBench() override;

    // Port 1 is the phone's, 2 the network line's, 3 the B channel's. The log is empty afterwards.
    CEndPoint& Make(EEndPointType eType);
    CEndPoint& MakeReserved(EEndPointType eType);
    CEndPoint& MakeInCall(EEndPointType eType, const CConnectionOptions& rOptions = MakeOptions(false));
    static CConnectionOptions MakeOptions(bool bT38 = false);
    // The endpoint gets a connection of the real RTP engine.
    void OpenConnection(bool bSecure);

    // The lines since the last call that begin with one of these texts; without any, all.
    Log Take(std::initializer_list<std::string_view> beginnings = {});

    void Report(EFxxSignalingType eType, uint32_t uValue = 0);
    void SendFromDriver(const Bytes& rvecBytes);
    static std::unique_ptr<CRtpPacket> MakePacket(const Bytes& rvecBytes);

    static constexpr uint32_t uCONNECTION = 0x1234;

    CAssertionCount m_assertions;
    CBoardCopy m_board;
    CManualThread m_thread;
    CPortsOnly m_ports;
    CLineEngineProvision m_provision{&m_ports};
    CDsp m_dsp{0, 0};
    CHandTick m_tick;
    CRtpEngine* const m_pRtpEngine = new CRtpEngine(10, 1);
    SEndPointContext m_context;
    SLinePort m_port;
    std::unique_ptr<CFxxSignaling> m_pSignaling;
    std::unique_ptr<CEndPoint> m_pEndPoint;

    static inline int ms_nRefusal = DIM_OK; // What opening, closing and keys are answered.
    static inline bool ms_bOpenRequested;   // As in the kit, also after an opening that was refused.
    static inline DIM_PROFILE ms_stProfile;
    static inline DIM_VOICE_PLAYOUT ms_stPlayout;

private:
    void ProcessOutgoingPacket(uint16_t, uint32_t, std::span<const uint8_t> ifp, unsigned uDuplicates,
                               ET38FrameType eType) override;
    void RepeatOutgoingPacket(uint16_t) override;
    void ProcessOutgoingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket> pPacket) override;

    void ProcessIncomingPacket(uint16_t, uint32_t, std::unique_ptr<CRtpPacket> pPacket) override {}

    static const DIM_CHAN2_REQ_IF& GetChannelRequests();

    static inline CEndPointBench* ms_pThis = nullptr;
    int m_nDriverFd = -1;
};

} // namespace JxTech
