/*
 * Reads and writes objects with plain C++ types instead of keys and values wrapped by hand. The
 * user classes hold only the number of an object, and for a cell its key, and reach the owner
 * through the manager, so the owners have to be bound first. The tests compare what the user gets
 * with what the owner holds.
 */
#include "Mix/CMixUserObject.h"
#include "CTestModel.h"
#include "Mix/Owners/CMixOwnerValidator.h"

using namespace JxTech;
using namespace JxTech::MixObject;

namespace
{

using CMixUserObjectTest = CMixTest;

TEST_F(CMixUserObjectTest, PlainTypesReachObjectsThroughAllChecks)
{
    ASSERT_EQ(Manager().Initialize(nullptr), resS_OK);
    CMixOwnerValidator validator;
    CMixOwnerScalar_Test_Mode mode;
    CMixOwnerScalar_Test_Count count;
    CMixOwnerScalar_Test_Name name;
    CMixOwnerTable_Test_Macs macs;
    ASSERT_EQ(mode.Initialize(&validator), resS_OK);
    ASSERT_EQ(count.Initialize(&validator), resS_OK);
    ASSERT_EQ(name.Initialize(&validator), resS_OK);
    const CVector<CMixKey> vecRows{MakeKey({MakeText("abcdef")})};
    ASSERT_EQ(macs.Initialize(&validator, &vecRows), resS_OK);

    EXPECT_EQ(CMixUserInt32Scalar(TestMode).Set(300), resS_OK);
    int32_t nMode = 0;
    EXPECT_EQ(CMixUserInt32Scalar(TestMode).Get(&nMode), resS_OK);
    EXPECT_EQ(nMode, 300);
    // 301 is refused and leaves the 300 in place.
    EXPECT_EQ(CMixUserInt32Scalar(TestMode).Set(301), resFE_MIX_VALUE_OUT_OF_RANGE);
    EXPECT_EQ(mode.Get(), 300);

    bool bValue = false;
    EXPECT_EQ(CMixUserBoolScalar(TestCount).Set(true), resS_OK);
    EXPECT_EQ(count.Get(), 1u);
    // Numbers and bool convert both ways: true was stored as 1, and 300 reads as true.
    EXPECT_EQ(CMixUserBoolScalar(TestMode).Get(&bValue), resS_OK);
    EXPECT_TRUE(bValue);

    uint8_t auName[8] = {};
    // Room on the way in, length on the way out. "default" has 7 bytes, so 6 fails and leaves the
    // buffer as it was, while 8 succeeds and comes back as 7.
    unsigned uLength = 6;
    EXPECT_EQ(CMixUserOctetStringScalar(TestName).Get(auName, &uLength), resFE_FAIL);
    EXPECT_EQ(auName[0], 0);
    uLength = 8;
    EXPECT_EQ(CMixUserOctetStringScalar(TestName).Get(auName, &uLength), resS_OK);
    EXPECT_EQ(uLength, 7u);

    const CMixUserBoolColumnar used(0, vecRows.begin()[0], TestMacs + 2);
    EXPECT_EQ(used.Set(false), resS_OK);
    EXPECT_EQ(used.Get(&bValue), resS_OK);
    EXPECT_FALSE(bValue);
    EXPECT_EQ(CMixUserBoolColumnar(0, MakeKey({MakeText("abcdeg")}), TestMacs + 2).Get(&bValue),
              resFE_MIX_ROW_NOT_FOUND);
}

} // namespace
