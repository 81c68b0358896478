// The line engine from its set-up to its end.

#include "LineEngine/CLineEngine.h"

#include "Basic/JxAssert.h"
#include "DcmCore/CDriverParser.h"
#include "Dim/Dim.h"
#include "EndPoints/CIsdnEndPoint.h"
#include "EndPoints/CPotsEndPoint.h"
#include "EndPoints/CPstnEndPoint.h"
#include "Kernel/CTimer.h"
#include "LineEngine/CDspCallbacks.h"
#include "LineEngine/CMohStream.h"
#include "VoiceDsp/CDsp.h"

#include <unistd.h>

namespace JxTech
{

namespace
{

// WaitForSetup looks at the flag this often.
constexpr uint64_t uSETUP_POLL_MS = 200;
constexpr uint64_t uDOWNLOAD_LIMIT_MS = 30000; // The caller's watchdog gives it 50 s.

// At the end: for the lines to lose their power, and for their chips to come to rest.
constexpr uint64_t uPOWER_DOWN_MS = 100;
constexpr uint64_t uCAS_STOP_MS = 200;

// Thread entry for one chip. The port has to stay where it is in m_vecPorts while this runs, and
// it needs the CAS index that SetupDone gives.
void* InitializeChip(void* pPort)
{
    const SLinePort& rPort = *static_cast<const SLinePort*>(pPort);
    const EHwSdkResult eFxxInitResult =
        HWSDK_FXXinit(rPort.m_uCasIndex, {rPort.m_strSpiDevice.CStr(), static_cast<int>(rPort.m_uSlicChannel),
                                          rPort.m_strChipset.CStr(), rPort.m_nTimeSlot, rPort.m_nFxxFd});
    JX_ASSERT(eFxxInitResult == HWSDK_SUCCESS);
    return nullptr;
}

} // namespace

CLineEngine::CLineEngine()
    : m_pContext(std::make_unique<SEndPointContext>()), m_pMohStream(std::make_unique<CMohStream>(m_dimThread, *this))
{
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "LineEngine Construction");
    // The DSP callbacks have no other way to the engine, so there can be one engine at a time.
    ms_pLineEngine = this;
}

CLineEngine::~CLineEngine()
{
    // One that was never initialized has no thread and is deleted without the steps of a release.
    if (!m_bDevicesClosed)
    {
        CloseDevices();
    }
}

// Has to come before SetupPort, which accepts only numbers up to this count.
void CLineEngine::SetupInit(uint16_t uPortCount)
{
    m_vecPorts.resize(uPortCount);
    m_pRingManager = std::make_unique<CRingManager>(uPortCount);
}

JxResult CLineEngine::AddDsp(uint16_t uDspGroup, const char* pszDevicePath, bool bRamTest)
{
    if (!JX_ASSERT(m_vecDsp.size() < CDsp::uMAX_DSPS))
    {
        return resFE_INVALID_STATE;
    }
    // The size is read before the new element is added, so the first DSP gets index 0.
    CDsp& rDsp = *m_vecDsp.emplace_back(std::make_unique<CDsp>(m_vecDsp.size(), uDspGroup));
    m_uUsableChannelCount += CDsp::uUSABLE_CHANNELS;
    // A DSP whose device does not open stays in m_vecDsp and in the channel count. It is not in
    // the rotation, though, so it is neither reset nor loaded, and no endpoint is placed on it.
    if (const JxResult res = rDsp.OpenDevice(pszDevicePath); JxFailed(res))
    {
        return res;
    }
    m_lstDspRotation.push_back(&rDsp);
    if (bRamTest)
    {
        m_vecDspToTest.push_back(&rDsp);
    }
    return resS_OK;
}

bool CLineEngine::IsPort(unsigned uAlePort) const
{
    // Ports count from one; zero and numbers past the last one raise an assertion and give false.
    return JX_ASSERT(uAlePort > 0 && uAlePort <= m_vecPorts.size());
}

void CLineEngine::SetupPort(unsigned uAlePort, EEndPointType eType, unsigned uDspGroup, int nTimeSlot)
{
    if (IsPort(uAlePort))
    {
        // Replaces the whole record: what is not named here goes back to its default.
        m_vecPorts[uAlePort - 1] = {.m_eType = eType, .m_uDspGroup = uDspGroup, .m_nTimeSlot = nTimeSlot};
    }
}

void CLineEngine::SetupPort(unsigned uAlePort, EEndPointType eType, unsigned uDspGroup, int nTimeSlot,
                            const char* pszSpiDevice, unsigned uSlicChannel, const char* pszChipset, int nLineDeviceFd,
                            const char* pszSignallingDevice, int nFxxId)
{
    // The descriptor belongs to the engine from the call on. It is closed here if there is no port
    // to keep it, and otherwise in CloseDevices.
    if (!IsPort(uAlePort))
    {
        close(nLineDeviceFd);
        return;
    }
    SLinePort& rPort = m_vecPorts[uAlePort - 1];
    rPort = {.m_eType = eType,
             .m_uDspGroup = uDspGroup,
             .m_nTimeSlot = nTimeSlot,
             .m_nFxxFd = nLineDeviceFd,
             .m_uSlicChannel = uSlicChannel,
             .m_strSpiDevice = pszSpiDevice,
             .m_strChipset = pszChipset};
    if (CString strValue; nLineDeviceFd >= 0)
    {
        CDriverParser(nLineDeviceFd).GetScalarValue("long_loop_support", strValue, false);
        // Anything but "yes", and also a value that is not found, leaves the port a normal loop.
        rPort.m_bLongLoop = strValue == "yes";
    }

    if (const CString strDriver = pszSignallingDevice; !strDriver.IsEmpty())
    {
        // Ports with the same driver path share one CFxxSignaling. The vector owns it through a
        // pointer, so the address kept in the port stays valid as the vector grows.
        const auto itDriver = std::ranges::find(m_vecSignaling, strDriver, &CFxxSignaling::GetPath);
        rPort.m_pSignaling = itDriver != m_vecSignaling.end()
                                 ? itDriver->get()
                                 : m_vecSignaling.emplace_back(new CFxxSignaling(pszSignallingDevice)).get();
        rPort.m_nFxxId = nFxxId;
    }
    else if (pszSpiDevice != nullptr)
    {
        // The lines on one bus are a group for the ring manager, named by the first of them.
        const auto itFirst = std::ranges::find(m_vecPorts, rPort.m_strSpiDevice, &SLinePort::m_strSpiDevice);
        // The search ends at this port at the latest, as its device is already stored; its index
        // is then still -1 and it takes its own number. Ports 3 and 4 on one bus both get 3. That
        // needs the ports of a bus to be set up in rising order: with 4 first, they would get
        // different numbers.
        rPort.m_nSpiIndex = itFirst->m_nSpiIndex != -1 ? itFirst->m_nSpiIndex : static_cast<int>(uAlePort);
    }
}

void CLineEngine::SetupDone()
{
    unsigned uChipLines = 0;
    for (SLinePort& rPort : m_vecPorts)
    {
        JX_ASSERT(rPort.m_nTimeSlot != SLinePort::uNOT_SET && rPort.m_uDspGroup != SLinePort::uNOT_SET);
        if (rPort.IsChipDriven())
        {
            JX_ASSERT(rPort.m_uSlicChannel != SLinePort::uNOT_SET);
            // Numbers the chip-driven ports without gaps: phone, ISDN, phone gives 0, none, 1.
            rPort.m_uCasIndex = uChipLines++;
        }
    }
    // One slot for each usable channel and not for each port, so the table can be longer or
    // shorter than m_vecPorts.
    m_vecEndPoints.resize(m_uUsableChannelCount);
    HWSDK_FXXsetup(uChipLines);
    // Set last, because it lets go those who wait in WaitForSetup and then read the ports and the
    // table.
    m_bSetupDone = true;
}

// Has no time limit: called on the thread that is to do the set-up, it would never return.
void CLineEngine::WaitForSetup() const
{
    while (!m_bSetupDone)
    {
        CTimer::ms_semWait.Wait(uSETUP_POLL_MS);
    }
}

unsigned CLineEngine::GetNumberOfPhysicalPort() const
{
    WaitForSetup();
    JX_ASSERT(!m_vecPorts.empty());
    return static_cast<unsigned>(m_vecPorts.size());
}

EEndPointType CLineEngine::GetPortType(unsigned uPort) const
{
    // For port 0 the subtraction wraps to the largest unsigned value, so one comparison turns away
    // both ends.
    if (uPort - 1 >= GetNumberOfPhysicalPort())
    {
        return eEND_POINT_NONE;
    }
    // Keeps the endpoint from being removed between the look-up and the question for its type.
    CMutexLock lock(m_mutexTable);
    const CEndPoint* pEndPoint = FindEndPoint(uPort);
    // The endpoint goes first, because it knows what a dual port serves as; until it exists, the
    // port's own type is given.
    return pEndPoint != nullptr ? pEndPoint->GetType() : m_vecPorts[uPort - 1].m_eType;
}

bool CLineEngine::GetPortLongLoopSupport(unsigned uPort) const
{
    return uPort - 1 < GetNumberOfPhysicalPort() && m_vecPorts[uPort - 1].m_bLongLoop;
}

JxResult CLineEngine::Initialize(IActivationService* pService, CLineEngineProvision* pProvision,
                                 IDspFailureMgr* pFailureMgr)
{
    // Stored before the engine is activated, so that whatever runs from then on finds them.
    m_pProvision = pProvision;
    m_pDspFailureMgr = pFailureMgr;
    return Activate(pService);
}

void CLineEngine::ActivateDSP(CThread::EPriority ePollPriority)
{
    CreateDimInterface();
    // All tests are started before the first result is asked for, so they can run side by side.
    // The results are not used here: FindRamTestFailure asks for them again.
    std::ranges::for_each(m_vecDspToTest, &CDsp::StartRamTest);
    std::ranges::for_each(m_vecDspToTest, &CDsp::GetRamTestResult);
    std::ranges::for_each(m_lstDspRotation, &CDsp::Reset);
    {
        // The chips take their time too, so they start beside the DSPs.
        std::list<CThread> lstChipThreads;
        for (SLinePort& rPort : m_vecPorts)
        {
            if (rPort.IsChipDriven())
            {
                // A list does not move its elements as it grows, so threads already started keep
                // their objects. The block ends their lives before the lines are started.
                lstChipThreads.emplace_back().StartThread(InitializeChip, &rPort, nullptr, 0, CThread::EPriority{3});
            }
        }
        LoadDimToAllDsp(ePollPriority);
    }
    // The endpoints are made on the engine's thread. OnThread returns when the call is done, so
    // the lines are up when this method ends.
    OnThread([this] { StartLines(); });
}

std::optional<unsigned> CLineEngine::FindRamTestFailure() const
{
    for (CDsp* pDsp : m_vecDspToTest)
    {
        // Every result other than passed counts as a failure; the first DSP with one is named.
        if (pDsp->GetRamTestResult() != CDsp::eRAM_TEST_PASSED)
        {
            return pDsp->GetIndex();
        }
    }
    return std::nullopt;
}

void CLineEngine::ApplyDimTraceLevel()
{
    SetXspyTracingFunction(CDspCallbacks::TraceKit);
    XspySetLevel(SPY_ALL_KEYS, m_nDimTraceLevel);
}

void CLineEngine::CreateDimInterface()
{
    ApplyDimTraceLevel();
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "Entering CreateDimInterface()");
    // Without a DSP there is no kit to create. m_bDimCreated then stays false, and the later steps
    // go by it.
    if (m_vecDsp.empty())
    {
        return;
    }

    // The number of TCIDs is the size of the endpoint table, so each channel the kit can name has
    // a slot there.
    const DIM_CONFIG stConfig{.opmode = DIM_OPMODE_POLLED,
                              .to_tele_q_depth = 10000,
                              .no_of_dsps = static_cast<uint16_t>(m_vecDsp.size()),
                              .max_chan_per_dsp = CDsp::uCHANNELS,
                              .num_tcids = static_cast<uint16_t>(m_uUsableChannelCount),
                              .poll_period_min = 2,
                              .poll_period_max = 10,
                              .num_transactions = 120,
                              .max_dnlds = 4};
    gg_app_create_mem(stConfig.no_of_dsps);
    JX_ASSERT(dspld_init_images());
    dspi_create(10);
    dimhw_init(CDsp::dim_c5510_hw_if);
    dim_create(stConfig, &CDspCallbacks::ms_stHostCbIf, dim_hw_query_if_ptrs(), dim_hw_query_proc_node_ptrs());
    // Tells LoadDimToAllDsp that there is a kit to poll, and CloseDevices that there is memory to
    // free.
    m_bDimCreated = true;
}

void CLineEngine::LoadDimToAllDsp(CThread::EPriority ePollPriority)
{
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "Entering LoadDimToAllDsp()");
    const DIM_REQ_IF& rCommonRequests = *dim_get_interface<DIM_REQ_IF>();
    if (m_bDimCreated)
    {
        // A DSP that has failed is not reset: the whole unit starts again.
        constexpr std::string_view aNO_RESET[] = {"dim", "opt", "1"};
        dimp_dbg_cmd(aNO_RESET);
        ApplyDimTraceLevel();
        // Set before the thread is activated below, so that its first tick already has something
        // to call.
        m_dimThread.SetDimPollFunction(rCommonRequests.dim_poll);
    }
    for (CDsp* pDsp : m_lstDspRotation)
    {
        pDsp->LoadDim(rCommonRequests, m_semDownloads);
    }
    m_dimThread.Activate("DimThread", 0, ePollPriority);

    // One deadline for all the DSPs together: each wait in the loop gets only what the earlier
    // ones have left.
    const uint64_t uDeadlineMs = CTimer::GetSystemUpTimeMs() + uDOWNLOAD_LIMIT_MS;
    for (size_t uLeft = m_lstDspRotation.size(); uLeft > 0; --uLeft)
    {
        // The minimum keeps the difference from wrapping once the deadline has passed: at 40010
        // with a deadline of 40000 the wait is 0 and not an immense number. With 39000 it is 1000.
        if (!m_semDownloads.Wait(uDeadlineMs - std::min(CTimer::GetSystemUpTimeMs(), uDeadlineMs)))
        {
            VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_ERROR, "%zu DSP(s) did not boot", uLeft);
            // The failure is only reported; ActivateDSP then goes on to start the lines.
            DspFailure();
            return;
        }
    }
    VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_DEBUG, "DSP initialization complete");
}

void CLineEngine::DspFailure()
{
    // An engine that was not initialized, or was given no manager, has nobody to tell.
    if (m_pDspFailureMgr != nullptr)
    {
        m_pDspFailureMgr->DspFailure();
    }
}

void CLineEngine::StartLines()
{
    // Filled in before the first endpoint is made, since each gets a reference to this one
    // context.
    SEndPointContext& rContext = *m_pContext;
    rContext.m_pTimerService = m_pITimerService;
    rContext.m_pProvision = m_pProvision;
    rContext.m_pDimCommIf = dim_get_interface<DIM_REQ_IF>();
    rContext.m_pDimChanIf = dim_get_interface<DIM_CHN_REQ_IF>();
    rContext.m_pDimChan2If = dim_get_interface<DIM_CHAN2_REQ_IF>();
    rContext.m_pDimPktRecvIf = dim_get_interface<DIM_PKT_RECV_IF>();
    rContext.m_pDimDiag2If = dim_get_interface<DIM_DIAG2_REQ_IF>();
    rContext.m_stDimResponses = CDspCallbacks::GetChannelInterfaces();
    rContext.m_pfnCasEvent = CDspCallbacks::CASEventHostEntryPoint;
    rContext.m_pLoopbackSink = this;

    // A port beyond the usable channels gets no endpoint; without a DSP there are none at all.
    for (unsigned uIndex = 0; uIndex < std::min(m_vecPorts.size(), m_vecEndPoints.size()); ++uIndex)
    {
        InstallEndPoint(uIndex, CreateEndPoint(uIndex));
    }
    ConfigureLines();

    for (CAnalogEndPoint* pLine : GetChipLines())
    {
        // The poll thread runs the CAS service of each chip line from here on, and line events
        // come out of it.
        m_dimThread.RegisterCallBack([](void* pService) { casBlk(static_cast<HSZCASSRV*>(pService)); },
                                     pLine->StartCas());
    }
    for (const auto& pSignaling : m_vecSignaling)
    {
        pSignaling->Enable(m_pISocketService);
    }
    for (CPotsEndPoint* pPhone : GetPhones())
    {
        // The phones get their power last, when their lines are configured and their events can be
        // received.
        pPhone->PowerDenial(false);
    }
}

std::unique_ptr<CEndPoint> CLineEngine::CreateEndPoint(unsigned uIndex)
{
    const SLinePort& rPort = m_vecPorts[uIndex];
    // Null if the group has no DSP in the rotation.
    CDsp* pDsp = GetNextDspOfGroup(rPort.m_uDspGroup);
    const bool bDualAsPhone =
        m_pProvision->GetEndPointSettings(uIndex + 1).m_teDualPortMode == CLineEngineProvision::FXS_MODE;
    // A dual port is settled by its provisioned mode first, so the cases see only FXS or FXO for
    // it.
    switch (rPort.m_eType != eEND_POINT_DUAL ? rPort.m_eType : bDualAsPhone ? eEND_POINT_FXS : eEND_POINT_FXO)
    {
    case eEND_POINT_FXS:
        return std::make_unique<CPotsEndPoint>(uIndex, pDsp, rPort, *m_pContext);
    case eEND_POINT_FXO:
    case eEND_POINT_FXO_GROUND_START:
        return std::make_unique<CPstnEndPoint>(uIndex, pDsp, rPort, *m_pContext);
    case eEND_POINT_ISDN:
        return std::make_unique<CIsdnEndPoint>(uIndex, pDsp, rPort.m_nTimeSlot, *m_pContext);
    default:
        JX_ASSERT_MSG(false, "Unknown type of port");
        // InstallEndPoint passes over a null, which leaves the slot of this port empty.
        return nullptr;
    }
}

CDsp* CLineEngine::GetNextDspOfGroup(unsigned uGroup)
{
    const auto itDsp = std::ranges::find(m_lstDspRotation, uGroup, &CDsp::GetGroup);
    if (itDsp == m_lstDspRotation.end())
    {
        return nullptr;
    }
    // The DSP just chosen moves to the back, so the ports of a group spread evenly: with A and B
    // they get A, B, A. Splicing moves the node itself, which keeps the iterator valid for the
    // return.
    m_lstDspRotation.splice(m_lstDspRotation.end(), m_lstDspRotation, itDsp);
    return *itDsp;
}

void CLineEngine::InstallEndPoint(unsigned uIndex, std::unique_ptr<CEndPoint> pEndPoint)
{
    if (pEndPoint == nullptr)
    {
        return;
    }
    // A line made later gets the managers that were installed for all lines.
    pEndPoint->SetPotsMgr(m_pPotsMgr);
    pEndPoint->SetPstnMgr(m_pPstnMgr);
    pEndPoint->SetIsdnMgr(m_pIsdnMgr);

    // Held until the endpoint is in the table: the kit's reports look it up by number, and one
    // that came in between would find nothing. The order is tick first, table second, as in
    // RemoveEndPoint; the other way round in one place could deadlock.
    CMutexLock lockTick(m_dimThread.GetMutex());
    pEndPoint->CreateVhdAndAddService();
    CMutexLock lock(m_mutexTable);
    m_vecEndPoints[uIndex] = std::move(pEndPoint);
}

void CLineEngine::RemoveEndPoint(unsigned uIndex)
{
    CMutexLock lockTick(m_dimThread.GetMutex());
    // Declared after the tick lock and so destroyed before it is released: no callback can be
    // using the endpoint while it is deleted.
    std::unique_ptr<CEndPoint> pEndPoint;
    {
        CMutexLock lock(m_mutexTable);
        // Out of the table first, so that others no longer find it while it is taken down.
        pEndPoint = std::move(m_vecEndPoints[uIndex]);
    }
    if (pEndPoint != nullptr)
    {
        // The music stream must let go of the channel before that is deleted.
        m_pMohStream->Remove(static_cast<uint16_t>(pEndPoint->GetNumber()));
        pEndPoint->DeleteVhdAndService();
    }
}

void CLineEngine::ConfigureLines()
{
    if (!GetPhones().empty())
    {
        const bool bLongLoop = m_pProvision->GetLineSettings().m_bAnyLongLoop;
        // These limits are global, so they are set once for all phones and not in the loop over
        // the lines.
        HWSDK_SlicSetGlobalCurrentLimits(bLongLoop, bLongLoop ? 20 : 0, bLongLoop ? 25 : 0);
    }
    for (CEndPoint* pEndPoint : GetPortEndPoints())
    {
        const auto stSettings = m_pProvision->GetEndPointSettings(pEndPoint->GetNumber());
        pEndPoint->ConfigureLine();
        pEndPoint->ConfigureGains();
        pEndPoint->SetEcanAndNlp(stSettings.m_bEchoCanceller, stSettings.m_bNonLinearProcessor, true);
    }
}

CEndPoint* CLineEngine::FindEndPoint(unsigned uEndPointNumber) const
{
    // Number 0 wraps and is out of range, so it gives null, as an empty slot does. Takes no lock:
    // the caller has to see to it that the endpoint is not removed meanwhile.
    return uEndPointNumber - 1 < m_vecEndPoints.size() ? m_vecEndPoints[uEndPointNumber - 1].get() : nullptr;
}

CPotsEndPoint* CLineEngine::FindPhone(unsigned uPort) const
{
    CEndPoint* pEndPoint = FindEndPoint(uPort);
    // The check of the type is what makes the cast valid; other kinds of line give null.
    return pEndPoint != nullptr && pEndPoint->GetType() == eEND_POINT_FXS ? static_cast<CPotsEndPoint*>(pEndPoint)
                                                                          : nullptr;
}

std::vector<CEndPoint*> CLineEngine::GetPortEndPoints() const
{
    std::vector<CEndPoint*> vecEndPoints;
    for (unsigned uPort = 1; uPort <= m_vecPorts.size(); ++uPort)
    {
        vecEndPoints.push_back(FindEndPoint(uPort));
    }
    // Ports without an endpoint came in as null; after this callers need no check.
    std::erase(vecEndPoints, nullptr);
    return vecEndPoints;
}

std::vector<CPotsEndPoint*> CLineEngine::GetPhones() const
{
    std::vector<CPotsEndPoint*> vecPhones;
    for (unsigned uPort = 1; uPort <= m_vecPorts.size(); ++uPort)
    {
        vecPhones.push_back(FindPhone(uPort));
    }
    std::erase(vecPhones, nullptr);
    return vecPhones;
}

std::vector<CAnalogEndPoint*> CLineEngine::GetChipLines() const
{
    std::vector<CAnalogEndPoint*> vecLines;
    for (CEndPoint* pEndPoint : GetPortEndPoints())
    {
        if (m_vecPorts[pEndPoint->GetNumber() - 1].IsChipDriven())
        {
            // The cast relies on chip-driven ports being analog ones, never ISDN.
            vecLines.push_back(static_cast<CAnalogEndPoint*>(pEndPoint));
        }
    }
    return vecLines;
}

template <typename TCall>
void CLineEngine::WithEndPoint(unsigned uEndPointNumber, TCall call)
{
    WaitForSetup();
    // Held through the call, so the endpoint cannot be removed under it. The call must therefore
    // not take this mutex again unless it is recursive.
    CMutexLock lock(m_mutexTable);
    // A number outside the channels is ignored without a word, while an empty slot within them
    // raises an assertion.
    if (uEndPointNumber - 1 < m_uUsableChannelCount && JX_ASSERT(FindEndPoint(uEndPointNumber) != nullptr))
    {
        call(*FindEndPoint(uEndPointNumber));
    }
}

void CLineEngine::SetDefaultPcmEncoding(unsigned uEndPointNumber, EPcmEncoding eEncoding)
{
    WithEndPoint(uEndPointNumber, [=](CEndPoint& rEndPoint) { rEndPoint.SetDefaultPcmEncoding(eEncoding); });
}

void CLineEngine::SetCompressedCodecAllowed(unsigned uEndPointNumber, bool bAllowed)
{
    WithEndPoint(uEndPointNumber, [=](CEndPoint& rEndPoint) { rEndPoint.m_bCompressedCodecAllowed = bAllowed; });
}

void CLineEngine::SetSrtpAllowed(unsigned uEndPointNumber, bool bAllowed)
{
    WithEndPoint(uEndPointNumber, [=](CEndPoint& rEndPoint) { rEndPoint.m_bSrtpAllowed = bAllowed; });
}

// Has to run after SetSrtpAllowed and SetCompressedCodecAllowed, which only store their flags.
void CLineEngine::ComputeMaxChannelPerDsp()
{
    constexpr unsigned uCOST_OF_A_FEATURE = 2; // In channels.

    CMutexLock lock(m_mutexTable);
    for (const auto& pDsp : m_vecDsp)
    {
        bool bSrtp = false;
        bool bCompression = false;
        for (const auto& pEndPoint : m_vecEndPoints)
        {
            if (pEndPoint != nullptr && pEndPoint->GetDsp() == pDsp.get())
            {
                bSrtp |= pEndPoint->m_bSrtpAllowed;
                bCompression |= pEndPoint->m_bCompressedCodecAllowed;
            }
        }
        // The flags add as 0 or 1, so a DSP loses two channels for one feature and four for both.
        // One endpoint that is allowed a feature is enough to charge its whole DSP.
        const unsigned uLimit = CDsp::uUSABLE_CHANNELS - uCOST_OF_A_FEATURE * (bSrtp + bCompression);
        pDsp->SetMaxEndPointCount(uLimit);
        VornDiagnosticTrace(ePACKAGE_LINE_ENGINE, eTRACE_INFO, "DSP %d is limited to %d channels max", pDsp->GetIndex(),
                            uLimit);
    }
}

void CLineEngine::SetPacketMgr(IRtpOutgoingPacket* pRtpSink, IT38OutgoingPacket* pT38Sink, IRtpCtrl* pRtpCtrl)
{
    OnThread([&] {
        // Packets are handled inside a tick, so the tick is kept out while the three pointers
        // change and none sees a mixture of old and new.
        CMutexLock lockTick(m_dimThread.GetMutex());
        m_pContext->m_pRtpSink = pRtpSink;
        m_pContext->m_pT38Sink = pT38Sink;
        m_pContext->m_pRtpCtrl = pRtpCtrl;
    });
}

void CLineEngine::SetMachineDetectionMgr(IMachineDetectionMgr* pMgr)
{
    OnThread([&] { m_pContext->m_pMachineDetectionMgr = pMgr; });
}

// Without a number the manager goes to all endpoints and becomes the default for later ones,
// replacing those set for single lines. With a number only that endpoint gets it and the default
// stays.
template <typename TMgr>
bool CLineEngine::InstallMgr(TMgr* pMgr, const unsigned* puEndPointNumber, TMgr*& rpDefault,
                             void (CEndPoint::*pfnSet)(TMgr*))
{
    return OnThread([&] {
        if (puEndPointNumber == nullptr)
        {
            rpDefault = pMgr;
        }
        // False remains only if a number was given and no endpoint has it.
        bool bInstalled = puEndPointNumber == nullptr;
        for (const auto& pEndPoint : m_vecEndPoints)
        {
            if (pEndPoint != nullptr && (puEndPointNumber == nullptr || *puEndPointNumber == pEndPoint->GetNumber()))
            {
                (*pEndPoint.*pfnSet)(pMgr);
                bInstalled = true;
            }
        }
        return bInstalled;
    });
}

bool CLineEngine::SetPotsMgr(IPotsMgr* pMgr, const unsigned* puEndPointNumber)
{
    return InstallMgr(pMgr, puEndPointNumber, m_pPotsMgr, &CEndPoint::SetPotsMgr);
}

bool CLineEngine::SetPstnMgr(IPstnMgr* pMgr, const unsigned* puEndPointNumber)
{
    return InstallMgr(pMgr, puEndPointNumber, m_pPstnMgr, &CEndPoint::SetPstnMgr);
}

bool CLineEngine::SetIsdnMgr(IIsdnMgr* pMgr, const unsigned* puEndPointNumber)
{
    return InstallMgr(pMgr, puEndPointNumber, m_pIsdnMgr, &CEndPoint::SetIsdnMgr);
}

void CLineEngine::StopLines()
{
    bool bAnyLine = false;
    for (CEndPoint* pEndPoint : GetPortEndPoints())
    {
        if (pEndPoint->GetType() != eEND_POINT_ISDN)
        {
            // A phone loses its power, while a network line is let go towards the exchange.
            pEndPoint->GetType() == eEND_POINT_FXS ? pEndPoint->PowerDenial(true) : pEndPoint->ReleaseLine();
            bAnyLine = true;
        }
    }
    CTimer::ms_semWait.Wait(bAnyLine ? uPOWER_DOWN_MS : 0);

    const std::vector<CAnalogEndPoint*> vecChipLines = GetChipLines();
    // The poll thread is still running and goes on serving the CAS services during the wait that
    // follows, so this has to come before it is stopped.
    std::ranges::for_each(vecChipLines, &CAnalogEndPoint::CASStop);
    CTimer::ms_semWait.Wait(vecChipLines.empty() ? 0 : uCAS_STOP_MS);
    std::ranges::for_each(m_vecSignaling, &CFxxSignaling::Disable);
}

// The next line engine may be made as soon as this has returned, so it leaves nothing for the destructor.
void CLineEngine::ReleasionFirstStep()
{
    StopLines();
    // Stopped before the endpoints go, so that no tick runs while they are taken down.
    m_dimThread.Stop();
    for (unsigned uIndex = 0; uIndex < m_vecEndPoints.size(); ++uIndex)
    {
        RemoveEndPoint(uIndex);
    }
    CloseDevices();
    CCallOnThread::ReleasionFirstStep();
}

void CLineEngine::CloseDevices()
{
    // Each step undoes only what was really done, as the destructor can come here with an engine
    // that was never set up.
    if (m_bDimCreated)
    {
        gg_app_free_mem();
    }
    if (m_bSetupDone)
    {
        HWSDK_FXXterminate();
    }

    m_pMohStream->Close();
    m_vecSignaling.clear();
    for (SLinePort& rPort : m_vecPorts)
    {
        if (rPort.m_nFxxFd != -1)
        {
            // The exchange leaves -1 behind, so a descriptor is not closed twice.
            close(std::exchange(rPort.m_nFxxFd, -1));
        }
    }
    {
        // ComputeMaxChannelPerDsp walks the same vector under this mutex. Endpoints point to their
        // DSPs, so they have to be gone by now.
        CMutexLock lock(m_mutexTable);
        m_vecDsp.clear();
    }
    m_pProvision = nullptr;
    // Cleared here, because in the destructor it could wipe out the pointer to an engine made in
    // the meantime.
    ms_pLineEngine = nullptr;
    m_bDevicesClosed = true;
}

} // namespace JxTech
