/*
 * Runs the real LQos component against a played Eth and the kernel of a separate network
 * namespace. The fixture starts both, then listens on a thread of its own for class events and
 * gathers them as text, while m_heard collects notifications. The tests change settings, call the
 * service or raise link events, and then compare that text, the count of notifications or the
 * configured values.
 */
#include "ComponentBed/CComponentBed.h"
#include "ComponentBed/CHeardNotifications.h"
#include "Events/IIfTableEvents.h"
#include "Events/IQosEvents.h"
#include "Services/CVornService.h"
#include "Services/IEthCtrl.h"
#include "Services/ILQosCtrl.h"
#include "cp_LQos/CLQosComponent.h"
#include "platform/testing/COwnNetwork.h"

#include <net/if.h>

namespace JxTech
{

namespace
{

// Shared by all tests in this file, so a link that one test adds is there for the next unless it
// is deleted.
const COwnNetwork ms_network;

// Stands in for the service that LQos depends on. It names one link, lan0, which therefore has a
// tagging row from the start.
class CPlayedEth final : public CVornService, private IEthCtrl
{
    bool StartServiceS() override { return JxSucceeded(m_ctrl.Publish("Eth", this, this)); }
    void OnServiceStopped() override { m_ctrl.Withdraw(); }

    void GetLinkInterfacesS(CVector<SEthLinkInterfaceInfo>& rvecLinks, uint8_t) override { rvecLinks = {{"lan0"}}; }
    bool IsLinkUpS(const CString&) override { return true; }
    void SetVlanOverrideA(const CString&, const CString&, uint16_t) override {}
    void ClearVlanOverrideA(const CString&, const CString&, uint16_t) override {}

    CVornPublishedCtrl<CEthCtrlSerializer> m_ctrl;
};

class CPlayedBni final : public CVornComponent
{
public:
    CPlayedBni() { Initialize("CP_Bni", 101, 1); }

private:
    // The number must be 2400 and the published key "Eth", since LQos depends on the one and its
    // supplier asks for the other.
    void CreateServices() override { (new CPlayedEth)->Initialize({"Eth", 2400, this, {}, {}, 100}); }
};

class CLQosServiceTest : public CComponentBed, private IQosEvents
{
protected:
    void SetUp() override
    {
        if (!ms_network.IsEntered())
        {
            GTEST_SKIP() << "This machine refuses a network namespace.";
        }
        GetEventDispatcher<CUsersConfigEventDispatcher>().SetUserAccessRight("admin", false,
                                                                             IUsersConfigEvents::eRIGHTS_READ_WRITE);
        m_spQos = Start<ILQosCtrl>("LQos", {new CPlayedBni, new CLQosComponent});
        GetEventDispatcher<CQosEventDispatcher>().RegisterListener(this, m_listener.GetThread());
        // Successful writes are reported with severity Info, and the tests count those too.
        ASSERT_EQ(Set(Object("LQos", "MinSeverity"), "Info"), "CsbOkWritten");
    }
    ~CLQosServiceTest() override
    {
        // Events arrive on the listener's thread and write to m_strEvents, so the listener is
        // removed on that thread, before the members go.
        m_listener.Run([this] { GetEventDispatcher<CQosEventDispatcher>().UnregisterListener(this); });
    }

    std::string Describe(uint32_t uId) const
    {
        bool bFound = false;
        ILQosCtrl::SServiceClass st;
        m_spQos->GetServiceClassInfoS(uId, bFound, st);
        // The plus signs turn the byte values into int; otherwise they would be printed as
        // characters.
        return !bFound ? "none"
                       : (testing::Message() << st.m_strDescription.CStr() << ' ' << +st.m_uDiffServ << ' '
                                             << +st.m_uTrafficClass << ' ' << st.m_uUserPriority)
                             .GetString();
    }

    // Those that all calls up to now have raised.
    std::string TakeEvents()
    {
        // The answer to this question comes after the calls made before it have been handled, so
        // their events are raised by then. Class 0 does not exist and the answer itself is of no
        // interest.
        Describe(0);
        std::string strEvents;
        // Taken on the listener's thread, behind the events already waiting there. The swap also
        // empties the text for the next call.
        m_listener.Run([&] { strEvents.swap(m_strEvents); });
        return strEvents;
    }

    CHeardNotifications m_heard;
    std::shared_ptr<ILQosCtrl> m_spQos;

private:
    void Keep(const char* pszWhat, uint32_t uClass, uint32_t uValue, bool bFromLldp)
    {
        // A DiffServ of 104 for class 200 from LLDP becomes "200.tos=104! "; without the mark the
        // value comes from the settings.
        m_strEvents += std::to_string(uClass) + pszWhat + std::to_string(uValue) + (bFromLldp ? "! " : " ");
    }
    void EvServiceClassDiffServChangedA(uint32_t uClass, uint8_t u, bool b) override { Keep(".tos=", uClass, u, b); }
    void EvServiceClassTrafficClassChangedA(uint32_t uClass, uint8_t u, bool b) override
    {
        Keep(".class=", uClass, u, b);
    }
    void EvServiceClassUserPriorityChangedA(uint32_t uClass, uint32_t u, bool b) override
    {
        Keep(".priority=", uClass, u, b);
    }

    std::string m_strEvents;
    CRunner m_listener;
};

CVornConfigObjectId Tagging(const char* pszLink, const char* pszColumn)
{
    return {"LQos", "Ethernet8021QTagging", pszColumn, CString("InterfaceName=") + pszLink};
}

} // namespace

TEST_F(CLQosServiceTest, AnOverrideGoesBeforeTheSettingsOfAClassUntilItIsCancelled)
{
    CVector<uint32_t> vecIds;
    m_spQos->GetServiceClassIdsS(vecIds);
    EXPECT_EQ(std::vector(vecIds.begin(), vecIds.end()), (std::vector<uint32_t>{100, 200, 300, 400}));
    EXPECT_EQ(Describe(500), "none");

    Set({"LQos", "ServiceClasses", "TrafficClass", "Id=200"}, "32");
    EXPECT_EQ(TakeEvents(), "200.class=32 ");

    m_spQos->OverrideServiceClassInfoA(200, 5, 104);
    // The repeat changes nothing and must raise no event; class 250 is unknown and must give a
    // failure message instead.
    m_spQos->OverrideServiceClassInfoA(200, 5, 104);
    m_spQos->OverrideServiceClassInfoA(250, 5, 104);
    EXPECT_EQ(TakeEvents(), "200.tos=104! 200.priority=5! ");
    EXPECT_EQ(Describe(200), "Voice 104 32 5");
    EXPECT_EQ(m_heard.Count("service class 250"), 1);

    // Class 100 has no override, so this must stay silent; the events expected below are those of
    // class 200 alone.
    m_spQos->CancelServiceClassOverrideA(100);
    m_spQos->CancelServiceClassOverrideA(200);
    EXPECT_EQ(TakeEvents(), "200.tos=184! 200.priority=6! ");
    // The 32 was set as a setting above and was never overridden, so it outlasts both the override
    // and its cancel.
    EXPECT_EQ(Describe(200), "Voice 184 32 6");
}

// No played board can tag, so the kernel's answer tells whether a tag was asked for.
TEST_F(CLQosServiceTest, AnOverrideGoesBeforeTheTaggingOfALinkUntilItIsCancelled)
{
    m_spQos->OverrideVlanTaggingA("lan0", true, 5);
    m_spQos->OverrideVlanTaggingA("lan0", true, 5);
    // The override is still active, so this change makes the service write 5 again. Together with
    // the first override that gives two failures; the repeated override adds none.
    Set(Tagging("lan0", "DefaultUserPriority"), "3");
    EXPECT_EQ(m_heard.Count("priority 5 could not be set on lan0"), 2);

    // The row now applies: priority 3, but with tagging still disabled. Asking for no tag
    // succeeds, so 3 is reported as set.
    m_spQos->CancelVlanTaggingOverrideA("lan0");
    // Now a tag with priority 3 is really asked for, and the kernel refuses it.
    Set(Tagging("lan0", "EnablePriorityTagging"), "Enable");
    EXPECT_EQ(m_heard.Count("priority 3 has been set on lan0"), 1);
    EXPECT_EQ(m_heard.Count("priority 3 could not be set on lan0"), 1);
}

TEST_F(CLQosServiceTest, OnlyAPhysicalLinkHasARow)
{
    ASSERT_TRUE(COwnNetwork::Run("ip link add link lan1 name lan1.10 type macvlan"));
    CIfTableEventDispatcher& rEvents = GetEventDispatcher<CIfTableEventDispatcher>();
    for (const char* pszLink : {"lo", "lan1.10", "lan1"})
    {
        // The index must be the real one, because the service looks up the link type by it.
        rEvents.EvLinkAddedA(if_nametoindex(pszLink), pszLink);
    }
    EXPECT_EQ(Get(Tagging("lo", "DefaultUserPriority")), "CsbErrNotFound");
    EXPECT_EQ(Get(Tagging("lan1.10", "DefaultUserPriority")), "CsbErrNotFound");
    EXPECT_EQ(Get(Tagging("lan1", "DefaultUserPriority")), "0");
    // The new row has tagging disabled, so the write asks for no tag and succeeds.
    EXPECT_EQ(m_heard.Count("priority 0 has been set on lan1"), 1);

    ASSERT_TRUE(COwnNetwork::Run("ip link delete lan1.10"));
    // The row is found by name and the index is not used, so any number will do. The link itself
    // still exists; the event alone takes its row away.
    rEvents.EvLinkRemovedA(999, "lan1");
    EXPECT_EQ(Get(Tagging("lan1", "DefaultUserPriority")), "CsbErrNotFound");
}

} // namespace JxTech
