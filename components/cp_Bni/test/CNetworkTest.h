#pragma once

#include "Config/IVornConfigCtrl.h"
#include "Events/IAutoConfigEvents.h"
#include "Events/IIfTableEvents.h"
#include "Services/CVornService.h"
#include "hwc_MbPlk/testing/CMbPlkUnit.h"
#include "platform/testing/COwnNetwork.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

#include <mutex>
#include <thread>

// Waits until the expression has the value.
#define ASSERT_BECOMES(expression, value)                                                                              \
    ASSERT_TRUE(Eventually([&] { return (expression) == (value); })) << "it is " << (expression) << '\n' << GetLog()

namespace JxTech
{

inline constexpr char szRUN[] = "/vorn/volatile/Components/CP_Bni/var/";

bool Eventually(const std::function<bool()>& condition);

// The component on a played board with its daemons, in a network of its own. It starts with the board's profile:
// "Uplink" asks DHCP on lan0, and "Lan1" is 192.168.0.10/24 on lan1.
class CNetworkTest : public testing::Test, private IIfTableEvents, private IAutoConfigEvents
{
protected:
    void SetUp() override;
    void TearDown() override;
    void Start(); // Returns when the services run.
    void Stop();
    virtual void CreateNeighbours(CVornComponent* pComponent) {} // More services beside the component.
    void Order(const char* pszService, const char* pszOrder);    // "Stop", "Start"; returns when it is done.

    // A path is "Bni.PppSecret" or "Eth.Links[Name=lan0].Mtu". All answer the key of the reply, Get the value.
    static std::string Set(const std::string& rstrPath, const std::string& rstrValue);
    static std::string Execute(const std::string& rstrPath, const std::string& rstrArguments = {});
    static std::string Get(const std::string& rstrPath);
    static std::string Export(const char* pszService);

    // Of network interfaces. The settings are "Column=value", with blanks between them.
    static std::string Configure(const std::string& rstrInterface, const std::string& rstrSettings);
    static std::string AddInterface(const std::string& rstrInterface, const std::string& rstrSettings);
    static std::string Status(const std::string& rstrNetwork, const char* pszColumn = "InterfaceStatus");

    static std::string Addresses(const std::string& rstrLink); // In the kernel, sorted, but the link-local ones.
    static void Far(const std::string& rstrCommand);
    void StartPeer(const std::string& rstrCommand); // At the far end, until the test ends. It says all in "/tmp/peer".
    static bool HasPeer(const char* pszProgram);

    struct SRouterPrefix
    {
        std::string m_strPrefix;
        uint32_t m_uLifetime = 600;
        uint8_t m_uLength = 64;
    };
    // What an IPv6 router tells lan0, from an address that the far end has.
    static void Advertise(const char* pszRouter, const std::vector<SRouterPrefix>& rvecPrefixes, uint8_t uFlags = 0,
                          uint16_t uRouterLifetime = 600);

    // What a daemon would say, into the FIFO of "lan0_ip4" or "lan0". Waits for the FIFO.
    void Tell(const std::string& rstrFifo, const std::string& rstrMessage) const;
    int FindDaemon(const std::string& rstrProgram) const; // Its process id; 0 for none, -1 for several.

    // Notifications ("285-Lan1 cannot come up") and events ("added Lan1 192.168.0.10") since the last Forget.
    int Count(const std::string& rstrText) const;
    std::string GetLog() const;
    void Forget();

    static const COwnNetwork ms_network;
    CMbPlkUnit m_unit;
    const CBoardCopy& m_board = m_unit.m_board;
    CRunner m_runner;

private:
    void Log(const std::string& rstrLine);
    void Log(const char* pszEvent, const CString& rstrName, const CString& rstrDetail = {});

    void EvLinkAddedA(uint32_t, const CString& rstrLink) override { Log("new link", rstrLink); }
    void EvLinkRemovedA(uint32_t, const CString& rstrLink) override { Log("no link", rstrLink); }
    void EvLinkUpA(uint32_t, const CString& rstrLink) override { Log("up", rstrLink); }
    void EvLinkDownA(uint32_t, const CString& rstrLink) override { Log("down", rstrLink); }
    void EvNetworkAddedA(uint32_t, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Log("added", rstrNetwork, rAddress.GetAddress(false));
    }
    void EvNetworkRemovedA(uint32_t, const CSocketAddr& rAddress, const CString& rstrNetwork) override
    {
        Log("removed", rstrNetwork, rAddress.GetAddress(false));
    }
    void EvAutoConfigStartedA(const CString& rstrNetwork) override { Log("automatic", rstrNetwork); }
    void EvAutoConfigStoppedA(const CString& rstrNetwork) override { Log("manual", rstrNetwork); }
    void EvAutoConfigCompletedA(const CString& rstrNetwork) override { Log("complete", rstrNetwork); }
    void EvDefaultRoutersReceivedA(const CString& rstrNetwork) override { Log("learned", rstrNetwork, "routers"); }
    void EvDnsServersReceivedA(const CString& rstrNetwork) override { Log("learned", rstrNetwork, "DNS"); }
    void EvNtpServersReceivedA(const CString& rstrNetwork) override { Log("learned", rstrNetwork, "NTP"); }
    void EvDomainNameReceivedA(const CString& rstrNetwork) override { Log("learned", rstrNetwork, "domain"); }
    void EvClasslessStaticRoutesReceivedA(const CString& rstrNetwork) override
    {
        Log("learned", rstrNetwork, "routes");
    }
    void EvOptionsReceivedA(const CString& rstrNetwork) override { Log("options", rstrNetwork); }

    std::thread m_core;
    std::vector<pid_t> m_vecPeers;
    mutable std::mutex m_mutex;
    std::string m_strLog;
};

// What automatic configuration has published for an interface, with blanks between the values.
std::string GetRouters(const char* pszInterface);
std::string GetDnsServers(const char* pszInterface);

} // namespace JxTech
