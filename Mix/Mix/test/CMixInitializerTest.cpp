#include "CTestModel.h"

using namespace JxTech;

namespace
{

TEST(CMixInitializer, CountsItsCalls)
{
    EXPECT_EQ(CMixInitializer::Initialize(g_stTestMib), resS_OK);
    CMixManager* const pManager = CMixManager::Instance();
    ASSERT_NE(pManager, nullptr);
    EXPECT_EQ(CMixInitializer::Initialize(g_stTestMib), resS_OK);
    EXPECT_EQ(CMixManager::Instance(), pManager);
    CMixInitializer::Finalize();
    EXPECT_EQ(CMixManager::Instance(), pManager);
    EXPECT_TRUE(JxTraceEnableNode("/Mix/Mix/CMixManager", false));
    CMixInitializer::Finalize();
    EXPECT_EQ(CMixManager::Instance(), nullptr);
    EXPECT_FALSE(JxTraceEnableNode("/Mix", false));
}

} // namespace
