/*
 * Builds a table by hand whose rows are made and deleted by writes to one of their own columns,
 * the row status. The table creates a row object for a key, and the row hands out its columns by
 * number, so a write through the manager reaches the status column and from there decides about
 * the row. The test holds a plain pointer to the row, which is good only until the destroy status
 * is written.
 */
#include "Mix/Owners/CMixOwnerSpecializedTable.h"
#include "CTestModel.h"
#include "Mix/Owners/CMixOwnerValidator.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

constexpr SUnalignedUInt16 uTONE = TestTones + 1;
constexpr SUnalignedUInt16 uSTATUS = TestTones + 2;

class CStatusRow : public CMixOwnerSpecializedRowBase
{
public:
    explicit CStatusRow(CMixOwnerTableBase* pTable) : CMixOwnerSpecializedRowBase(pTable)
    {
        m_tone.Initialize(uTONE, this);
        m_status.Initialize(uSTATUS, this);
    }
    // A number that is not a column of this row gives nullptr.
    CMixOwnerColumnarBase* GetColumnar(SUnalignedUInt16 uColumnar) override
    {
        return uColumnar == uTONE ? &m_tone : uColumnar == uSTATUS ? &m_status : nullptr;
    }
    // The status column guards itself: the write of 1 is refused until the column already holds 1.
    void Guard() { SetGuard(&m_status, &m_status); }

    CMixOwnerInt32Columnar m_tone;
    CMixOwnerInt32Columnar m_status;
};

class CStatusTable : public CMixOwnerSpecializedTableBase
{
public:
    CStatusTable() : CMixOwnerSpecializedTableBase(uSTATUS) {}
    // Called here because in a base destructor virtual calls would no longer reach the overrides
    // of this class.
    ~CStatusTable() override { Uninitialize(); }
    using CMixOwnerTableBase::Initialize;

private:
    JxResult CreateRow(std::unique_ptr<CMixOwnerRowBase>* ppRow, const CMixKey* pKey) override
    {
        *ppRow = std::make_unique<CStatusRow>(this);
        // *ppRow owns the row by now, so it is not lost if Initialize fails.
        return (*ppRow)->Initialize(pKey);
    }
};

using CMixOwnerSpecializedTableTest = CMixTest;

TEST_F(CMixOwnerSpecializedTableTest, StatusMakesAndDeletesRows)
{
    ASSERT_EQ(Manager().Initialize(nullptr), resS_OK);
    CMixOwnerValidator validator;
    CStatusTable table;
    const CMixKey key = MakeKey({MakeInt32(2)});
    const CVector<CMixKey> vecRows{key};
    ASSERT_EQ(table.Initialize(TestTones, &validator, &vecRows), resS_OK);
    CStatusRow* const pRow = static_cast<CStatusRow*>(table.GetRow(&key));
    ASSERT_NE(pRow, nullptr);
    EXPECT_EQ(pRow->m_status.Get(), eROW_NONE); // And not the column's default.

    // The table is given as 0; the column number is enough to find it.
    const auto set = [&](int32_t nStatus) {
        const CMixValue value = MakeInt32(nStatus);
        return Manager().SetColumnar(0, &key, uSTATUS, &value, true, true, false, false, nullptr);
    };
    EXPECT_EQ(set(eROW_CREATE_AND_GO), resS_OK);
    EXPECT_EQ(set(eROW_CREATE_AND_GO), resFE_MIX_DUPLICATE_ROW);
    pRow->Guard();
    EXPECT_EQ(set(1), resFE_MIX_WRITE_FORBIDDEN);
    // Set on the column itself does not go through the guard.
    pRow->m_status.Set(1, false);
    EXPECT_EQ(set(2), resS_OK);
    EXPECT_EQ(set(eROW_DESTROY), resS_OK);
    EXPECT_EQ(table.GetRowCount(), 0u);
}

} // namespace
