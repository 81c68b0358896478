/*
 * Implements engine, device and manager in one object, so that calls to all three land in a single
 * log and a test can check their order as one string. Timers are entries in a map of due times,
 * and Pass runs them in order on the caller's thread. The log alone is locked, because an engine
 * with its own thread may report to it; the timers are meant for machines that run on the test's
 * thread.
 */
#pragma once

#include "ClkSync/CClkSyncStateMachine.h"

#include <algorithm>
#include <mutex>

namespace JxTech
{

// Everything around a machine or an analyzer: it writes down what they do, and its time passes when the test says so.
class CRecordingWorld : public IClkSyncEngine, public IClkSyncIOCtrl, public IClkSyncMgr
{
public:
    CClkSyncStateMachine::SSurroundings GetSurroundings() { return {*this, *this, *this}; }

    // What has happened since the last call.
    std::string Take()
    {
        const std::lock_guard lock(m_mutex);
        return std::exchange(m_strLog, {});
    }

    std::string Pass(uint64_t uSeconds)
    {
        const uint64_t uEndMs = m_uNowMs + uSeconds * 1000;
        for (;;)
        {
            // The earliest timer comes first and, among equals, the one with the lowest id. One
            // that is due exactly at the end still runs.
            const auto it = std::ranges::min_element(m_mapDueMs, {}, [](const auto& rTimer) { return rTimer.second; });
            if (it == m_mapDueMs.end() || it->second > uEndMs)
            {
                break;
            }
            // The clock stands at the due time during the call, so a timer restarted there counts
            // from it: one of 5 s runs five times within Pass(25).
            m_uNowMs = it->second;
            // The entry is removed before the listener is called, which may therefore start the
            // same id again without losing it.
            m_pListener->OnTimer(m_mapDueMs.extract(it).key());
        }
        m_uNowMs = uEndMs;
        return Take();
    }

    bool HasTimers() const { return !m_mapDueMs.empty(); }

    // Kept whole, because the log shows neither sequence nor payload.
    CClkSyncPacket m_lastSent;

private:
    static std::string Text(const CSocketAddr& rPeer)
    {
        return rPeer.GetAddress(false).CStr() + (':' + std::to_string(rPeer.GetPort()));
    }
    void Log(const std::string& rstrWhat)
    {
        const std::lock_guard lock(m_mutex);
        m_strLog += (m_strLog.empty() ? "" : ", ") + rstrWhat;
    }

    // Not 0, so that an id without its offset would fail the range check in the machine's OnTimer.
    uint32_t ReserveTimerIds(uint16_t) override { return 12; }
    void StartTimer(uint32_t uId, uint64_t uTimeoutMs, IClkSyncTimerListener& rListener) override
    {
        // Starting a running timer moves its due time, as there is one entry for each id.
        m_mapDueMs[uId] = m_uNowMs + uTimeoutMs;
        // One listener is enough while a single machine runs at a time.
        m_pListener = &rListener;
    }
    void StopTimer(uint32_t uId) override { m_mapDueMs.erase(uId); }
    JxResult RegisterSocket(int, IClkSyncSocketListener&) override { return resFE_FAIL; }
    void EnableSocketEvents(int, unsigned) override {}
    void UnregisterSocket(int) override {}
    void OnStateMachineStopped() override { Log("stopped"); }

    void MasterEnable() override { Log("enable"); }
    void SlaveEnable(const CSocketAddr& rMaster) override { Log("enable " + Text(rMaster)); }
    void Disable() override { Log("disable"); }
    void AddClient(const CSocketAddr& rSlave) override { Log("add " + Text(rSlave)); }
    void RemoveClient(const CSocketAddr& rSlave) override { Log("remove " + Text(rSlave)); }
    void AdjustClock(int32_t nTotalPs) override { Log("adjust " + std::to_string(nTotalPs)); }
    void SendPacket(const CClkSyncPacket& rPacket) override
    {
        constexpr const char* apszNAMES[] = {"request", "unregister", "cancel-ack",    "accept",
                                             "deny",    "cancel",     "unregister-ack"};
        m_lastSent = rPacket;
        Log(apszNAMES[rPacket.m_eType - CClkSyncPacket::eREGISTRATION_REQUESTED] + ('>' + Text(rPacket.m_peer)));
    }

    void OnMasterStarted() override { Log("Master"); }
    void OnSlaveRegistered(const CSocketAddr&, const CMac& rMac) override
    {
        Log(("Registered " + rMac.GetMacStr()).CStr());
    }
    void OnSlaveUnregistered(const CSocketAddr&, const CMac&) override { Log("Unregistered"); }
    void OnMaxSlavesReached(const CSocketAddr&, const CMac&, uint32_t uMax) override
    {
        Log("Full " + std::to_string(uMax));
    }
    void OnSlaveRegistering() override { Log("Registering"); }
    void OnSlaveStarted() override { Log("Started"); }
    void OnMasterUnreachable(const CString& rstrHost) override { Log(("Unreachable " + rstrHost).CStr()); }
    void OnMasterNotResponding(const CString&) override { Log("NotResponding"); }
    void OnRedundantMasterUsed(bool bRedundant) override { Log(bRedundant ? "Redundant" : "Primary"); }
    void OnClockDriftDetected(int32_t) override { Log("Drift"); }

    std::mutex m_mutex;
    std::string m_strLog;
    uint64_t m_uNowMs = 0;
    std::map<uint32_t, uint64_t> m_mapDueMs;
    IClkSyncTimerListener* m_pListener = nullptr;
};

} // namespace JxTech
