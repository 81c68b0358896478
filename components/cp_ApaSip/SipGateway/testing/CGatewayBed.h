/*
 * Runs one gateway on a real engine inside the test process and turns what both report into short
 * texts that a test can wait for. Start hands this object to them as manager and observer; the
 * overrides that report something pass a text to Note, which appends it to m_events, and Hears
 * takes it out again. m_mutex guards that list, as the callbacks may come on another thread than
 * the test's. Settings go into m_provision and m_with before Start, and Stop ends the gateway
 * before the engine it runs on.
 */
#pragma once

#include "CallManager/CCallManager.h"
#include "SipBase/SipText.h"
#include "SipBase/testing/SFakeProvision.h"
#include "SipGateway/CSipGateway.h"
#include "SipStartup/CSipStackInitializer.h"
#include "testing/CRunner.h"

#include <condition_variable>
#include <gtest/gtest.h>
#include <mutex>
#include <unistd.h>

namespace JxTech
{

// One gateway on the real stack, at a loopback address that no other process uses. What it tells is written down. For
// tests only: link sip_SipStartup and libs_testing.
//
//     CGatewayBed bed;
//     bed.m_provision.m_stConfig.m_eKeepAliveMethod = ...;
//     bed.Start();
//     EXPECT_TRUE(bed.Hears("open"));
class CGatewayBed : private ISipEngineMgr, private ISipGatewayMgr, private ISipGatewayObserver
{
public:
    static CSocketAddr GetAddress(uint16_t uPort = 0)
    {
        // The process id is spread over the three lower bytes, so test processes that run side by
        // side get different addresses. Id 70000 gives 64 + 1, 17 and 112, thus 127.65.17.112. Ids
        // below 2^22 keep the second byte between 64 and 127.
        const auto uPid = static_cast<unsigned>(getpid());
        CString strAddress;
        strAddress.Format(0, "127.%u.%u.%u", 64 + (uPid >> 16), (uPid >> 8) & 0xFF, uPid & 0xFF);
        return CSocketAddr(strAddress.CStr(), uPort);
    }

    CGatewayBed()
    {
        EXPECT_EQ(resS_OK, CSipStackInitializer::Initialize());
        CCallManager::InitializeCCallManager();
        CSipGateway::InitializeCSipGateway();
        InitializeCSipCalls();
        m_provision.m_localAddress = GetAddress();
    }
    virtual ~CGatewayBed()
    {
        // Gateway and engine must be gone before the modules are finalized, which happens in the
        // reverse order of the constructor. A test may have called Stop itself: it skips what is
        // already null.
        Stop();
        FinalizeCSipCalls();
        CSipGateway::FinalizeCSipGateway();
        CCallManager::FinalizeCCallManager();
        CSipStackInitializer::Finalize();
    }

    void Start()
    {
        // After StopGateway the engine is still there and is used again. Only Stop sets the
        // pointer to null, so that the next Start makes a new one.
        if (m_pEngine == nullptr)
        {
            m_pEngine =
                new CSipEngine(m_provision, *this, {GetThread(m_core), GetThread(m_transport), GetThread(m_dns)});
            EXPECT_EQ(resS_OK, m_pEngine->Start());
            m_pEngine->UpdateDefaultTlsContexts();
        }
        // These three replace whatever the test has put there; the other fields of m_with reach
        // the gateway as the test left them.
        m_with.m_pGwProv = &m_provision;
        m_with.m_pSipEpProv = &m_provision;
        m_with.m_pSipGatewayObserver = this;
        // A failure here returns from Start at once, so the lines below never use a null gateway.
        // The macro needs a function that returns void.
        ASSERT_EQ(resS_OK, m_gateway.CreateInstance(CLSID_CSipGateway));
        m_gateway->Initialize({"default", CCallInterfaceId::nINT_TYPE_SIP}, *m_pEngine, *this, m_with);
        m_gateway->Start();
        OnCoreThread([] {});
    }
    // The engine runs on, and Start makes a new gateway.
    void StopGateway()
    {
        if (m_gateway)
        {
            // The pointer is kept until EvGatewayStopped has noted the end. Hearing "stopped" also
            // drops the events before it, so a test that cares about those must ask for them
            // first.
            m_gateway->ShutdownA();
            EXPECT_TRUE(Hears("stopped"));
            m_gateway.Reset();
        }
    }
    void Stop()
    {
        StopGateway();
        if (m_pEngine != nullptr)
        {
            // The engine still reports to this object while it shuts down, hence the wait before
            // its reference is given up. A timeout fails the test, but the release follows all the
            // same.
            m_pEngine->ShutdownA();
            EXPECT_TRUE(Hears("engine ended"));
            std::exchange(m_pEngine, nullptr)->Release();
        }
    }

    // The settings of a running gateway belong to its thread.
    void OnCoreThread(const std::function<void()>& call) { m_core.Run(call); }

    // Waits for an event with this beginning. It and all before it are then forgotten.
    testing::AssertionResult Hears(const std::string& event)
    {
        // With "no address", "open" and "stopped" in the list, Hears("open") leaves just
        // "stopped". The list is looked at before any waiting, so an event noted earlier counts
        // too. After a timeout nothing is removed, and the failure prints what did come.
        std::unique_lock lock(m_mutex);
        const auto find = [&] {
            return std::ranges::find_if(m_events, [&](const std::string& r) { return r.starts_with(event); });
        };
        if (!m_changed.wait_for(lock, std::chrono::milliseconds(uPATIENCE_MS),
                                [&] { return find() != m_events.end(); }))
        {
            return testing::AssertionFailure() << "only " << testing::PrintToString(m_events);
        }
        // The wait returns with the lock held, so this second search sees the same list and finds
        // the same event.
        m_events.erase(m_events.begin(), find() + 1);
        return testing::AssertionSuccess();
    }

    SFakeProvision m_provision;
    SGatewayCollaborators m_with; // The test adds those that its modules need.
    CSipEngine* m_pEngine = nullptr;
    CEComPtr<ISipGatewayCtrl> m_gateway;

private:
    static CEComPtr<IEComUnknown> GetThread(CRunner& rRunner)
    {
        return CEComPtr<IEComUnknown>::Attach(rRunner.GetThread()->GetIEComUnknown());
    }

    void Note(const std::string& event)
    {
        const std::lock_guard lock(m_mutex);
        m_events.push_back(event);
        m_changed.notify_all();
    }

    void EvSipEngineShutdownCompleted() override { Note("engine ended"); }
    void EvGatewayStarted(const CCallInterfaceId&) override {}
    void EvGatewayStopped(const CCallInterfaceId&) override { Note("stopped"); }
    void EvGatewayRestartRequired(const CCallInterfaceId&) override { Note("restart required"); }
    void EvListeningStateChanged(const CCallInterfaceId&, EListeningState eState) override
    {
        using enum EListeningState;
        static const std::map<EListeningState, const char*> ms_mapNAMES = {
            {eIDLE, "no address"}, {eOPEN, "open"}, {eSOCKET_ERR, "socket error"}, {eWAITING_FOR_TIME, "no time"}};
        // A state that is not in the table leaves no event, so a test cannot wait for it.
        if (ms_mapNAMES.contains(eState))
        {
            Note(ms_mapNAMES.at(eState));
        }
    }
    void EvKeepAliveStatus(const CCallInterfaceId&, const CFqdn& rServer, bool bOwn, bool bUnreachable) override
    {
        // Only beginnings are compared, so Hears("server unreachable") passes over "other server
        // unreachable" and the two kinds stay apart.
        Note(std::string(bOwn ? "server " : "other server ") + (bUnreachable ? "unreachable " : "reachable ") +
             ConvertToDisplay(rServer).CStr());
    }
    void EvTlsPersistentConnectionStatus(const CCallInterfaceId&, unsigned uId, ETlsPersistentConnectionState eState,
                                         const CFqdn&, const CSocketAddr&, ETlsReason eReason) override
    {
        // The numeric value of the enumerator is the index into both tables, so their order must
        // follow the enums. Connection 2 with state 3 and reason 0 gives "tls 2 up"; state 0 with
        // reason 2 gives "tls 2 down not trusted".
        constexpr const char* apszSTATES[] = {" down", " retiring", " unverified", " up"};
        constexpr const char* apszREASONS[] = {"",
                                               " refused",
                                               " not trusted",
                                               " expired",
                                               " not yet valid",
                                               " other name",
                                               " we are refused",
                                               " socket error",
                                               " unspecified"};
        Note("tls " + std::to_string(uId) + apszSTATES[static_cast<int>(eState)] +
             apszREASONS[static_cast<int>(eReason)]);
    }
    void EvTlsConnectionOcspStatus(const CString& rstrSubject, const CString&, const CString&, const CString&,
                                   EOcspStatus eStatus) override
    {
        constexpr const char* apszSTATUS[] = {"good ",        "unknown ",     "revoked ",
                                              "unreachable ", "invalid URL ", "invalid response "};
        Note(std::string("ocsp ") + apszSTATUS[static_cast<int>(eStatus)] + rstrSubject.CStr());
    }
    void EvEventHandlingReceived(const CCallInterfaceId&, bool bCheckSync) override
    {
        Note(bCheckSync ? "check-sync" : "reboot");
    }
    void EvKeepAliveDestinationEmpty(const CCallInterfaceId&) override { Note("no destination"); }
    void EvKeepAliveDestinationWrongIpVersion(const CCallInterfaceId&, const CFqdn&) override
    {
        Note("wrong IP version");
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_events;
    // Declared after the mutex and the list, the runners are destroyed before them, so Note does
    // not lose its members while a runner still exists.
    CRunner m_core{"SipCore"};
    CRunner m_transport{"SipTransport"};
    CRunner m_dns{"SipDns"};
};

} // namespace JxTech
