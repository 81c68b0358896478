#pragma once

#include "SipBase/CCorePoster.h"
#include "SipBase/CFlatStateMachine.h"
#include "SipBase/CStorage.h"
#include "SipCore/ISipCoreConfig.h"

namespace JxTech
{

// The gateway. It neither calls nor deletes the socket from within.
class ISipListeningSocketMgr
{
public:
    virtual void EvListeningSocketUp(const CStorage::SContact& rstContact) = 0;
    virtual void EvListeningSocketDown() = 0;
    // The sockets stay open on what is no longer the gateway's address or port.
    virtual void EvListeningAddressChanged() = 0;
    virtual void EvListeningSocketStopped() = 0; // The last event.

protected:
    ~ISipListeningSocketMgr() = default;
};

// Listens for one gateway, with all its transports on one port. On the core thread.
//
//     IDLE          there is no address yet or, with TLS, no time
//     OPENING_UDP   the stack opens these one after the other;
//     OPENING_TCP   after a failure what is open is closed again
//     OPENING_TLS
//     OPEN
//     CLOSING_TLS   towards STOPPED, or SOCKET_ERR
//     CLOSING_TCP
//     CLOSING_UDP
//     SOCKET_ERR    nothing is open; it tries again after a while, and when the settings change
//     STOPPED       it may be deleted
class CSipListeningSocket final : private CFlatStateMachine, private ISipCoreUser
{
public:
    static inline uint64_t ms_uRetryMs = 15000;

    CSipListeningSocket(ISipListeningSocketMgr& rMgr, const CStorage& rStorage);

    void Activate() { StartStateMachine(); }
    // Reads the address again.
    void UpdateConfig(bool bTlsReady);
    // What is being opened is closed as soon as it is open.
    void Stop();

private:
    using EState = ISipGatewayObserver::EListeningState;

    enum EEvent
    {
        eCONFIG_CHANGED = eEVENT_FIRST,
        eSTOP,
        eCOMMAND_START_SUCCESS,
        eCOMMAND_STOP_SUCCESS,
        eCOMMAND_FAIL,
        eSOCKET_ERROR_TIMEOUT
    };

    struct STransport;
    static const STransport ms_astTRANSPORTS[];

    void OnEvent(int nState, int nEvent) override;
    void InIdle(int nEvent);
    void InOpening(const STransport& rstTransport, int nEvent);
    void InOpen(int nEvent);
    void InClosing(const STransport& rstTransport, int nEvent);
    void InSocketErr(int nEvent);

    void TryToOpen();
    void Listen(const STransport& rstTransport);
    void OnOpeningFailed(const STransport& rstTransport, const char* pszDetail);
    EState GetStateAfterClosing(const STransport& rstTransport) const;
    void CheckAddress() const;
    void* NewCommand(EEvent eOnSuccess);
    void ReleaseAddress();
    void GoTo(EState eState) { SetNextState(static_cast<int>(eState)); }
    void Report(EState eState) const;
    bool IsEnabled(const STransport& rstTransport) const;

    void EvPacketReceived(const CSipPacket&) override { JX_ASSERT(false); }
    void EvShutdownCompleted() override { JX_ASSERT(false); }
    void EvCommandResult(JxResult res, void* pOpaque) override;

    ISipListeningSocketMgr& m_rMgr;
    const CStorage& m_rStorage;
    CEComPtr<ISipCoreConfig> m_coreConfig;
    CSocketAddr m_configuredAddress; // Port 0: the usual one.
    CStorage::SContact m_stOpen;
    void* m_pUdpSocket = nullptr;
    void* m_pTcpSocket = nullptr;
    void* m_pTlsSocket = nullptr;
    uintptr_t m_uCommand = 0; // The one that is waited for: the stack may also report one that it has refused.
    EEvent m_eOnSuccess = eCOMMAND_START_SUCCESS;
    bool m_bTlsReady = false;
    bool m_bStop = false;
    CCoreTimer m_retryTimer{[this] { Event(eSOCKET_ERROR_TIMEOUT); }};
    CCorePoster m_poster;
};

} // namespace JxTech
