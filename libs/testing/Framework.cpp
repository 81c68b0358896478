#include "Startup/CFrameworkInitializer.h"

#include <gtest/gtest.h>

namespace JxTech
{

// It stays up to the end: the process's own objects run until then.
class CFramework : public testing::Environment
{
    void SetUp() override { ASSERT_EQ(resS_OK, CFrameworkInitializer::Initialize()); }
};

static testing::Environment* const ms_pFramework = testing::AddGlobalTestEnvironment(new CFramework);

} // namespace JxTech

// A thread that has ended itself, such as the call manager's, is joined at the end of the framework: here never.
extern "C" const char* __tsan_default_options()
{
    return "report_thread_leaks=0";
}
