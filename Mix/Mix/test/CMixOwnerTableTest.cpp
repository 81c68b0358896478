/*
 * Checks tables that own their rows: order, the talk with the service, limits, stored rows,
 * dependent rows and cost. The fixture binds m_list before each test, and the helpers Insert,
 * Delete, Set, Get and Walk then work on it by number, with Walk giving the keys in table order.
 * The service logs what it is asked and told, and m_answer can refuse a step or even change the
 * table in the middle of a question. Tests that need another start unbind m_list first, since a
 * table has one owner.
 */
#include "CAllocationCount.h"
#include "CTestService.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

constexpr SUnalignedUInt16 uLIST_INDEX = TestList + 1;
constexpr SUnalignedUInt16 uLIST_TEXT = TestList + 2;

class CMixOwnerTableTest : public CMixServiceTest
{
protected:
    void SetUp() override
    {
        CMixServiceTest::SetUp();
        ASSERT_EQ(m_list.Initialize(&m_service), resS_OK);
    }
    void TearDown() override
    {
        // The list has to let go while the manager and the service of the base fixture are still
        // up. Some tests have unbound it already, so a second Uninitialize must do no harm.
        m_list.Uninitialize();
        CMixServiceTest::TearDown();
    }
    void Fill(std::initializer_list<uint32_t> indexes)
    {
        for (uint32_t uIndex : indexes)
        {
            // ASSERT in a helper leaves only Fill; the calling test goes on.
            ASSERT_EQ(Insert(TestList, Key(uIndex)), resS_OK);
        }
        // Drops the entries of the insertions, so that a test starts with an empty log.
        m_service.TakeLog();
    }

    CMixOwnerTable_Test_List m_list;
};

TEST_F(CMixOwnerTableTest, KeepsItsRowsInOrder)
{
    // The 10 tells order by number from order by text, which would put it right after 1.
    Fill({3, 1, 2, 10});
    EXPECT_EQ(Walk(TestList), "1 2 3 10");

    CMixKey key;
    bool bEnd = false;
    EXPECT_EQ(Manager().GetLastRow(TestList, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_EQ(key, Key(10));
    EXPECT_EQ(Manager().GetPreviousRow(TestList, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_EQ(key, Key(3));
    key = Key(1);
    // Stepping back from the first row succeeds and sets bEnd: the end is not an error.
    EXPECT_EQ(Manager().GetPreviousRow(TestList, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_TRUE(bEnd);
    // The walk goes on only from a row that exists. Key 4 does not lead on to 10, and an empty key
    // does not mean the start.
    key = Key(4);
    EXPECT_EQ(Manager().GetNextRow(TestList, &key, &bEnd, false, nullptr, false), resFE_MIX_ROW_NOT_FOUND);
    key.EraseAll();
    EXPECT_EQ(Manager().GetNextRow(TestList, &key, &bEnd, false, nullptr, false), resFE_MIX_ROW_NOT_FOUND);
    unsigned uSize = 0;
    EXPECT_EQ(Manager().GetTableSize(TestList, &uSize, false, nullptr), resS_OK);
    EXPECT_EQ(uSize, 4u);
}

TEST_F(CMixOwnerTableTest, SortsByAllPartsOfTheKey)
{
    CMixOwnerTable_Test_Hosts hosts;
    CMixOwnerTable_Test_Tones tones;
    ASSERT_EQ(hosts.Initialize(&m_service) | tones.Initialize(&m_service), resS_OK);
    // Names are compared character by character and the port decides between equal names. Order by
    // length would have put "b" before "ab".
    for (const auto& [pszName, uPort] : {std::pair("b", 1), std::pair("ab", 2), std::pair("a", 9), std::pair("ab", 1)})
    {
        EXPECT_EQ(Insert(TestHosts, MakeKey({MakeText(pszName), MakeInt32(uPort)})), resS_OK);
    }
    EXPECT_EQ(Walk(TestHosts), "a.9 ab.1 ab.2 b.1");

    // A key part can be given as a label in any case or as its number. "DIAL" below finds the row
    // that was inserted as 1.
    EXPECT_EQ(Insert(TestTones, MakeKey({MakeText("ringing")})), resS_OK);
    EXPECT_EQ(Insert(TestTones, MakeKey({MakeInt32(1)})), resS_OK);
    EXPECT_EQ(Walk(TestTones), "Dial Ringing");
    EXPECT_EQ(Get(MakeKey({MakeText("DIAL")}), TestTones + 2), "-3");
}

TEST_F(CMixOwnerTableTest, AsksAndTellsOfRows)
{
    EXPECT_EQ(Insert(TestList, Key(1)), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"insert List 1", "told inserted List 1", "inserted List 1"}));
    // The duplicate is found before the service is asked, so the log stays empty.
    EXPECT_EQ(Insert(TestList, Key(1)), resFE_MIX_DUPLICATE_ROW);
    EXPECT_EQ(m_service.TakeLog(), CLog());

    EXPECT_EQ(Set(Key(1), uLIST_TEXT, MakeText("x")), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check ListText 1:>x", "told ListText 1", "apply ListText 1:x"}));

    // The service now refuses everything. Insert and Delete pass its error on as it is, while the
    // write to a cell gives resFE_MIX_WRITE_FORBIDDEN.
    m_service.m_answer = [](const std::string&) { return resFE_FAIL; };
    EXPECT_EQ(Insert(TestList, Key(2)), resFE_FAIL);
    EXPECT_EQ(Delete(TestList, Key(1)), resFE_FAIL);
    EXPECT_EQ(Set(Key(1), uLIST_TEXT, MakeText("y")), resFE_MIX_WRITE_FORBIDDEN);
    EXPECT_EQ(Get(Key(1), uLIST_TEXT), "x");
    EXPECT_EQ(Walk(TestList), "1");
    m_service.m_answer = nullptr;
    m_service.TakeLog();

    const CMixKey keys[] = {Key(1), Key(2)};
    EXPECT_EQ(Manager().DeleteRow(TestList, &keys[0], true, true, true, true, nullptr), resS_OK); // Only questions.
    EXPECT_EQ(Manager().InsertRow(TestList, &keys[1], true, true, true, true, true, nullptr), resS_OK);
    EXPECT_EQ(Walk(TestList), "1");
    m_service.TakeLog();
    EXPECT_EQ(Delete(TestList, Key(1)), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"delete List 1", "told deleted List 1", "deleted List 1"}));
    EXPECT_EQ(Delete(TestList, Key(1)), resFE_MIX_ROW_NOT_FOUND);
}

TEST_F(CMixOwnerTableTest, DeletesAllRowsOrNone)
{
    Fill({1, 2, 3});
    // The refusal comes at the last of the three rows. Rows 1 and 2 survive only because the table
    // asks about each row before it deletes the first.
    m_service.m_answer = [](const std::string& rstrQuestion) {
        return rstrQuestion == "delete List 3" ? resFE_FAIL : resS_OK;
    };
    EXPECT_EQ(Manager().DeleteAllRows(TestList, true, true, true, false, nullptr), resFE_FAIL);
    EXPECT_EQ(Walk(TestList), "1 2 3");
    m_service.m_answer = nullptr;
    m_service.TakeLog();
    EXPECT_EQ(Manager().DeleteAllRows(TestList, true, true, true, false, nullptr), resS_OK);
    // The questions run from the first row to the last, the deletions from the last to the first.
    EXPECT_EQ(m_service.TakeLog(),
              (CLog{"delete all List", "delete List 1", "delete List 2", "delete List 3", "told deleted List 3",
                    "deleted List 3", "told deleted List 2", "deleted List 2", "told deleted List 1", "deleted List 1",
                    "deleted all List"}));
}

// A cell "Delete" is a way to delete its row: the check does it.
TEST_F(CMixOwnerTableTest, OutlivesRowsThatItsServiceDeletesWhileItIsAsked)
{
    Fill({1, 2});
    // The row goes away during the check of its own cell, so a pointer to it from before the
    // question would dangle. The write still counts as a success, but there is no notice or apply
    // for it.
    m_service.m_answer = [&](const std::string& rstrQuestion) {
        // The temporary array gives the key an address and lives until the whole call is done.
        return rstrQuestion.starts_with("check")
                   ? m_list.InternalDeleteRow(TestList, std::array{Key(1)}.data(), true, false, false, nullptr)
                   : resS_OK;
    };
    EXPECT_EQ(Set(Key(1), uLIST_TEXT, MakeText("x")), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check ListText 1:>x", "told deleted List 1"}));
    EXPECT_EQ(Walk(TestList), "2");

    // Two more changes during a question: the row to be deleted is already gone, and row 1 arrives
    // while row 5 is asked about. The table was empty before that question, so a place worked out
    // then would put 5 ahead of 1.
    m_service.m_answer = [&](const std::string& rstrQuestion) {
        return rstrQuestion.starts_with("delete")
                   ? m_list.InternalDeleteRow(TestList, std::array{Key(2)}.data(), true, false, false, nullptr)
                   : m_list.InternalInsertRow(TestList, std::array{Key(1)}.data(), true, false, false, false, nullptr);
    };
    EXPECT_EQ(Delete(TestList, Key(2)), resS_OK);
    EXPECT_EQ(Insert(TestList, Key(5)), resS_OK);
    EXPECT_EQ(Walk(TestList), "1 5");
}

TEST_F(CMixOwnerTableTest, RefusesWhatItsDescriptionForbids)
{
    CMixOwnerTable_Test_Hosts hosts;
    CMixOwnerTable_Test_Never never;
    ASSERT_EQ(hosts.Initialize(&m_service) | never.Initialize(&m_service), resS_OK);
    const auto host = [](int32_t nPort) { return MakeKey({MakeText("a"), MakeInt32(nPort)}); };
    // Ports 1 to 5 fill the table, which takes five rows.
    for (int32_t nPort = 1; nPort <= 5; ++nPort)
    {
        ASSERT_EQ(Insert(TestHosts, host(nPort)), resS_OK);
    }
    m_service.TakeLog();
    // The order of the checks shows here. A duplicate, a port of 0 and a key with a part missing
    // are reported even though the table is full. The text with "\x7F" gets no further than the
    // full table; its own error appears below, once a row is free.
    EXPECT_EQ(Insert(TestHosts, host(6)), resFE_MIX_TABLE_FULL);
    EXPECT_EQ(Insert(TestHosts, host(5)), resFE_MIX_DUPLICATE_ROW);
    EXPECT_EQ(Insert(TestHosts, host(0)), resFE_MIX_ROW_NOT_FOUND);
    EXPECT_EQ(Insert(TestHosts, MakeKey({MakeText("a")})), resFE_MIX_ROW_NOT_FOUND);
    EXPECT_EQ(Insert(TestHosts, MakeKey({MakeText("a\x7F"), MakeInt32(1)})), resFE_MIX_TABLE_FULL);
    EXPECT_EQ(Insert(TestNever, Key(1)), resFE_MIX_ROW_INSERTION_REFUSED);
    EXPECT_EQ(Delete(TestNever, Key(1)), resFE_MIX_ROW_DELETION_REFUSED);
    EXPECT_EQ(Manager().DeleteAllRows(TestNever, true, true, true, false, nullptr), resFE_MIX_DELETE_ALL_REFUSED);
    // Rows of this table come only with those of another, so it cannot be inserted into directly.
    EXPECT_EQ(Insert(TestMore, Key(1)), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Insert(TestBase, Key(1)), resFE_MIX_NO_OWNER);
    EXPECT_EQ(Insert(TestMode, Key(1)), resFE_MIX_INVALID_OBJECT);
    CMixOwnerScalar_Test_Mode mode;
    ASSERT_EQ(mode.Initialize(&m_service), resS_OK);
    CMixValue value;
    const CMixKey empty;
    // A scalar in place of the table, with an empty key, ends as a missing row, although the
    // scalar has an owner.
    EXPECT_EQ(Manager().GetColumnar(TestMode, &empty, uLIST_TEXT, &value, true, true, false, nullptr, false),
              resFE_MIX_ROW_NOT_FOUND);
    m_service.TakeLog();
    // Nothing happened since the last call, so this shows that taking the log empties it.
    EXPECT_EQ(m_service.TakeLog(), CLog());

    // The rows are sorted by their keys: a key does not change.
    const CMixValue port = MakeUInt32(9);
    const CMixKey key = host(3);
    EXPECT_EQ(Manager().SetColumnar(0, &key, TestHosts + 2, &port, false, false, true, false, nullptr),
              resFE_MIX_WRITE_FORBIDDEN);
    EXPECT_EQ(Walk(TestHosts), "a.1 a.2 a.3 a.4 a.5");

    // A text that its key column cannot hold.
    ASSERT_EQ(Delete(TestHosts, key), resS_OK);
    // Four rows are left, so the same key now gets as far as the check of its text. The failed
    // insertion leaves no row behind, as the count shows.
    EXPECT_EQ(Insert(TestHosts, MakeKey({MakeText("a\x7F"), MakeInt32(1)})), resFE_MIX_VALUE_OUT_OF_RANGE);
    EXPECT_EQ(hosts.GetRowCount(), 4u);
}

TEST_F(CMixOwnerTableTest, MakesMissingRowsWhereTheDescriptionSaysSo)
{
    CMixOwnerTable_Test_OnRead onRead;
    CMixOwnerTable_Test_OnWrite onWrite;
    ASSERT_EQ(onRead.Initialize(&m_service) | onWrite.Initialize(&m_service), resS_OK);
    // Reading makes the row here, but writing to a missing one fails. The other table has it the
    // other way round.
    EXPECT_EQ(Get(Key(1), TestOnRead + 2), "made");
    EXPECT_EQ(Set(Key(2), TestOnRead + 2, MakeText("x")), resFE_MIX_ROW_NOT_FOUND);
    EXPECT_EQ(Walk(TestOnRead), "1");

    EXPECT_EQ(Get(Key(1), TestOnWrite + 2), std::to_string(resFE_MIX_ROW_NOT_FOUND));
    EXPECT_EQ(Set(Key(1), TestOnWrite + 2, MakeUInt32(5)), resS_OK);
    // The insertion is allowed but the value is refused. The row made for that value must not
    // stay, so the walk still shows only 1.
    m_service.m_answer = [](const std::string& rstrQuestion) {
        return rstrQuestion.starts_with("check") ? resFE_FAIL : resS_OK;
    };
    EXPECT_EQ(Set(Key(2), TestOnWrite + 2, MakeUInt32(5)), resFE_MIX_WRITE_FORBIDDEN);
    EXPECT_EQ(Walk(TestOnWrite), "1");
    m_service.m_answer = nullptr;
    const CMixKey key = Key(3);
    const CMixValue value = MakeUInt32(5);
    // Asking only whether the write would work succeeds for a missing row and does not leave one
    // behind.
    EXPECT_EQ(Manager().SetColumnar(0, &key, TestOnWrite + 2, &value, true, true, true, true, nullptr), resS_OK);
    EXPECT_EQ(Walk(TestOnWrite), "1");
}

TEST_F(CMixOwnerTableTest, StartsWithTheStoredRows)
{
    // The fixture has bound the list already, and stored rows are picked up only at a start.
    m_list.Uninitialize();
    // Called before each start, because a start empties the store.
    const auto store = [&] {
        for (uint32_t uIndex : {2, 3, 4})
        {
            const CMixKey key = Key(uIndex);
            const CMixValue text = MakeText("stored " + std::to_string(uIndex));
            ASSERT_EQ(Manager().SetValueStoreColumnar(TestList, &key, uLIST_TEXT, &text), resS_OK);
        }
    };
    store();
    // Given rows decide which rows there are, and the store only fills in values. Row 1 has
    // nothing stored and gets the default, row 2 gets its stored text, and rows 3 and 4 are
    // dropped. The store is empty afterwards, even of what was not used.
    const CVector<CMixKey> vecInitial = {Key(1), Key(2)};
    ASSERT_EQ(m_list.Initialize(&m_service, &vecInitial), resS_OK);
    EXPECT_EQ(Walk(TestList), "1 2");
    EXPECT_EQ(Get(Key(1), uLIST_TEXT), "");
    EXPECT_EQ(Get(Key(2), uLIST_TEXT), "stored 2");
    unsigned uStored = 0;
    EXPECT_EQ(Manager().GetValueStoreTableSize(TestList, &uStored), resS_OK);
    EXPECT_EQ(uStored, 0u);

    m_list.Uninitialize();
    EXPECT_EQ(Walk(TestList), std::to_string(resFE_MIX_NO_OWNER));
    store();
    // Without given rows the stored ones are inserted. The refusal of row 3 costs only that row,
    // and the start still succeeds.
    m_service.m_answer = [](const std::string& rstrQuestion) {
        return rstrQuestion == "insert List 3" ? resFE_FAIL : resS_OK;
    };
    ASSERT_EQ(m_list.Initialize(&m_service), resS_OK);
    EXPECT_EQ(Walk(TestList), "2 4");
    EXPECT_EQ(Get(Key(4), uLIST_TEXT), "stored 4");
}

// One key goes to many tables, and may come back to one that has started anew.
TEST_F(CMixOwnerTableTest, IsNotMisledByAKeyThatWasFoundElsewhere)
{
    CMixOwnerTable_Test_OnWrite other;
    ASSERT_EQ(other.Initialize(&m_service), resS_OK);
    Fill({1, 2, 3});
    EXPECT_EQ(Set(Key(3), TestOnWrite + 2, MakeUInt32(5)), resS_OK);
    // The same key object has to be used from here on; a new one would have no earlier search
    // behind it. Its row is third in the list, first in the other table, missing after the new
    // start, and first again once 3 and 4 are in.
    const CMixKey key = Key(3);
    EXPECT_EQ(m_list.GetRow(&key)->m_Index.Get(), 3u);
    EXPECT_EQ(other.GetRow(&key)->m_Index.Get(), 3u);
    m_list.Uninitialize();
    ASSERT_EQ(m_list.Initialize(&m_service), resS_OK);
    EXPECT_EQ(m_list.GetRow(&key), nullptr);
    Fill({4, 3});
    EXPECT_EQ(m_list.GetRow(&key)->m_Index.Get(), 3u);
}

TEST_F(CMixOwnerTableTest, RowsFollowThoseThatTheyDependOn)
{
    CMixOwnerTable_Test_Base base;
    CMixOwnerTable_Test_More more;
    CMixOwnerTable_Test_Member member;
    // Rows of More and Member belong to a row of Base through the first part of their key.
    ASSERT_EQ(base.Initialize(&m_service) | more.Initialize(&m_service) | member.Initialize(&m_service), resS_OK);
    // The row of More is made along with that of Base, and is complete before anyone is told of
    // the Base row.
    EXPECT_EQ(Insert(TestBase, Key(1)), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"insert Base 1", "insert More 1", "told inserted More 1", "inserted More 1",
                                         "told inserted Base 1", "inserted Base 1"}));
    EXPECT_EQ(Insert(TestBase, Key(2)), resS_OK);
    const auto key = [](uint32_t uBase, const char* pszName) {
        return MakeKey({MakeUInt32(uBase), MakeText(pszName)});
    };
    EXPECT_EQ(Insert(TestMember, key(1, "a")), resS_OK);
    EXPECT_EQ(Insert(TestMember, key(1, "b")), resS_OK);
    EXPECT_EQ(Insert(TestMember, key(2, "a")), resS_OK);
    // A Member row is not made by itself and needs its Base row first; there is no Base 3.
    EXPECT_EQ(Insert(TestMember, key(3, "a")), resFE_MIX_ROW_NOT_FOUND);
    m_service.TakeLog();

    // The dependent rows go first, each with its own question and notices, and Base 1 goes last.
    // Rows under Base 2 stay.
    EXPECT_EQ(Delete(TestBase, Key(1)), resS_OK);
    EXPECT_EQ(m_service.TakeLog(),
              (CLog{"delete Base 1", "delete More 1", "told deleted More 1", "deleted More 1", "delete Member 1.a",
                    "told deleted Member 1.a", "deleted Member 1.a", "delete Member 1.b", "told deleted Member 1.b",
                    "deleted Member 1.b", "told deleted Base 1", "deleted Base 1"}));
    EXPECT_EQ(Walk(TestMember), "2.a");
    EXPECT_EQ(Walk(TestMore), "2");
}

// A row that counts how often it is asked for its key, which has one part.
class CCountingRow : public CMixOwnerRow_Test_List
{
public:
    using CMixOwnerRow_Test_List::CMixOwnerRow_Test_List;
    CMixOwnerColumnarBase* GetColumnar(SUnalignedUInt16 uColumnar) override
    {
        ++ms_uAsked;
        return CMixOwnerRow_Test_List::GetColumnar(uColumnar);
    }

    // Shared by the rows, since a search asks many of them; the test sets it to 0 before each
    // search.
    static inline unsigned ms_uAsked = 0;
};

class CCountingTable : public CMixNumberedTable<CMixOwnerRow_Test_List, TestList>
{
    JxResult CreateRow(std::unique_ptr<CMixOwnerRowBase>* ppRow, const CMixKey* pKey) override
    {
        // The row is handed to *ppRow before Initialize, so it is freed even if that fails.
        auto* const pRow = new CCountingRow(this);
        ppRow->reset(pRow);
        return pRow->Initialize(pKey);
    }
};

TEST_F(CMixOwnerTableTest, CostsLittle)
{
    m_list.Uninitialize();
    CCountingTable table;
    ASSERT_EQ(table.Initialize(&m_service), resS_OK);
    // The 500 keys are the even numbers from 2 to 1000. The searches below also try the odd ones,
    // which fall before, between and after the rows.
    for (uint32_t uIndex = 1; uIndex <= 500; ++uIndex)
    {
        const CMixKey key = Key(2 * uIndex);
        ASSERT_EQ(table.InternalInsertRow(TestList, &key, false, false, false, false, nullptr), resS_OK);
    }
    for (uint32_t uIndex = 1; uIndex <= 1001; ++uIndex)
    {
        const CMixKey key = Key(uIndex);
        CCountingRow::ms_uAsked = 0;
        const CAllocationCount count;
        ASSERT_EQ(table.GetRow(&key) != nullptr, uIndex % 2 == 0);
        // Halving needs at most nine steps here, since 2^9 = 512 is more than 500. A walk through
        // the rows would soon go over the limit.
        ASSERT_LE(CCountingRow::ms_uAsked, 9u);
        ASSERT_EQ(count.Get(), 0u);
    }

    CMixOwnerTable_Test_Hosts hosts;
    ASSERT_EQ(hosts.Initialize(&m_service), resS_OK);
    // The key is made before counting starts, so only the making of the row is measured. The row
    // is on the stack and is not inserted.
    const CMixKey host = MakeKey({MakeText(""), MakeUInt32(1)});
    const CAllocationCount count;
    CMixOwnerRow_Test_Hosts row(&hosts);
    EXPECT_EQ(row.Initialize(&host), resS_OK);
    EXPECT_EQ(count.Get(), 0u); // Beside the row itself.
}

} // namespace
