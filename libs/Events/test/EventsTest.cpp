/*
 * Checks what the event dispatchers remember between events: which value a reader gives back, when
 * it answers false, and what it then does with its output. Most cases call the dispatcher directly
 * and need no listener, because the values are kept by the call itself. Only the firmware case
 * registers a listener, and uses a runner to let its thread handle the events.
 */
#include "Events/IAutoConfigEvents.h"
#include "Events/IComponentEvents.h"
#include "Events/IFirmwarePackEvents.h"
#include "Events/IHostConfigEvents.h"
#include "Events/ITelephonyAdminEvents.h"
#include "Events/IUsersConfigEvents.h"
#include "testing/CRunner.h"

#include <gtest/gtest.h>

namespace JxTech
{

TEST(CComponentEventDispatcher, KnowsWhetherTheComponentsRun)
{
    CComponentEventDispatcher dispatcher;
    EXPECT_FALSE(dispatcher.IsComponentsRestartCompleted());
    dispatcher.EvComponentsRestartCompleted();
    EXPECT_TRUE(dispatcher.IsComponentsRestartCompleted());
    dispatcher.EvComponentsShutdown();
    EXPECT_FALSE(dispatcher.IsComponentsRestartCompleted());
}

// The result has to be stored before the event is raised: the listener reads it back from within
// its handler and compares the two.
TEST(CFirmwarePackEventDispatcher, AListenerFindsTheResultThatItHearsOf)
{
    struct SListener : IFirmwarePackEvents
    {
        explicit SListener(CFirmwarePackEventDispatcher& rDispatcher) : m_rDispatcher(rDispatcher) {}
        void EvInstallOperationResultA(EInstallResult eResult, uint16_t uRequester, uint32_t uTransferId) override
        {
            EInstallResult eKept = eINSTALL_NONE;
            uint32_t uKeptId = 0;
            EXPECT_TRUE(m_rDispatcher.GetLastInstallOperationResult(uRequester, eKept, uKeptId));
            EXPECT_EQ(eResult, eKept);
            EXPECT_EQ(uTransferId, uKeptId);
            ++m_uHeard;
        }
        CFirmwarePackEventDispatcher& m_rDispatcher;
        unsigned m_uHeard = 0;
    };
    CRunner runner;
    CFirmwarePackEventDispatcher dispatcher;
    SListener listener(dispatcher);
    dispatcher.RegisterListener(&listener, runner.GetThread());
    dispatcher.EvInstallOperationResultA(IFirmwarePackEvents::eINSTALL_FAILURE, 3900, 1);
    // Lets the listener handle the first event before the second is raised. Otherwise it could be
    // told of transfer 1 and already find transfer 2 as the last result.
    runner.Run([] {});
    dispatcher.EvInstallOperationResultA(IFirmwarePackEvents::eINSTALL_SUCCESS, 3900, 2);
    // The listener is unregistered on the thread that it is called on, after the second event, so
    // that it is gone from the dispatcher before it is destroyed.
    runner.Run([&] { dispatcher.UnregisterListener(&listener); });
    EXPECT_EQ(2u, listener.m_uHeard);

    // Values that differ from the expected ones, to show that this reader resets its outputs when
    // it knows nothing of the requester.
    auto eResult = IFirmwarePackEvents::eINSTALL_SUCCESS;
    uint32_t uTransferId = 7;
    EXPECT_FALSE(dispatcher.GetLastInstallOperationResult(1300, eResult, uTransferId));
    EXPECT_EQ(IFirmwarePackEvents::eINSTALL_NONE, eResult);
    EXPECT_EQ(0u, uTransferId);
}

TEST(CHostConfigEventDispatcher, KeepsTheLastOfEachKind)
{
    CHostConfigEventDispatcher dispatcher;
    dispatcher.EvSntpServerChangedA({"a", 1}, "EST5");
    dispatcher.EvSntpServerChangedA({"b", 2}, "EST5");
    CFqdn server;
    EXPECT_TRUE(dispatcher.GetLastSntpServerChange(server));
    EXPECT_EQ(CFqdn("b", 2), server);
    CString strDomain = "old";
    // Unlike the reader of install results, this one leaves its output alone when there is nothing
    // to tell.
    EXPECT_FALSE(dispatcher.GetLastDomainNameChange(strDomain));
    EXPECT_EQ("old", strDomain);
}

TEST(CTelephonyAdminEventDispatcher, KnowsAnEndpointByItsName)
{
    using TEvents = ITelephonyAdminEvents;
    CTelephonyAdminEventDispatcher dispatcher;
    dispatcher.EvEndpointOpStateChangedA(1, "Port1", TEvents::eOP_DISABLED);
    // The same name in another slot: the state of slot 2 replaces that of slot 1.
    dispatcher.EvEndpointOpStateChangedA(2, "Port1", TEvents::eOP_ENABLED);
    auto eState = TEvents::eOP_NONE;
    EXPECT_TRUE(dispatcher.GetLastEndpointOpStateChange("Port1", eState));
    EXPECT_EQ(TEvents::eOP_ENABLED, eState);
    EXPECT_FALSE(dispatcher.GetLastEndpointOpStateChange("Port2", eState));
}

TEST(CUsersConfigEventDispatcher, ChangesOneRightOfOneUser)
{
    using TEvents = IUsersConfigEvents;
    CUsersConfigEventDispatcher dispatcher;
    TEvents::CRights mapRights;
    mapRights.Insert("admin", {TEvents::eRIGHTS_READ_WRITE, TEvents::eRIGHTS_READ_WRITE});
    dispatcher.SetUserAccessRightsS(mapRights);
    // The guest is not in the table yet. The call adds the user, and the right that is not named
    // stays at eRIGHTS_NONE.
    dispatcher.SetUserAccessRight("guest", true, TEvents::eRIGHTS_READ);
    dispatcher.SetUserAccessRight("admin", false, TEvents::eRIGHTS_READ);

    dispatcher.GetUserAccessRightsS(mapRights);
    ASSERT_EQ(2u, mapRights.GetSize());
    EXPECT_EQ((TEvents::SUserRights{TEvents::eRIGHTS_NONE, TEvents::eRIGHTS_READ}), *mapRights.FindPtr("guest"));
    EXPECT_EQ((TEvents::SUserRights{TEvents::eRIGHTS_READ, TEvents::eRIGHTS_READ_WRITE}), *mapRights.FindPtr("admin"));
}

TEST(CAutoConfigEventDispatcher, KeepsWhatEachNetworkHasLearned)
{
    CAutoConfigEventDispatcher dispatcher;
    // An empty list is something learned too: the reader answers true and empties the caller's
    // vector, which holds one server beforehand.
    dispatcher.SetReceivedDnsList({}, "Uplink");
    dispatcher.SetReceivedDomainName("example.org", "uplink"); // Another network.

    CVector<CSocketAddr> vecServers{CSocketAddr("10.0.0.1")};
    EXPECT_TRUE(dispatcher.GetLastDnsServersChange("Uplink", vecServers));
    EXPECT_TRUE(vecServers.IsEmpty());
    EXPECT_FALSE(dispatcher.GetLastDefaultRoutersChange("Uplink", vecServers));
    CString strDomain;
    EXPECT_FALSE(dispatcher.GetLastDomainNameChange("Uplink", strDomain));

    dispatcher.ClearNetworkData("Uplink");
    // Clearing forgets one network only; the name that differs just in its case keeps its domain.
    EXPECT_FALSE(dispatcher.GetLastDnsServersChange("Uplink", vecServers));
    EXPECT_TRUE(dispatcher.GetLastDomainNameChange("uplink", strDomain));
}

TEST(CAutoConfigEventDispatcher, NewOptionsReplaceTheOldOnes)
{
    CAutoConfigEventDispatcher dispatcher;
    CMap<uint32_t, CString> mapOptions;
    mapOptions.Insert(66, "server");
    // An option with an empty value counts as not received.
    mapOptions.Insert(67, "");
    dispatcher.SetOptionsReceived("Uplink", mapOptions);
    CString strValue;
    EXPECT_TRUE(dispatcher.GetLastOptionReceived("Uplink", 66, strValue));
    EXPECT_EQ("server", strValue);
    EXPECT_FALSE(dispatcher.GetLastOptionReceived("Uplink", 67, strValue));
    // The new set replaces the old one as a whole, so an empty set leaves no option behind.
    dispatcher.SetOptionsReceived("Uplink", {});
    EXPECT_FALSE(dispatcher.GetLastOptionReceived("Uplink", 66, strValue));

    CMap<uint8_t, CBlob> mapVendorOptions;
    // Three bytes, without the terminating zero of the literal.
    mapVendorOptions.Insert(1, CBlob("acs", 3));
    dispatcher.SetVendorOptionsReceived("Uplink", mapVendorOptions);
    CBlob blobValue;
    EXPECT_TRUE(dispatcher.GetLastVendorOptionReceived("Uplink", 1, blobValue));
    EXPECT_EQ("acs", blobValue.View());
    EXPECT_FALSE(dispatcher.GetLastVendorOptionReceived("Uplink", 2, blobValue));
}

} // namespace JxTech
