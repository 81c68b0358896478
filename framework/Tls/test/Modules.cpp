/*
 * Initializes the framework before the first test runs and finalizes it after the last one.
 */
#include "Startup/CFrameworkInitializer.h"

#include <gtest/gtest.h>

namespace JxTech
{

class CModules : public testing::Environment
{
    void SetUp() override { ASSERT_EQ(resS_OK, CFrameworkInitializer::Initialize()); }
    void TearDown() override { CFrameworkInitializer::Finalize(); }
};

// Registered during static initialization, before main starts the tests; Google Test takes
// ownership.
static testing::Environment* const ms_pModules = testing::AddGlobalTestEnvironment(new CModules);

} // namespace JxTech
