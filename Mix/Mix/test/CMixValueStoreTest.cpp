/*
 * Checks the store in which values wait for their owners. Most tests go through the manager, which
 * finds the object's description first and then converts, adjusts or refuses the value. One test
 * uses CMixValueStore directly, where numbers need no description and reading can take a value
 * out. The last test is about something else, the list of arguments that a command accepts.
 */
#include "CTestModel.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

// What a service's file holds while the service does not run.
class CMixValueStoreTest : public CMixTest
{
protected:
    CMixKey Key(uint32_t uIndex) { return MakeKey({MakeUInt32(uIndex)}); }

    // Walks the stored rows by handing each key back to get the next one. The end is told by bEnd
    // together with success.
    std::vector<uint32_t> GetRows(SUnalignedUInt16 uTable)
    {
        std::vector<uint32_t> vecRows;
        CMixKey key;
        bool bEnd = false;
        EXPECT_EQ(Manager().GetValueStoreFirstRow(uTable, &key, &bEnd), resS_OK);
        while (!bEnd)
        {
            vecRows.push_back(std::as_const(key)[0]->GetUInt32());
            EXPECT_EQ(Manager().GetValueStoreNextRow(uTable, &key, &bEnd), resS_OK);
        }
        return vecRows;
    }
};

TEST_F(CMixValueStoreTest, KeepsScalarsInTheirOwnTypeAndRange)
{
    CMixValue value = MakeText("auto");
    // A failed read leaves the value alone, so "auto" is still there to be stored by the next
    // call.
    EXPECT_EQ(Manager().GetValueStoreScalar(TestMode, &value), resFE_MIX_NO_STORED_VALUE);
    EXPECT_EQ(Manager().SetValueStoreScalar(TestMode, &value), resS_OK);
    value = MakeText("none");
    EXPECT_EQ(Manager().SetValueStoreScalar(TestMode, &value), resFE_MIX_VALUE_OUT_OF_RANGE);
    // The refused "none" did not touch the stored value. It comes back as the number 300, not as
    // the text that was written.
    EXPECT_EQ(Manager().GetValueStoreScalar(TestMode, &value), resS_OK);
    EXPECT_EQ(value.GetInt32(), 300);

    value = MakeText("too long for it");
    EXPECT_EQ(Manager().SetValueStoreScalar(TestName, &value), resFE_MIX_LENGTH_OUT_OF_RANGE);
    EXPECT_EQ(Manager().GetValueStoreScalar(TestName, &value), resFE_MIX_NO_STORED_VALUE);

    // Both objects store 25 as 20: the adjustment is made for the store too.
    for (const auto& [uObject, nStored] : {std::pair(TestAdjusted, 20), std::pair(TestReadAdjusted, 20)})
    {
        value = MakeInt32(25);
        EXPECT_EQ(Manager().SetValueStoreScalar(uObject, &value), resS_OK);
        EXPECT_EQ(Manager().GetValueStoreScalar(uObject, &value), resS_OK);
        EXPECT_EQ(value.GetInt32(), nStored);
    }
    EXPECT_EQ(Manager().SetValueStoreScalar(TestHosts, &value), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(Manager().SetValueStoreScalar(999, &value), resFE_MIX_INVALID_OBJECT);
}

TEST_F(CMixValueStoreTest, KeepsRowsInTheOrderInWhichTheyCame)
{
    static constexpr SUnalignedUInt16 uTEXT = TestList + 2;

    EXPECT_EQ(GetRows(TestList), std::vector<uint32_t>());
    CMixKey key = Key(7);
    // With no rows stored for the table, the answer is a missing row. The same question about key
    // 7 gives resFE_MIX_NO_STORED_VALUE below, when the table has other rows.
    EXPECT_EQ(Manager().GetValueStoreRowExistence(TestList, &key), resFE_MIX_ROW_NOT_FOUND);

    // The second 5 succeeds but adds no row and does not move the first one.
    for (uint32_t uIndex : {5, 3, 5})
    {
        key = Key(uIndex);
        EXPECT_EQ(Manager().InsertValueStoreRow(TestList, &key), resS_OK);
    }
    CMixValue value = MakeText("written");
    key = Key(9); // A row that a value makes comes first.
    EXPECT_EQ(Manager().SetValueStoreColumnar(0, &key, uTEXT, &value), resS_OK);
    // The text "3" is converted to the type of the key column and finds the row that is there, so
    // the size stays at three.
    key = MakeKey({MakeText("3")});
    EXPECT_EQ(Manager().SetValueStoreColumnar(TestList, &key, uTEXT, &value), resS_OK);
    EXPECT_EQ(GetRows(TestList), (std::vector<uint32_t>{9, 5, 3}));
    unsigned uSize = 0;
    EXPECT_EQ(Manager().GetValueStoreTableSize(TestList, &uSize), resS_OK);
    EXPECT_EQ(uSize, 3u);

    // Emptied so that "written" can only come from the store.
    value.Flush();
    key = Key(3);
    EXPECT_EQ(Manager().GetValueStoreColumnar(0, &key, uTEXT, &value), resS_OK);
    EXPECT_EQ(value.GetText(), "written");
    key = Key(5);
    // Row 5 was inserted without a value, so the row is there but the cell is not.
    EXPECT_EQ(Manager().GetValueStoreColumnar(0, &key, uTEXT, &value), resFE_MIX_NO_STORED_VALUE);
    key = Key(7);
    EXPECT_EQ(Manager().GetValueStoreRowExistence(TestList, &key), resFE_MIX_NO_STORED_VALUE);
    bool bEnd = false;
    EXPECT_EQ(Manager().GetValueStoreNextRow(TestList, &key, &bEnd), resFE_MIX_ROW_NOT_FOUND);
    key = CMixKey();
    // A key without parts cannot make a row.
    EXPECT_EQ(Manager().SetValueStoreColumnar(0, &key, uTEXT, &value), resFE_MIX_ROW_NOT_FOUND);
}

TEST(CMixValueStore, HandsValuesOutOnceAndForgetsEmptyTables)
{
    CMixValueStore store;
    CMixValue value = MakeInt32(1);
    store.SetScalar(1, &value);
    value = MakeInt32(2);
    // The later value replaces the earlier one. Reading with true takes it out, so the second read
    // finds nothing.
    store.SetScalar(1, &value);
    EXPECT_TRUE(store.GetScalar(1, &value, true));
    EXPECT_EQ(value.GetInt32(), 2);
    EXPECT_FALSE(store.GetScalar(1, &value, true));

    const CMixKey first = MakeKey({MakeUInt32(1)});
    const CMixKey second = MakeKey({MakeUInt32(2)});
    store.SetColumnar(5, &first, 6, &value);
    store.SetColumnar(5, &second, 6, &value);
    // False because the value stored above has already made this row.
    EXPECT_FALSE(store.InsertRow(5, &first));
    // Taking the only value of a row removes the row, which leaves one. Taking the last one
    // removes the table as well, and GetRows gives nullptr.
    EXPECT_TRUE(store.GetColumnar(5, &second, 6, &value, true));
    ASSERT_NE(store.GetRows(5), nullptr);
    EXPECT_EQ(store.GetRows(5)->GetSize(), 1u);
    EXPECT_TRUE(store.GetColumnar(5, &first, 6, &value, true));
    EXPECT_EQ(store.GetRows(5), nullptr);
    // Removing a table that is already gone has to be harmless.
    store.RemoveTable(5);
}

TEST_F(CMixValueStoreTest, ListsTheArgumentsOfCommands)
{
    // Joins the arguments with a space after each, so the expected text ends in one. Whatever is
    // not TestAdd must fail and leave the list empty.
    const auto list = [this](SUnalignedUInt16 uCommand, bool bSymbols) {
        CMixValue arguments;
        EXPECT_EQ(Manager().GetCmdArgs(uCommand, bSymbols, arguments),
                  uCommand == TestAdd ? resS_OK : resFE_INVALID_ARGUMENT);
        std::string strAll;
        for (const CMixValue& rArgument : arguments.GetValueVector())
        {
            strAll += std::string(rArgument.GetText()) + ' ';
        }
        return strAll;
    };
    // An argument with named values is listed once for each of them, by label or by number:
    // Protocol=Http is Protocol=100.
    EXPECT_EQ(list(TestAdd, true), "Network Start Protocol=Http Protocol=Https Delay ");
    EXPECT_EQ(list(TestAdd, false), "Network Start Protocol=100 Protocol=200 Delay ");
    EXPECT_EQ(list(TestClear, true), "");
    EXPECT_EQ(list(TestMode, true), "");
}

} // namespace
