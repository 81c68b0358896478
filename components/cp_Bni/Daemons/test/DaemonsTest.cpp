#include "Daemons/CDhcpClient.h"
#include "Daemons/DaemonFiles.h"
#include "platform/Root.h"
#include "platform/testing/CBoardCopy.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace JxTech
{

namespace
{

class Daemons : public testing::Test
{
protected:
    Daemons() { DaemonFiles::MakeFolders(); }

    const CBoardCopy m_board;
};

} // namespace

TEST_F(Daemons, NoValueAddsAStatementForTheDhcpClient)
{
    CDhcpClient::SSettings st{.m_strNetwork = "Uplink",
                              .m_strLink = "lan0",
                              .m_eIdentifier = CDhcpClient::eIDENTIFIER_MAC_BINARY,
                              .m_strMacAddress = "0A1B2CFFFFFF",
                              .m_strVendorClass = "a\"; script \\\"x",
                              .m_strHostName = "unit\nreject 1;",
                              .m_bClasslessRoutes = true,
                              .m_uMtu = 1400};
    const auto sent = [&] {
        const std::string strFile = CDhcpClient::BuildConfigFile(st).CStr();
        return strFile.substr(strFile.find("bootfile-name"));
    };
    DaemonFiles::WriteLastIpAddress("lan0", "10.0.0.7", false);
    EXPECT_EQ(sent(), R"(bootfile-name, classless-static-routes;
send dhcp-client-identifier 01:0A:1B:2C:FF:FF:FF;
send dhcp-max-message-size 1400;
send vendor-class-identifier "a\"; script \\\"x";
requested-address 10.0.0.7;
send host-name "unitreject 1;";
)");

    st = {.m_strNetwork = "Uplink", .m_strLink = "lan0"};
    for (const char* pszLast : {"10.0.0.7; script \"x\"", "2001:db8::1", ""})
    {
        DaemonFiles::WriteLastIpAddress("lan0", pszLast, false);
        EXPECT_EQ(sent(), "bootfile-name;\nsend vendor-class-identifier \"\";\n") << pszLast;
    }
}

TEST_F(Daemons, TheirFifoIsTheGatewaysAloneAndMayBeClosedByAMessage)
{
    CRunner runner;
    CBinarySemaphore semHeard(0);
    std::optional<CDaemonFifo> fifo;
    std::string strHeard;
    const CString strPath = DaemonFiles::GetRunPath("fifo");
    runner.Run([&] {
        fifo.emplace(*runner.GetThread(), [&](CDaemonMessage& rMessage) {
            CString strText;
            strHeard += rMessage.Take({&strText}) ? strText.CStr() : "-";
            if (rMessage.GetName() == "exit")
            {
                fifo->UnregisterDaemonFifo();
                semHeard.Signal();
            }
        });
        fifo->RegisterDaemonFifo(strPath);
    });
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(RootedPath(strPath)).permissions(), perms::owner_read | perms::owner_write);

    m_board.Write(strPath, "a(\"1\")\nbroken(\nb(9999)\nc()\nexit(\"2\")\nlate(\"3\")\n");
    EXPECT_TRUE(semHeard.Wait(uPATIENCE_MS));
    runner.Run([&] { fifo.reset(); });
    EXPECT_EQ(strHeard, "1--2");
    EXPECT_FALSE(DaemonFiles::Exists(strPath));
}

} // namespace JxTech
