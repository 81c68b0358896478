/*
 * Shows that Initialize and Finalize are counted in pairs: after two Initialize calls the trace
 * node survives the first Finalize and is gone after the second.
 */
#include "SdpParser/CSdpParserInitializer.h"

#include "Basic/JxTrace.h"

#include <gtest/gtest.h>

using namespace JxTech;

TEST(CSdpParserInitializer, StaysUpUntilTheLastFinalize)
{
    EXPECT_EQ(CSdpParserInitializer::Initialize(), resS_OK);
    EXPECT_EQ(CSdpParserInitializer::Initialize(), resS_OK);
    CSdpParserInitializer::Finalize();
    EXPECT_TRUE(JxTraceEnableNode("/SdpParser", false));
    CSdpParserInitializer::Finalize();
    EXPECT_FALSE(JxTraceEnableNode("/SdpParser", false));
}
