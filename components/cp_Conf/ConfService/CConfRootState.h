#pragma once

#include "ConfService/CConfServiceState.h"

#include <deque>
#include <memory>
#include <optional>
#include <vector>

namespace JxTech
{

// The frame around the jobs: it lets them run one at a time, in the order of their requests.
class CConfRootState final : public CConfServiceState
{
public:
    static constexpr unsigned uMAX_WAITING = 8;

    explicit CConfRootState(CConfService& rService);

    void AddJob(std::unique_ptr<CConfJobBase> pJob) { m_vecJobs.push_back(std::move(pJob)); }
    CConfServiceState& GetIdleState() { return m_idle; }

    void DeferStop() { m_bStopWaits = true; } // It comes before all requests.
    bool IsStopDeferred() const { return m_bStopWaits; }
    const std::optional<CConfRequest>& GetRunningRequest() const { return m_runningRequest; }
    const std::deque<CConfRequest>& GetWaitingRequests() const { return m_dqRequests; }
    // Requests may come faster than a silent server lets their jobs end. Each kind has its own room, and among the
    // scripts those that DHCP names, the other automatic ones and those with a server of their own.
    bool HasRoomFor(const CConfRequest& rRequest) const;

private:
    class CFrameState : public CConfServiceState
    {
    public:
        CFrameState(const char* pszName, CConfRootState& rRoot) : CConfServiceState(pszName, rRoot), m_rRoot(rRoot) {}
        void EvServiceStop() override;

    protected:
        CConfRootState& m_rRoot;
    };

    struct CStoppedState final : CFrameState
    {
        using CFrameState::CFrameState;
        void EntryAction() override;
        void EvStart() override;
        void EvRequest(const CConfRequest&) override {}
    };

    struct CStartingState final : CFrameState
    {
        using CFrameState::CFrameState;
        void EvServicesStarted() override;
    };

    struct CIdleState final : CFrameState
    {
        using CFrameState::CFrameState;
        void ActivatedAction() override;
        void EvRequest(const CConfRequest& rRequest) override;
        void EvRunScriptForRequest(const CString& rstrScript, CVornConfigRequestInfo& rReply) override;
    };

    void EvStart() override;
    void EvServiceStop() override { DeferStop(); }
    void EvRequest(const CConfRequest& rRequest) override { m_dqRequests.push_back(rRequest); }
    void EvRunScriptForRequest(const CString& rstrScript, CVornConfigRequestInfo& rReply) override;

    CStoppedState m_stopped{"Stopped", *this};
    CStartingState m_starting{"Starting", *this};
    CIdleState m_idle{"Idle", *this};
    std::vector<std::unique_ptr<CConfJobBase>> m_vecJobs;

    std::optional<CConfRequest> m_runningRequest;
    std::deque<CConfRequest> m_dqRequests;
    bool m_bStopWaits = false;
};

} // namespace JxTech
