/*
 * Tests the call completion monitor, with the fixture playing all its partners: the gateways,
 * their subscription list and the receiver of events. Calls to the list are written to m_log as
 * words, and events gather in m_vecEvents. While m_bStarted is false the gateways offer no
 * subscription list, as before their start.
 */
#include "SipEp/CCallCompletionMonitor.h"

#include <gtest/gtest.h>

namespace JxTech
{

namespace
{

// The gateway "gw" with its subscriptions, and "EpServ".
struct CCallCompletionMonitorTest : testing::Test,
                                    CCallCompletionMonitor::IGateways,
                                    ISubscriptionListCtrl,
                                    ISipEpCallCompletionMgr
{
    CCallCompletionMonitorTest() { m_monitor.SetCallCompletionMgr(this); }

    void Watch(unsigned uId, const char* pszGateway, int nType = CCallInterfaceId::nINT_TYPE_SIP)
    {
        m_monitor.AddCallCompletionA(uId, {"Port1", CCallInterfaceId::nINT_TYPE_CM}, {}, {pszGateway, nType}, {});
    }
    // Empties the log as it reads it, so each expectation sees only the calls since the one
    // before.
    std::string Take() { return std::exchange(m_log, {}); }

    bool HasGateway(const CString& rstrGateway) override { return rstrGateway == "gw"; }
    CEComPtr<ISubscriptionListCtrl> GetSubscriptions(const CString&) override
    {
        return CEComPtr<ISubscriptionListCtrl>::Share(m_bStarted ? this : nullptr);
    }
    void EvCallCompletionStatusA(unsigned uId, ECallCompletionEvent eEvent) override
    {
        m_vecEvents.emplace_back(uId, eEvent);
    }

    void AddA(uint32_t uId, const CString&, const CCallProperties&, const CCallProperties&) override
    {
        m_uSubscription = uId;
        m_log += "add ";
    }
    // An id other than that of the latest AddA() logs "? ", which makes the comparison of the log
    // fail.
    void SubscribeA(uint32_t uId) override { m_log += uId == m_uSubscription ? "subscribe " : "? "; }
    void RemoveA(uint32_t uId) override { m_log += uId == m_uSubscription ? "remove " : "? "; }
    void Initialize(ISubscriptionListMgr*, IEComUnknown*, CStorage*) override {}
    JxResult Activate() override { return resS_OK; }
    void UnsubscribeA(uint32_t) override {}
    void TerminateA() override {}
    void SetNetworkReadyA(bool) override {}
    JxResult QueryIf(const SEComGuid&, void**) override { return resFE_FAIL; }
    // A constant count, because the test framework owns the fixture and no release may delete it.
    unsigned AddIfRef() override { return 1; }
    unsigned ReleaseIfRef() override { return 1; }

    CCallCompletionMonitor m_monitor{*this};
    bool m_bStarted = false;
    uint32_t m_uSubscription = 0;
    std::string m_log;
    std::vector<std::pair<unsigned, ECallCompletionEvent>> m_vecEvents;
};

} // namespace

TEST_F(CCallCompletionMonitorTest, AWatchWaitsForItsGatewayAndOutlastsItsRestarts)
{
    Watch(7, "gw");
    EXPECT_EQ("", Take());
    m_bStarted = true;
    // The second "gw" plays a restart, after which the watch has to be added and subscribed anew.
    // "other" in between must add nothing.
    for (const char* pszGateway : {"gw", "other", "gw"})
    {
        m_monitor.OnGatewayStarted(pszGateway);
    }
    EXPECT_EQ("add subscribe add subscribe ", Take());

    m_monitor.OnDialogState(m_uSubscription, IDialogSubscriptionObserver::eDLGSUB_CONFIRMED);
    // Once removed, the watch must neither report the idle dialog nor return with the next start.
    m_monitor.RemoveCallCompletionA(7);
    m_monitor.OnDialogState(m_uSubscription, IDialogSubscriptionObserver::eDLGSUB_IDLE);
    m_monitor.OnGatewayStarted("gw");
    EXPECT_EQ("remove ", Take());
    EXPECT_EQ((decltype(m_vecEvents){{7, eCC_EVENT_TARGET_ACTIVE}}), m_vecEvents);
}

TEST_F(CCallCompletionMonitorTest, WhatNoGatewayLeadsToCannotBeWatched)
{
    // Started, so that the failures below cannot come from a gateway that is not ready. The first
    // watch fails on its unknown gateway, the second on its interface type although "gw" exists.
    m_bStarted = true;
    Watch(1, "other");
    Watch(2, "gw", CCallInterfaceId::nINT_TYPE_CM);
    EXPECT_EQ("", Take());
    EXPECT_EQ((decltype(m_vecEvents){{1, eCC_EVENT_MONITORING_FAILURE}, {2, eCC_EVENT_MONITORING_FAILURE}}),
              m_vecEvents);
}

} // namespace JxTech
