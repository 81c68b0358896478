/*
 * Drives the engine's state machine with real gateways inside a service bed, stops it at many
 * points of a start or a restart, and checks that no file descriptors are left. CGatewaysService
 * owns the machine: Run() builds it on the service's thread, and OnEngineStopped() has it taken
 * down there. The test's own thread follows along through two atomics, the count of gateway starts
 * and the state.
 */
#include "SipEp/CSipEngineStateMachine.h"

#include "ServiceBed/CServiceBed.h"
#include "SipEp/CCallCompletionMonitor.h"
#include "SipEp/CSipEpProvisionSupplier.h"
#include "SipEp/CSipEpReports.h"
#include "SipGateway/CSipGateway.h"
#include "SipStartup/CSipStackInitializer.h"
#include "platform/testing/COwnNetwork.h"

#include <filesystem>

namespace JxTech
{

namespace
{

const COwnNetwork ms_network; // Only root may listen to the machine's routers.

// The settings of "SipEp", and real gateways that never find an address.
class CGatewaysService final : public CVornService,
                               public CSipEpProvisionSupplier::IOwner,
                               public CSipEngineStateMachine::IOwner,
                               public CCallCompletionMonitor::IGateways
{
public:
    void Initialize(CApaSipComponentBase* pComponent)
    {
        CVornService::Initialize(
            {.m_pszTextKey = "SipEp", .m_uNumKey = 1400, .m_pComponent = pComponent, .m_uFlags = eFLAG_MANAGED});
    }

    void Run()
    {
        // The reports come before the machine, because GetGatewayCollaborators() takes the
        // observers from them when it is called.
        m_reports.emplace(CSipEpReports::SServices{this, nullptr, nullptr}, m_supplier->GetStatus(), m_monitor);
        m_run.emplace(*this, *this, m_supplier->GetEngineProvision(), m_supplier->GetStatus(),
                      m_supplier->GetGatewayProvision().GetGatewayNames());
        m_run->StartA();
    }

    std::optional<CSipEngineStateMachine> m_run;
    std::atomic<unsigned> m_uGatewayStarts{0};
    // Holds string literals only, so storing the pointer is enough to pass the state between
    // threads.
    std::atomic<const char*> m_pszState{"stopped"};

private:
    void OnServiceStarting() override { m_supplier.emplace(*this).Initialize(this); }
    void OnServiceStopped() override { m_supplier.reset(); }

    SGatewayCollaborators GetGatewayCollaborators() override
    {
        SGatewayCollaborators st = m_reports->GetObservers();
        st.m_pGwProv = &m_supplier->GetGatewayProvision();
        st.m_pSipEpProv = &m_supplier->GetEngineProvision();
        return st;
    }
    void OnEngineStarted() override { m_pszState = "started"; }
    void OnEngineStopped() override
    {
        // Posted, because the machine is the one calling and must not be destroyed within its own
        // call. It goes before the reports, whose observers its gateways use. The state is set
        // last: whoever reads "stopped" knows that both are gone and that Run() may build new
        // ones.
        PostToThread([this] {
            m_run.reset();
            m_reports.reset();
            m_pszState = "stopped";
        });
    }
    void OnGatewayInService(const CString&) override { ++m_uGatewayStarts; }

    void OnEngineStopping() override {}
    void OnGatewayStarted(const CString&) override {}
    void OnAllGatewaysStarted() override {}
    void NotifySipEngineConfigurationChanged(CSipEngine::EConfigurationItem) override {}
    void RefreshRegistration(const CString&) override {}
    void RefreshMwiSubscription(const CString&) override {}
    void OnUsersChanged() override {}
    void Announce(const SVornMsgInfo&, CVornMsgArguments) override {}
    void OnReadiness(bool) override {}
    void OnRegistrationFault(const CString&, bool) override {}
    bool HasGateway(const CString&) override { return false; }
    CEComPtr<ISubscriptionListCtrl> GetSubscriptions(const CString&) override { return {}; }

    std::optional<CSipEpProvisionSupplier> m_supplier;
    CCallCompletionMonitor m_monitor{*this};
    std::optional<CSipEpReports> m_reports;
};

// Listing the directory takes a descriptor of its own. It is in each count alike, so comparisons
// hold.
auto CountDescriptors()
{
    return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
}

} // namespace

TEST(CSipEngineStateMachine, StopsAtEveryStepOfAStartOrARestartAndLeavesNothing)
{
    ASSERT_EQ(resS_OK, CSipStackInitializer::Initialize());
    CSipGateway::InitializeCSipGateway();
    InitializeCSipCalls();
    CServiceBed bed;
    CGatewaysService* pService = nullptr;
    bed.AddLine("Port1", "fxs");
    bed.Start("SipEp", [&](CServiceBed::CComponent& rComponent) { pService = rComponent.Create<CGatewaysService>(); });
    bed.Script("SipEp.Gateway.DeleteAllRows\nSipEp.InsertGateway Name=a\nSipEp.InsertGateway Name=b");
    // Inserted gateways take effect only with a restart, so the service has to start again to have
    // "a" and "b".
    bed.Restart("SipEp");

    const auto run = [&] {
        // Set before Run() is handed over. Later it could overwrite "started", and without it
        // stop() could take the "stopped" of the round before for its own.
        pService->m_pszState = "starting";
        bed.OnServiceThread([&] { pService->Run(); });
    };
    const auto stop = [&] {
        bed.OnServiceThread([&] { pService->m_run->StopA(); });
        return bed.Await([&] { return pService->m_pszState.load(); }, "stopped");
    };

    run();
    ASSERT_EQ("started", bed.Await([&] { return pService->m_pszState.load(); }, "started"));
    bed.OnServiceThread([&] { pService->m_run->RestartGatewaysA(); });
    // Two gateways, each in service once after the start and once after the restart.
    EXPECT_EQ("4", bed.Await([&] { return std::to_string(pService->m_uGatewayStarts); }, "4"));
    ASSERT_EQ("stopped", stop());
    // Measured after one full run, so that what the first run opens for good is not taken for a
    // leak.
    const auto nBefore = CountDescriptors(); // With those of threads that are still ending.

    // Each pass through the service's thread lets the start get a little further before the stop.
    // Even rounds stop a plain start; odd ones also ask for restarts at steps 0, 7, 14 and so on.
    // Round 1 has no steps and so no restart, round 15 has seven steps and one restart, round 17
    // has eight steps and two.
    for (unsigned uRound = 0; uRound < 100; ++uRound)
    {
        run();
        for (unsigned uStep = 0; uStep < uRound / 2; ++uStep)
        {
            bed.OnServiceThread([&] {
                if (uRound % 2 == 1 && uStep % 7 == 0)
                {
                    pService->m_run->RestartGatewaysA();
                }
            });
        }
        ASSERT_EQ("stopped", stop()) << uRound;
    }
    const auto describe = [&] { return std::string(CountDescriptors() > nBefore ? "some left" : "none left"); };
    // Awaited, not compared at once, since threads that are still ending may hold descriptors a
    // little longer.
    EXPECT_EQ("none left", bed.Await(describe, "none left"));

    // Taken down in the reverse order of the setup: the bed with its service first, the stack that
    // all of it rests on last.
    bed.Stop();
    FinalizeCSipCalls();
    CSipGateway::FinalizeCSipGateway();
    CSipStackInitializer::Finalize();
}

} // namespace JxTech
