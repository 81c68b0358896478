#include "Mipt/CMiptCallObserver.h"

#include "CallManager/testing/CCallBed.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// Every call goes to the line that its number names.
struct SRouter : ICallRouter
{
    bool HandleCall(CCall* pCall) override
    {
        const CCallPeer* const pCalled = pCall->GetDstCallPeer();
        pCall->InsertDst(pCalled)->SetInterfaceId(
            {pCalled->GetProperties().GetStr(uCP_E164), CCallInterfaceId::nINT_TYPE_FXS});
        return true;
    }
    void RemoveAutoRoute(const CCallInterfaceId&) override {}
    void AddAutoRoute(const CCallInterfaceId&, const SAutoRouteData&) override {}
    void RemoveAllAutoRoutes() override {}
    void InterfaceInfoChanged(const CCallInterfaceId&, const CString&, const CString&, const CString&) override {}
};

CCallProperties Caller(const char* pszDebug, int nChannel)
{
    CCallProperties caller;
    caller.SetPropertyStr(uCP_DEBUG, pszDebug);
    if (nChannel != 0)
    {
        caller.SetPropertyInt(uCP_CHANNEL_ID, nChannel);
    }
    return caller;
}

} // namespace

TEST(CMiptCallObserver, FollowsOneMarkedCallAtATime)
{
    CCallBed bed;
    SRouter router;
    bed.m_spManager->RegisterCallRouter(&router);
    CCallBed::CLine &rA = bed.AddLine("A"), &rB = bed.AddLine("B"), &rC = bed.AddLine("C");
    bed.AddLine("D");
    std::vector<unsigned> vecChannels;
    const CMiptCallObserver observer([&](unsigned uChannel) { vecChannels.push_back(uChannel); });
    const auto captured = [&] { return bed.Heard(), std::exchange(vecChannels, {}); };
    using CChannels = std::vector<unsigned>;

    // Neither an unmarked call nor one that never had a channel keeps the next one from being captured.
    for (const CCallProperties& rCaller : {Caller("Other", 1), Caller("PcmCapture", 0)})
    {
        rA.Dial("B", rCaller);
        EXPECT_EQ(captured(), CChannels());
        rA.HangUp();
        EXPECT_EQ(captured(), CChannels());
    }

    rA.Dial("B", Caller("Other,PcmCapture", 1));
    rC.Dial("D", Caller("PcmCapture", 3));
    EXPECT_EQ(captured(), CChannels{1});
    rC.HangUp();
    EXPECT_EQ(captured(), CChannels());
    rB.HangUp();
    EXPECT_EQ(captured(), CChannels{0});

    rA.Dial("B", Caller("PcmCapture", 0));
    bed.Heard();
    bed.LockTable()->GetCallPeer(rB.m_uCallId)->GetProperties().SetPropertyInt(uCP_CHANNEL_ID, 2);
    rB.Ring();
    rB.Answer();
    rA.HangUp();
    EXPECT_EQ(captured(), (CChannels{2, 0}));
    bed.m_spManager->UnregisterCallRouter(&router);
}

} // namespace JxTech
