/*
 * Puts the relay between a played call manager and a played SIP side, and checks what becomes of a
 * call that is refused because its line must register first. The refusal starts a refresh of the
 * registration, and the status reported next decides whether the call is set up anew or released.
 * One SSide object receives the relay's output in both directions. The last test leaves the relay
 * out and checks the release that the gateway itself gives for such a refusal.
 */
#include "SCallsBed.h"
#include "SipCalls/CSipCallInterfaceRelay.h"

namespace JxTech
{

namespace
{

// The relay stands between the line and a SIP side that the test plays.
struct CRelayTest : CCallTest
{
    // Of the requests made to it, only RefreshRegistrationA leaves a trace in the log.
    struct SRegistrand final : CSipModule<IRegistrandCtrl>
    {
        using CSipModule::CSipModule;

        JxResult Initialize(IRegistrandMgr*, IEComUnknown*, CStorage*) override { return resS_OK; }
        JxResult Activate() override { return resS_OK; }
        void SetUsersA(std::vector<CString>, bool) override {}
        void RefreshAllA(bool) override {}
        void RefreshRegistrationA(const CString& rstrId, bool, unsigned) override
        {
            ms_pBed->log << "refresh:" << rstrId.CStr() << ' ';
        }
        void RegisterA(const CString&) override {}
        void UnregisterA(const CString&) override {}
        void TerminateA() override {}
        void SetNetworkReadyA(bool) override {}
    };
    struct SSide final : ICallInterface
    {
        void CallSetup(unsigned uCallId) override
        {
            ms_pBed->log << "setup ";
            m_uCallId = uCallId;
        }
        void CallProgress(unsigned, std::unique_ptr<ICallProgressInfo>) override {}
        void CallConnect(unsigned, std::unique_ptr<ICallConnectInfo>) override {}
        void CallRelease(unsigned, unsigned uCause, std::unique_ptr<ICallReleaseInfo>) override
        {
            ms_pBed->log << "release:" << uCause << ' ';
        }
        void CallMessage(unsigned, std::unique_ptr<ICallMessageInfo>) override {}
        // The fixture owns this object as a member, so no count is kept.
        unsigned AddIfRef() override { return 1; }
        unsigned ReleaseIfRef() override { return 1; }

        unsigned m_uCallId = 0;
    };

    CRelayTest()
    {
        m_settings.m_eBehaviorOnInitialRegistrationReception =
            EBehaviorOnInitialRegistrationReception::eENDPOINT_REGISTRATION;
        m_provision.m_mapUsers = {{"Port1", {}}, {"Port2", {}}};
        m_pRelay->Initialize(m_registrand.Get(), g_pCoreThread, &m_storage);
        m_pRelay->SetDestinationCallInterface(CCallInterfaceId::nINT_TYPE_CM, &m_side);
        m_pRelay->SetDestinationCallInterface(CCallInterfaceId::nINT_TYPE_SIP, &m_side);
    }
    ~CRelayTest() override
    {
        // The call manager's reference from MakeCall must be given back here, because the bed's
        // destructor runs later and expects an empty table. The relay must go here too, while
        // m_side and m_registrand still exist.
        CCallTableLock(m_table)->ReleaseCall(m_managerId, m_uCallerId);
        m_pRelay->Terminate();
        m_pRelay->Release();
        Run();
    }

    // As the call manager has it while the caller waits.
    unsigned MakeCall()
    {
        const unsigned uCallId = CreateCall(Number("200"), Number("100"));
        const CCallTableLock table(m_table);
        m_uCallerId = table->GetCall(uCallId)->GetSrcCallId();
        // This second holder keeps the caller's leg in the table when the first attempt is
        // released; once the call manager has let it go, the relay places no new attempt.
        table->AddRefCall(m_managerId, m_uCallerId);
        return uCallId;
    }
    void Refuse(unsigned uCallId)
    {
        m_pRelay->GetCallInterface(CCallInterfaceId::nINT_TYPE_SIP, true)
            ->CallRelease(uCallId, uCAUSE_TIMER_EXPIRY, std::make_unique<CCallReleaseInitialRegistration>());
        Run();
    }
    void Report(const char* pszUser, IRegistrationObserver::ERegStatus eStatus)
    {
        // Relies on the relay being the last observer in the storage.
        m_storage.GetRegObservers().back()->EvRegistrationStatus(m_gatewayId, pszUser, eStatus, {}, {}, {});
    }

    CEComPtr<IRegistrandCtrl> m_registrand = CEComPtr<IRegistrandCtrl>::Attach(new SRegistrand(nullptr));
    const CCallInterfaceId m_managerId{"CM", CCallInterfaceId::nINT_TYPE_CM};
    unsigned m_uCallerId = 0;
    SSide m_side;
    CSipCallInterfaceRelay* const m_pRelay = new CSipCallInterfaceRelay;
};

} // namespace

TEST_F(CRelayTest, PlacesACallOnceMoreWhenItsLineHasRegistered)
{
    const unsigned uCallId = MakeCall();
    Refuse(uCallId);
    // Neither an unfinished registration nor that of another line may start the call.
    Report("Port1", IRegistrationObserver::eREGSTATUS_REGISTERING);
    Report("Port2", IRegistrationObserver::eREGSTATUS_REGISTERED);
    EXPECT_EQ("refresh:Port1 ", Take());
    Report("Port1", IRegistrationObserver::eREGSTATUS_REGISTERED);
    EXPECT_EQ("setup ", Take());
    // The new attempt has its own call id. Its refusal is passed on with cause 102 and starts no
    // second refresh.
    EXPECT_NE(uCallId, m_side.m_uCallId);
    Refuse(m_side.m_uCallId);
    EXPECT_EQ("release:102 ", Take());
}

TEST_F(CRelayTest, DoesNotPlaceACallThatTheCallManagerHasLetGo)
{
    Refuse(MakeCall());
    CCallTableLock(m_table)->ReleaseCall(m_managerId, m_uCallerId);
    Report("Port1", IRegistrationObserver::eREGSTATUS_REGISTERED);
    EXPECT_EQ("refresh:Port1 ", Take());
}

TEST_F(CRelayTest, ReleasesACallWhoseRegistrationFails)
{
    Refuse(MakeCall());
    // The caller gets 16 here, not the 102 of the refusal.
    Report("Port1", IRegistrationObserver::eREGSTATUS_REJECTED);
    EXPECT_EQ("refresh:Port1 release:16 ", Take());
}

TEST_F(CRelayTest, ForgetsACallThatTheLineHasGivenUp)
{
    const unsigned uCallId = MakeCall();
    Refuse(uCallId);
    // The release comes from the call manager's side this time, so the relay must drop the waiting
    // call before the registration succeeds.
    m_pRelay->GetCallInterface(CCallInterfaceId::nINT_TYPE_CM, true)
        ->CallRelease(uCallId, uCAUSE_NORMAL_CLEARING, nullptr);
    Run();
    Report("Port1", IRegistrationObserver::eREGSTATUS_REGISTERED);
    EXPECT_LACKS(Take(), "setup");
}

TEST_F(CCallTest, ANetworkThatHasLostTheRegistrationSaysSo)
{
    Dial();
    Reply("INVITE", 504,
          "<ims-3gpp "
          "version=\"1\"><alternative-service><type>restoration</type><action>initial-registration</action></"
          "alternative-service></ims-3gpp>",
          "Content-Type: application/3gpp-ims+xml\r\n");
    // The "+info" only says that some release info was present; its type is not checked here.
    EXPECT_EQ("INVITE ACK <release:102+info ", Take());
}

} // namespace JxTech
