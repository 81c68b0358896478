/*
 * Sends NOTIFY requests that belong to no dialog through a CBlindNotifyCx and compares what
 * follows with a short text. The bed is the gateway observer and the blind notify observer at
 * once, so the responses sent, the lamp and the callbacks all end up in one log, in the order in
 * which they happen. Each row of the table gets a bed of its own, because the configuration is
 * fixed before the context is initialized with the storage.
 */
#include "SipSubscription/CBlindNotifyCx.h"

#include "SNotifierBed.h"

namespace JxTech
{

namespace
{

struct SBlindNotifyBed : SNotifierBed, IBlindNotifyObserver, ISipGatewayObserver
{
    explicit SBlindNotifyBed(bool bCommands)
    {
        // One flag allows or forbids both commands, so a row cannot allow just one of them.
        m_config.m_bCheckSyncHandled = m_config.m_bRebootHandled = bCommands;
        // With the flag off an unknown option in Require counts: "Require: magic" must end in 420
        // although the user and the event are good.
        m_provision.m_stSettings.m_bRequiredHeaderIgnored = false;
        OpenStorage({.m_pSipGatewayObserver = this, .m_pBlindNotifyObserver = this}, this);
        EXPECT_EQ(resS_OK, m_context->Initialize(&m_storage));
    }
    ~SBlindNotifyBed() override
    {
        // Released before the last Run(), so that whatever the release leaves pending is done
        // while the bed, which is the observer, still exists.
        m_context.Reset();
        Run();
    }

    JxResult ReceiveForCore(const CSipPacket& rPacket) override
    {
        // "passed " stands for a packet that the context has left to others. The core gets resS_OK
        // in both cases, so the refusal shows in the log alone.
        log << (m_context->HandlePacket(rPacket) == resFE_SIPENGINE_NOTIFY_NOT_HANDLED ? "passed " : "");
        return resS_OK;
    }

    void EvInvalidBlindNotify(bool bValid) override { log << (bValid ? "" : "<bad "); }
    void EvEventHandlingReceived(const CCallInterfaceId&, bool bCheckSync) override
    {
        log << (bCheckSync ? "<sync " : "<reboot ");
    }
    void EvListeningStateChanged(const CCallInterfaceId&, EListeningState) override {}
    void EvKeepAliveStatus(const CCallInterfaceId&, const CFqdn&, bool, bool) override {}
    void EvTlsPersistentConnectionStatus(const CCallInterfaceId&, unsigned, ETlsPersistentConnectionState, const CFqdn&,
                                         const CSocketAddr&, ETlsReason) override
    {
    }
    void EvTlsConnectionOcspStatus(const CString&, const CString&, const CString&, const CString&, EOcspStatus) override
    {
    }
    void EvKeepAliveDestinationEmpty(const CCallInterfaceId&) override {}
    void EvKeepAliveDestinationWrongIpVersion(const CCallInterfaceId&, const CFqdn&) override {}

    CEComPtr<CBlindNotifyCx> m_context = CEComPtr<CBlindNotifyCx>::Attach(new CBlindNotifyCx(nullptr));
};

TEST(CBlindNotifyCx, TakesWaitingMessagesAndTheCommandsThatAreAllowed)
{
    // The order within an outcome counts too. For user 999 the lamp returns false, so 481 is sent
    // and then "<bad " is heard; for user 100 the lamp is switched first and 200 follows. "passed
    // " alone means that the context has neither answered nor told anybody.
    constexpr struct
    {
        bool m_bCommands;
        const char* m_pszUser;
        const char* m_pszHeaders;
        const char* m_pszOutcome;
    } astCASES[] = {
        {false, "100", "Event: message-summary\r\n", "<lamp 200 "},
        {false, "100", "Event: simple-message-summary\r\n", "<lamp 200 "},
        {false, "999", "Event: message-summary\r\n", "481 <bad "},
        {false, "100", "Event: message-summary\r\nRequire: magic\r\n", "420 <bad "},
        {false, "100", "Event: check-sync\r\n", "passed "},
        {false, "100", "Event: reboot\r\n", "passed "},
        {true, "100", "Event: check-sync\r\n", "200 <sync "},
        {true, "100", "Event: reboot\r\n", "200 <reboot "},
        {true, "100", "Event: reboot\r\nRequire: @\r\n", "400 <bad "},
        {true, "100", "Event: presence\r\n", "passed "},
        {true, "100", "", "passed "},
    };
    for (const auto& [bCommands, pszUser, pszHeaders, pszOutcome] : astCASES)
    {
        SBlindNotifyBed bed(bCommands);
        // The To header has no tag, which keeps the request outside of any dialog. The body is the
        // same in all rows, also in those where the event is a command.
        bed.Receive(*bed.MakeNotify(pszUser,
                                    "From: <sip:10.0.0.2>;tag=peer\r\nTo: <sip:10.0.0.1>\r\nCall-ID: blind\r\n" +
                                        bed.ms_summaryType + pszHeaders,
                                    bed.ms_waiting));
        EXPECT_EQ(pszOutcome, bed.Take()) << pszHeaders;
    }
}

} // namespace

} // namespace JxTech
