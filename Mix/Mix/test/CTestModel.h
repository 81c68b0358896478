/*
 * Makes values and keys in single expressions and gives tests a fixture that initializes the
 * configuration model from g_stTestMib before each test and finalizes it afterwards. Fixtures that
 * need more derive from it and extend SetUp and TearDown.
 */
#pragma once

#include "Mix/CMixInitializer.h"
#include "Mix/CMixManager.h"
#include "MixTestObjects/Test.h"
#include "MixTestObjects/TestMib.h"

#include <gtest/gtest.h>

namespace JxTech
{

inline CMixValue MakeInt32(int32_t nValue)
{
    CMixValue value;
    value.SetInt32(nValue);
    return value;
}
inline CMixValue MakeUInt32(uint32_t uValue)
{
    CMixValue value;
    value.SetUInt32(uValue);
    return value;
}
inline CMixValue MakeText(std::string_view text)
{
    CMixValue value;
    value.SetText(text);
    return value;
}
inline CMixKey MakeKey(std::initializer_list<CMixValue> values)
{
    return CMixKey(CVector<CMixValue>(values));
}

// The configuration model with the objects of Test.def.
class CMixTest : public testing::Test
{
protected:
    // A failure here is fatal, so the test body is skipped, but TearDown still runs.
    void SetUp() override { ASSERT_EQ(CMixInitializer::Initialize(g_stTestMib), resS_OK); }
    void TearDown() override { CMixInitializer::Finalize(); }

    CMixManager& Manager() { return *CMixManager::Instance(); }
    CMixObjectInformation Information(SUnalignedUInt16 uObject)
    {
        return Manager().GetMibInformation().GetObjectInformation(uObject);
    }
};

} // namespace JxTech
