#pragma once

#include "SipBase/CClientAuthCx.h"
#include "SipBase/CCorePoster.h"
#include "SipCoreSvc/CSipCoreOutputControllingSvc.h"
#include "SipLease/CTracedStateMachine.h"

// For the members of a CLeaseCx; the text begins with the name of a function.
#define LeaseCxTrace(eLevel, pszFormat, ...)                                                                           \
    VornDiagnosticTrace(ePACKAGE_SIP_ENGINE, (eLevel), "%s %s::" pszFormat, m_strTracePrefix.CStr(),                   \
                        GetClassName() __VA_OPT__(, ) __VA_ARGS__)

namespace JxTech
{

struct SLeaseFailure
{
    enum EReason
    {
        eSEND_FAILED,
        eREJECTED,
        eAUTH_FAILED,
        eUNREACHABLE,
        eINVALID_RESPONSE, // A 200 that does not do what was asked.
        eSERVER_TERMINATED
    };
    enum ERetry
    {
        eRETRY_NOW,
        eRETRY_SOON, // After a while that grows with each failure.
        eRETRY_LATER,
        eRETRY_NEVER
    };

    EReason m_eReason;
    ERetry m_eRetry = eRETRY_LATER;
};

// Each comes by a message of its own, so the manager may delete the context: what that had still to say goes with it.
class ILeaseCxMgr
{
public:
    enum ERefresh
    {
        eEXPIRING,
        eEXPIRED,
        eIN_DOUBT, // Its server may have lost it, or is in trouble.
        eELSEWHERE // It is to be left for another one.
    };

    virtual void EvLeaseGranted() = 0;
    virtual void EvLeaseFailure(SLeaseFailure stFailure) = 0; // EvLeaseTerminated follows.
    virtual void EvLeaseRefreshNeeded(ERefresh eRefresh) = 0;
    virtual void EvLeaseTerminated() = 0;

protected:
    ~ILeaseCxMgr() = default;
};

// One attempt at a lease, from its first request to its end, on one context of the stack. On the core thread.
//
//     IDLE        nothing was sent
//     REQUESTING  the first request, or a refresh, waits for its answer
//     GRANTED     the server holds the lease
//     RELEASING   the server is asked to drop it
//     TERMINATED  for good
class CLeaseCx : protected CClientAuthCx, protected CTracedStateMachine, private ISipCoreOutputControllingMgr
{
public:
    enum EEnding
    {
        eORDERLY, // The server is told, once it has answered what it was asked before.
        eAT_ONCE
    };
    struct SAddresses
    {
        CSipUri m_requestUri;
        CNameAddr m_to;
        CNameAddr m_from;
        CSipHeader m_contact{eHDR_CONTACT};
    };

    ~CLeaseCx() override;

    // The first request, and every refresh.
    virtual void Request() { Event(eEVENT_REQUEST); }
    void Terminate(EEnding eEnding);
    unsigned TraceContexts() const;

protected:
    enum : int
    {
        eSTATE_ROOT,
        eSTATE_IDLE,
        eSTATE_REQUESTING,
        eSTATE_GRANTED,
        eSTATE_RELEASING,
        eSTATE_TERMINATED,
        eSTATE_COUNT
    };
    enum : int
    {
        eEVENT_REQUEST = eEVENT_FIRST,
        eEVENT_TERMINATE,
        eEVENT_SUCCESS,
        eEVENT_FAILURE,
        eEVENT_EXPIRING,
        eEVENT_EXPIRED,
        eEVENT_SRVTERM, // The server has ended it; with a SLeaseFailure::ERetry.
        eEVENT_COUNT
    };

    struct SIdentity
    {
        CString m_strTracePrefix;
        CString m_strDescription; // In the snapshot.
        CString m_strEndpoint;    // These two choose the credentials.
        CString m_strUser;
    };
    struct SService
    {
        SEComGuid m_clsid;
        const char* m_pszName;
    };

    CLeaseCx(ILeaseCxMgr& rMgr, CStorage& rStorage, const SNames& rstNames, SIdentity stIdentity);

    // Makes the context of the stack, with these services. bSeesPackets: also when no Route has to be resolved.
    JxResult Open(const SAddresses& rstAddresses, std::initializer_list<SService> services, bool bSeesPackets);
    // A final response.
    void OnSuccess(ISipClientEventControl& rControl);
    void OnFailure(ISipClientEventControl& rControl, const CSipPacket& rResponse,
                   SLeaseFailure::ERetry eRetry = SLeaseFailure::eRETRY_LATER);

    bool IsTerminating() const { return m_bTerminateRequested; }
    // The request of this state: REQUESTING or RELEASING. The answer is why it has not left.
    virtual std::optional<SLeaseFailure::EReason> Send(int nState) = 0;
    void SendRequest();
    // Whether eAT_ONCE is obeyed in the present state; else it comes to the same as eORDERLY.
    virtual bool AcceptAbort() const = 0;
    // Before the server is asked to drop it. False: somebody else goes on with it.
    virtual bool IsLastHolder() { return true; }
    virtual void OnServerTerminated(SLeaseFailure::ERetry eRetry) {}
    virtual void OnReleased() { SetNextState(eSTATE_TERMINATED); }

    template <ILeaseCxMgr::ERefresh eREFRESH>
    void AskForRefresh()
    {
        m_poster.Post([this] { m_rMgr.EvLeaseRefreshNeeded(eREFRESH); });
    }
    void Fail(SLeaseFailure stFailure);
    void EvPacketToSend(ISipCoreOutputControllingSvc* pSvc, void* pOpaque, ISipRequestContext* pReqCtx,
                        CSipPacket& rPacket, bool& rbAsynchronous, JxResult& rres) override;

    const SIdentity m_stIdentity;

private:
    bool ResolvesRoute() const
    {
        return m_pStorage->IsResolveRouteHeaderEnable() && m_pStorage->IsOutboundProxyEnable();
    }
    JxResult Attach(const SService& rstService);

    void OnGranted();
    void ReleaseIfTerminating();
    void OnTerminate(EEnding eEnding);
    void ReportEnd();

    ISipGatewayProvision::SAuthEntityId GetAuthEntityId() const override { return {0, m_stIdentity.m_strEndpoint}; }
    CString GetAuthUserName() const override { return m_stIdentity.m_strUser; }
    void OnAuthenticationFailed(const CSipPacket&) override {}

    static const SState ms_astSTATES[eSTATE_COUNT];
    static const std::array<Action, eSTATE_COUNT* int{eEVENT_COUNT}> ms_apfnACTIONS;

    ILeaseCxMgr& m_rMgr;
    CCorePoster m_poster;
    bool m_bTerminateRequested = false;
};

} // namespace JxTech
