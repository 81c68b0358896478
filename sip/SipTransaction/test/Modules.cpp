/*
 * Starts the framework and the SIP packet code once for the whole test program, and takes them
 * down in the opposite order after the last test.
 */
#include "SipTransport/CSipPacket.h"
#include "Startup/CFrameworkInitializer.h"

#include <gtest/gtest.h>

namespace JxTech
{

class CModules : public testing::Environment
{
    void SetUp() override
    {
        ASSERT_EQ(resS_OK, CFrameworkInitializer::Initialize());
        InitializeCHeaderDefinition();
        InitializeCSipPacket();
        JxSetDefaultHeaderOrder();
    }
    void TearDown() override
    {
        FinalizeCSipPacket();
        CFrameworkInitializer::Finalize();
    }
};

// Googletest owns the environment and deletes it, hence the plain new.
static testing::Environment* const ms_pModules = testing::AddGlobalTestEnvironment(new CModules);

} // namespace JxTech
