#pragma once

#include "SipCore/ISipContext.h"
#include "SipKeepAlive/CKeepAliveCtrl.h"
#include "SipTls/CTlsConnectionCtrl.h"
#include "SipTls/CTlsHandshakeValidator.h"

namespace JxTech
{

// The gateway. It does not delete the control from within.
class ITlsConnectivityMgr
{
public:
    // The persistent connections are being opened, from this port.
    virtual void EvTlsLayerReady(uint16_t uLocalPort) = 0;
    // Each time that the connection to the registrar has come up.
    virtual void EvTlsRegistrarReady() = 0;
    // The address that now stands for the gateway's keep-alive destination.
    virtual void EvTlsKeepAliveDestination(const CSocketAddr& rPeer) = 0;
    virtual void EvTlsShutdownCompleted() = 0;

protected:
    ~ITlsConnectivityMgr() = default;
};

// The TLS side of a gateway: it opens the persistent connections, has the keep-alive watch each, tells the gateway and
// the operator how they fare, and knows which contexts use them.
//
// On the core thread. Without TLS it has nothing to do but to report its shutdown.
class CTlsConnectivityCtrl final : public ISipCxObserver, private ITlsConnectionObserver, private IKeepAliveObserver
{
public:
    CTlsConnectivityCtrl(ITlsConnectivityMgr& rMgr, CKeepAliveCtrl* pKeepAliveCtrl, CTlsHandshakeValidator& rValidator,
                         CStorage& rStorage);

    void Start() const;
    void NetworkUpA();                                                                           // The gateway listens.
    void SetKeepAliveCtrl(CKeepAliveCtrl* pKeepAliveCtrl) { m_pKeepAliveCtrl = pKeepAliveCtrl; } // Null: it is gone.
    void ShutdownA();
    bool IsLocalAddress(const CSocketAddr& rLocal) const; // Of one of its connections.

    bool IsPersistentConnectionTarget(const CFqdn& rTarget) const override;
    void EvContextTargetSet(IEComUnknown* pContext, const CSocketAddr* pTarget, bool bTrack) override;
    void EvContextReleased(IEComUnknown* pContext) override;

private:
    using EState = ISipGatewayObserver::ETlsPersistentConnectionState;
    using EReason = ISipGatewayObserver::ETlsReason;

    void EvTlsConnectionEstablished(const STlsConnection& rstConnection) override;
    void EvTlsConnectionError(const STlsConnection& rstConnection, JxResult res) override;
    void EvTlsConnectionGracefulTermination(const STlsConnection& rstConnection) override;
    void EvTlsConnectionTerminated(const STlsConnection& rstConnection) override;
    void EvTlsDnsResolved(const CString& rstrHost, std::vector<CString> vecstrNames) override;
    void EvAllTlsConnectionsTerminated() override { m_rMgr.EvTlsShutdownCompleted(); }
    void EvKeepAliveStatus(const CFqdn& rDestination, EStatus eStatus) override;

    void OpenConnections();
    void Report(const STlsConnection& rstConnection, EState eState, EReason eReason = EReason::eNO_ERROR) const;
    void LetContextsMove(const STlsConnection& rstConnection) const;
    void TerminateIfUnused(void* pHandle) const;

    ITlsConnectivityMgr& m_rMgr;
    CKeepAliveCtrl* m_pKeepAliveCtrl;
    CTlsHandshakeValidator& m_rValidator;
    CStorage& m_rStorage;
    std::unique_ptr<CTlsConnectionCtrl> m_pTlsConnectionCtrl; // Null without TLS.
    std::vector<CEComPtr<ISipContext>> m_vecTrackedContexts;
    bool m_bTerminate = false;
    CCorePoster m_poster;
};

} // namespace JxTech
