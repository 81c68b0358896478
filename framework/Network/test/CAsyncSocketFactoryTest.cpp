#include "Network/test/CSocketUser.h"

using namespace JxTech;

namespace
{

struct SCreationMgr : IAsyncSocketFactoryCreationMgr
{
    explicit SCreationMgr(std::function<JxResult()> fn) : fnAnswer(std::move(fn))
    {
        CAsyncSocketFactory::RegisterCreationMgr(this);
    }
    ~SCreationMgr() { CAsyncSocketFactory::UnregisterCreationMgr(this); }
    JxResult EvCreationRequested(IEComUnknown*, const char* const*, unsigned, IAsyncSocket**) override
    {
        return fnAnswer();
    }

    std::function<JxResult()> fnAnswer;
};

struct SConfigurationMgr : IAsyncSocketFactoryConfigurationMgr
{
    SConfigurationMgr() { CAsyncSocketFactory::RegisterConfigurationMgr(this); }
    ~SConfigurationMgr() { CAsyncSocketFactory::UnregisterConfigurationMgr(this); }
    JxResult EvConfigurationRequested(const char* const* ppszType, unsigned uSize, IAsyncSocket*) override
    {
        strSeen += ppszType[uSize - 1];
        return resAnswer;
    }

    std::string strSeen;
    JxResult resAnswer = resS_TRUE;
};

JxResult Create(SLoop& rLoop, std::initializer_list<const char*> type)
{
    CEComPtr<IAsyncSocket> pSocket;
    return CAsyncSocketFactory::CreateAsyncSocket(rLoop.activation.Get(), type.begin(), type.size(), pSocket.Receive());
}

TEST(CAsyncSocketFactory, ChoosesTheSocketByItsDescription)
{
    SSocketLoop loop;
    EXPECT_EQ(resS_OK, Create(loop, {"SIP", "UDP"}));
    EXPECT_EQ(resS_OK, Create(loop, {"TCP, m=server, m=client"}));
    EXPECT_EQ(resS_OK, Create(loop, {"TCP, m=server"}));
    EXPECT_EQ(resFE_FAIL, Create(loop, {"TCP"}));
    EXPECT_EQ(resFE_FAIL, Create(loop, {"SIP", "TLS, m=client"}));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Create(loop, {}));
    EXPECT_EQ(resFE_INVALID_ARGUMENT, Create(loop, {nullptr, "UDP"}));
}

TEST(CAsyncSocketFactory, KnowsASocketAsLongAsItsUserHoldsIt)
{
    SSocketLoop loop;
    {
        CSocketUser user(loop, {"UDP"});
        const CVector<CEComPtr<IAsyncSocket>> vecpSockets = CAsyncSocketFactory::GetSocketList();
        ASSERT_EQ(1u, vecpSockets.GetSize());
        EXPECT_EQ(user.pSocket.Get(), vecpSockets[0]->Get());
    }
    EXPECT_TRUE(CAsyncSocketFactory::GetSocketList().IsEmpty());
}

TEST(CAsyncSocketFactory, AsksTheLatestCreationManagerFirst)
{
    SSocketLoop loop;
    int nFirstAsked = 0;
    JxResult resSecond = resS_FALSE;
    SCreationMgr first([&] {
        ++nFirstAsked;
        return resS_FALSE;
    });
    SCreationMgr second([&] { return resSecond; });
    EXPECT_EQ(resS_OK, Create(loop, {"UDP"}));
    EXPECT_EQ(1, nFirstAsked);
    resSecond = resS_OK; // Neither made nor left to others.
    EXPECT_EQ(resFE_FAIL, Create(loop, {"UDP"}));
    EXPECT_EQ(1, nFirstAsked);
}

TEST(CAsyncSocketFactory, LetsItsSocketsBeConfiguredBeforeTheyAreBound)
{
    SSocketLoop loop;
    SConfigurationMgr mgr;
    CSocketUser user(loop, {"UDP"});
    user.pClient->BindA(&g_LOOPBACK);
    loop.TurnUntil([&] { return !user.strEvents.empty(); });
    EXPECT_EQ("UDP", mgr.strSeen);
    EXPECT_EQ("bound ", user.strEvents);

    CSocketUser refused(loop, {"UDP"});
    mgr.resAnswer = resFE_NOT_PERMITTED;
    refused.pClient->BindA(&g_LOOPBACK);
    loop.TurnUntil([&] { return !refused.strEvents.empty(); });
    EXPECT_EQ("error ", refused.strEvents);
    EXPECT_EQ(resFE_FAIL, refused.res);
}

TEST(CAsyncSocketFactory, LetsAManagerWaitForAThreadThatUsesTheFactory)
{
    SLoop other("Other");
    SSocketLoop loop;
    int nCalls = 0;
    SMessageMgr user([&](unsigned) { EXPECT_EQ(resS_OK, Create(other, {"UDP"})); });
    SCreationMgr mgr([&] {
        if (++nCalls == 1)
        {
            other.PostAndWait(user);
        }
        return resS_FALSE;
    });
    EXPECT_EQ(resS_OK, Create(loop, {"UDP"}));
    EXPECT_EQ(2, nCalls);
}

} // namespace
