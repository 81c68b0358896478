/*
 * Runs one master or slave at a time on the engine's thread, to which starts, stops and settings
 * from outside are posted. Run builds an I/O control and a state machine on top of it, and
 * TearDown destroys them in the reverse order. The mode is set on the caller's thread when a start
 * is asked for, and settled on the engine's thread by FinishStart or FinishStop. In between, the
 * engine passes timer and socket events on to the listener that was handed over with each
 * registration.
 */
#include "ClkSync/CClkSyncEngine.h"

#include "Basic/JxAssert.h"
#include "ClkSync/CClkSyncMasterStateMachine.h"
#include "ClkSync/CClkSyncSlaveStateMachine.h"
#include "Config/Validators.h"

namespace JxTech
{

namespace
{

uint16_t OrDefault(uint16_t uPort)
{
    return uPort != 0 ? uPort : CClkSyncEngine::uDEFAULT_PORT;
}

bool ParseMaster(const CString& rstrText, CFqdn& rMaster)
{
    // A port of 0 becomes 5003, so that a master given by its host alone is still reached on the
    // default port.
    if (!ExtractIpHostNamePort(rstrText, rMaster, true) || !ValidateIpHostName(rMaster.GetHost(), false, false))
    {
        return false;
    }
    rMaster = CFqdn(rMaster.GetHost(), OrDefault(rMaster.GetPort()));
    return true;
}

} // namespace

JxResult CClkSyncEngine::Initialize(IEComUnknown* pServicingThread, const CString& rstrSavedDataPath)
{
    m_strSavedDataPath = rstrSavedDataPath;
    return Activate(pServicingThread);
}

void CClkSyncEngine::ReleasionFirstStep()
{
    // The callback is dropped first, so that nobody is called after the release. The run ends
    // before the base class begins its own release, because TearDown still needs the timer and
    // socket services.
    m_fnStopped = nullptr;
    TearDown();
    CCallOnThread::ReleasionFirstStep();
}

// Starting and stopping

JxResult CClkSyncEngine::StartMaster(IClkSyncMgr& rMgr, const SSettings& rstSettings, uint32_t uMaxSlaves)
{
    // Set before the work is posted, so that GetMode shows the new role at once; a failed start
    // takes it back.
    m_eMode = eMODE_MASTER;
    return PostToThread([this, pMgr = &rMgr, stSettings = rstSettings, uMaxSlaves] {
        // The number of slaves goes in twice: to the I/O control, for which a number other than 0
        // means master, and to the state machine.
        const bool bStarted = !stSettings.m_strDevice.IsEmpty() && uMaxSlaves != 0 &&
                              Run<CClkSyncMasterStateMachine>(*pMgr, stSettings, uMaxSlaves, uMaxSlaves);
        FinishStart(eMODE_MASTER, bStarted);
        // Comes after FinishStart, so that the manager finds the mode already settled.
        if (bStarted)
        {
            pMgr->OnMasterStarted();
        }
    });
}

JxResult CClkSyncEngine::StartSlave(IClkSyncMgr& rMgr, const SSettings& rstSettings, const CString& rstrPrimary,
                                    const CString& rstrRedundant, const CMac& rMac)
{
    // The names are parsed on the caller's thread, but a bad one is reported like other failed
    // starts: by the trace and the return to eMODE_NONE, not by the result of this call.
    CClkSyncSlaveStateMachine::SSettings stSlave{m_strSavedDataPath, {}, {}, rMac};
    const bool bValid = !m_strSavedDataPath.IsEmpty() && ParseMaster(rstrPrimary, stSlave.m_primary) &&
                        (rstrRedundant.IsEmpty() || ParseMaster(rstrRedundant, stSlave.m_redundant));
    m_eMode = eMODE_SLAVE;
    return PostToThread([this, pMgr = &rMgr, stSettings = rstSettings, stSlave, bValid] {
        FinishStart(eMODE_SLAVE, bValid && Run<CClkSyncSlaveStateMachine>(*pMgr, stSettings, 0, stSlave));
    });
}

template <class MACHINE, class ARGUMENT>
bool CClkSyncEngine::Run(IClkSyncMgr& rMgr, SSettings stSettings, uint32_t uMaxSlaves, const ARGUMENT& rArgument)
{
    // A former run that was not stopped is torn down here, since its I/O control may still hold
    // the port and the device.
    if (!JX_ASSERT(m_pClkSyncStateMachine == nullptr))
    {
        TearDown();
    }
    // The interface is a private base, so the conversion has to be made here; std::make_unique
    // could not do it.
    IClkSyncEngine& rEngine = *this;
    stSettings.m_uPort = OrDefault(stSettings.m_uPort);
    // The two need each other: the machine takes the I/O control when it is built, and the I/O
    // control gets the machine as its listener in Initialize. After a failure both stay in place
    // until FinishStart tears them down.
    m_pClkSyncIOCtrl = std::make_unique<CClkSyncIOCtrl>(rEngine, uMaxSlaves, stSettings);
    m_pClkSyncStateMachine =
        std::make_unique<MACHINE>(CClkSyncStateMachine::SSurroundings{rEngine, *m_pClkSyncIOCtrl, rMgr}, rArgument);
    if (JxFailed(m_pClkSyncIOCtrl->Initialize(*m_pClkSyncStateMachine)))
    {
        return false;
    }
    m_pClkSyncStateMachine->Start();
    return true;
}

void CClkSyncEngine::FinishStart(EMode eMode, bool bStarted)
{
    const char* const pszRole = eMode == eMODE_MASTER ? "Master" : "Slave";
    if (bStarted)
    {
        m_eMode = eMode; // A start that failed just before this one has taken it back.
        ClkSyncTrace(eTRACE_DEBUG, "%s clock synchronization engine started successfully.", pszRole);
        return;
    }
    TearDown();
    m_eMode = eMODE_NONE;
    ClkSyncTrace(eTRACE_WARNING, "%s clock synchronization engine failed to start.", pszRole);
}

JxResult CClkSyncEngine::Stop(std::function<void()> fnStopped)
{
    return PostToThread([this, fnStopped = std::move(fnStopped)] {
        m_fnStopped = fnStopped;
        // Without a machine, as after a failed start, nobody would report the end, so it is
        // finished here and the callback still comes.
        if (m_pClkSyncStateMachine == nullptr)
        {
            FinishStop();
            return;
        }
        m_pClkSyncStateMachine->Stop();
    });
}

void CClkSyncEngine::OnStateMachineStopped()
{
    // Posted, because FinishStop destroys the machine that is calling. If the counter stood at 8
    // here and a new machine has since reserved 4 ids, it is 12 when the work runs, and the new
    // run is left alone.
    PostToThread([this, uNextTimerId = m_uNextTimerId] {
        if (uNextTimerId == m_uNextTimerId) // Else another machine has taken its place.
        {
            FinishStop();
        }
    });
}

void CClkSyncEngine::FinishStop()
{
    TearDown();
    m_eMode = eMODE_NONE;
    ClkSyncTrace(eTRACE_DEBUG, "Slave clock synchronization engine stopped successfully.");
    // The member is emptied before the call, so a callback is used once. It runs last, when the
    // run is gone and the mode is eMODE_NONE.
    if (const std::function<void()> fnStopped = std::exchange(m_fnStopped, nullptr))
    {
        fnStopped();
    }
}

void CClkSyncEngine::TearDown()
{
    // Timers hold bare pointers to their listeners, so they stop before the objects go. The
    // machine goes before the I/O control it refers to.
    m_pITimerService->StopAllTimers(this);
    m_pClkSyncStateMachine.reset();
    m_pClkSyncIOCtrl.reset();
}

// While it runs

void CClkSyncEngine::SetIpTos(uint8_t uTos)
{
    PostToThread([this, uTos] {
        if (m_pClkSyncIOCtrl != nullptr)
        {
            m_pClkSyncIOCtrl->SetIpTos(uTos);
        }
    });
}

void CClkSyncEngine::SetVlanPriority(uint32_t uPriority)
{
    PostToThread([this, uPriority] {
        if (m_pClkSyncIOCtrl != nullptr)
        {
            m_pClkSyncIOCtrl->SetVlanPriority(uPriority);
        }
    });
}

CClkAnalyzer* CClkSyncEngine::GetAnalyzer() const
{
    return m_pClkSyncStateMachine == nullptr ? nullptr : m_pClkSyncStateMachine->GetAnalyzer();
}

uint32_t CClkSyncEngine::GetPrecision() const
{
    // The mode is tested first to spare other roles the wait. It can already be eMODE_SLAVE while
    // no machine exists yet, hence the second test on the engine's thread.
    return m_eMode != eMODE_SLAVE ? 0 : OnThread([this] { return GetAnalyzer() ? GetAnalyzer()->GetPrecision() : 0; });
}

uint32_t CClkSyncEngine::GetJitter() const
{
    return m_eMode != eMODE_SLAVE ? 0 : OnThread([this] { return GetAnalyzer() ? GetAnalyzer()->GetJitter() : 0; });
}

bool CClkSyncEngine::ResetSyncData()
{
    // A running slave has to forget its measurements as well as the file; otherwise deleting the
    // file is enough.
    const bool bSuccess = OnThread([this] {
        CClkAnalyzer* const pAnalyzer = GetAnalyzer();
        return pAnalyzer != nullptr ? pAnalyzer->ResetAllSyncData() : CClkAnalyzer::DeleteSavedData(m_strSavedDataPath);
    });
    ClkSyncTrace(eTRACE_DEBUG, "ResetSyncData command %s", bSuccess ? "succeeded." : "failed!");
    return JX_ASSERT(bSuccess);
}

// Timers and sockets: their listener is their opaque value

void CClkSyncEngine::StartTimer(uint32_t uId, uint64_t uTimeoutMs, IClkSyncTimerListener& rListener)
{
    m_pITimerService->StartTimer(this, uId, uTimeoutMs, &rListener, ITimerService::eONCE);
}

void CClkSyncEngine::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimerId, void* pOpaque)
{
    // The listener of a stopped timer is not touched, as it may be about to go.
    if (JX_ASSERT(uTimerId < m_uNextTimerId) && !bStopped)
    {
        static_cast<IClkSyncTimerListener*>(pOpaque)->OnTimer(uTimerId);
    }
}

JxResult CClkSyncEngine::RegisterSocket(int nHandle, IClkSyncSocketListener& rListener)
{
    return m_pISocketService->RegisterSocket(nHandle, this, &rListener);
}

void CClkSyncEngine::EnableSocketEvents(int nHandle, unsigned uEvents)
{
    m_pISocketService->EnableEventsDetection(nHandle, uEvents);
}

void CClkSyncEngine::UnregisterSocket(int nHandle)
{
    m_pISocketService->UnregisterSocket(nHandle, nullptr);
}

void CClkSyncEngine::EvSocketServiceMgrAwaken(int nSocket, unsigned uEvents, void* pOpaque)
{
    // The pointer must have been stored as this very interface type: a cast from void* does not
    // adjust it for a class with several bases.
    IClkSyncSocketListener& rListener = *static_cast<IClkSyncSocketListener*>(pOpaque);
    if ((uEvents & eSOCKET_READABLE) != 0)
    {
        rListener.OnSocketReadable(nSocket);
    }
    if ((uEvents & eSOCKET_WRITABLE) != 0)
    {
        rListener.OnSocketWritable(nSocket);
    }
    if ((uEvents & eSOCKET_EXCEPTION) != 0)
    {
        rListener.OnSocketError(nSocket);
    }
}

} // namespace JxTech
