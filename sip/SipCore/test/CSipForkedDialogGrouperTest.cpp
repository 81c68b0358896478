/*
 * Tests how the grouper hands the packets of one request to the contexts of its dialogs. The
 * fixture is the grouper's manager: for a new dialog the grouper calls EvNewForkedDialog(), which
 * makes the next SContext and reports it with ContextCreated(). Contexts and fixture write into
 * one log, so a test compares the text that Receive() or Offer() returns, such as "new b180 ". A
 * test has to call Group() first, since the other methods and the destructor use the grouper that
 * it makes.
 */
#include "SipCore/CSipForkedDialogGrouper.h"
#include "SipCore/testing/SSipCoreBed.h"

namespace JxTech
{

namespace
{

// A context that writes down the packets that it gets, by its name.
struct SContext : IPrivateSipContext
{
    SContext(std::string& rLog, char cName) : rLog(rLog), cName(cName) {}

    JxResult QueryIf(const SEComGuid&, void** ppInterface) override
    {
        // Hands itself out for whatever interface is asked for, and counts it, so that the
        // fixture's destructor sees a reference that has not been given back.
        ++uReferences;
        *ppInterface = static_cast<IPrivateSipContext*>(this);
        return resS_OK;
    }
    unsigned AddIfRef() override { return ++uReferences; }
    // It counts but does not delete: vecpContexts owns the context, whatever the count is.
    unsigned ReleaseIfRef() override { return --uReferences; }
    JxResult HandlePacket(const CSipPacket& rPacket) override
    {
        rLog += cName + (rPacket.IsResponse() ? std::to_string(rPacket.GetStatusLine()->GetCode()) : "request") + " ";
        return resS_OK;
    }
    JxResult SetForkedDialogGrouper(std::shared_ptr<ISipForkedDialogGrouper> pNew) override
    {
        std::swap(pGrouper, pNew);
        return resS_OK;
    }
    std::shared_ptr<ISipForkedDialogGrouper> GetForkedDialogGrouper() override { return pGrouper; }
    JxResult AttachService(const SEComGuid&) override { return resFE_FAIL; }
    JxResult ReceivePacket(const CSipPacket&) override { return resFE_FAIL; }
    JxResult Clear() override { return resFE_FAIL; }
    void SetUserData(void*) override {}
    void* GetUserData() override { return nullptr; }
    void SetOpaque(void*) override {}
    void* GetOpaque() override { return nullptr; }
    JxResult AddObserver(ISipContextObserver*) override { return resFE_FAIL; }
    JxResult RemoveObserver(ISipContextObserver*) override { return resFE_FAIL; }
    void CollectReqCtxCoreSvc(const CSipPacket&, ESipDirection, std::vector<CReqCtxCoreSvcPtr>&) override {}
    void CollectReqCtxConnectionSvc(const CSipPacket&, ESipDirection, std::vector<ISipReqCtxConnectionSvc*>&) override
    {
    }

    std::string& rLog;
    const char cName;
    unsigned uReferences = 0;
    std::shared_ptr<ISipForkedDialogGrouper> pGrouper;
};

// The originator is context a; b, c ... are made for further dialogs.
struct CSipForkedDialogGrouper : testing::Test, ISipForkedDialogGrouperMgr
{
    ~CSipForkedDialogGrouper()
    {
        // Dropping the pointer alone need not end the grouper, as the contexts can hold it too.
        // Abort() has to make them let go, which the two checks below confirm for each context.
        pGrouper->Abort();
        pGrouper.reset();
        for (const auto& rpContext : vecpContexts)
        {
            EXPECT_EQ(0u, rpContext->uReferences);
            EXPECT_EQ(nullptr, rpContext->pGrouper);
        }
    }
    void EvNewForkedDialog(std::shared_ptr<ISipForkedDialogGrouper> pGroup, const CSipPacket& rPacket,
                           IPrivateSipContext&) override
    {
        log += "new ";
        // The name follows from the count: with the originator in the list the size is 1, which
        // gives 'b', then 2 gives 'c'. The unique_ptr keeps a context at its address when the
        // vector grows, so references handed to the grouper stay valid.
        vecpContexts.push_back(std::make_unique<SContext>(log, static_cast<char>('a' + vecpContexts.size())));
        EXPECT_EQ(resS_OK, pGroup->ContextCreated(*vecpContexts.back(), rPacket, nullptr));
    }

    void Group(const char* pszMethod = nullptr)
    {
        const CToken tokMethod(CToken::eCS_SIP_HEADER, pszMethod);
        vecpContexts.push_back(std::make_unique<SContext>(log, 'a'));
        pGrouper = std::make_shared<JxTech::CSipForkedDialogGrouper>(*this, *vecpContexts[0],
                                                                     pszMethod == nullptr ? nullptr : &tokMethod);
        EXPECT_FALSE(pGrouper->IsActiveFor(*request));
        EXPECT_EQ(resS_OK, pGrouper->Activate(*request));
        EXPECT_TRUE(pGrouper->IsActiveFor(*request));
    }
    // Answers what the contexts saw; "own" is what the request itself has to deal with.
    std::string Receive(uint16_t uCode, const char* pszTag, const char* pszBranch = "z9hG4bKa")
    {
        const CNewSipPacketPtr response = CNewSipPacketPtr::Make(*request, uCode, "", CSipPacket::eCOPY_RECORD_ROUTE);
        response->GetHeaderList().Get(eHDR_TO)->SetParam("tag", pszTag);
        response->GetHeaderList().Get(eHDR_VIA)->SetParam("branch", pszBranch);
        return Offer(*response);
    }
    std::string Offer(const CSipPacket& rPacket)
    {
        log.clear();
        // Three outcomes are to be told apart: a failure adds "own", a success that reached a
        // context shows that context's text, and an empty string means that the packet was taken
        // but given to nobody.
        return JxFailed(pGrouper->OnPacketReceived(rPacket)) ? log + "own" : log;
    }

    SSipCoreBed bed;
    std::string log;
    std::vector<std::unique_ptr<SContext>> vecpContexts;
    CNewSipPacketPtr request = MakePacket({});
    std::shared_ptr<JxTech::CSipForkedDialogGrouper> pGrouper;
};

TEST_F(CSipForkedDialogGrouper, GivesEachDialogItsContext)
{
    Group();
    EXPECT_EQ("own", Receive(100, "x"));
    EXPECT_EQ("own", Receive(180, "x"));
    EXPECT_EQ("new b180 ", Receive(180, "y"));
    // Tags are compared without regard to case: "X" is the originator's "x".
    EXPECT_EQ("own", Receive(183, "X"));
    EXPECT_EQ("b183 ", Receive(183, "y"));
    EXPECT_EQ("own", Receive(183, "y", "z9hG4bKother"));
    EXPECT_EQ("b200 ", Receive(200, "y"));
    // After the first 200 the originator's dialog goes to context a too, no longer to the request
    // itself.
    EXPECT_EQ("a200 ", Receive(200, "x"));
    EXPECT_EQ("new c200 ", Receive(200, "z"));
    EXPECT_EQ("own", Receive(180, "w")); // No longer of this group.
}

TEST_F(CSipForkedDialogGrouper, EndsTheEarlyDialogsThatGetNoAnswer)
{
    Group();
    Receive(180, "x");
    Receive(180, "y");
    Receive(180, "z");
    EXPECT_EQ("b200 ", Receive(200, "y"));
    log.clear();
    // The clock has stood still so far, so the dialogs without a final answer end exactly 32000 ms
    // after the 200; b, which has its 200, gets no 408.
    bed.Run(31999);
    EXPECT_EQ("", log);
    bed.Run(1);
    EXPECT_EQ("a408 c408 ", log);
    EXPECT_EQ("own", Receive(200, "x"));
}

TEST_F(CSipForkedDialogGrouper, EndsAllDialogsWithTheFinalRefusal)
{
    Group();
    Receive(180, "x");
    Receive(180, "y");
    // The tag q belongs to no dialog: the refusal is for the whole request and so reaches both
    // contexts. After that the group is over, and the same packet is left to the request.
    EXPECT_EQ("a486 b486 ", Receive(486, "q"));
    EXPECT_EQ("own", Receive(486, "q"));
}

TEST_F(CSipForkedDialogGrouper, AbsorbsThePacketsOfAContextThatIsGone)
{
    Group();
    Receive(180, "x");
    Receive(180, "y");
    pGrouper->ContextCleared(*vecpContexts[1]);
    EXPECT_EQ("", Receive(200, "y"));
    EXPECT_EQ("a200 ", Receive(200, "x"));
    pGrouper->ContextCleared(*vecpContexts[0]);
    // Even a new dialog makes no context once the originator is cleared.
    EXPECT_EQ("", Receive(200, "z"));
}

TEST_F(CSipForkedDialogGrouper, MakesNoMoreContextsThanItMay)
{
    Group();
    for (int n = 0; n < 1000; ++n)
    {
        Receive(180, std::to_string(n).c_str());
    }
    // The limit counts the originator, whose tag is "0"; the dialogs beyond it are absorbed.
    EXPECT_EQ(JxTech::CSipForkedDialogGrouper::uMAX_DIALOGS, vecpContexts.size());

    EXPECT_EQ("", Receive(200, "one more"));
    bed.Run(32000);
    EXPECT_TRUE(log.starts_with("a408 b408 ")) << log;
}

// The NOTIFYs of several notifiers to one SUBSCRIBE.
TEST_F(CSipForkedDialogGrouper, GroupsReceivedRequests)
{
    request = MakePacket({.method = "SUBSCRIBE"});
    Group("NOTIFY");
    const auto notify = [](const char* pszFromTag, const char* pszToTag) {
        const CNewSipPacketPtr packet = MakePacket({.method = "NOTIFY"});
        packet->GetHeaderList().Get(eHDR_FROM)->SetParam("tag", pszFromTag);
        packet->GetHeaderList().Get(eHDR_TO)->SetParam("tag", pszToTag);
        return packet;
    };
    // Unlike a provisional response, a request of the first dialog goes to context a from the
    // start.
    EXPECT_EQ("arequest ", Offer(*notify("x", "a1")));
    EXPECT_EQ("new brequest ", Offer(*notify("y", "a1")));
    EXPECT_EQ("arequest ", Offer(*notify("x", "a1")));
    EXPECT_EQ("own", Offer(*notify("x", "stranger")));
}

} // namespace

} // namespace JxTech
