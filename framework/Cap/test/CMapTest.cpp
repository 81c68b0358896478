/*
 * Checks the map from keys to values that is kept in the order of its keys. The tests look keys up
 * by different forms of text, fill values through the pointer that InsertKey gives, walk and
 * change entries in order, replace the comparison and store values that can only be moved. Refused
 * duplicates must leave the existing entry as it was.
 */
#include "Cap/CMap.h"
#include "CCounted.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>

using namespace JxTech;

TEST(CMap, FindsATextKeyByAnyText)
{
    CMap<CString, int> map;
    EXPECT_EQ(map.Insert("alice", 1), resS_OK);
    EXPECT_EQ(map.Insert("", 2), resS_OK);
    EXPECT_EQ(map.Insert("alice", 3), resFE_DUPLICATE);

    const CMap<CString, int>& rmap = map;
    EXPECT_EQ(*rmap.FindPtr("alice"), 1);
    EXPECT_EQ(*rmap.FindPtr(CString("alice")), 1);
    // This view is not closed by a zero after its five characters, so the search has to go by the
    // length.
    EXPECT_EQ(*rmap.FindPtr(std::string_view("alice and bob").substr(0, 5)), 1);
    EXPECT_EQ(*rmap.FindPtr(static_cast<const char*>(nullptr)), 2);
    EXPECT_EQ(rmap.FindPtr("bob"), nullptr);
    EXPECT_TRUE(map.EraseElement("alice"));
    EXPECT_FALSE(map.EraseElement("alice"));
}

TEST(CMap, GivesNewKeysAZeroValue)
{
    CMap<int, CString> mapTexts;
    CString* pstr = nullptr;
    // The key goes in first, and the value is filled in through the pointer.
    ASSERT_EQ(mapTexts.InsertKey(4, &pstr), resS_OK);
    *pstr = "four";
    EXPECT_EQ(mapTexts.InsertKey(4, &pstr), resFE_DUPLICATE);
    EXPECT_EQ(*mapTexts.FindPtr(4), "four");

    CMap<int, unsigned> mapNumbers;
    unsigned* pu = nullptr;
    // The node of an erased entry is used again.
    mapNumbers.Insert(1, 77);
    // Erase takes an index, not a key: 0 is the entry with key 1.
    mapNumbers.Erase(0);
    ASSERT_EQ(mapNumbers.InsertKey(2, &pu), resS_OK);
    // The 77 of the erased entry must not show through in the reused node.
    EXPECT_EQ(*pu, 0u);
}

TEST(CMap, IsWalkedInTheOrderOfItsKeys)
{
    CMap<CString, int> map;
    for (int n : {3, 1, 2})
    {
        map.Insert(std::to_string(n).c_str(), n);
    }
    int nExpected = 0;
    for (auto& [rstrKey, rnValue] : map)
    {
        EXPECT_EQ(rnValue, ++nExpected);
        // The binding refers to the entry itself, so the map changes: the value of "3" becomes 30,
        // as read below.
        rnValue *= 10;
    }
    EXPECT_EQ(map.FindNodeByIndex(2)->first, "3");
    EXPECT_EQ(map.FindNodeByIndex(2)->second, 30);
}

TEST(CMap, OrdersItsKeysByTheComparisonThatItIsGiven)
{
    // The common length is compared first, and the shorter text goes first if that is equal. The
    // keys arrive as views, so the lengths must bound the comparison.
    const auto ignoreCase = [](const std::string_view& rFirst, const std::string_view& rSecond, void*) {
        const int nOrder = strncasecmp(rFirst.data(), rSecond.data(), std::min(rFirst.size(), rSecond.size()));
        return nOrder != 0 ? nOrder : static_cast<int>(rFirst.size()) - static_cast<int>(rSecond.size());
    };
    CMap<CString, int> map({ignoreCase});
    map.Insert("Via", 1);
    EXPECT_EQ(map.Insert("VIA", 2), resFE_DUPLICATE);
    EXPECT_EQ(*map.FindPtr("via"), 1);

    // An assigned map keeps its own order.
    CMap<CString, int> mapExact;
    mapExact = map;
    // The entry was taken over but not the comparison that ignores case.
    EXPECT_EQ(mapExact.FindPtr("via"), nullptr);
    EXPECT_EQ(*mapExact.FindPtr("Via"), 1);
}

TEST(CMap, OwnsValuesThatCanOnlyBeMoved)
{
    CMap<int, std::unique_ptr<CCounted>> map;
    const int nAlive = CCounted::ms_nAlive;
    map.Insert(1, std::make_unique<CCounted>(5));
    map.Insert(2, nullptr);
    CMap<int, std::unique_ptr<CCounted>> mapOther(std::move(map));
    // Moving has to leave the source empty, so that just one map owns the values.
    EXPECT_TRUE(map.IsEmpty());
    EXPECT_EQ((*mapOther.FindPtr(1))->Value(), 5);
    mapOther.EraseAll();
    EXPECT_EQ(CCounted::ms_nAlive, nAlive);
}
