#include "SipLease/CLeaseCx.h"

#include "SipBase/SipText.h"
#include "SipUserAgent/ISipUserAgentSvc.h"

namespace JxTech
{

namespace
{

SLeaseFailure::EReason GetReason(const CSipPacket& rResponse)
{
    switch (rResponse.GetStatusLine()->GetCode())
    {
    case 200:
        return SLeaseFailure::eINVALID_RESPONSE;
    case 401:
    case 407:
        return SLeaseFailure::eAUTH_FAILED;
    default:
        return CSipCx::IsTransmissionTimeout(rResponse) ? SLeaseFailure::eUNREACHABLE : SLeaseFailure::eREJECTED;
    }
}

} // namespace

const CLeaseCx::SState CLeaseCx::ms_astSTATES[] = {
    {eSTATE_NONE, eSTATE_IDLE}, {eSTATE_ROOT, eSTATE_NONE}, {eSTATE_ROOT, eSTATE_NONE},
    {eSTATE_ROOT, eSTATE_NONE}, {eSTATE_ROOT, eSTATE_NONE}, {eSTATE_ROOT, eSTATE_NONE},
};

const decltype(CLeaseCx::ms_apfnACTIONS) CLeaseCx::ms_apfnACTIONS = MakeActions<eSTATE_COUNT, eEVENT_COUNT>({
    {eSTATE_ROOT, On(eEVENT_TERMINATE), &Do<&CLeaseCx::OnTerminate>},
    {eSTATE_ROOT, On(eEVENT_SRVTERM), &Do<&CLeaseCx::OnServerTerminated>},

    {eSTATE_IDLE, On(eEVENT_REQUEST), &GoTo<eSTATE_REQUESTING>},
    {eSTATE_IDLE, On(eEVENT_TERMINATE), &GoTo<eSTATE_TERMINATED>},

    {eSTATE_REQUESTING, On(eEVENT_ACTIVITY), &Do<&CLeaseCx::SendRequest>},
    {eSTATE_REQUESTING, On(eEVENT_SUCCESS), &Do<&CLeaseCx::OnGranted>},
    {eSTATE_REQUESTING, On(eEVENT_FAILURE), &Do<&CLeaseCx::Fail>},

    {eSTATE_GRANTED, On(eEVENT_ACTIVITY), &Do<&CLeaseCx::ReleaseIfTerminating>},
    {eSTATE_GRANTED, On(eEVENT_REQUEST), &GoTo<eSTATE_REQUESTING>},
    {eSTATE_GRANTED, On(eEVENT_TERMINATE), &Do<&CLeaseCx::OnTerminate>},
    {eSTATE_GRANTED, On(eEVENT_EXPIRING), &Do<&CLeaseCx::AskForRefresh<ILeaseCxMgr::eEXPIRING>>},
    {eSTATE_GRANTED, On(eEVENT_EXPIRED), &Do<&CLeaseCx::AskForRefresh<ILeaseCxMgr::eEXPIRED>>},
    {eSTATE_GRANTED, On(eEVENT_SRVTERM), &Do<&CLeaseCx::OnServerTerminated>},

    {eSTATE_RELEASING, On(eEVENT_ACTIVITY), &Do<&CLeaseCx::SendRequest>},
    {eSTATE_RELEASING, On(eEVENT_SUCCESS), &Do<&CLeaseCx::OnReleased>},
    {eSTATE_RELEASING, On(eEVENT_FAILURE), &Do<&CLeaseCx::Fail>},
    {eSTATE_RELEASING, On(eEVENT_SRVTERM), &Do<&CLeaseCx::OnServerTerminated>},

    {eSTATE_TERMINATED, On(eEVENT_ACTIVITY, eEVENT_TERMINATE), &Do<&CLeaseCx::ReportEnd>},
});

CLeaseCx::CLeaseCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const SNames& rstNames, SIdentity stIdentity)
    : CTracedStateMachine(this, ms_astSTATES, ms_apfnACTIONS, rstNames, stIdentity.m_strTracePrefix),
      m_stIdentity(std::move(stIdentity)), m_rMgr(rMgr)
{
    CSipCx::Initialize(&rStorage);
}

CLeaseCx::~CLeaseCx()
{
    if (!m_vecpContext.empty())
    {
        ReleaseContext(0);
    }
}

// The context of the stack

JxResult CLeaseCx::Open(const SAddresses& rstAddresses, std::initializer_list<SService> services, bool bSeesPackets)
{
    const CHostPort& rServer = rstAddresses.m_requestUri.GetHostPort();
    EExtraSvcAttachment eAttachment = eATTACH_NONE;
    if (TargetRequireServerLocatorSvc({rServer.GetHost(), rServer.GetPort()}, true))
    {
        eAttachment = m_pStorage->IsLockDnsSrvRecordPerCallEnable() ? eATTACH_TARGET_REUSE : eATTACH_SERVER_LOCATION;
    }

    unsigned uIndex = 0;
    if (JxFailed(CreateBasicContext(uIndex, eAttachment)) ||
        !std::ranges::all_of(services, [this](const SService& rst) { return JxSucceeded(Attach(rst)); }) ||
        ((bSeesPackets || ResolvesRoute()) &&
         JxFailed(Attach({CLSID_CSipCoreOutputControllingSvc, "output controlling service"}))))
    {
        LeaseCxTrace(eTRACE_ERROR, "Initialize - Cannot create basic context.");
        return resFE_FAIL;
    }
    if (const auto output = GetSvc<ISipCoreOutputControllingSvc>())
    {
        output->SetManager(this);
    }

    const auto userAgent = GetSvc<ISipUserAgentSvc>();
    auto pContact = std::make_unique<CSipHeader>(eHDR_CONTACT);
    pContact->GetNameAddr() = rstAddresses.m_contact.GetNameAddr();
    userAgent->SetRemoteAddr(rstAddresses.m_to);
    userAgent->SetLocalAddr(rstAddresses.m_from);
    if (JxFailed(userAgent->AddLocalContact(std::move(pContact))) ||
        JxFailed(userAgent->SetCurrentTarget(&rstAddresses.m_requestUri, true)))
    {
        return resFE_FAIL;
    }
    ConfigureOutboundProxy(uIndex);
    NotifyTargetSet(uIndex);
    StartStateMachine();
    return resS_OK;
}

JxResult CLeaseCx::Attach(const SService& rstService)
{
    const JxResult res = m_vecpContext[0]->AttachService(rstService.m_clsid);
    if (JxFailed(res))
    {
        LeaseCxTrace(eTRACE_ERROR, "CreateBasicContext - Cannot attach %s.", rstService.m_pszName);
    }
    return res;
}

void CLeaseCx::EvPacketToSend(ISipCoreOutputControllingSvc*, void*, ISipRequestContext*, CSipPacket& rPacket,
                              bool& rbAsynchronous, JxResult& rres)
{
    rbAsynchronous = false;
    rres = resS_OK;
    if (ResolvesRoute())
    {
        ResolveRouteHeader(*m_pStorage, rPacket);
    }
}

void CLeaseCx::OnSuccess(ISipClientEventControl& rControl)
{
    rControl.ClearClientEvents();
    Event(eEVENT_SUCCESS);
}

void CLeaseCx::OnFailure(ISipClientEventControl& rControl, const CSipPacket& rResponse, SLeaseFailure::ERetry eRetry)
{
    const SLeaseFailure stFailure{GetReason(rResponse), eRetry};
    rControl.ClearClientEvents();
    Raise(eEVENT_FAILURE, stFailure);
}

unsigned CLeaseCx::TraceContexts() const
{
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, eTRACE_DEBUG, "|     - 0x%08zX: %s call-ID=%s",
                        ToNumber(m_vecpContext[0].Get()), m_stIdentity.m_strDescription.CStr(),
                        GetSvc<ISipUserAgentSvc>()->GetCallId().GetValue().CStr());
    return 1;
}

// The machine

void CLeaseCx::Terminate(EEnding eEnding)
{
    m_bTerminateRequested = true;
    Raise(eEVENT_TERMINATE, eEnding);
}

void CLeaseCx::SendRequest()
{
    if (const std::optional<SLeaseFailure::EReason> eReason = Send(GetCurrentState()))
    {
        Fail({*eReason});
    }
}

void CLeaseCx::OnGranted()
{
    m_poster.Post([this] { m_rMgr.EvLeaseGranted(); });
    SetNextState(eSTATE_GRANTED);
}

void CLeaseCx::ReleaseIfTerminating()
{
    if (m_bTerminateRequested && GetCurrentState() == eSTATE_GRANTED)
    {
        SetNextState(IsLastHolder() ? eSTATE_RELEASING : eSTATE_TERMINATED);
    }
}

void CLeaseCx::OnTerminate(EEnding eEnding)
{
    if (eEnding == eAT_ONCE && AcceptAbort())
    {
        SetNextState(eSTATE_TERMINATED);
        return;
    }
    ReleaseIfTerminating();
}

void CLeaseCx::Fail(SLeaseFailure stFailure)
{
    m_poster.Post([this, stFailure] { m_rMgr.EvLeaseFailure(stFailure); });
    SetNextState(eSTATE_TERMINATED);
}

void CLeaseCx::ReportEnd()
{
    m_poster.Post([this] { m_rMgr.EvLeaseTerminated(); });
}

} // namespace JxTech
