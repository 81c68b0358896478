#include "SipEngine/CSipEngine.h"

#include "LineControl/CCallDiscriminatorEvent.h"
#include "SipBase/CSipModule.h"
#include "SipCore/CSipContext.h"
#include "SipCore/SipCoreResults.h"
#include "SipCoreSvc/CSipConnectionBlacklist.h"
#include "SipEngine/CPacketLogger.h"
#include "SipTransport/ISipTlsContextFactory.h"
#include "SipUserAgent/ISipUserAgentSvc.h"
#include "Time/CTime.h"
#include "Tls/CTlsContext.h"

#include <algorithm>

namespace JxTech
{

namespace
{

constexpr unsigned uMAX_PAYLOAD_SIZE = 5120;
constexpr unsigned uSPARE_CONNECTIONS = 5; // As if there were so many more channels: registrations, keep-alive.
constexpr unsigned uCONNECTION_INACTIVITY_S = 300;
constexpr char szCIPHERS[] = "ECDHE+AESGCM:HIGH+kRSA+SHA1:MEDIUM+kRSA+SHA1";

// A setting that the stack refuses is reported, and the others are made all the same.
JxResult Checked(JxResult res)
{
    JX_ASSERT(JxSucceeded(res));
    return res;
}

CTlsContext MakeTlsContext(const CVector<CCertificate>& rvecTrusted, const CVector<CCertificateChain>& rvecChains,
                           bool bAuthenticatePeer)
{
    CTlsContext context;
    Checked(context.SetCiphers(szCIPHERS));
    context.SetTrustedCertificates(&rvecTrusted);
    if (!rvecChains.IsEmpty())
    {
        context.SetCertificateChain(rvecChains[0]);
    }
    context.SetPeerAuthentication(bAuthenticatePeer);
    return context;
}

int64_t GetNowMs()
{
    return CTime(true).GetMoment(true);
}

// The first moment after the given one at which one more of them is valid, or one less.
int64_t FindNextChangeMs(const CVector<CCertificate>& rvecCertificates, int64_t nMomentMs)
{
    int64_t nNextMs = INT64_MAX;
    for (const CCertificate& rCertificate : rvecCertificates)
    {
        CTime begin(false);
        CTime end(false);
        rCertificate.GetNotBeforeTime(&begin);
        rCertificate.GetNotAfterTime(&end);
        for (const int64_t nMs : {begin.GetMoment(true) + 1, end.GetMoment(true) + 1})
        {
            nNextMs = nMs > nMomentMs ? std::min(nMs, nNextMs) : nNextMs;
        }
    }
    return nNextMs;
}

} // namespace

#define EngineTrace(eLevel, ...) VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), __VA_ARGS__)

CSipEngine::CSipEngine(const ISipEngineProvision& rProvision, ISipEngineMgr& rMgr, SThreads stThreads)
    : m_rProvision(rProvision), m_rMgr(rMgr), m_stThreads(std::move(stThreads)),
      m_uTransports(rProvision.GetTransports()), m_validator(rProvision)
{
    Checked(m_coreConfig.CreateInstance(CLSID_CSipCoreConfig));
    m_pPacketLogger = new CPacketLogger(m_coreConfig);
}

CSipEngine::~CSipEngine()
{
    m_pPacketLogger->Release();
}

// Start and end

JxResult CSipEngine::Start()
{
    if (const JxResult res = Checked(JoinThreads()); JxFailed(res))
    {
        return res;
    }
    ConfigureSockets();
    ConfigureConnections();
    ConfigureMessages();
    const JxResult res = Checked(m_coreConfig->Startup());
    for (int nItem = eSIGNALING_LOG; nItem <= eSUPPORTED_DNS_QUERIES; ++nItem)
    {
        UpdateConfigA(static_cast<EConfigurationItem>(nItem));
    }
    return res;
}

JxResult CSipEngine::JoinThreads()
{
    // The stack holds the only reference on the DNS thread, so that it ends with the stack.
    const CEComPtr<IEComUnknown> dnsThread = std::move(m_stThreads.m_dns);
    const JxResult aresSteps[] = {
        Activate(m_stThreads.m_core.Get()),
        m_pPacketLogger->Activate(m_stThreads.m_transport.Get()),
        m_coreConfig->SetCoreThread(m_stThreads.m_core.Get()),
        m_coreConfig->SetTransportThread(m_stThreads.m_transport.Get()),
        m_coreConfig->SetDnsResolverThread(dnsThread.Get()),
        m_coreConfig->SetCoreUser(this),
    };
    const JxResult* const presFailure = std::ranges::find_if(aresSteps, &JxFailed);
    return presFailure != std::end(aresSteps) ? *presFailure : resS_OK;
}

void CSipEngine::ConfigureSockets()
{
    m_sockFactory.emplace(
        CConfigSockFactory::SOptions{m_rProvision.IsSignalingUserPriorityEnable(),
                                     m_rProvision.GetSignalingUserPriority(), m_rProvision.GetSignalingDiffServ(),
                                     m_rProvision.GetSignalingTrafficClass(), m_rProvision.GetTcpConnectTimeoutMs()});
}

void CSipEngine::ConfigureConnections()
{
    const unsigned uUsers = m_rProvision.GetNumberOfChannel() + uSPARE_CONNECTIONS;
    Checked(m_coreConfig->SetConnectionParameters(2 * uUsers, 4 * uUsers, uCONNECTION_INACTIVITY_S));
    Checked(m_coreConfig->SetHandshakeValidatorCallback(&CTlsHandshakeValidator::TlsHandshakeValidatorCallback, true));
    Checked(m_coreConfig->SetSupportedDnsQueries(m_rProvision.GetSupportedDnsQueries()));
    Checked(m_coreConfig->SetSupportedIpVersion(ISipCoreConfig::eIPV4_FIRST));
    Checked(m_coreConfig->SetSupportedSipTransport(m_uTransports));
}

void CSipEngine::ConfigureMessages()
{
    Checked(m_coreConfig->SetMaxPayloadSize(uMAX_PAYLOAD_SIZE));
    Checked(m_coreConfig->SetDefaultDialogMatcherList(&m_dialogs));

    const CString strProduct = m_rProvision.GetUserAgentHeader();
    if (!strProduct.IsEmpty())
    {
        Checked(m_coreConfig->SetUserAgentAndServerNames(strProduct, nullptr));
        Checked(m_coreConfig->AppendStackVersion(false));
    }
    Checked(m_coreConfig->AddUserAgentToRequests(!strProduct.IsEmpty()));
    Checked(m_coreConfig->AddServerToResponses(!strProduct.IsEmpty()));

    for (uint8_t uHeader = 0; uHeader < eHDR_EXTENSION; ++uHeader)
    {
        if (g_astHeaderDescriptor[uHeader].Has(eCFG_COMMA_LIST))
        {
            Checked(m_coreConfig->SetCommaSeparatedHeader(static_cast<ESipHeaderType>(uHeader), true));
        }
    }
    // Else the answers go to a port that a router between may not know.
    Checked(m_coreConfig->SetAddRport(true));
    Checked(m_coreConfig->SetHeaderFormPreference(ISipCoreConfig::eLONG_HEADER_NAMES));
    Checked(m_coreConfig->EnableServerInviteSameBranchAck(m_rProvision.GetAckBranchMatching() == 1));
    Checked(m_coreConfig->SetParserGrammar('#', !m_rProvision.IsEscapePoundInSipUriUsernameEnable(),
                                           CToken::eCS_SIPURI_USER));
    CSipUri::ms_bMissingPortBehavior = true;
}

void CSipEngine::ShutdownA()
{
    PostToThread([this] {
        m_bShuttingDown = true;
        TraceContextSnapshot();
        m_snapshotTimer.Stop();
        m_certificateTimer.Stop();
        if (JxFailed(Checked(m_coreConfig->ShutdownA())))
        {
            EvShutdownCompleted(); // It has never run.
        }
    });
}

void CSipEngine::EvShutdownCompleted()
{
    m_coreConfig->SetDefaultDialogMatcherList(nullptr);
    m_sockFactory.reset();
    m_rMgr.EvSipEngineShutdownCompleted();
}

// Settings

void CSipEngine::UpdateConfigA(EConfigurationItem eItem)
{
    PostToThread([this, eItem] {
        if (!m_bShuttingDown)
        {
            UpdateConfig(eItem);
        }
    });
}

void CSipEngine::UpdateConfig(EConfigurationItem eItem)
{
    switch (eItem)
    {
    case eSIGNALING_LOG:
        m_pPacketLogger->SetUdpLoggingA(m_rProvision.IsSignalingLogEnable(), m_rProvision.GetSignalingLogHost());
        m_pPacketLogger->SetTracesA(m_rProvision.IsSignalingLogTraceEnable());
        break;
    case eTRANSMISSION_TIMEOUT:
        m_coreConfig->SetTimeoutTimer(m_rProvision.GetTransmissionTimeoutMs());
        // A connection that has swallowed a request would swallow the next ones too.
        m_coreConfig->SetMaxSilence(m_rProvision.GetTransmissionTimeoutMs());
        break;
    case eMAX_FORWARDS:
        m_coreConfig->SetMaxForwards(m_rProvision.GetMaxForwards());
        break;
    case ePENALTY_BOX:
        if (CSipConnectionBlacklist* const pBlacklist = m_coreConfig->GetConnectionBlacklist())
        {
            pBlacklist->SetBlacklistDuration(m_rProvision.GetPenaltyBoxTimeMs());
        }
        break;
    case eCONTEXT_SNAPSHOT:
        UpdateContextSnapshot();
        break;
    case eDEFAULT_TLS_CONTEXTS:
        UpdateDefaultTlsContexts();
        break;
    case eSUPPORTED_DNS_QUERIES:
        m_coreConfig->SetSupportedDnsQueries(m_rProvision.GetSupportedDnsQueries());
        break;
    case eSOCKET_OPTIONS:
        ConfigureSockets();
        break;
    }
}

void CSipEngine::UpdateDefaultTlsContexts()
{
    CEComPtr<ISipTlsContextFactory> factory;
    if ((m_uTransports & eTLS) == 0 || JxFailed(Checked(m_coreConfig->GetTlsContextFactory(factory.Receive()))))
    {
        return;
    }
    const int64_t nNowMs = GetNowMs(); // Before they are read: one may end meanwhile.
    // Also those that are not valid now: the library judges that at each connection. The clock may be wrong today, and
    // a certificate that is a minute too young would else stay out until SIP restarts.
    const CVector<CCertificate> vecTrusted = m_rProvision.GetTrustedCertificates(false);
    const bool bValidateServers =
        m_rProvision.GetTlsCertificateValidation() != ETlsCertificateValidation::eNO_VALIDATION;
    factory->SetDefaultClientTlsContext(
        MakeTlsContext(vecTrusted, m_rProvision.GetClientCertificateChains(), bValidateServers));
    factory->SetDefaultServerTlsContext(MakeTlsContext(vecTrusted, m_rProvision.GetServerCertificateChains(),
                                                       m_rProvision.IsTlsClientAuthenticationEnable()));

    PostToThread([this, nChangeMs = FindNextChangeMs(m_rProvision.GetHostCertificates(), nNowMs)] {
        if (!m_bShuttingDown)
        {
            m_nCertificateChangeMs = nChangeMs;
            AwaitCertificateChange();
        }
    });
}

// A certificate is renewed before it ends. In steps, because the clock is set now and then.
void CSipEngine::AwaitCertificateChange()
{
    if (const int64_t nWaitMs = m_nCertificateChangeMs - GetNowMs(); nWaitMs > 0)
    {
        m_certificateTimer.Start(std::min<int64_t>(nWaitMs, CTime::uMS_PER_DAY));
        return;
    }
    UpdateDefaultTlsContexts();
}

void CSipEngine::SetDspStatsEnable(bool bEnable)
{
    PostToThread([this, bEnable] {
        m_bDspStats = bEnable;
        for (const auto& rGateway : m_vecGateways)
        {
            rGateway->SetEnableVoicePlayoutStat(bEnable);
        }
    });
}

// Gateways

void CSipEngine::AddSipGatewayA(IPrivateSipGatewayCtrl* pGateway)
{
    PostToThread([this, gateway = CEComPtr<IPrivateSipGatewayCtrl>::Share(pGateway)] {
        if (JX_ASSERT(std::ranges::count(m_vecGateways, gateway.Get(), &CEComPtr<IPrivateSipGatewayCtrl>::Get) == 0))
        {
            gateway->SetEnableVoicePlayoutStat(m_bDspStats); // Also for one that has restarted since.
            m_vecGateways.push_back(gateway);
        }
    });
}

void CSipEngine::RemoveSipGatewayA(IPrivateSipGatewayCtrl* pGateway)
{
    PostToThread([this, pGateway] {
        std::erase_if(m_vecGateways, [pGateway](const auto& rGateway) { return rGateway.Get() == pGateway; });
    });
}

bool CSipEngine::OfferToGateways(const std::function<bool(IPrivateSipGatewayCtrl&)>& take) const
{
    return std::ranges::any_of(m_vecGateways, [&](const auto& rGateway) { return take(*rGateway); });
}

void CSipEngine::EvPacketReceived(const CSipPacket& rPacket)
{
    if (m_dialogs.OnPacketReceived(rPacket) != resSW_SIPCORE_NO_MATCHING_DIALOG)
    {
        return;
    }
    if (rPacket.IsResponse())
    {
        EngineTrace(eTRACE_DEBUG, "Unhandled response received (%d).", rPacket.GetStatusLine()->GetCode());
    }
    else if (rPacket.IsRequest() &&
             !OfferToGateways([&](auto& rGateway) { return rGateway.TakeRequestBySocket(rPacket); }) &&
             !OfferToGateways([&](auto& rGateway) { return rGateway.TakeRequestByRequestUri(rPacket); }))
    {
        EngineTrace(eTRACE_WARNING, "Cannot find SipGateway to handle the request %s on socket %s:%d.",
                    rPacket.GetRequestLine()->GetMethodToken().CStr(), rPacket.GetLocalAddr().GetAddress(true).CStr(),
                    rPacket.GetLocalAddr().GetPort());
    }
}

void CSipEngine::EvCallDiscriminatorEvent(unsigned, uint32_t uConnectionId, const CCallDiscriminatorEvent& rEvent)
{
    PostToThread([this, uCallId = uConnectionId & ~uSECURE_CONNECTION, rEvent] {
        if (!OfferToGateways([&](auto& rGateway) { return rGateway.EvCallDiscriminatorEvent(uCallId, rEvent); }))
        {
            EngineTrace(eTRACE_ERROR, "Cannot find a SipGateway to handle the call discriminator event.");
        }
    });
}

// Snapshots

void CSipEngine::UpdateContextSnapshot()
{
    m_snapshotTimer.Stop();
    if (const unsigned uMinutes = m_rProvision.GetContextSnapshotTimeMin(); uMinutes != 0)
    {
        TraceContextSnapshot();
        m_snapshotTimer.Start(uMinutes * uint64_t{60000});
    }
}

unsigned CSipEngine::TraceContextSnapshot()
{
    EngineTrace(eTRACE_DEBUG, "+--------- Begin context snapshot ----------");
    unsigned uTotal = 0;
    for (const auto& rGateway : m_vecGateways)
    {
        uTotal += rGateway->TraceContexts();
    }
    EngineTrace(eTRACE_DEBUG, "| Total context in gateway: %d", uTotal);

    EngineTrace(eTRACE_DEBUG, "| SIP Stack: ");
    EngineTrace(eTRACE_DEBUG, "|   - ISipContexts: ");
    const std::vector<CEComPtr<ISipContext>> vecContexts = CSipContext::DebugGetContextTable();
    for (const CEComPtr<ISipContext>& rContext : vecContexts)
    {
        const auto userAgent = GetInterface<ISipUserAgentSvc>(rContext.Get());
        EngineTrace(eTRACE_DEBUG, "|     - 0x%08zX%s%s", ToNumber(rContext.Get()), userAgent ? ": call-ID=" : "",
                    userAgent ? userAgent->GetCallId().GetValue().CStr() : "");
    }
    EngineTrace(eTRACE_DEBUG, "| Total watched context in stack: %zu", vecContexts.size());
    EngineTrace(eTRACE_DEBUG, "+--------- End context snapshot ----------");
    return uTotal;
}

} // namespace JxTech
