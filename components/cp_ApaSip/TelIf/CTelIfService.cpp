/*
 * Builds the media side of the unit from the hardware inventory, starts it on a thread of its own
 * and takes it down again. OnServiceStarting makes the engines and their helpers, StartServiceA
 * makes the thread and joins the engines to it and to one another, and OnServiceStopped undoes
 * both steps. The line engine pointer tells whether there is anything to undo, so the same
 * clean-up serves a stop, a failed start and the destructor. The getters lend out raw pointers,
 * which are good until the next stop.
 */
#include "TelIf/CTelIfService.h"

#include "ApaSip/CHardwareInfo.h"
#include "Basic/FrameworkTraceNodes.h"
#include "Csb/VornStorage.h"
#include "LineEngine/CLineEngine.h"
#include "RtpEngine/CRtpEngine.h"
#include "Srtp/CSrtpInitializer.h"
#include "T38/CT38Connection.h"
#include "TelIf/CIsdnEventMultiplexer.h"
#include "TelIf/CTelIfProvisionSupplier.h"
#include "platform/Device.h"
#include "platform/Root.h"

#include <fcntl.h>
#include <sys/stat.h>

namespace JxTech
{

namespace
{

constexpr char szTEXT_KEY[] = "TelIf";
constexpr uint16_t uNUM_KEY = 1775;
constexpr uint32_t uWATCHDOG_MS = 50000;

// The digital bit is tested first, so a line that has it becomes ISDN whatever its other bits say.
// A line with neither bit gets no port.
void SetupPort(CLineEngine& rEngine, const CHardwareInfo::SLine& rstLine, const CHardwareInfo::SChannel& rstChannel)
{
    if (rstLine.m_uType & CHardwareInfo::eMASK_DIGITAL)
    {
        rEngine.SetupPort(rstChannel.m_uId, eEND_POINT_ISDN, rstChannel.m_uDspGroup, rstChannel.m_uTimeslot);
    }
    else if (rstLine.m_uType & CHardwareInfo::eMASK_ANALOG)
    {
        // The line's id on its signalling device ends the name of its file.
        const char* const pcDash = std::strrchr(rstLine.m_strDevice.CStr(), '-');
        // A device file whose name ends in "-3" gives the id 3, and a name without a dash gives 0.
        rEngine.SetupPort(
            rstChannel.m_uId, rstLine.m_uType & CHardwareInfo::eLINE_FXS ? eEND_POINT_FXS : eEND_POINT_FXO,
            rstChannel.m_uDspGroup, rstChannel.m_uTimeslot, rstLine.m_strSpiDevice.CStr(), rstLine.m_uSlicChannel,
            rstLine.m_strChipset.CStr(), OpenDevice(rstLine.m_strDevice.CStr(), O_RDWR | O_SYNC),
            rstLine.m_strSignalingDevice.CStr(), pcDash == nullptr ? 0 : std::atoi(pcDash + 1));
    }
}

} // namespace

CTelIfService::CTelIfService() = default;

CTelIfService::~CTelIfService()
{
    OnServiceStopped(); // What a failed start has left.
}

JxResult CTelIfService::Initialize(CApaSipComponentBase* pComponent)
{
    const JxResult res =
        VornMakeRepositoryDir(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES, szTEXT_KEY);
    JX_ASSERT(JxSucceeded(res));
    // Fixed here once and kept over stops and starts, so GetMohStreamingFifoPath can answer while
    // the service does not run.
    m_strFifoPath = VornGetRepositoryPath(eSTORAGE_TYPE_VOLATILE, eSTORAGE_CLASS_VARIABLE, eSTORAGE_ENTITY_SERVICES,
                                          szTEXT_KEY, "moh_to_daemon_fifo");
    return CVornService::Initialize({.m_pszTextKey = szTEXT_KEY,
                                     .m_uNumKey = uNUM_KEY,
                                     .m_pComponent = pComponent,
                                     .m_uFlags = eFLAG_MANAGED | eFLAG_ASYNC});
}

void CTelIfService::OnServiceStarting()
{
    OnServiceStopped(); // After a failed start a second line engine would boot the same DSPs.

    // This class does not remove the fifo when it stops, so at a second start EEXIST is the normal
    // case.
    JX_ASSERT(mkfifo(RootedPath(m_strFifoPath).c_str(), DEFFILEMODE) == 0 || errno == EEXIST);

    const unsigned uChannels = CHardwareInfo::Instance()->GetNumberOfChannels();
    // Comes before the rest because the provision, the RTP engine and T.38 are all given the line
    // engine.
    CreateLineEngine();
    m_pLineEngineProvision = std::make_unique<CLineEngineProvision>(m_pLineEngine);
    m_pLineEngineProvision->SetMohStreamingFifoPath(m_strFifoPath);
    m_pIsdnEventMux = std::make_unique<CIsdnEventMultiplexer>();
    // The count of usable channels is asked of the line engine, which must have its DSPs and ports
    // by now.
    m_pRtpEngine = new CRtpEngine(m_pLineEngine->GetTotalUsableChannelCount(), uChannels);
    CT38Connection::Instance()->Initialize(m_pLineEngine, 0, 0, uChannels);

    m_pTelIfProvision = std::make_unique<CTelIfProvisionSupplier>(*m_pLineEngineProvision);
    m_pTelIfProvision->Initialize(this);
}

// SetupInit and SetupDone enclose the description of the hardware: first the DSPs with their
// group, then the ports, whose channels name a DSP group and a timeslot.
void CTelIfService::CreateLineEngine()
{
    const CHardwareInfo& rInventory = *CHardwareInfo::Instance();
    m_pLineEngine = new CLineEngine;
    m_pLineEngine->SetupInit(static_cast<uint16_t>(rInventory.GetNumberOfChannels()));
    for (const CHardwareInfo::SDspGroup& rstGroup : rInventory.GetDspGroupInfo())
    {
        for (const CString& rstrDevice : rstGroup.m_vecDspDevices)
        {
            m_pLineEngine->AddDsp(static_cast<uint16_t>(rstGroup.m_uId), rstrDevice.CStr(), false);
        }
    }
    for (const CHardwareInfo::SLine& rstLine : rInventory.GetLinesInfo())
    {
        for (const CHardwareInfo::SChannel& rstChannel : rstLine.m_vecChannels)
        {
            SetupPort(*m_pLineEngine, rstLine, rstChannel);
        }
    }
    m_pLineEngine->SetupDone();
}

// A failure here leaves what has been made in place. OnServiceStopped removes it at the next start
// or in the destructor.
void CTelIfService::StartServiceA()
{
    m_pThread = std::make_unique<CVornThread>();
    CEComPtr<IActivationService> spActivation;
    if (JxSucceeded(m_pThread->Activate("Line Engine", uWATCHDOG_MS, CThread::eREAL_TIME_HIGH)))
    {
        spActivation.QueryFrom(CEComPtr<IEComUnknown>::Attach(m_pThread->GetIEComUnknown()).Get());
    }
    // The pointer is still empty if the thread could not be activated, so this one test covers
    // that case as well as a failed query.
    if (!JX_ASSERT(spActivation.Get() != nullptr))
    {
        NotifyStartCompleted(false);
        return;
    }

    // Without SRTP the engines are still brought up and joined, but the start is reported as
    // failed at the end. The flag also records that a Finalize is owed.
    m_bSrtpInitialized = JX_ASSERT(JxSucceeded(CSrtpInitializer::Initialize()));
    m_pLineEngine->Initialize(spActivation.Get(), m_pLineEngineProvision.get(), this);
    m_pLineEngine->ActivateDSP(CThread::eREAL_TIME_HIGHER);
    // Takes the poll thread of the line engine, which has been initialized and has its DSPs
    // activated by now.
    m_pRtpEngine->Initialize(spActivation.Get(), m_pLineEngine, m_pLineEngine->GetPollThread());
    // Packets are directed to the RTP engine once it has been initialized, not before.
    m_pLineEngine->SetPacketMgr(m_pRtpEngine, CT38Connection::Instance(), m_pRtpEngine);
    m_pLineEngine->SetIsdnMgr(m_pIsdnEventMux.get(), nullptr);
    NotifyStartCompleted(m_bSrtpInitialized);
}

// Runs against the order of the start: whoever uses an object goes, or is detached from it, before
// the object itself. A second call finds no line engine and does nothing.
void CTelIfService::OnServiceStopped()
{
    if (m_pLineEngine == nullptr)
    {
        return;
    }
    // The supplier was built on a reference to the line engine provision, so it goes before that.
    m_pTelIfProvision.reset();

    // The DSPs send until the line engine has gone.
    m_pLineEngine->SetPacketMgr(nullptr, nullptr, nullptr);
    std::exchange(m_pRtpEngine, nullptr)->Release();
    CT38Connection::Instance()->Terminate();
    // The multiplexer is detached here but deleted further down, when the line engine has been
    // released.
    m_pLineEngine->SetIsdnMgr(nullptr, nullptr);
    std::exchange(m_pLineEngine, nullptr)->Release();

    // It ends when both engines have.
    if (m_pThread != nullptr)
    {
        m_pThread->Deactivate();
    }
    m_pThread.reset();
    m_pIsdnEventMux.reset();
    // The line engine was given this as a plain pointer, so it has to outlast the engine.
    m_pLineEngineProvision.reset();
    // Finalize answers a successful Initialize. Clearing the flag keeps a later stop from calling
    // it twice.
    if (std::exchange(m_bSrtpInitialized, false))
    {
        CSrtpInitializer::Finalize();
    }
}

// Nothing brings a DSP back but a reset of the unit, which the watchdog sees to.
void CTelIfService::DspFailure()
{
    JxTrace1(nullptr, g_stAllTracesNode, "DSP failure occured. Calling watchdog.");
    // The thread exists by now, because the line engine learns of this object in StartServiceA,
    // after the thread has been activated.
    m_pThread->IAmDead();
}

ITelIfProvision* CTelIfService::GetTelIfProvision()
{
    JX_ASSERT(m_pTelIfProvision != nullptr);
    return m_pTelIfProvision.get();
}

CLineEngine* CTelIfService::GetLineEngine()
{
    JX_ASSERT(m_pLineEngine != nullptr);
    return m_pLineEngine;
}

CLineEngineProvision* CTelIfService::GetLineEngineProvision()
{
    JX_ASSERT(m_pLineEngineProvision != nullptr);
    return m_pLineEngineProvision.get();
}

CRtpEngine* CTelIfService::GetRtpEngine()
{
    JX_ASSERT(m_pRtpEngine != nullptr);
    return m_pRtpEngine;
}

CIsdnEventMultiplexer* CTelIfService::GetIsdnEventMux()
{
    JX_ASSERT(m_pIsdnEventMux != nullptr);
    return m_pIsdnEventMux.get();
}

IRtpCtrl* CTelIfService::GetRtpCtrl()
{
    return GetRtpEngine();
}

IPacketCtrl* CTelIfService::GetPacketCtrl()
{
    return GetLineEngine();
}

void CTelIfService::SetMachineDetectionMgr(IMachineDetectionMgr* pMgr)
{
    // The manager is not remembered here. A start makes a new line engine, so it has to be set
    // again after that.
    if (CLineEngine* const pLineEngine = GetLineEngine())
    {
        pLineEngine->SetMachineDetectionMgr(pMgr);
    }
}

} // namespace JxTech
