#include "CTestService.h"

#include <atomic>
#include <memory>
#include <thread>

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

constexpr SUnalignedUInt16 uLIST_TEXT = TestList + 2;

class CMixManagerThreadsTest : public CMixTest
{
protected:
    void SetUp() override
    {
        CMixTest::SetUp();
        ASSERT_EQ(Manager().Initialize(nullptr), resS_OK);
    }
};

// What one service has, as long as it runs.
struct CService : CMixOwnerValidator
{
    // The rows of "Base" make and delete those of "More", which is there before and after it.
    CService()
    {
        EXPECT_EQ(m_name.Initialize(this) | m_list.Initialize(this) | m_more.Initialize(this) | m_base.Initialize(this),
                  resS_OK);
    }
    ~CService() override
    {
        m_name.Uninitialize();
        m_list.Uninitialize();
        m_base.Uninitialize();
        m_more.Uninitialize();
    }

    JxResult OnDeleteAllRowsRequest(CMixDeleteAllRowsRequest* pRequest) override
    {
        ++m_uAsked; // In the service itself, which must still be there.
        return CMixOwnerValidator::OnDeleteAllRowsRequest(pRequest);
    }
    // A value that starts with "d" deletes its row.
    JxResult OnValidateColumnar(SUnalignedUInt16 uTable, const CMixKey& rKey, SUnalignedUInt16, const CMixValue&,
                                CMixValue& rNew, void*, bool) override
    {
        return uTable == TestList && rNew.GetText().starts_with('d')
                   ? m_list.DeleteRow(uTable, &rKey, true, false, nullptr)
                   : resS_OK;
    }

    unsigned m_uAsked = 0;
    CMixOwnerScalar_Test_Name m_name;
    CMixOwnerTable_Test_List m_list;
    CMixOwnerTable_Test_Base m_base;
    CMixOwnerTable_Test_More m_more;
};

class CCountingObserver : public IMixGenericObserver
{
public:
    void EvScalarModified(SUnalignedUInt16) override { ++m_uScalars; }
    void EvColumnarModified(SUnalignedUInt16, const CMixKey*, SUnalignedUInt16) override { ++m_uCells; }
    void EvRowDeleted(SUnalignedUInt16 uTable, const CMixKey*) override { --m_anRows[uTable]; }
    void EvRowInserted(SUnalignedUInt16 uTable, const CMixKey*) override { ++m_anRows[uTable]; }

    // Without locks: only the manager's thread is here, and it has told all before a change returns.
    unsigned m_uScalars = 0;
    unsigned m_uCells = 0;
    std::array<int, TestLastOfAll + 1> m_anRows{};
};

TEST_F(CMixManagerThreadsTest, ServicesComeAndGoWhileAllThreadsUseThem)
{
    static constexpr unsigned uSERVICES = 25;
    static constexpr JxResult aresEXPECTED[] = {resS_OK, resFE_MIX_NO_OWNER, resFE_MIX_ROW_NOT_FOUND,
                                                resFE_MIX_DUPLICATE_ROW};

    CCountingObserver observer;
    ASSERT_EQ(Manager().RegisterGenericObserver(&observer), resS_OK);
    std::atomic<bool> bStop{false};
    std::atomic<unsigned> uSucceeded{0};
    const auto use = [&](unsigned uSeed) {
        for (unsigned uStep = uSeed; !bStop; uStep = uStep * 1103515245 + 12345)
        {
            const CMixKey key = Key(uStep >> 16 & 15);
            const CMixValue text = MakeText(std::string(1 + (uStep >> 20 & 31), (uStep >> 25 & 7) == 0 ? 'd' : 'x'));
            CMixKey row;
            CMixValue value;
            bool bEnd = false;
            JxResult res = resS_OK;
            switch (uStep >> 28 & 7)
            {
            case 0:
                res = Manager().InsertRow(TestList, &key, true, true, true, true, false, nullptr);
                break;
            case 1:
                res = Manager().DeleteRow(TestList, &key, true, true, true, false, nullptr);
                break;
            case 2:
                res = Manager().SetColumnar(0, &key, uLIST_TEXT, &text, true, true, true, false, nullptr);
                break;
            case 3:
                res = Manager().GetColumnar(0, &key, uLIST_TEXT, &value, true, true, false, nullptr, false);
                break;
            case 4:
                res = Manager().InsertRow(TestBase, &key, true, true, true, true, false, nullptr);
                break;
            case 5:
                res = Manager().DeleteRow(TestBase, &key, true, true, true, false, nullptr);
                break;
            case 6:
                res = Manager().GetFirstRow(TestList, &row, &bEnd, false, nullptr, false);
                while (JxSucceeded(res) && !bEnd)
                {
                    res = Manager().GetNextRow(TestList, &row, &bEnd, false, nullptr, false);
                }
                break;
            default:
                value = MakeText("name");
                res = (uStep & 1 << 24) != 0 ? Manager().SetScalar(TestName, &value, true, true, true, false, nullptr)
                                             : Manager().DeleteAllRows(TestList, true, true, true, false, nullptr);
            }
            ASSERT_NE(std::ranges::find(aresEXPECTED, res), std::end(aresEXPECTED)) << std::hex << res;
            uSucceeded += JxSucceeded(res) ? 1 : 0;
        }
    };
    std::vector<std::thread> vecThreads;
    for (unsigned uSeed = 1; uSeed <= 4; ++uSeed)
    {
        vecThreads.emplace_back(use, uSeed);
    }
    for (unsigned u = 0; u < uSERVICES; ++u)
    {
        const auto pService = std::make_unique<CService>();
        const unsigned uEnough = uSucceeded + 50;
        for (uint32_t uIndex = 0; uIndex < 16; ++uIndex) // The service changes its table too, on its own thread.
        {
            const CMixKey key = Key(uIndex);
            pService->m_list.InternalInsertRow(TestList, &key, true, false, false, false, nullptr);
            pService->m_name.Set(pService->m_name.Get(), true);
            pService->m_list.InternalDeleteRow(TestList, &key, true, false, false, nullptr);
        }
        while (uSucceeded < uEnough)
        {
            std::this_thread::yield();
        }
    }
    bStop = true;
    for (std::thread& rThread : vecThreads)
    {
        rThread.join();
    }
    EXPECT_EQ(Manager().UnregisterGenericObserver(&observer), resS_OK);
    EXPECT_EQ(observer.m_anRows, (decltype(observer.m_anRows){}));
    EXPECT_GT(observer.m_uScalars, 0u);
    EXPECT_GT(observer.m_uCells, 0u);
}

TEST_F(CMixManagerThreadsTest, AChangeReturnsWhenAllObserversKnow)
{
    const auto pService = std::make_unique<CService>();
    CCountingObserver observer;
    ASSERT_EQ(Manager().RegisterGenericObserver(&observer), resS_OK);
    for (uint32_t uIndex = 1; uIndex <= 100; ++uIndex)
    {
        const CMixKey key = Key(uIndex);
        ASSERT_EQ(Manager().InsertRow(TestBase, &key, true, true, true, true, false, nullptr), resS_OK);
        ASSERT_EQ(observer.m_anRows[TestMore], static_cast<int>(uIndex));
    }
    EXPECT_EQ(Manager().DeleteAllRows(TestBase, true, true, true, false, nullptr), resS_OK);
    EXPECT_EQ(observer.m_anRows[TestMore], 0);
    EXPECT_EQ(Manager().UnregisterGenericObserver(&observer), resS_OK);
}

} // namespace
