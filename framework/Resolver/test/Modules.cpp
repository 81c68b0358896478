// What servicing threads stand on. It comes first, and so it ends last.
#include "ServicingThread/test/Modules.cpp"

#include "Resolver/CAsyncResolver.h"

namespace JxTech
{

class CResolverModule : public testing::Environment
{
    void SetUp() override { ASSERT_EQ(resS_OK, InitializeCAsyncResolver()); }
    void TearDown() override { FinalizeCAsyncResolver(); }
};

static testing::Environment* const ms_pResolverModule = testing::AddGlobalTestEnvironment(new CResolverModule);

} // namespace JxTech
