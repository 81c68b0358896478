#include "Cap/CMarshaler.h"
#include "ECom/ECom.h"
#include "Kernel/CThread.h"
#include "Network/CAsyncSocketFactory.h"
#include "Network/CAsyncTcpServerSocket.h"
#include "Network/CAsyncTcpSocket.h"
#include "Network/CAsyncUdpSocket.h"
#include "ServicingThread/CServicingThread.h"

#include <gtest/gtest.h>

namespace JxTech
{

// What the sockets stand on, for all tests of the program.
class CModules : public testing::Environment
{
    void SetUp() override
    {
        InitializeCThread();
        InitializeECom();
        InitializeCMarshaler();
        InitializeCServicingThread();
        InitializeCTcpSocketOptions();
        InitializeAsyncSocketFactory();
        InitializeCAsyncUdpSocket();
        InitializeCAsyncTcpSocket();
        InitializeCAsyncTcpServerSocket();
    }
    void TearDown() override
    {
        FinalizeCServicingThread();
        FinalizeCAsyncTcpServerSocket();
        FinalizeCAsyncTcpSocket();
        FinalizeCAsyncUdpSocket();
        FinalizeAsyncSocketFactory();
        FinalizeCTcpSocketOptions();
        FinalizeCThread();
        FinalizeCMarshaler();
        FinalizeECom();
    }
};

static testing::Environment* const ms_pModules = testing::AddGlobalTestEnvironment(new CModules);

} // namespace JxTech
