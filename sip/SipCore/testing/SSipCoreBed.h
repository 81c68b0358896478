/*
 * Runs contexts, request contexts and transactions for tests without a network. Send() goes
 * through the CTestSvc of the newest context, which makes a request context and lets its parts
 * update the packet; the packet then reaches SendA(), which logs and keeps it. Receive() offers a
 * message to the transactions first and then to the context, where CTestSvc turns it into an
 * event. The services find the bed through ms_pBed, so there is one bed at a time, and it comes
 * before its contexts. The modules that this needs are registered for the whole program.
 */
#pragma once

#include "SipCore/CSipContext.h"
#include "SipCore/CSipCoreEventList.h"
#include "SipCore/CSipRequestContext.h"
#include "SipCore/SSipModule.h"
#include "SipTransaction/test/STransactions.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

// The SIP core on one thread, whose clock the test moves, between a transport that keeps what is sent and a core
// service (CTestSvc) that writes down what it hears:
//
//     SSipCoreBed bed;
//     bed.MakeContext({"CSipViaManagementSvc", "CTestSvc"});  // The services come in this order.
//     bed.Send(MakePacket({.method = "OPTIONS"}));            // MakePacket and SRequest: STransactions.h
//     bed.Respond(200);
//     EXPECT_EQ("OPTIONS event:200 ", bed.Take());
//
// At its end everything must be gone: each context and each request. A service of the stack is made known to the test
// by CRegisteredClasses<CSipViaManagementSvc> classes; before the bed.
struct SSipCoreBed : SNoTransportMgr, private ISipTransportUser
{
    static inline SSipCoreBed* ms_pBed = nullptr; // The only one, for the services below.

    SSipCoreBed()
    {
        ms_pBed = this;
        // Work that the layers post to one another's threads all lands in this one and waits for
        // Run(), so its order is the same in every run.
        g_pCoreThread = g_pTransportThread = g_pResolverThread = thread.Get();
        InitializeCSipTransaction();
        pTransactionMgr = new CSipTransactionMgr;
        pTransactionMgr->Initialize(this);
        CSipRequestContext::Initialize(pTransactionMgr, this);
    }

    virtual ~SSipCoreBed()
    {
        // The hooks may refer to locals of the test, which are gone by now, and the cleanup below
        // could still call them.
        onEvent = nullptr;
        onUpdate = nullptr;
        onFailure = nullptr;
        onSend = nullptr;
        serverControl.Reset();
        clientTransaction.Reset();
        for (const CEComPtr<ISipContext>& rContext : vecContexts)
        {
            rContext->Clear();
        }
        vecContexts.clear();
        Run();
        pTransactionMgr->ShutdownA(this, nullptr);
        Run();
        // Counted after the shutdown, since a transaction that is still running may hold its
        // request context.
        EXPECT_EQ(0u, CSipRequestContext::GetCount());
        EXPECT_EQ(0u, CSipContext::GetCount());
        // The request contexts share the manager as static data; it is cleared before the manager
        // goes.
        CSipRequestContext::Initialize(nullptr, nullptr);
        pTransactionMgr->Release();
        Run();
        g_pCoreThread = g_pTransportThread = g_pResolverThread = nullptr;
        ms_pBed = nullptr;
    }

    // Serves what is due, and moves the clock on.
    void Run(uint64_t uMs = 0) { thread.RunUntil(thread.GetNowMs() + uMs); }

    // What has happened since the last time.
    std::string Take()
    {
        Run();
        std::string text = log.str();
        log.str("");
        return text;
    }

    // The newest context is the one that the bed works with.
    ISipContext* MakeContext(std::initializer_list<const char*> services)
    {
        CEComPtr<ISipContext> context;
        EXPECT_EQ(resS_OK, context.CreateInstance(CLSID_CSipContext));
        for (const char* pszService : services)
        {
            EXPECT_EQ(resS_OK, context->AttachService(MakeGuid(pszService))) << pszService;
        }
        vecContexts.push_back(context);
        return context.Get();
    }
    static SEComGuid MakeGuid(const char* pszName)
    {
        SEComGuid guid("");
        // The size counts the terminating zero, so "CTestSvc" gives 9. The name is not copied: the
        // text has to live as long as the id.
        guid.m_uSize = static_cast<uint32_t>(strlen(pszName)) + 1;
        guid.m_pszName = pszName;
        return guid;
    }
    // The test gives the newest context up, as the application does.
    void DropContext()
    {
        vecContexts.back()->Clear();
        vecContexts.pop_back();
    }

    // Through the CTestSvc of the newest context.
    JxResult Send(CNewSipPacketPtr request);

    // The peer answers the last request that was sent to it.
    void Respond(uint16_t uCode, const char* pszToTag = "peer")
    {
        // A CANCEL or an ACK that was sent counts as the last request too; a test that wants to
        // answer the INVITE then has to set lastRequest back.
        CNewSipPacketPtr response = CNewSipPacketPtr::Make(*lastRequest, uCode, "", CSipPacket::eCOPY_RECORD_ROUTE);
        if (CSipHeader* pTo = response->GetHeaderList().Get(eHDR_TO); pTo != nullptr)
        {
            pTo->SetParam("tag", pszToTag);
            pTo->RemoveRawHeader();
        }
        Receive(*response);
    }
    // A message comes from the network; by default the newest context gets what no transaction takes.
    JxResult Receive(const CSipPacket& rPacket)
    {
        // A response normally ends in its transaction. What comes back as not handled, such as a
        // new request, goes to the core, after the work that the transactions have posted.
        JxResult res = pTransactionMgr->EvPacketReceived(rPacket, false);
        Run();
        if (res == resSW_SIPTRANSPORT_NOT_HANDLED)
        {
            res = ReceiveForCore(rPacket);
            Run();
        }
        return res;
    }
    virtual JxResult ReceiveForCore(const CSipPacket& rPacket) { return vecContexts.back()->ReceivePacket(rPacket); }

    void SendA(const CSipPacket& rPacket, ISipTransportUser* pUser, void* pOpaque) override
    {
        if (rPacket.IsRequest())
        {
            log << rPacket.GetRequestLine()->GetMethodToken().CStr() << ' ';
            // Shared, not copied, so a later change to the packet shows here and in vecSent.
            lastRequest = CSipPacketPtr::Share(&rPacket);
        }
        else
        {
            log << rPacket.GetStatusLine()->GetCode() << ' ';
        }
        vecSent.push_back(CSipPacketPtr::Share(&rPacket));
        // SendA() returns nothing: a refusal that onSend decides on reaches the user in the same
        // way as a success.
        TellUser(pUser, onSend ? onSend(rPacket) : resS_OK, pOpaque);
    }

    CVirtualThread thread;
    CSipTransactionMgr* pTransactionMgr;
    std::vector<CEComPtr<ISipContext>> vecContexts;
    std::vector<CSipPacketPtr> vecSent;
    CSipPacketPtr lastRequest;
    CEComPtr<ISipClientTransaction> clientTransaction; // Of the last Send().
    CEComPtr<ISipServerEventControl> serverControl;    // Of the last received request.
    std::ostringstream log;

    // What the test does at certain points; without it everything goes well.
    std::function<JxResult(const CSipPacket& rPacket)> onSend;
    std::function<void(ISipRequestContext& rReqCtx, const CSipPacket& rPacket)>
        onEvent; // Else the next event is served.
    // For CTestConnectionSvc.
    std::function<JxResult(ISipRequestContext& rReqCtx, CSipPacket& rPacket)> onUpdate;
    std::function<JxResult(const CSipPacket& rPacket, JxResult res, ISipReqCtxConnectionSvc::ERetryState& reRetryState)>
        onFailure;

private:
    void EvCommandResult(JxResult, void*) override {}
};

class ITestSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ITestSvc"};
    virtual JxResult Send(CSipPacket& rRequest) = 0;

protected:
    ~ITestSvc() = default;
};

// Sends requests as they are, offers received ones to the test, and owns whatever nobody else wants.
class CTestSvc final : public CSipSharedCoreSvc<ITestSvc, ISipClientSvc>
{
public:
    static constexpr SEComGuid ms_clsid{"CTestSvc"};
    using CSipSharedCoreSvc::CSipSharedCoreSvc;

    JxResult Send(CSipPacket& rRequest) override
    {
        const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(rRequest, ESipDirection::eSENT);
        // If the request is to be sent again, SendRequest() of this service is called with this
        // method.
        reqCtx->SetReIssueData(this, rRequest.GetRequestLine()->GetMethodToken(), nullptr, nullptr, nullptr);
        JxResult res = reqCtx->UpdatePacket(rRequest);
        // Three cases: resS_OK means that the parts are done and the packet is sent now;
        // resSW_SIPCORE_WAIT_ASYNC_RESPONSE is a success, so the request stays and is sent by
        // OnPacketUpdated() once the part goes on; a failure gives the request up.
        res = res == resS_OK ? OnPacketUpdated(*reqCtx, rRequest) : res;
        if (JxFailed(res))
        {
            // Without an owner the request context can go; kept, it would show in the count at the
            // bed's end.
            reqCtx->SetOwner(nullptr);
            return res;
        }
        m_rBed.clientTransaction.QueryFrom(reqCtx.Get());
        return resS_OK;
    }
    JxResult SendRequest(void*, const CToken& rtokMethod, std::unique_ptr<CHeaderList>,
                         std::unique_ptr<CSipMessageBody>, void*, CEComPtr<ISipClientTransaction>& rTransaction,
                         CSipPacketPtr*, ISipForkedDialogGrouperMgr*, const CToken*) override
    {
        // The new request has its own branch, as it is a transaction of its own. The headers and
        // body that are handed in are not used.
        const JxResult res = Send(*MakePacket({.method = rtokMethod.CStr(), .branch = "z9hG4bKagain"}));
        // Send() has put the new transaction there; after a failure it is still the former one, so
        // the caller has to look at the result.
        rTransaction = m_rBed.clientTransaction;
        return res;
    }
    void ReleaseServiceOpaque(void*) override {}

    CReqCtxCoreSvcPtr GetReqCtxCoreSvc(const CSipPacket&, ESipDirection) override { return {}; }
    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return ePOSSIBLE; }

    JxResult HandlePacket(const CSipPacket& rPacket) override
    {
        const CEComPtr<ISipRequestContext> reqCtx = MakeRequestContext(rPacket, ESipDirection::eRECEIVED);
        // An ACK is never answered, so it gets no server transaction and goes straight on to the
        // event.
        if (rPacket.IsRequest() && rPacket.GetMethod() != eSIP_METHOD_ACK)
        {
            const JxResult res =
                reqCtx->CreateServerTransaction(ISipTransactionMgr::eSERVER_WITH_MERGED_REQUEST_DETECTION, rPacket);
            if (JxFailed(res))
            {
                reqCtx->SetOwner(nullptr);
                return res;
            }
        }
        reqCtx->HandleReceivedRequest(rPacket);
        return resS_OK;
    }
    void OnPacketReceived(ISipRequestContext&, const CSipPacket&, CSipCoreEventList& rEvents) override
    {
        // Registers this service for the event, so that CallEvent() below is called when its turn
        // comes.
        rEvents.AddEvent(nullptr, this, false);
    }
    void CallEvent(ISipRequestContext& rReqCtx, void*, const CSipPacket& rPacket) override
    {
        if (rPacket.IsRequest())
        {
            m_rBed.log << "event:" << rPacket.GetRequestLine()->GetMethodToken().CStr() << ' ';
            m_rBed.serverControl.QueryFrom(&rReqCtx);
        }
        else
        {
            m_rBed.log << "event:" << rPacket.GetStatusLine()->GetCode()
                       << (rPacket.IsLocallyGenerated() ? "(local) " : " ");
        }
        if (m_rBed.onEvent)
        {
            // A hook takes over the clearing as well: until ClearClientEvents() is called, later
            // responses are kept.
            m_rBed.onEvent(rReqCtx, rPacket);
        }
        else if (rPacket.IsResponse())
        {
            CEComPtr<ISipClientEventControl> control;
            control.QueryFrom(&rReqCtx);
            control->ClearClientEvents();
        }
    }
    void ClearEvent(ISipRequestContext&, void*) override { m_rBed.log << "cleared "; }

    JxResult UpdatePacket(ISipRequestContext&, CSipPacket&) override { return resS_OK; }
    JxResult OnPacketUpdated(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override
    {
        // An ACK expects no answer that a transaction could wait for, so it goes to the transport
        // directly.
        const bool bAck = rPacket.IsRequest(eSIP_METHOD_ACK);
        return bAck ? rReqCtx.SendPacketThroughTransport(rPacket) : rReqCtx.SendPacketThroughTransaction(rPacket);
    }
    JxResult SendResponse(ISipRequestContext& rReqCtx, const CSipPacket& rRequest, uint16_t uStatusCode,
                          const char* pszReason, std::unique_ptr<CHeaderList> pExtraHeaders,
                          std::unique_ptr<CSipMessageBody> pBody) override
    {
        const CNewSipPacketPtr response =
            CNewSipPacketPtr::Make(rRequest, uStatusCode, pszReason, CSipPacket::eCOPY_RECORD_ROUTE,
                                   std::move(pExtraHeaders), std::move(pBody));
        const JxResult res = rReqCtx.UpdatePacket(*response);
        // As in Send(): when a part waits, the success code goes back to the caller, and
        // OnPacketUpdated() sends the response later.
        return res == resS_OK ? rReqCtx.SendPacketThroughTransaction(*response) : res;
    }
    void OnRequestCancelled(ISipRequestContext&, const CSipPacket&) override { m_rBed.log << "cancelled "; }

private:
    CEComPtr<ISipRequestContext> MakeRequestContext(const CSipPacket& rPacket, ESipDirection eDirection)
    {
        CEComPtr<ISipRequestContext> reqCtx;
        EXPECT_EQ(resS_OK, reqCtx.CreateInstance(CLSID_CSipRequestContext));
        reqCtx->SetParent(static_cast<ITestSvc*>(this));
        reqCtx->SetOwner(this);
        const CEComPtr<IPrivateSipContext> context = GetFromContext<IPrivateSipContext>();
        // The services of the context add their parts here; without this, UpdatePacket() would not
        // reach CTestConnectionSvc.
        context->CollectReqCtxCoreSvc(rPacket, eDirection, reqCtx->GetReqCtxCoreSvcVector());
        context->CollectReqCtxConnectionSvc(rPacket, eDirection, reqCtx->GetReqCtxConnectionSvcVector());
        return reqCtx;
    }

    SSipCoreBed& m_rBed = *SSipCoreBed::ms_pBed;
};

inline JxResult SSipCoreBed::Send(CNewSipPacketPtr request)
{
    CEComPtr<ITestSvc> svc;
    EXPECT_EQ(resS_OK, svc.QueryFrom(vecContexts.back().Get()));
    // This result covers what happens within the call. What fails during Run() has to be looked
    // for in the log.
    const JxResult res = svc->Send(*request);
    Run();
    return res;
}

// Has no methods: it gives CTestConnectionSvc an id of its own to be asked for.
class ITestConnectionSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"ITestConnectionSvc"};

protected:
    ~ITestConnectionSvc() = default;
};

// Does what the test says, and writes down how the packets fare.
class CTestConnectionSvc final : public CSipSharedConnectionSvc<ITestConnectionSvc>
{
public:
    static constexpr SEComGuid ms_clsid{"CTestConnectionSvc"};
    using CSipSharedConnectionSvc::CSipSharedConnectionSvc;

    JxResult UpdatePacket(ISipRequestContext& rReqCtx, CSipPacket& rPacket) override
    {
        return m_rBed.onUpdate ? m_rBed.onUpdate(rReqCtx, rPacket) : resS_OK;
    }
    void OnSendSuccess(ISipRequestContext&, const CSipPacket&) override { m_rBed.log << "arrived "; }
    JxResult OnSendFailure(ISipRequestContext&, const CSipPacket& rPacket, JxResult resReason,
                           ERetryState& reRetryState) override
    {
        // The stream stays in hexadecimal until told otherwise: without std::dec a later 200 would
        // be written as c8.
        m_rBed.log << "failed:" << std::hex << resReason << std::dec << ' ';
        return m_rBed.onFailure ? m_rBed.onFailure(rPacket, resReason, reRetryState) : resFE_FAIL;
    }

private:
    SSipCoreBed& m_rBed = *SSipCoreBed::ms_pBed;
};

// Makes service classes known by their names, for as long as it lives.
template <typename... TServices>
struct CRegisteredClasses
{
    // The module is built from the type alone, so the destructor can build the same one again to
    // finalize it.
    CRegisteredClasses() { EXPECT_TRUE((... && (MakeSipServiceModule<TServices>().m_pfnInitialize() == resS_OK))); }
    ~CRegisteredClasses() { (MakeSipServiceModule<TServices>().m_pfnFinalize(), ...); }
};

// What every test program of the core needs before its first test.
class CSipCoreModules final : public testing::Environment
{
    void SetUp() override
    {
        ASSERT_EQ(resS_OK, CFrameworkInitializer::Initialize());
        InitializeCHeaderDefinition();
        // The modules are set up in the order of the table and, in TearDown(), taken down in
        // reverse.
        for (const SSipModule& rstModule : ms_astMODULES)
        {
            ASSERT_EQ(resS_OK, rstModule.m_pfnInitialize()) << rstModule.m_pszName;
        }
        JxSetDefaultHeaderOrder();
    }
    void TearDown() override
    {
        for (size_t u = std::size(ms_astMODULES); u > 0; --u)
        {
            // u counts from 5 down to 1 and the index is one less, since an unsigned index could
            // not fall below 0 to end the loop.
            ms_astMODULES[u - 1].m_pfnFinalize();
        }
        CFrameworkInitializer::Finalize();
    }

    static constexpr SSipModule ms_astMODULES[] = {
        {"CSipPacket", &InitializeCSipPacket, &FinalizeCSipPacket},
        MakeSipEComModule<CSipContext, &CSipContext::CreateInstance>("CSipContext"),
        MakeSipEComModule<CSipRequestContext, &CreateEComObject<CSipRequestContext>>("CSipRequestContext"),
        MakeSipServiceModule<CTestSvc>(),
        MakeSipServiceModule<CTestConnectionSvc>(),
    };
};
// An inline variable exists once per program, so the modules are registered once, however many
// test files include this header. The test framework owns and deletes the object.
inline testing::Environment* const g_pSipCoreModules = testing::AddGlobalTestEnvironment(new CSipCoreModules);

} // namespace JxTech
