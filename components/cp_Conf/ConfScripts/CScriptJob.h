#pragma once

#include "ConfService/CConfService.h"
#include "ConfService/JobSteps.h"

#include <array>

namespace JxTech
{

// Fetches the generic script and the unit's specific one, and runs them in this order while all is locked.
//
//     Script
//       ScriptPreTransfer     Waits for the network to settle after DHCP, and for the clock before HTTPS.
//       ScriptGeneric         Downloads. A failure does not keep the other script from running.
//       ScriptSpecific
//       ScriptScmLocking
//       ScriptLocking
//       ScriptRunning         On "Run Script Thread".
//       ScriptUnlocking
//       ScriptScmUnlocking
//       ScriptPause           A line has restarted services; when they are back, it goes on with ScriptScmLocking.
class CScriptJob final : public CConfJob<CConfScriptsConfiguration>
{
public:
    static constexpr uint32_t uMAX_SCRIPT_SIZE = 512000;

    explicit CScriptJob(CConfService& rService);

private:
    struct SKind;

    // The run's thread has it to itself while ScriptRunning lasts.
    struct SScript
    {
        enum EState
        {
            eABSENT,
            eSTILL_MISSING, // As the last time, which has been told.
            eSKIPPED,       // It has run before. Its result is that of then.
            eTRANSFER_FAILED,
            eTRANSFERRED,
            ePAUSED,
            eDONE
        };
        enum EResult
        {
            eSUCCESS,
            eWARNING,
            eFAILURE
        };

        const SKind* m_pstKind;
        EState m_eState = eABSENT;
        EResult m_eResult = eSUCCESS;
        bool m_bMissing = false; // Its server has no such file.
        CTransferConfiguration m_transfer = {};
        CBlob m_blobText = {};
    };

    class CPreTransferState final : public CConfStep
    {
    public:
        CPreTransferState(CScriptJob& rJob, COnDone onDone)
            : CConfStep("ScriptPreTransfer", rJob, std::move(onDone)), m_rRequest(rJob.m_request)
        {
        }

    private:
        void ActivatedAction() override;
        void EvTimeout() override;
        void EvTimeSynchronized() override;
        void EvServiceStop() override { FailAndStop(); }
        void AwaitClock();

        const CConfScriptsConfiguration& m_rRequest;
        bool m_bDelayFirstTransfer = false;
    };

    // It fails only when the service stops: what came of the download stands in the script.
    class CDownloadState final : public CConfStep
    {
    public:
        CDownloadState(const char* pszName, CScriptJob& rJob, SScript& rstScript, COnDone onDone)
            : CConfStep(pszName, rJob, std::move(onDone)), m_rJob(rJob), m_rstScript(rstScript)
        {
        }

    private:
        void ActivatedAction() override;
        void EvTransferResult(uint32_t uTransfer, bool bSuccess) override;
        void EvServiceStop() override;
        void Succeed();
        void FailAsTold(); // By the transfer's own error.
        void Fail(IConfigScriptsEvents::EConfigScriptsResult eResult);

        CScriptJob& m_rJob;
        SScript& m_rstScript;
        uint32_t m_uTransfer = 0;
        CString m_strMissingFile; // Of the unit's own, which the last routine job has missed.
    };

    // Scripts that have come this far still run.
    struct CLockingState final : CConfServiceLockingState
    {
        using CConfServiceLockingState::CConfServiceLockingState;
        void EntryAction() override;
        void EvServiceStop() override;
    };

    class CPauseState final : public CConfStep
    {
    public:
        CPauseState(CScriptJob& rJob, COnDone onDone) : CConfStep("ScriptPause", rJob, std::move(onDone)), m_rJob(rJob)
        {
        }

    private:
        void ActivatedAction() override;
        void EvTimeout() override;
        void EvServiceStop() override { FailAndStop(); }

        const CScriptJob& m_rJob;
        bool m_bRestartBegun = false;
    };

    void EntryAction() override;
    void ExitAction() override;
    void EvOtherServiceStarted() override;
    void EvRebootInitiated() override;

    void OnRunEnded(bool bSuccess);
    void OnUnlocked(bool bSuccess);
    bool IsPaused() const;
    bool DoAwaitedServicesRun() const;
    void ReportOutcome();
    void GenerateConfigScriptsEvent(IConfigScriptsEvents::EConfigScriptsResult eResult); // The first one counts.

    // On the run's thread.
    bool RunScripts();
    bool IsOwnScriptBroken() const;
    void Run(SScript& rstScript);
    void ForgetScriptsBehind(CString CConfDatabase::SValues::*pLastRun);
    CString CConfDatabase::SValues::*GetLastRun(const SScript& rstScript) const; // Where it is remembered.
    CString GetFailureMark() const;
    // How the same script has ended, which then does not run again. Nothing when it shall run.
    std::optional<SScript::EResult> GetFormerResult(const SScript& rstScript, const CString& rstrChecksum) const;

    std::array<SScript, 2> m_astScripts{}; // Generic, specific.
    // Whose download has failed last.
    CConfScriptsConfiguration::ESource m_eFailedSource = CConfScriptsConfiguration::eSETTINGS;
    std::optional<CConfigScriptManager> m_manager;
    CVector<CString> m_vecAwaitedServices; // Those that ran when the script paused, until all of them run again.
    bool m_bRunReached = false;
    bool m_bEventSent = false;
    bool m_bRetryAsked = false;
    bool m_bOwnHaveRun = false;                 // Those that the settings name, since the start.
    std::atomic<bool> m_bForBatchUser{false};   // The scripts run, and not for another operator.
    std::atomic<bool> m_bResumed{false};        // A restart of the unit has interrupted the script once.
    std::atomic<bool> m_bRestartPending{false}; // The unit restarts, and then takes this job up again.

    CPreTransferState m_preTransfer;
    CDownloadState m_generic;
    CDownloadState m_specific;
    CConfScmLockingState m_scmLocking;
    CLockingState m_locking;
    CConfThreadState m_running;
    CConfServiceUnlockingState m_unlocking;
    CConfScmUnlockingState m_scmUnlocking;
    CPauseState m_pause;
};

} // namespace JxTech
