#include "SipCore/CSipDialogMatcherList.h"
#include "SipCore/CSipEntity.h"
#include "SipCore/ISipForkedDialogGrouper.h"
#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

// A core service that is as sure as the test wants, and writes its letter when it gets the packet.
template <char cLETTER>
class CClaimSvc final : public CSipSharedCoreSvc<>
{
public:
    static constexpr char ms_szNAME[] = {'C', 'l', 'a', 'i', 'm', cLETTER, 0};
    static constexpr SEComGuid ms_clsid{ms_szNAME};
    static inline ESipOwnerConfidenceLevel ms_eLevel = eUNABLE;
    using CSipSharedCoreSvc<>::CSipSharedCoreSvc;

    ESipOwnerConfidenceLevel GetOwnerConfidenceLevel(const CSipPacket&) override { return ms_eLevel; }
    JxResult HandlePacket(const CSipPacket&) override
    {
        SSipCoreBed::ms_pBed->log << cLETTER;
        return resS_OK;
    }
    JxResult ClearCoreSvc() override
    {
        SSipCoreBed::ms_pBed->log << "clear" << cLETTER << ' ';
        return cLETTER == 'A' ? resSW_SIPCORE_CLEAR_PENDING : resS_OK;
    }
};

class INothingSvc : public IEComUnknown
{
public:
    static constexpr SEComGuid ms_iid{"INothingSvc"};

protected:
    ~INothingSvc() = default;
};
struct CNothingSvc final : CSipContextSvc<INothingSvc>
{
    static constexpr SEComGuid ms_clsid{"CNothingSvc"};
    using CSipContextSvc::CSipContextSvc;
    ~CNothingSvc() override { SSipCoreBed::ms_pBed->log << "gone "; }
};

struct SSipContext : testing::Test
{
    CEComPtr<IPrivateSipContext> GetContext()
    {
        CEComPtr<IPrivateSipContext> context;
        EXPECT_EQ(resS_OK, context.QueryFrom(bed.vecContexts.back().Get()));
        return context;
    }

    CRegisteredClasses<CClaimSvc<'A'>, CClaimSvc<'B'>, CNothingSvc> classes;
    SSipCoreBed bed;
};

TEST_F(SSipContext, GivesAPacketToTheSurestService)
{
    struct SCase
    {
        ESipOwnerConfidenceLevel eA;
        ESipOwnerConfidenceLevel eB;
        const char* pszOwner;
    };
    constexpr SCase astCASES[] = {
        {eEXPECTED, eEXPECTED, "A"}, {ePOSSIBLE, eEXPECTED, "B"}, {eCERTAIN, eEXPECTED_ERROR, "A"},
        {eUNABLE, ePOSSIBLE, "B"},   {eUNABLE, eUNABLE, ""},
    };
    bed.MakeContext({"CTestConnectionSvc", "ClaimA", "ClaimB"});
    for (const SCase& rstCase : astCASES)
    {
        CClaimSvc<'A'>::ms_eLevel = rstCase.eA;
        CClaimSvc<'B'>::ms_eLevel = rstCase.eB;
        EXPECT_EQ(*rstCase.pszOwner ? resS_OK : resFE_FAIL, GetContext()->ReceivePacket(*MakePacket({})));
        EXPECT_EQ(rstCase.pszOwner, bed.Take());
    }
}

TEST_F(SSipContext, AnswersForItsServices)
{
    ISipContext* const pContext = bed.MakeContext({"CTestConnectionSvc", "CTestSvc"});
    CEComPtr<ITestSvc> svc;
    CEComPtr<ISipContext> context;
    CEComPtr<ISipCoreSvc> ambiguous;
    CEComPtr<INothingSvc> absent;
    EXPECT_EQ(resS_OK, svc.QueryFrom(pContext));
    EXPECT_EQ(resS_OK, context.QueryFrom(svc.Get()));
    EXPECT_EQ(pContext, context.Get());
    EXPECT_EQ(resFE_TAVIKFW_ECOM_NO_INTERFACE, ambiguous.QueryFrom(pContext));
    EXPECT_EQ(resFE_TAVIKFW_ECOM_NO_INTERFACE, absent.QueryFrom(svc.Get()));
}

TEST_F(SSipContext, RefusesWhatIsNoService)
{
    ISipContext* const pContext = bed.MakeContext({});
    EXPECT_EQ(resFE_FAIL, pContext->AttachService("CNothingSvc"));
    EXPECT_EQ("gone ", bed.Take());
    EXPECT_EQ(resFE_FAIL, pContext->AttachService("CNoSuchClass"));

    CEComPtr<IEComUnknown> alone;
    EXPECT_EQ(resFE_INVALID_ARGUMENT, alone.CreateInstance("CTestSvc")); // A service needs its context.
}

TEST_F(SSipContext, TellsEverybodyThatItIsGivenUp)
{
    struct SObserver : ISipContextObserver
    {
        void EvContextCleared(ISipContext& rContext) override
        {
            SSipCoreBed::ms_pBed->log << "observed ";
            rContext.RemoveObserver(pOther);
        }
        ISipContextObserver* pOther = nullptr;
    };
    struct SGrouper : ISipForkedDialogGrouper
    {
        JxResult ContextCreated(ISipContext&, const CSipPacket&, void*) override { return resS_OK; }
        JxResult OnPacketReceived(const CSipPacket&) override { return resS_OK; }
        void ContextCleared(IPrivateSipContext& rContext) override
        {
            SSipCoreBed::ms_pBed->log << "group ";
            rContext.SetForkedDialogGrouper(nullptr);
        }
        bool MatchPacket(const CSipPacket&) const override { return false; }
        const CToken& GetCreatingMethod() const override { return tokMethod; }
        void* GetCurrentOpaque() const override { return nullptr; }
        const CToken tokMethod{CToken::eCS_SIP_HEADER};
    };

    SObserver first;
    SObserver second;
    first.pOther = &second;
    bed.MakeContext({"ClaimA", "CTestConnectionSvc", "ClaimB"});
    const CEComPtr<IPrivateSipContext> context = GetContext();
    EXPECT_EQ(resS_OK, context->AddObserver(&first));
    EXPECT_EQ(resS_OK, context->AddObserver(&second));
    EXPECT_EQ(resFE_FAIL, context->AddObserver(&second));
    EXPECT_EQ(resFE_FAIL, context->AddObserver(nullptr));
    EXPECT_EQ(resS_OK, context->SetForkedDialogGrouper(std::make_shared<SGrouper>()));
    EXPECT_EQ(resFE_INVALID_STATE, context->SetForkedDialogGrouper(std::make_shared<SGrouper>()));
    EXPECT_EQ(resS_OK, context->ReceivePacket(*MakePacket({}))); // The group takes it.
    EXPECT_EQ(resSW_SIPCORE_CLEAR_PENDING, context->Clear());
    EXPECT_EQ("clearA clearB group observed ", bed.Take()); // The first observer took the second one away.
    EXPECT_EQ(resFE_FAIL, context->RemoveObserver(&second));
    EXPECT_EQ(resS_OK, context->RemoveObserver(&first));
}

TEST_F(SSipContext, DumpsAsManyAsFit)
{
    CBlob blob;
    CSipContext::Dump(blob);
    EXPECT_EQ(std::string_view("Dumping 0 ISipContext:\n\0", 24), blob.View());

    for (unsigned u = 0; u < 1000; ++u)
    {
        bed.MakeContext({});
    }
    CSipContext::Dump(blob);
    const std::string_view text = blob.View();
    EXPECT_LE(text.size(), 8192u);
    EXPECT_TRUE(text.ends_with(std::string_view("\n\0", 2)));
    EXPECT_NE(text.npos, text.find("\n150 - Address="));
}

TEST_F(SSipContext, CallsTheEventsOfAPacketInTheirOrder)
{
    struct SPart : CSipReqCtxCoreSvc
    {
        void CallEvent(ISipRequestContext&, void* pOpaque, const CSipPacket&) override
        {
            *pLog += static_cast<const char*>(pOpaque);
        }
        void ClearEvent(ISipRequestContext&, void* pOpaque) override
        {
            *pLog += std::string("-") + static_cast<const char*>(pOpaque);
        }
        unsigned AddRcsRef() override { return ++uReferences; }
        unsigned ReleaseRcsRef() override { return --uReferences; }
        std::string* pLog = nullptr;
        unsigned uReferences = 0;
    };
    std::string log;
    SPart part;
    part.pLog = &log;
    CEComPtr<ISipRequestContext> reqCtx;
    reqCtx.CreateInstance(CLSID_CSipRequestContext);

    CSipCoreEventList list;
    list.Initialize(*reqCtx, *MakePacket({}));
    for (const char* pszEvent : {"a", "b", "c", "d"})
    {
        list.AddEvent(const_cast<char*>(pszEvent), &part, *pszEvent == 'b');
    }
    EXPECT_EQ(4u, part.uReferences);
    while (log.size() < 3)
    {
        EXPECT_EQ(resS_OK, list.CallNextEvent());
    }
    list.Finalize();
    EXPECT_EQ("bac-d", log);
    EXPECT_EQ(0u, part.uReferences);
    EXPECT_FALSE(list.IsProcessingEvents());
}

TEST_F(SSipContext, OffersAPacketToTheDialogsOfItsCallId)
{
    struct SMatcher : ISipDialogMatcher
    {
        JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
        unsigned AddIfRef() override { return ++uReferences; }
        unsigned ReleaseIfRef() override { return --uReferences; }
        JxResult OnPacketReceived(const CSipPacket&) override
        {
            ++uAsked;
            if (pUnregister != nullptr)
            {
                pList->UnregisterSipDialogMatcher(*pUnregister, CToken(CToken::eCS_SIP_HEADER, "call1"));
            }
            return res;
        }
        void GetDialogIdentifiers(CString&, CString&, CString&) override {}
        JxResult res = resFE_INVALID_STATE;
        unsigned uAsked = 0;
        unsigned uReferences = 0;
        CSipDialogMatcherList* pList = nullptr;
        ISipDialogMatcher* pUnregister = nullptr;
    };

    const CToken tokCallId(CToken::eCS_SIP_HEADER, "call1");
    CSipDialogMatcherList list;
    SMatcher first, gone, last;
    last.res = resS_OK;
    first.pList = &list;
    first.pUnregister = &gone;
    for (SMatcher* pMatcher : {&first, &gone, &last})
    {
        EXPECT_EQ(resS_OK, list.RegisterSipDialogMatcher(*pMatcher, tokCallId));
    }
    EXPECT_EQ(resS_OK, list.OnPacketReceived(*MakePacket({})));
    EXPECT_EQ(1u, first.uAsked);
    EXPECT_EQ(0u, gone.uAsked);
    EXPECT_EQ(1u, last.uAsked);
    EXPECT_EQ(resSW_SIPCORE_NO_MATCHING_DIALOG, list.OnPacketReceived(*MakePacket({.callId = "CALL1"})));

    first.pUnregister = nullptr;
    EXPECT_EQ(resFE_UNEXPECTED, list.UnregisterSipDialogMatcher(gone, tokCallId));
    EXPECT_EQ(resS_OK, list.UnregisterSipDialogMatcher(first, tokCallId));
    EXPECT_EQ(resS_OK, list.UnregisterSipDialogMatcher(last, tokCallId));
    EXPECT_EQ(resFE_UNEXPECTED, list.UnregisterSipDialogMatcher(last, tokCallId));
    EXPECT_EQ(0u, first.uReferences + gone.uReferences + last.uReferences);
}

TEST_F(SSipContext, CarriesPacketsToTheApplicationUntilTheStackShutsDown)
{
    struct SUser : ISipCoreUser
    {
        void EvPacketReceived(const CSipPacket& rPacket) override
        {
            ++uPackets;
            kept = CSipPacketPtr::Share(&rPacket);
        }
        void EvShutdownCompleted() override {}
        void EvCommandResult(JxResult, void*) override {}
        unsigned uPackets = 0;
        CSipPacketPtr kept;
    };
    SUser user;
    CSipEntity::ms_pCoreUser = &user;
    CSipEntity entity;
    const CNewSipPacketPtr packet = MakePacket({});
    packet->Weigh("text");
    EXPECT_EQ(resS_OK, entity.EvPacketReceived(*packet, false));
    EXPECT_EQ(resS_OK, entity.EvPacketReceived(*MakePacket({}), true));
    EXPECT_EQ(0u, user.uPackets); // Not on the transport thread.
    EXPECT_NE(0u, CSipPacket::ms_waitingRoom.GetUsed());
    bed.Run();
    EXPECT_EQ(1u, user.uPackets);
    EXPECT_EQ(0u, CSipPacket::ms_waitingRoom.GetUsed()); // However long it is kept.
    entity.ShutDown();
    entity.EvPacketReceived(*MakePacket({}), false);
    bed.Run();
    EXPECT_EQ(1u, user.uPackets);
    CSipEntity::ms_pCoreUser = nullptr;
}

} // namespace

} // namespace JxTech
