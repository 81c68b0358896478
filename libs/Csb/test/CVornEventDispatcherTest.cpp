#include "Csb/CVornEventDispatcher.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

class IWeatherEvents : public IVornEvents
{
public:
    virtual void EvRainA(const CString& rstrPlace, uint32_t uMillimetres) {}
    virtual void EvSunA() {}
};

class CWeatherEventDispatcher final : public CVornEventDispatcher<IWeatherEvents>
{
public:
    void EvRainA(const CString& rstrPlace, uint32_t uMillimetres) override
    {
        Raise(&IWeatherEvents::EvRainA, rstrPlace, uMillimetres);
    }
    void EvSunA() override { Raise(&IWeatherEvents::EvSunA); }
};

struct SDiary : IWeatherEvents
{
    void EvRainA(const CString& rstrPlace, uint32_t uMillimetres) override
    {
        m_strLines += rstrPlace + ' ';
        m_strLines.Format(m_strLines.GetSize(), "%u;", uMillimetres);
    }
    void EvSunA() override { m_strLines += "sun;"; }

    CString m_strLines;
};

} // namespace

TEST(CVornEventDispatcher, TellsEveryListenerEverythingInOrder)
{
    CRunner a("A");
    CRunner b("B");
    CWeatherEventDispatcher dispatcher;
    dispatcher.EvSunA(); // Nobody listens.

    SDiary once;
    SDiary twice;
    dispatcher.RegisterListener(&once, a.GetThread());
    dispatcher.RegisterListener(&twice, b.GetThread());
    dispatcher.RegisterListener(&twice, b.GetThread());
    {
        CString strPlace = "valley";
        dispatcher.EvRainA(strPlace, 7);
        strPlace = "changed at once";
    }
    dispatcher.EvSunA();

    a.Run([&] { dispatcher.UnregisterListener(&once); });
    b.Run([&] { dispatcher.UnregisterListener(&twice); });
    dispatcher.EvSunA();
    EXPECT_EQ("valley 7;sun;", once.m_strLines);
    EXPECT_EQ("valley 7;valley 7;sun;sun;", twice.m_strLines);
}

TEST(CVornEventDispatcher, ABlockedListenerHoldsUpNobodyAndCanStillLeave)
{
    CRunner blocked("Blocked");
    CRunner free("Free");
    CWeatherEventDispatcher dispatcher;
    SDiary blockedDiary;
    SDiary freeDiary;
    dispatcher.RegisterListener(&blockedDiary, blocked.GetThread());
    dispatcher.RegisterListener(&freeDiary, free.GetThread());

    CBinarySemaphore semGo{0};
    blocked.Post([&] {
        EXPECT_TRUE(semGo.Wait(uPATIENCE_MS));
        dispatcher.UnregisterListener(&blockedDiary); // What waits for it is dropped.
    });
    dispatcher.EvSunA();
    free.Run([&] { dispatcher.UnregisterListener(&freeDiary); });
    EXPECT_EQ("sun;", freeDiary.m_strLines);

    semGo.Signal();
    blocked.Run([] {});
    blocked.Run([] {});
    EXPECT_EQ("", blockedDiary.m_strLines);
}

TEST(CVornEventDispatcher, AFamilyHasOneDispatcher)
{
    CRunner runner;
    CWeatherEventDispatcher* pOfOther = nullptr;
    runner.Run([&] { pOfOther = &GetEventDispatcher<CWeatherEventDispatcher>(); });
    EXPECT_EQ(pOfOther, &GetEventDispatcher<CWeatherEventDispatcher>());
}

TEST(CVornLastValue, IsUnknownUntilItIsSet)
{
    CVornLastValue<CVector<int>> last;
    CVector<int> vecValue{1};
    EXPECT_FALSE(last.Get(vecValue));
    EXPECT_EQ(1u, vecValue.GetSize());
    last.Set({});
    EXPECT_TRUE(last.Get(vecValue));
    EXPECT_TRUE(vecValue.IsEmpty());
}

} // namespace JxTech
