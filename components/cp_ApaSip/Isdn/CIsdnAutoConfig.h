#pragma once

#include "IsdnInterface/IIsdnInterfaceProvision.h"
#include "ServicingThread/CallOnThread.h"

#include <atomic>
#include <optional>

namespace JxTech
{

// Both wait for the service's thread, which may end the run meanwhile.
class IIsdnStackController
{
public:
    virtual bool StopStackS() = 0;
    virtual bool StartStackS(std::vector<CIsdnInterfaceConfig> vecConfigs) = 0;

protected:
    ~IIsdnStackController() = default;
};

// Is called on the thread of the run.
class IIsdnAutoConfigObserver
{
public:
    virtual void AutoConfigStarted() = 0;
    virtual void AutoConfigCancelled() = 0;
    virtual void AutoConfigCompleted(bool bSuccess) = 0;
    virtual void AutoConfigInterfaceStatus(unsigned uLineId, bool bSuccess) = 0;

protected:
    ~IIsdnAutoConfigObserver() = default;
};

// Finds the side, and on PRI the framing and coding, with which each line works: tries the rows of a table, each with a
// new stack, and saves what comes up. Any thread may call it.
class CIsdnAutoConfig final : public CCallOnThread, private IIsdnStateChangeObserver
{
public:
    enum EResult
    {
        eNONE,
        eSUCCESS,
        eFAIL,
        eABORTED
    };

    CIsdnAutoConfig(IIsdnInterfaceProvision& rProvision, IIsdnStackController& rController,
                    IIsdnAutoConfigObserver& rObserver)
        : m_rProvision(rProvision), m_rController(rController), m_rObserver(rObserver)
    {
    }

    void StartA();
    void StopA();      // The lines get their former settings back.
    void TerminateS(); // That, and no run begins any more.

    bool IsInProgress() const { return m_eStep != eIDLE; }
    EResult GetLastResult() const { return m_eLastResult; }

private:
    enum EStep
    {
        eIDLE,
        eSTARTED,
        eFIRST_SETTINGS,
        eSEARCHING_LINK,
        eCHECKING_SIGNALING
    };

    struct STestInfo
    {
        enum EState
        {
            eSEARCHING,
            eLINK_FOUND,
            eSUCCEEDED,
            eFAILED
        };

        bool IsFinished() const { return m_eState == eSUCCEEDED || m_eState == eFAILED; }
        bool IsSignalingStable() const;
        void ForgetLinks();
        void ApplyRow(int nRow);
        bool Follow(int nLink); // False when the line has failed.

        CIsdnInterfaceConfig m_initial;
        CIsdnInterfaceConfig m_test;
        EState m_eState = eSEARCHING;
        int m_nRow = -1;
        bool m_bChanged = false; // The port does not have m_test yet.
        bool m_bPhysicalUp = false;
        bool m_bSignalingUp = false;
        unsigned m_uSignalingChanges = 0;
    };

    ~CIsdnAutoConfig() override = default;

    void OnSignalingStateChanged(unsigned uLineId, bool bUp) override;
    void OnPhysicalLinkStateChanged(unsigned uLineId, bool bUp) override;
    template <typename TChange>
    void PostToLine(unsigned uLineId, TChange change);
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    void Start();
    void StartStepTimer(unsigned uDurationMs, bool bExtensionAllowed = false);
    void Evaluate();
    bool Evaluate(STestInfo& rstTest); // True when it goes on with another row.
    bool IsPhysicalLinkUp(const STestInfo& rstTest) const;
    bool RestartStack(); // False when the run has been ended meanwhile.
    void Complete();
    void Finish(EResult eResult);

    IIsdnInterfaceProvision& m_rProvision;
    IIsdnStackController& m_rController;
    IIsdnAutoConfigObserver& m_rObserver;
    std::atomic<EStep> m_eStep = eIDLE;
    std::atomic<EResult> m_eLastResult = eNONE;
    std::optional<unsigned> m_uObserverHandle; // During a run.
    bool m_bExtensionAllowed = false;
    bool m_bTerminated = false;
    std::vector<STestInfo> m_vecTests;
};

} // namespace JxTech
