#include "Mix/CMixMibInformation.h"
#include "CAllocationCount.h"
#include "GeneratedDefs/MixMib.h"
#include "MixTestObjects/Test.h"
#include "MixTestObjects/TestMib.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

class CMixMibInformationTest : public testing::Test
{
protected:
    CMixObjectInformation Get(SUnalignedUInt16 uObject) const { return m_mib.GetObjectInformation(uObject); }

    CMixMibInformation m_mib{g_stTestMib};
};

CMixValue MakeInt32(int32_t nValue)
{
    CMixValue value;
    value.SetInt32(nValue);
    return value;
}
CMixValue MakeText(std::string_view text)
{
    CMixValue value;
    value.SetText(text);
    return value;
}

// An SNMP walk meets the gateway's objects by their OIDs, a file by their names.
TEST(CMixMibInformation, FindsEveryObjectOfTheGatewayByNameAndOidWithoutTheHeap)
{
    const CMixMibInformation mib(g_stMixMib);
    const CAllocationCount count;
    std::array<uint32_t, 64> aunOid;
    std::array<uint32_t, 64> aunLast{};
    unsigned uLeaves = 0;
    for (unsigned uObject = 1; uObject <= mib.GetLastObjectIndex(); ++uObject)
    {
        const CMixObjectInformation object = mib.GetObjectInformation(static_cast<SUnalignedUInt16>(uObject));
        if (object.GetObjectType() == eMIX_OT_NONE)
        {
            continue;
        }
        ASSERT_EQ(mib.GetObjectIndex(object.GetModuleIdentifier(), object.GetIdentifier(), true), uObject);

        const unsigned uArcs = object.GetOID(std::span(aunOid).first(aunOid.size() - 1));
        ASSERT_EQ(uArcs == 0, object.GetObjectType() == eMIX_OT_TABLE) << uObject;
        if (uArcs != 0)
        {
            std::fill(aunOid.begin() + uArcs, aunOid.end(), 0);
            ASSERT_LT(aunLast, aunOid) << uObject;
            aunLast = aunOid;
            unsigned uMatched = 0;
            ASSERT_EQ(mib.GetObjectIndex(std::span(aunOid).first(uArcs + 1), &uMatched), uObject);
            ASSERT_EQ(uMatched, uArcs);
            ++uLeaves;
        }
    }
    EXPECT_GT(uLeaves, 1700u);
    EXPECT_EQ(count.Get(), 0u);
}

TEST(CMixMibInformation, TellsAnObjectsNamesAndPlace)
{
    const CMixMibInformation mib(g_stMixMib);
    EXPECT_EQ(mib.GetObjectIndex("pcm", "RESTART", false), 50);
    EXPECT_EQ(mib.GetObjectIndex("pcm", "RESTART", true), 0);
    EXPECT_EQ(mib.GetObjectIndex("Pcm", "Restar", false), 0);
    EXPECT_EQ(mib.GetObjectIndex("Pcm", "Restarts", false), 0);
    EXPECT_EQ(mib.GetObjectInformation(50).GetFullIdentifier(), "PcmRestart");

    static constexpr uint32_t aunFIRST[] = {1, 3, 6, 1, 4, 1, 32473, 1000, 100, 200, 100, 200, 1, 200, 100, 0};
    const std::span oid(aunFIRST);
    unsigned uMatched = 9;
    EXPECT_EQ(mib.GetObjectIndex(oid, &uMatched), 1);
    EXPECT_EQ(uMatched, 15u);
    EXPECT_EQ(mib.GetObjectIndex(oid.first(14), &uMatched), 0);
    EXPECT_EQ(uMatched, 0u);
    EXPECT_EQ(mib.GetObjectIndex(oid.subspan(1), &uMatched), 0);
    EXPECT_EQ(mib.GetObjectIndex({}, &uMatched), 0);
    EXPECT_EQ(mib.GetFirstChildObjectIndex(oid.first(1)), 1);
    EXPECT_EQ(mib.GetFirstChildObjectIndex(oid.first(15)), 1);
    EXPECT_EQ(mib.GetFirstChildObjectIndex(oid), 0);
    EXPECT_EQ(mib.GetFirstTableIndex(oid.first(15)), 0);
}

TEST_F(CMixMibInformationTest, DescribesTablesAndCommands)
{
    const CMixObjectInformation hosts = Get(TestHosts);
    EXPECT_EQ(hosts.GetMaxRowCount(), 5u);
    EXPECT_TRUE(hosts.GetRowDeletionRule());
    EXPECT_EQ(std::vector<uint16_t>(hosts.GetIndexes().begin(), hosts.GetIndexes().end()),
              (std::vector<uint16_t>{13, 14}));
    EXPECT_EQ(hosts.GetColumnars().GetSize(), 5u);
    EXPECT_EQ(Get(14).GetTable(), TestHosts);
    EXPECT_EQ(Get(TestTones).GetMaxRowCount(), 65535u);
    EXPECT_EQ(Get(TestMore).GetAugmentsTable(), TestBase);
    EXPECT_EQ(Get(TestBase).GetAugmentedByTables()[0], TestMore);
    EXPECT_EQ(Get(TestBase).GetIndexedByTables()[0], TestMember);
    EXPECT_EQ(Get(TestOnWrite).GetRowInsertionRule(), eMIX_INSERTION_WRITE);

    const CMixObjectInformation add = Get(TestAdd);
    ASSERT_EQ(add.GetArgumentCount(), 4u);
    EXPECT_EQ(add.GetArgument(3).GetIdentifier(), "Delay");
    EXPECT_EQ(add.GetArgument(2).GetSymbols().size(), 2u);
    EXPECT_EQ(add.GetArgument(4).GetObjectType(), eMIX_OT_NONE);

    EXPECT_EQ(Get(TestCount).GetValueTypeSnmp(), 9u);
    EXPECT_EQ(Get(TestBig).GetValueTypeSnmp(), 8u);
    EXPECT_FALSE(Get(TestStatus).IsWritable());
}

// Numbers come from requests: whatever is asked of one that has no object must be safe.
TEST_F(CMixMibInformationTest, KnowsNothingOfObjectsThatDoNotExist)
{
    for (SUnalignedUInt16 uObject : {0, 51, 54, 65535})
    {
        const CMixObjectInformation none = Get(uObject);
        EXPECT_EQ(none.GetObjectType(), eMIX_OT_NONE);
        EXPECT_EQ(none.GetFullIdentifier(), "");
        EXPECT_TRUE(none.GetIndexes().IsEmpty());
        EXPECT_EQ(none.GetArgumentCount(), 0u);
        EXPECT_TRUE(none.GetSymbols().empty());
        std::array<uint32_t, 8> aunOid;
        EXPECT_EQ(none.GetOID(aunOid), 0u);
        CMixValue value;
        EXPECT_FALSE(none.GetDefaultValue(&value, true));
        EXPECT_NE(m_mib.SetDefaultValue(uObject, &value), resS_OK);
    }
}

TEST_F(CMixMibInformationTest, AdjustsToTheNearestRange)
{
    static constexpr struct
    {
        SUnalignedUInt16 uObject;
        int32_t nValue;
        int32_t nNearest;
    } astCASES[] = {
        {TestMode, 250, 200},
        {TestMode, 251, 300},
        {TestMode, 50, 100},
        {TestMode, 1000, 300},
        {TestLevel, 25, 20},
        {TestLevel, 26, 30},
        {TestLevel, 35, 35},
        {TestLevel, -2147483648, 10},
        {TestBounds, 5, 0},
        {TestBounds, 2147483647, 0},
        {TestBounds, -2000000000, -2147483648},
    };
    for (const auto& rstCase : astCASES)
    {
        CMixValue value = MakeInt32(rstCase.nValue);
        EXPECT_EQ(Get(rstCase.uObject).IsWithinRanges(&value), rstCase.nValue == rstCase.nNearest) << rstCase.nValue;
        EXPECT_TRUE(Get(rstCase.uObject).UpdateToNearestRange(&value, &value));
        EXPECT_EQ(value.GetInt32(), rstCase.nNearest) << rstCase.nValue;
    }
}

TEST_F(CMixMibInformationTest, AppliesTheRangesToWhatIsWrittenAndRead)
{
    CMixValue value = MakeInt32(25);
    EXPECT_EQ(Get(TestLevel).CheckWritten(value), resFE_MIX_VALUE_OUT_OF_RANGE);
    EXPECT_EQ(Get(TestAdjusted).CheckRead(value), resFE_MIX_VALUE_OUT_OF_RANGE);
    EXPECT_EQ(Get(TestReadAdjusted).CheckWritten(value), resS_OK);
    EXPECT_EQ(value.GetInt32(), 25);
    EXPECT_EQ(Get(TestReadAdjusted).CheckRead(value), resS_OK);
    EXPECT_EQ(value.GetInt32(), 20);
    value.SetInt32(25);
    EXPECT_EQ(Get(TestAdjusted).CheckWritten(value), resS_OK);
    EXPECT_EQ(value.GetInt32(), 20);

    // Lengths are no 16-bit numbers.
    value = MakeText(std::string(65540, 'x'));
    EXPECT_EQ(Get(TestName).CheckWritten(value), resFE_MIX_LENGTH_OUT_OF_RANGE);
    EXPECT_EQ(Get(TestHosts + 6).ConvertWritten(value), resFE_MIX_LENGTH_OUT_OF_RANGE);
}

TEST_F(CMixMibInformationTest, TurnsWhatIsWrittenIntoTheObjectsType)
{
    static constexpr struct
    {
        SUnalignedUInt16 uObject;
        const char* pszText;
        JxResult res;
        int32_t nValue;
    } astCASES[] = {
        {TestMode, "aUTO", resS_OK, 300},
        {TestMode, "200", resS_OK, 200},
        {TestMode, "Aut", resFE_MIX_VALUE_OUT_OF_RANGE, 0},
        {TestMode, "Automatic", resFE_MIX_VALUE_OUT_OF_RANGE, 0},
        {TestLevel, "12abc", resFE_MIX_VALUE_OUT_OF_RANGE, 0},
        {TestLevel, "-12", resS_OK, -12},
    };
    for (const auto& rstCase : astCASES)
    {
        CMixValue value = MakeText(rstCase.pszText);
        EXPECT_EQ(Get(rstCase.uObject).ConvertWritten(value), rstCase.res) << rstCase.pszText;
        if (JxSucceeded(rstCase.res))
        {
            EXPECT_EQ(value.GetInt32(), rstCase.nValue) << rstCase.pszText;
        }
        else
        {
            EXPECT_EQ(value.GetText(), rstCase.pszText);
        }
    }
}

TEST_F(CMixMibInformationTest, KnowsTheDefaultOrTheLeastValue)
{
    static constexpr struct
    {
        SUnalignedUInt16 uObject;
        const char* pszDefault; // Null: none is declared.
        const char* pszMinimum;
    } astCASES[] = {
        {TestMode, "200", "200"},
        {TestLevel, nullptr, "10"},
        {TestCount, nullptr, "1"},
        {TestBounds, nullptr, "0"},
        {TestBig, "18446744073709551615", "18446744073709551615"},
        {TestName, "default", "default"},
        {TestCode, nullptr, "            "},
        {TestPlace, "1.3.6", "1.3.6"},
    };
    for (const auto& rstCase : astCASES)
    {
        CMixValue value = MakeText("untouched");
        CString strText;
        EXPECT_EQ(Get(rstCase.uObject).GetDefaultValue(&value, false), rstCase.pszDefault != nullptr)
            << rstCase.uObject;
        value.ConvertToString(&strText);
        EXPECT_EQ(strText, rstCase.pszDefault != nullptr ? rstCase.pszDefault : "untouched");
        EXPECT_TRUE(Get(rstCase.uObject).GetDefaultValue(&value, true));
        value.ConvertToString(&strText);
        EXPECT_EQ(strText, rstCase.pszMinimum);
    }
}

TEST_F(CMixMibInformationTest, TakesOtherDefaultsWhileOthersReadThem)
{
    std::atomic<bool> bStop{false};
    std::thread reader([&] {
        while (!bStop)
        {
            CMixValue value;
            if (Get(TestName).GetDefaultValue(&value, false))
            {
                const std::string_view text = value.GetText();
                ASSERT_TRUE(text == "default" || text.find_first_not_of(text[0]) == text.npos) << text;
            }
        }
    });
    for (unsigned u = 0; u < 2000; ++u)
    {
        const CMixValue value = MakeText(std::string(1 + u % 300, static_cast<char>('a' + u % 26)));
        ASSERT_EQ(m_mib.SetDefaultValue(TestName, &value), resS_OK);
    }
    CMixValue value;
    EXPECT_TRUE(Get(TestName).GetDefaultValue(&value, false));
    EXPECT_EQ(value.GetText().size(), 200u);
    EXPECT_EQ(m_mib.SetDefaultValue(TestName, nullptr), resS_OK);
    EXPECT_FALSE(Get(TestName).GetDefaultValue(&value, false));
    bStop = true;
    reader.join();

    value.SetInt32(5);
    EXPECT_EQ(m_mib.SetDefaultValue(TestName, &value), resFE_INVALID_ARGUMENT);
}

TEST_F(CMixMibInformationTest, TakesOtherRanges)
{
    static constexpr std::pair<int32_t, int32_t> aLEVELS[] = {{-5, -3}, {7, 7}};
    EXPECT_EQ(m_mib.SetRanges<int32_t>(TestLevel, aLEVELS), resS_OK);
    CMixValue value = MakeInt32(0);
    EXPECT_TRUE(Get(TestLevel).UpdateToNearestRange(&value, &value));
    EXPECT_EQ(value.GetInt32(), -3);
    EXPECT_TRUE(Get(TestLevel).GetDefaultValue(&value, true));
    EXPECT_EQ(value.GetInt32(), -5);
    EXPECT_EQ(m_mib.SetRanges<int32_t>(TestLevel, {}), resS_OK);
    value.SetInt32(0);
    EXPECT_TRUE(Get(TestLevel).IsWithinRanges(&value));

    static constexpr std::pair<uint16_t, uint16_t> aLENGTHS[] = {{300, 300}};
    value = MakeText("new");
    EXPECT_EQ(m_mib.SetDefaultValue(TestCode, &value), resS_OK);
    EXPECT_EQ(m_mib.SetRanges<uint16_t>(TestCode, aLENGTHS), resS_OK);
    EXPECT_EQ(Get(TestCode).GetFixedLength(), 300u);
    EXPECT_TRUE(Get(TestCode).GetDefaultValue(&value, false));
    EXPECT_EQ(value.GetText(), "new");
    EXPECT_EQ(m_mib.SetRanges<uint32_t>(TestCode, {}), resFE_INVALID_ARGUMENT);
}

} // namespace
