#pragma once

#include "ClkSync/CClkSyncIOCtrl.h"
#include "ClkSync/CClkSyncStateMachine.h"
#include "ServicingThread/CallOnThread.h"

#include <functional>

namespace JxTech
{

// Runs clock synchronisation as master or as slave, one run after the other.
//
// It has a thread of its own, because a slave waits for name servers; the manager is called there. Any one thread may
// call it. Starts and stops do not wait: a start that fails later leads back to eMODE_NONE.
class CClkSyncEngine final : public CCallOnThread, private IClkSyncEngine
{
public:
    static constexpr uint16_t uDEFAULT_PORT = 5003; // Wherever a port is 0 or left out.

    enum EMode : uint32_t
    {
        eMODE_NONE,
        eMODE_MASTER,
        eMODE_SLAVE
    };

    struct SUninitialize
    {
        void operator()(CClkSyncEngine* pEngine) const { pEngine->Uninitialize(); }
    };
    using TOwner = std::unique_ptr<CClkSyncEngine, SUninitialize>;
    using SSettings = CClkSyncIOCtrl::SSettings;

    // A null thread starts one.
    JxResult Initialize(IEComUnknown* pServicingThread, const CString& rstrSavedDataPath);
    // Ends a run without a word to the peers, and then the engine. Nobody is called afterwards.
    void Uninitialize() { Release(); }

    JxResult StartMaster(IClkSyncMgr& rMgr, const SSettings& rstSettings, uint32_t uMaxSlaves);
    // The masters are "host" or "host:port"; the redundant one may be empty.
    JxResult StartSlave(IClkSyncMgr& rMgr, const SSettings& rstSettings, const CString& rstrPrimary,
                        const CString& rstrRedundant, const CMac& rMac);
    // Takes 25 s when a peer keeps silent. fnStopped is called on the engine's thread, in place of a former one.
    JxResult Stop(std::function<void()> fnStopped);

    void SetIpTos(uint8_t uTos);
    void SetVlanPriority(uint32_t uPriority);

    EMode GetMode() const { return m_eMode; }
    // These wait for the engine's thread. Precision (parts per billion) and jitter (ms) are 0 unless it is a slave.
    uint32_t GetPrecision() const;
    uint32_t GetJitter() const;
    bool ResetSyncData();

private:
    ~CClkSyncEngine() override = default;

    template <class MACHINE, class ARGUMENT>
    bool Run(IClkSyncMgr& rMgr, SSettings stSettings, uint32_t uMaxSlaves, const ARGUMENT& rArgument);
    void FinishStart(EMode eMode, bool bStarted);
    void FinishStop();
    void TearDown();
    CClkAnalyzer* GetAnalyzer() const; // Null unless a slave runs.

    uint32_t ReserveTimerIds(uint16_t uCount) override
    {
        return std::exchange(m_uNextTimerId, m_uNextTimerId + uCount);
    }
    void StartTimer(uint32_t uId, uint64_t uTimeoutMs, IClkSyncTimerListener& rListener) override;
    void StopTimer(uint32_t uId) override { CEventDriven::StopTimer(uId); }
    JxResult RegisterSocket(int nHandle, IClkSyncSocketListener& rListener) override;
    void EnableSocketEvents(int nHandle, unsigned uEvents) override;
    void UnregisterSocket(int nHandle) override;
    void OnStateMachineStopped() override;

    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void ReleasionFirstStep() override;

    CString m_strSavedDataPath;
    std::atomic<EMode> m_eMode = eMODE_NONE;
    uint32_t m_uNextTimerId = 0;
    std::unique_ptr<CClkSyncIOCtrl> m_pClkSyncIOCtrl;
    std::unique_ptr<CClkSyncStateMachine> m_pClkSyncStateMachine;
    std::function<void()> m_fnStopped;
};

} // namespace JxTech
