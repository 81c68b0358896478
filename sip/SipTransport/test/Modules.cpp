#include "SipTransport/CSipAsyncSocketFactoryConfigurationMgr.h"
#include "SipTransport/CSipTlsContextFactory.h"
#include "SipTransport/test/STransport.h"
#include "Startup/CFrameworkInitializer.h"

namespace JxTech
{

// What the transport stands on, for all tests of the program.
class CModules : public testing::Environment
{
    void SetUp() override
    {
        ASSERT_EQ(resS_OK, CFrameworkInitializer::Initialize());
        InitializeCHeaderDefinition();
        InitializeCSipPacket();
        InitializeCSipParserSvc();
        InitializeCSipTlsContextFactory();
        InitializeCSipAsyncSocketFactoryConfigurationMgr();
        InitializeCSipClientSocket();
        InitializeCSipConnectionSvc();
        JxSetDefaultHeaderOrder();
    }
    void TearDown() override
    {
        FinalizeCSipClientSocket();
        FinalizeCSipAsyncSocketFactoryConfigurationMgr();
        FinalizeCSipTlsContextFactory();
        FinalizeCSipParserSvc();
        FinalizeCSipPacket();
        CFrameworkInitializer::Finalize();
    }
};

static testing::Environment* const ms_pModules = testing::AddGlobalTestEnvironment(new CModules);

} // namespace JxTech
