#include "CAllocationCount.h"
#include "CTestModel.h"
#include "Cap/CMarshaler.h"
#include "Mix/MixOidSuffix.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

using CMixKeyTest = CMixTest;

CMixValue MakeOid(std::initializer_list<uint32_t> arcs)
{
    CMixValue value;
    value.SetOID(arcs.begin(), static_cast<uint32_t>(arcs.size()));
    return value;
}

TEST_F(CMixKeyTest, SortsByValuesThenByLength)
{
    EXPECT_LT(MakeKey({MakeInt32(1), MakeInt32(9)}), MakeKey({MakeInt32(2), MakeInt32(0)}));
    EXPECT_LT(MakeKey({MakeInt32(2)}), MakeKey({MakeInt32(2), MakeInt32(0)}));
    EXPECT_LT(MakeKey({MakeInt32(3), MakeInt32(4)}), MakeKey({MakeInt32(5)}));
    EXPECT_EQ(CMixKey(), CMixKey());
    EXPECT_EQ(CMixKey(TestHosts), MakeKey({CMixValue(), CMixValue()}));
}

TEST_F(CMixKeyTest, ForgetsItsRowWhenAValueMayHaveChanged)
{
    CMixKey_Test_List key;
    key.Set_Index(5);
    key.SetRowPosition(4, 77);
    const CMixKey copy(key);
    EXPECT_EQ(copy.GetRowPosition(77), 4u);
    EXPECT_FALSE(copy.GetRowPosition(78).has_value()); // The rows of this or another table have changed.

    CMarshaler* const pMarshaler = CPool<CMarshaler>::New();
    *pMarshaler << copy;
    CMixKey received;
    *pMarshaler >> received;
    CPool<CMarshaler>::Delete(pMarshaler);
    EXPECT_EQ(received, copy);
    EXPECT_EQ(received.GetRowPosition(77), 4u);

    key.Set_Index(5);
    EXPECT_FALSE(key.GetRowPosition(77).has_value());
    received[0]->SetUInt32(6);
    EXPECT_FALSE(received.GetRowPosition(77).has_value());
    EXPECT_FALSE(received == copy);
    EXPECT_FALSE(CMixKey().GetRowPosition(0).has_value());
}

TEST_F(CMixKeyTest, IsCheckedAgainstItsTable)
{
    const struct
    {
        SUnalignedUInt16 uTable;
        CMixKey key;
        JxResult res;
    } astCASES[] = {
        {TestHosts, MakeKey({MakeText("a"), MakeUInt32(1)}), resS_OK},
        {TestHosts, MakeKey({MakeText("a")}), resFE_MIX_ROW_NOT_FOUND},
        {TestHosts, MakeKey({MakeText("a"), MakeUInt32(1), MakeUInt32(1)}), resFE_MIX_ROW_NOT_FOUND},
        {TestHosts, MakeKey({MakeText("a"), MakeUInt32(0)}), resFE_MIX_ROW_NOT_FOUND},
        {TestHosts, MakeKey({MakeText(""), MakeUInt32(1)}), resFE_MIX_ROW_NOT_FOUND},
        {TestHosts, MakeKey({MakeText("a"), MakeText("80")}), resS_OK},
        {TestHosts, MakeKey({MakeText("a"), MakeText("80x")}), resFE_MIX_VALUE_OUT_OF_RANGE},
        {TestTones, MakeKey({MakeText("busy")}), resS_OK},
        {TestTones, MakeKey({MakeText("bus")}), resFE_MIX_VALUE_OUT_OF_RANGE},
        {TestTones, MakeKey({MakeInt32(4)}), resFE_MIX_ROW_NOT_FOUND},
        {TestMode, MakeKey({MakeInt32(4)}), resFE_MIX_ROW_NOT_FOUND},
    };
    for (const auto& rstCase : astCASES)
    {
        EXPECT_EQ(CMixNormalKey(rstCase.uTable, &rstCase.key).GetResult(), rstCase.res) << &rstCase - astCASES;
    }
}

TEST_F(CMixKeyTest, IsCopiedOnlyToBeConverted)
{
    const CMixKey numbers = MakeKey({MakeInt32(2)});
    const CMixKey symbols = MakeKey({MakeText("BUSY")});
    {
        const CAllocationCount count;
        EXPECT_EQ(CMixNormalKey(TestTones, &numbers).Get(), &numbers);
        EXPECT_EQ(count.Get(), 0u);
    }
    EXPECT_EQ(*CMixNormalKey(TestTones, &symbols).Get(), numbers);

    CMixKey key(numbers);
    EXPECT_EQ(key.ConvertToSymbols(TestTones), resS_OK);
    EXPECT_EQ(key[0]->GetText(), "Busy");
    EXPECT_EQ(key.ConvertToSymbols(TestHosts), resFE_MIX_ROW_NOT_FOUND);
    EXPECT_TRUE(key.IsEmpty());
}

TEST_F(CMixKeyTest, NamedAccessConvertsOrLeavesTheVariable)
{
    CMixKey_Test_Hosts key;
    CString strName("before");
    uint32_t uPort = 7;
    EXPECT_EQ(key.Get_Name(&strName), resS_OK);
    EXPECT_EQ(strName, "0"); // What a new value says as text.

    key[0]->SetText(std::string_view("a\0b", 3));
    EXPECT_EQ(key.Get_Name(&strName), resS_OK);
    EXPECT_EQ(strName.GetSize(), 3u);

    key[1]->SetInt32(-1);
    EXPECT_EQ(key.Get_Port(&uPort), resFE_MIX_VALUE_OUT_OF_RANGE);
    EXPECT_EQ(uPort, 7u);
    *key[0] = MakeOid({1, 3});
    EXPECT_EQ(key.Get_Name(&strName), resFE_MIX_INVALID_OBJECT);
    EXPECT_EQ(strName.GetSize(), 3u);

    key.EraseAll();
    EXPECT_EQ(key.Set_Port(80), resS_OK);
    EXPECT_EQ(key, MakeKey({CMixValue(), MakeUInt32(80)}));
}

TEST_F(CMixKeyTest, TravelsAsOidSuffix)
{
    const std::string strLong(200, 'x');
    std::vector<uint32_t> vecLong(201, 'x');
    vecLong[0] = 200;
    vecLong.push_back(9);
    const struct
    {
        SUnalignedUInt16 uTable;
        CMixKey key;
        std::vector<uint32_t> vecArcs;
        const char* pszText;
    } astCASES[] = {
        {TestList, MakeKey({MakeUInt32(7)}), {7}, "ListIndex=7"},
        {TestHosts, MakeKey({MakeText("a\xFF"), MakeUInt32(3)}), {2, 97, 255, 3}, "HostsName=a\xFF HostsPort=3"},
        {TestHosts, MakeKey({MakeText(strLong), MakeUInt32(9)}), vecLong, nullptr},
        {TestMacs, MakeKey({MakeText("abcdef")}), {97, 98, 99, 100, 101, 102}, "MacsAddress=abcdef"},
        {TestOffsets, MakeKey({MakeInt32(5)}), {5}, "OffsetsOffset=5"},
    };
    for (const auto& rstCase : astCASES)
    {
        CVector<uint32_t> vecArcs;
        EXPECT_EQ(KeyToOIDSuffix(rstCase.uTable, &vecArcs, &rstCase.key), resS_OK);
        EXPECT_EQ(std::vector<uint32_t>(vecArcs.begin(), vecArcs.end()), rstCase.vecArcs);
        CMixKey key;
        CString strText;
        EXPECT_EQ(KeyFromOIDSuffix(rstCase.uTable, vecArcs.begin(), vecArcs.GetSize(), &key, &strText), resS_OK);
        EXPECT_EQ(key, rstCase.key);
        if (rstCase.pszText != nullptr)
        {
            EXPECT_EQ(strText, rstCase.pszText);
        }
    }
}

TEST_F(CMixKeyTest, SuffixThatNamesNoRowIsRefused)
{
    const struct
    {
        SUnalignedUInt16 uTable;
        std::vector<uint32_t> vecArcs;
        JxResult res;
    } astSUFFIXES[] = {
        {TestHosts, {2, 97}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestHosts, {2, 97, 98}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestHosts, {2, 97, 98, 3, 1}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestHosts, {0xFFFFFFFF, 97, 98, 3}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestHosts, {0, 3}, resFE_MIX_OID_SUFFIX_RANGE},
        {TestHosts, {}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestMacs, {1, 2, 3, 4, 5}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestMacs, {1, 2, 3, 4, 5, 6, 7}, resFE_MIX_OID_SUFFIX_INVALID},
        {TestOffsets, {0xFFFFFFFF}, resFE_MIX_OID_SUFFIX_RANGE},
        {TestMode, {1}, resFE_MIX_OID_SUFFIX_INVALID},
    };
    for (const auto& rstCase : astSUFFIXES)
    {
        CMixKey key;
        EXPECT_EQ(KeyFromOIDSuffix(rstCase.uTable, rstCase.vecArcs.data(),
                                   static_cast<unsigned>(rstCase.vecArcs.size()), &key, nullptr),
                  rstCase.res)
            << &rstCase - astSUFFIXES;
    }

    const std::pair<SUnalignedUInt16, CMixKey> aKEYS[] = {
        {TestOffsets, MakeKey({MakeInt32(-1)})},
        {TestHosts, MakeKey({MakeText("a")})},
        {TestHosts, MakeKey({MakeText(std::string(201, 'x')), MakeUInt32(1)})},
        {TestHosts, MakeKey({MakeText("a"), MakeInt32(1)})},
    };
    for (const auto& [uTable, key] : aKEYS)
    {
        CVector<uint32_t> vecArcs;
        EXPECT_EQ(KeyToOIDSuffix(uTable, &vecArcs, &key), resFE_MIX_OID_SUFFIX_RANGE);
    }
}

} // namespace
