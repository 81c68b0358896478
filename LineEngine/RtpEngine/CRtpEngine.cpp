/*
 * Holds the pool of connections and the table of channels, and steers calls between them under the
 * media lock. A channel sends through one active session or through the mixer of a conference.
 * Changes of a call go through MayTakeMode, then the change itself, then Route, which keeps the
 * channel's pointer in step. Initialize must come before the first opening, and ReleasionFirstStep
 * ends all use. RTCP runs on a timer that an opening starts through a message and that stops
 * itself when there is nothing left to serve. Settings that name no connection go to the defaults
 * handed to connections at opening.
 */
#include "RtpEngine/CRtpEngine.h"

#include "Basic/JxAssert.h"
#include "MediaTransport/CRtpPacketPool.h"
#include "NlmCore/VornDiagnosticTrace.h"
#include "RtpEngine/CRtpConnection.h"
#include "RtpEngine/CRtpMixer.h"

#include <algorithm>

#define TRACE_ENGINE(level, ...) VornDiagnosticTrace(ePACKAGE_RTP, level, __VA_ARGS__)

namespace JxTech
{

namespace
{

// Sizes the common packet pool: 4 end points give 100 packets.
constexpr unsigned uPACKETS_PER_CHANNEL = 25;
constexpr unsigned uTIMER_RTCP = 1;
constexpr unsigned uMSG_START_RTCP = 1;
// The highest level that SetRedundancyLevel takes.
constexpr uint8_t uMAX_REDUNDANCY_LEVEL = 5;

// Traces how an operation on a connection has ended, and answers the result.
JxResult Report(JxResult res, const char* pszOperation, const char* pszOutcome, uint16_t uChannelId,
                uint32_t uConnectionId)
{
    TRACE_ENGINE(JxFailed(res) ? eTRACE_ERROR : eTRACE_DEBUG, "CRtpEngine::%s() - %s - AID%u, CID0x%08X", pszOperation,
                 pszOutcome, uChannelId, uConnectionId);
    return res;
}

// The common ending of the setters for FEC and redundancy: turns a yes or no into a trace and a
// result.
JxResult ReportProtection(bool bDone, const char* pszOperation, const char* pszValue, uint16_t uChannelId,
                          uint32_t uConnectionId)
{
    VornDiagnosticTrace(ePACKAGE_RTP, eTRACE_DEBUG, "CRtpSession::%s() - %s - AID%u, SID0x%08X Status=%s", pszOperation,
                        pszValue, uChannelId, uConnectionId, bDone ? "success" : "fail");
    return bDone ? resS_OK : resFE_FAIL;
}

const char* Status(JxResult res)
{
    return JxSucceeded(res) ? "SUCCESS" : "FAIL";
}

const char* Enabled(bool bEnabled)
{
    return bEnabled ? "enabled" : "disabled";
}

// Without a channel a connection is inactive, whatever was asked for.
CRtpLocalConnectionDescriptor ForChannel(CRtpLocalConnectionDescriptor local, uint16_t uChannelId)
{
    // Works on a copy. The caller's descriptor keeps the mode that was asked for, and that one is
    // remembered for a later binding.
    local.m_eMode = uChannelId == RTP_INVALID_CHANNELID ? MODE_INACTIVE : local.m_eMode;
    return local;
}

// For connections whose final figures nobody asks for.
void Discard(CRtpConnection& rConnection)
{
    CRtpConnectionStatistics statistics;
    rConnection.Close(statistics);
}

} // namespace

CRtpEngine::CRtpEngine(unsigned uEndPointCount, unsigned unDefaultNumberOfSession)
    : m_pRtcpService(std::make_unique<CRtcpService>()), m_vecChannels(uEndPointCount)
{
    JX_ASSERT(unDefaultNumberOfSession <= RTP_MAX_SESSION_INSTANCE);
    // Comes first, so that the pool is there before any session can want a packet.
    CRtpPacketPool::Instance()->Initialize(uEndPointCount * uPACKETS_PER_CHANNEL);
    m_pRtcpService->Initialize(false);
    // These are made in advance. GetOrCreate adds more on demand, up to RTP_MAX_SESSION_INSTANCE.
    // Each holds a reference to the RTCP service, which therefore has to exist already.
    while (m_vecConnections.size() < std::min(unDefaultNumberOfSession, RTP_MAX_SESSION_INSTANCE))
    {
        m_vecConnections.push_back(std::make_unique<CRtpConnection>(*m_pRtcpService));
    }
}

// The mixer and the connection are complete types here, as deleting them through their owners
// needs.
CRtpEngine::~CRtpEngine() = default;

JxResult CRtpEngine::Initialize(IActivationService* pService, IRtpIncomingPacket* pRtpIncomingPacket,
                                IMediaPollThread& rPollThread)
{
    if (!JX_ASSERT(pRtpIncomingPacket != nullptr))
    {
        return resFE_INVALID_ARGUMENT;
    }
    // If this fails the packet receiver stays unset, and OpenConnection goes on refusing.
    if (const JxResult res = CEventDriven::Activate(pService); JxFailed(res))
    {
        return res;
    }
    {
        // The lock covers just the pointer and is released before the poll object is set up.
        CMediaLock lock;
        m_pRtpIncomingPacket = pRtpIncomingPacket;
    }
    CPollMediaSocket::Instance()->Initialize(rPollThread);
    return resS_OK;
}

void CRtpEngine::ReleasionFirstStep()
{
    // Here, while the owner still waits: it may make the next engine as soon as this step is over.
    CPollMediaSocket::Instance()->Terminate();
    // Before the service goes, so that no further round is started for it.
    StopTimer(uTIMER_RTCP);
    {
        CMediaLock lock;
        // Takes the media lock again while it is held here, so the lock must be one that its
        // holder can take twice.
        CloseAllConnections();
        // From now on OpenConnection refuses.
        m_pRtpIncomingPacket = nullptr;
        // Before the service is reset, because the connections refer to it.
        m_vecConnections.clear();
        m_pRtcpService.reset();
    }
    CEventDriven::ReleasionFirstStep();
}

// The timer runs only while there are sessions: a unit at rest is not woken for nothing a hundred times a second.
void CRtpEngine::EvMessageServiceMgrAwaken(bool bWaitCompletion, unsigned uMessage, CMarshaler* pParams)
{
    // Other message numbers belong to the base class.
    if (uMessage != uMSG_START_RTCP)
    {
        CEventDriven::EvMessageServiceMgrAwaken(bWaitCompletion, uMessage, pParams);
    }
    else if (m_pRtcpService != nullptr)
    {
        // Reached only while the service exists: a start message that was posted by an opening may
        // arrive after the release has dropped it.
        m_pITimerService->StartTimer(this, uTIMER_RTCP, CRtcpService::uPERIOD_MS, nullptr,
                                     ITimerService::eAFTER_DEADLINE);
    }
}

void CRtpEngine::EvTimerServiceMgrAwaken(bool bStopped, unsigned uTimer, void* pOpaque)
{
    if (uTimer != uTIMER_RTCP)
    {
        CEventDriven::EvTimerServiceMgrAwaken(bStopped, uTimer, pOpaque);
    }
    else if (!bStopped && m_pRtcpService != nullptr && !m_pRtcpService->Process())
    {
        // Process has answered that nothing is left to do. The next opening posts a message that
        // starts the timer again.
        StopTimer(uTIMER_RTCP);
    }
}

void CRtpEngine::ProcessOutgoingPacket(uint16_t uChannelId, uint32_t uConnectionId, std::unique_ptr<CRtpPacket> pPacket)
{
    // A packet that is refused here, or whose channel has neither session nor mixer, is freed with
    // its owner at the end of the call.
    if (!JX_ASSERT(IsChannel(uChannelId)) || pPacket == nullptr)
    {
        return;
    }
    // The active session comes first. The mixer gets the packet when there is none, which is the
    // state during a conference.
    const SChannel& rstChannel = Channel(uChannelId);
    if (rstChannel.m_pActiveSession != nullptr)
    {
        rstChannel.m_pActiveSession->ProcessOutgoingPacket(uChannelId, uConnectionId, std::move(pPacket));
    }
    else if (rstChannel.m_pMixer != nullptr)
    {
        rstChannel.m_pMixer->ProcessOutgoingPacket(uChannelId, uConnectionId, std::move(pPacket));
    }
}

// RTP_INVALID_CHANNELID stands for any channel, so a connection is then found by its id alone.
// With a channel given, a connection that is bound elsewhere is not found. Idle ones are passed
// over. The pointer is good only while the caller holds the media lock.
CRtpConnection* CRtpEngine::Find(uint16_t uChannelId, uint32_t uConnectionId) const
{
    const auto it = std::ranges::find_if(m_vecConnections, [&](const auto& pConnection) {
        return !pConnection->IsIdle() && pConnection->GetConnectionId() == uConnectionId &&
               (uChannelId == RTP_INVALID_CHANNELID || pConnection->GetChannelId() == uChannelId);
    });
    return it == m_vecConnections.end() ? nullptr : it->get();
}

// For operations whose failure is worth a trace; plain queries use Find and stay silent.
CRtpConnection* CRtpEngine::FindOrTrace(const char* pszOperation, uint16_t uChannelId, uint32_t uConnectionId) const
{
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        Report(resFE_FAIL, pszOperation, "Find failed", uChannelId, uConnectionId);
    }
    return pConnection;
}

// Null when the id is in use on whatever channel, or when the pool is full and busy. The
// connection it answers is still idle, and a second call before Open would answer the same one.
CRtpConnection* CRtpEngine::GetOrCreate(uint32_t uConnectionId)
{
    if (Find(RTP_INVALID_CHANNELID, uConnectionId) != nullptr)
    {
        return nullptr;
    }
    // A closed connection is used again before a new one is made, so the pool grows only to the
    // largest number of calls held at once.
    if (const auto it = std::ranges::find_if(m_vecConnections, &CRtpConnection::IsIdle); it != m_vecConnections.end())
    {
        return it->get();
    }
    return m_vecConnections.size() < RTP_MAX_SESSION_INSTANCE
               ? m_vecConnections.emplace_back(std::make_unique<CRtpConnection>(*m_pRtcpService)).get()
               : nullptr;
}

// Tells whether the channel is free for the mode. If session A is active on channel 2, session B
// there may become inactive but not take MODE_SEND_RECV until A has given way. While a mixer is
// there every change is refused, even to inactive, because the mixer still uses the sessions.
bool CRtpEngine::MayTakeMode(CRtpConnection& rConnection, EConnectionMode eMode)
{
    // A connection without a channel has nowhere to send its media.
    if (!IsChannel(rConnection.GetChannelId()))
    {
        return eMode == MODE_INACTIVE;
    }
    const SChannel& rstChannel = Channel(rConnection.GetChannelId());
    return rstChannel.m_pMixer == nullptr && (eMode == MODE_INACTIVE || rstChannel.m_pActiveSession == nullptr ||
                                              rstChannel.m_pActiveSession == &rConnection.GetSession());
}

// Brings the channel's pointer in line with what the connection has become. Callers run it after a
// change has succeeded, or before closing.
void CRtpEngine::Route(CRtpConnection& rConnection, bool bActive)
{
    if (!IsChannel(rConnection.GetChannelId()))
    {
        return;
    }
    // A reference to the pointer in the table, so that the assignments below change the channel
    // itself.
    CRtpSession*& rpActive = Channel(rConnection.GetChannelId()).m_pActiveSession;
    if (!bActive)
    {
        // Clears only its own entry; the active session of another connection on the channel
        // stays.
        rpActive = rpActive == &rConnection.GetSession() ? nullptr : rpActive;
        return;
    }
    rpActive = &rConnection.GetSession();
    // The DSP channel now works for this connection, so the others on the channel lose their count
    // there. Idle connections have no channel and are not met.
    for (const auto& pOther : m_vecConnections)
    {
        if (pOther.get() != &rConnection && pOther->GetChannelId() == rConnection.GetChannelId())
        {
            // This costs a session its peer only if its received numbers have rolled over or are
            // about to.
            pOther->GetSession().GetRolloverWatch().LoseChannel();
        }
    }
}

JxResult CRtpEngine::OpenConnection(uint16_t uChannelId, uint32_t uConnectionId,
                                    const CRtpRemoteConnectionDescriptor& rRemote,
                                    CRtpLocalConnectionDescriptor& rLocal, CSocketAddr& rLocalAddr, bool bSecure)
{
    const auto report = [&](JxResult res, const char* pszOutcome) {
        return Report(res, "OpenConnection", pszOutcome, uChannelId, uConnectionId);
    };

    CMediaLock lock;
    // Unset before Initialize has succeeded and after the release.
    if (!JX_ASSERT(m_pRtpIncomingPacket != nullptr))
    {
        return resFE_INVALID_STATE;
    }
    // Having no channel is allowed and gives an inactive connection, to be bound later. A number
    // that is neither a channel nor that value is not.
    if (!JX_ASSERT(IsChannel(uChannelId) || uChannelId == RTP_INVALID_CHANNELID) ||
        uConnectionId == RTP_INVALID_CONNECTIONID)
    {
        TRACE_ENGINE(eTRACE_ERROR, "CRtpEngine::OpenConnection() - Invalid Channel ID (%d) or Connection ID (%d)",
                     uChannelId, uConnectionId);
        return resFE_RTP_INVALID_ID;
    }
    // Fails for an id that is already open as well as for a full pool.
    CRtpConnection* pConnection = GetOrCreate(uConnectionId);
    if (pConnection == nullptr)
    {
        return report(resFE_RTP_NO_CONNECTION, "create failed");
    }

    // Set early, so that a failure from here on answers 0 instead of what the caller passed in.
    rLocal.m_uSelectedPtimeMs = 0;
    // The defaults for encodings, base port and socket use enter here. Later changes to the base
    // ports and the socket use do not touch this connection.
    const CRtpSession::SSettings stSettings{.m_uChannelId = uChannelId,
                                            .m_uSessionId = uConnectionId,
                                            .m_pPacketCtrl = m_pRtpIncomingPacket,
                                            .m_encodingConfig = m_EncodingConfig,
                                            .m_localAddr = rLocalAddr,
                                            .m_uBaseLocalUdpPort = bSecure ? m_uSrtpBasePort : m_uRtpBasePort,
                                            .m_peerAddr = rRemote,
                                            .m_bConnectSocket = m_bConnectRtpSessionSockets,
                                            .m_bSecure = bSecure};
    if (const JxResult res = pConnection->Open(stSettings, ForChannel(rLocal, uChannelId)); JxFailed(res))
    {
        return report(res, "Fail");
    }
    // Can be asked only after Open, which gives the connection its channel. Nothing has been
    // routed yet, so closing it again is enough to undo the opening.
    if (pConnection->IsActive() && !MayTakeMode(*pConnection, rLocal.m_eMode))
    {
        Discard(*pConnection);
        return report(resFE_RTP_NOT_ACTIVATED, "activate failed");
    }

    // The mode of the caller, not the inactive one that ForChannel may have put in its place.
    // BindConnection takes it up.
    pConnection->m_eRealConnectionMode = rLocal.m_eMode;
    Route(*pConnection, pConnection->IsActive());
    // Tells the caller the address that was really bound, which may differ from the one asked for.
    rLocalAddr = pConnection->GetSession().GetBindedAddr();
    rLocal.m_uSelectedPtimeMs = pConnection->GetSelectedPtime();
    PostMessage(false, uMSG_START_RTCP, nullptr); // To wait would hold the media lock, which that thread may want.
    return report(resS_OK, "Success");
}

// The check comes before the change, so that a session does not start on a channel that another
// one is using. Routing comes after it and goes by the mode that the connection then has. If
// either step fails, the channel keeps its pointer.
template <typename TModify>
JxResult CRtpEngine::Modify(CRtpConnection& rConnection, EConnectionMode eMode, TModify modify)
{
    const auto report = [&](JxResult res, const char* pszOutcome) {
        return Report(res, "ModifyConnection", pszOutcome, rConnection.GetChannelId(), rConnection.GetConnectionId());
    };
    if (!MayTakeMode(rConnection, eMode))
    {
        return report(resFE_FAIL, "Find or Activate failed");
    }
    if (!modify())
    {
        return report(resFE_FAIL, "Modify failed");
    }
    Route(rConnection, rConnection.IsActive());
    return report(resS_OK, "Success");
}

// Changes the mode alone and leaves addresses and codec as they are.
JxResult CRtpEngine::ChangeMode(CRtpConnection& rConnection, EConnectionMode eMode)
{
    return Modify(rConnection, eMode, [&] { return rConnection.Modify(eMode); });
}

JxResult CRtpEngine::ModifyConnection(uint16_t uChannelId, uint32_t uConnectionId,
                                      const CRtpRemoteConnectionDescriptor& rRemote,
                                      CRtpLocalConnectionDescriptor& rLocal)
{
    CMediaLock lock;
    if (!JX_ASSERT(IsChannel(uChannelId) || uChannelId == RTP_INVALID_CHANNELID))
    {
        TRACE_ENGINE(eTRACE_ERROR, "CRtpEngine::ModifyConnection() - Invalid Channel ID (%u) or Connection ID (0x%08X)",
                     uChannelId, uConnectionId);
        return resFE_FAIL;
    }
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        return Report(resFE_FAIL, "ModifyConnection", "Find or Activate failed", uChannelId, uConnectionId);
    }

    // Goes by the connection's own channel, since uChannelId may have been the value that stands
    // for any. A connection without a channel thus takes the new addresses but stays inactive.
    const CRtpLocalConnectionDescriptor local = ForChannel(rLocal, pConnection->GetChannelId());
    const JxResult res = Modify(*pConnection, local.m_eMode, [&] { return pConnection->Modify(rRemote, local); });
    // 0 tells the caller that nothing was selected.
    rLocal.m_uSelectedPtimeMs = JxSucceeded(res) ? pConnection->GetSelectedPtime() : 0;
    if (JxSucceeded(res))
    {
        // Remembered even when it could not be taken for lack of a channel.
        pConnection->m_eRealConnectionMode = rLocal.m_eMode;
    }
    return res;
}

JxResult CRtpEngine::BindConnection(uint32_t uConnectionId, uint16_t uChannelId)
{
    CMediaLock lock;
    if (!JX_ASSERT(IsChannel(uChannelId)))
    {
        TRACE_ENGINE(eTRACE_ERROR, "CRtpEngine::BindConnection() - Invalid Channel ID (%u)", uChannelId);
        return resFE_FAIL;
    }
    // Looked up by id alone, as it should not have a channel yet.
    CRtpConnection* pConnection = Find(RTP_INVALID_CHANNELID, uConnectionId);
    if (pConnection == nullptr)
    {
        return Report(resFE_FAIL, "BindConnection", "Find failed", uChannelId, uConnectionId);
    }
    // One that has a channel would stay the active one there.
    if (!JX_ASSERT(pConnection->GetChannelId() == RTP_INVALID_CHANNELID))
    {
        return resFE_FAIL;
    }

    // Must precede the change of mode: without a channel MayTakeMode would allow nothing but
    // inactive.
    pConnection->SetChannelId(uChannelId);
    if (const JxResult res = ChangeMode(*pConnection, pConnection->m_eRealConnectionMode); JxFailed(res))
    {
        // The channel is busy or the mode cannot be had, so the connection goes back to having no
        // channel and can be bound again later.
        pConnection->SetChannelId(RTP_INVALID_CHANNELID);
        return res;
    }
    return Report(resS_OK, "BindConnection", "Success", uChannelId, uConnectionId);
}

JxResult CRtpEngine::UnbindConnection(uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpConnection* pConnection = Find(RTP_INVALID_CHANNELID, uConnectionId);
    // A connection that has no channel is treated like one that does not exist.
    if (pConnection == nullptr || pConnection->GetChannelId() == RTP_INVALID_CHANNELID)
    {
        TRACE_ENGINE(eTRACE_ERROR, "CRtpEngine::UnbindConnection() - Find failed - CID0x%08X", uConnectionId);
        return resFE_FAIL;
    }

    // Read before the change below, after which GetMode would answer MODE_INACTIVE.
    const EConnectionMode eMode = pConnection->GetMode();
    // Done while the channel is still set, since Route needs it to clear the channel's pointer. A
    // party of a conference is refused here.
    if (const JxResult res = ChangeMode(*pConnection, MODE_INACTIVE); JxFailed(res))
    {
        return res;
    }
    // A connection that was in MODE_SEND_RECV comes back in that mode when it is bound to the next
    // channel.
    pConnection->m_eRealConnectionMode = eMode;
    pConnection->SetChannelId(RTP_INVALID_CHANNELID);
    // The round trips and counts of RTCP start again for the next channel.
    pConnection->ResetStatistics();
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::UnbindConnection() - Success - CID0x%08X", uConnectionId);
    return resS_OK;
}

JxResult CRtpEngine::CloseConnection(uint16_t uChannelId, uint32_t uConnectionId, CRtpConnectionStatistics& rStatistics)
{
    CMediaLock lock;
    CRtpConnection* pConnection = FindOrTrace("CloseConnection", uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        return resFE_FAIL;
    }
    // A party of a conference.
    if (pConnection->IsActive() && !MayTakeMode(*pConnection, MODE_INACTIVE))
    {
        return Report(resFE_FAIL, "CloseConnection", "Deactive failed", uChannelId, uConnectionId);
    }
    // Before closing, which takes the channel number away. Otherwise the channel would go on
    // pointing to a closed session.
    Route(*pConnection, false);

    // Has to be read before Close discards the counters. Calls without any packet are not told to
    // the manager.
    if (m_pStatisticsMgr != nullptr && pConnection->IsStatisticsAvailable())
    {
        CRtpMonitoredStatistics total;
        CRtpMonitoredStatistics differential;
        // The difference covers what came after the last SummarizeStatistics, so the end of the
        // call is counted too. Mind the order: here the difference comes first, in the call below
        // the total.
        pConnection->GetDifferentialStatistics(differential, total);
        m_pStatisticsMgr->EvConnectionClosed(total, differential);
    }
    pConnection->Close(rStatistics);
    return Report(resS_OK, "CloseConnection", "Success", uChannelId, uConnectionId);
}

JxResult CRtpEngine::CloseAllConnections()
{
    CMediaLock lock;
    for (SChannel& rstChannel : m_vecChannels)
    {
        // Done first: it destroys the mixers and drops the pointers while the sessions they refer
        // to are still open.
        rstChannel = {};
    }
    for (const auto& pConnection : m_vecConnections)
    {
        if (!pConnection->IsIdle())
        {
            Discard(*pConnection);
        }
    }
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::CloseAllConnections() - Success");
    return resS_OK;
}

JxResult CRtpEngine::GetSocketHandle(uint16_t uChannelId, uint32_t uConnectionId, int& rnSocket)
{
    CMediaLock lock;
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    // -1 when there is no such connection.
    rnSocket = pConnection != nullptr ? pConnection->GetSession().GetSocketHandle() : -1;
    return pConnection != nullptr ? resS_OK : resFE_FAIL;
}

JxResult CRtpEngine::GetConnectionStatistics(uint16_t uChannelId, uint32_t uConnectionId,
                                             CRtpConnectionStatistics& rStatistics)
{
    CMediaLock lock;
    const CRtpConnection* pConnection = FindOrTrace("GetConnectionStatistics", uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        return resFE_FAIL;
    }
    pConnection->GetStatistics(rStatistics);
    return resS_OK;
}

JxResult CRtpEngine::SetCname(uint16_t uChannelId, uint32_t uConnectionId, const CString& rstrPublicAddress)
{
    CMediaLock lock;
    CRtpConnection* pConnection = FindOrTrace("SetCname", uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        return resFE_FAIL;
    }
    pConnection->SetPublicIpAddr(rstrPublicAddress);
    return resS_OK;
}

JxResult CRtpEngine::GetRtpFields(uint16_t uChannelId, uint32_t uConnectionId, uint16_t& ruSequence, uint32_t& ruSsrc,
                                  uint32_t& ruTimestamp)
{
    CMediaLock lock;
    CRtpConnection* pConnection = FindOrTrace("GetRtpFields", uChannelId, uConnectionId);
    if (pConnection == nullptr)
    {
        return resFE_FAIL;
    }
    // Filled in before the SSRC is asked for; the result tells about the SSRC.
    pConnection->GetSession().GetSeqAndTimestamp(ruSequence, ruTimestamp);
    return pConnection->GetSession().GetRtpSsrc(ruSsrc);
}

JxResult CRtpEngine::GetRtpSsrc(uint16_t uChannelId, uint32_t uConnectionId, uint32_t& ruSsrc)
{
    CMediaLock lock;
    CRtpConnection* pConnection = FindOrTrace("GetRtpSsrc", uChannelId, uConnectionId);
    return pConnection != nullptr ? pConnection->GetSession().GetRtpSsrc(ruSsrc) : resFE_FAIL;
}

bool CRtpEngine::MustBeginAnew(uint16_t uChannelId, uint32_t uConnectionId, bool bKeysDue)
{
    CMediaLock lock;
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    // An unknown connection has nothing to begin anew, so the answer is no.
    return pConnection != nullptr && pConnection->GetSession().GetRolloverWatch().MustBeginAnew(bKeysDue);
}

bool CRtpEngine::HasLostPeer(uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    return pConnection != nullptr && pConnection->GetSession().GetRolloverWatch().HasLostPeer();
}

JxResult CRtpEngine::SetSessionSecurity(const CConnectionOptions& rOptions, uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    return pConnection != nullptr ? pConnection->SetSessionSecurity(rOptions) : resFE_FAIL;
}

void CRtpEngine::SummarizeStatistics(CRtpMonitoredStatistics& rTotal)
{
    CMediaLock lock;
    for (const auto& pConnection : m_vecConnections)
    {
        // The test is on the channel and not on the connection: an inactive one beside an active
        // session is counted too.
        if (IsChannel(pConnection->GetChannelId()) && Channel(pConnection->GetChannelId()).m_pActiveSession != nullptr)
        {
            CRtpMonitoredStatistics current;
            CRtpMonitoredStatistics differential;
            // Moves the connection's base, so what is handed out here is not counted again by the
            // next call or at closing.
            pConnection->GetDifferentialStatistics(differential, current);
            // Adds to what the caller passes in, which is not cleared here.
            rTotal.Summarize(differential);
        }
    }
}

void CRtpEngine::SetRtpBasePort(uint16_t uPort)
{
    CMediaLock lock;
    // Used by the next openings without security; open connections keep their ports.
    m_uRtpBasePort = uPort;
}

void CRtpEngine::SetSrtpBasePort(uint16_t uPort)
{
    CMediaLock lock;
    // The counterpart for secure openings.
    m_uSrtpBasePort = uPort;
}

void CRtpEngine::SetStatisticsManager(IRtpStatisticsMgr* pMgr)
{
    CMediaLock lock;
    // Null switches the report at closing off.
    m_pStatisticsMgr = pMgr;
}

JxResult CRtpEngine::RetransmitOobDtmfTransition(bool bEnable)
{
    CMediaLock lock;
    m_bRetransmitOobDtmfTransition = bEnable;
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::RetransmitOobDtmfTransition() - Retransmission is %s.", Enabled(bEnable));
    return resS_OK;
}

JxResult CRtpEngine::ConnectRtpSessionSockets(bool bConnect)
{
    CMediaLock lock;
    // Takes effect at the next opening.
    m_bConnectRtpSessionSockets = bConnect;
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::ConnectRtpSessionSockets() - Sessions will use %s sockets.",
                 bConnect ? "connected" : "unconnected");
    return resS_OK;
}

// A channel that is none names neither the defaults nor a connection.
bool CRtpEngine::NamesDefaults(uint16_t uChannelId, uint32_t uConnectionId) const
{
    // With no channel the connection id is ignored. So no channel with connection 7 means the
    // defaults, as does channel 2 with no connection, while channel 2 with connection 7 means that
    // connection.
    return uChannelId == RTP_INVALID_CHANNELID ||
           (JX_ASSERT(IsChannel(uChannelId)) && uConnectionId == RTP_INVALID_CONNECTIONID);
}

// Null when a connection is named that is not open on that channel. The caller must hold the media
// lock for as long as it uses the pointer.
CRtpEncodingConfig* CRtpEngine::FindConfig(uint16_t uChannelId, uint32_t uConnectionId)
{
    if (NamesDefaults(uChannelId, uConnectionId))
    {
        return &m_EncodingConfig;
    }
    CRtpConnection* pConnection = Find(uChannelId, uConnectionId);
    return pConnection != nullptr ? &pConnection->GetSession().GetEncodingConfig() : nullptr;
}

JxResult CRtpEngine::SetMark(MarkSetter pfnSet, EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                             uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpEncodingConfig* pConfig = FindConfig(uChannelId, uConnectionId);
    // The setter is passed in as a member pointer, so the three kinds of marks share this way.
    const JxResult res = pConfig != nullptr ? (pConfig->*pfnSet)(eEncodingName, uValue) : resFE_FAIL;
    // A running session has to be told of its new marks. The defaults have no session to tell.
    if (JxSucceeded(res) && pConfig != &m_EncodingConfig)
    {
        // Cannot miss: FindConfig has just found the same connection under the same lock.
        Find(uChannelId, uConnectionId)->GetSession().ApplyEncodingConfig();
    }
    return res;
}

JxResult CRtpEngine::SetDSFieldValue(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId)
{
    return SetMark(&CRtpEncodingConfig::SetDSFieldValue, eEncodingName, uValue, uChannelId, uConnectionId);
}

JxResult CRtpEngine::SetTrafficClass(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId)
{
    return SetMark(&CRtpEncodingConfig::SetTrafficClass, eEncodingName, uValue, uChannelId, uConnectionId);
}

JxResult CRtpEngine::SetUserPriority(EEncodingName eEncodingName, uint8_t uValue, uint16_t uChannelId,
                                     uint32_t uConnectionId)
{
    return SetMark(&CRtpEncodingConfig::SetUserPriority, eEncodingName, uValue, uChannelId, uConnectionId);
}

JxResult CRtpEngine::SetDynamicPayloadType(EEncodingName eEncodingName, uint8_t uPayloadType, uint16_t uChannelId,
                                           uint32_t uConnectionId, EEncodingMode eMode)
{
    CMediaLock lock;
    CRtpEncodingConfig* pConfig = FindConfig(uChannelId, uConnectionId);
    // The configuration itself refuses numbers that are out of range or taken, and the trace then
    // says so.
    const JxResult res =
        pConfig != nullptr ? pConfig->SetDynamicPayloadType(eEncodingName, uPayloadType, eMode) : resFE_FAIL;
    TRACE_ENGINE(
        eTRACE_DEBUG,
        "CRtpEngine::SetDynamicPayloadType() - EEncodingName %d, PayloadType %d - AID%u, CID0x%08X, - mode %d %s",
        eEncodingName, uPayloadType, uChannelId, uConnectionId, eMode, Status(res));
    return res;
}

uint8_t CRtpEngine::GetPayloadType(EEncodingName eEncodingName, uint16_t uChannelId, uint32_t uConnectionId,
                                   EEncodingMode eMode)
{
    CMediaLock lock;
    const CRtpEncodingConfig* pConfig = FindConfig(uChannelId, uConnectionId);
    // An unknown connection answers like an encoding that has no number.
    return pConfig != nullptr ? pConfig->GetPayloadType(eEncodingName, eMode) : uRTP_NO_PAYLOAD_TYPE;
}

bool CRtpEngine::GetPayloadTypesChanged(uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpEncodingConfig* pConfig = FindConfig(uChannelId, uConnectionId);
    // Reading clears the flag, so a change is told once. The defaults are no valid subject of this
    // question.
    return pConfig != nullptr && JX_ASSERT(pConfig != &m_EncodingConfig) && pConfig->GetPayloadTypesChanged(true);
}

JxResult CRtpEngine::EnableComfortNoiseTransport(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    CRtpEncodingConfig* pConfig = FindConfig(uChannelId, uConnectionId);
    return pConfig != nullptr ? pConfig->EnableComfortNoiseTransport(bEnable) : resFE_FAIL;
}

JxResult CRtpEngine::EnableFec(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    // FEC and redundancy exclude each other. While redundancy is on, switching FEC on fails, but
    // switching it off still succeeds. Naming a single connection is refused, since the setting is
    // kept once for the whole engine.
    const bool bAllowed = NamesDefaults(uChannelId, uConnectionId) && !(bEnable && m_bRedundancyEnabled);
    // A refused call keeps the former value.
    m_bFecEnabled = bAllowed ? bEnable : m_bFecEnabled;
    return ReportProtection(bAllowed, "EnableFec", Enabled(bEnable), uChannelId, uConnectionId);
}

JxResult CRtpEngine::EnableRedundancy(bool bEnable, uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    // The same rule from the other side: FEC has to be off before redundancy can go on.
    const bool bAllowed = NamesDefaults(uChannelId, uConnectionId) && !(bEnable && m_bFecEnabled);
    m_bRedundancyEnabled = bAllowed ? bEnable : m_bRedundancyEnabled;
    return ReportProtection(bAllowed, "EnableRedundancy", Enabled(bEnable), uChannelId, uConnectionId);
}

JxResult CRtpEngine::SetRedundancyLevel(uint8_t uLevel, uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    // Levels 0 to 5 pass and 6 is refused. The level may be set while redundancy is off.
    const bool bAllowed = NamesDefaults(uChannelId, uConnectionId) && uLevel <= uMAX_REDUNDANCY_LEVEL;
    m_uRedundancyLevel = bAllowed ? uLevel : m_uRedundancyLevel;
    const std::string strLevel = "Redundancy level " + std::to_string(uLevel);
    return ReportProtection(bAllowed, "SetRedundancyLevel", strLevel.c_str(), uChannelId, uConnectionId);
}

bool CRtpEngine::IsFecEnabled(uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    // For a single connection the answer is no, whatever the engine's setting is.
    return NamesDefaults(uChannelId, uConnectionId) && m_bFecEnabled;
}

bool CRtpEngine::IsRedundancyEnabled(uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    return NamesDefaults(uChannelId, uConnectionId) && m_bRedundancyEnabled;
}

uint8_t CRtpEngine::GetRedundancyLevel(uint16_t uChannelId, uint32_t uConnectionId)
{
    CMediaLock lock;
    // A single connection answers 0, in line with the setters, which do not take one.
    return NamesDefaults(uChannelId, uConnectionId) ? m_uRedundancyLevel : 0;
}

JxResult CRtpEngine::ConferenceIn(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB)
{
    CMediaLock lock;
    // Either lookup may come back null; StartConference refuses then.
    const JxResult res =
        JX_ASSERT(IsChannel(uChannelId))
            ? StartConference(Channel(uChannelId), {Find(uChannelId, uConnectionIdA), Find(uChannelId, uConnectionIdB)})
            : resFE_FAIL;
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::ConferenceIn() - AID%u, CID%u & CID%u, Status=%s", uChannelId,
                 uConnectionIdA, uConnectionIdB, Status(res));
    return res;
}

JxResult CRtpEngine::StartConference(SChannel& rstChannel, const Parties& rapParties)
{
    // The channel must be at rest: a call that is active there has to be made inactive first, and
    // a second conference is not possible.
    if (rstChannel.m_pActiveSession != nullptr || rstChannel.m_pMixer != nullptr)
    {
        return resFE_FAIL;
    }
    // Stays local until both parties have been accepted. A refusal destroys it and leaves the
    // channel as it was.
    auto pMixer = std::make_unique<CRtpMixer>();
    pMixer->SetEndSystemTransport(m_pRtpIncomingPacket);
    for (CRtpConnection* pParty : rapParties)
    {
        // The usable peer is checked here because MODE_SEND_RECV needs one, and the modes are
        // changed only after both parties have passed.
        if (pParty == nullptr || !IsUsablePeer(pParty->GetSession().GetPeerAddr()) ||
            JxFailed(pMixer->AddSession(&pParty->GetSession(), pParty->GetSelectedEncoding())))
        {
            return resFE_FAIL;
        }
    }
    for (CRtpConnection* pParty : rapParties)
    {
        // Calls the connection directly and not ChangeMode, which would make the party the active
        // session of the channel. Packets must go to the mixer instead.
        pParty->Modify(MODE_SEND_RECV);
    }
    rstChannel.m_pMixer = std::move(pMixer);
    return rstChannel.m_pMixer->ConferenceIn();
}

JxResult CRtpEngine::ConferenceOut(uint16_t uChannelId, uint32_t uConnectionIdA, uint32_t uConnectionIdB)
{
    CMediaLock lock;
    // As in ConferenceIn, a party that is not found arrives as null and is refused further down.
    const JxResult res =
        JX_ASSERT(IsChannel(uChannelId))
            ? EndConference(Channel(uChannelId), {Find(uChannelId, uConnectionIdA), Find(uChannelId, uConnectionIdB)})
            : resFE_FAIL;
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::ConferenceOut() - AID%u, CID%u & CID%u, Status=%s", uChannelId,
                 uConnectionIdA, uConnectionIdB, Status(res));
    return res;
}

JxResult CRtpEngine::EndConference(SChannel& rstChannel, const Parties& rapParties)
{
    // Beside a mixer only its parties are active.
    const auto isParty = [](const CRtpConnection* pConnection) {
        return pConnection != nullptr && pConnection->IsActive();
    };
    // The two ids must differ, or one party would be removed twice and the other left active
    // without a mixer.
    if (rstChannel.m_pMixer == nullptr || !std::ranges::all_of(rapParties, isParty) || rapParties[0] == rapParties[1])
    {
        return resFE_FAIL;
    }
    // The mixing ends first, then each session is taken out and made inactive, and the mixer goes
    // last.
    JxResult res = rstChannel.m_pMixer->ConferenceOut();
    for (CRtpConnection* pParty : rapParties)
    {
        // The worst result is remembered while the work goes on, so a failure does not leave the
        // conference half ended.
        res = JxRGetWorstOf(res, rstChannel.m_pMixer->RemoveSession(&pParty->GetSession()));
        pParty->Modify(MODE_INACTIVE);
    }
    // From here on MayTakeMode allows changes of mode on the channel again.
    rstChannel.m_pMixer.reset();
    return res;
}

JxResult CRtpEngine::HoldConference(uint16_t uChannelId, bool bHold)
{
    CMediaLock lock;
    // Null for an invalid channel and for one without a conference; both are answered with a
    // failure.
    CRtpMixer* pMixer = JX_ASSERT(IsChannel(uChannelId)) ? Channel(uChannelId).m_pMixer.get() : nullptr;
    if (pMixer != nullptr)
    {
        pMixer->HoldLocalParticipant(bHold);
    }
    const JxResult res = pMixer != nullptr ? resS_OK : resFE_FAIL;
    TRACE_ENGINE(eTRACE_DEBUG, "CRtpEngine::HoldConference() - AID%u, Local participant state=%s , Status=%s",
                 uChannelId, bHold ? "ON HOLD" : "ACTIVE", Status(res));
    return res;
}

} // namespace JxTech
