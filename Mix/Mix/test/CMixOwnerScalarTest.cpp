/*
 * Drives scalar objects from two sides at once: owners hold the values, while the tests write and
 * read by object number through the manager. The service between them logs each question and
 * notice as text, and m_answer decides what it replies. An owner takes part once its Initialize
 * has succeeded and drops out when it is destroyed. TakeLog also empties the log, so a test that
 * compares logs has to take the entries of one step before it starts the next.
 */
#include "CAllocationCount.h"
#include "CTestService.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

using CMixOwnerScalarTest = CMixServiceTest;

TEST_F(CMixOwnerScalarTest, ChangesAfterTheCheckThenTellsThenApplies)
{
    CMixOwnerScalar_Test_Mode mode;
    ASSERT_EQ(mode.Initialize(&m_service), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"start Mode 200>200", "started Mode 200>200"}));

    // The label is matched without regard to case, so "auTO" becomes the number 300. The check
    // carries old and new value while the old one still stands; only after consent come the notice
    // and the apply.
    EXPECT_EQ(Set(TestMode, MakeText("auTO")), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Mode 200>300", "told Mode", "apply Mode 200>300"}));
    EXPECT_EQ(Get(TestMode), "300");
    EXPECT_EQ(Get(TestMode, true), "Auto");

    // The same number again is nothing to tell.
    EXPECT_EQ(Set(TestMode, MakeInt32(300)), resS_OK);
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Mode 300>300", "apply Mode 300>300"}));

    const CMixValue off = MakeInt32(100);
    // The log ends after the check, and the value stays 300: the questions in the loop below still
    // start from it.
    EXPECT_EQ(Manager().SetScalar(TestMode, &off, true, true, true, true, nullptr), resS_OK); // Only a question.
    EXPECT_EQ(m_service.TakeLog(), (CLog{"check Mode 300>100"}));

    // A specific error from the service reaches the caller unchanged, while the general resFE_FAIL
    // is turned into resFE_MIX_WRITE_FORBIDDEN. Neither round gets as far as a notice, so both
    // start from 300.
    for (const auto& [resService, res] :
         {std::pair(resFE_MIX_SYNTAX, resFE_MIX_SYNTAX), std::pair(resFE_FAIL, resFE_MIX_WRITE_FORBIDDEN)})
    {
        m_service.m_answer = [&](const std::string&) { return resService; };
        EXPECT_EQ(Set(TestMode, off), res);
        EXPECT_EQ(m_service.TakeLog(), (CLog{"check Mode 300>100"}));
    }
    EXPECT_EQ(mode.Get(), 300);
}

TEST_F(CMixOwnerScalarTest, RefusesWhatTheObjectCannotHold)
{
    CMixOwnerScalar_Test_Mode mode;
    CMixOwnerScalar_Test_Level level;
    CMixOwnerScalar_Test_Adjusted adjusted;
    CMixOwnerScalar_Test_Name name;
    CMixOwnerScalar_Test_Status status;
    CMixOwnerScalar_Test_Big big;
    ASSERT_EQ(mode.Initialize(&m_service) | level.Initialize(&m_service) | adjusted.Initialize(&m_service) |
                  name.Initialize(&m_service) | status.Initialize(&m_service) | big.Initialize(&m_service),
              resS_OK);

    // The cases run in order on the same owners, so each sees what the earlier ones left: Level
    // keeps 10 after "abc", then goes to 35 and 36. Adjusted accepts 1000 but holds 40. The text
    // of 65540 characters guards against a length cut to 16 bits, which would be 65540 - 65536 = 4
    // and seem to fit. Status refuses a good number as forbidden but "x" as out of range, so
    // conversion comes before the question of writing. Big takes 2^64 - 2, which needs an unsigned
    // 64-bit type.
    const struct
    {
        SUnalignedUInt16 uScalar;
        CMixValue value;
        JxResult res;
        // The value expected afterwards, as text. It is nullptr where no owner is bound in this
        // test, so there is nothing to read back.
        const char* pszAfter;
    } astCASES[] = {
        {TestMode, MakeText("Automatic"), resFE_MIX_VALUE_OUT_OF_RANGE, "200"},
        {TestMode, MakeInt32(250), resFE_MIX_VALUE_OUT_OF_RANGE, "200"},
        {TestLevel, MakeText("abc"), resFE_MIX_VALUE_OUT_OF_RANGE, "10"},
        {TestLevel, MakeText("35"), resS_OK, "35"},
        {TestLevel, MakeUInt32(36), resS_OK, "36"},
        {TestAdjusted, MakeInt32(1000), resS_OK, "40"},
        {TestName, MakeText("too long!"), resFE_MIX_LENGTH_OUT_OF_RANGE, "default"},
        {TestName, MakeText(std::string(65540, 'x')), resFE_MIX_LENGTH_OUT_OF_RANGE, "default"},
        {TestName, MakeText("a\x7F"), resFE_MIX_VALUE_OUT_OF_RANGE, "default"},
        {TestName, MakeText("a\x0E"), resFE_MIX_VALUE_OUT_OF_RANGE, "default"},
        {TestName, MakeText("\xE9"), resFE_MIX_VALUE_OUT_OF_RANGE, "default"},
        {TestName, MakeText("\a\t\n ~"), resS_OK, "\a\t\n ~"},
        {TestStatus, MakeUInt32(8), resFE_MIX_WRITE_FORBIDDEN, "7"},
        {TestStatus, MakeText("x"), resFE_MIX_VALUE_OUT_OF_RANGE, "7"},
        {TestBig, MakeText("18446744073709551614"), resS_OK, "18446744073709551614"},
        {TestHosts, MakeUInt32(1), resFE_MIX_INVALID_OBJECT, nullptr},
        {TestPlace, MakeText("1.3"), resFE_MIX_NO_OWNER, nullptr},
        {0, MakeUInt32(1), resFE_MIX_INVALID_OBJECT, nullptr},
        {65535, MakeUInt32(1), resFE_MIX_INVALID_OBJECT, nullptr},
    };
    for (const auto& rstCase : astCASES)
    {
        // The difference of addresses is the index of the case, shown on failure. It works only
        // because the loop takes references; a copy would not lie in the array.
        EXPECT_EQ(Set(rstCase.uScalar, rstCase.value), rstCase.res) << &rstCase - astCASES;
        if (rstCase.pszAfter != nullptr)
        {
            EXPECT_EQ(Get(rstCase.uScalar), rstCase.pszAfter) << &rstCase - astCASES;
        }
    }
}

TEST_F(CMixOwnerScalarTest, StartsWithTheStoredValueOrItsDefault)
{
    const CMixValue stored = MakeText("stored");
    // The value has to be in the store before Initialize, which looks for it there.
    ASSERT_EQ(Manager().SetValueStoreScalar(TestName, &stored), resS_OK);
    {
        CMixOwnerScalar_Test_Name name;
        ASSERT_EQ(name.Initialize(&m_service), resS_OK);
        EXPECT_EQ(m_service.TakeLog(), (CLog{"start Name stored>stored", "started Name stored>stored"}));
        EXPECT_FALSE(name.IsDefaultValue());
        // Going back to the default tells of the change but neither asks nor applies.
        EXPECT_EQ(name.SetToDefaultValue(true), resS_OK);
        EXPECT_TRUE(name.IsDefaultValue());
        EXPECT_EQ(m_service.TakeLog(), (CLog{"told Name"}));
    }
    // With its owner destroyed the object has no value, and Get gives the error number as text.
    // The store is empty too: starting used the stored value up, and the end of the owner did not
    // put it back.
    EXPECT_EQ(Get(TestName), std::to_string(resFE_MIX_NO_OWNER));
    CMixValue value;
    EXPECT_EQ(Manager().GetValueStoreScalar(TestName, &value), resFE_MIX_NO_STORED_VALUE);

    // A stored value that the service no longer takes.
    ASSERT_EQ(Manager().SetValueStoreScalar(TestName, &stored), resS_OK);
    // Only questions that end in the stored text are refused, so Initialize falls back to the
    // default and still succeeds.
    m_service.m_answer = [](const std::string& rstrQuestion) {
        return rstrQuestion.ends_with("stored") ? resFE_FAIL : resS_OK;
    };
    CMixOwnerScalar_Test_Name name;
    EXPECT_EQ(name.Initialize(&m_service), resS_OK);
    EXPECT_EQ(name.Get(), "default");

    // One that takes no value at all.
    m_service.m_answer = [](const std::string&) { return resFE_FAIL; };
    CMixOwnerScalar_Test_Level level;
    // Here the default is refused as well. Initialize then fails and leaves the object without an
    // owner.
    EXPECT_EQ(level.Initialize(&m_service), resFE_MIX_WRITE_FORBIDDEN);
    EXPECT_EQ(Get(TestLevel), std::to_string(resFE_MIX_NO_OWNER));
}

TEST_F(CMixOwnerScalarTest, HasOneOwner)
{
    CMixOwnerScalar_Test_Count first;
    ASSERT_EQ(first.Initialize(&m_service), resS_OK);
    {
        CMixOwnerScalar_Test_Count second;
        // A second owner of the same number is refused, and a bound owner cannot be bound again.
        // The end of the refused one must not unbind the first, which the Get after the block
        // shows.
        EXPECT_EQ(second.Initialize(&m_service), resFE_DUPLICATE);
        EXPECT_EQ(first.Initialize(&m_service), resFE_INVALID_STATE);
    }
    EXPECT_EQ(Get(TestCount), "1");

    CMixValue value;
    EXPECT_EQ(Manager().GetScalarProperty(TestCount, 0, &value, false, nullptr), resS_OK);
    EXPECT_EQ(value.GetUInt32(), eMIX_PERSISTENCE_VOLATILE);
    EXPECT_EQ(Manager().GetScalarProperty(TestCount, 1, &value, false, nullptr), resFE_MIX_INVALID_PROPERTY);
}

TEST_F(CMixOwnerScalarTest, KeepsOtherTypesToo)
{
    CMixOwnerScalar_Test_Place place;
    ASSERT_EQ(place.Initialize(&m_service), resS_OK);
    EXPECT_EQ(Get(TestPlace), "1.3.6");
    EXPECT_EQ(Set(TestPlace, MakeText("1.3.7.1")), resS_OK);
    EXPECT_EQ(Get(TestPlace), "1.3.7.1");

    // This joins an owner class to the number of an object that has another type. The 5 becomes
    // true on its way in and is read back as 1.
    CMixNumberedScalar<CMixOwnerBoolScalar, TestCount> flag;
    ASSERT_EQ(flag.Initialize(&m_service), resS_OK);
    EXPECT_EQ(Set(TestCount, MakeUInt32(5)), resS_OK);
    EXPECT_TRUE(flag.Get());
    EXPECT_EQ(Get(TestCount), "1");

    // The same object number refuses "\xE9" when its text owner is bound; this owner of plain
    // bytes takes "\xFF".
    CMixNumberedScalar<CMixOwnerOctetStringScalar, TestName> bytes;
    ASSERT_EQ(bytes.Initialize(&m_service), resS_OK);
    EXPECT_EQ(Set(TestName, MakeText("\x01\xFF")), resS_OK);
    EXPECT_EQ(bytes.Get().View(), "\x01\xFF");
}

TEST_F(CMixOwnerScalarTest, NumbersNeedNoHeap)
{
    // A service without a log is used here, since entries made by the logging one would count as
    // allocations.
    CMixOwnerValidator service;
    CMixOwnerScalar_Test_Level level;
    ASSERT_EQ(level.Initialize(&service), resS_OK);
    const CMixValue written = MakeInt32(33);
    CMixValue value;
    // Counting starts here, so the owner and both values have to be set up above.
    const CAllocationCount count;
    EXPECT_EQ(Manager().SetScalar(TestLevel, &written, true, true, false, false, nullptr), resS_OK);
    EXPECT_EQ(Manager().GetScalar(TestLevel, &value, true, true, false, nullptr, false), resS_OK);
    EXPECT_EQ(count.Get(), 0u);
    EXPECT_EQ(value, written);
}

} // namespace
