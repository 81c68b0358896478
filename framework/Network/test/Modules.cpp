// What servicing threads stand on. It comes first, and so it ends last.
#include "ServicingThread/test/Modules.cpp"

#include "Network/CAsyncSocketFactory.h"
#include "Network/CAsyncTcpServerSocket.h"
#include "Network/CAsyncTcpSocket.h"
#include "Network/CAsyncUdpSocket.h"

namespace JxTech
{

// What the sockets stand on, for all tests of the program.
class CSocketModules : public testing::Environment
{
    void SetUp() override
    {
        InitializeCTcpSocketOptions();
        InitializeAsyncSocketFactory();
        InitializeCAsyncUdpSocket();
        InitializeCAsyncTcpSocket();
        InitializeCAsyncTcpServerSocket();
    }
    void TearDown() override
    {
        FinalizeCAsyncTcpServerSocket();
        FinalizeCAsyncTcpSocket();
        FinalizeCAsyncUdpSocket();
        FinalizeAsyncSocketFactory();
        FinalizeCTcpSocketOptions();
    }
};

static testing::Environment* const ms_pSocketModules = testing::AddGlobalTestEnvironment(new CSocketModules);

} // namespace JxTech
