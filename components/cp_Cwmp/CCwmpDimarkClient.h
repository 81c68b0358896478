#pragma once

#include "Csb/CDaemon.h"
#include "Csb/CVornWatchdog.h"
#include "ECom/CEComUnknown.h"
#include "ServicingThread/CallOnThread.h"
#include "cp_Cwmp/CCwmpFifos.h"
#include "cp_Cwmp/ICwmpClientMgr.h"

#include <optional>

namespace JxTech
{

// The TR-069 client that is an outside daemon: gives it its files, starts it, serves its requests and ends it.
//
// It has a thread of its own, for it waits for the daemon and for its manager. The process has at most one. Giving back
// the last reference waits until no daemon is left.
class CCwmpDimarkClient final : public CEComDelegatingUnknown, public ICwmpClientCtrl, private CCallOnThread
{
public:
    JX_ECOM_UNKNOWN

    static JxResult Create(IEComUnknown* pOuterIEComUnknown, CEComDelegatingUnknown** ppObject);
    static bool Exists() { return ms_bExists; }

    void StartA(const SStart& rstStart) override;
    void StopA() override;
    void UpdateParameterValueA(const CString& rstrName, const SParameterValue& rstValue) override;
    void SetTraceLevelA(int nLevel) override;

private:
    enum ETimer : unsigned
    {
        eTIMER_SUPERVISION,
        eTIMER_QUIT
    };
    enum class EState
    {
        eRUNNING,
        eSTOPPING, // The daemon has been told to quit.
        eSTOPPED
    };

    explicit CCwmpDimarkClient(IEComUnknown* pOuterIEComUnknown) : CEComDelegatingUnknown(pOuterIEComUnknown) {}

    JxResult NonDelegatingQueryIf(const SEComGuid& riid, void** ppInterface) override;
    JxResult InitializeInstance() override;
    void UninitializeInstance(bool* pbDeleteThis) override;
    void ReleasionFirstStep() override;
    void EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque) override;
    void EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque) override;

    bool Start(const SStart& rstStart);
    bool PrepareFiles(const SStart& rstStart);
    bool StartDaemon(const SStart& rstStart);
    bool WaitForDaemon();
    void Stop();
    void CompleteStop();
    bool EndDaemon(); // Whether it was alive.
    void Supervise();
    bool IsDaemonAlive() { return m_daemon && m_daemon->IsAlive(); }
    void IAmAlive() const;

    static inline std::atomic<bool> ms_bExists{false};

    std::shared_ptr<ICwmpClientMgr> m_spMgr;
    std::optional<CDaemon> m_daemon;
    CCwmpFifos m_fifos;
    EState m_eState = EState::eRUNNING;
    CVornWatchdog::STimerInfo* m_pWatchdogHandle = nullptr;
};

} // namespace JxTech
