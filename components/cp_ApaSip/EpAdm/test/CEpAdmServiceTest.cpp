/*
 * Runs the service in a test bed with two analogue lines and a digital one, and checks its call
 * decisions, states, locks, draining and traps. The fixture is observer, controller and event
 * listener in one, and writes what it hears into a diary. Tests act through the public methods,
 * the events or configuration scripts, and then compare the states or the diary with an expected
 * text. Most changes are posted, so the helpers that read results first let the service settle.
 */
#include "EpAdm/CEpAdmService.h"

#include "NlmCore/INlmCoreCtrl.h"
#include "ServiceBed/CServiceBed.h"

namespace JxTech
{

namespace
{

using CId = CCallInterfaceId;

// The three lines bear the names that the fixture adds to the hardware. The SIP one has no line
// and thus no endpoint.
const CId ms_sip("default", CId::nINT_TYPE_SIP);
const CId ms_port1("Port1", CId::nINT_TYPE_FXS);
const CId ms_port2("Port2", CId::nINT_TYPE_FXO);
const CId ms_bri1("Bri1", CId::nINT_TYPE_ISDN);

class CEpAdmTest : public testing::Test,
                   protected CServiceBed,
                   protected IEpAdmObserver,
                   protected IUnitAdmObserver,
                   protected IEpAdmController,
                   private IServiceEvents
{
protected:
    CEpAdmTest()
    {
        // The lines must be there before the start, because the service makes its endpoints from
        // them at that time only.
        AddLine("Port1", "fxs");
        AddLine("Port2", "fxo");
        AddLine("Bri1", "bri", 1);
        Start("EpAdm", [this](CComponent& rComponent) { m_pEpAdm = rComponent.Create<CEpAdmService>(); });
        OnServiceThread([this] { ServiceEvents().RegisterListener(this, m_pEpAdm); });
        // An endpoint begins with a registration fault, so without this no line could take a call.
        RegisterAll();
    }
    ~CEpAdmTest() override
    {
        OnServiceThread([this] { ServiceEvents().UnregisterListener(this); });
        Stop();
    }

    static CServiceEventDispatcher& ServiceEvents() { return GetEventDispatcher<CServiceEventDispatcher>(); }

    void RegisterAll()
    {
        for (const char* pszLine : {"Port1", "Port2", "Bri1"})
        {
            m_pEpAdm->RegistrationFaultA(pszLine, false);
        }
        Settle();
    }
    void RestartWith(const std::string& rstrSetting)
    {
        // The answer to NeedRestartInfo shows that the setting waits for a restart. If the
        // assertion fails, only this helper is left, and the test goes on without the restart.
        ASSERT_EQ(Script(rstrSetting + "\nEpAdm.NeedRestartInfo"), "Yes");
        Restart("EpAdm");
        RegisterAll();
    }

    bool IsAllowed(const CId& rFrom, const CId& rTo)
    {
        CCall call;
        call.GetSrcCallPeer()->SetInterfaceId(rFrom);
        call.GetDstCallPeer()->SetInterfaceId(rTo);
        return m_pEpAdm->IsCallAllowed(&call, 0);
    }

    std::string States(const std::string& rstrLine)
    {
        // Changes are posted to the service's thread; without settling, the script could read the
        // state from before them.
        Settle();
        const std::string strRow = "EpAdm.Endpoint[EpId=" + rstrLine + "].";
        return Script(strRow + "AdminState\n" + strRow + "OpState\n" + strRow + "UsageState");
    }
    std::string UnitStates()
    {
        Settle();
        return Script("EpAdm.UnitAdminState\nEpAdm.UnitOpState\nEpAdm.UnitUsageState");
    }
    std::string Told()
    {
        Settle();
        return m_diary.Take();
    }

    void EvEndpointLockChanged(const CString& rstrEndpoint, bool bLocked, bool bForce) override
    {
        // An exclamation mark stands for a forced lock, so "Port1 locked!" and "Port1 locked" are
        // different reports.
        m_diary.Write((rstrEndpoint + (bLocked ? " locked" : " open") + (bForce ? "!" : "")).CStr());
    }
    void EvUnitUsableChanged(bool bUsable) override { m_diary.Write(bUsable ? "usable" : "unusable"); }
    void ActivateEndpoint(const CString& rstrEndpoint, bool bActivate) override
    {
        m_diary.Write((rstrEndpoint + (bActivate ? " on" : " off")).CStr());
    }
    void EvDrainingCompletedA(uint32_t uService) override { m_diary.Write("drained " + std::to_string(uService)); }

    CEpAdmService* m_pEpAdm = nullptr;
    CDiary m_diary;
};

} // namespace

TEST_F(CEpAdmTest, LetsEveryLineReachSipAndOnlyDigitalOnesEachOther)
{
    for (const CId& rFrom : {ms_sip, ms_port1, ms_port2, ms_bri1})
    {
        for (const CId& rTo : {ms_sip, ms_port1, ms_port2, ms_bri1})
        {
            // Of the 16 pairs, 7 are allowed: the 6 with SIP on exactly one side, and the digital
            // line to itself. SIP to SIP is refused, as is any analogue line to another line.
            EXPECT_EQ(IsAllowed(rFrom, rTo),
                      (rFrom == ms_sip) != (rTo == ms_sip) || (rFrom == ms_bri1 && rTo == ms_bri1))
                << rFrom.GetName() << " to " << rTo.GetName();
        }
    }
    // A line that the service does not know is refused, though its kind may be called from SIP.
    EXPECT_FALSE(IsAllowed(ms_sip, {"Bri9", CId::nINT_TYPE_ISDN}));
}

TEST_F(CEpAdmTest, AnswersTheCallManagerWhileItsOwnThreadIsBusy)
{
    // The service's thread is held until the other thread has its answer. If IsCallAllowed waited
    // for the service's thread, neither would ever go on.
    EXPECT_TRUE(OnServiceThread([this] {
        bool bAllowed = false;
        std::thread([&] { bAllowed = IsAllowed(ms_sip, ms_port1); }).join();
        return bAllowed;
    }));
}

TEST_F(CEpAdmTest, DerivesTheStatesFromRegistrationLineAndCalls)
{
    EXPECT_EQ(UnitStates(), "Unlocked Enable Idle");
    m_pEpAdm->RegistrationFaultA("Port1", true);
    // A registration fault alone takes the endpoint out of service, and its calls with it.
    EXPECT_EQ(States("Port1"), "Unlocked Disable IdleUnusable");
    EXPECT_FALSE(IsAllowed(ms_port1, ms_sip));

    // Whether a line is ready counts only where that is wanted.
    EXPECT_EQ(States("Port2"), "Unlocked Enable Idle");
    // Port2 has never been reported as ready. That did not matter until now, and from here on it
    // disables the endpoint, while the unit stays enabled through the others.
    m_pEpAdm->DisableEndpointWhenLineNotOperationalA("Port2", true);
    EXPECT_EQ(States("Port2"), "Unlocked Disable IdleUnusable");
    EXPECT_EQ(UnitStates(), "Unlocked Enable Idle");
    m_pEpAdm->SetLineReadyA(ms_port2, true);
    m_pEpAdm->SetLineInUseA(ms_port2, true);
    EXPECT_EQ(States("Port2"), "Unlocked Enable Busy");
    EXPECT_TRUE(IsAllowed(ms_sip, ms_port2));
    // Bri1 is still free, so the unit is only active. Once Bri1 is in use as well it is busy,
    // because Port1 still has its fault and does not count as free.
    EXPECT_EQ(UnitStates(), "Unlocked Enable Active");

    m_pEpAdm->SetLineInUseA(ms_bri1, true);
    EXPECT_EQ(UnitStates(), "Unlocked Enable Busy");
}

TEST_F(CEpAdmTest, LocksAnEndpointWhenItsCallHasEnded)
{
    RestartWith("EpAdm.BehaviorWhileInUnitShuttingDownState=BlockNewCalls");
    m_pEpAdm->AddAdminObserverA("Port1", this);
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    // Writing or reading noOp triggers nothing, so the diary below holds a single entry for the
    // graceful lock.
    EXPECT_EQ(Script("EpAdm.Endpoint[EpId=Port1].Lock=noOp\nEpAdm.Endpoint[EpId=Port1].Lock=Lock\nEpAdm.Endpoint[EpId="
                     "Port1].Lock"),
              "noOp");
    EXPECT_EQ(States("Port1"), "ShuttingDown Enable Busy");
    // New calls are blocked in this setting, so the line is closed to them while its own call
    // still runs.
    EXPECT_FALSE(IsAllowed(ms_sip, ms_port1));
    EXPECT_TRUE(IsAllowed(ms_sip, ms_port2));

    Script("EpAdm.Endpoint[EpId=Port1].ForceLock=ForceLock");
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(States("Port1"), "Locked Enable IdleUnusable");
    Script("EpAdm.Endpoint[EpId=Port1].Unlock=Unlock");
    // The entries come from adding the observer, Lock, ForceLock and Unlock. The end of the call
    // adds none, because with blocked calls the lock was reported at once.
    EXPECT_EQ(Told(), "Port1 open, Port1 locked, Port1 locked!, Port1 open");

    m_pEpAdm->RemoveAdminObserver("Port1", this);
    Script("EpAdm.UnitLock");
    EXPECT_EQ(Told(), "");
    // The unit's lock makes the endpoint unusable but leaves the endpoint's own administrative
    // state unlocked.
    EXPECT_EQ(States("Port1"), "Unlocked Enable IdleUnusable");
}

TEST_F(CEpAdmTest, KeepsIdleLinesOpenUntilTheLastCallEnds)
{
    m_pEpAdm->AddAdminObserverA("Port2", this);
    m_pEpAdm->AddAdminObserverA(this);
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    // Takes out the first reports that both observers get on being added, so that only the effect
    // of the lock is compared below.
    Told();

    Script("EpAdm.UnitLock");
    EXPECT_EQ(UnitStates(), "ShuttingDown Enable Active");
    EXPECT_TRUE(IsAllowed(ms_sip, ms_port2));
    // Port2 is told open, as the call on Port1 keeps the unit from locking. The unit's observer
    // hears nothing, because the unit is still usable.
    EXPECT_EQ(Told(), "Port2 open");

    // Whoever dials has his line in use already.
    m_pEpAdm->SetLineInUseA(ms_port2, true);
    m_pEpAdm->SetLineInUseA(ms_bri1, true);
    Script("EpAdm.Endpoint[EpId=Bri1].Lock=Lock");
    Settle();
    EXPECT_TRUE(IsAllowed(ms_port2, ms_sip));
    // Both lines are in use, but Bri1 has a lock of its own, while Port2 is only under the unit's,
    // which still lets calls in.
    EXPECT_FALSE(IsAllowed(ms_bri1, ms_sip));

    m_pEpAdm->SetLineInUseA(ms_bri1, false);
    m_pEpAdm->SetLineInUseA(ms_port2, false);
    Told();
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(UnitStates(), "Locked Enable IdleUnusable");
    EXPECT_FALSE(IsAllowed(ms_sip, ms_port2));
    // The end of the last call locks the unit. Port2 hears of it through the change of its usage
    // state, without another command.
    EXPECT_EQ(Told(), "unusable, Port2 locked");
}

TEST_F(CEpAdmTest, ForcesABusyLineUnderEitherBehaviour)
{
    m_pEpAdm->AddAdminObserverA("Port1", this);
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    Script("EpAdm.UnitForceLock");
    // New calls are allowed by default, and the line is busy, yet a forced lock is reported at
    // once.
    EXPECT_EQ(Told(), "Port1 open, Port1 locked!");
}

TEST_F(CEpAdmTest, DrainsAndGivesTheUnitBackAsItFoundIt)
{
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    // The number belongs to another service, so the unit stays unlocked.
    ServiceEvents().EvDrainingRequestedA(1400);
    EXPECT_EQ(UnitStates(), "Unlocked Enable Active");
    ServiceEvents().EvDrainingRequestedA(1500);
    Script("EpAdm.UnitUnlock");
    EXPECT_EQ(UnitStates(), "ShuttingDown Enable Active");
    // The unlock has been denied, and the draining is not complete while the call lasts.
    EXPECT_EQ(Told(), "");

    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(Told(), "drained 1500");
    ServiceEvents().EvDrainingRequestedA(1500); // Somebody else, before the first has left.
    // The unit is still locked from the first draining, so the second is complete at once. It must
    // not take that lock for the operator's, or the unit would stay locked after the cancellation.
    EXPECT_EQ(Told(), "drained 1500");
    ServiceEvents().EvDrainingCancelledA(1500);
    EXPECT_EQ(UnitStates(), "Unlocked Enable Idle");

    // A lock that only hurries the draining on does not outlast it.
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    ServiceEvents().EvDrainingRequestedA(1500);
    Settle();
    Script("EpAdm.UnitForceLock");
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(Told(), "drained 1500");
    ServiceEvents().EvDrainingCancelledA(1500);
    EXPECT_EQ(UnitStates(), "Unlocked Enable Idle");

    // Nor does one that the operator has taken back.
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    ServiceEvents().EvDrainingRequestedA(1500);
    Settle();
    // The lock clears the flag that marks the lock as the draining's, and the denied unlock sets
    // it again, so the unit opens in the end.
    Script("EpAdm.UnitLock\nEpAdm.UnitUnlock");
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(Told(), "drained 1500");
    ServiceEvents().EvDrainingCancelledA(1500);
    EXPECT_EQ(UnitStates(), "Unlocked Enable Idle");

    // The operator's lock outlasts a draining that it meets, a cancelled update, and a later draining.
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    ServiceEvents().EvDrainingRequestedA(1500);
    Settle();
    Script("EpAdm.UnitLock");
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(Told(), "drained 1500");
    ServiceEvents().EvDrainingCancelledA(1500);
    EXPECT_EQ(UnitStates(), "Locked Enable IdleUnusable");
    ServiceEvents().EvDrainingCancelledA(1500);
    ServiceEvents().EvDrainingRequestedA(1500);
    ServiceEvents().EvDrainingCancelledA(1500);
    // Only the request made in between completes, at once since the unit is locked. Neither
    // cancellation sends anything or touches the operator's lock.
    EXPECT_EQ(Told(), "drained 1500");
    EXPECT_EQ(UnitStates(), "Locked Enable IdleUnusable");
}

TEST_F(CEpAdmTest, KeepsNobodyWaitingForADrainingWhenItStops)
{
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    ServiceEvents().EvDrainingRequestedA(1500);
    Restart("EpAdm");
    // The call never ends here; the completion comes from the stop itself.
    EXPECT_EQ(Told(), "drained 1500");
}

TEST_F(CEpAdmTest, StartsWithTheLocksOfItsSettingsOnly)
{
    // The setting for Port2 does not touch the running service, while the lock of Port1 acts at
    // once but is not kept over a restart.
    Script("EpAdm.Endpoint[EpId=Port2].InitialAdminStateConfig=Locked\nEpAdm.Endpoint[EpId=Port1].Lock=Lock");
    EXPECT_EQ(States("Port2"), "Unlocked Enable Idle");
    Restart("EpAdm");
    // The lines are not registered again after this restart, so both endpoints are still disabled
    // by their initial fault.
    EXPECT_EQ(States("Port1"), "Unlocked Disable IdleUnusable");
    EXPECT_EQ(States("Port2"), "Locked Disable IdleUnusable");
}

TEST_F(CEpAdmTest, ShutsDownLinesThatSipCannotServeWhenSoSet)
{
    m_pEpAdm->SetAdminController("Port1", this);
    m_pEpAdm->RegistrationFaultA("Port1", true);
    // The one entry is the first answer to a new controller. Without automatic shutdown the fault
    // adds nothing.
    EXPECT_EQ(Told(), "Port1 on");

    RestartWith("EpAdm.EndpointAutomaticShutdownEnable=Enable\nEpAdm.UnitDisabledWhenNoGatewayReadyEnable=Enable");
    // The restart has made new endpoints, so the controller has to be set again.
    m_pEpAdm->SetAdminController("Port1", this);
    m_pEpAdm->SetLineInUseA(ms_port1, true);
    m_pEpAdm->SipGatewayReadyA(false);
    // One answer each for setting the controller, taking the line into use and losing the gateway.
    // The call keeps the line active in spite of the missing gateway.
    EXPECT_EQ(Told(), "Port1 on, Port1 on, Port1 on");
    m_pEpAdm->SetLineInUseA(ms_port1, false);
    EXPECT_EQ(UnitStates(), "Unlocked Disable IdleUnusable");
    m_pEpAdm->SipGatewayReadyA(true);
    m_pEpAdm->RegistrationFaultA("Port1", true);
    // The end of the call lets the line go, the gateway brings it back, and the fault shuts it
    // down again although a gateway is ready.
    EXPECT_EQ(Told(), "Port1 off, Port1 on, Port1 off");
}

TEST_F(CEpAdmTest, SendsATrapWhenAnEndpointGoesDownOrUp)
{
    struct SMailbox : INlmCoreCtrl
    {
        JxResult SendNotification(const SNlmSnmpMsg& rstTrap) override
        {
            m_diary.Write(rstTrap.m_strText.CStr() +
                          std::string(rstTrap.m_eKind == SNlmSnmpMsg::eLINK_UP ? " up " : " down ") +
                          std::to_string(rstTrap.m_auValues[2]));
            // The failure is reported on purpose: the second trap must still come after the first
            // could not be delivered.
            return resFE_OUT_OF_MEMORY;
        }
        bool IsPendingNotification() override { return false; }
        JxResult GetNotification(SNlmSnmpMsg&, uint64_t&) override { return resFE_FAIL; }
        JxResult RemoveNotification() override { return resFE_FAIL; }
        CDiary m_diary;
    };
    const auto spMailbox = std::make_shared<SMailbox>();
    CVornRegistry::Instance()->RegisterCtrlInterface("Nlm/INlmCoreCtrl", spMailbox);
    m_pEpAdm->RegistrationFaultA("Port1", true);
    // The lock sends no trap, because it leaves the operational state as it is. Of the three lines
    // that are registered next, only Port1 had a fault, so only one trap follows.
    Script("EpAdm.Endpoint[EpId=Port1].Lock=Lock");
    RegisterAll();
    // The registry is shared by the whole process, so the mailbox must be taken out before another
    // test runs.
    CVornRegistry::Instance()->UnregisterCtrlInterface("Nlm/INlmCoreCtrl");
    EXPECT_EQ(spMailbox->m_diary.Take(), "Port1 down 1, Port1 up 2");
}

} // namespace JxTech
