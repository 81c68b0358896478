#include "CTestService.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

using CMixObserverTest = CMixServiceTest;

struct CScalarObserver : IMixScalarObserver
{
    void EvScalarModified(SUnalignedUInt16) override
    {
        ++m_uCalls;
        if (m_bLeaves)
        {
            CMixManager::Instance()->UnregisterScalarObserver(TestCount, this);
        }
    }

    unsigned m_uCalls = 0;
    bool m_bLeaves = false;
};

TEST_F(CMixObserverTest, AreToldOfTheirObjectAsOftenAsTheyRegistered)
{
    CScalarObserver first;
    CScalarObserver second;
    first.m_bLeaves = true;
    for (CScalarObserver* pObserver : {&first, &second, &second})
    {
        EXPECT_EQ(Manager().RegisterScalarObserver(TestCount, pObserver), resS_OK);
    }
    EXPECT_EQ(Manager().OnScalarModificationA(TestCount), resS_OK);
    EXPECT_EQ(Manager().OnScalarModificationA(TestLevel), resS_OK);
    EXPECT_EQ(first.m_uCalls, 1u);
    EXPECT_EQ(second.m_uCalls, 2u);
    EXPECT_EQ(Manager().UnregisterScalarObserver(TestCount, &second), resS_OK);
    EXPECT_EQ(Manager().OnScalarModificationA(TestCount), resS_OK);
    EXPECT_EQ(first.m_uCalls, 1u);
    EXPECT_EQ(second.m_uCalls, 3u);

    EXPECT_EQ(Manager().UnregisterScalarObserver(TestCount, &first), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().UnregisterScalarObserver(TestLevel, &first), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().RegisterScalarObserver(0, &first), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().RegisterScalarObserver(TestLastOfAll + 1, &first), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().OnScalarModificationA(TestList), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().Initialize(nullptr), resFE_MIX_ALREADY_INITIALIZED);
}

// Hands a call on to the next thread, and waits.
struct CLink : CCallOnThread
{
    explicit CLink(CLink* pNext) : m_pNext(pNext) { Activate(nullptr); }
    void Call(const std::function<void()>& call)
    {
        OnThread([&] { m_pNext == nullptr ? call() : m_pNext->Call(call); });
    }

    CLink* const m_pNext;
};

TEST_F(CMixObserverTest, HearOfChangesThatNobodyCanWaitFor)
{
    CLink* apLinks[5] = {};
    CLink* pFirst = nullptr;
    for (CLink*& rpLink : apLinks)
    {
        pFirst = rpLink = new CLink(pFirst);
    }
    const CMixKey key = Key(7);
    JxResult res = resFE_FAIL;
    pFirst->Call([&] { res = Manager().OnRowInsertionA(TestList, &key); });
    EXPECT_EQ(res, resS_OK);
    EXPECT_EQ(Manager().UnregisterGenericObserver(&m_service), resS_OK); // Behind the notice.
    EXPECT_EQ(m_service.TakeLog(), (CLog{"told inserted List 7"}));
    for (CLink* pLink : apLinks)
    {
        pLink->Release();
    }
}

TEST_F(CMixObserverTest, GetKeysAsNumbers)
{
    const CMixKey key = MakeKey({MakeText("busy")});
    EXPECT_EQ(Manager().OnColumnarModificationA(TestTones, &key, TestTones + 2), resS_OK);
    EXPECT_EQ(Manager().OnRowInsertionA(TestTones, &key), resS_OK);
    EXPECT_EQ(Manager().UnregisterGenericObserver(&m_service), resS_OK);
    EXPECT_EQ(Manager().OnRowDeletionA(TestTones, &key), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"told TonesGain 2", "told inserted Tones 2"}));
}

} // namespace
