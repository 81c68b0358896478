#include "Csb/CVornRegistry.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

class IShelfCtrl : public IVornCtrl
{
public:
    static constexpr char szINTERFACE[] = "IShelfCtrl";

    virtual void PutA(const CString& rstrThing) = 0;
    virtual JxResult TakeS(CString& rstrThing) = 0;
    virtual bool HasS(const CString& rstrThing) = 0;
    virtual void CountS(uint32_t& ruCount) = 0;
};

class CShelfCtrlSerializer final : public CVornCtrlSerializer<IShelfCtrl>
{
public:
    void PutA(const CString& rstrThing) override { CallA(&IShelfCtrl::PutA, rstrThing); }
    JxResult TakeS(CString& rstrThing) override { return CallS(&IShelfCtrl::TakeS, rstrThing); }
    bool HasS(const CString& rstrThing) override { return CallS(&IShelfCtrl::HasS, rstrThing); }
    void CountS(uint32_t& ruCount) override { CallS(&IShelfCtrl::CountS, ruCount); }
};

class CShelf : public IShelfCtrl
{
public:
    void PutA(const CString& rstrThing) override { m_vecThings.Append(rstrThing); }
    JxResult TakeS(CString& rstrThing) override
    {
        if (m_vecThings.IsEmpty())
        {
            return resFE_FAIL;
        }
        rstrThing = *m_vecThings[0];
        m_vecThings.Erase(0);
        return resS_OK;
    }
    bool HasS(const CString& rstrThing) override
    {
        return std::ranges::find(m_vecThings, rstrThing) != m_vecThings.end();
    }
    void CountS(uint32_t& ruCount) override { ruCount = m_vecThings.GetSize(); }

    CVector<CString> m_vecThings;
};

} // namespace

TEST(CVornCtrlSerializer, CarriesArgumentsAndResultsBetweenThreads)
{
    CRunner runner;
    CShelf shelf;
    CVornPublishedCtrl<CShelfCtrlSerializer> published;
    ASSERT_EQ(resS_OK, published.Publish("Test", &shelf, runner.GetThread()));
    const auto spShelf = QueryCtrl<IShelfCtrl>("test");
    ASSERT_NE(nullptr, spShelf);

    CString strThing = "lamp";
    spShelf->PutA(strThing);
    strThing = "changed at once";
    uint32_t uCount = 0;
    spShelf->CountS(uCount);
    EXPECT_EQ(1u, uCount);
    EXPECT_TRUE(spShelf->HasS("lamp"));
    EXPECT_EQ(resS_OK, spShelf->TakeS(strThing));
    EXPECT_EQ("lamp", strThing);
    EXPECT_EQ(resFE_FAIL, spShelf->TakeS(strThing));

    runner.Run([&] { published.Withdraw(); });
    EXPECT_EQ(nullptr, QueryCtrl<IShelfCtrl>("Test"));
}

// At shutdown others may still hold what they have just looked up.
TEST(CVornCtrlSerializer, AnswersAFailureOnceItsObjectHasGone)
{
    auto pRunner = std::make_unique<CRunner>();
    auto pShelf = std::make_unique<CShelf>();
    CVornPublishedCtrl<CShelfCtrlSerializer> published;
    ASSERT_EQ(resS_OK, published.Publish("Test", pShelf.get(), pRunner->GetThread()));
    const auto spShelf = QueryCtrl<IShelfCtrl>("Test");
    pShelf->PutA("lamp");

    pRunner->Run([&] {
        spShelf->PutA("on its way when the object goes");
        published.Withdraw();
        pShelf.reset();
    });
    pRunner.reset();

    spShelf->PutA("too late");
    CString strThing = "untouched";
    EXPECT_EQ(resFE_INVALID_STATE, spShelf->TakeS(strThing));
    EXPECT_EQ("untouched", strThing);
    EXPECT_FALSE(spShelf->HasS("lamp"));
}

TEST(CVornCtrlSerializer, RunsOwnPostsLaterAndOwnWaitsInPlace)
{
    CRunner runner;
    CString strOrder;
    runner.Run([&] {
        runner.Post([&] { strOrder += "posted"; });
        runner.Run([&] { strOrder += "in place, "; });
    });
    runner.Run([] {});
    EXPECT_EQ("in place, posted", strOrder);
}

TEST(CVornCtrlSerializer, TwoThreadsMayWaitForEachOther)
{
    CRunner a("A");
    CRunner b("B");
    std::atomic<unsigned> uArrived{0};
    std::atomic<unsigned> uAnswered{0};
    const auto callEachOther = [&](CRunner& rOther) {
        for (++uArrived; uArrived < 2;)
        {
        }
        EXPECT_EQ(resS_OK, rOther.Run([&] { ++uAnswered; }));
    };
    a.Post([&] { callEachOther(b); });
    b.Post([&] { callEachOther(a); });
    a.Run([] {});
    b.Run([] {});
    EXPECT_EQ(2u, uAnswered);
}

TEST(CVornRegistry, TheFirstOfANameStays)
{
    CRunner runner;
    CShelf first;
    CShelf second;
    CVornPublishedCtrl<CShelfCtrlSerializer> published;
    ASSERT_EQ(resS_OK, published.Publish("Shelf", &first, runner.GetThread()));
    CVornPublishedCtrl<CShelfCtrlSerializer> refused;
    EXPECT_EQ(resFE_DUPLICATE, refused.Publish("SHELF", &second, runner.GetThread()));
    refused.Withdraw();

    QueryCtrl<IShelfCtrl>("shelf")->PutA("lamp");
    runner.Run([&] { published.Withdraw(); });
    EXPECT_EQ(1u, first.m_vecThings.GetSize());
}

TEST(CVornRegistry, KeepsTheFirstKeysOfAService)
{
    CVornRegistry& rRegistry = *CVornRegistry::Instance();
    rRegistry.RegisterServiceKey(700, "Hoc");
    rRegistry.RegisterServiceKey(700, "Hoc");
    rRegistry.RegisterServiceKey(701, "Hoc"); // Contradictions, all of them reported.
    rRegistry.RegisterServiceKey(700, "Bni");

    CString strTextKey = "old";
    EXPECT_TRUE(rRegistry.GetTextKey(700, strTextKey));
    EXPECT_EQ("Hoc", strTextKey);
    EXPECT_FALSE(rRegistry.GetTextKey(701, strTextKey));
    EXPECT_EQ("", strTextKey);
}

} // namespace JxTech
