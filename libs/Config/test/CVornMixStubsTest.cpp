/*
 * Runs scalar, table and status table stubs against one supplier that answers their callbacks and
 * also observes the row events they cause. Calls rows live in the stub, while sessions rows are
 * worked out by the supplier whenever a walk or lookup needs them. Hang ups and row events go into
 * one shared log, which a test empties as it reads, so an expected string covers just what
 * happened since the last reading. The fixture starts the service and registers the supplier
 * first; a test then initializes the stub it needs.
 */
#include "CDemoService.h"
#include "Config/Stubs/CVornMixScalarStub.h"
#include "Config/Stubs/CVornMixTableStub.h"

namespace JxTech
{

// A service whose status is computed when somebody asks. Its sessions are those with an odd number up to 5.
class CStatusSupplier final : public CVornProvisionSupplier,
                              public IVornMixScalarImplementer,
                              public IVornMixTableImplementer,
                              public IVornMixStatusTableImplementer,
                              public IMixGenericObserver
{
public:
    // Hands over the log and leaves it empty in one step, so old events can't show up in the next
    // comparison.
    std::string TakeLog() { return std::exchange(m_strLog, {}); }

    JxResult GetScalarValue(SUnalignedUInt16, CMixValue& rValue) override
    {
        rValue.SetInt32(42); // Of another type than the object.
        return resS_OK;
    }
    JxResult SetScalarValue(SUnalignedUInt16, const CMixValue&, bool bRegistering, bool,
                            CVornConfigRequestInfo*) override
    {
        // A value is accepted only while bRegistering is set; a later write is refused.
        return bRegistering ? resS_OK : resFE_MIX_WRITE_FORBIDDEN;
    }
    JxResult GetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar,
                              CMixValue& rValue) override
    {
        // Row 3 gives "peer3". The hang up column gives "0", which a request on the calls table
        // shows as "noOp".
        rValue.SetText(uColumnar == DemoCallsHangup ? "0" : "peer" + std::to_string(rRow.GetUInt32()));
        return resS_OK;
    }
    JxResult SetColumnarValue(SUnalignedUInt16, const CMixValue& rRow, SUnalignedUInt16 uColumnar, const CMixValue&,
                              bool bRegistering, bool, CVornConfigRequestInfo* pReply) override
    {
        // A write to the hang up column after registration removes the row from inside the stub's
        // own callback. The note is made first, so the log reads "hang up 5" before "deleted 5".
        // Other writes succeed and change nothing.
        if (!bRegistering && uColumnar == DemoCallsHangup)
        {
            EXPECT_NE(pReply, nullptr);
            Note("hang up", rRow);
            m_calls.DeleteRow(rRow);
        }
        return resS_OK;
    }

    JxResult GetFirstRowKey(CMixKey& rKey, bool& rbEnd) override { return Answer(1, rKey, rbEnd); }
    JxResult GetLastRowKey(CMixKey& rKey, bool& rbEnd) override { return Answer(5, rKey, rbEnd); }
    // rKey is both the current row and the result, so its index is read before Answer overwrites
    // it. From 3 the walk goes to 5; from 5 it gets 7, which is past the end.
    JxResult GetNextRowKey(CMixKey& rKey, bool& rbEnd) override
    {
        return Answer(std::as_const(rKey)[0]->GetUInt32() + 2, rKey, rbEnd);
    }
    JxResult GetPreviousRowKey(CMixKey& rKey, bool& rbEnd) override
    {
        // The subtraction is unsigned: from row 1 it wraps round to 4294967295, which Answer sees
        // as above 5 and reports as the end.
        return Answer(std::as_const(rKey)[0]->GetUInt32() - 2, rKey, rbEnd);
    }
    JxResult GetRowExistence(const CMixKey& rKey, bool& rbExists) override
    {
        // Must accept the same rows as the walk does: 1, 3 and 5. Row 0 and row 4 fail as even,
        // row 7 as too large.
        rbExists = rKey[0]->GetUInt32() <= 5 && rKey[0]->GetUInt32() % 2 == 1;
        return resS_OK;
    }
    JxResult GetTableSize(unsigned& ruSize) override
    {
        // Rows 1, 3 and 5. Change this together with the bounds in Answer and GetRowExistence.
        ruSize = 3;
        return resS_OK;
    }

    void EvScalarModified(SUnalignedUInt16) override {}
    void EvColumnarModified(SUnalignedUInt16, const CMixKey* pKey, SUnalignedUInt16) override
    {
        Note("changed", *(*pKey)[0]);
    }
    void EvRowDeleted(SUnalignedUInt16, const CMixKey* pKey) override { Note("deleted", *(*pKey)[0]); }
    void EvRowInserted(SUnalignedUInt16, const CMixKey* pKey) override { Note("inserted", *(*pKey)[0]); }

    CVornMixScalarStub m_status;
    CVornMixTableStub m_calls;
    CVornMixStatusTableStub m_sessions;

private:
    // Running off either end is no error: the result is still resS_OK, rbEnd tells the caller, and
    // rKey keeps its old value.
    static JxResult Answer(uint32_t uRow, CMixKey& rKey, bool& rbEnd)
    {
        rbEnd = uRow < 1 || uRow > 5;
        if (!rbEnd)
        {
            CMixKey_Demo_Sessions key;
            key.Set_Index(uRow);
            rKey = key;
        }
        return resS_OK;
    }
    void Note(const char* pszWhat, const CMixValue& rRow)
    {
        // The separator follows every entry, so expected logs end with a comma and a space.
        m_strLog += std::string(pszWhat) + " " + std::to_string(rRow.GetUInt32()) + ", ";
    }

    std::string m_strLog;
};

class CVornMixStubsTest : public CDemoTest
{
protected:
    void SetUp() override
    {
        Start();
        m_pStatus = std::make_unique<CStatusSupplier>();
        m_runner.Run([&] { ASSERT_EQ(m_pStatus->Initialize(m_pService), resS_OK); });
        ASSERT_EQ(CMixManager::Instance()->RegisterGenericObserver(m_pStatus.get()), resS_OK);
    }
    void TearDown() override
    {
        // The manager was given a raw pointer to the supplier, so it is unregistered before the
        // supplier is destroyed. Destruction goes through m_runner, as Initialize did.
        CMixManager::Instance()->UnregisterGenericObserver(m_pStatus.get());
        m_runner.Run([&] { m_pStatus.reset(); });
    }

    static CMixValue Row(uint32_t uRow)
    {
        CMixValue value;
        value.SetUInt32(uRow);
        return value;
    }

    std::unique_ptr<CStatusSupplier> m_pStatus;
};

TEST_F(CVornMixStubsTest, ScalarIsAskedForEachTime)
{
    ASSERT_EQ(m_pStatus->m_status.Initialize(DemoStatus, m_pStatus.get(), m_pStatus.get()), resS_OK);
    EXPECT_EQ(Request({"Demo", "Status", {}, {}}), "42");
    m_pStatus->m_status.Uninitialize();
    EXPECT_EQ(Request({"Demo", "Status", {}, {}}), "CsbErrNotFound");
}

TEST_F(CVornMixStubsTest, TableKeepsSortedRows)
{
    CVornMixTableStub& rCalls = m_pStatus->m_calls;
    // Rows are given out of order. The insert events follow the given order, 7 then 3, while the
    // request below lists them sorted.
    ASSERT_EQ(rCalls.Initialize(DemoCalls, m_pStatus.get(), m_pStatus.get(), {Row(7), Row(3)}, {DemoCallsHangup}),
              resS_OK);
    EXPECT_EQ(rCalls.AddRow(Row(5)), resS_OK);
    // The refused calls leave no trace: the log below holds just the three successful inserts.
    EXPECT_EQ(rCalls.AddRow(Row(5)), resFE_MIX_DUPLICATE_ROW);
    EXPECT_EQ(rCalls.AddRow(Row(100)), resFE_MIX_ROW_NOT_FOUND);
    EXPECT_EQ(rCalls.DeleteRow(Row(4)), resFE_MIX_ENTRY_NOT_FOUND);
    EXPECT_EQ(m_pStatus->TakeLog(), "inserted 7, inserted 3, inserted 5, ");
    EXPECT_EQ(Request({"Demo", "Calls", {}, {}}), "[[Index Peer Hangup] [3 peer3 noOp] [5 peer5 noOp] [7 peer7 noOp]]");

    // The write arrives in SetColumnarValue, which deletes row 5 and leaves 3 and 7.
    EXPECT_EQ(Set({"Demo", "Calls", "Hangup", "Index=5"}, "Hangup"), "CsbOkWritten");
    EXPECT_EQ(m_pStatus->TakeLog(), "hang up 5, deleted 5, ");
    // Only the difference is reported: 3 is in both sets and stays silent, 7 goes and 9 comes.
    rCalls.SetAllRows({Row(9), Row(3)});
    EXPECT_EQ(m_pStatus->TakeLog(), "deleted 7, inserted 9, ");

    CMixKey key;
    bool bEnd = true;
    EXPECT_EQ(CMixManager::Instance()->GetLastRow(DemoCalls, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_EQ(std::as_const(key)[0]->GetUInt32(), 9u);
    // The key from one call is the starting point of the next: 9, then 3, then the end, which is
    // again resS_OK with bEnd set.
    EXPECT_EQ(CMixManager::Instance()->GetPreviousRow(DemoCalls, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_EQ(std::as_const(key)[0]->GetUInt32(), 3u);
    EXPECT_EQ(CMixManager::Instance()->GetPreviousRow(DemoCalls, &key, &bEnd, false, nullptr, false), resS_OK);
    EXPECT_TRUE(bEnd);
}

TEST_F(CVornMixStubsTest, StatusTableKeepsNothing)
{
    ASSERT_EQ(m_pStatus->m_sessions.Initialize(DemoSessions, m_pStatus.get(), m_pStatus.get(), m_pStatus.get()),
              resS_OK);
    EXPECT_EQ(Request({"Demo", "Sessions", {}, {}}), "[[Index Peer] [1 peer1] [3 peer3] [5 peer5]]");
    EXPECT_EQ(Request({"Demo", "Sessions", "Peer", "Index=3"}), "peer3");
    // Row 4 lies between existing rows, but GetRowExistence turns it down as even.
    EXPECT_EQ(Request({"Demo", "Sessions", "Peer", "Index=4"}), "CsbErrNotFound");
    // The supplier's SetColumnarValue would return resS_OK for this column, so the refusal doesn't
    // come from there.
    EXPECT_EQ(Set({"Demo", "Sessions", "Peer", "Index=3"}, "x"), "CsbErrWriteForbidden");
}

} // namespace JxTech
